// The two lists of the viewports of a paper-space layout. They can be derived from its block, so rebuilding them does
// not count as a change of the layout.
#include "Blocks/IdListIterator.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayoutImpl.h"
#include "Database/DbMutexPool.h"
#include "DbVXTable.h"
#include "Viewports/DbViewportImpl.h"
#include "DbViewportTable.h"
#include "Tables/DbDrawingTables.h"
#include <algorithm>
#include <unordered_set>

// Lists of different length are the sign of staleness: after this they have 0 and 1 entries, so
// validateLists rebuilds them. The one entry, even if null, carries the last active viewport over
// to the rebuild.
void KvDbLayoutImpl::setListsStale(KvDbObjectId lastActive) {
  m_viewports.clear();
  m_viewportStack.resize(1);
  m_viewportStack[0] = lastActive;
}

void KvDbLayoutImpl::setLists(const KvDbObjectIdArray& viewports, const KvDbObjectId& lastActive) {
  m_viewportStack = m_viewports = viewports;
  bringToFront(lastActive);
}

// The others keep their order: with C, the stack A, B, C, D becomes C, A, B, D. An id that is not
// in the stack changes nothing.
void KvDbLayoutImpl::bringToFront(KvDbObjectId viewport) {
  const auto found = std::find(m_viewportStack.begin(), m_viewportStack.end(), viewport);
  if (found != m_viewportStack.end()) std::rotate(m_viewportStack.begin(), found, found + 1);
}

KvDbObjectId KvDbLayoutImpl::lastActiveViewport() const {
  for (const KvDbObjectId& id : m_viewportStack)
    if (!id.isErased()) return id;
  return KvDbObjectId();
}

// Rebuilds the lists from the block if they are stale. Methods that read them call this first.
KvDbLayoutImpl* KvDbLayoutImpl::validateLists(const KvDbLayout* layout) {
  layout->assertReadEnabled();
  KvDbLayoutImpl* impl = implOf<KvDbLayoutImpl>(layout);
  // Read access is enough to get here, so threads that merely read could rebuild the lists at the
  // same time. The lock comes before the comparison of sizes for that reason.
  const KvDbMTMutexAutoLock lock(&impl->m_viewports, impl->database());
  if (impl->m_viewports.size() == impl->m_viewportStack.size()) return impl;
  KvDbObjectIdArray viewports;
  // For model space both lists end up empty, since activeViewportId asks the viewport table
  // instead.
  if (!impl->holdsModelSpace()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(impl->m_PaperSpaceId.openObject());
    // The lists stay stale, so the next call tries again.
    if (block.isNull()) return impl;
    for (const KvDbEntityPtr entity : block->entities(true, false))
      if (!entity.isNull() && entity->isKindOf(KvDbViewport::desc())) viewports.append(entity->objectId());
  }
  // The last active viewport is determined before setLists overwrites the stack that holds it.
  impl->setLists(viewports, impl->lastActiveViewport());
  return impl;
}

void kvdbInvalidateLayoutViewports(const KvDbLayout* layout) {
  layout->assertReadEnabled();
  KvDbLayoutImpl* impl = implOf<KvDbLayoutImpl>(layout);
  impl->setListsStale(impl->lastActiveViewport());
}

// --- the order of viewports in files

void KvDbLayoutImpl::buildListsFromDXF() {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_PaperSpaceId.openObject());
  if (block.isNull() || isModelLayout()) return;
  std::vector<const KvDbViewportImpl*> viewports;
  // The sorting works with plain pointers to implementations, and these smart pointers keep the
  // viewports open meanwhile.
  std::vector<KvDbViewportPtr> keptOpen;
  for (const KvDbEntityPtr entity : block->entities())
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(entity); !viewport.isNull())
      viewports.push_back(implOf<KvDbViewportImpl>(keptOpen.emplace_back(viewport)));
  if (viewports.empty()) return;
  const auto sortedBy = [&](auto key) {
    // The sort is stable, so viewports with equal keys stay in the order they had before.
    std::stable_sort(viewports.begin(), viewports.end(), [&](auto* a, auto* b) { return key(*a) < key(*b); });
    KvDbObjectIdArray ids;
    for (const KvDbViewportImpl* viewport : viewports) ids.append(viewport->objectId());
    return ids;
  };
  KvDbObjectId active = lastActiveViewport();
  if (database() && database()->originalFileVersion() <= KvDb::vAC14) // layouts of these versions do not specify it
    for (const KvDbViewportImpl* viewport : viewports)
      if (viewport->m_dxfStatusField == 1) active = viewport->objectId();
  // sorted as 1, 2, 3 ..., followed by those without a number
  m_viewports = sortedBy([](const KvDbViewportImpl& it) { return static_cast<KvUInt16>(it.m_dxfViewportNumber - 1); });
  // Viewports with kLocked come after all others. Within each group the status field counts as
  // unsigned, so -1 becomes 65535: the values 2, -1, 1 are sorted as 1, 2, -1. Equal ones stay in
  // the order of their numbers from the sort before.
  m_viewportStack = sortedBy([](const KvDbViewportImpl& it) {
    return std::pair(it.has(KvDbViewportImpl::kLocked), static_cast<KvUInt16>(it.m_dxfStatusField));
  });
  bringToFront(active);
}

