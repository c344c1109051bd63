/*
 * Shows a layout as a stack of views: the paper at the bottom, the floating viewports above it
 * and, if needed, an overlay that draws the entities of the paper on top. followLayout() matches
 * the views with the viewports of the drawing. update() then places and filters them, prepares the
 * overlay and draws, in this order because the later steps read what the earlier ones have set.
 * m_views also keeps views that are currently taken out of the device; the overlay is not among
 * them and is tracked by m_pOverlay alone.
 */
#include "GsPaperLayoutHelperImpl.h"

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "Graphics/ClippingBoundaryBuilder.h"
#include "Graphics/GiFilteredContextForDbDatabase.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsViewImpl.h"
#include "KvFirstException.h"
#include "Layouts/DbLayoutImpl.h"
#include "Viewports/DbViewportImpl.h"
#include "WindowLineweights.h"
#include <algorithm>

using Window = KvGsPaperLayoutHelperImpl;

Window::~KvGsPaperLayoutHelperImpl() {
  // A destructor must not throw, so a failure to remove the overlay is caught and dropped.
  KvFirstException ignored;
  ignored.attempt([this] { removeOverlay(); });
}

void Window::letGoOfDevice() {
  m_pPaper.release();
  m_pOverlay.release();
  Base::letGoOfDevice();
}

// --- the views of the paper and of the viewports

void Window::addViews() { addPaper(KvDbLayoutPtr(m_layoutId.safeOpenObject())); }

void Window::addPaper(const KvDbLayout* layout) {
  const KvDbObjectPtr viewport = layout->overallVportId().safeOpenObject();
  KvGsClientViewInfo info;
  context()->fillGsClientViewInfo(viewport->objectId(), info);
  info.viewFlags |= KvGsClientViewInfo::kWholeLayout;
  const KvGsViewPtr view = createView(&info, false);
  insertView(0, view);
  m_pPaper = view;
  m_paperViewport = viewport->objectId();
  copyCamera(view, viewport);
  view->setSheetView(true);
  // The layout itself stays with this view. Only its block, added next, is moved between paper and
  // overlay by draw().
  view->add(layout, m_pModel);
  view->add(KvDbObjectPtr(layout->getBlockTableRecordId().safeOpenObject()), m_pModel);
}

// Not those without a size, which a user cannot see either.
KvDbObjectIdArray Window::viewportsToShow(const KvDbLayout* layout) const {
  const auto* selected = dynamic_cast<const KvGiFilteredContextForDbDatabase*>(context().get());
  const auto isLength = [](double length) { return std::abs(length) > 1e-10; };
  KvDbObjectIdArray shown;
  for (const KvDbObjectIteratorPtr it = kvdbNewViewportsActivityIterator(layout); !it->done(); it->step()) {
    const KvDbObjectId id = it->objectId();
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    // The overall viewport already has its view from addPaper(). A filtered context limits the
    // rest to the selected viewports.
    if (viewport.isNull() || id == m_paperViewport || (selected && !selected->filter().isMember(id))) continue;
    if (isLength(viewport->viewHeight()) && isLength(viewport->width()) && isLength(viewport->height()))
      shown.append(id);
  }
  return shown;
}

void Window::followLayout() {
  const KvDbLayoutPtr layout = KvDbLayout::cast(m_layoutId.openObject());
  if (layout.isNull() || m_pPaper.isNull()) return;
  // After the overall viewport has been undone, the next visit of the layout creates another one. Until then, the
  // layout may return a floating viewport in its place.
  const KvDbObjectId overall = layout->overallVportId();
  // viewOf() rejects such a floating viewport, which already has a view of its own and must not be
  // taken for the paper.
  if (m_paperViewport.isErased() && !overall.isErased() && !viewOf(overall)) {
    // addPaper() replaces m_pPaper, so the old view is held here. Erasing it afterwards does not
    // release the new one, since eraseView() compares the views.
    const KvGsViewPtr old = m_pPaper;
    addPaper(layout);
    eraseView(old);
  }
  // A change from before the window was opened may have been undone, and the paper size with it.
  if (overall == m_paperViewport && !overall.isErased()) KvDbLayoutImpl::prepareForWindow(layout);
  const KvDbObjectIdArray viewports = viewportsToShow(layout);
  takeOutOrBringBack({viewports.begin(), viewports.end()});
  addMissingViews(viewports);
  followActiveViewport(layout->activeViewportId());
}

