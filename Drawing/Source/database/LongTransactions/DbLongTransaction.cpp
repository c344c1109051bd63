// The long transaction as an object, and its work set.
#include "DbLongTransactionImpl.h"

#include "Cloning/CloneSteps.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbSymUtl.h"
#include "DbUndoFiler.h"
#include "Module/ClassTable.h"

// Answers questions about a long transaction and changes its work set, the list of objects that
// belong to the edit. Members are not taken out but marked kRemoved, and both adding and removing
// spread to the objects that a member needs. The membership changes here go through setMember,
// which writes the undo record that applyPartialUndo reads back. syncWorkSet brings the secondary
// members in line with the primary ones, and the iterator at the end walks the set with or without
// removed and secondary members.
KV_DB_DEFINE_OBJECT(KvDbLongTransaction, KvDbObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbLongTransWorkSetIterator, KvRxObject);

// --- origin and destination

int KvDbLongTransaction::type() const { return reading<Impl>(this)->m_type; }
KvDbObjectId KvDbLongTransaction::originBlock() const { return reading<Impl>(this)->m_originBlock; }
KvDbObjectId KvDbLongTransaction::destinationBlock() const { return reading<Impl>(this)->m_destinationBlock; }

// The name is that of the origin block, or empty if the block cannot be opened.
KvString KvDbLongTransaction::getLongTransactionName() const {
  const KvDbBlockTableRecordPtr block = originBlock().openObject();
  return block.isNull() ? KvString() : block->getName();
}

// The check-in map takes precedence as soon as it exists. An erased transaction has no active map,
// although its data are still there.
KvDbIdMapping* KvDbLongTransaction::activeIdMap() const {
  const Impl* impl = reading<Impl>(this);
  if (isErased()) return nullptr;
  return impl->m_pCheckInMap.isNull() ? impl->m_pCheckOutMap.get() : impl->m_pCheckInMap.get();
}

// The map is keyed by source, so finding a source from its copy means going through the pairs one
// by one. Returns null if there is no active map or no pair has this value.
KvDbObjectId KvDbLongTransaction::originObject(const KvDbObjectId& copy) const {
  KvDbIdMapping* const idMap = activeIdMap();
  if (!idMap || copy.isNull()) return KvDbObjectId();
  const KvDbIdMappingIterPtr it = idMap->newIterator();
  KvDbIdPair pair;
  for (it->start(); !it->done(); it->next())
    if (it->getPair(pair); pair.value() == copy) return pair.key();
  return KvDbObjectId();
}

// --- what objects need, and where blocks are displayed

KvDbObjectIdArray kvdbNeededIds(const KvDbObject* object) {
  return kvdbReferencedIds(object, [](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    return kind != KvDb::kSoftPointerRef && !id.isNull();
  });
}

std::unordered_set<KvDbStub*> kvdbBlocksShowing(const KvDbObjectId& block) {
  // Serves both as the result and as the guard against visiting a block twice, so the loop ends
  // even if references form a cycle. For example, if B holds a reference to A, and C one to B,
  // starting from A gives A, B and C.
  std::unordered_set<KvDbStub*> met{block};
  std::vector<KvDbObjectId> waiting{block};
  while (!waiting.empty()) {
    const KvDbObjectId id = waiting.back();
    waiting.pop_back();
    const KvDbBlockTableRecordPtr shown = KvDbBlockTableRecord::cast(id.openObject());
    if (shown.isNull()) continue;
    KvDbObjectIdArray references;
    shown->getBlockReferenceIds(references);
    // The content of a model space also appears through the block that stands for its drawing in a
    // host. A null id here is passed over below.
    KvDbObjectIdArray showing{id == shown->database()->getModelSpaceId() ? shown->database()->xrefBlockId()
                                                                         : KvDbObjectId()};
    for (const KvDbObjectId& reference : references) showing.append(reference->ownerId());
    for (const KvDbObjectId& each : showing)
      if (!each.isNull() && met.insert(each).second) waiting.push_back(each);
  }
  return met;
}

