/*
 * Keeps the draw order of a block's entities and hands it to iterators. The state has two forms, a
 * map from entity to sort handle and turn, and a sorted list of the whole block; at least one
 * holds the current sort handles. order() builds the list from the map and the block's entries and
 * reuses it until the entries change. setSortHandle writes the map and drops the list, while
 * reorder and exchange edit the list and update or invalidate the map. These two and positionOf
 * need a list that order() has made before.
 */
#include "DbSortentsTableImpl.h"

#include "DbBlockTableRecordImpl.h"
#include "DbDictionary.h"
#include "Database/DbMutexPool.h"
#include "DbNames.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "IdListIterator.h"
#include "Objects/ReferenceCheck.h"
#include <algorithm>

using Impl = KvDbSortentsTableImpl;
using Places = std::vector<std::pair<Impl::Place, KvDbStub*>>;

// Binary search, so the sort handles must be ascending. For 5, 8, 8, 9 the argument 8 gives 1, and
// 10 gives 4, so the result can equal the size.
size_t KvDrawOrder::firstNotBelow(KvUInt64 sortHandle) const {
  return static_cast<size_t>(std::lower_bound(sortHandles.begin(), sortHandles.end(), sortHandle) -
                             sortHandles.begin());
}

// --- finding the block and the table

KvDbObjectId KvDbSortentsTableImpl::findBlockId() const {
  const auto isBlock = [](const KvDbObjectPtr& object) { return !KvDbBlockTableRecord::cast(object).isNull(); };
  const KvDbObjectPtr dictionary = ownerId().openObject(KvDb::kForRead, true);
  if (isBlock(dictionary)) return ownerId(); // in a damaged file
  const KvDbObjectId owner = dictionary.isNull() ? KvDbObjectId() : dictionary->ownerId();
  return isBlock(owner.openObject(KvDb::kForRead, true)) ? owner : m_blockId;
}

KvDbSortentsTablePtr KvDbBlockTableRecordImpl::findSortentsTable(KvDb::OpenMode mode) const {
  const KvDbDictionaryPtr dictionary =
      isDBRO() ? KvDbDictionary::cast(kvdbOpenUnlessErased(getObject()->extensionDictionary())) : nullptr;
  return dictionary.isNull() ? nullptr
                             : KvDbSortentsTable::cast(kvdbOpenUnlessErased(dictionary->getAt(ACAD_SORTENTS), mode));
}

KvDbSortentsTablePtr KvDbBlockTableRecord::getSortentsTable(bool createIfNotFound) {
  KvDbSortentsTablePtr table = reading<Impl>(this)->findSortentsTable(KvDb::kForWrite);
  if (!table.isNull() || !createIfNotFound) return table;
  const KvDbDatabasePtr kept(database());
  if (extensionDictionary().isNull()) {
    kvThrowIfFailed(upgradeOpen());
    createExtensionDictionary();
  }
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(extensionDictionary().openObject(KvDb::kForWrite));
  if (dictionary.isNull()) return nullptr;
  table = KvDbSortentsTable::createObject();
  implOf<KvDbSortentsTableImpl>(table)->m_blockId = objectId();
  dictionary->setAt(ACAD_SORTENTS, table);
  return table;
}

// --- stored sort handles

namespace {

// An entity needs a stored sort handle if that differs from its own handle, or if the previous entity has the same one.
bool needsPair(const KvDrawOrder& order, size_t position) {
  // Example: sort handles 5, 8, 8 for entities with the handles 5, 9, 8. The second needs a pair
  // because 8 is not 9. The third has its own handle, but without a pair its turn would be 0 and
  // it would move before the second.
  const KvUInt64 sortHandle = order.sortHandles[position];
  return sortHandle != order.ids[position]->handle() || (position > 0 && order.sortHandles[position - 1] == sortHandle);
}

std::vector<Impl::Pair> pairsOf(const KvDrawOrder& order) {
  std::vector<Impl::Pair> pairs;
  for (size_t i = 0; i < order.ids.size(); ++i)
    if (needsPair(order, i)) pairs.push_back({order.sortHandles[i], order.ids[i]});
  return pairs;
}

} // namespace

// Rebuilds the map from the order if reorder or exchange has made it stale. The flag is tested
// again under the lock because another thread may have done the work meanwhile. It is set last, so
// a thread that sees it set also sees the finished map. A cleared flag implies that m_pOrder is
// not null.
auto KvDbSortentsTableImpl::held() const -> const std::unordered_map<KvDbStub*, Place>& {
  if (m_areStoredPlacesValid.load(std::memory_order_acquire)) return m_storedPlaces;
  const KvDbMTMutexAutoLock lock(this, database());
  if (m_areStoredPlacesValid) return m_storedPlaces;
  const std::vector<Pair> pairs = pairsOf(*m_pOrder);
  m_storedPlaces.clear();
  m_storedPlaces.reserve(pairs.size());
  for (const Pair& pair : pairs) m_storedPlaces[pair.id] = {pair.sortHandle, m_nextSequenceNumber++};
  m_areStoredPlacesValid = true;
  return m_storedPlaces;
}