// The view of an erased viewport is kept, so that undo brings it back.
void Window::takeOutOrBringBack(const std::set<KvDbObjectId>& viewports) {
  // From the back, so that the views above this one are settled before deviceIndexFor() looks for
  // a neighbour among them.
  for (size_t i = m_views.size(); i-- > 0;) {
    KvGsLinkedView& linked = m_views[i];
    const bool isShown = viewports.contains(linked.viewport);
    if (linked.view == m_pPaper || isShown == linked.isInDevice) continue;
    if (isShown) {
      device()->insertView(deviceIndexFor(i), linked.view);
    } else {
      device()->eraseView(linked.view);
      if (m_pActiveView == linked.view) m_pActiveView = m_pPaper;
    }
    linked.isInDevice = isShown;
  }
}

// The index in the device for the view at this place in m_views.
int Window::deviceIndexFor(size_t place) const {
  // The next later view that is in the device marks the place: with A, B and C in m_views and just
  // A and C in the device, B gets the index of C and ends up between them. Without such a view it
  // goes last, but still under the overlay.
  for (size_t next = place + 1; next < m_views.size(); ++next)
    if (m_views[next].isInDevice) return indexOf(m_views[next].view);
  return m_pOverlay.isNull() ? device()->numViews() : indexOf(m_pOverlay);
}

void Window::addMissingViews(const KvDbObjectIdArray& viewports) {
  // Ids stay in m_known after their view is gone, so a view that the application has erased is not
  // created again. Erased viewports keep their entry in m_views and come back through
  // takeOutOrBringBack().
  for (const KvGsLinkedView& linked : m_views) m_known.insert(linked.viewport);
  for (const KvDbObjectId& id : viewports) {
    if (m_known.contains(id)) continue;
    const KvDbViewportPtr viewport = id.safeOpenObject();
    const KvGsViewPtr active = m_pActiveView;
    const KvGsViewPtr view = insertViewport(deviceIndexFor(m_views.size()), viewport);
    m_pActiveView = active;
    if (!viewport->isOn()) view->hide();
  }
}

bool Window::eraseView(KvGsView* view) {
  // Keeps the view alive for the comparisons below, as the base may drop the last other reference.
  const KvGsViewPtr kept(view);
  if (!Base::eraseView(view)) return false;
  if (m_pPaper == kept) m_pPaper.release();
  if (m_pOverlay == kept) m_pOverlay.release();
  return true;
}

void Window::eraseAllViews() {
  Base::eraseAllViews();
  m_pPaper.release();
  m_pOverlay.release();
}

void Window::setOverallView(KvGsView* view) {
  indexOf(view); // throws
  KvGsClientViewInfo info;
  view->clientViewInfo(info);
  m_pPaper = view;
  m_paperViewport = info.viewportObjectId;
}

bool Window::setActiveViewport(const KvGePoint2d& point) {
  // If the base finds no viewport for the point, the paper becomes active. The result is false
  // only if there is no paper view either.
  if (Base::setActiveViewport(point)) return true;
  m_pActiveView = m_pPaper;
  return !m_pPaper.isNull();
}

// --- cameras

void Window::copyCamera(KvGsView* view, const KvDbObject* viewport) const {
  KvAbstractViewPEPtr(view)->setView(view, viewport);
  KvDbViewportImpl::correctOverallGsView(view, KvDbViewportPtr(viewport));
}

void Window::syncViewportView(KvGsView* view, const KvDbViewport* viewport) {
  indexOf(view); // throws
  if (viewport) copyCamera(view, viewport);
}

// --- drawing

// Without its layout or its overall viewport, a window draws nothing until undo brings them back.
KvDbLayoutPtr Window::openLayout() const {
  const KvDbLayoutPtr layout = KvDbLayout::cast(m_layoutId.openObject());
  return m_pPaper.isNull() || m_paperViewport.isErased() ? KvDbLayoutPtr() : layout;
}

void Window::update(const KvGsDCRect* part) {
  const KvDbDatabasePtr kept(drawing()); // entities of the application may release it
  if (kept.isNull()) return;
  follow();
  const KvDbLayoutPtr layout = openLayout();
  // Must come before prepareOverlay(), which copies the lineweight and linetype scales that are
  // set on the paper view here.
  placeViews(layout);
  prepareOverlay(layout);
  prepareUpdate();
  draw(layout, part);
}