// --- changes of the work set

namespace {
constexpr int kUndoMember = 0; // code of the only undo record: the id and its former flags
}

void KvDbLongTransactionImpl::setMember(KvDbLongTransaction* transaction, const KvDbObjectId& id, int flags) {
  KvWorkSet& members = implOf<KvDbLongTransactionImpl>(transaction)->m_workSet;
  const int before = members.flagsOf(id);
  // Setting the same flags again leaves no undo record.
  if (before == flags) return;
  // The former flags must be recorded before members.set replaces them. They are written after the
  // id, the order in which applyPartialUndo reads them. For an id that was not in the set they are
  // kNoMember.
  if (const KvPartialRecord undo = beginForcedUndoRecord(transaction, KvDbLongTransaction::desc(), kUndoMember)) {
    undo->wrSoftPointerId(id);
    undo->wrInt32(before);
  }
  members.set(id, flags);
}

void KvDbLongTransaction::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  if (filer->rdInt16() != kUndoMember) throw KvError(eNotImplemented);
  const KvDbObjectId id = filer->rdSoftPointerId();
  // Going through setMember records the flags being replaced in turn.
  Impl::setMember(this, id, filer->rdInt32());
}

// Walks from the given member through everything it needs, following only objects in the work set.
// The first member is handled even if it already has the wanted state, so that its needs are still
// looked at.
void KvDbLongTransactionImpl::setRemoved(KvDbLongTransaction* transaction, const KvDbObjectId& id, bool removed) {
  const KvWorkSet& members = implOf<KvDbLongTransactionImpl>(transaction)->m_workSet;
  std::vector<KvDbObjectId> waiting{id};
  while (!waiting.empty()) {
    const KvDbObjectId each = waiting.back();
    waiting.pop_back();
    const int flags = members.flagsOf(each);
    // Two members can both put the same object on the list before its turn comes; the second time
    // its flag is already right.
    if (each != id && ((flags & KvWorkSet::kRemoved) != 0) == removed) continue; // reached twice
    setMember(transaction, each, removed ? flags | KvWorkSet::kRemoved : flags & ~KvWorkSet::kRemoved);
    const KvDbObjectPtr object = each.openObject();
    if (object.isNull()) continue;
    for (const KvDbObjectId& needed : kvdbNeededIds(object))
      if (const int other = members.flagsOf(needed);
          other != KvWorkSet::kNoMember && ((other & KvWorkSet::kRemoved) != 0) != removed)
        waiting.push_back(needed);
  }
}

// Finding the blocks that show the origin takes time if it has many references. So if users add many references to one
// block, only the first of them is examined.
bool KvDbLongTransactionImpl::showsOrigin(const KvDbBlockReference* reference) {
  const KvDbObjectId block = reference->blockTableRecord();
  KvDbObjectId& member = m_harmlessBlocks[block];
  // The remembered reference vouches for the block only while it is an active, unerased member and
  // still shows that block, since it could have been pointed at another block meanwhile. For a
  // block met for the first time, the entry is a null id.
  const int flags = m_workSet.flagsOf(member);
  if (flags != KvWorkSet::kNoMember && !(flags & KvWorkSet::kRemoved) && !member.isErased() &&
      KvDbBlockReferencePtr(member.safeOpenObject())->blockTableRecord() == block)
    return false;
  if (kvdbBlocksShowing(m_originBlock).contains(block)) return true;
  // The reference is usually not a member yet. If it never becomes one, the test above fails next
  // time and the blocks are searched again.
  member = reference->objectId();
  return false;
}

