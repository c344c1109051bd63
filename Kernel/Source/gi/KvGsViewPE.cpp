/*
 * Lets code that knows only the general interface for viewports work with graphics views. One
 * object without state serves all views: each call receives the view as its first argument,
 * converts it with viewOf and passes the request on. Most values go straight through, while
 * direction, twist and proportions are computed from what the view returns.
 */
#include "KvGsViewPE.h"

#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsViewImpl.h"
#include <cmath>

namespace {

KvSmartPtr<KvGsView> viewOf(const KvRxObject* vp) { return KvSmartPtr<KvGsView>(vp); } // throws for other objects

class GsViewPE : public KvStaticRxObject<KvAbstractViewPE> {
public:
  // --- position on the device
  bool hasViewport(const KvRxObject*) const override { return true; }
  KvGePoint2d lowerLeftCorner(const KvRxObject* vp) const override { return corners(vp).first; }
  KvGePoint2d upperRightCorner(const KvRxObject* vp) const override { return corners(vp).second; }
  void setViewport(KvRxObject* vp, const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) const override {
    viewOf(vp)->setViewport(lowerLeft, upperRight);
  }

  // --- camera
  using KvAbstractViewPE::setView;
  // Points from the target to the eye and is not normalized: its length is the distance that
  // setView needs to restore the position.
  KvGeVector3d direction(const KvRxObject* vp) const override {
    const KvSmartPtr<KvGsView> view = viewOf(vp);
    return view->position() - view->target();
  }
  double viewTwist(const KvRxObject* vp) const override {
    // The twist is the angle, about the viewing direction, from the actual x axis to the one that
    // perpVector gives for that direction. It is 0 if they coincide.
    const KvEyeAxes axes(direction(vp), upVector(vp));
    return axes.x.angleTo(axes.z.perpVector(), axes.z);
  }
  void setView(KvRxObject* vp, const KvGePoint3d& target, const KvGeVector3d& direction, const KvGeVector3d& upVector,
               double fieldWidth, double fieldHeight, bool isPerspective, const KvGeVector2d&) const override {
    // The reverse of direction(): the eye is the target plus the direction.
    viewOf(vp)->setView(target + direction, target, upVector, fieldWidth, fieldHeight,
                        isPerspective ? KvGsView::kPerspective : KvGsView::kParallel);
  }

#define KV_READ(T, name)                                                                                               \
  T name(const KvRxObject* vp) const override { return viewOf(vp)->name(); }
// The view must have a getter and a setter with the same names as the interface. Because of
// `override`, a name that the interface lacks does not compile.
#define KV_READ_AND_WRITE(T, name, setter)                                                                             \
  KV_READ(T, name)                                                                                                     \
  void setter(KvRxObject* vp, T value) const override { viewOf(vp)->setter(value); }
  KV_READ(KvGePoint3d, target)
  KV_READ(KvGeVector3d, upVector)
  KV_READ(double, fieldWidth)
  KV_READ(double, fieldHeight)
  KV_READ(bool, isPerspective)
  KV_READ_AND_WRITE(double, lensLength, setLensLength)
  KV_READ_AND_WRITE(bool, isFrontClipOn, setFrontClipOn)
  KV_READ_AND_WRITE(bool, isFrontClipAtEyeOn, setFrontClipAtEyeOn)
  KV_READ_AND_WRITE(double, frontClipDistance, setFrontClipDistance)
  KV_READ_AND_WRITE(bool, isBackClipOn, setBackClipOn)
  KV_READ_AND_WRITE(double, backClipDistance, setBackClipDistance)
  KV_READ_AND_WRITE(KvDbStub*, visualStyle, setVisualStyle)
  KV_READ_AND_WRITE(KvDbStub*, background, setBackground)
  KV_READ_AND_WRITE(bool, isDefaultLightingOn, setDefaultLightingOn)
  KV_READ_AND_WRITE(LightingType, defaultLightingType, setDefaultLightingType)
#undef KV_READ_AND_WRITE
#undef KV_READ
  KvDb::RenderMode renderMode(const KvRxObject* vp) const override { return viewOf(vp)->mode(); }
  // Written out, because the view calls this mode() and setMode(), which the macros cannot
  // express.
  void setRenderMode(KvRxObject* vp, KvDb::RenderMode mode) const override { viewOf(vp)->setMode(mode); }
  void frozenLayers(const KvRxObject* vp, KvArray<KvDbStub*>& layers) const override {
    viewOf(vp)->frozenLayers(layers);
  }
  void setFrozenLayers(KvRxObject* vp, const KvArray<KvDbStub*>& layers) const override {
    viewOf(vp)->setFrozenLayers(layers);
  }

  // --- what it shows
  bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const override {
    // Only KvGsViewImpl is asked for extents. Any other object gives false here, where viewOf
    // might throw.
    const KvGsViewImplPtr view = KvGsViewImpl::cast(vp);
    return !view.isNull() && view->viewExtents(extents);
  }
  double proportions(const KvRxObject* vp) const override {
    KvGsDCRectDouble area;
    viewOf(vp)->getViewport(area);
    const KvGeVector2d size = area.max - area.min;
    // The sides may be negative if the rectangle is mirrored: 800 by -600 gives 1.33. If one of
    // them is 0, the general implementation answers.
    return size.x != 0 && size.y != 0 ? std::abs(size.x / size.y) : KvAbstractViewPE::proportions(vp);
  }
  bool isPlotting(const KvRxObject* vp) const override {
    const KvGiContext* context = viewOf(vp)->userGiContext();
    // A view without a context is not plotting.
    return context && context->isPlotGeneration();
  }

private:
  // The view returns both corners at once, so each of the two public methods takes its half from
  // here.
  static std::pair<KvGePoint2d, KvGePoint2d> corners(const KvRxObject* vp) {
    std::pair<KvGePoint2d, KvGePoint2d> corners;
    viewOf(vp)->getViewport(corners.first, corners.second);
    return corners;
  }
};

} // namespace

KvRxObject* kvgsViewPE() {
  // Created at the first call and shared by all callers, who do not own it.
  static GsViewPE extension;
  return &extension;
}
