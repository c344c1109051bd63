// Model space and paper space of a drawing, and the iteration over their entities.
#include "DbBlockTable.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDrawingSpaces.h"
#include "DbEntitySequence.h"
#include "Database/DbMutexPool.h"
#include "Database/DbDatabaseState.h"
#include "DbSymUtl.h"

// --- the spaces

namespace {
// The stored id wins. The block is looked up by name only if that id is null and the block table
// is not erased, so with an erased table the caller gets the null id back.
KvDbObjectId spaceOf(const KvDbDatabase* database, const KvDbObjectId& known, const KvChar* name) {
  return !known.isNull() || database->getBlockTableId().isErased() ? known : KvDbSymUtil::getBlockId(name, database);
}
} // namespace

KvDbObjectId KvDbDatabase::getModelSpaceId() const {
  return spaceOf(this, KvDbDrawingSpaces::of(this).modelSpaceId, modelSpaceStr);
}
KvDbObjectId KvDbDatabase::getPaperSpaceId() const {
  return spaceOf(this, KvDbDrawingSpaces::of(this).paperSpaceId, paperSpaceStr);
}

KvDbObjectId KvDbDrawingSpaces::addSpace(const KvString& name) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(name);
  return KvDbBlockTablePtr(drawing()->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
}

// --- iteration

namespace {
// The result is null for a block without entities, and both callers test for that.
KvDbObjectId lastIn(const KvDbObjectId& block) {
  return KvDbBlockTableRecordPtr(block.safeOpenObject())->newIterator(false)->objectId();
}
} // namespace

void KvDbDrawingSpaces::updateEntLastCache(const KvDbObjectId& space) {
  // If the space is empty, lastEntity keeps its previous value.
  if (drawing()->isPartiallyOpened())
    lastEntity.setNull(); // searching for it can read many entities
  else if (const KvDbObjectId last = lastIn(space); !last.isNull())
    lastEntity = last;
  m_lastSpace = space;
  // The handle seed is the next handle to be given out, so it separates present entities from
  // later ones: step() and kvdbEntLast() treat lower handles as old.
  m_firstNewHandle = drawing()->handseed();
  // The saved place must go, because a new m_lastSpace can swap which space is list 0 and which is
  // list 1. Its indices would then apply to the wrong lists.
  m_place = {};
}

// Merges the lists of the two spaces, each in its own order. Erased entities are included, so that erasing does not
// change the order.
class KvDbDrawingSpaces::Walk {
public:
  // m_place refers to the position kept in KvDbDrawingSpaces, so it outlives this object and the
  // next call can resume there. The lock is declared before the blocks and is therefore released
  // after them.
  explicit Walk(KvDbDatabase* database)
      : m_spaces(of(database)), m_lock(&m_spaces, database), m_place(m_spaces.m_place) {
    const KvDbObjectId model = database->getModelSpaceId(), paper = database->getPaperSpaceId();
    // List 1 is the space whose old entities come last. A null m_lastSpace counts as model space.
    const bool isModelLast = m_spaces.m_lastSpace.isNull() || m_spaces.m_lastSpace == model;
    m_blocks[0] = (isModelLast ? paper : model).safeOpenObject();
    m_blocks[1] = (isModelLast ? model : paper).safeOpenObject();
    for (const int i : {0, 1}) (m_lists[i] = implOf<KvDbBlockTableRecordImpl>(m_blocks[i]))->verifyContent();
  }

  KvDbObjectId first() {
    m_place = {};
    return next();
  }
  // Continues directly if the saved place is at `id` and both lists still match it. Otherwise it
  // walks again from the start, past the entities before `id`. If `id` is in neither list, that
  // walk uses both up and the result is null.
  KvDbObjectId after(KvDbStub* id) {
    if (!isAt(id) || !isInPlace(0) || !isInPlace(1)) {
      m_place = {};
      // An erased entity can be found only if erased entries are visited too. For a live one they
      // can be skipped.
      const bool isLive = KvErasedRow::isLive(id);
      while (!isAt(id) && step(isLive)) {
      }
    }
    return next();
  }

private:
  const KvObjectContainer::Entries& entries(int list) const { return m_lists[list]->entries(); }
  bool isAt(KvDbStub* id) const { // a damaged file may list it in both spaces; only the owner's list counts
    return m_place.current == id && KvDbObjectId(id)->ownerId() == m_blocks[m_place.list]->objectId();
  }
  // An insertion or removal further ahead shifts the entry before `next`, so one comparison
  // reveals it.
  bool isInPlace(int list) const {
    const size_t next = m_place.next[list];
    return next == 0 || (next <= entries(list).size() && entries(list)[next - 1] == m_place.passed[list]);
  }
  KvDbObjectId next() {
    while (step(true))
      if (m_lists[m_place.list]->isValidEntry(m_place.current)) return m_place.current;
    return KvDbObjectId();
  }