// Goes one level deep and takes only objects owned directly by the destination block, so layers
// and styles are passed over. The additions are not primary, and existing members keep their
// flags, even kRemoved.
void KvDbLongTransactionImpl::addNeeded(KvDbLongTransaction* transaction, const KvDbEntity* member) {
  const KvDbLongTransactionImpl* impl = implOf<KvDbLongTransactionImpl>(transaction);
  for (const KvDbObjectId& id : kvdbNeededIds(member)) {
    if (impl->m_workSet.contains(id) || id.isErased() || id->ownerId() != impl->m_destinationBlock) continue;
    setMember(transaction, id,
              KvWorkSet::kAdded | (isAddition(transaction, id.safeOpenObject()) ? KvWorkSet::kNew : 0));
  }
}

namespace {

KvResult openMember(const KvDbLongTransaction* transaction, const KvDbObjectId& id, KvDbEntityPtr& entity) {
  if (id.database() != transaction->database()) return eDifferentDatabase;
  KvDbObjectPtr object;
  if (const KvResult failed = id.openObject(object); failed != eOk) return failed;
  if (id == implOf<KvDbLongTransactionImpl>(transaction)->m_editedReference) return eBlockConflict;
  entity = KvDbEntity::cast(object);
  return entity.isNull() ? eNotAnEntity : eOk;
}

} // namespace

KvResult KvDbLongTransaction::addToWorkSet(const KvDbObjectId& id) {
  assertWriteEnabled(false, false);
  Impl* impl = implOf<Impl>(this);
  if (id.isNull()) return eNullObjectId;
  // Removed members still count here, because they stay in the list.
  if (impl->workSet().members().empty()) return eEmptyWorkSet;
  KvDbEntityPtr entity;
  if (const KvResult refused = openMember(this, id, entity); refused != eOk) return refused;
  const bool isInOrigin = entity->ownerId() == impl->m_originBlock;
  if (!isInOrigin && entity->ownerId() != impl->m_destinationBlock) return eInvalidOwner;
  if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity);
      !reference.isNull() && impl->showsOrigin(reference))
    return eBlockConflict;
  // A known member only loses kRemoved, together with what it needs; its other flags stay as they
  // were.
  if (impl->workSet().contains(id)) {
    Impl::setRemoved(this, id, false);
    return eOk;
  }
  // An entity drawn in the destination after the check-out gets kPrimary, kAdded and kNew; an
  // older one from the origin block gets kPrimary, kAdded and kInOrigin.
  Impl::setMember(this, id,
                  KvWorkSet::kPrimary | KvWorkSet::kAdded | (Impl::isAddition(this, entity) ? KvWorkSet::kNew : 0) |
                      (isInOrigin ? KvWorkSet::kInOrigin : 0));
  if (!isInOrigin) Impl::addNeeded(this, entity);
  return eOk;
}

KvResult KvDbLongTransaction::removeFromWorkSet(const KvDbObjectId& id) {
  assertWriteEnabled(false, false);
  if (!implOf<Impl>(this)->workSet().contains(id)) return eKeyNotFound;
  Impl::setRemoved(this, id, true);
  return eOk;
}

// Works by marking and sweeping: collects what the active primary members outside the origin need,
// directly or through other objects, then marks the secondary members that were not reached as
// removed.
KvResult KvDbLongTransaction::syncWorkSet() {
  assertWriteEnabled(false, false);
  const KvWorkSet& members = implOf<Impl>(this)->workSet();
  std::unordered_set<KvDbStub*> needed;
  std::vector<KvDbObjectId> waiting;
  for (const KvWorkSet::Member& member : members.members())
    if (member.has(KvWorkSet::kPrimary) && !member.has(KvWorkSet::kRemoved | KvWorkSet::kInOrigin))
      waiting.push_back(member.id);
  while (!waiting.empty()) {
    const KvDbObjectPtr object = waiting.back().openObject();
    waiting.pop_back();
    if (object.isNull()) continue;
    // Must come before the loop below, which follows only members: entities added here are then
    // followed in the same pass.
    if (const KvDbEntityPtr entity = KvDbEntity::cast(object); !entity.isNull()) Impl::addNeeded(this, entity);
    for (const KvDbObjectId& id : kvdbNeededIds(object))
      if (members.contains(id) && needed.insert(id).second) waiting.push_back(id);
  }
  constexpr int kStays = KvWorkSet::kPrimary | KvWorkSet::kRemoved | KvWorkSet::kInOrigin;
  // Iterates over a copy, since setMember changes the work set during the loop.
  for (const KvWorkSet::Member& member : std::vector(members.members()))
    if (!member.has(kStays) && !needed.contains(member.id))
      Impl::setMember(this, member.id, member.flags | KvWorkSet::kRemoved);
  return eOk;
}