void Window::onSize(const KvGsDCRectDouble& size) {
  Base::onSize(size);
  // The places of the viewports are computed from the paper view's matrix to the device, so a new
  // size makes them stale.
  if (drawing()) placeViews(openLayout());
}

static void show(KvGsLinkedView& linked, bool on) {
  if (on == linked.isShown) return;
  on ? linked.view->show() : linked.view->hide();
  linked.isShown = on;
}

void Window::placeViews(const KvDbLayout* layout) {
  const bool isPlot = context()->isPlotGeneration();
  // One scale, taken from the paper view, serves the viewports too, so that their lines are as
  // wide as those on the paper, whatever their zoom. A plot ignores LWDISPLAY.
  const double lineweights = layout && (isPlot || drawing()->getLWDISPLAY())
                                 ? kvdbLineweightScale(m_pPaper, drawing(), layout, isPlot, isPlot ? m_plotScale : 0)
                                 : 0;
  std::vector<KvViewportFilter::Candidate> viewports;
  for (KvGsLinkedView& linked : m_views) {
    const KvDbViewportPtr viewport = layout ? KvDbViewport::cast(linked.viewport.openObject()) : KvDbViewportPtr();
    if (!viewport.isNull()) {
      KvArray<KvDbStub*> frozen; // erased layers may have come back
      KvAbstractViewPEPtr(viewport)->frozenLayers(viewport, frozen);
      linked.view->setFrozenLayers(frozen);
      linked.view->setLineweightToDcScale(lineweights);
    }
    if (linked.view == m_pPaper) {
      linked.view->setLinetypeScaleMultiplier(linetypeCorrection(false));
      show(linked, !viewport.isNull());
    } else if (linked.isInDevice) {
      if (!viewport.isNull()) placeViewport(linked, viewport, layout->getPSLTSCALE());
      viewports.push_back({&linked, !viewport.isNull() && viewport->isOn()});
    }
  }
  // Needs the new place of each view, so it runs after the loop. The candidates point into
  // m_views, which must not grow or shrink in between.
  m_filter.choose(viewports, device(), drawing()->getMAXACTVP(), isPlot);
  for (const KvViewportFilter::Candidate& it : viewports) show(*it.linked, it.isDrawn);
}

void Window::placeViewport(KvGsLinkedView& linked, const KvDbViewport* viewport, bool scalesLinetypes) {
  linked.view->setViewport(KvDbViewportImpl::placeOnDevice(viewport, m_pPaper->worldToDeviceMatrix()));
  const bool isScaled = scalesLinetypes && viewport->width() > 0;
  // A viewport 100 wide on paper that shows 5000 drawing units gets the factor 50: a dash of 1
  // becomes 50 in the model and is again 1 on paper. A width of 0 would be a division by zero, so
  // the factor is then 1.
  linked.view->setLinetypeScaleMultiplier(linetypeCorrection(false) *
                                          (isScaled ? linked.view->fieldWidth() / viewport->width() : 1));
  clip(linked, viewport);
}

void Window::clip(KvGsLinkedView& linked, const KvDbViewport* viewport) {
  // The old region goes first, so that a viewport without a clip entity, or with one that yields
  // no outline, is not left with a stale one.
  if (linked.isClipped) linked.view->removeViewportClipRegion();
  linked.isClipped = false;
  const KvDbObjectId clipEntity = KvDbViewportImpl::activeClipEntity(viewport);
  if (clipEntity.isNull()) return;
  KvClippingBoundaryBuilder outline;
  outline.setContext(context());
  outline.setView(m_pPaper);
  if (!outline.build(clipEntity)) return;
  const KvGeMatrix3d toDevice = m_pPaper->worldToDeviceMatrix();
  KvArray<KvGePoint2d> points;
  for (const KvGePoint3d& point : outline.points()) points.append((toDevice * point).convert2d());
  linked.view->setViewportClipRegion(outline.loopCount(), outline.counts().getPtr(), points.getPtr());
  linked.isClipped = true;
}

// --- the entities of the paper. They are drawn under the viewports by the view of the paper, or on top by the overlay.

