// Binding: an xref, or some of its records, become part of the host drawing.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneEvents.h"
#include "Cloning/CloneSteps.h"
#include "DbBlockReference.h"
#include "DbDrawingXrefs.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbScale.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbXRefLayerPropertyOverride.h"
#include "Entities/DbEntityImpl.h"
#include "Filers/IdFiler.h"
#include "Host/HostReports.h"
#include "LayerStates/XrefLayerStates.h"
#include "Undo/DatabaseRecords.h"
#include "XRefMan.h"
#include "XrefSubCommand.h"
#include "XrefSteps.h"
#include <algorithm>
#include <new>
#include <unordered_set>

namespace {

enum BindActivity : int {
  kBindStarts = 0,
  kBindClones = 2,
  kBindHasCloned = 3,
  kBindEnds = 4,
  kBindFails = 5,
  kBindHasFailed = 6,
  kBindsBlock = 7,
  kBindsRecord = 8
};

auto bindItem(BindActivity activity, const KvDbObjectId& id) {
  return [=](KvRxEventImpl& events) { events.fire_xrefSubcommandBindItem(activity, id); };
}

void kvdbReportXrefError(KvResult code, const KvDbBlockTableRecord* block) {
  KvDbBaseHostAppServices& host = kvdbHostOf(block->database());
  const KvMessage missing = block->isUnloaded() ? msgXrefUnloaded : msgXrefNotFound;
  host.warning(code == eFileNotFound ? host.formatMessage(missing, block->getName()) : KvError(code).description());
}

// Copies a loaded drawing to its host drawing. Objects that were copied during loading are reused.
class XrefBinding {
public:
  XrefBinding(KvDbBlockTableRecord* block, bool asInserted)
      : m_pBlock(block), m_pHost(block->database()), m_pReference(block->xrefDatabase()),
        m_pIdMap(kvdbNewXrefMapping(m_pReference, block->objectId())) {
    m_pIdMap->m_context = asInserted ? KvDb::kDcBindingAsInserted : KvDb::kDcBinding;
    m_pIdMap->m_rule = asInserted ? KvDb::kDrcIgnore : KvDb::kDrcXrefMangleName;
  }

  // Runs `work` in one transaction, and sends the notifications of a copy. If it fails, notifies reactors with
  // `subject`. Returns the error code of a KvError, and rethrows other exceptions.
  KvResult run(const KvDbObjectId& subject, KvFirstException& late, const std::function<void()>& work) {
    KvResult result = eOk;
    try {
      kvdbXrefTransaction(m_pHost, late, [&] {
        try {
          work();
        } catch (...) {
          kvdbNotifyReactorsNoThrow(bindItem(kBindFails, subject));
          throw;
        }
      });
      kvdbNotifyReactors(late, [this](KvRxEventImpl& events) { events.fire_endDeepClone(*m_pIdMap); });
      return eOk;
    } catch (const KvError& error) {
      result = error.code();
    } catch (const std::bad_alloc&) {
      result = eOutOfMemory;
    } catch (...) {
      notifyFailed(subject);
      throw;
    }
    notifyFailed(subject);
    return result;
  }

  void bindAll() {
    m_pReference->restoreForwardingXrefSymbols();
    for (const KvDbObjectId& id : kvdbDependentRecords(m_pHost->getLayerTableId(), m_pBlock->objectId()))
      KvXRefLayerPropertyOverride::removeXRefLayerOverrides(id);
    begin(kUndoXrefTables);
    kvdbEraseXrefLayerStates(m_pHost, m_pBlock->objectId());
    kvdbNotifyReactors(bindItem(kBindClones, m_pBlock->objectId()));
    kvdbSetXrefDatabase(m_pBlock, nullptr);
    makeOrdinary();
    bindCopiesOfLoad();
    const KvDbObjectId model = m_pReference->getModelSpaceId();
    kvdbAssignCounterpart(*m_pIdMap, model, m_pBlock->objectId());
    kvdbPairLayerStates(*m_pIdMap);
    kvdbCloneInOrder(*m_pIdMap, [&] {
      cloneXrefTablesForBind();
      kvdbCloneLayerStates(*m_pIdMap);
      for (const KvDbObjectId& id : kvdbEntityIds(model)) kvdbWblockCloneIntoOwner(id, *m_pIdMap, m_pBlock->objectId());
    });
    kvdbCloneGroups(*m_pIdMap);
    kvdbNotifyReactors(bindItem(kBindHasCloned, m_pBlock->objectId()));
    translate();
    kvdbKeepBoundRecords(*m_pIdMap);
    kvdbRenameBoundLayerStates(*m_pIdMap, m_pBlock->getName());
    KvDbClone::updateSortentsTable(*m_pIdMap, model, m_pBlock->objectId());
    kvdbRepointUsersOfDrawing(m_pHost, m_pReference, m_pIdMap);
  }