// With includeErased, members that were removed and members whose object is erased both count.
bool KvDbLongTransaction::workSetHas(const KvDbObjectId& id, bool includeErased) const {
  const int flags = reading<Impl>(this)->workSet().flagsOf(id);
  return flags != KvWorkSet::kNoMember && (includeErased || !((flags & KvWorkSet::kRemoved) || id.isErased()));
}

// --- display

KvResult KvDbLongTransaction::fadeExclusion(const KvDbObjectId& id) {
  assertWriteEnabled(false, false);
  if (id.isNull()) return eNullObjectId;
  KvDbEntityPtr entity;
  if (const KvResult refused = openMember(this, id, entity); refused != eOk) return refused;
  // Membership is not required, so an entity outside the work set can be excluded as well.
  implOf<Impl>(this)->m_fadeExclusions.insert(id);
  return eOk;
}

bool KvDbLongTransaction::needsFading(const KvDbObjectId& id) const {
  return !reading<Impl>(this)->m_fadeExclusions.contains(id);
}

// --- iteration

namespace {

// Between calls, m_place is at a member that the filters let through, or at the end. It refers to
// the work set without copying it, so the set must outlive the iterator.
class KvDbLongTransWorkSetIteratorImpl : public KvDbLongTransWorkSetIterator {
public:
  explicit KvDbLongTransWorkSetIteratorImpl(const KvWorkSet& workSet) : m_workSet(workSet) {}

  void start(bool includeRemoved, bool includeSecondary) override {
    m_includesRemoved = includeRemoved;
    m_includesSecondary = includeSecondary;
    m_place = 0;
    skipHidden();
  }
  bool done() const override { return m_place >= m_workSet.members().size(); }
  void step() override {
    if (done()) return;
    ++m_place;
    skipHidden();
  }
  KvDbObjectId objectId() const override { return done() ? KvDbObjectId() : current().id; }
  bool currentErased() const override { return current().id.isErased(); }
  bool currentRemoved() const override { return current().has(KvWorkSet::kRemoved); }
  bool currentPrimary() const override { return current().has(KvWorkSet::kPrimary); }

private:
  // Past the end this throws, and so do the current... queries, whereas objectId returns null.
  const KvWorkSet::Member& current() const {
    if (done()) throw KvError(eOutOfRange);
    return m_workSet.members()[m_place];
  }
  // The two filters are independent: a removed secondary member appears only if both options are
  // on.
  bool isHidden() const {
    return (currentRemoved() && !m_includesRemoved) || !(currentPrimary() || m_includesSecondary);
  }
  void skipHidden() {
    while (!done() && isHidden()) ++m_place;
  }

  const KvWorkSet& m_workSet;
  size_t m_place = 0;
  bool m_includesRemoved = false, m_includesSecondary = false;
};

} // namespace

KvDbLongTransWorkSetIteratorPtr KvDbLongTransaction::newWorkSetIterator(bool includeRemoved,
                                                                        bool includeSecondary) const {
  const KvDbLongTransWorkSetIteratorPtr it =
      KvRxObjectImpl<KvDbLongTransWorkSetIteratorImpl, KvDbLongTransWorkSetIterator>::createObject(
          reading<Impl>(this)->workSet());
  // The iterator is already at its first visible member when the caller receives it.
  it->start(includeRemoved, includeSecondary);
  return it;
}
