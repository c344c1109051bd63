// Selecting what a user picks in a viewport.
#include "DbAbstractViewportData.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbSelectionSetImpl.h"
#include "DbViewport.h"
#include "Ge/KvGeExtents3d.h"
#include "KvNumText.h"
#include "MemoryGsView.h"
#include "SelectionReactor.h"
#include <algorithm>
#include <optional>

namespace {

using Mode = KvDbVisualSelection::Mode;
using Points = std::vector<KvGePoint3d>;

class KvDbVisualSelectionImpl : public KvDbVisualSelection {
public:
  KvDbVisualSelectionImpl(const KvDbObjectId& viewport, const Points& points, Mode mode)
      : m_viewport(viewport), m_mode(mode) {
    for (const KvGePoint3d& point : points) m_points.append(point);
  }
  KvDbStub* viewportId() const override { return m_viewport; }
  KvArray<KvGePoint3d> pickPoints() const override { return m_points; }
  Mode mode() const override { return m_mode; }

private:
  const KvDbObjectId m_viewport;
  KvArray<KvGePoint3d> m_points;
  const Mode m_mode;
};

KvGsView::SelectionMode graphicsModeOf(Mode mode, const Points& points, const KvGsView& view) {
  switch (mode) {
  case KvDbVisualSelection::kPoint: return KvGsView::kPoint;
  case KvDbVisualSelection::kBox: {
    const KvGeMatrix3d toEye = view.viewingMatrix();
    return (toEye * points[1]).x > (toEye * points[0]).x ? KvGsView::kWindow : KvGsView::kCrossing;
  }
  case KvDbVisualSelection::kWindow: return KvGsView::kWindow;
  case KvDbVisualSelection::kCrossing: return KvGsView::kCrossing;
  case KvDbVisualSelection::kFence: return KvGsView::kFence;
  case KvDbVisualSelection::kWPoly: return KvGsView::kWPoly;
  case KvDbVisualSelection::kCPoly: return KvGsView::kCPoly;
  }
  KV_FAIL();
  return KvGsView::kCrossing;
}

size_t leastPointsFor(Mode mode) {
  return mode == KvDbVisualSelection::kFence ? 2 : mode > KvDbVisualSelection::kFence ? 3 : 0;
}

void pick(KvGsView& view, const std::vector<KvGePoint2d>& at, SelectionReactor& reactor, KvGsView::SelectionMode mode) {
  const int count = static_cast<int>(at.size());
  if (const KvGsViewImplPtr exact = KvGsViewImpl::cast(&view); !exact.isNull())
    return exact->select(at.data(), count, &reactor, mode);
  std::vector<KvGsDCPoint> pixels;
  for (const KvGePoint2d& point : at) pixels.push_back({kvRoundToLong(point.x), kvRoundToLong(point.y)});
  view.select(pixels.data(), count, &reactor, mode);
}

SelectionReactor::ViewportsOfClipEntities clippedViewportsIn(const KvDbObjectId& space) {
  SelectionReactor::ViewportsOfClipEntities found;
  const KvDbLayoutPtr layout =
      KvDbLayout::cast(KvDbBlockTableRecordPtr(space.safeOpenObject())->getLayoutId().openObject());
  if (layout.isNull()) return found;
  for (const KvDbObjectId& id : layout->getViewportArray())
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
        !viewport.isNull() && viewport->isNonRectClipOn() && viewport->nonRectClipEntityId().isValid())
      found[viewport->nonRectClipEntityId()] = id;
  return found;
}

// --- through the viewports of a layout

bool contains(const KvDbViewport* viewport, const KvGeMatrix3d& toDevice, const KvGePoint2d& place) {
  KvArray<KvInt32> counts;
  KvArray<KvGePoint3d> outline;
  kvdbGetViewportClipBoundary(viewport, counts, outline);
  std::vector<KvGePoint2d> onDevice;
  for (const KvGePoint3d& point : outline) onDevice.push_back((toDevice * point).convert2d());
  const KvGsViewImplPtr tested = KvGsViewImpl::createObject();
  tested->setViewportClipRegion(static_cast<int>(counts.size()), counts.getPtr(), onDevice.data());
  return !counts.isEmpty() && tested->pointInView(place);
}

