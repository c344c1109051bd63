/*
 * Keeps the order in which the entities of a block are drawn, expressed by sort handles that are
 * compared in place of the entities' own. Queries read an order supplied by the implementation
 * object: ids from bottom to top, with a parallel list of sort handles. Changes go through
 * planned(), which checks the input and works out the result before the implementation object is
 * altered. Filing writes the block and the pairs of sort handle and entity, and reading replaces
 * the pairs that the table had.
 */
#include "DbSortentsTable.h"

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbSortentsTableImpl.h"
#include "Files/IdsInFiles.h"
#include <algorithm>
#include <unordered_set>

using Impl = KvDbSortentsTableImpl;
using Entries = KvObjectContainer::Entries;

KV_DB_DEFINE_OBJECT(KvDbSortentsTable, KvDbObject);

KvDbObjectId KvDbSortentsTable::blockId() const { return reading<Impl>(this)->findBlockId(); }

// --- queries

void KvDbSortentsTable::getSortHandle(const KvDbObjectId& id, KvDbHandle& sortHandle) const {
  sortHandle = implOf<Impl>(this)->sortHandleOf(id);
}

// Two entities with equal sort handles give false in both directions.
bool KvDbSortentsTable::firstEntityIsDrawnBeforeSecond(KvDbObjectId first, KvDbObjectId second) const {
  const Impl* impl = reading<Impl>(this);
  return impl->sortHandleOf(first) < impl->sortHandleOf(second);
}

// The order can contain entries that are no longer live, so they are filtered out here. The result
// can be shorter than the order.
void KvDbSortentsTable::getFullDrawOrder(KvDbObjectIdArray& ids, KvUInt8) const {
  const auto order = reading<Impl>(this)->order();
  ids.clear();
  ids.reserve(static_cast<KvUInt32>(order->ids.size()));
  for (KvDbStub* id : order->ids)
    if (KvObjectContainer::isLive(id)) ids.append(id);
}

