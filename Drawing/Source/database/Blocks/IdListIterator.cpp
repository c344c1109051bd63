/*
 * Walks lists of entities in both directions, either by id or, for entities outside a database, by
 * pointer. In the id iterator, starting, stepping and seeking only compute an index, and settle()
 * then finds the nearest suitable entry and remembers both its index and its id. Keeping both lets
 * a step find its place again after the list has changed. Once an iterator is done, stepping has
 * no effect until it is started again or a seek succeeds.
 */
#include "IdListIterator.h"

#include "Objects/DbObjectImpl.h"
#include "Objects/ReferenceCheck.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectIterator, KvRxObject);

// --- iterator over ids. Indexes wrap around: the index before the first entry is beyond the end of any list.

bool KvDbObjectIteratorImpl::hasOwnerLeftDatabase() const {
  // Without an owner this is false, so a fixed list given without one stays usable.
  return !m_pOwner.isNull() && !KvDbSystemInternals::getImpl(m_pOwner)->isDBRO();
}

void KvDbObjectIteratorImpl::settle(size_t index, bool forward, bool skipErased) {
  m_pCurrent = nullptr;
  if (hasOwnerLeftDatabase()) return;
  const auto isLiveAt = [this](size_t i) {
    return i < m_pEntries->size() && KvObjectContainer::isLive((*m_pEntries)[i]);
  };
  // Lets the owner's list skip a run of erased entries at once. The loop below still checks the
  // entry it lands on.
  if (m_pOwn && skipErased && !isLiveAt(index)) index = m_pOwn->nextLive(index, forward);
  for (; index < m_pEntries->size(); forward ? ++index : --index) {
    KvDbStub* entry = (*m_pEntries)[index];
    // Even when erased entries are wanted, vacant ones are passed over.
    if (skipErased ? !KvObjectContainer::isLive(entry) : !entry) continue;
    m_index = index;
    m_pCurrent = entry;
    return;
  }
}

void KvDbObjectIteratorImpl::start(bool atBeginning, bool skipErased) {
  settle(atBeginning ? 0 : m_pEntries->size() - 1, atBeginning, skipErased);
}

void KvDbObjectIteratorImpl::step(bool forward, bool skipErased) {
  if (done()) return;
  const Entries& entries = *m_pEntries;
  // An entity moved to another owner leaves a null entry at its old index, so that index still
  // marks the place to continue from.
  const auto hasMovedAway = [&] {
    return !entries[m_index] && KvDbObjectId(m_pCurrent->owner()) != KvDbSystemInternals::getImpl(m_pOwner)->objectId();
  };
  const bool isInPlace = m_index < entries.size() && (entries[m_index] == m_pCurrent || hasMovedAway());
  // If the current entry is no longer at m_index, it is searched for. Suppose B is removed from A,
  // B, C while current at index 1: the search fails, forward settles at 1, now C, and backward at
  // min(1, 2) - 1 = 0, A.
  const long index = isInPlace ? static_cast<long>(m_index) : KvObjectContainer::search(entries, m_pCurrent, m_index);
  if (index >= 0) return settle(static_cast<size_t>(forward ? index + 1 : index - 1), forward, skipErased);
  // The entry has been removed, and the following ones have moved up.
  settle(forward ? m_index : std::min(m_index, entries.size()) - 1, forward, skipErased);
}

bool KvDbObjectIteratorImpl::seek(KvDbObjectId id) {
  const long index = m_pOwn ? m_pOwn->indexOf(id) : KvObjectContainer::search(*m_pEntries, id, m_index);
  // A negative index for an absent id becomes one beyond the end, so the iterator is done. Erased
  // entities can be found too.
  settle(static_cast<size_t>(index), true, false);
  return !done();
}

KvDbEntityPtr KvDbObjectIteratorImpl::entity(KvDb::OpenMode mode, bool openErased) {
  KvDbObjectPtr object = kvdbOpenUnlessErased(objectId(), mode, openErased);
  // lists from damaged files can contain anything
  if (object.isNull() || !KvDbSystemInternals::getImpl(object)->isEntity()) return nullptr;
  // The cast relies on the isEntity() check above. The reference given up by detach() is taken
  // over without being counted again.
  return KvDbEntityPtr(static_cast<KvDbEntity*>(object.detach()), kKvRxAttach);
}

KvRxObjectPtr KvDbObjectIteratorImpl::clone() const {
  return KvRxObjectImpl<KvDbObjectIteratorImpl>::createObject(*this).get();
}

// --- iterator over entities without ids; none of them is erased

namespace {

class KvDbNonDBROObjectIteratorImpl : public KvDbObjectIterator {
public:
  explicit KvDbNonDBROObjectIteratorImpl(const std::vector<KvDbObjectPtr>& entities, size_t index = 0)
      : m_entities(entities), m_index(index) {}

  // For an empty list, size() - 1 wraps to the largest index, so done() is true at once.
  void start(bool atBeginning, bool) override { m_index = atBeginning ? 0 : m_entities.size() - 1; }
  bool done() const override { return m_index >= m_entities.size(); }
  void step(bool forward, bool) override {
    if (!done()) forward ? ++m_index : --m_index;
  }
  bool seek(const KvDbEntity* entity) override {
    const auto isIt = [&](const KvDbObjectPtr& each) { return each.get() == entity; };
    m_index = static_cast<size_t>(std::find_if(m_entities.begin(), m_entities.end(), isIt) - m_entities.begin());
    return !done();
  }
  // There are no ids to compare, so this looks for a null pointer and ends up done if the list has
  // none.
  bool seek(KvDbObjectId) override { return seek(static_cast<const KvDbEntity*>(nullptr)); }
  KvDbObjectId objectId() const override {
    KV_FAIL();
    throw KvError(eNotImplemented);
  }
  KvDbEntityPtr entity(KvDb::OpenMode, bool) override {
    // Nothing is opened, so the mode has no effect. The cast is unchecked, so the list must
    // contain nothing but entities.
    return done() ? nullptr : static_cast<KvDbEntity*>(m_entities[m_index].get());
  }
  KvRxObjectPtr clone() const override {
    return KvRxObjectImpl<KvDbNonDBROObjectIteratorImpl>::createObject(m_entities, m_index).get();
  }

private:
  // A copy of the pointers, so the entities stay in memory and later changes to the caller's
  // vector do not show here.
  std::vector<KvDbObjectPtr> m_entities;
  size_t m_index;
};

} // namespace

KvDbObjectIteratorPtr kvdbNewFreeEntitiesIterator(const std::vector<KvDbObjectPtr>& entities) {
  return KvRxObjectImpl<KvDbNonDBROObjectIteratorImpl, KvDbObjectIterator>::createObject(entities);
}
