// How the names of a loaded drawing are added to the host drawing, and how it gets its original names back.
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneSteps.h"
#include "DbDictionary.h"
#include "DbDrawingXrefs.h"
#include "DbHostAppServices.h"
#include "DbPlaceHolder.h"
#include "DbSymUtl.h"
#include "DbTextStyleTable.h"
#include "LayerStates/XrefLayerStates.h"
#include "Styles/DbTextStyleTableRecordImpl.h"
#include "Undo/DatabaseRecords.h"
#include "XrefSubCommand.h"
#include "XrefSteps.h"
#include <map>

bool kvdbIsShapeFileStyle(const KvDbObject* record) {
  const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(record);
  return !style.isNull() && style->isShapeFile();
}

namespace {

using IdGetter = KvDbObjectId (KvDbDatabase::*)() const;

// These objects correspond to each other while copies are made. Afterwards, each drawing continues to use its own.
constexpr IdGetter kSeeded[] = {&KvDbDatabase::getLayerTableId,
                                &KvDbDatabase::getBlockTableId,
                                &KvDbDatabase::getLinetypeTableId,
                                &KvDbDatabase::getLinetypeContinuousId,
                                &KvDbDatabase::getLinetypeByBlockId,
                                &KvDbDatabase::getLinetypeByLayerId,
                                &KvDbDatabase::getRegAppTableId,
                                &KvDbDatabase::getTextStyleTableId,
                                &KvDbDatabase::getDimStyleTableId,
                                &KvDbDatabase::getViewTableId,
                                &KvDbDatabase::getViewportTableId,
                                &KvDbDatabase::getUCSTableId,
                                &KvDbDatabase::getNamedObjectsDictionaryId};
// Objects of the host drawing may refer to their records.
constexpr IdGetter kCopiedTables[] = {&KvDbDatabase::getLayerTableId, &KvDbDatabase::getDimStyleTableId,
                                      &KvDbDatabase::getLinetypeTableId, &KvDbDatabase::getTextStyleTableId};

class XrefMerge {
public:
  explicit XrefMerge(KvDbIdMapping& idMap)
      : m_idMap(idMap), m_pReference(idMap.origDb()), m_pHost(idMap.destDb()), m_block(idMap.insertingXrefBlockId()) {}

  // Assigns all pairs before copying: any object may need any other, and a copy whose pair is replaced later would
  // never be translated.
  void clone() {
    seedXrefIdMapping();
    mapPlotStyleNames();
    mapShapeTextStyles();
    pairDictionaries(&KvDbDatabase::getMaterialDictionaryId, true);
    pairDictionaries(&KvDbDatabase::getScaleListDictionaryId, false);
    cloneXrefRegApps();
    cloneEntries(&KvDbDatabase::getMaterialDictionaryId);
    for (const IdGetter getTable : kCopiedTables)
      forEachUnmapped(getTable, [this](const KvDbSymbolTableRecord* record) {
        if (!record->isDependent() && !kvdbIsShapeFileStyle(record))
          kvdbWblockCloneDependency(record->objectId(), m_idMap);
      });
    updateCopiedBlocks();
    cloneEntries(&KvDbDatabase::getScaleListDictionaryId);
  }

  // Blocks that no copied object needs are not copied, but listed in the host drawing. Dependent blocks are listed with
  // their own xref.
  void moveUnclonedToHostDrawing() {
    const KvDbSymbolTablePtr table = m_pHost->getBlockTableId().safeOpenObject(KvDb::kForWrite);
    forEachUnmapped(&KvDbDatabase::getBlockTableId, [&](const KvDbSymbolTableRecord* record) {
      const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(record);
      if (!block.isNull() && !block->isDependent() && !block->getName().isEmpty() && !isSpace(block))
        moveToHostDrawing(block, table);
    });
  }

  // The application may find other font files for a drawing that is an xref now.
  void forgetLoadedFonts() {
    const KvDbTextStyleTablePtr styles = m_pReference->getTextStyleTableId().openObject();
    if (styles.isNull()) return;
    for (const KvDbTextStyleTableRecordPtr style : styles->records())
      if (!style.isNull()) implOf<KvDbTextStyleTableRecordImpl>(style)->setPreLoaded(false);
  }