  // ids: records of the loaded drawing that are listed in the host drawing, or their copies in the host drawing.
  void bindRecords(const KvDbObjectIdArray& ids) {
    m_pReference->restoreForwardingXrefSymbols();
    begin(kUndoXrefSymbolsRestored);
    kvdbNotifyReactors([this](KvRxEventImpl& events) { events.fire_beginWblockObjects(m_pReference, *m_pIdMap); });
    KvDbObjectIdArray bound;
    for (const KvDbObjectId& id : ids) {
      const KvDbObjectId own = m_originals.contains(id) ? m_originals[id] : id;
      kvdbNotifyReactors(
          bindItem(own.objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc()) ? kBindsBlock : kBindsRecord, own));
      id.originalDatabase() == m_pHost ? void(bound.append(id)) : kvdbWblockCloneDependency(id, *m_pIdMap);
      kvdbNotifyReactors(bindItem(kBindHasCloned, own));
    }
    translate();
    kvdbForEachPair(*m_pIdMap, [&](const KvDbIdPair& pair) {
      if (!pair.isCloned()) return;
      bound.append(pair.value());
      if (pair.value().objectClass()->isDerivedFrom(KvDbSymbolTableRecord::desc()))
        KvDbDrawingXrefs::of(m_pReference).addBoundRecord(pair.key(), pair.value());
    });
    bindWithAllTheyNeed(bound);
    m_pReference->restoreForwardingXrefSymbols();
  }

  // Binds a copy that loading has created in the host drawing, with all that it needs, without merging again.
  void bindCopy(const KvDbObjectId& id) {
    KvDbDrawingXrefs& reference = KvDbDrawingXrefs::of(m_pReference);
    kvdbWriteXrefLinkUndo(m_pHost, m_pReference, kUndoXrefTables);
    kvdbForEachPair(*reference.link().mapping, [this](const KvDbIdPair& pair) {
      if (!pair.value().isNull()) m_originals.emplace(pair.value(), pair.key());
    });
    bindWithAllTheyNeed({id});
    reference.forwardRecords({}); // no other ids, but those of the bound records are marked
  }

private:
  void begin(int undoCode) {
    kvdbStoreNamedArrowsById(m_pHost, m_pBlock->objectId());
    const KvDbIdMappingPtr ofLoad = KvDbDrawingXrefs::of(m_pReference).link().mapping;
    kvdbUnlinkXref(m_pReference, undoCode);
    kvdbAssignStandardIds(*m_pIdMap);
    kvdbForEachPair(*ofLoad, [this](const KvDbIdPair& pair) {
      // Views of the host drawing do not display the scales that loading has copied, such as "1:50_XREF". The bound
      // objects get "1:50", as after KvDbDatabase::insert.
      if (pair.key().objectClass()->isDerivedFrom(KvDbScale::desc())) return;
      kvdbAssignCounterpart(*m_pIdMap, pair.key(), pair.value());
      if (!pair.value().isNull()) m_originals.emplace(pair.value(), pair.key());
    });
    kvdbNotifyReactors([this](KvRxEventImpl& events) { events.fire_beginDeepClone(m_pHost, *m_pIdMap); });
    m_isAnnounced = true;
  }

  void notifyFailed(const KvDbObjectId& subject) const {
    kvdbNotifyReactorsNoThrow(bindItem(kBindHasFailed, subject));
    if (m_isAnnounced) kvdbNotifyCloneAborted (*m_pIdMap)();
  }

  void translate() const {
    kvdbAnnounceAndTranslate(*m_pIdMap);
    kvdbUpdateClonedBlocksDrawOrder(*m_pIdMap, true);
    kvdbForEachPair(*m_pIdMap, [this](const KvDbIdPair& pair) {
      if (pair.isCloned()) giveBlockIfMissing(pair.value());
    });
  }