// Sorts the given ids in place by their position in the drawing order. The array keeps its length,
// and ids that share a place end up in no particular sequence.
void KvDbSortentsTable::getRelativeDrawOrder(KvDbObjectIdArray& ids, KvUInt8) const {
  const Impl* impl = reading<Impl>(this);
  std::vector<std::pair<Impl::Place, KvDbObjectId>> places;
  for (const KvDbObjectId& id : std::as_const(ids)) places.emplace_back(impl->placeOf(id), id);
  std::sort(places.begin(), places.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  std::transform(places.begin(), places.end(), ids.begin(), [](const auto& place) { return place.second; });
}

void KvDbSortentsTable::getAbsoluteDrawOrder(KvDbHandlePairArray& pairs) const {
  const auto order = reading<Impl>(this)->order();
  pairs.clear();
  for (size_t i = 0; i < order->ids.size(); ++i) pairs.append({order->sortHandles[i], order->ids[i]});
}

// --- changes

namespace {

// Runs `plan`, which returns the change to be made or throws, without changing anything. It runs again if reactors,
// which are notified before the change is made, have changed the order.
template<class Plan> auto planned(KvDbSortentsTable* table, Plan plan) {
  // This call precedes the plan and the one with default arguments follows it, so input that makes
  // the plan throw never gets as far as the second call.
  table->assertWriteEnabled(false, false);
  const Impl* impl = implOf<Impl>(table);
  const auto before = impl->order();
  auto answer = plan(*before);
  table->assertWriteEnabled();
  // Positions found in the old order would be wrong in a changed one, so the whole plan is
  // repeated. It can throw at this point too, if a reactor has removed an entity that it needs.
  if (const auto now = impl->order(); now != before) answer = plan(*now);
  return answer;
}

// The result is sorted.
std::vector<size_t> positionsOf(const KvDrawOrder& order, const KvDbObjectIdArray& ids, KvResult notFound) {
  const std::unordered_set<KvDbStub*> wanted(ids.begin(), ids.end());
  if (wanted.size() != ids.size()) throw KvError(eInvalidInput);
  std::vector<size_t> positions;
  for (size_t i = 0; i < order.ids.size() && positions.size() < wanted.size(); ++i)
    if (wanted.size() == 1 ? order.ids[i] == *wanted.begin() : wanted.contains(order.ids[i])) positions.push_back(i);
  if (positions.size() != wanted.size()) throw KvError(notFound);
  return positions;
}

// Moves the entities to before the position that `placeIn` returns.
template<class Place> void move(KvDbSortentsTable* table, const KvDbObjectIdArray& ids, Place placeIn) {
  implOf<Impl>(table)->reorder(planned(table, [&](const KvDrawOrder& order) {
    if (ids.isEmpty()) throw KvError(eInvalidInput);
    Entries all = order.ids, moved;
    // Moved entries are first replaced by null instead of being removed, so that the position from
    // placeIn(), which refers to the unchanged order, still fits. Moving {A, D} below C in A B C D
    // gives null B C null, then null B A D C null, and finally B A D C.
    for (const size_t position : positionsOf(order, ids, eInvalidInput))
      moved.push_back(std::exchange(all[position], nullptr));
    all.insert(all.begin() + static_cast<long>(placeIn(order)), moved.begin(), moved.end());
    std::erase(all, nullptr);
    return all;
  }));
}

size_t positionOf(const KvDrawOrder& order, const KvDbObjectId& id) {
  return positionsOf(order, {id}, eInvalidInput).front();
}

} // namespace

// Without this test, an empty order would make move() throw, since none of the ids could be found.
// Here and in moveToTop() it counts as nothing to do.
void KvDbSortentsTable::moveToBottom(const KvDbObjectIdArray& ids) {
  if (!reading<Impl>(this)->order()->ids.empty()) move(this, ids, [](const KvDrawOrder&) { return size_t(0); });
}

void KvDbSortentsTable::moveToTop(const KvDbObjectIdArray& ids) {
  if (!reading<Impl>(this)->order()->ids.empty())
    move(this, ids, [](const KvDrawOrder& order) { return order.ids.size(); });
}

// The target must be in the order, otherwise eInvalidInput is thrown; an empty order is therefore
// an error here and in moveAbove(). The target may be one of the moved entities, as its old
// position still marks the place.
void KvDbSortentsTable::moveBelow(const KvDbObjectIdArray& ids, KvDbObjectId target) {
  move(this, ids, [&](const KvDrawOrder& order) { return positionOf(order, target); });
}

void KvDbSortentsTable::moveAbove(const KvDbObjectIdArray& ids, KvDbObjectId target) {
  move(this, ids, [&](const KvDrawOrder& order) { return positionOf(order, target) + 1; });
}

void KvDbSortentsTable::swapOrder(KvDbObjectId first, KvDbObjectId second) {
  Impl* impl = implOf<Impl>(this);
  // The plan ignores its argument and asks the implementation object, which answers for the
  // current order when the plan is repeated. Negative positions mean that an entity was not found;
  // they are ruled out here, before the conversion to size_t below.
  const auto [a, b] = planned(this, [&](const KvDrawOrder&) {
    const std::pair positions(impl->positionOf(first), impl->positionOf(second));
    if (positions.first < 0 || positions.second < 0 || first == second) throw KvError(eInvalidInput);
    return positions;
  });
  impl->exchange(static_cast<size_t>(a), static_cast<size_t>(b));
}

// Only the places that the given entities already occupy are dealt out again, the lowest to the
// first id. In A B C D, the ids {D, B} occupy 1 and 3, which gives A D C B. An unknown id throws
// eKeyNotFound, a repeated one eInvalidInput.
void KvDbSortentsTable::setRelativeDrawOrder(const KvDbObjectIdArray& ids) {
  if (reading<Impl>(this)->order()->ids.empty()) return;
  implOf<Impl>(this)->reorder(planned(this, [&](const KvDrawOrder& order) {
    Entries all = order.ids;
    // Set inside the plan, so that a repeated run starts again with the first id.
    const KvDbObjectId* next = ids.getPtr();
    for (const size_t position : positionsOf(order, ids, eKeyNotFound)) all[position] = *next++;
    return all;
  }));
}

void KvDbSortentsTable::setAbsoluteDrawOrder(const KvDbHandlePairArray& pairs) {
  std::unordered_set<KvDbStub*> named;
  std::unordered_set<KvUInt64> taken;
  for (const auto& [sortHandle, id] : pairs) {
    // An entity named twice is reported at once, before the table is touched. A sort handle used
    // twice only leaves `taken` smaller than `pairs`, which the plan then refuses.
    if (!named.insert(id).second) throw KvError(eDuplicateKey);
    taken.insert(sortHandle);
  }
  // Serves only to check the input and prepare the table for writing; the returned count is not
  // used. Each pair must name a live entity of the order.
  planned(this, [&](const KvDrawOrder& order) {
    const auto isNamed = [&](KvDbStub* id) { return KvObjectContainer::isLive(id) && named.contains(id); };
    const auto found = static_cast<size_t>(std::count_if(order.ids.begin(), order.ids.end(), isNamed));
    if (found != pairs.size() || taken.size() != pairs.size()) throw KvError(eInvalidInput);
    return found;
  });
  Impl* impl = implOf<Impl>(this);
  // The old sort handles are dropped first. Then only those that differ from the entity's own
  // handle are set: for an entity with handle 40, the pair (40, entity) stores nothing, while (35,
  // entity) does.
  impl->resetSortHandles();
  for (const auto& [sortHandle, id] : pairs)
    if (sortHandle != id->handle()) impl->setSortHandle(sortHandle, id);
}

// --- filing

static std::vector<Impl::Pair> pairsFor(const Impl* impl, const KvDbFiler* filer) {
  std::vector<Impl::Pair> pairs = impl->storedPairs();
  // Pairs whose entity will not be in the file are left out, as they would refer to nothing there.
  // Other filers get the complete list.
  if (filer->isFile()) std::erase_if(pairs, [](const Impl::Pair& pair) { return !kvdbIsInFile(pair.id); });
  return pairs;
}

// Clones get their order after all entities have been cloned.
void KvDbSortentsTable::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvDbFiler::FilerType type = filer->filerType();
  const bool isClone = type == KvDbFiler::kDeepCloneFiler || type == KvDbFiler::kWblockCloneFiler;
  const std::vector<Impl::Pair> pairs = isClone ? std::vector<Impl::Pair>() : pairsFor(impl, filer);
  // The count must be that of the filtered pairs, because dwgInFields() reads exactly as many.
  filer->wrInt32(static_cast<KvInt32>(pairs.size()));
  // Files and clones get the block that findBlockId() determines, other filers the stored member
  // as it is.
  filer->wrSoftPointerId(filer->isFile() || isClone ? blockId() : impl->m_blockId);
  for (const Impl::Pair& pair : pairs) {
    filer->wrDbHandle(pair.sortHandle);
    filer->wrSoftPointerId(pair.id);
  }
}