  void finish() {
    for (const IdGetter get : kSeeded) m_idMap.remove((m_pReference->*get)());
    KvDbObjectIdArray own; // the host drawing has others with their keys, which the loaded drawing must not use
    kvdbForEachPair(m_idMap, [&](const KvDbIdPair& pair) {
      markResolved(pair.value());
      if (!pair.isCloned() && isOfNamedObject(pair.key())) own.append(pair.key());
    });
    for (const KvDbObjectId& id : own) m_idMap.remove(id);
    KvDbDrawingXrefs::of(m_pReference).setXrefIdMapping(&m_idMap);
  }

private:
  template<class Visit> void forEachUnmapped(IdGetter getTable, Visit visit) {
    const KvDbSymbolTablePtr table = (m_pReference->*getTable)().openObject();
    if (table.isNull()) return;
    for (const KvDbSymbolTableRecordPtr record : table->records())
      if (!record.isNull() && kvdbPairOf(m_idMap, record->objectId()).value().isNull()) visit(record.get());
  }

  // Whether it is a named object of an application, or a part of one. Only dictionaries are merged.
  bool isOfNamedObject(KvDbObjectId id) const {
    const KvDbObjectId named = m_pReference->getNamedObjectsDictionaryId();
    constexpr int kDeepest = 1000; // ownership in damaged drawings can be cyclic
    for (int depth = 0; depth < kDeepest && !id.isNull(); ++depth, id = id->ownerId())
      if (id->ownerId() == named) return !id.objectClass()->isDerivedFrom(KvDbDictionary::desc());
    return false;
  }

  // Also for a record that the host drawing has kept from a deleted block.
  void markResolved(const KvDbObjectId& id) const {
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    if (record.isNull() || !record->isDependent()) return;
    const KvDbObjectId block = KvDbSymbolTableRecordImpl::xRefBlockId(record);
    if (block == m_block ? record->isResolved() : !block.isErased()) return;
    const KvDbSymbolTableRecordPtr changed = id.safeOpenObject(KvDb::kForWrite);
    writing<KvDbSymbolTableRecordImpl>(changed)->setDependence(m_block);
  }

  void seedXrefIdMapping() {
    for (const IdGetter get : kSeeded) kvdbAssignCounterpart(m_idMap, (m_pReference->*get)(), (m_pHost->*get)());
    kvdbAssignCounterpart(m_idMap, m_pReference->getLayerZeroId(), m_pHost->getLayerZeroId());
    if (const KvDbObjectId defpoints = m_pReference->getLayerDefpointsId(); !defpoints.isErased())
      kvdbAssignCounterpart(m_idMap, defpoints, m_pHost->getLayerDefpointsId(true));
    for (const KvXrefLink::Bound& bound : KvDbDrawingXrefs::of(m_pReference).link().bound)
      kvdbAssignCounterpart(m_idMap, bound.id, bound.hostId);
  }

  void cloneXrefRegApps() {
    const bool comeAlong = !m_pHost->appServices() || m_pHost->appServices()->getXREFREGAPPCTL() != 1;
    forEachUnmapped(&KvDbDatabase::getRegAppTableId, [&](const KvDbSymbolTableRecord* app) {
      kvdbAssignCounterpart(m_idMap, app->objectId(), KvDbSymUtil::getRegAppId(app->getName(), m_pHost));
      if (comeAlong) kvdbWblockCloneDependency(app->objectId(), m_idMap);
    });
  }

  void mapPlotStyleNames() {
    const KvDbDictionaryPtr own = m_pReference->getPlotStyleNameDictionaryId(false).openObject();
    if (own.isNull()) return;
    const KvDbDictionaryPtr hosts = m_pHost->getPlotStyleNameDictionaryId(true).safeOpenObject(KvDb::kForWrite);
    for (const KvDbDictionaryIterator& entry : *own) {
      if (hosts->getAt(entry.name()).isErased()) hosts->setAt(entry.name(), KvDbPlaceHolder::createObject());
      kvdbAssignCounterpart(m_idMap, entry.objectId(), hosts->getAt(entry.name()));
    }
  }

  void mapShapeTextStyles() {
    std::map<KvString, KvDbObjectId> hosts;
    const KvDbSymbolTablePtr table = m_pHost->getTextStyleTableId().safeOpenObject();
    for (const KvDbTextStyleTableRecordPtr style : table->records())
      if (kvdbIsShapeFileStyle(style)) hosts.emplace(style->fileName(), style->objectId());
    forEachUnmapped(&KvDbDatabase::getTextStyleTableId, [&](const KvDbSymbolTableRecord* style) {
      if (kvdbIsShapeFileStyle(style))
        kvdbAssignCounterpart(m_idMap, style->objectId(),
                              hosts[static_cast<const KvDbTextStyleTableRecord*>(style)->fileName()]);
    });
  }

