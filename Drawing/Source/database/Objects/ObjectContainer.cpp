/*
 * Keeps the ordered list of what an owner owns, in one of two forms. While m_pFree exists, it
 * holds the objects themselves; otherwise m_entries holds ids. makeDBROList() turns the first form
 * into the second by adding each object to the owner's database. Changes to m_entries pass through
 * noteEntry(), forgetEntry() or assign(), which keep the stamp, the highest handle, the lookup set
 * and the record of erased entries in step with it. Code that changes m_entries in another way
 * would leave these out of date.
 */
#include "ObjectContainer.h"

#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "JoiningDrawings.h"
#include <algorithm>
#include <functional>
#include <iterator>
#include <unordered_set>

// An object that is not in a database has no owner. That it is in the list of one is marked by ReadExclusive, which has
// no other use: the owner alone may add it to a database.
struct KvObjectContainer::FreeObjects {
  // Clears the marks when the list is dropped, since checkObject() would otherwise refuse these
  // objects to each other owner.
  ~FreeObjects() {
    for (const KvDbObjectPtr& object : inOrder) mark(object, false);
  }
  static void mark(const KvDbObject* object, bool isListed) {
    KvDbSystemInternals::getImpl(object)->setReadExclusive(isListed);
  }
  std::vector<KvDbObjectPtr> inOrder;
  std::unordered_set<const KvDbObject*> known;
};

struct KvObjectContainer::Lookup {
  int searchesLeft = 50;                  // they take about as long as filling the set
  std::unordered_multiset<KvDbStub*> ids; // filled when searchesLeft is 0; damaged files may list an id twice
};

KvObjectContainer::KvObjectContainer() = default;
KvObjectContainer::~KvObjectContainer() = default;

// --- contents

bool KvObjectContainer::isDBROObject() const { return dbObjectImpl()->isDBRO(); }

KvUInt32 KvObjectContainer::numEntries() const {
  return static_cast<KvUInt32>(m_pFree ? m_pFree->inOrder.size() : m_entries.size());
}

// Call this only while m_pFree exists, because the pointer is not tested.
const std::vector<KvDbObjectPtr>& KvObjectContainer::freeObjects() const { return m_pFree->inOrder; }

long KvObjectContainer::indexOf(const KvDbObjectId& id) const {
  // The highest handle rules out newer objects without a search, and the test for an empty list
  // must come before back().
  if (m_entries.empty() || id.isNull() || id->handle() > m_highestHandle) return -1;
  if (m_entries.back() == static_cast<KvDbStub*>(id)) return static_cast<long>(m_entries.size() - 1);
  // m_lastFound is only a hint: it may be out of date or past the end, as search() limits it to
  // the size and covers the whole list from there.
  const long index = search(m_entries, id, m_lastFound.load(std::memory_order_relaxed));
  if (index >= 0) m_lastFound.store(static_cast<size_t>(index), std::memory_order_relaxed);
  return index;
}

long KvObjectContainer::indexOf(const KvDbObject* object) const {
  if (!m_pFree) return indexOf(KvDbSystemInternals::getImpl(object)->objectId());
  if (!m_pFree->known.contains(object)) return -1;
  const auto isIt = [&](const KvDbObjectPtr& each) { return each.get() == object; };
  // Searches from the back and converts the result to a forward index: for the last of 3 objects,
  // rend() minus the iterator is 3, less 1 gives 2.
  return m_pFree->inOrder.rend() - std::find_if(m_pFree->inOrder.rbegin(), m_pFree->inOrder.rend(), isIt) - 1;
}

bool KvObjectContainer::isListed(const KvDbObjectId& id) {
  constexpr size_t kShort = 100;
  if (id.isNull() || id->handle() > m_highestHandle) return false;
  if (m_pLookup && m_pLookup->searchesLeft == 0) return m_pLookup->ids.contains(id);
  const bool isFound = indexOf(id) >= 0;
  if (isFound || m_entries.size() < kShort) return isFound;
  if (!m_pLookup) m_pLookup = std::make_unique<Lookup>();
  // Only failed searches of lists with 100 or more entries count. The 50th finds searchesLeft at 1
  // and fills the set, leaving out null entries; later calls use the set alone.
  if (m_pLookup->searchesLeft == 1)
    std::ranges::copy_if(m_entries, std::inserter(m_pLookup->ids, m_pLookup->ids.end()), std::identity());
  --m_pLookup->searchesLeft;
  return false;
}

size_t KvObjectContainer::nextLive(size_t index, bool isForward, KvUInt64* highest) const {
  return m_erased.nextLive(
      index, m_entries.size(), isForward, dbObjectImpl()->database(), [this](size_t i) { return m_entries[i]; },
      highest);
}

void KvObjectContainer::changed(size_t index) {
  // 0 means that no stamp has been drawn since the last change; stamp() draws one when asked.
  m_stamp.store(0, std::memory_order_relaxed);
  m_erased.changed(index);
}

