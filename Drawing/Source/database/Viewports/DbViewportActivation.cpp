// What the drawing changes when a viewport becomes active.
#include "DbDatabase.h"
#include "Layouts/DbLayoutImpl.h"
#include "DbViewportImpl.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsView.h"
#include "Views/SceneClasses.h"

namespace {

// True only for a view along +Z with a twist within 1e-10 of zero. A view from below fails,
// because the direction must be codirectional and not just parallel.
bool looksAtPaper(const KvDbViewport* viewport) {
  return viewport->viewDirection().isCodirectionalTo(KvGeVector3d::kZAxis) &&
         std::fabs(viewport->twistAngle()) <= 1e-10;
}

// Paper is seen from above, as 2D wireframe without perspective.
void correctOverallView(KvDbViewport* overall) {
  // Returning here, before the viewport is opened for writing, leaves an overall viewport that is
  // already correct unmodified.
  if (looksAtPaper(overall) && overall->renderMode() == KvDb::k2DOptimized && !overall->isPerspectiveOn()) return;
  KvDbEntityImpl::openDespiteLock(overall->objectId());
  if (!looksAtPaper(overall)) {
    overall->setViewDirection(KvGeVector3d::kZAxis);
    overall->setTwistAngle(0);
  }
  overall->setRenderMode(KvDb::k2DOptimized);
  overall->setPerspectiveOff();
}

// The active viewport is not excluded: if it follows the UCS and is not locked, it turns to the
// plan as well. The overall viewport is skipped.
void showPlanInFollowingViewports(const KvDbObjectId& layoutId, const KvUCSInfo& ucs) {
  const KvDbLayoutPtr layout = layoutId.safeOpenObject();
  for (const KvDbObjectId& id : layout->getViewportArray()) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    if (viewport.isNull() || id == layout->overallVportId() || !viewport->isUcsFollowModeOn() || viewport->isLocked())
      continue;
    const KvDbViewportPtr follower = KvDbEntityImpl::openDespiteLock(id);
    // The direction has to change before the zoom, since the extents are fitted in the eye
    // coordinates of the current view.
    writing<KvDbViewportImpl>(follower)->lookAtPlanOf(ucs);
    follower->zoomExtents();
  }
}

} // namespace

// Corrects only the graphics view and leaves the database viewport as it is, which is why that can
// be const.
void KvDbViewportImpl::correctOverallGsView(KvGsView* view, const KvDbViewport* viewport) {
  if (!view || !viewport || !isOverallVport(viewport)) return;
  if (!looksAtPaper(viewport) || viewport->isPerspectiveOn()) {
    // Seen along Z without twist, the eye axes are the world X and Y axes, so the view center can
    // be added to the target directly. Target (10, 5, 0) and center (2, 3) give (12, 8, 0).
    const KvGePoint3d target =
        viewport->viewTarget() + KvGeVector3d(viewport->viewCenter().x, viewport->viewCenter().y, 0);
    const KvAbstractViewPEPtr camera(viewport);
    view->setView(target + KvGeVector3d::kZAxis, target, KvGeVector3d::kYAxis, camera->fieldWidth(viewport),
                  camera->fieldHeight(viewport), KvGsView::kParallel);
  }
  if (viewport->renderMode() != KvDb::k2DOptimized) view->setMode(KvDb::k2DOptimized);
}

void KvDbViewportImpl::ensureSun(KvDbViewport* viewport) {
  if (viewport->sunId().isNull() && kvdbHasSceneClass(kSunClassName)) kvdbSetupDefaultSun(viewport);
}

KvUcsParts KvDbViewportImpl::ownUcsParts(const KvDbViewport* viewport) {
  const bool hasOwn = viewport->isUcsSavedWithViewport();
  return {hasOwn, hasOwn};
}

void KvDbViewportImpl::updateFromViewport(KvDbViewport* active, KvUcsParts parts) {
  isOverallVport(active) ? updatePaperSpaceFromViewport(active, parts)
                         : updateModelSpaceFromViewport(active, parts, false);
}

void KvDbViewportImpl::updatePaperSpaceFromViewport(KvDbViewport* overall, KvUcsParts parts) {
  // The check keeps a viewport that is not the overall one from being forced into the plan view.
  if (isOverallVport(overall)) correctOverallView(overall);
  const KvUCSInfo ucs = reading<KvDbViewportImpl>(overall)->ucs();
  if (ucs.makeCurrent(overall->database(), KvUcsSpace::kPaper, parts))
    writing<KvDbLayoutImpl>(KvDbLayoutPtr(getLayoutId(overall).safeOpenObject(KvDb::kForWrite)))->ucs() = ucs;
  ensureSun(overall);
}

void KvDbViewportImpl::updateModelSpaceFromViewport(KvDbViewport* floating, KvUcsParts parts, bool onLayoutActivation) {
  const KvUCSInfo ucs = reading<KvDbViewportImpl>(floating)->ucs();
  // When a layout is being activated, the other viewports keep their views. A change that comes
  // through updateFromViewport passes false and so reaches them.
  if (ucs.makeCurrent(floating->database(), KvUcsSpace::kModel, parts) && !onLayoutActivation)
    showPlanInFollowingViewports(getLayoutId(floating), ucs);
  ensureSun(floating);
}
