// The clone filers, and the order in which the objects that they queue are cloned.
#include "DbDeepCloneFiler.h"

#include "CloneSteps.h"
#include "DbBlockTableRecord.h"
#include "DbCopyFiler.h"
#include "DbIdMappingImpl.h"
#include "KvScopedValue.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferenceCheck.h"
#include <deque>

KV_DEFINE_ABSTRACT_CLASS(KvDbDeepCloneFiler, KvDbDwgFiler);
KV_DEFINE_ABSTRACT_CLASS(KvDbWblockCloneFiler, KvDbDeepCloneFiler);

namespace {

struct QueuedClone {
  KvDbObjectId id;
  bool isWblock;
};

// All objects that one outermost call clones with one mapping. Cloning is depth-first, up to a maximum depth.
class CloneRun {
public:
  // Nested calls with the same mapping on this thread join the active run, and only the outermost
  // call goes on to clone what waits. A nested call with another mapping gets a run of its own.
  template<class Work> static void join(KvDbIdMapping& idMap, Work work) {
    if (t_pCurrent && &t_pCurrent->m_idMap == &idMap) return work(*t_pCurrent);
    CloneRun run(idMap);
    const KvScopedValue current(t_pCurrent, &run);
    work(run);
    // An entry is popped only after it has been cloned, because `queued` refers to it. Clones may
    // append meanwhile: push_back on a deque keeps references to its elements valid.
    for (; !run.m_waiting.empty(); run.m_waiting.pop_front()) run.cloneWaiting(run.m_waiting.front());
  }

  // Up to 32 clones are nested, at depths 0 to 31. Deeper objects wait for the outermost call,
  // which takes them up at depth 0 again, so a long chain of references does not deepen the
  // recursion further.
  void cloneSoon(const QueuedClone& queued) {
    constexpr int kDeepest = 32;
    if (m_depth >= kDeepest || isLoneEntity(queued)) return m_waiting.push_back(queued);
    cloneNow(queued);
  }

private:
  explicit CloneRun(KvDbIdMapping& idMap) : m_idMap(idMap) {}

  // True for an entity whose owner has not claimed it so far. It waits, so that its block can be
  // cloned first.
  bool isLoneEntity(const QueuedClone& queued) const {
    return queued.isWblock && !kvdbPairOf(m_idMap, queued.id).isOwnerXlated() &&
           queued.id.objectClass()->isDerivedFrom(KvDbEntity::desc());
  }

  // An entity is cloned with its block. If an existing block of the destination is used instead, the entity is not
  // cloned.
  void cloneWaiting(const QueuedClone& queued) {
    // Tested again, since the owner may have been cloned while the entity waited.
    const KvDbEntityPtr entity = isLoneEntity(queued) ? KvDbEntity::cast(kvdbOpenUnlessErased(queued.id)) : nullptr;
    const KvDbBlockTableRecordPtr block =
        entity.isNull() ? nullptr : KvDbBlockTableRecord::cast(kvdbOpenUnlessErased(entity->blockId()));
    if (!block.isNull() && !block->isLayout()) {
      cloneNow({block->objectId(), true});
      if (const KvDbIdPair pair = kvdbPairOf(m_idMap, block->objectId()); !pair.isCloned() && pair.isOwnerXlated())
        return;
    }
    // If cloning the block has brought the entity along, its pair has a value by now and this does
    // nothing.
    cloneNow(queued);
  }

  void cloneNow(const QueuedClone& queued) {
    // The same id can be queued by several filers. Once its pair has a value, later requests end
    // here.
    if (!kvdbPairOf(m_idMap, queued.id).value().isNull()) return;
    const KvDbObjectPtr object = kvdbOpenUnlessErased(queued.id);
    if (object.isNull()) return;
    const KvDbObjectPtr owner = kvdbPairOf(m_idMap, object->ownerId()).value().openObject();
    const KvScopedValue deeper(m_depth, m_depth + 1);
    queued.isWblock ? object->wblockClone(m_idMap, owner, false) : object->deepClone(m_idMap, owner, false);
  }

