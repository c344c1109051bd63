// Block references: the referenced block, attributes, copying and exploding.
#include "DbAttribute.h"
#include "DbBlockReferenceImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbIdMapping.h"
#include "DbNames.h"
#include "DbUtils.h"
#include "Objects/ReferenceCheck.h"

KV_DB_DEFINE_OBJECT(KvDbBlockReference, KvDbEntity);

// --- the block

KvDbObjectId KvDbBlockReference::blockTableRecord() const { return reading<Impl>(this)->m_blockRecordId; }

// Announces the change to the reference and to both blocks before anything is modified. The two
// blocks take part only if the reference is in a database and really moves to another block,
// because otherwise no list changes.
void KvDbBlockReference::setBlockTableRecord(KvDbObjectId block) {
  assertWriteEnabled(false, false);
  const KvDbObjectId own = kvdbCheckedReference(this, block, KvDbBlockTableRecord::desc());
  Impl::announceChange(this);
  const bool isListed = isDBRO() && own != blockTableRecord();
  // The pointers are not used again, but they keep both blocks open until the lists have been
  // changed.
  const KvDbObjectPtr former = isListed ? Impl::announceListing(blockTableRecord()) : nullptr,
                      next = isListed ? Impl::announceListing(own) : nullptr;
  writing<Impl>(this)->setBlockRecordId(own);
}

// The list of references in the block is about to change.
KvDbObjectPtr KvDbBlockReferenceImpl::announceListing(const KvDbObjectId& blockId) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject(KvDb::kForWrite, true));
  if (!block.isNull()) announceChange(block);
  return block.get();
}

KvDbBlockTableRecordPtr KvDbBlockReferenceImpl::getBlock() const {
  return KvDbBlockTableRecord::cast(m_blockRecordId.openObject());
}

// The order matters: removal finds the list through m_blockRecordId, so it must run while that
// still holds the former id.
void KvDbBlockReferenceImpl::setBlockRecordId(const KvDbObjectId& id) {
  if (id == m_blockRecordId) return;
  removeFromBlockReferences();
  m_blockRecordId = id;
  addToBlockReferences();
}

// Only references in a database are listed, and only in blocks of the same database.
// m_bInBlockRefList records whether the id is in the list, which prevents a second entry and tells
// the removal whether there is one.
void KvDbBlockReferenceImpl::addToBlockReferences() {
  if (!isDBRO() || m_bInBlockRefList || m_blockRecordId.database() != database()) return;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_blockRecordId.openObject(KvDb::kForWrite, true));
  m_bInBlockRefList = KvDbBlockTableRecordImpl::addReferenceId(block, objectId());
}

// The later check for references that missed addToBlockReferences. It passes the id of the block
// and leaves it to verifyReferenceId to open it.
void KvDbBlockReferenceImpl::ensureInBlockReferences() {
  if (isDBRO() && !m_bInBlockRefList && m_blockRecordId.database() == database())
    m_bInBlockRefList = KvDbBlockTableRecordImpl::verifyReferenceId(m_blockRecordId, objectId(), true);
}

void KvDbBlockReferenceImpl::removeFromBlockReferences() {
  if (m_bInBlockRefList) KvDbBlockTableRecordImpl::removeReferenceIdFrom(m_blockRecordId, objectId());
  m_bInBlockRefList = false;
}

KvResult KvDbBlockReference::subGetClassID(void* classId) const {
  // The tests for the database and the null id come first, because safeOpenObject would throw for
  // a null id.
  if (!database() || blockTableRecord().isNull() ||
      !KvDbBlockTableRecordPtr(blockTableRecord().safeOpenObject())->isFromExternalReference())
    return KvDbEntity::subGetClassID(classId);
  return kvdbCopyClassId(L"F5E19425-0D64-4EAC-8ECE-1AF1FF6C8B8B", classId);
}

// --- entering and leaving the database

