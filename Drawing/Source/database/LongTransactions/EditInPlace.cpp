// What the user sees during an edit in place: the copies instead of the originals, in their places.
#include "Blocks/DbSortentsTableImpl.h"
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbNames.h"
#include "Entities/DbEntityImpl.h"
#include "LongTransactionSteps.h"
#include "Objects/ReferenceCheck.h"
#include "XRef/DbDrawingXrefs.h"
#include "XRef/XrefSteps.h"

using Impl = KvDbLongTransactionImpl;

// --- the originals

namespace {

// Calls `visit` with each original whose copy was chosen for the edit, and with the flags of that copy.
template<class Visit> void forEachChosenOriginal(const Impl* impl, Visit visit) {
  kvdbForEachPair(*impl->m_pCheckOutMap, [&](const KvDbIdPair& pair) {
    const int flags = pair.isCloned() ? impl->workSet().flagsOf(pair.value()) : KvWorkSet::kNoMember;
    if (flags != KvWorkSet::kNoMember && (flags & KvWorkSet::kPrimary)) visit(pair.key(), flags);
  });
}

// Without sub-entities: attributes and vertices are displayed with their owner, and keep their own visibility.
void setVisibility(const KvDbObjectId& id, KvDb::Visibility visibility) {
  kvThrowIfFailed(KvDbEntityImpl::openDespiteLock(id)->setVisibility(visibility, false));
}

} // namespace

void kvdbShowOriginals(KvDbLongTransaction* transaction) {
  const Impl* impl = implOf<Impl>(transaction);
  if (impl->m_editedReference.isNull() || !impl->originDrawing()) return;
  forEachChosenOriginal(impl, [](const KvDbObjectId& original, int flags) {
    if (!(flags & KvWorkSet::kWasInvisible) && !original.isErased()) setVisibility(original, KvDb::kVisible);
  });
}

// --- the block reference

namespace {

// The name is that of the reference's layer with the first free number.
KvDbObjectId addLockedLayer(const KvDbObjectId& ownLayer) {
  const KvDbLayerTablePtr layers = ownLayer.database()->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  const KvString ownName = kvdbBoundName(KvDbSymUtil::getSymbolName(ownLayer));
  KvString name;
  for (int number = 0; number == 0 || layers->has(name); ++number)
    name = KvString().format(L"%ls-RefEdit%d", ownName.c_str(), number);
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(name);
  layer->setIsLocked(true);
  return layers->add(layer);
}

} // namespace

void kvdbOpenReference(KvDbLongTransaction* transaction, const KvDbObjectId& reference) {
  if (reference.isNull()) return;
  Impl* impl = implOf<Impl>(transaction);
  const KvDbEntityPtr entity = KvDbEntityImpl::openDespiteLock(reference);
  impl->m_editedReference = reference;
  impl->m_ownLayer = entity->layerId();
  impl->m_temporaryLayer = addLockedLayer(impl->m_ownLayer);
  kvThrowIfFailed(entity->setLayer(impl->m_temporaryLayer, false)); // its attributes stay on their layers
  forEachChosenOriginal(impl, [](const KvDbObjectId& original, int flags) {
    if (!(flags & KvWorkSet::kWasInvisible)) setVisibility(original, KvDb::kInvisible);
  });
}

void kvdbCloseReference(KvDbLongTransaction* transaction) {
  const Impl* impl = implOf<Impl>(transaction);
  if (impl->m_temporaryLayer.isNull()) return;
  KvDbDatabase* drawing = transaction->database();
  const KvDbIdMappingPtr successors = KvDbIdMappingImpl::createObject(drawing, drawing, KvDb::kDcBetweenBlocks);
  successors->assign({impl->m_temporaryLayer, impl->m_ownLayer, false, true, false}); // the user may have erased it
  // The objects may have been found to refer to no xref; they must be looked at again.
  KvDbDrawingXrefs::of(drawing).areUserMarksValid = false;
  kvdbRepointUsersOfRecords(drawing, {impl->m_temporaryLayer}, successors);
  kvdbEraseReplaced({impl->m_temporaryLayer});
}

// --- the draw order

namespace {

KvDbDictionaryPtr drawOrderDictionary(const KvDbObjectId& block) {
  return KvDbDictionary::cast(block.safeOpenObject()->extensionDictionary().openObject(KvDb::kForWrite));
}

// Several edits can have the same destination. The first one sets its draw order aside, and the last one restores it.
bool isOnlyEditIn(const KvDbObjectId& block, const KvDbLongTransaction* transaction) {
  KvDbLongTransactionPtr other = kvdbOpenEdit(KvDbDrawingXrefs::of(transaction->database()).longTransactionId);
  while (!other.isNull() && (other == transaction || implOf<Impl>(other)->m_destinationBlock != block))
    other = kvdbOpenEdit(implOf<Impl>(other)->m_previous);
  return other.isNull();
}

} // namespace

void kvdbSetDrawOrderAside(KvDbLongTransaction* transaction) {
  const KvDbObjectId block = transaction->destinationBlock();
  const KvDbDictionaryPtr dictionary = drawOrderDictionary(block);
  implOf<Impl>(transaction)->m_hadExtensionDictionary = !dictionary.isNull();
  if (dictionary.isNull() || !isOnlyEditIn(block, transaction)) return;
  kvdbEraseDrawOrderSetAside(KvDbBlockTableRecordPtr(block.safeOpenObject())); // of an edit that never ended
  if (!dictionary->has(ACAD_SORTENTS)) return;
  const KvDbObjectIdArray order = kvdbEntitiesInDrawOrder(block);
  dictionary->setName(ACAD_SORTENTS, ACAD_REFEDIT);
  kvdbSetDrawOrder(KvDbBlockTableRecordPtr(block.safeOpenObject()), order);
}

void kvdbRestoreDrawOrder(KvDbLongTransaction* transaction) {
  const KvDbObjectId block = transaction->destinationBlock();
  const KvDbDictionaryPtr dictionary = block.isErased() ? nullptr : drawOrderDictionary(block);
  if (dictionary.isNull() || !isOnlyEditIn(block, transaction)) return;
  kvThrowIfFailed(kvdbEraseOwned(dictionary->objectId(), dictionary->remove(ACAD_SORTENTS)));
  if (dictionary->has(ACAD_REFEDIT)) dictionary->setName(ACAD_REFEDIT, ACAD_SORTENTS);
  if (!implOf<Impl>(transaction)->m_hadExtensionDictionary)
    block.safeOpenObject(KvDb::kForWrite)->releaseExtensionDictionary(); // keeps one that has other entries
}