  // In a damaged drawing, a block reference may refer to an object that is not a block. The host drawing could not be
  // saved as DXF with it, so the entity gets an empty block.
  void giveBlockIfMissing(const KvDbObjectId& copy) const {
    if (!copy.objectClass()->isDerivedFrom(KvDbBlockReference::desc())) return;
    const KvDbBlockReferencePtr insert = copy.openObject();
    if (insert.isNull() || !KvDbBlockTableRecord::cast(insert->blockTableRecord().openObject()).isNull()) return;
    kvdbWarn(eBlockNotFound, copy);
    const KvDbBlockReferencePtr writable = KvDbEntityImpl::openDespiteLock(copy);
    writable->setBlockTableRecord(KvDbDrawingXrefs::of(m_pHost).deadendXrefBlock());
  }

  void makeOrdinary() const {
    using Impl = KvDbBlockTableRecordImpl;
    m_pBlock->setPathName(KvString());
    m_pBlock->setIsUnloaded(false);
    Impl::clearNestedXrefIds(m_pBlock);
    writing<Impl>(m_pBlock)->setFlag(Impl::kFromXref | Impl::kFromOverlay, false);
  }

  static void makeIndependent(KvDbSymbolTableRecord* record) {
    KvDbSymbolTableRecordImpl::setXrefBlockId(record, KvDbObjectId());
    KvDbSymbolTableRecordImpl::setXrefResolved(record, false);
  }

