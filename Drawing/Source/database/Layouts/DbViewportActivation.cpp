// The drawing follows the viewport that becomes active.
#include "DbDatabase.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbViewportImpl.h"
#include "Views/SceneClasses.h"

namespace {

// Only the direction counts, not the length of the vector: (0, 0, 5) passes as well as (0, 0, 1).
bool looksAtPaper(const KvDbViewport* viewport) {
  return viewport->viewDirection().isCodirectionalTo(KvGeVector3d::kZAxis) &&
         std::fabs(viewport->twistAngle()) <= 1e-10;
}

// The paper is seen from above, plainly.
void correctOverallView(KvDbViewport* overall) {
  // Leaves before the viewport is opened for writing, so a view that is already right is not
  // changed.
  if (looksAtPaper(overall) && overall->renderMode() == KvDb::k2DOptimized && !overall->isPerspectiveOn()) return;
  if (const KvResult refused = overall->upgradeOpen(); refused != eOk)
    throw KvError_WithId(refused, overall->objectId());
  if (!looksAtPaper(overall)) {
    overall->setViewDirection(KvGeVector3d::kZAxis);
    overall->setTwistAngle(0);
  }
  overall->setRenderMode(KvDb::k2DOptimized);
  overall->setPerspectiveOff();
}

} // namespace

void KvDbViewportImpl::updatePaperSpaceFromViewport(KvDbViewport* overall) {
  if (!overall) return;
  if (isOverallVport(overall)) correctOverallView(overall);
  const KvUCSInfo ucs = reading<KvDbViewportImpl>(overall)->ucs();
  // A viewport that does not keep a coordinate system of its own leaves the one of paper space as
  // it is.
  if (overall->isUcsSavedWithViewport()) ucs.makeCurrent(overall->database(), KvUcsSpace::kPaper);
}

// Unlike the paper-space counterpart, this applies the coordinate system without asking whether it
// is saved with the viewport, and it needs a viewport that is not null.
void KvDbViewportImpl::updateModelSpaceFromViewport(KvDbViewport* floating, bool) {
  const KvUCSInfo ucs = reading<KvDbViewportImpl>(floating)->ucs();
  ucs.makeCurrent(floating->database(), KvUcsSpace::kModel);
}