  struct Head { // the next entity of a list
    size_t index;
    KvDbStub* entity; // null at the end
    KvUInt64 highest; // handle, of the entity and the erased ones before it
  };
  Head head(int list, bool passesErased) const {
    Head head{m_place.next[list], nullptr, 0};
    if (passesErased)
      head.index = m_lists[list]->nextLive(head.index, true, &head.highest);
    else
      while (head.index < entries(list).size() && !entries(list)[head.index]) ++head.index;
    if (head.index >= entries(list).size()) return head;
    head.entity = entries(list)[head.index];
    // Example with new entities: list 0 holds the erased 100 and then 50, list 1 holds 80. Passing
    // the erased one gives 50 a `highest` of 100, so 80 goes first, just as it does when 100 is
    // visited itself.
    head.highest = std::max<KvUInt64>(head.highest, head.entity->handle());
    return head;
  }
  // The list whose next handle is lower goes first. An entity therefore waits for the erased ones before it, whose
  // handles can be higher if entities have been moved.
  bool step(bool passesErased) {
    const Head heads[] = {head(0, passesErased), head(1, passesErased)};
    if (!heads[0].entity && !heads[1].entity) return false;
    // Old entities of list 0 precede everything left in list 1; after them the lower handle wins.
    // With m_firstNewHandle 100, list 0 holding 10, 120 and list 1 holding 5, 90, 110, the order
    // is 10, 5, 90, 110, 120.
    const bool isFirst = heads[0].entity && (!heads[1].entity || heads[0].highest < m_spaces.m_firstNewHandle ||
                                             heads[0].highest < heads[1].highest);
    const int list = m_place.list = isFirst ? 0 : 1;
    m_place.current = m_place.passed[list] = heads[list].entity;
    m_place.next[list] = heads[list].index + 1;
    return true;
  }

  KvDbDrawingSpaces& m_spaces;
  KvDbMTMutexAutoLock m_lock;
  Place& m_place;
  KvDbBlockTableRecordPtr m_blocks[2];
  const KvEntityContainer* m_lists[2];
};

namespace {
const KvEntityContainer* containerOf(const KvDbObjectPtr& object) {
  return object.isNull() ? nullptr : KvDbSystemInternals::getImpl(object)->entContainer();
}
} // namespace

KvDbObjectId kvdbEntNext(KvDbObjectId id, KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  if (!id.isValid()) return KvDbDrawingSpaces::Walk(database).first();
  // Erased entities are opened too, so a caller can erase the entity it has just received and
  // still go on from it.
  KvDbObjectPtr entity = KvDbEntity::cast(id.openObject(KvDb::kForRead, true)).get();
  if (entity.isNull()) return KvDbObjectId();
  if (containerOf(entity) && !entity->isErased())
    if (const KvDbObjectId first = containerOf(entity)->entNext(KvDbObjectId()); !first.isNull()) return first;

  KvDbObjectPtr owner = entity->ownerId().openObject(KvDb::kForRead, true);
  if (containerOf(owner) && KvDbBlockTableRecord::cast(owner).isNull()) { // an attribute or a vertex
    if (const KvDbObjectId next = containerOf(owner)->entNext(id); !next.isNull()) return next;
    // After the last attribute or vertex, the search goes on from the entity that owns it, without
    // entering that entity again.
    entity = owner;
    owner = entity->ownerId().openObject(KvDb::kForRead, true);
  }
  if (KvDbBlockTableRecord::cast(owner).isNull()) return KvDbObjectId();
  const bool isSpace =
      owner->objectId() == database->getModelSpaceId() || owner->objectId() == database->getPaperSpaceId();
  // Outside the two spaces there is nothing to merge, so the block's own list is enough. It also
  // answers for a begin marker, with the first entity of that block.
  if (!isSpace || entity->isKindOf(KvDbBlockBegin::desc())) return containerOf(owner)->entNext(entity->objectId());
  return KvDbDrawingSpaces::Walk(database).after(entity->objectId());
}

KvDbObjectId kvdbEntLast(KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(database);
  const KvDbMTMutexAutoLock lock(&spaces, database);
  if (!spaces.lastEntity.isErased()) return spaces.lastEntity;
  const KvDbObjectId model = lastIn(database->getModelSpaceId()), paper = lastIn(database->getPaperSpaceId());
  const KvDbObjectId newest = paper.getHandle() > model.getHandle() ? paper : model;
  // A new entity beats old ones. If both are old, m_lastSpace decides and not the handle: with
  // m_firstNewHandle 100, model space ending in 90 and paper space in 40, the answer is 40 if
  // paper space is m_lastSpace. If that space is empty, the other one supplies the entity.
  if (newest.getHandle() >= spaces.m_firstNewHandle) return spaces.lastEntity = newest;
  const bool isPaperLast = model.isNull() || (!paper.isNull() && spaces.m_lastSpace == database->getPaperSpaceId());
  return spaces.lastEntity = isPaperLast ? paper : model;
}

// An id that belongs to no database is refused, so the stored entity is cleared through
// kvdbForgetEntLast() instead.
void kvdbSetEntLast(const KvDbObjectId& id) {
  if (!id.database()) throw KvError(eNoDatabase);
  KvDbDrawingSpaces::of(id.database()).lastEntity = id;
}

void KvErasedRow::noteUnerased(const KvDbDatabase* drawing) {
  if (drawing) ++KvDbDrawingSpaces::of(drawing).numUnerased;
}
bool KvErasedRow::isRemembered(const KvDbDatabase* drawing) {
  return drawing && KvDbDatabaseState::getImpl(drawing)->multiThreadedMode() == KvDb::kSTMode;
}
KvUInt64 KvErasedRow::numUnerased(const KvDbDatabase* drawing) {
  return drawing ? KvDbDrawingSpaces::of(drawing).numUnerased.load() : 0;
}
void kvdbForgetEntLast(const KvDbDatabase* database) { KvDbDrawingSpaces::of(database).lastEntity.setNull(); }