Impl::Place KvDbSortentsTableImpl::placeOf(const KvDbObjectId& id) const {
  const auto found = held().find(id);
  return found == held().end() ? Place{id.getNonForwardedHandle(), 0} : found->second;
}

std::vector<Impl::Pair> KvDbSortentsTableImpl::storedPairs() const {
  const KvDbMTMutexAutoLock lock(this, database());
  if (m_pOrder) { // which is sorted already
    std::vector<Pair> pairs = pairsOf(*m_pOrder);
    // If the map is stale, the order decides alone. Otherwise the counts must agree: if the order
    // gives 3 pairs and the map has 4, the map is sorted below instead.
    const bool isComplete = !m_areStoredPlacesValid || pairs.size() == m_storedPlaces.size();
    if (isComplete) return pairs; // otherwise, there are pairs of entities that have left the block
  }
  Places places;
  for (const auto& [id, place] : m_storedPlaces) places.emplace_back(place, id);
  std::sort(places.begin(), places.end());
  std::vector<Pair> pairs;
  for (const auto& [place, id] : places) pairs.push_back({place.sortHandle, id});
  return pairs;
}

void KvDbSortentsTableImpl::setSortHandle(KvUInt64 sortHandle, const KvDbObjectId& id) {
  if (id.isNull()) return;
  // Must come before the reset: if the map is stale, the order is the only source from which it
  // can be rebuilt.
  held();
  m_pOrder.reset();
  // The new turn puts the entity last among those with this sort handle, even if it had the same
  // one before.
  m_storedPlaces[id] = {sortHandle, m_nextSequenceNumber++};
}

void KvDbSortentsTableImpl::resetSortHandles() {
  m_storedPlaces.clear();
  // An empty map is complete, since entities then sort by their own handles. Without the flag,
  // held() would need the order that is dropped next.
  m_areStoredPlacesValid = true;
  m_pOrder.reset();
}

// Reads all places before it changes one. Three ids with the sort handles 9, 5, 7 get 5, 7, 9.
// Equal sort handles still follow the sequence of `ids`, since each call takes a higher turn.
void KvDbSortentsTableImpl::arrange(const KvDbObjectIdArray& ids) {
  std::vector<Place> places;
  for (const KvDbObjectId& id : ids) places.push_back(placeOf(id));
  std::sort(places.begin(), places.end());
  for (KvUInt32 i = 0; i < ids.size(); ++i) setSortHandle(places[i].sortHandle, ids[i]);
}

// --- the whole order

// Sort handles of entities that have left the block are ignored, but kept, since undo may restore these entities.
std::shared_ptr<const KvDrawOrder> KvDbSortentsTableImpl::order() const {
  const KvDbBlockTableRecordPtr block = findBlockId().safeOpenObject(KvDb::kForRead, true);
  const KvEntityContainer* list = implOf<KvDbBlockTableRecordImpl>(block);
  const KvDbMTMutexAutoLock lock(this, database());
  list->verifyContent();
  if (m_pOrder && m_listStamp == list->stamp()) return m_pOrder;

  Places places;
  places.reserve(list->entries().size());
  for (KvDbStub* id : list->entries())
    if (id) places.emplace_back(placeOf(id), id);
  if (!std::is_sorted(places.begin(), places.end())) std::sort(places.begin(), places.end());
  places.erase(std::unique(places.begin(), places.end()), places.end()); // a damaged list can contain duplicates
  held(); // must be derived from the old order before that is replaced
  const auto order = std::make_shared<KvDrawOrder>();
  for (const auto& [place, id] : places) {
    order->ids.push_back(id);
    order->sortHandles.push_back(place.sortHandle);
  }
  m_listStamp = list->stamp();
  return m_pOrder = order;
}

long KvDbSortentsTableImpl::positionOf(const KvDbObjectId& id) const {
  const KvUInt64 sortHandle = sortHandleOf(id);
  const KvDrawOrder& order = *m_pOrder;
  for (size_t i = order.firstNotBelow(sortHandle); i < order.ids.size() && order.sortHandles[i] == sortHandle; ++i)
    if (order.ids[i] == static_cast<KvDbStub*>(id)) return static_cast<long>(i);
  return -1;
}

// Copies the order first if an iterator or another caller still holds it, which keeps a returned
// order constant.
KvDrawOrder& KvDbSortentsTableImpl::ownOrder() {
  if (m_pOrder.use_count() > 1) m_pOrder = std::make_shared<KvDrawOrder>(*m_pOrder);
  return *m_pOrder;
}

