// Selecting what a user picks in a viewport.
#include "Blocks/NestedBlocks.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbSelectionSetImpl.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Ge/KvGeExtents3d.h"
#include "KvNumText.h"
#include "MemoryGsView.h"
#include "SelectionReactor.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "Windows/DrawingWindows.h"
#include <algorithm>
#include <optional>

namespace {

using Mode = KvDbVisualSelection::Mode;
using Points = std::vector<KvGePoint3d>;

// Records the viewport, the points and the mode as the caller gave them. It is the method that the
// reactor receives for a pick, while the search itself uses the device coordinates in Place.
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
  // The direction decides, as seen in the view and not in the world: from x = 2 to x = 8 gives a
  // window, from 8 to 2 or with equal x a crossing. The caller must have checked that there are
  // two points.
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

// Depends on the order of the modes: those after kFence count as polygons and need three points.
// For kBox the number is checked separately.
size_t leastPointsFor(Mode mode) {
  return mode == KvDbVisualSelection::kFence ? 2 : mode > KvDbVisualSelection::kFence ? 3 : 0;
}

// What the user points at.
struct Place {
  std::vector<KvGePoint2d> points; // in device coordinates
  // The last picked point with its depth, which points leaves out. It stays the picked point
  // itself when points becomes a square.
  KvGePoint3d last;
  KvGsView::SelectionMode mode;
};

Place placeOf(const Points& picked, KvGsView::SelectionMode mode, const KvGsView& view, const KvDbDatabase* drawing) {
  Place place{{}, {}, mode};
  const KvGeMatrix3d toDevice = view.worldToDeviceMatrix();
  for (const KvGePoint3d& point : picked) {
    place.last = toDevice * point;
    place.points.push_back(place.last.convert2d());
  }
  // A single point becomes a square around it, whatever the mode. With a PICKBOX of 3, a pick at
  // (100, 50) gives the corners (97, 47) and (103, 53).
  if (picked.size() == 1) {
    const double box = drawing->getSysVar(L"PICKBOX")->getInt16();
    const KvGePoint2d middle = place.points[0];
    place.points = {middle - KvGeVector2d(box, box), middle + KvGeVector2d(box, box)};
  }
  return place;
}

// The middle of the enclosing rectangle, not the mean of the points: (0, 0), (10, 0) and (10, 4)
// give (5, 2). There must be at least one point.
KvGePoint2d middleOf(const Place& place) {
  KvGeExtents3d region;
  for (const KvGePoint2d& point : place.points) region.addPoint({point, 0});
  return (region.minPoint() + (region.maxPoint() - region.minPoint()) / 2).convert2d();
}

KvDbObjectIdArray viewportsOn(const KvDbObjectId& paper) { // the first one shows the paper
  const KvDbObjectId layoutId = KvDbBlockTableRecordPtr(paper.safeOpenObject())->getLayoutId();
  const KvDbLayoutPtr layout = KvDbLayout::cast(layoutId.openObject());
  return layout.isNull() ? KvDbObjectIdArray() : layout->getViewportArray();
}

// Leads from the entity that clips a viewport to that viewport. Viewports whose clipping is off,
// or whose clip entity is not valid, are left out.
KvSelectionReactor::ViewportsOfClipEntities clippedViewportsOn(const KvDbObjectId& paper) {
  KvSelectionReactor::ViewportsOfClipEntities found;
  const KvDbObjectIdArray viewports = viewportsOn(paper);
  for (const KvDbObjectId& id : viewports)
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
        !viewport.isNull() && viewport->isNonRectClipOn() && viewport->nonRectClipEntityId().isValid())
      found[viewport->nonRectClipEntityId()] = id;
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
    // An entity without selected parts is entered as a path too, with an empty part id. The entity
    // E seen through the viewport V becomes the path V, E, which keeps it apart from entities on
    // the paper.
    if (it->subentCount() == 0) append({it->id()}, {});
  }
}

// Holds what stays the same for one selection, so that the paper and the viewports on it are
// searched with the same place, mode and filter.
class Picker {
public:
  Picker(const KvDbVisualSelection* method, const Place& place, KvUInt32 subentityMode, const KvRxObject* filter,
         const KvDbDatabase* drawing)
      : m_pMethod(method), m_place(place), m_subentityMode(subentityMode), m_filtering(filter, drawing) {}

  // `space` is the block that the view shows.
  void pickIn(KvGsView& view, const KvDbObjectId& space, KvDbSelectionSet* selected) {
    const bool selectsViewports = m_subentityMode == KvDbSelectionSet::kWholeEntities && isPaper(space);
    const auto clippedViewports =
        selectsViewports ? clippedViewportsOn(space) : KvSelectionReactor::ViewportsOfClipEntities();
    KvSelectionReactor reactor(selected, space, m_filtering, m_pMethod, m_subentityMode, m_place.last,
                               clippedViewports);
    const int count = static_cast<int>(m_place.points.size());
    // This kind of view takes the exact device coordinates. Other views take whole pixels, so the
    // points are rounded for them.
    if (const KvGsViewImplPtr exact = KvGsViewImpl::cast(&view); !exact.isNull())
      return exact->select(m_place.points.data(), count, &reactor, m_place.mode);
    std::vector<KvGsDCPoint> pixels;
    for (const KvGePoint2d& point : m_place.points) pixels.push_back({kvRoundToLong(point.x), kvRoundToLong(point.y)});
    view.select(pixels.data(), count, &reactor, m_place.mode);
  }