void KvObjectContainer::noteEntry(size_t index, KvDbStub* entry) {
  changed(index);
  // The entry must not be null, since its handle is read. The maximum is not lowered when entries
  // go, which costs at most a needless search.
  m_highestHandle = std::max<KvUInt64>(m_highestHandle, entry->handle());
  if (m_pLookup && m_pLookup->searchesLeft == 0) m_pLookup->ids.insert(entry);
}

void KvObjectContainer::forgetEntry(size_t index) {
  changed(index);
  // Must run while the entry is still in the list. extract() takes out one copy, so an id that is
  // listed twice stays known.
  if (m_pLookup) m_pLookup->ids.extract(m_entries[index]);
}

KvUInt64 KvObjectContainer::stamp() const {
  static std::atomic<KvUInt64> s_last{0};
  KvUInt64 none = 0;
  // If two threads get here together, only one exchange succeeds, and both return the number that
  // was stored. Numbers start at 1, so 0 stays free for "none".
  if (m_stamp.load(std::memory_order_relaxed) == none) m_stamp.compare_exchange_strong(none, ++s_last);
  return m_stamp.load(std::memory_order_relaxed);
}

// --- owning

namespace {

void checkOwnable(const KvDbObject* object, const KvDbDatabase* database, const KvDbObjectId& owner) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!kvdbCanJoin(object, database)) throw KvError(eDifferentDatabase);
  // An object without an owner may be taken, as may one that already belongs to this owner.
  if (impl->ownerId().isNull() || impl->ownerId() == owner || impl->isKvDbObjectIdsInFlux()) return;
  if (!KvDbDatabaseState::getImpl(database)->isDatabaseLoading()) throw KvError(eWrongOwner);
  KV_FAIL_ONCE(); // if a file has two owners for an object, the last one gets it
}

} // namespace

void KvObjectContainer::checkObject(const KvDbObject* object) const {
  const KvDbObjectImpl *owner = dbObjectImpl(), *impl = KvDbSystemInternals::getImpl(object);
  const bool isListed = !impl->isDBRO() && impl->isReadExclusive();
  // Refuses an object that is in the free list of another owner; one in this list passes.
  if (isListed && !(m_pFree && m_pFree->known.contains(object))) throw KvError(eWrongOwner);
  if (owner->isDBRO()) return checkOwnable(object, owner->database(), owner->objectId());
  // An owner outside a database cannot take objects while its list still holds ids.
  if (!m_entries.empty()) throw KvError(eNotInDatabase);
  if (impl->isDBRO()) throw KvError(eAlreadyInDb);
}

void KvObjectContainer::checkJoining(const KvDbDatabase* database) const {
  if (dbObjectImpl()->isKvDbObjectIdsInFlux()) return; // it still lists the objects of its original
  if (m_pFree)
    for (const KvDbObjectPtr& object : m_pFree->inOrder) checkOwnable(object, database, dbObjectImpl()->objectId());
  else if (const auto first = std::find_if(m_entries.begin(), m_entries.end(), isLive); first != m_entries.end())
    if (KvDbObjectId(*first).originalDatabase() != database) throw KvError(eBadPairing);
}

KvDbObjectId KvObjectContainer::appendObject(KvDbObject* object) {
  const KvDbObjectImpl *owner = dbObjectImpl(), *impl = KvDbSystemInternals::getImpl(object);
  // A new object gets its id and owner here; one that is already in a database only changes its
  // owner, for which it must be open for write.
  if (!impl->isDBRO()) return owner->database()->addKvDbObject(object, owner->objectId());
  if (impl->ownerId() != owner->objectId()) {
    kvThrowIfFailed(object->upgradeOpen());
    object->setOwnerId(owner->objectId());
  }
  return impl->objectId();
}

KvDbObjectId KvObjectContainer::insertObject(size_t index, KvDbObject* object) {
  if (!isDBROObject()) {
    if (!m_pFree) m_pFree = std::make_unique<FreeObjects>();
    std::vector<KvDbObjectPtr>& objects = m_pFree->inOrder;
    // An object that is already known is not added twice and keeps its place.
    if (m_pFree->known.insert(object).second) {
      objects.emplace(objects.begin() + static_cast<long>(std::min(index, objects.size())), object);
      FreeObjects::mark(object, true);
    }
    return KvDbObjectId();
  }
  if (m_pFree) makeDBROList();
  // Read before appendObject(), which sets the owner. An object that had none needs no search of
  // the list.
  const bool mayBeListed = !KvDbSystemInternals::getImpl(object)->ownerId().isNull();
  const KvDbObjectId id = appendObject(object);
  if (!mayBeListed || !isListed(id)) insertId(index, id);
  return id;
}

