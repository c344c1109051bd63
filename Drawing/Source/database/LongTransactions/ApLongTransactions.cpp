// The manager of long transactions: who is notified, what is refused, and the frame in which the steps run.
#include "ApLongTransactions.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDatabaseReactor.h"
#include "DbDwgClassMap.h"
#include "KvRxDictionary.h"
#include "KvScopedValue.h"
#include "LongTransactionSteps.h"
#include "Module/ClassTable.h"
#include "Undo/AllOrNothing.h"
#include "XRef/DbDrawingXrefs.h"
#include "XRef/XrefSteps.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvApLongTransactionReactor, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvApLongTransactionManager, KvRxObject);

using Impl = KvDbLongTransactionImpl;

namespace {

constexpr KvChar kRegistryKey[] = L"KvApLongTransactionManager";

// --- new entities join the edit

thread_local bool t_isChangingDrawings = false; // the entities that are created meanwhile are not the user's

class NewEntityReactor : public KvStaticRxObject<KvDbDatabaseReactor> {
  void objectAppended(const KvDbDatabase* drawing, const KvDbObject* object) override {
    if (t_isChangingDrawings) return;
    const auto current = KvDbLongTransaction::cast(KvDbDrawingXrefs::of(drawing).longTransactionId.openObject());
    if (current.isNull() || object->ownerId() != current->destinationBlock() ||
        current->workSetHas(object->objectId(), true) || !Impl::isAddition(current, object))
      return;
    kvThrowIfFailed(current->upgradeOpen());
    (void)current->addToWorkSet(object->objectId()); // what it refuses stays outside the edit
  }
} g_newEntities;

// Entities that the application still holds open have not been announced yet.
void addOpenEntities(KvDbLongTransaction* transaction) {
  const KvDbObjectId id = transaction->objectId(), block = transaction->destinationBlock();
  if (block.isErased() || KvDbDrawingXrefs::of(transaction->database()).longTransactionId != id) return;
  for (const KvDbObjectId& entity : KvDbBlockTableRecordPtr(block.safeOpenObject())->ids())
    if (!transaction->workSetHas(entity, true) && !entity.objectLeftOnDisk() &&
        Impl::isAddition(transaction, entity.safeOpenObject()))
      (void)transaction->addToWorkSet(entity);
}

// --- both drawings change together

void endUndoStep(KvDbDatabase* drawing) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(drawing);
  if (impl->numActiveTransactions() == 0 && !impl->isUndoingBack() && impl->existingUndoFiler())
    impl->existingUndoFiler()->endStep();
}

// Runs `work` completely or not at all. If the originals are in an xref, its drawing has its own names meanwhile, and
// its changes form one step, which is undone with that of the host drawing. `late` receives what reactors throw when
// the changes are final.
void changeDrawings(Impl* impl, KvFirstException& late, const KvDbWork& work) {
  KvDbDatabase *drawing = impl->m_destinationBlock.database(), *origin = impl->originDrawing();
  const KvScopedValue changing(t_isChangingDrawings, true), changingThis(impl->m_isChanging, true);
  if (impl->m_type == KvDbLongTransaction::kWithinDrawing || !origin) {
    kvdbAllOrNothing(drawing, work, &late);
  } else {
    const KvDbDatabasePtr kept(origin);
    const bool isInTransaction = drawing->numActiveTransactions() > 0;
    const auto inXref = [&] {
      KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(origin)->existingUndoFiler();
      undo->keepsFormerSteps = isInTransaction || kvdbSharesOpenStep(drawing, origin);
      work();
      if (undo->isStepOpen()) kvdbRecordSharedStep(drawing, origin);
    };
    endUndoStep(origin);
    // The transaction of the origin must be the outer one: a failure replays the undo records of the other drawing,
    // which would otherwise undo a step of the origin.
    kvdbAllOrNothing(
        {origin, drawing},
        [&] {
          impl->m_type == KvDbLongTransaction::kFromXref ? kvdbWithOwnXrefSymbols(origin, drawing, inXref) : work();
        },
        &late);
    endUndoStep(origin);
  }
}

// Returns the error if `work` throws. What it stores in its argument is thrown.
template<class Work> KvResult resultOf(Work work) {
  KvFirstException late;
  try {
    work(late);
  } catch (const KvError& error) {
    return error.code();
  } catch (...) {
    return eInvalidInput;
  }
  late.rethrow();
  return eOk;
}