// Returns the viewports below the middle of the picked region, the topmost one first.
KvDbObjectIdArray viewportsAt(const std::vector<KvGePoint2d>& picked, const KvDbObjectId& space,
                              const KvGeMatrix3d& toDevice) {
  KvDbObjectIdArray found;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(space.safeOpenObject());
  const KvDbLayoutPtr layout = KvDbLayout::cast(block->getLayoutId().openObject());
  if (layout.isNull() || picked.empty()) return found;
  KvGeExtents3d region;
  for (const KvGePoint2d& point : picked) region.addPoint({point, 0});
  const KvGePoint2d middle = (region.minPoint() + (region.maxPoint() - region.minPoint()) / 2).convert2d();
  const KvDbObjectIdArray viewports = layout->getViewportArray();
  for (KvUInt32 i = viewports.size(); i-- > 1;) // the first one shows the paper
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(viewports[i].openObject());
        !viewport.isNull() && viewport->isOn() && contains(viewport, toDevice, middle))
      found.append(viewports[i]);
  return found;
}

// Appends the viewport's id to the front of each path.
void appendSeenThrough(const KvDbObjectId& viewport, const KvDbSelectionSet* seen, KvDbSelectionSet* selected) {
  const auto append = [&](KvDbObjectIdArray path, const KvDbSubentId& part) {
    path.insertAt(0, viewport);
    selected->append(KvDbFullSubentPath(path, part));
  };
  for (const auto it = seen->newIterator(); !it->done(); it->next()) {
    KvDbFullSubentPath part;
    for (KvUInt32 i = 0; it->getSubentity(i, part); ++i) append(part.objectIds(), part.subentId());
    if (it->subentCount() == 0) append({it->id()}, {});
  }
}

} // namespace

KvDbSelectionSetPtr KvDbSelectionSet::select(const KvDbObjectId& viewportId, int numPoints, const KvGePoint3d* points,
                                             Mode mode, KvUInt32 subentityMode, const KvRxObject* filter) {
  const KvDbObjectPtr viewport = viewportId.safeOpenObject();
  KvDbDatabase* const database = viewport->database();
  KvGsView* view = KvDbAbstractViewportDataPtr(viewport)->gsView(viewport);
  std::optional<MemoryGsView> inMemory;
  if (!view || viewport->isModified()) view = inMemory.emplace(database, viewport).view();

  const Points picked(points, points + std::max(numPoints, 0));
  if (mode == KvDbVisualSelection::kBox && picked.size() != 2) throw KvError(eInvalidInput);
  const KvGsView::SelectionMode graphicsMode = graphicsModeOf(mode, picked, *view);
  const KvDbSelectionSetPtr selected = createObject(database);
  if (picked.size() < leastPointsFor(mode)) return selected;

  const KvGeMatrix3d toDevice = view->worldToDeviceMatrix();
  std::vector<KvGePoint2d> onDevice;
  for (const KvGePoint3d& point : picked) onDevice.push_back((toDevice * point).convert2d());
  if (onDevice.size() == 1) {
    const double half = database->getSysVar(L"PICKBOX")->getInt16();
    const KvGePoint2d middle = onDevice[0];
    onDevice = {middle - KvGeVector2d(half, half), middle + KvGeVector2d(half, half)};
  }

  const KvDbObjectId space = kvdbSpaceShownIn(viewport);
  const bool isPaper = space != database->getModelSpaceId();
  SelectionFiltering filtering(filter, database);
  const auto method =
      KvRxObjectImpl<KvDbVisualSelectionImpl, KvDbVisualSelection>::createObject(viewportId, picked, mode);
  SelectionReactor::ViewportsOfClipEntities clippedViewports;
  if (isPaper && subentityMode == kWholeEntities) clippedViewports = clippedViewportsIn(space);
  SelectionReactor reactor(selected, space, filtering, method, subentityMode,
                           picked.empty() ? KvGePoint3d() : toDevice * picked.back(), clippedViewports);
  pick(*view, onDevice, reactor, graphicsMode);

  if (!(subentityMode & kThroughViewports) || selected->numEntities() > 0 || !isPaper) return selected;
  for (const KvDbObjectId& id : viewportsAt(onDevice, space, toDevice)) {
    const KvGeMatrix3d toModel = KvDbViewportPtr(id.safeOpenObject())->msWcsToPsWcs().inverse();
    Points inModel;
    for (const KvGePoint3d& point : picked) inModel.push_back(toModel * point);
    appendSeenThrough(id, select(id, numPoints, inModel.data(), mode, subentityMode, filter), selected);
  }
  return selected;
}