  // The host drawing may have given a linetype of another xref to the layer, which layers of its own cannot have. It is
  // bound too, or copied if its xref is not loaded.
  void giveOwnLinetype(KvDbLayerTableRecord* layer) const {
    const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::cast(layer->linetypeObjectId().openObject());
    if (linetype.isNull() || !linetype->isDependent()) return;
    const KvDbObjectId blockId = KvDbSymbolTableRecordImpl::xRefBlockId(linetype);
    if (blockId == m_pBlock->objectId()) return;
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject());
    if (!block.isNull() && kvdbHasOwnXrefDatabase(block) &&
        !KvDbDrawingXrefs::of(block->xrefDatabase()).link().mapping.isNull())
      return XrefBinding(block, false).bindCopy(linetype->objectId());
    const KvString name = kvdbBoundName(linetype->getName());
    const KvDbSymbolTablePtr table = m_pHost->getLinetypeTableId().safeOpenObject(KvDb::kForWrite);
    if (!table->has(name)) {
      const KvDbLinetypeTableRecordPtr copy = KvDbLinetypeTableRecord::createObject();
      copy->setName(name);
      table->add(copy);
      copy->copyFrom(linetype); // not the name, which the other record has
      makeIndependent(copy);
    }
    layer->setLinetypeObjectId(table->getAt(name));
  }

  static KvString nameInFile(const KvDbObjectId& original) { // also while the id leads to the copy
    KvDbObjectPtr object;
    (void)original.openOwnObject(object);
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
    return record.isNull() ? KvString() : record->getName();
  }

  // Renames "Site|Walls" to "Site$0$Walls", or to "Walls", and "Site|*Lights" to "*Site$0$Lights". Returns the record
  // that already has the name "Walls", or null.
  KvDbObjectId bindXrefRecord(const KvDbObjectId& id) {
    const KvDbSymbolTableRecordPtr record = id.safeOpenObject(KvDb::kForWrite);
    makeIndependent(record);
    if (const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(record); !layer.isNull())
      giveOwnLinetype(layer);
    KvDbSymbolTableRecordImpl* impl = writing<KvDbSymbolTableRecordImpl>(record);
    const KvString merged = record->getName();
    const KvString inFile = !impl->needsName()         ? KvString()
                            : m_originals.contains(id) ? nameInFile(m_originals[id])
                                                       : merged.mid(merged.find(L'|') + 1);
    KvString own = kvdbBoundName(inFile); // it may belong to an xref in the loaded drawing
    const bool isAnonymousBlock = isStarName(own) && record->isKindOf(KvDbBlockTableRecord::desc());
    if (isAnonymousBlock) own = own.left(2); // the table adds a new number
    if (own.isEmpty() && impl->needsName())
      own = kvdbNameForNameless(id, KvDbSymbolTablePtr(record->ownerId().safeOpenObject()));
    const bool isPlain = m_pIdMap->m_rule == KvDb::kDrcIgnore || isAnonymousBlock || own.isEmpty();
    for (unsigned index = 0;; ++index) try {
        impl->setName(isPlain ? own : kvdbBoundName(m_pBlock->getName(), index, own));
        return KvDbObjectId();
      } catch (const KvError_DuplicateRecordName& duplicate) {
        if (isPlain) return duplicate.existingRecordId();
      }
  }

  // The copies of these objects are erased with that of the record. What refers to them will get what the existing
  // record has in their place.
  void forgetPartsOf(const KvDbObjectId& original) const {
    KvDbObjectIdArray parts{original};
    for (KvUInt32 i = 0; i < parts.size(); ++i)
      if (const KvDbObjectPtr object = parts[i].openObject(); i == 0 || m_pIdMap->remove(parts[i]))
        if (!object.isNull()) parts.append(kvdbOwnedIds(object));
  }

  // If the host drawing already has the name of a copy, its record replaces the copy.
  void bindCopiesOfLoad() {
    const KvDbIdMappingPtr givenWay = KvDbIdMappingImpl::createObject(m_pHost, m_pHost, KvDb::kDcSymTableMerge);
    KvDbObjectIdArray duplicates;
    for (const KvDbObjectId& id : kvdbDependentRecords(m_pHost, m_pBlock->objectId())) {
      const KvDbObjectId existing = bindXrefRecord(id);
      if (!existing.isNull()) duplicates.append(id);
      kvdbAssignCounterpart(*givenWay, id, existing);
      if (!m_originals.contains(id)) continue;
      kvdbAssignCounterpart(*m_pIdMap, m_originals[id], existing);
      if (!existing.isNull()) forgetPartsOf(m_originals[id]);
    }
    kvdbBindNestedRecords(m_pHost, m_pBlock->objectId(), *givenWay);
    if (duplicates.isEmpty()) return;
    m_pHost->closeInput();
    kvdbRepointUsersOfRecords(m_pHost, duplicates, givenWay);
    kvdbEraseReplaced(duplicates);
  }

  void cloneXrefTablesForBind() const {
    for (const KvDbObjectId& tableId : kvdbDependentTables(m_pReference))
      if (const KvDbSymbolTablePtr table = tableId.openObject(); !table.isNull())
        for (const KvDbSymbolTableRecordPtr record : table->records()) {
          const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(record);
          const bool staysBehind = !block.isNull() && (block->isLayout() || block->isFromOverlayReference());
          if (!record.isNull() && !record->isDependent() && !staysBehind)
            kvdbWblockCloneDependency(record->objectId(), *m_pIdMap);
        }
    kvdbWblockCloneDictionaryEntries(*m_pIdMap, &KvDbDatabase::getMLStyleDictionaryId);
    kvdbWblockCloneDictionaryEntries(*m_pIdMap, &KvDbDatabase::getTableStyleDictionaryId);
  }

  // Also binds all records that the objects need, since objects of the host drawing must not depend on records of the
  // xref.
  void bindWithAllTheyNeed(const KvDbObjectIdArray& objects) {
    struct NeedsFiler : KvStaticRxObject<KvIdFiler> {
      void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
        if (kind == KvDb::kHardPointerRef && !id.isErased() && met.insert(id).second) needed.append(id);
      }
      KvDbDatabase* database() const override { return drawing; }
      KvDbDatabase* drawing = nullptr;
      KvDbObjectIdArray needed;
      std::unordered_set<KvDbStub*> met;
    } filer;
    filer.drawing = m_pHost;
    for (const KvDbObjectId& id : objects) filer.wrId(KvDb::kHardPointerRef, id);
    const KvUInt32 given = filer.needed.size();
    for (KvUInt32 i = 0; i < filer.needed.size(); ++i) {
      const KvDbObjectId id = filer.needed[i];
      const KvDbObjectPtr object = id.safeOpenObject();
      const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
      const bool isCopyOfLoad =
          !record.isNull() && KvDbSymbolTableRecordImpl::xRefBlockId(record) == m_pBlock->objectId();
      if (i < given || isCopyOfLoad) object->dwgOutFields(&filer);
      if (!isCopyOfLoad) continue;
      bindXrefRecord(id);
      if (m_originals.contains(id)) KvDbDrawingXrefs::of(m_pReference).addBoundRecord(m_originals[id], id);
    }
  }

  const KvDbBlockTableRecordPtr m_pBlock;
  KvDbDatabase* const m_pHost;
  const KvDbDatabasePtr m_pReference;
  const KvDbIdMappingImplPtr m_pIdMap;
  std::unordered_map<KvDbStub*, KvDbObjectId> m_originals; // by the copy that loading has created in the host drawing
  bool m_isAnnounced = false;
};