// This is not delayed until the reference is closed, because an application may keep it open across the end of an undo
// step.
void KvDbBlockReferenceImpl::makeDBROList() {
  KvDbComplexEntityImpl::makeDBROList();
  // While ids are in flux, neither the sequence end nor the entry in the list is made here.
  // subClose catches up on both.
  if (isKvDbObjectIdsInFlux()) return;
  if (seqendShouldPresent()) addSeqEndIfNotPresent();
  addToBlockReferences();
}

// Needed for references that were read through a filer, or whose attributes were not added by appendAttribute.
void KvDbBlockReference::subClose() {
  KvDbEntity::subClose();
  Impl* impl = implOf<Impl>(this);
  // An erased reference needs neither a sequence end nor an entry in a list.
  if (isErased() || !kvdbMayComplete(this)) return;
  if (impl->getSeqEndId().isErased() && impl->isWriteEnabled() && impl->seqendShouldPresent())
    writing<Impl>(this)->addSeqEndIfNotPresent();
  if (!kvdbIsOrdinaryChange(this)) return;
  // Done even if the reference was open only for reading, whereas the annotation scale requires it
  // to be open for writing.
  impl->ensureInBlockReferences();
  if (impl->isWriteEnabled()) impl->ensureAnnotationScale(this);
}

// The block's list contains the id, which is handed over to the new object.
void KvDbBlockReference::subHandOverTo(KvDbObject* newObject) {
  // The new object takes over the id, so the list needs no change if both refer to the same block.
  // Otherwise the id moves from one list to the other. For example, if the old object refers to X
  // and the new one to Y, the id leaves X's list and enters Y's. If the new object is no block
  // reference, the id is only removed.
  assertReadEnabled();
  KvDbEntity::subHandOverTo(newObject);
  const KvDbBlockReferencePtr newReference = cast(newObject);
  Impl *impl = implOf<Impl>(this), *successor = newReference.isNull() ? nullptr : implOf<Impl>(newReference);
  if (isUndoing()) { // the lists have undo records of their own
    if (successor) successor->m_bInBlockRefList = true;
  } else if (successor && successor->m_blockRecordId == impl->m_blockRecordId) {
    successor->m_bInBlockRefList = impl->m_bInBlockRefList;
  } else {
    impl->removeFromBlockReferences();
    // The id is taken from the old object, since it is the one that the successor will have.
    if (successor)
      successor->m_bInBlockRefList = KvDbBlockTableRecordImpl::addReferenceId(
          KvDbBlockTableRecord::cast(successor->m_blockRecordId.openObject(KvDb::kForWrite, true)), impl->objectId());
  }
  // From now on the entry belongs to the successor. If the flag stayed set, a later removal by the
  // old object would delete it.
  impl->m_bInBlockRefList = false;
}

// Corrects the lists when two entities swap their ids. If a with id 1 is listed in X and b with id
// 2 in Y, then X lists 2 and Y lists 1 afterwards.
void KvDbBlockReferenceImpl::exchangeListedIds(const KvDbEntity* a, const KvDbEntity* b) {
  if (a->isUndoing()) return; // the lists have undo records of their own
  // Gives a null id for an entity that is no block reference or is not listed.
  const auto listingBlock = [](const KvDbEntity* entity) {
    const auto* reference = dynamic_cast<const KvDbBlockReferenceImpl*>(implOf<KvDbEntityImpl>(entity));
    return reference && reference->m_bInBlockRefList ? reference->m_blockRecordId : KvDbObjectId();
  };
  const auto replace = [](const KvDbObjectId& blockId, const KvDbObjectId& former, const KvDbObjectId& next) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject(KvDb::kForWrite, true));
    KvDbBlockTableRecordImpl::removeReferenceId(block, former);
    KvDbBlockTableRecordImpl::addReferenceId(block, next);
  };
  const KvDbObjectId blockOfA = listingBlock(a), blockOfB = listingBlock(b);
  // With the same block, its list contains both ids before and after the swap. With two null ids
  // there is no list at all.
  if (blockOfA == blockOfB) return;
  replace(blockOfA, a->objectId(), b->objectId());
  replace(blockOfB, b->objectId(), a->objectId());
}

void KvDbBlockReferenceImpl::forgetOwned() {
  m_bInBlockRefList = false; // the list contains the former id
  KvDbComplexEntityImpl::forgetOwned();
}