  static inline thread_local CloneRun* t_pCurrent = nullptr;
  KvDbIdMapping& m_idMap;
  std::deque<QueuedClone> m_waiting;
  int m_depth = 0;
};

// An object is written to this filer: wrId passes its ids on to the copy and queues those to be
// cloned too, then cloneQueuedObjects clones them. Both kinds of filer share this code and differ
// by kIsWblock.
template<class Filer> class CloneFilerImpl : public KvDbDwgCopyFiler<KvCopyFilerBase<Filer, KvScratchStream>> {
public:
  explicit CloneFilerImpl(KvDbIdMapping* idMap) : m_pIdMap(idMap) {
    if (!idMap) throw KvError(eNullPointer);
    this->setDatabase(idMap->origDb());
  }

  KvDbFiler::FilerType filerType() const override {
    return kIsWblock ? KvDbFiler::kWblockCloneFiler : KvDbFiler::kDeepCloneFiler;
  }
  KvDbIdMapping& idMapping() const override { return *m_pIdMap; }
  void resetQueue() override { m_next = 0; }
  // Ids stay in m_queue after they are returned, so resetQueue can start over, and ids queued
  // during a loop are still met.
  bool nextQueuedId(KvDbObjectId& id) override {
    if (m_next >= m_queue.size()) return false;
    id = m_queue[m_next++];
    return true;
  }

  void cloneQueuedObjects() override {
    resetQueue();
    if (m_queue.empty()) return;
    CloneRun::join(*m_pIdMap, [this](CloneRun& run) {
      for (KvDbObjectId id; nextQueuedId(id);) run.cloneSoon({id, kIsWblock});
    });
  }

  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override {
    if (follows(kind)) queueReference(id, false);
  }

protected:
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    const bool isOwned = kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef;
    // erased objects remain with the original, where they can be unerased
    CloneFilerImpl::KvDbDwgCopyFiler::wrId(kind, isOwned && id.isErased() ? KvDbObjectId() : id);
    if (id.isNull()) return;
    // Only a wblock filer reaches the second branch, with a soft ownership. It does not queue such
    // an object, but marks its pair in case the object is cloned for another reason.
    if (follows(kind))
      queueReference(id, isOwned);
    else if (isOwned && !id.isErased())
      markOwnerXlated(kvdbPairOf(*m_pIdMap, id));
  }

private:
  static constexpr bool kIsWblock = std::is_same_v<Filer, KvDbWblockCloneFiler>;
  static bool follows(KvDb::ReferenceType kind) {
    return kind == KvDb::kHardOwnershipRef || kind == (kIsWblock ? KvDb::kHardPointerRef : KvDb::kSoftOwnershipRef);
  }

  void queueReference(const KvDbObjectId& id, bool isOwned) {
    if (id.isErased()) return;
    const bool isThere = kIsWblock && id.database() == m_pIdMap->destDb();
    // What the destination already has is shared, not copied. The exception is an owned object
    // when both databases are the same: a block copied there needs its own entities, while its
    // hard pointers keep their targets.
    if (isThere && !(isOwned && m_pIdMap->origDb() == m_pIdMap->destDb())) return;
    KvDbIdPair pair = kvdbPairOf(*m_pIdMap, id);
    if (pair.value().isNull()) {
      m_queue.push_back(id);
      // The key enters the mapping before it has a value. Until it gets one, further references
      // queue it again, which cloneNow tolerates.
      pair.setPrimary(false);
      m_pIdMap->assign(pair);
    }
    if (isOwned) markOwnerXlated(pair);
  }

  // An object that the caller has chosen, and whose owner is cloned later, is added to the copy of that owner.
  void markOwnerXlated(KvDbIdPair pair) {
    if (pair.isOwnerXlated()) return;
    // A copy whose ids are still in flux gets the id of the original's owner, not that of the
    // owner's copy.
    if (const KvDbObjectPtr copy = pair.isCloned() ? pair.value().openObject() : nullptr;
        !copy.isNull() && copy->isKvDbObjectIdsInFlux())
      pair.value()->setOwnerId(pair.key()->ownerId());
    pair.setOwnerXlated(true);
    pair.setPrimary(false);
    m_pIdMap->assign(pair);
  }

  KvDbIdMappingPtr m_pIdMap;
  std::vector<KvDbObjectId> m_queue;
  size_t m_next = 0;
};

} // namespace

KvDbDeepCloneFilerPtr KvDbDeepCloneFiler::createObject(KvDbIdMapping* idMap) {
  return KvRxObjectImpl<CloneFilerImpl<KvDbDeepCloneFiler>, KvDbDeepCloneFiler>::createObject(idMap);
}

KvDbWblockCloneFilerPtr KvDbWblockCloneFiler::createObject(KvDbIdMapping* idMap) {
  return KvRxObjectImpl<CloneFilerImpl<KvDbWblockCloneFiler>, KvDbWblockCloneFiler>::createObject(idMap);
}

bool kvdbIsWblockFilerFor(const KvDbFiler* filer, KvDb::DeepCloneType context) {
  const auto* cloning =
      filer->filerType() == KvDbFiler::kWblockCloneFiler ? dynamic_cast<const KvDbDeepCloneFiler*>(filer) : nullptr;
  return cloning && cloning->idMapping().deepCloneContext() == context;
}

// When the outermost call returns, whatever `work` left waiting has been processed too.
void kvdbCloneInOrder(KvDbIdMapping& idMap, const std::function<void()>& work) {
  CloneRun::join(idMap, [&](CloneRun&) { work(); });
}

// Within an active run, the object may still be waiting on return, if it is a lone entity or the
// depth limit is reached.
void kvdbWblockCloneDependency(const KvDbObjectId& id, KvDbIdMapping& idMap) {
  CloneRun::join(idMap, [&](CloneRun& run) { run.cloneSoon({id, true}); });
}
