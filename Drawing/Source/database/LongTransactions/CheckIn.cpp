// Transferring the edited copies to the originals. The copies are copied back into the origin block, with everything
// that they need. Each of these new objects then exchanges its id with the original that it continues. So the id of the
// original leads to the new content, and the old content can be erased under the other id.
#include "Blocks/DbSortentsTableImpl.h"
#include "Blocks/EntityContainer.h"
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "Cloning/DbXlateFilerImpl.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbSymUtl.h"
#include "Entities/DbEntityImpl.h"
#include "LongTransactionSteps.h"
#include "Objects/ReferenceCheck.h"
#include "Undo/DatabaseRecords.h"
#include <unordered_map>
#include <unordered_set>

namespace {

using Impl = KvDbLongTransactionImpl;

// The reactors that an application has attached watch the ids, whatever their content is.
void exchangeTransientReactors(const KvDbObject* a, const KvDbObject* b) {
  KvDbObjectImpl *implA = KvDbSystemInternals::getImpl(a), *implB = KvDbSystemInternals::getImpl(b);
  if (!implA->hasTransientReactors() && !implB->hasTransientReactors()) return;
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(a->database(), kUndoReactorsExchanged)) {
    undo->wrSoftPointerId(a->objectId());
    undo->wrSoftPointerId(b->objectId());
  }
  const KvArray<KvSmartPtr<KvDbObjectReactor>> ofA = implA->takeTransientReactors();
  implA->setTransientReactors(implB->takeTransientReactors());
  implB->setTransientReactors(ofA);
}

class Transfer {
public:
  explicit Transfer(KvDbLongTransaction* transaction)
      : m_pImpl(implOf<Impl>(transaction)), m_origin(m_pImpl->m_originBlock),
        m_pOriginDrawing(m_pImpl->originDrawing()),
        m_toNew(KvDbIdMappingImpl::createObject(m_pOriginDrawing, m_pOriginDrawing, kFollowsHandles)),
        m_toOriginals(KvDbIdMappingImpl::createObject(m_pOriginDrawing, m_pOriginDrawing, kFollowsHandles)) {}

  void run() {
    const KvDbObjectIdArray edited = editedEntities();
    refuseToContainItself(edited);
    copyBack(edited);
    leavePartsToTheirOwners();
    findSharedBlocks();
    settleOriginals();
    if (m_pImpl->m_type != KvDbLongTransaction::kWithinDrawing)
      for (const std::vector<Exchange>* list : {&m_exchanges, &m_variants})
        for (const Exchange& each : *list)
          kvdbReturnReferences(*m_pImpl->m_pCheckOutMap, each.original.safeOpenObject(), each.edited.safeOpenObject(),
                               kvdbOpenDespiteLock(each.copy));
    for (const Exchange& each : m_exchanges) exchange(each);
    for (const Exchange& each : m_exchanges) {
      translate(each.original, m_toOriginals);
      translate(each.copy, m_toNew);
    }
    for (const KvDbObjectId& id : m_added) translate(id, m_toOriginals);
    for (const KvDbObjectId& id : m_formerOwners) translate(id, m_toNew);
    kvdbEraseReplaced(m_withoutCopy);
    for (const Exchange& each : m_exchanges)
      if (each.copy->ownerId() == m_origin) kvdbEraseReplaced({each.copy});
    for (const Exchange& each : m_exchanges)
      if (isAnonymousBlock(each.copy)) kvdbEraseReplaced({each.copy});
    takeDrawOrder();
    kvdbForEachPair(*m_pImpl->m_pCheckInMap, [this](const KvDbIdPair& returned) {
      if (returned.isCloned() && returned.key().objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc()))
        takeInnerDrawOrder(returned.key());
    });
  }