void KvDbBlockReferenceImpl::forgetIds() {
  m_blockRecordId.setNull();
  m_nestedXDict.setNull();
  KvDbComplexEntityImpl::forgetIds();
}

// --- attributes

bool KvDbBlockReferenceImpl::isValidSubentityClass(const KvRxClass* cls) const {
  return cls && KvDbAttribute::desc() && cls->isDerivedFrom(KvDbAttribute::desc());
}

// True for any reference whose content is not in the database, even if it has no attributes.
// Callers must still be ready for an empty iteration.
bool KvDbBlockReferenceImpl::hasAttributes() const { return !isDBROContent() || !firstSubEntId().isNull(); }

void KvDbBlockReferenceImpl::forEachSubent(const std::function<void(KvDbEntity*)>& change) { forSequenceEnd(change); }

void KvDbBlockReferenceImpl::forEachAttribute(const std::function<void(KvDbAttribute*)>& change) {
  if (!hasAttributes()) return;
  for (const KvDbObjectIteratorPtr it = newIterator(); !it->done(); it->step()) {
    KvDbEntityPtr entity = it->entity();
    // Lists from damaged files can contain anything.
    if (entity.isNull() || !isValidSubentityClass(entity->isA()) || isPartOfOriginal(entity->objectId())) continue;
    // Opened anew for the change, even if its layer is locked. The class test above is what makes
    // the cast below valid.
    if (entity->isDBRO()) entity = openDespiteLock(entity->objectId());
    change(static_cast<KvDbAttribute*>(entity.get()));
  }
}

KvDbObjectId KvDbBlockReference::appendAttribute(KvDbAttribute* attribute) {
  assertWriteEnabled(false, false);
  // Checked before the reference is opened for the change, so that an unsuitable attribute is
  // found before anything is recorded.
  implOf<Impl>(this)->checkEntity(attribute);
  Impl* impl = writing<Impl>(this);
  const KvDbObjectId id = impl->append(attribute);
  // The sequence end is left to subClose in this case.
  if (impl->isKvDbObjectIdsInFlux()) return id;
  impl->storeAsDisplayed(attribute);
  impl->addSeqEndIfNotPresent();
  return id;
}

KvSmartPtr<KvDbAttribute> KvDbBlockReference::openAttribute(KvDbObjectId id, KvDb::OpenMode mode, bool openErased) {
  return id.openObject(mode, openErased);
}

KvSmartPtr<KvDbSequenceEnd> KvDbBlockReference::openSequenceEnd(KvDb::OpenMode mode) {
  return implOf<Impl>(this)->openSequenceEnd(mode);
}

KvDbObjectIteratorPtr KvDbBlockReference::attributeIterator() const { return reading<Impl>(this)->newIterator(); }
KvDbIdCollectionView KvDbBlockReference::attributeIds() const { return {attributeIterator(), true, true}; }
KvDbAttributeCollectionView KvDbBlockReference::attributes() const { return {attributeIterator(), true, true}; }

// Creates an attribute for each definition in the given block that is not constant, placed by the
// transform of the reference. Three definitions of which one is constant give two attributes. The
// block is passed separately and is not compared with that of the reference.
void KvDbUtils::appendAttributeToBlockRef(KvDbBlockReference* reference, const KvDbObjectId& blockId) {
  if (!reference) throw KvError(eNullObject);
  const KvGeMatrix3d transform = reference->blockTransform();
  const KvDbBlockTableRecordPtr block = blockId.safeOpenObject();
  if (!block->hasAttributeDefinitions()) return;
  for (const KvDbEntityPtr entity : block->entities()) {
    const KvDbAttributeDefinitionPtr definition = KvDbAttributeDefinition::cast(entity);
    if (definition.isNull() || definition->isConstant()) continue;
    const KvDbAttributePtr attribute = KV_CREATE_OF_MODULE(KvDbAttribute);
    attribute->setAttributeFromBlock(definition, transform);
    reference->appendAttribute(attribute);
  }
}

// --- copying

