/*
 * Creates one view of model space for each viewport with the active name, or in a plot just for
 * the active viewport. Each update() brings lineweights and linetype scales up to date before the
 * base draws. m_lineweights holds what the views were last given, so that unchanged settings need
 * not be set again. The linetype scale of a view is the application's own value times a correction
 * for this window, which is taken out before a state is saved or loaded.
 */
#include "GsModelLayoutHelperImpl.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLayout.h"
#include "DbSymUtl.h"
#include "DbViewportTable.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsClientViewInfo.h"
#include "OptionalModules.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "WindowLineweights.h"

void KvGsModelLayoutHelperImpl::addViews() {
  const KvGiContextForDbDatabasePtr used = context();
  (void)kvdbEnsureActiveViewport(drawing());
  const KvDbObjectPtr model = drawing()->getModelSpaceId().safeOpenObject();
  const KvSmartPtr<KvRxIterator> extraObjects = kvdbLoadAveObjects(drawing());
  const KvDbViewportTablePtr table = drawing()->getViewportTableId().safeOpenObject();
  if (!used->isPlotGeneration()) m_lineweights = currentLineweights();
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbViewportTableRecordPtr viewport = KvDbViewportTableRecord::cast(id.openObject());
    if (viewport.isNull() || !KvDbSymUtil::isViewportActiveName(viewport->getName())) continue;
    if (used->isPlotGeneration() && id != table->getActiveViewportId()) continue; // each would fill the whole plot
    KvGsClientViewInfo info;
    used->fillGsClientViewInfo(id, info);
    const KvGsViewPtr view = createView(&info, false);
    addView(view);
    copyCamera(view, viewport);
    view->add(model, m_pModel);
    // Needs the camera: a constant lineweight is computed from the view's matrix to the device,
    // which copyCamera() has just set.
    setLineweights(view, m_lineweights);
    view->setSheetView(false);
    if (!extraObjects.isNull()) view->setExtraObjects(extraObjects);
  }
}

void KvGsModelLayoutHelperImpl::copyCamera(KvGsView* view, const KvDbObject* viewport) const {
  KvAbstractViewPEPtr(view)->setView(view, viewport);
  // The unit square is the whole device, whatever tile the viewport has on the screen.
  if (context()->isPlotGeneration()) view->setViewport(KvGePoint2d(0, 0), KvGePoint2d(1, 1));
}

void KvGsModelLayoutHelperImpl::followLayout() {
  followActiveViewport(KvDbViewportTablePtr(drawing()->getViewportTableId().safeOpenObject())->getActiveViewportId());
}

void KvGsModelLayoutHelperImpl::update(const KvGsDCRect* part) {
  const KvDbDatabasePtr kept(drawing()); // entities of the application may release it
  if (kept.isNull()) return;
  follow();
  // Constant lineweights depend on the zoom as well as on the settings, so they are set again on
  // each update even if nothing in `now` has changed.
  if (const Lineweights now = currentLineweights();
      !context()->isPlotGeneration() && (now != m_lineweights || (now.isShown && now.isConstant))) {
    for (const KvGsLinkedView& linked : m_views) setLineweights(linked.view, now);
    m_lineweights = now;
  }
  correctLinetypes();
  prepareUpdate();
  Base::update(part);
}

// On top of what the application has set.
void KvGsModelLayoutHelperImpl::correctLinetypes() {
  const double correction = linetypeCorrection(true);
  for (KvGsLinkedView& linked : m_views) {
    KvGsLinkedView::LinetypeScale& scale = linked.linetypeScale;
    // With an own value of 1 and a correction of 2, the view gets 2. If the application then sets
    // 3, that differs from `corrected`, becomes the new own value and gives 6. If only the
    // correction changes, to 4, the own value of 1 stays and gives 4.
    const double now = linked.view->linetypeScaleMultiplier();
    if (now == scale.corrected && correction == scale.correction) continue;
    if (now != scale.corrected) scale.own = now;
    scale.correction = correction;
    linked.view->setLinetypeScaleMultiplier(scale.own * correction);
    // Read back, so that the exact comparison above holds even if the view rounds the product.
    scale.corrected = linked.view->linetypeScaleMultiplier();
  }
}

// `corrected` stays as it is, so the next correctLinetypes() finds a different value in the view,
// takes it as the application's own and multiplies it again. A view whose scale the application
// has changed since is left alone.
void KvGsModelLayoutHelperImpl::withdrawLinetypeCorrection() const {
  for (const KvGsLinkedView& linked : m_views)
    if (const KvGsLinkedView::LinetypeScale& scale = linked.linetypeScale;
        scale.correction != 1 && linked.view->linetypeScaleMultiplier() == scale.corrected)
      linked.view->setLinetypeScaleMultiplier(scale.own);
}

// --- lineweights

KvGsModelLayoutHelperImpl::Lineweights KvGsModelLayoutHelperImpl::currentLineweights() const {
  const KvDbHostAppServices* application = drawing()->appServices();
  return {drawing()->getLWDISPLAY(), context()->isConstantModelSpaceLineweightsEnabled(),
          application ? application->getLWDISPSCALE() : Lineweights().scale};
}

void KvGsModelLayoutHelperImpl::setLineweights(KvGsView* view, const Lineweights& lineweights) const {
  if (!lineweights.isShown) return view->setLineweightToDcScale(0);
  if (lineweights.isConstant) {
    const KvDbLayoutPtr layout = m_layoutId.openObject();
    return view->setLineweightToDcScale(lineweights.scale * kvdbLineweightScale(view, drawing(), layout, false));
  }
  const auto pixels = kvdbLineweightPixels(lineweights.scale);
  view->setLineweightEnum(static_cast<KvInt32>(pixels.size()), pixels.data());
}

// --- saved states. They contain the linetype scales of the application, which each window corrects for itself.

bool KvGsModelLayoutHelperImpl::saveDeviceState(KvGsFilerGSS* filer) const {
  withdrawLinetypeCorrection();
  const bool isSaved = Base::saveDeviceState(filer);
  if (drawing()) const_cast<KvGsModelLayoutHelperImpl*>(this)->correctLinetypes();
  return isSaved;
}

bool KvGsModelLayoutHelperImpl::loadDeviceState(KvGsFilerGSS* filer) {
  withdrawLinetypeCorrection(); // the device may keep its views as they are
  return Base::loadDeviceState(filer);
}

KvLayoutHelperState KvGsModelLayoutHelperImpl::state() const {
  KvLayoutHelperState state = Base::state();
  state.showsLineweights = m_lineweights.isShown;
  state.lineweightScale = m_lineweights.scale;
  state.viewportTable = drawing()->getViewportTableId();
  return state;
}

void KvGsModelLayoutHelperImpl::takeState(const KvLayoutHelperState& state) {
  // The state has no isConstant. The next update() outside a plot compares all three values with
  // the current ones and sets the views if they differ.
  m_lineweights.isShown = state.showsLineweights;
  m_lineweights.scale = state.lineweightScale;
}