// --- the origin

KvDbObjectId modelSpaceOfXref(const KvDbObjectId& reference) {
  const KvDbBlockReferencePtr shown = KvDbBlockReference::cast(reference.openObject());
  const KvDbBlockTableRecordPtr block =
      KvDbBlockTableRecord::cast(shown.isNull() ? nullptr : shown->blockTableRecord().openObject());
  const KvDbDatabase* xref = block.isNull() ? nullptr : block->xrefDatabase();
  return xref ? xref->getModelSpaceId() : KvDbObjectId();
}

KvDbLongTransaction::Type typeOf(const KvDbObjectId& originBlock, const KvDbDatabase* destination) {
  const KvDbDatabase* origin = originBlock.originalDatabase();
  if (origin == destination) return KvDbLongTransaction::kWithinDrawing;
  return origin->xrefBlockId().originalDatabase() == destination ? KvDbLongTransaction::kFromXref
                                                                 : KvDbLongTransaction::kFromOtherDrawing;
}

} // namespace

void kvdbWatchNewEntities(KvDbDatabase* database, bool on) {
  on ? database->addReactor(&g_newEntities) : database->removeReactor(&g_newEntities);
}

KvDbLongTransactionPtr kvdbOpenEdit(KvDbObjectId id) {
  KvDbLongTransactionPtr edit = KvDbLongTransaction::cast(id.openObject(KvDb::kForRead, true));
  while (!edit.isNull() && edit->isErased())
    edit = KvDbLongTransaction::cast(implOf<Impl>(edit)->m_previous.openObject(KvDb::kForRead, true));
  return edit;
}

bool kvdbHasLongTransaction(const KvDbDatabase* drawing) {
  const auto isOpenIn = [drawing](const KvDbDatabase* host) {
    KvDbLongTransactionPtr edit = kvdbOpenEdit(KvDbDrawingXrefs::of(host).longTransactionId);
    while (!edit.isNull() && host != drawing && implOf<Impl>(edit)->originDrawing() != drawing)
      edit = kvdbOpenEdit(implOf<Impl>(edit)->m_previous);
    return !edit.isNull();
  };
  const KvDbDatabase* host = drawing->xrefBlockId().originalDatabase();
  return isOpenIn(drawing) || (host && isOpenIn(host));
}

// --- the manager

class KvApLongTransactionManagerImpl : public KvApLongTransactionManager {
public:
  KvResult checkOut(KvDbObjectId& transactionId, KvDbObjectIdArray& ids, KvDbObjectId destinationBlock,
                    KvDbIdMapping& refused, KvDbObjectId editedReference) override {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(destinationBlock.openObject());
    if (block.isNull()) return eInvalidInput;
    KvDbDatabase* drawing = block->database();
    if (!drawing->xrefBlockId().isNull()) return eDifferentDatabase;
    if (!editedReference.isNull() && editedReference.originalDatabase() != drawing) return eDifferentDatabase;
    KvCheckOutLists lists;
    if (const KvResult unsuitable = sort(ids, lists, refused); unsuitable != eOk) return unsuitable;
    if (ids.isEmpty()) lists.originBlock = modelSpaceOfXref(editedReference);
    if (lists.originBlock.isNull()) return eInvalidInput;

    const KvDbLongTransactionPtr transaction = KvDbLongTransaction::createObject();
    Impl* impl = implOf<Impl>(transaction);
    impl->m_type = typeOf(lists.originBlock, drawing);
    impl->m_originBlock = lists.originBlock;
    // Keeps the ids of the origin valid if its drawing ends first, and the object in memory: a page would lose its
    // data.
    impl->setDatabase(lists.originBlock.originalDatabase());
    impl->setDatabase(nullptr);
    impl->m_destinationBlock = destinationBlock;
    impl->m_pCheckOutMap = KvDbIdMapping::createObject();
    return resultOf([&](KvFirstException& late) {
      bool isAnnounced = false;
      try {
        changeDrawings(impl, late, [&] {
          transactionId = drawing->addKvDbObject(transaction);
          isAnnounced = true;
          begin(*transaction, ids);
          lists.toCopy.clear(), lists.toStay.clear();
          kvThrowIfFailed(sort(ids, lists, refused));
          if (lists.toCopy.isEmpty() && lists.toStay.isEmpty()) throw KvError(eInvalidInput);
          start(transaction, lists, editedReference);
        });
      } catch (...) {
        if (isAnnounced) notifyAborted(*transaction);
        throw;
      }
    });
  }