void KvDbBlockReference::copyFrom(const KvRxObject* other) {
  if (!other) throw KvError(eNullObject);
  if (!other->isKindOf(desc())) throw KvError(eWrongType);
  const auto* source = static_cast<const KvDbBlockReference*>(other);
  // Outside the database there is no extension dictionary to copy, so the remembered id of one is
  // carried over instead.
  if (!isDBRO() && !source->isDBRO()) implOf<Impl>(this)->putNestedXDictAfterExplode(source);
  // Objects of the same class are copied completely. Otherwise only the fields of a block
  // reference are transferred, and the qualified calls below make sure of that: virtual calls
  // would let a derived class write or read fields that the other side does not have.
  if (source->isA() == isA()) return KvDbEntity::copyFrom(source);
  Impl::copyFields(
      source, this,
      [](const KvDbObject* from, KvDbDwgFiler* filer) {
        static_cast<const KvDbBlockReference*>(from)->KvDbBlockReference::dwgOutFields(filer);
      },
      [](KvDbObject* to, KvDbDwgFiler* filer) {
        return static_cast<KvDbBlockReference*>(to)->KvDbBlockReference::dwgInFields(filer);
      });
}

// --- exploding

void KvDbBlockReferenceImpl::putNestedXDictAfterExplode(const KvDbBlockReference* original) {
  const KvDbBlockReferenceImpl* source = implOf<KvDbBlockReferenceImpl>(original);
  m_nestedXDict = original->isDBRO() ? original->extensionDictionary() : source->m_nestedXDict;
  m_takesOnlyClip = !original->isDBRO() && source->m_takesOnlyClip;
}

void KvDbBlockReferenceImpl::putClipOf(const KvDbBlockReference* original) {
  putNestedXDictAfterExplode(original);
  // An original in the database restricts the copy to the clip. For others, the setting taken over
  // above stays.
  m_takesOnlyClip |= original->isDBRO();
}

// The piece already has the data for annotation scales, which were transformed with it.
void KvDbBlockReferenceImpl::applyNestedXDictAfterExplode(KvDbObject* reference) {
  // The id is cleared as it is read, so the entries are copied only once.
  const KvDbDictionaryPtr original = KvDbDictionary::cast(std::exchange(m_nestedXDict, {}).openObject());
  if (original.isNull() || original->database() != database()) return;
  KvDbObjectIdArray entries;
  const KvDbDictionaryPtr own = KvDbDictionary::cast(reference->extensionDictionary().openObject());
  // Entries that the reference already has are kept. If the original holds ACAD_FILTER and an
  // entry X, only ACAD_FILTER is copied when m_takesOnlyClip is set, and both are copied when it
  // is not.
  for (KvDbDictionaryIterator& entry : *original)
    if ((m_takesOnlyClip ? entry.name() == L"ACAD_FILTER" : entry.name() != ACDBCONTEXTDATAMANAGER) &&
        (own.isNull() || !own->has(entry.name())))
      entries.append(entry.objectId());
  // Leaving here avoids giving the reference an empty extension dictionary.
  if (entries.isEmpty()) return;
  reference->createExtensionDictionary();
  const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
  // Entries that point to the original reference will point to the new one in their copies.
  copies->assign({original->ownerId(), reference->objectId(), false, false, false}); // entries may refer to it
  database()->deepCloneObjects(entries, reference->extensionDictionary(), *copies);
}

// Refuses blocks that are not marked as explodable. explodeGeometry does not make this test, so
// code that calls it directly can explode such blocks too.
KvResult KvDbBlockReference::subExplode(KvArray<KvRxObjectPtr>& pieces) const {
  if (!KvDbBlockTableRecordPtr(blockTableRecord().safeOpenObject())->explodable()) return eCannotExplode;
  return KvDbBlockReference::explodeGeometry(pieces);
}

KvResult KvDbBlockReference::explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const {
  assertReadEnabled();
  // The work is done in the entities module. Without it the result is eNotApplicable, and pieces
  // stays unchanged.
  KvDbEntitiesModule* const module = kvdbFindEntitiesModule();
  return module ? module->explodeBlockReference(this, pieces) : eNotApplicable;
}