private:
  struct Exchange {
    KvDbObjectId original, edited, copy;
  };
  // Between objects of one drawing, only these mappings translate the handles in extended data.
  static constexpr KvDb::DeepCloneType kFollowsHandles = KvDb::kDcExplode;

  bool isToReturn(const KvDbObjectId& id) const {
    const int flags = m_pImpl->workSet().flagsOf(id);
    return flags != KvWorkSet::kNoMember && !(flags & (KvWorkSet::kRemoved | KvWorkSet::kInOrigin));
  }

  // In the order in which they lie in the destination block: new entities keep this order.
  KvDbObjectIdArray editedEntities() const {
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& id : kvdbEntityIds(m_pImpl->m_destinationBlock))
      if (isToReturn(id)) ids.append(id);
    return ids;
  }

  // A reference may have been directed to another block since it joined the work set.
  void refuseToContainItself(const KvDbObjectIdArray& edited) const {
    std::unordered_set<KvDbStub*> showing;
    for (const KvDbObjectId& id : edited) {
      if (!id.objectClass()->isDerivedFrom(KvDbBlockReference::desc())) continue;
      if (showing.empty()) showing = kvdbBlocksShowing(m_origin);
      if (showing.contains(KvDbBlockReferencePtr(id.safeOpenObject())->blockTableRecord()))
        throw KvError(eBlockConflict);
    }
  }

  void copyBack(const KvDbObjectIdArray& edited) {
    m_pImpl->m_pCheckInMap = KvDbIdMapping::createObject();
    if (edited.isEmpty()) return;
    KvDbDatabase* drawing = m_pImpl->m_destinationBlock.database();
    if (m_pImpl->m_type == KvDbLongTransaction::kWithinDrawing)
      return drawing->deepCloneObjects(edited, m_origin, *m_pImpl->m_pCheckInMap);
    pairNamelessRecords();
    drawing->wblockCloneObjects(edited, m_origin, *m_pImpl->m_pCheckInMap, KvDb::kDrcPlainName);
  }

  // Others are found by their names. The copies of these have got names, which other records may have by now.
  void pairNamelessRecords() const {
    kvdbForEachPair(*m_pImpl->m_pCheckOutMap, [this](const KvDbIdPair& checkedOut) {
      const KvDbObjectId original = checkedOut.key();
      if (checkedOut.isCloned() && original.objectClass()->isDerivedFrom(KvDbSymbolTableRecord::desc()) &&
          !original.isErased() && KvDbSymUtil::getSymbolName(original).isEmpty())
        kvdbAssignCounterpart(*m_pImpl->m_pCheckInMap, checkedOut.value(), original);
    });
  }

  // Attributes and vertices that the user has given to another entity are still in the list of the former one.
  void leavePartsToTheirOwners() const {
    kvdbForEachPair(*m_pImpl->m_pCheckInMap, [](const KvDbIdPair& returned) {
      const KvDbObjectId owner = returned.value();
      if (!returned.isCloned() || !owner.objectClass()->isDerivedFrom(KvDbEntity::desc())) return;
      const KvDbObjectPtr entity = kvdbOpenDespiteLock(owner);
      KvEntityContainer* const parts = KvDbSystemInternals::getImpl(entity)->entContainer();
      if (!parts) return;
      for (const KvDbObjectId id : KvObjectContainer::Entries(parts->entries()))
        if (!id.isNull() && id->ownerId() != owner) parts->remove(id);
    });
  }

  static bool isAnonymousBlock(const KvDbObjectId& id) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    return !block.isNull() && block->isAnonymous() && !block->isLayout();
  }

  // Finds the anonymous blocks that are also shown by references outside the edit. These references must not change, so
  // the edited ones get new blocks.
  void findSharedBlocks() {
    std::vector<KvDbObjectId> waiting;
    std::unordered_multimap<KvDbStub*, KvDbObjectId> shownIn;
    const auto share = [&](const KvDbObjectId& block) {
      if (m_shared.insert(block).second) waiting.push_back(block);
    };
    kvdbForEachPair(*m_pImpl->m_pCheckOutMap, [&](const KvDbIdPair& checkedOut) {
      const KvDbObjectId block = checkedOut.key();
      if (!checkedOut.isCloned() || !isAnonymousBlock(block)) return;
      m_pOriginDrawing->closeInput(); // block references are not known before they are read
      KvDbObjectIdArray references;
      KvDbBlockTableRecordPtr(block.safeOpenObject())->getBlockReferenceIds(references);
      for (const KvDbObjectId& id : references) {
        const KvDbObjectId owner = id->ownerId();
        if (!kvdbPairOf(*m_pImpl->m_pCheckOutMap, id).isCloned() || (owner != m_origin && !isAnonymousBlock(owner)))
          share(block);
        else
          shownIn.emplace(owner, block);
      }
    });
    while (!waiting.empty()) {
      const auto [first, last] = shownIn.equal_range(waiting.back());
      waiting.pop_back();
      for (auto each = first; each != last; ++each) share(each->second);
    }
  }

  // Records and styles are not exchanged: other objects of the drawing use them too. But anonymous blocks, such as the
  // pictures of dimensions, are parts of the entities that show them. Returns the origin or the anonymous block in
  // which the object is, or null.
  KvDbObjectId blockAround(KvDbObjectId id) const {
    constexpr int kDeepest = 1000; // ownership in damaged drawings can be cyclic
    for (int depth = 0; depth < kDeepest && !id.isNull(); ++depth, id = id->ownerId()) {
      if (id->ownerId() == m_origin) return m_origin;
      if (isAnonymousBlock(id)) return id;
    }
    return KvDbObjectId();
  }

  // An original whose copy has been erased, removed or moved to another block is erased. It stays, with its former
  // content, if its class or an overrule has refused to copy it back.
  void settleWithoutCopy(const KvDbObjectId& original, const KvDbObjectId& copy) {
    const bool isInEdit = isToReturn(copy) && !copy.isErased() && copy->ownerId() == m_pImpl->m_destinationBlock;
    if (!isInEdit)
      m_withoutCopy.append(original);
    else if (!m_pImpl->m_editedReference.isNull() && !(m_pImpl->workSet().flagsOf(copy) & KvWorkSet::kWasInvisible))
      kvThrowIfFailed(KvDbEntityImpl::openDespiteLock(original)->setVisibility(KvDb::kVisible, false));
  }

  // An entity that the user has put into another block is a new entity there. Parts keep their ids wherever they go.
  bool hasSuccessor(const KvDbObjectId& original, const KvDbIdPair& returned) const {
    if (!returned.isCloned()) return false;
    const KvDbObjectId former = original->ownerId(), present = returned.value()->ownerId();
    if (former == m_origin || present == m_origin) return former == present;
    const auto isBlock = [](const KvDbObjectId& id) { return kvdbRefersTo(id, KvDbBlockTableRecord::desc()); };
    if (!isBlock(former) && !isBlock(present)) return true;
    const KvDbObjectId edited = kvdbPairOf(*m_pImpl->m_pCheckOutMap, former).value();
    return present == kvdbPairOf(*m_pImpl->m_pCheckInMap, edited).value();
  }

  // Finds the new object for each original.
  void settleOriginals() {
    kvdbForEachPair(*m_pImpl->m_pCheckOutMap, [this](const KvDbIdPair& checkedOut) {
      const KvDbObjectId original = checkedOut.key(), copy = checkedOut.value();
      if (!checkedOut.isCloned() || original.isErased()) return;
      const KvDbIdPair returned = kvdbPairOf(*m_pImpl->m_pCheckInMap, copy);
      const bool hasNewContent = hasSuccessor(original, returned);
      const KvDbObjectId block = hasNewContent ? blockAround(original) : KvDbObjectId();
      if (m_shared.contains(block)) {
        m_variants.push_back({original, copy, returned.value()});
      } else if (!block.isNull()) {
        m_toNew->assign({original, returned.value(), true, false, true});
        for (const KvDbObjectId& id : {copy, returned.value()})
          m_toOriginals->assign({id, original, true, false, true});
        m_exchanges.push_back({original, copy, returned.value()});
      } else if (const int flags = m_pImpl->workSet().flagsOf(copy);
                 flags != KvWorkSet::kNoMember && (flags & KvWorkSet::kPrimary) && !hasNewContent) {
        settleWithoutCopy(original, copy);
      }
    });
    kvdbForEachPair(*m_pImpl->m_pCheckInMap, [this](const KvDbIdPair& returned) {
      if (!returned.isCloned() || kvdbPairOf(*m_toOriginals, returned.value()).isCloned()) return;
      for (const KvDbObjectId& id : {returned.key(), returned.value()}) // links may name the copy that was edited
        m_toOriginals->assign({id, returned.value(), false, false, true});
      m_added.push_back(returned.value());
    });
    findFormerOwners();
  }

  // Finds the owners without new content whose parts the user has given to other entities.
  void findFormerOwners() {
    std::unordered_set<KvDbStub*> met{m_origin};
    for (const Exchange& each : m_exchanges)
      if (const KvDbObjectId owner = each.original->ownerId();
          !kvdbPairOf(*m_toNew, owner).isCloned() && met.insert(owner).second && !blockAround(owner).isNull())
        m_formerOwners.push_back(owner);
  }

  void exchange(const Exchange& each) {
    const KvDbObjectPtr original = kvdbOpenDespiteLock(each.original), copy = kvdbOpenDespiteLock(each.copy);
    moveReactors(original, copy);
    original->swapIdWith(each.copy);
  }

  // Reactors outside the block watch the original, whatever its content is. Those inside are part of the content.
  void moveReactors(KvDbObject* original, KvDbObject* copy) const {
    const KvDbObjectIdArray watching = original->getPersistentReactors(), edited = copy->getPersistentReactors();
    KvDbObjectIdArray wanted;
    for (const KvDbObjectId& id : watching) {
      const KvDbIdPair inside = kvdbPairOf(*m_toNew, id);
      if (!inside.isCloned())
        wanted.append(id);
      else if (edited.contains(inside.value()))
        wanted.append(inside.value());
    }
    for (const KvDbObjectId& id : edited)
      if (!wanted.contains(id) && !kvdbPairOf(*m_toOriginals, id).value().isNull()) wanted.append(id);
    if (wanted != edited) {
      for (const KvDbObjectId& id : edited) copy->removePersistentReactor(id);
      for (const KvDbObjectId& id : wanted) copy->addPersistentReactor(id);
    }
    exchangeTransientReactors(original, copy);
  }

  void translate(const KvDbObjectId& id, const KvDbIdMappingPtr& idMap) {
    const KvDbObjectPtr object = kvdbOpenDespiteLock(id);
    object->assertWriteEnabled(); // undo restores the object as it is now
    if (KvEntityContainer* parts = KvDbSystemInternals::getImpl(object)->entContainer()) parts->recordListForUndo();
    m_filer.setIdMapping(idMap);
    m_filer.translateObjectIds(object);
    KvDbObjectImpl::updateOwnedObjects(object, id);
  }

  // The entities are drawn above each other as in the destination, except for those that only came along.
  void takeDrawOrder() const {
    KvDbObjectIdArray order;
    for (const KvDbObjectId& id : kvdbEntitiesInDrawOrder(m_pImpl->m_destinationBlock)) {
      const KvDbIdPair returned = isToReturn(id) ? kvdbPairOf(*m_pImpl->m_pCheckInMap, id) : KvDbIdPair();
      if (!returned.isCloned()) continue;
      const KvDbIdPair settled = kvdbPairOf(*m_toOriginals, returned.value());
      const bool isArranged = m_pImpl->workSet().flagsOf(id) & (KvWorkSet::kPrimary | KvWorkSet::kAdded);
      if (isArranged || !settled.isCloned()) order.append(settled.value());
    }
    kvdbSetDrawOrder(KvDbBlockTableRecordPtr(m_origin.safeOpenObject()), order);
  }

  // The table has come back with the sort handles of the copies, but the entities have their former handles again.
  void takeInnerDrawOrder(const KvDbObjectId& editedBlock) const {
    const KvDbObjectId block = kvdbPairOf(*m_toOriginals, editedBlock).value();
    const KvDbSortentsTablePtr table = KvDbBlockTableRecordPtr(block.safeOpenObject())->getSortentsTable(false);
    if (table.isNull()) return;
    KvDbObjectIdArray order;
    for (const KvDbObjectId& id : kvdbEntitiesInDrawOrder(editedBlock))
      if (const KvDbIdPair returned = kvdbPairOf(*m_toOriginals, id); !returned.value().isNull())
        order.append(returned.value());
    table->assertWriteEnabled();
    implOf<KvDbSortentsTableImpl>(table)->resetSortHandles();
    table->setRelativeDrawOrder(order);
  }

  struct Filer : KvStaticRxObject<KvDbXlateFilerImpl> {
    Filer() { setInFluxOnly(false); }
  };

  Impl* const m_pImpl;
  const KvDbObjectId m_origin;
  KvDbDatabase* const m_pOriginDrawing;
  // Between the originals and the new objects that replace them. Objects without an original are their own.
  const KvDbIdMappingPtr m_toNew, m_toOriginals;
  std::unordered_set<KvDbStub*> m_shared;        // see findSharedBlocks
  std::vector<Exchange> m_exchanges, m_variants; // the latter are in the new blocks, and keep their ids
  std::vector<KvDbObjectId> m_added;             // new objects without an original
  KvDbObjectIdArray m_withoutCopy;               // originals to be erased; their parts may have new owners
  std::vector<KvDbObjectId> m_formerOwners;      // see findFormerOwners
  Filer m_filer;
};

} // namespace

void kvdbTransferToOrigin(KvDbLongTransaction* transaction) { Transfer(transaction).run(); }

void kvdbReplayReactorExchange(KvDbDatabase*, int, KvDbDwgFiler* filer) {
  const KvDbObjectPtr a = filer->rdSoftPointerId().openObject(KvDb::kForRead, true),
                      b = filer->rdSoftPointerId().openObject(KvDb::kForRead, true);
  if (!a.isNull() && !b.isNull()) exchangeTransientReactors(a, b);
}
