/*
 * Implements sets of selected entities and parts whose contents are shared until one side changes
 * them. Iterators, and sets that were empty when another set was appended, hold the same
 * KvSelectedEntities, and own() makes a private copy before a change. An iteration therefore goes
 * on over the contents it began with. The functions for a single entity or part test the
 * membership first, so that a call without effect does not copy anything.
 */
#include "DbSelectionSetImpl.h"

#include "DbDatabase.h"
#include "EdSSetTracker.h"
#include "Module/ClassTable.h"
#include "Scales/DbDrawingScales.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbSelectionSet, KvSelectionSet);
KV_DEFINE_ABSTRACT_CLASS(KvDbSelectionSetIterator, KvSelectionSetIterator);
KV_DEFINE_ABSTRACT_CLASS(KvEdSSetTracker, KvSSetTracker);

KvDbSelectionSetPtr KvDbSelectionSet::createObject(const KvDbDatabase* database) {
  // Has to come before the constructor, which asks for the KvDbDrawingScales of the database.
  if (!database) throw KvError(eNoDatabase);
  return KvRxObjectImpl<KvDbSelectionSetImpl, KvDbSelectionSet>::createObject(database);
}

// --- iterator

namespace {

// Goes through the contents as they were when the iterator was made, since it shares them and
// own() then copies for the set. m_pSelected must be declared before m_ids, which is initialized
// from it. At the end id() is null.
class Iterator : public KvDbSelectionSetIterator {
public:
  explicit Iterator(std::shared_ptr<const KvSelectedEntities> selected)
      : m_pSelected(std::move(selected)), m_ids(m_pSelected->ids()) {}
  KvDbStub* id() const override { return done() ? KvDbObjectId() : m_ids[m_place]; }
  KvDbSelectionMethodPtr method() const override { return m_pSelected->method(id()); }
  bool done() const override { return m_place == m_ids.size(); }
  // Returns whether there is a current entity after the step. With two ids the first call returns
  // true, and the second moves to the end and returns false. Further calls do not move.
  bool next() override { return !done() && ++m_place < m_ids.size(); }
  KvUInt32 subentCount() const override { return static_cast<KvUInt32>(m_pSelected->numParts(id())); }
  bool getSubentity(KvUInt32 index, KvDbBaseFullSubentPath& part) const override {
    return m_pSelected->getPart(id(), index, part);
  }

private:
  const std::shared_ptr<const KvSelectedEntities> m_pSelected;
  const KvDbObjectIdArray m_ids;
  KvUInt32 m_place = 0;
};

// Null if `other` is null or no set of database objects.
KvDbSelectionSetIteratorPtr iteratorOver(const KvSelectionSet* other) {
  if (!other) return nullptr;
  const KvDbSelectionSetIteratorPtr it = other->newIterator();
  return KvDbSelectionSet::cast(other).isNull() ? nullptr : it;
}

} // namespace

// --- set

KvDbSelectionSetImpl::KvDbSelectionSetImpl(const KvDbDatabase* database)
    : m_pDatabase(const_cast<KvDbDatabase*>(database)), m_pLife(KvDbDrawingScales::of(database).weakPointer()),
      m_pSelected(std::make_shared<KvSelectedEntities>()) {}

KvRxObject* KvDbSelectionSetImpl::baseDatabase() const { return database(); }

KvSmartPtr<KvSelectionSetIterator> KvDbSelectionSetImpl::newIterator() const {
  return KvRxObjectImpl<Iterator, KvSelectionSetIterator>::createObject(m_pSelected);
}

// Every change of existing contents has to go through here. With an iterator in use the count is
// 2, so the set goes on with a copy and the iterator keeps the old contents.
KvSelectedEntities& KvDbSelectionSetImpl::own() {
  if (m_pSelected.use_count() > 1) m_pSelected = std::make_shared<KvSelectedEntities>(*m_pSelected);
  return *m_pSelected;
}

void KvDbSelectionSetImpl::append(KvDbStub* entity, const KvDbSelectionMethod* method) {
  const KvDbObjectId objId = entity;
  KV_ASSERT(!objId.isNull());
  // An entity that is already selected keeps the method with which it was first added.
  if (entity && !isMember(entity)) own().append(entity, method);
}

void KvDbSelectionSetImpl::append(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) {
  if (!isMember(part)) own().append(part, method);
}

void KvDbSelectionSetImpl::append(const KvDbObjectIdArray& entities, const KvDbSelectionMethod* method) {
  // Calling own() once means at most one copy for the whole array. The reserved size is an upper
  // limit, as the array may name entities that are in the set already.
  KvSelectedEntities& selected = own();
  selected.reserve(selected.numEntities() + entities.size());
  for (const KvDbObjectId& objId : entities) {
    KV_ASSERT(!objId.isNull());
    if (!objId.isNull()) selected.append(objId, method);
  }
}

void KvDbSelectionSetImpl::append(const KvSelectionSet* other) {
  // An empty set takes over the contents without copying them. The first change to either set then
  // separates the two through own().
  if (const auto* set = dynamic_cast<const KvDbSelectionSetImpl*>(other); set && numEntities() == 0) {
    m_pSelected = set->m_pSelected;
    return;
  }
  const KvDbSelectionSetIteratorPtr it = iteratorOver(other);
  const KvDbSelectionSetPtr set = KvDbSelectionSet::cast(other);
  for (; !it.isNull() && !it->done(); it->next()) {
    // The entity is added before its parts, and each part brings its own method from the other
    // set.
    append(it->id(), it->method());
    KvDbFullSubentPath part;
    for (KvUInt32 i = 0; it->getSubentity(i, part); ++i) append(part, set->method(part));
  }
}

void KvDbSelectionSetImpl::remove(KvDbStub* entity) {
  if (isMember(entity)) own().remove(entity);
}

void KvDbSelectionSetImpl::remove(const KvDbBaseFullSubentPath& part) {
  if (isMember(part)) own().remove(part);
}

void KvDbSelectionSetImpl::remove(const KvDbObjectIdArray& entities) {
  for (const KvDbObjectId& id : entities) remove(id);
}

// An entity of which other parts are selected remains.
void KvDbSelectionSetImpl::remove(const KvSelectionSet* other) {
  // The iterator holds the contents of the other set, so this also works when a set is removed
  // from itself.
  for (const KvDbSelectionSetIteratorPtr it = iteratorOver(other); !it.isNull() && !it->done(); it->next()) {
    KvDbFullSubentPath part;
    for (KvUInt32 i = 0; it->getSubentity(i, part); ++i) remove(part);
    // If the parts a and b are selected and the other set has only a, one part is left here and
    // the entity stays.
    if (subentCount(it->id()) == 0) remove(it->id());
  }
}

// --- tracker

bool KvEdSSetTracker::append(KvDbStub* entity, const KvDbSelectionMethod* method) {
  // The conversion chooses the overload for ids. With the plain pointer this function would call
  // itself without end. The three functions below convert for the same reason.
  return append(KvDbObjectId(entity), method);
}
bool KvEdSSetTracker::append(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) {
  return append(KvDbFullSubentPath(part), method);
}
bool KvEdSSetTracker::remove(KvDbStub* entity, const KvDbSelectionMethod* method) {
  return remove(KvDbObjectId(entity), method);
}
bool KvEdSSetTracker::remove(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) {
  return remove(KvDbFullSubentPath(part), method);
}