  KvResult checkIn(KvDbObjectId id, KvDbIdMapping&, bool keepObjects) override {
    if (id.isNull()) return eInvalidInput;
    return resultOf([&](KvFirstException& late) {
      const KvDbLongTransactionPtr transaction = openToEnd(id);
      Impl* impl = implOf<Impl>(transaction);
      if (!impl->originDrawing()) throw KvError(eNoDatabase);
      // After a failure or undo, the edit goes on with the mapping of the check-out.
      const struct MappingReset {
        Impl* impl;
        ~MappingReset() { impl->m_pCheckInMap.release(); }
      } reset{impl};
      changeDrawings(impl, late, [&] {
        notify(&KvApLongTransactionReactor::beginCheckIn, *transaction);
        addOpenEntities(transaction);
        kvdbTransferToOrigin(transaction);
        kvdbRestoreCurrentLayer(transaction);
        if (!keepObjects) kvdbEraseCopies(transaction, false);
        notify(&KvApLongTransactionReactor::endCheckIn, *transaction);
        end(transaction);
      });
    });
  }

  KvResult abortLongTransaction(KvDbObjectId id, bool keepObjects) override {
    if (id.isNull()) return eInvalidInput;
    return resultOf([&](KvFirstException& late) {
      const KvDbLongTransactionPtr transaction = openToEnd(id);
      changeDrawings(implOf<Impl>(transaction), late, [&] {
        addOpenEntities(transaction);
        kvdbShowOriginals(transaction);
        kvdbRestoreCurrentLayer(transaction);
        if (!keepObjects) kvdbEraseCopies(transaction, true);
        end(transaction);
      });
      notifyAborted(*transaction);
    });
  }

  KvDbObjectId currentLongTransaction(const KvDbDatabase* drawing) const override {
    return drawing ? KvDbDrawingXrefs::of(drawing).longTransactionId : KvDbObjectId();
  }

  void addReactor(KvApLongTransactionReactor* reactor) override {
    if (reactor && !m_reactors.contains(reactor)) m_reactors.append(reactor);
  }
  void removeReactor(KvApLongTransactionReactor* reactor) override { m_reactors.remove(reactor); }

  KvResult addClassFilter(KvRxClass* cls) override {
    if (!cls) return eNullObject;
    if (cls == KvDbObject::desc() || cls == KvDbEntity::desc()) return eWrongType;
    if (!isFiltered(cls)) m_filtered.append(cls);
    return eOk;
  }
  bool isFiltered(KvRxClass* cls) const override { return cls && (isProxyClass(cls) || m_filtered.contains(cls)); }

private:
  // The module with the proxy classes may be loaded later than the manager is created.
  static constexpr KvUInt16 kProxyClasses[] = {kProxyObjectClass, kProxyEntityClass};
  static bool isProxyClass(const KvRxClass* cls) {
    return std::ranges::any_of(kProxyClasses, [cls](KvUInt16 type) { return kvdbDwgClassMapDesc(type) == cls; });
  }
  bool refusesClassOf(const KvDbEntity* entity) const {
    return kvdbIsOfDwgClass(entity->isA(), kProxyEntityClass) ||
           std::ranges::any_of(m_filtered, [entity](const KvRxClass* cls) { return entity->isKindOf(cls); });
  }

  // Checks the entities, and separates those that are copied from those that stay. All must be in one block.
  KvResult sort(const KvDbObjectIdArray& ids, KvCheckOutLists& lists, KvDbIdMapping& refused) const {
    KvDbObjectIdArray* list = &lists.toCopy;
    bool isAnyRefused = false;
    for (const KvDbObjectId& id : ids) {
      if (id.isNull()) {
        list = &lists.toStay;
        continue;
      }
      const KvDbEntityPtr entity = id.openObject();
      if (entity.isNull()) return eNotAnEntity;
      if (lists.originBlock.isNull() && !KvDbBlockTableRecord::cast(entity->ownerId().openObject()).isNull())
        lists.originBlock = entity->ownerId();
      if (lists.originBlock.isNull() || entity->ownerId() != lists.originBlock) return eInvalidOwner;
      if (refusesClassOf(entity)) {
        refused.assign(KvDbIdPair(id));
        isAnyRefused = true;
      }
      list->append(id);
    }
    return isAnyRefused ? eFilteredClass : eOk;
  }