KvResult KvDbSortentsTable::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  auto count = static_cast<KvUInt32>(filer->rdInt32());
  impl->m_blockId = filer->rdSoftPointerId();
  for (impl->resetSortHandles(); count > 0; --count) {
    // Read in a statement of its own because the handle precedes the id in the data, and C++ does
    // not fix the order in which the arguments of a call are evaluated.
    const KvDbHandle sortHandle = filer->rdDbHandle();
    impl->setSortHandle(sortHandle, filer->rdSoftPointerId());
  }
  return eOk;
}

void KvDbSortentsTable::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrObjectId(330, blockId());
  for (const Impl::Pair& pair : pairsFor(implOf<Impl>(this), filer)) {
    // The entity must precede its sort handle, since dxfInFields() stores a pair when it meets
    // group 5 and uses the last entity read. In DWG data the sequence is the reverse.
    filer->wrObjectId(331, pair.id);
    filer->wrHandle(5, pair.sortHandle);
  }
}

KvResult KvDbSortentsTable::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker the present pairs stay as they are, because they are reset only
  // after this test.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  impl->resetSortHandles();
  for (KvDbObjectId entity; !filer->atEOF();) {
    switch (filer->nextItem()) {
    case 330: impl->m_blockId = filer->rdObjectId(); break;
    case 331: entity = filer->rdObjectId(); break;
    case 5:
      // A sort handle without an entity before it is an error only if the data does not come from
      // a file.
      if (entity.isNull() && !filer->isFile()) throw KvError(eNullObjectId);
      impl->setSortHandle(filer->rdHandle(), entity);
      break;
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}