  // Marks the dictionary as cloned, so that its entries keep their keys.
  void pairDictionaries(KvDbDictionaryGetter getDictionary, bool sameKeyIsSame) {
    const KvDbDictionaryPtr own = (m_pReference->*getDictionary)(false).openObject();
    if (own.isNull()) return;
    const KvDbDictionaryPtr hosts = (m_pHost->*getDictionary)(true).safeOpenObject();
    m_idMap.assign({own->objectId(), hosts->objectId(), true, true, false});
    if (!sameKeyIsSame) return;
    for (const KvDbDictionaryIterator& entry : *own)
      kvdbAssignCounterpart(m_idMap, entry.objectId(), hosts->getAt(entry.name()));
  }

  // The arrowheads that the host drawing has from an earlier load, also if no dimension style of the xref needs them
  // now.
  void updateCopiedBlocks() {
    const KvDbSymbolTablePtr blocks = m_pReference->getBlockTableId().safeOpenObject();
    for (const KvDbObjectId& id : kvdbCopiedXrefBlocks(KvDbBlockTableRecordPtr(m_block.safeOpenObject()))) {
      const KvString name = KvDbSymUtil::getSymbolName(id);
      if (isStarName(name)) continue; // copied with the others
      if (const KvDbObjectId own = blocks->getAt(name.mid(name.find(L'|') + 1)); !own.isNull())
        kvdbWblockCloneDependency(own, m_idMap);
    }
  }

  void cloneEntries(KvDbDictionaryGetter getDictionary) {
    if (const KvDbDictionaryPtr own = (m_pReference->*getDictionary)(false).openObject(); !own.isNull())
      for (const KvDbDictionaryIterator& entry : *own) kvdbWblockCloneDependency(entry.objectId(), m_idMap);
  }

  static bool isSpace(const KvDbBlockTableRecord* block) {
    return block->isLayout() || kvdbIsPaperSpaceName(block->getName()) ||
           block->objectId() == block->database()->getModelSpaceId();
  }

  // KvDbSymbolTable::add would throw for records of another drawing.
  void moveToHostDrawing(const KvDbBlockTableRecord* block, KvDbSymbolTable* table) {
    KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
    KvXrefLink::Place abroad{table->objectId(), KvDbSymUtil::getSymbolName(m_block) + L"|" + block->getName(), {}};
    abroad.baseName = abroad.name;
    if (isStarName(block->getName())) {
      abroad.baseName = block->getName().left(2) + L"|REF";
      abroad.name = implOf<KvDbBlockTableImpl>(KvDbBlockTablePtr(KvDbSymbolTablePtr(table)))
                        ->numberedName(abroad.baseName, impl->items().size(), KvDbObjectId());
    } else if (const KvDbObjectId rival = table->getAt(abroad.name); !rival.isNull()) {
      if (!kvdbIsOfOtherXref(rival, m_block)) kvdbAssignCounterpart(m_idMap, block->objectId(), rival);
      return;
    }
    KvDbDrawingXrefs::of(m_pReference).moveToHostDrawing(block->objectId(), abroad);
    impl->append(table, block->objectId());
  }

  KvDbIdMapping& m_idMap;
  KvDbDatabase *const m_pReference, *const m_pHost;
  const KvDbObjectId m_block;
};

} // namespace

KvDbIdMappingImplPtr kvdbNewXrefMapping(KvDbDatabase* reference, const KvDbObjectId& block) {
  const KvDbIdMappingImplPtr idMap =
      KvDbIdMappingImpl::createObject(reference, block.database(), KvDb::kDcSymTableMerge);
  idMap->m_insertingXrefBlockId = block;
  return idMap;
}

bool kvdbIsOfOtherXref(const KvDbObjectId& id, const KvDbObjectId& block) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  if (record.isNull() || kvdbIsShapeFileStyle(record)) return false;
  const KvDbObjectId theirs = KvDbSymbolTableRecordImpl::xRefBlockId(record);
  return record->database() != block.database() || (!theirs.isErased() && theirs != block);
}