void Window::prepareOverlay(const KvDbLayout* layout) {
  // The paper is one of the views counted, so more than 1 means at least one viewport.
  const bool hasViewports =
      std::ranges::count_if(m_views, [](const KvGsLinkedView& linked) { return linked.isInDevice; }) > 1;
  if (!layout || !hasViewports || !(layout->drawViewportsFirst() || context()->isKeepPSLayoutHelperViewEnabled()))
    return removeOverlay();
  if (m_pOverlay.isNull()) {
    KvGsClientViewInfo info, ofPaper;
    m_pPaper->clientViewInfo(ofPaper);
    context()->fillGsClientViewInfo(m_paperViewport, info);
    info.viewportNumber = ofPaper.viewportNumber;
    // takeState() recognises a loaded overlay by kLayoutOverlay.
    info.viewFlags |= KvGsClientViewInfo::kWholeLayout | KvGsClientViewInfo::kLayoutOverlay;
    const KvGsViewPtr view = createView(&info, true);
    view->setSheetView(false);
    // Added to the device directly to stay out of m_views, whose entries stand for viewports.
    device()->addView(view);
    m_pOverlay = view;
  }
  // Repeated on each update, since the camera, layers or modes of the paper view may have changed.
  m_pPaper->viewParameters(m_pOverlay);
  KvArray<KvDbStub*> frozen;
  m_pPaper->frozenLayers(frozen);
  m_pOverlay->setFrozenLayers(frozen);
  m_pOverlay->setLineweightToDcScale(m_pPaper->lineweightToDcScale());
  m_pOverlay->setLinetypeScaleMultiplier(m_pPaper->linetypeScaleMultiplier());
  m_pOverlay->setMode(m_pPaper->mode());
  m_pOverlay->setVisualStyle(m_pPaper->visualStyle());
  const KvGsViewImplPtr paper = KvGsViewImpl::cast(m_pPaper), overlay = KvGsViewImpl::cast(m_pOverlay);
  if (!paper.isNull() && !overlay.isNull()) overlay->setPlotTransparency(paper->plotTransparency());
}

void Window::removeOverlay() {
  if (m_pOverlay.isNull()) return;
  device()->eraseView(m_pOverlay);
  if (m_pActiveView == m_pOverlay) m_pActiveView = m_pPaper;
  m_pOverlay.release();
}

// Between updates, both views have the entities, so that they can be selected in either.
void Window::draw(const KvDbLayout* layout, const KvGsDCRect* part) {
  // Without a layout, placeViews() has hidden the views and the overlay is gone, so nothing of the
  // drawing appears.
  if (!layout) return Base::update(part);
  const KvDbObjectPtr paper = layout->getBlockTableRecordId().safeOpenObject();
  const bool isOnTop = !m_pOverlay.isNull() && layout->drawViewportsFirst();
  const KvGsViewPtr drawing = isOnTop ? m_pOverlay : m_pPaper, other = isOnTop ? m_pPaper : m_pOverlay;
  drawing->add(paper, m_pModel); // has no effect, unless adding it has failed before
  if (other.isNull()) return Base::update(part);
  // During the update just one of the two views may have the entities, or they would be drawn both
  // under and over the viewports. The block is added back even if the update throws, and the first
  // exception is passed on at the end.
  other->erase(paper);
  KvFirstException thrown;
  thrown.attempt([&] { Base::update(part); });
  thrown.attempt([&] { other->add(paper, m_pModel); });
  if (isOnTop && context()->erasePSLayoutHelperView()) thrown.attempt([this] { removeOverlay(); });
  thrown.rethrow();
}

// --- saved states

KvLayoutHelperState Window::state() const {
  KvLayoutHelperState state = Base::state();
  state.isPaper = true;
  state.maxActiveViewports = drawing()->getMAXACTVP();
  state.overallView = m_pPaper.isNull() ? 0 : indexOf(m_pPaper);
  return state;
}

void Window::takeState(const KvLayoutHelperState& state) {
  m_pOverlay.release();
  for (const KvGsLinkedView& linked : m_views) {
    KvGsClientViewInfo info;
    linked.view->clientViewInfo(info);
    if (info.viewFlags & KvGsClientViewInfo::kLayoutOverlay) m_pOverlay = linked.view;
  }
  // After the loop, because it takes an entry out of m_views.
  if (!m_pOverlay.isNull()) unlink(m_pOverlay); // it belongs to no viewport
  // Viewports without a view in the loaded state may then get one at the next followLayout().
  m_known.clear();
  if (const KvGsViewPtr paper = viewAtOrNull(state.overallView); !paper.isNull()) setOverallView(paper);
}