// Sort handles stay at their positions and only the ids move. If A, B, C have 5, 8, 9, the
// sequence C, A, B gives 5 to C, 8 to A and 9 to B.
void KvDbSortentsTableImpl::reorder(KvObjectContainer::Entries ids) {
  ownOrder().ids = std::move(ids);
  m_areStoredPlacesValid = false;
}

// Changes only two stored sort handles, unless other entities share them.
void KvDbSortentsTableImpl::exchange(size_t first, size_t second) {
  KvDrawOrder& order = ownOrder();
  std::swap(order.ids[first], order.ids[second]);
  for (const size_t position : {first, second}) {
    const KvUInt64 sortHandle = order.sortHandles[position];
    // With a shared sort handle the turns matter too, so the whole map is rebuilt later. Otherwise
    // one entry is enough: exchanging entities with the handles 5 and 8 stores 8 for the first and
    // 5 for the second, and exchanging them again erases both entries.
    if (order.firstNotBelow(sortHandle) != position ||
        (position + 1 < order.ids.size() && order.sortHandles[position + 1] == sortHandle))
      m_areStoredPlacesValid = false;
    else if (needsPair(order, position))
      m_storedPlaces[order.ids[position]] = {sortHandle, m_nextSequenceNumber++};
    else
      m_storedPlaces.erase(order.ids[position]);
  }
}

void kvdbExchangeDrawOrders(KvDbBlockTableRecord* a, KvDbBlockTableRecord* b) {
  if (a->getSortentsTable(false).isNull() && b->getSortentsTable(false).isNull()) return;
  const KvDbSortentsTablePtr tables[] = {a->getSortentsTable(), b->getSortentsTable()};
  std::vector<Impl::Pair> pairs[2];
  // Both lists are read before either table is reset, because each table receives the pairs of the
  // other.
  for (const int i : {0, 1}) pairs[i] = writing<Impl>(tables[i])->storedPairs();
  for (const int i : {0, 1}) {
    implOf<Impl>(tables[i])->resetSortHandles();
    for (const Impl::Pair& pair : pairs[1 - i]) implOf<Impl>(tables[i])->setSortHandle(pair.sortHandle, pair.id);
  }
}

void kvdbEraseDrawOrderSetAside(const KvDbBlockTableRecord* block) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(block->extensionDictionary().openObject());
  if (dictionary.isNull() || !dictionary->has(ACAD_REFEDIT)) return;
  kvThrowIfFailed(dictionary->upgradeOpen());
  KvDbDictionaryImpl::eraseEntry(dictionary, ACAD_REFEDIT);
}

// --- iteration

namespace {

// The iterator keeps the block and the order, but not the table, which can be opened and changed meanwhile.
class KvDbSortedEntitiesIterator : public KvDbObjectIteratorImpl {
public:
  KvDbSortedEntitiesIterator(const KvDbBlockTableRecord* block, const KvDbSortentsTable* table)
      : KvDbObjectIteratorImpl(block, SharedEntries()), m_tableId(table->objectId()) {}

  void start(bool atBeginning, bool skipErased) override {
    if (const KvDbObjectPtr table = owner()->isDBRO() ? m_tableId.openObject(KvDb::kForRead, true) : nullptr;
        table.get())
      m_pOrder = implOf<Impl>(KvDbSortentsTablePtr(table))->order();
    // This pointer refers to the ids but shares the ownership of the whole order, which therefore
    // lives as long as the entries are in use.
    fixEntries(SharedEntries(m_pOrder, &m_pOrder->ids));
    m_isForward = atBeginning;
    m_skipsErased = skipErased;
    KvDbObjectIteratorImpl::start(atBeginning, skipErased);
  }
  // If the entity is not in the block, the iteration continues where it would be drawn.
  using KvDbObjectIteratorImpl::seek;
  bool seek(KvDbObjectId id) override {
    if (KvDbObjectIteratorImpl::seek(id)) return true;
    // Uses the entity's own handle. With the sort handles 5, 8, 12 and the handle 10 the iteration
    // settles at index 2.
    settle(m_pOrder->firstNotBelow(id.getHandle()), m_isForward, m_skipsErased);
    return false;
  }
  KvRxObjectPtr clone() const override { return KvRxObjectImpl<KvDbSortedEntitiesIterator>::createObject(*this).get(); }

private:
  KvDbObjectId m_tableId;
  std::shared_ptr<const KvDrawOrder> m_pOrder;
  bool m_isForward = true, m_skipsErased = true;
};

} // namespace

KvDbObjectIteratorPtr newSortedEntitiesIterator(const KvDbBlockTableRecord* block, const KvDbSortentsTable* table,
                                                bool atBeginning, bool skipErased) {
  const KvDbObjectIteratorPtr it =
      KvRxObjectImpl<KvDbSortedEntitiesIterator, KvDbObjectIterator>::createObject(block, table);
  it->start(atBeginning, skipErased);
  return it;
}