// Takes the order of the viewports from the order of the table records, and the order of activity
// from the links that lead from the current record to the one active before it.
void KvDbLayoutImpl::buildListsFromVXTAB() try {
  const KvDbSymbolTablePtr table = database()->getVXTableId().safeOpenObject();
  KvDbObjectIdArray viewports, stack;
  std::unordered_set<const KvDbStub*> unplaced;
  int numRecords = -1; // the first record does not belong to a viewport
  for (const KvDbObjectId& id : table->ids()) {
    if (++numRecords == 0) continue;
    const KvDbObjectId viewport = KvDbVXTableRecordPtr(id.safeOpenObject())->viewportEntityId();
    if (viewport.isNull()) continue;
    // A viewport from another block means that the table does not describe this layout. The
    // exception discards all that was read.
    if (KvDbViewportPtr(viewport.safeOpenObject(KvDb::kForRead, true))->ownerId() != m_PaperSpaceId)
      throw KvError(eInvalidOwner);
    // A viewport named by several records is listed once, at its first place.
    if (unplaced.insert(viewport).second) viewports.append(viewport);
  }
  if (viewports.isEmpty()) return;
  KvDbVXTableRecordPtr record = KvDbDrawingTables::of(database()).currentVxRecordId.openObject();
  for (int links = 0; !record.isNull(); ++links) {
    // With three records, numRecords is 2 and the chain may visit links 0, 1 and 2. A fourth visit
    // must be a repetition.
    if (links > numRecords) throw KvError(eUnknownObjectType); // the links form a cycle
    // Succeeds once for each viewport, so repeated or unknown ones do not get into the stack.
    if (unplaced.erase(record->viewportEntityId())) stack.append(record->viewportEntityId());
    // A record that names itself as its predecessor ends the chain.
    if (record->prevActiveRecordId() == record->objectId()) break;
    record = record->prevActiveRecordId().openObject();
  }
  // Viewports that the chain did not reach go to the back. Both lists then have the same length,
  // without which validateLists would take them for stale.
  for (const KvDbObjectId& id : viewports)
    if (unplaced.contains(id)) stack.append(id);
  m_viewports = viewports;
  m_viewportStack = stack;
} catch (const KvError&) {
  // The order in the file is given up, and validateLists later derives the lists from the block.
  setListsStale();
}

// --- iterators

namespace {

class LayoutVpIter : public KvDbObjectIteratorImpl {
public:
  // The iterator walks its own copy of the entries, so a rebuild of the lists of the layout does
  // not disturb it.
  LayoutVpIter(const KvDbLayout* layout, const KvDbObjectIdArray& list)
      : KvDbObjectIteratorImpl(layout, std::make_shared<const Entries>(list.begin(), list.end())), m_list(list) {}
  using KvDbObjectIteratorImpl::seek;
  bool seek(KvDbObjectId id) override { return m_list.contains(id) && KvDbObjectIteratorImpl::seek(id); }

private:
  KvDbObjectIdArray m_list;
};

KvDbObjectIteratorPtr newLayoutVpIter(const KvDbLayout* layout, const KvDbObjectIdArray& list) {
  const KvDbObjectIteratorPtr it = KvRxObjectImpl<LayoutVpIter, KvDbObjectIterator>::createObject(layout, list);
  it->start();
  return it;
}

} // namespace

KvDbObjectIteratorPtr kvdbNewViewportsIterator(const KvDbLayout* layout) {
  return newLayoutVpIter(layout, KvDbLayoutImpl::validateLists(layout)->m_viewports);
}

KvDbObjectIteratorPtr kvdbNewViewportsActivityIterator(const KvDbLayout* layout) {
  return newLayoutVpIter(layout, KvDbLayoutImpl::validateLists(layout)->m_viewportStack);
}

// --- access to the viewports

KvDbObjectIdArray KvDbLayout::getViewportArray() const {
  // The lists may contain erased viewports, which are left out here. The first element is
  // therefore not necessarily the overall viewport.
  KvDbObjectIdArray living;
  for (const KvDbObjectId& id : std::as_const(Impl::validateLists(this)->m_viewports))
    if (!id.isErased()) living.append(id);
  return living;
}

KvDbObjectId KvDbLayout::overallVportId() const {
  // The overall viewport is the first of the list by position alone. Its id is returned even if it
  // is erased.
  const KvDbObjectIdArray& viewports = Impl::validateLists(this)->m_viewports;
  return viewports.isEmpty() ? KvDbObjectId() : viewports[0];
}

KvDbObjectId KvDbLayout::activeViewportId() const {
  if (!reading<Impl>(this)->holdsModelSpace()) return Impl::validateLists(this)->lastActiveViewport();
  return KvDbViewportTablePtr(database()->getViewportTableId().safeOpenObject())->getActiveViewportId();
}