KvResult bindOneXref(KvDbBlockTableRecord* block, bool asInserted, KvDbObjectIdArray& waiting, KvFirstException& late) {
  KvResult result = kvdbCheckXrefPreconditions(block->database(), block, kNeedsAll);
  if (result == eLongTransactionActive) return result;
  if (result == eOk && !kvdbHasOwnXrefDatabase(block)) result = eFileNotFound;
  if (result == eOk) {
    KvDbXRefManExt::getNestedXRefIds(block, waiting);
    XrefBinding binding(block, asInserted);
    result = binding.run(block->objectId(), late, [&] { binding.bindAll(); });
  }
  if (result != eOk) kvdbReportXrefError(result, block);
  return result;
}

} // namespace

KvResult KvDbXRefMan::bind(KvDbBlockTableRecord* block, bool insertBind) {
  if (!block) return eNullObject;
  if (const KvResult refused = kvdbCheckXrefPreconditions(block->database(), block, kNeedsDatabase | kNeedsNoTrace);
      refused != eOk)
    return refused;
  block->assertWriteEnabled(false, false);
  return kvdbRunXrefSubCommand(block, kXrefBind, [&](KvFirstException& late) {
    kvdbNotifyReactors(bindItem(kBindStarts, block->objectId()));
    KvDbObjectIdArray waiting;
    if (const KvResult failed = bindOneXref(block, insertBind, waiting, late); failed != eOk) return failed;
    for (KvUInt32 i = 0; i < waiting.size(); ++i) try {
        const auto nested = KvDbBlockTableRecord::cast(waiting[i].openObject(KvDb::kForWrite));
        if (!nested.isNull() && nested->isFromExternalReference()) // several xrefs can contain it
          (void)bindOneXref(nested, insertBind, waiting, late);    // reports its failure; the others are still bound
      } catch (...) {
        late.keep(std::current_exception());
      }
    kvdbNotifyReactors(late, bindItem(kBindEnds, block->objectId()));
    return eOk;
  });
}

KvResult KvDbXRefManExt::bindRecords(const KvDbObjectIdArray& ids, KvDbDatabase* host) {
  if (const KvResult refused = kvdbCheckXrefPreconditions(host, nullptr, kNeedsDatabase | kNeedsNoLongTransaction);
      refused != eOk)
    return refused;
  KvDbObjectIdArray blocks;
  std::unordered_map<KvDbStub*, KvDbObjectIdArray> groups;
  for (const KvDbObjectId& id : ids) {
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    if (record.isNull()) return eInvalidInput;
    if (!record->isDependent()) return eViewInXref;
    const auto block = KvDbBlockTableRecord::cast(KvDbSymbolTableRecordImpl::xRefBlockId(record).openObject());
    if (isStarName(record->getName()) || block.isNull() || block->database() != host || !kvdbHasOwnXrefDatabase(block))
      continue;
    if (!groups.contains(block->objectId())) blocks.append(block->objectId());
    groups[block->objectId()].append(record->objectId());
  }
  KvFirstException late;
  KvResult result = eOk;
  for (KvUInt32 i = 0; i < blocks.size() && result == eOk; ++i) {
    KvDbObjectIdArray& group = groups[blocks[i]];
    std::stable_partition(group.begin(), group.end(), [](const KvDbObjectId& id) {
      return id.objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc());
    });
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blocks[i].openObject());
    if (block.isNull() || !kvdbHasOwnXrefDatabase(block)) continue; // a reactor has changed it
    XrefBinding binding(block, false);
    result = binding.run(group[0], late, [&] { binding.bindRecords(group); });
  }
  late.rethrow();
  return result;
}