  // Picks what the viewports at the middle of the place show, beginning with the topmost viewport.
  void pickThroughViewports(const KvGsView& view, const KvDbObjectId& paper, KvDbSelectionSet* selected) {
    const KvDbObjectIdArray viewports = viewportsOn(paper);
    const KvGsViewImplPtr frame = KvGsViewImpl::createObject(); // empty, to find out which viewports are there
    // Runs from the last viewport down to index 1, as index 0 shows the paper itself: with three
    // viewports 2, then 1. An empty array ends the loop at once. The loop does not stop at a hit,
    // so viewports that overlap at the place all contribute.
    for (KvUInt32 i = viewports.size(); i-- > 1;) {
      const KvDbViewportPtr viewport = KvDbViewport::cast(viewports[i].openObject());
      if (viewport.isNull() || !viewport->isOn()) continue;
      kvdbPlaceOnPaper(*frame, viewport, view.worldToDeviceMatrix());
      // This test comes before a KvMemoryGsView is built, so that viewports elsewhere on the paper
      // do not cost a view with contents.
      if (!frame->pointInView(middleOf(m_place))) continue;
      KvMemoryGsView shown(viewport->database(), viewport);
      // With the same position and clipping as on the paper, the device coordinates in m_place can
      // be used unchanged for the contents of the viewport.
      kvdbPlaceOnPaper(*shown.view(), viewport, view.worldToDeviceMatrix());
      // A set of its own is needed, because the viewport's id has to be put in front of what is
      // found before it goes into the result.
      const KvDbSelectionSetPtr seen = KvDbSelectionSet::createObject(viewport->database());
      pickIn(*shown.view(), kvdbSpaceShownIn(viewport), seen);
      appendSeenThrough(viewports[i], seen, selected);
    }
  }

  static bool isPaper(const KvDbObjectId& space) { return space != space.database()->getModelSpaceId(); }

private:
  const KvDbVisualSelection* const m_pMethod;
  // Only a reference, so the Place must exist as long as the Picker.
  const Place& m_place;
  const KvUInt32 m_subentityMode;
  KvSelectionFiltering m_filtering;
};

// Model space gets a new viewport if the application has erased the only one.
KvDbObjectId viewportInUse(const KvDbObjectId& id) {
  KvDbDatabase* drawing = id.isErased() ? id.database() : nullptr;
  // Ids that are not erased, and viewports that do not belong to the table, such as those on a
  // layout, come back unchanged.
  if (!drawing || id->ownerId() != drawing->getViewportTableId()) return id;
  const KvDbViewportTablePtr tiles = drawing->getViewportTableId().safeOpenObject();
  // A viewport is made only if the table has no active one. Its id then takes the place of the
  // erased one.
  const bool isMissing = tiles->getActiveViewportId().isNull() && kvdbEnsureActiveViewport(drawing);
  return isMissing ? tiles->getActiveViewportId() : id;
}

} // namespace

KvDbSelectionSetPtr KvDbSelectionSet::select(const KvDbObjectId& viewportInView, int numPoints,
                                             const KvGePoint3d* points, Mode mode, KvUInt32 subentityMode,
                                             const KvRxObject* filter) {
  const KvDbObjectId viewportId = viewportInUse(viewportInView);
  const KvDbDatabasePtr kept(viewportId.database()); // entities of the application may release it
  const KvDbObjectPtr viewport = viewportId.safeOpenObject();
  KvDbDatabase* const database = viewport->database();
  KvGsView* view = KvDbDrawingWindows::linkedViewOf(viewport);
  // Declared out here because view may point into it until the end of the function.
  std::optional<KvMemoryGsView> inMemory;
  std::optional<KvBlockMeasuring> limit; // a window has drawn the blocks anyway, and the application can stop that
  // A modified viewport is not searched in the window's view but in a new one made from its
  // present state.
  if (!view || viewport->isModified()) {
    view = inMemory.emplace(database, viewport).view();
    limit.emplace(nullptr);
  }

  const Points picked(points, points + std::max(numPoints, 0));
  // Must come before graphicsModeOf, which reads both points of a box. For other modes too few
  // points are no error and give an empty set below.
  if (mode == KvDbVisualSelection::kBox && picked.size() != 2) throw KvError(eInvalidInput);
  const KvGsView::SelectionMode graphicsMode = graphicsModeOf(mode, picked, *view);
  const KvDbSelectionSetPtr selected = createObject(database);
  if (picked.size() < leastPointsFor(mode)) return selected;

  const Place place = placeOf(picked, graphicsMode, *view, database);
  const auto method =
      KvRxObjectImpl<KvDbVisualSelectionImpl, KvDbVisualSelection>::createObject(viewportId, picked, mode);
  Picker picker(method, place, subentityMode, filter, database);
  const KvDbObjectId space = kvdbSpaceShownIn(viewport);
  picker.pickIn(*view, space, selected);
  // Looks through the viewports only if the caller asks for it and the paper itself gave nothing.
  // The test for points protects middleOf, which needs at least one.
  if (subentityMode & kThroughViewports && selected->numEntities() == 0 && !picked.empty() && Picker::isPaper(space))
    picker.pickThroughViewports(*view, space, selected);
  return selected;
}