void kvdbMergeXref(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, void (*translate)(KvDbIdMapping&),
                   KvDbObjectIdArray* outdated) {
  KvDbDrawingXrefs& reference = KvDbDrawingXrefs::of(idMap.origDb());
  kvdbWriteXrefLinkUndo(idMap.destDb(), idMap.origDb(), kUndoXrefSymbolsForwarded);
  reference.setLink({block->objectId(), nullptr, {}, reference.link().bound});
  KvDbObjectIdArray former = kvdbCopiedXrefBlocks(block);
  processNestedXrefs(idMap, block, outdated); // first, since copies may refer to records of nested xrefs
  XrefMerge merge(idMap);
  kvdbCloneInOrder(idMap, [&] { merge.clone(); });
  translate(idMap);
  kvdbCopyXrefLayerStates(idMap);
  merge.moveUnclonedToHostDrawing();
  merge.forgetLoadedFonts();
  merge.finish();
  for (const KvDbObjectId& id : kvdbCopiedXrefBlocks(block)) former.remove(id);
  kvdbEraseReplaced(former); // anonymous blocks, which always get new copies
}

// --- restoring the original names, and merging again

namespace {

void forgetXrefBlocks(const KvDbDatabase* host, const KvDbDatabase* reference) {
  const KvDbSymbolTablePtr table = host->getBlockTableId().safeOpenObject(KvDb::kForWrite);
  KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  for (size_t i = 0; i < impl->items().size(); ++i)
    if (impl->items()[i].originalDatabase() == reference)
      writing<KvDbSymbolTableImpl>(table)->replaceItem(i, KvDbObjectId());
  impl->dropRemovedEnd(); // else the table would grow with each load
}

// Block references in the loaded drawing to its own xrefs are listed in the blocks of the host drawing. Removes these
// entries with their places, so that a nested xref does not seem to be inserted in the host drawing.
void removeXrefBlockReferenceIds(KvDbIdMapping& idMap) {
  kvdbForEachPair(idMap, [&](const KvDbIdPair& pair) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(pair.value().openObject(KvDb::kForRead, true));
    if (block.isNull()) return;
    KvDbObjectIdArray inserts, erased;
    block->getBlockReferenceIds(inserts);
    block->getErasedBlockReferenceIds(erased);
    inserts.append(erased);
    for (const KvDbObjectId& id : inserts)
      if (id.originalDatabase() == idMap.origDb()) KvDbBlockTableRecordImpl::removeReferenceIdFrom(pair.value(), id);
    if (!inserts.isEmpty()) KvDbBlockTableRecordImpl::dropRemovedReferences(pair.value());
  });
}

} // namespace

void kvdbUnlinkXref(KvDbDatabase* reference, int code) {
  KvDbDrawingXrefs& own = KvDbDrawingXrefs::of(reference);
  const KvDbIdMappingPtr idMap = own.link().mapping;
  if (idMap.isNull()) return;
  KvDbDatabase* host = idMap->destDb();
  removeXrefBlockReferenceIds(*idMap);
  forgetXrefBlocks(host, reference);
  kvdbWriteXrefLinkUndo(host, reference, code);
  own.setLink({own.link().blockId, nullptr, {}, own.link().bound});
}

void KvDbDatabase::restoreOriginalXrefSymbols() {
  if (xrefBlockId().isNull()) throw KvError(eNotXref);
  KvDbDatabase* const host = xrefBlockId().database();
  kvdbXrefTransaction(host, [this, host] {
    kvdbUnlinkXref(this, kUndoXrefSymbolsRestored);
    kvdbForwardNestedRecords(host, xrefBlockId());
  });
}

void KvDbDatabase::restoreForwardingXrefSymbols() {
  if (xrefBlockId().isNull()) throw KvError(eNotXref);
  if (!KvDbDrawingXrefs::of(this).link().mapping.isNull()) return;
  kvdbXrefTransaction(xrefBlockId().database(), [this] {
    const KvDbBlockTableRecordPtr block = xrefBlockId().safeOpenObject(KvDb::kForWrite);
    kvdbMergeXref(*kvdbNewXrefMapping(this, xrefBlockId()), block, kvdbTranslateClonedIds);
    kvdbForwardNestedRecords(block->database(), block->objectId());
  });
}

void kvdbWithOwnXrefSymbols(KvDbDatabase* source, KvDbDatabase* destination, const std::function<void()>& work) {
  if (!source || source == destination || KvDbDrawingXrefs::of(source).link().mapping.isNull()) return work();
  if (destination != source->xrefBlockId().database()) {
    const KvDbDrawingXrefs::OwnNames ownNames(source);
    return work();
  }
  kvdbXrefTransaction(destination, [&] { // its tables must not list the records that it is going to copy
    source->restoreOriginalXrefSymbols();
    work();
    source->restoreForwardingXrefSymbols();
  });
}