// Reactors are notified of each object as it is added. The list of ids that they see may be incomplete.
void KvObjectContainer::makeDBROList() {
  // Taken out of m_pFree first, so that the list counts as one of ids while it is filled. The
  // objects stay referenced until the end, when their marks are cleared.
  const std::unique_ptr<FreeObjects> joining = std::move(m_pFree);
  if (!joining) return;
  m_entries.reserve(joining->inOrder.size());
  for (const KvDbObjectPtr& object : joining->inOrder) {
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    // Must be read before appendObject(), which puts the object in the database.
    const bool isNew = !impl->isDBRO();
    appendId(appendObject(object));
    if (isNew) impl->setNewObject(false); // the notification about the owner covers it
  }
  for (const KvDbObjectPtr& object : joining->inOrder)
    if (!object->isTransactionResident() && object->numRefs() > 2)
      object->downgradeOpen(); // objects without other users close by themselves
}

void KvObjectContainer::forgetOwned() {
  // Objects that are not in a database stay in the list.
  if (!m_pFree) clearEntityList();
}

// --- entries

void KvObjectContainer::assign(Entries entries) {
  changed(0);
  m_pFree.reset();
  m_pLookup.reset();
  m_entries = std::move(entries);
  // Computed anew from the entries, so here the maximum can fall.
  m_highestHandle = 0;
  for (const KvDbStub* entry : m_entries)
    if (entry) m_highestHandle = std::max<KvUInt64>(m_highestHandle, entry->handle());
}

void KvObjectContainer::clearEntityList() { assign({}); }

void KvObjectContainer::insertId(size_t index, const KvDbObjectId& id) {
  // Limited before noteEntry(), so that the change is noted where the id really goes: index 9 in a
  // list of 4 becomes 4.
  index = std::min(index, m_entries.size());
  noteEntry(index, id);
  m_entries.insert(m_entries.begin() + static_cast<long>(index), id);
}

bool KvObjectContainer::remove(const KvDbObjectId& id) {
  const long index = indexOf(id);
  if (index < 0) return false;
  forgetEntry(static_cast<size_t>(index));
  m_entries.erase(m_entries.begin() + index);
  return true;
}

bool KvObjectContainer::remove(const KvDbObject* object) {
  const long index = m_pFree ? indexOf(object) : -1;
  if (index < 0) return false;
  FreeObjects::mark(object, false);
  m_pFree->known.erase(object);
  m_pFree->inOrder.erase(m_pFree->inOrder.begin() + index);
  // An empty list must have no m_pFree, because isDBROContent() tests only the pointer.
  if (m_pFree->inOrder.empty()) m_pFree.reset();
  return true;
}

void KvObjectContainer::vacate(size_t index) {
  (void)m_entries.at(index); // throws if undo records are damaged
  // The later entries keep their indexes, unlike after remove(), so refill() can put an id back in
  // the same place.
  forgetEntry(index);
  m_entries[index] = nullptr;
}

void KvObjectContainer::refill(size_t index, const KvDbObjectId& id) {
  if (index >= m_entries.size() || m_entries[index]) return insertId(index, id);
  noteEntry(index, id);
  m_entries[index] = id;
}

long KvObjectContainer::getEntityPosition(const KvDbObjectId& id) const {
  const long index = indexOf(id);
  // In a list of A, an erased entry and B, B has index 2 but position 1.
  return index < 0 ? -1 : std::count_if(m_entries.begin(), m_entries.begin() + index, isLive);
}

void KvObjectContainer::insertEntityAt(long position, const KvDbObjectId& id) {
  if (isListed(id)) return;
  size_t index = 0;
  // Stops as soon as enough living entries are passed: position 1 in A, erased, B gives index 1,
  // before the erased entry. A position that is negative or too high appends.
  for (long living = 0; index < m_entries.size() && living != position; ++index) living += isLive(m_entries[index]);
  insertId(index, id);
}

// --- undo

void KvObjectContainer::writePartialUndo(KvDbDwgFiler* filer) const {
  filer->wrInt32(static_cast<KvInt32>(m_entries.size()));
  // Null entries are written too, so that indexes are the same after reading.
  for (KvDbStub* entry : m_entries) filer->wrHardOwnershipId(entry);
}

void KvObjectContainer::readPartialUndo(KvDbDwgFiler* filer) {
  Entries entries;
  const KvInt32 count = filer->rdInt32(); // may be wrong
  // Only the reservation is limited by the size of the drawing; the loop still follows the count,
  // and a negative one reads nothing.
  if (const KvDbDatabase* drawing = filer->database())
    entries.reserve(static_cast<size_t>(std::clamp<long>(count, 0, drawing->approxNumObjects())));
  for (KvInt32 n = count; n > 0; --n) entries.push_back(filer->rdHardOwnershipId());
  // The old list is replaced only after all ids are read, so an exception before that leaves it as
  // it was.
  assign(std::move(entries));
}