  // Files of other programs can contain long transactions, but nothing that could be edited.
  static KvDbLongTransactionPtr openToEnd(const KvDbObjectId& id) {
    const KvDbLongTransactionPtr transaction = id.safeOpenObject(KvDb::kForWrite, true);
    if (implOf<Impl>(transaction)->m_isChanging) throw KvError(eNotApplicable); // called by a reactor
    if (transaction->isErased()) throw KvError(eWasErased);
    if (implOf<Impl>(transaction)->m_pCheckOutMap.isNull()) throw KvError(eInvalidInput);
    return transaction;
  }

  // --- notifications. A reactor may remove itself or others meanwhile.
  template<class Tell> void forEachReactor(Tell tell) const {
    const KvArray<KvApLongTransactionReactor*> reactors = m_reactors;
    for (KvApLongTransactionReactor* reactor : reactors)
      if (m_reactors.contains(reactor)) tell(reactor);
  }
  using Notification = void (KvApLongTransactionReactor::*)(KvDbLongTransaction&);
  void notify(Notification notification, KvDbLongTransaction& transaction) const {
    forEachReactor([&](KvApLongTransactionReactor* reactor) { (reactor->*notification)(transaction); });
  }
  void notifyAborted(KvDbLongTransaction& transaction) const { // when everything has been restored
    const KvScopedValue changing(implOf<Impl>(&transaction)->m_isChanging, true);
    KvFirstException ignored;
    forEachReactor([&](KvApLongTransactionReactor* reactor) {
      ignored.attempt([&] { reactor->abortLongTransaction(transaction); });
    });
  }

  void begin(KvDbLongTransaction& transaction, KvDbObjectIdArray& ids) const {
    bool isVetoed = false;
    forEachReactor([&](KvApLongTransactionReactor* reactor) {
      reactor->m_hasVetoed = false;
      reactor->beginCheckOut(transaction, ids);
      isVetoed |= std::exchange(reactor->m_hasVetoed, false);
    });
    if (isVetoed) throw KvError(eVetoed);
  }

  void start(KvDbLongTransaction* transaction, const KvCheckOutLists& lists,
             const KvDbObjectId& editedReference) const {
    Impl* impl = implOf<Impl>(transaction);
    KvDbDatabase* drawing = transaction->database();
    impl->m_previous = currentLongTransaction(drawing);
    kvdbWriteLongTransactionUndo(drawing, transaction->objectId());
    kvdbSetDrawOrderAside(transaction);
    kvdbCopyToDestination(transaction, lists);
    notify(&KvApLongTransactionReactor::endCheckOut, *transaction);
    impl->m_currentLayer = drawing->getCLAYER();
    kvdbOpenReference(transaction, editedReference);
  }

  // The edit that was current before becomes current again, unless it has ended meanwhile.
  void end(KvDbLongTransaction* transaction) const {
    kvdbRestoreDrawOrder(transaction);
    kvdbCloseReference(transaction);
    if (KvDbDatabase* drawing = transaction->database(); currentLongTransaction(drawing) == transaction->objectId()) {
      const KvDbLongTransactionPtr previous = kvdbOpenEdit(implOf<Impl>(transaction)->m_previous);
      kvdbWriteLongTransactionUndo(drawing, previous.isNull() ? KvDbObjectId() : previous->objectId());
    }
    kvThrowIfFailed(transaction->erase());
  }

  KvArray<KvApLongTransactionReactor*> m_reactors;
  KvArray<KvRxClass*> m_filtered;
};

KV_DEFINE_STEP(
    LongTransactionManager,
    [] {
      kvrxSysRegistry()->putAt(
          kRegistryKey, KvRxObjectImpl<KvApLongTransactionManagerImpl, KvApLongTransactionManager>::createObject());
    },
    [] { kvrxSysRegistry()->remove(kRegistryKey); });

KvApLongTransactionManager* kvapLongTransactionManager() {
  // if the module is not running, the registry may not exist either
  if (!KvApLongTransactionManager::desc()) return nullptr;
  return KvApLongTransactionManager::cast(kvrxSysRegistry()->getAt(KvString(kRegistryKey))).get();
}
