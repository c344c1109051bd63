// The implementation of KvDbAbstractViewportData for viewports in layouts.
#include "Scales/DbAnnotationScaleImpl.h"
#include "DbBlockTableRecord.h"
#include "DbLayout.h"
#include "DbViewTable.h"
#include "DbViewportImpl.h"
#include "Views/ViewportData.h"

// An on/off property with two setters in the viewport class.
#define KV_VIEWPORT_SWITCH(getter, setter, switchOn, switchOff)                                                        \
  bool getter(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->getter(); }                            \
  void setter(KvRxObject* vp, bool on) const override { on ? change(vp)->switchOn() : change(vp)->switchOff(); }

// Serves both kinds of viewport, and showsPaper tells them apart. The overall viewport shows its
// own block and takes its plot settings from the layout; a floating one shows model space and
// carries its own.
class KvDbAbstractViewportDataForDbViewport
    : public KvWorkingViewDataOf<KvDbViewport, KvViewDataOf<KvDbViewport>, KvUpgraded<KvDbViewport>> {
  using Object = KvDbViewport;

  bool showsPaper(const KvRxObject* vp) const override { return KvDbViewportImpl::isOverallVport(kvdbAs<Object>(vp)); }
  KvStoredCamera storedCamera(const KvRxObject* vp) const override {
    return reading<KvDbViewportImpl>(kvdbAs<Object>(vp))->camera();
  }
  KvDbObjectId shownBlock(const KvRxObject* vp) const;
  void takeLayoutExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const;
  bool addFrames(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool isValid, const KvGeMatrix3d& toEye) const;

public:
  KV_DECLARE_MEMBERS(KvDbAbstractViewportDataForDbViewport);

  double fieldHeight(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->viewHeight(); }
  // The stored field has only a height; the width follows from the proportions on the paper. A
  // view height of 10 in a viewport of 200 by 100 gives 20. A height of practically zero gives 0
  // instead of a division by zero.
  double fieldWidth(const KvRxObject* vp) const override {
    const KvDbViewportPtr viewport = kvdbAs<Object>(vp);
    return std::abs(viewport->height()) <= 1e-10 ? 0 : viewport->viewHeight() * viewport->width() / viewport->height();
  }
  bool isPerspective(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->isPerspectiveOn(); }
  using KvDbAbstractViewportData::setView;
  void setView(KvRxObject* vp, const KvGePoint3d& middle, const KvGeVector3d& toEye, const KvGeVector3d& up,
               double width, double height, bool perspective, const KvGeVector2d& offset) const override;

  // In each line, the last two names are the viewport's methods for on and off. The second may
  // name an opposite state, as setSnapStandard does for isometric snap.
  KV_VIEWPORT_SWITCH(isFrontClipOn, setFrontClipOn, setFrontClipOn, setFrontClipOff)
  KV_VIEWPORT_SWITCH(isFrontClipAtEyeOn, setFrontClipAtEyeOn, setFrontClipAtEyeOn, setFrontClipAtEyeOff)
  KV_VIEWPORT_SWITCH(isBackClipOn, setBackClipOn, setBackClipOn, setBackClipOff)
  KV_VIEWPORT_SWITCH(isUcsFollowModeOn, setUcsFollowModeOn, setUcsFollowModeOn, setUcsFollowModeOff)
  KV_VIEWPORT_SWITCH(isUcsIconVisible, setUcsIconVisible, setUcsIconVisible, setUcsIconInvisible)
  KV_VIEWPORT_SWITCH(isUcsIconAtOrigin, setUcsIconAtOrigin, setUcsIconAtOrigin, setUcsIconAtCorner)
  KV_VIEWPORT_SWITCH(isSnapOn, setSnapOn, setSnapOn, setSnapOff)
  KV_VIEWPORT_SWITCH(isSnapIsometric, setSnapIsometric, setSnapIsometric, setSnapStandard)
  KV_VIEWPORT_SWITCH(isGridOn, setGridOn, setGridOn, setGridOff)
  KV_VIEW_PROPERTY_AS(KvGePoint2d, snapBase, setSnapBase, snapBasePoint, setSnapBasePoint)
  KV_VIEW_PROPERTY(KvGeVector2d, snapIncrement, setSnapIncrement)
  KV_VIEW_PROPERTY(KvUInt16, snapIsoPair, setSnapIsoPair)
  KV_VIEW_PROPERTY(KvGeVector2d, gridIncrement, setGridIncrement)

  void frozenLayers(const KvRxObject* vp, KvArray<KvDbStub*>& layers) const override {
    KvDbObjectIdArray ids;
    kvdbAs<Object>(vp)->getFrozenLayerList(ids);
    // The caller's array is replaced, not extended.
    layers.clear();
    for (const KvDbObjectId& id : ids) layers.append(id);
  }
  void setFrozenLayers(KvRxObject* vp, const KvArray<KvDbStub*>& layers) const override {
    KvDbObjectIdArray ids;
    for (KvDbStub* layer : layers) ids.append(layer);
    const KvUpgraded<Object> viewport(vp);
    // Thawing everything first makes the given list the complete set; otherwise layers frozen
    // earlier would stay frozen.
    viewport->thawAllLayersInViewport();
    viewport->freezeLayersInViewport(ids);
  }
  KvDbStub* annotationScale(const KvRxObject* vp) const override {
    // Accepts a null viewport, and gives a null id if there is no scale.
    const KvDbAnnotationScalePtr scale = vp ? kvdbAs<Object>(vp)->annotationScale() : nullptr;
    return scale.isNull() ? KvDbObjectId() : KvDbAnnotationScaleImpl::of(scale).scaleId();
  }

  bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const override {
    // Falls back to the extents of the layout if the shown block yields nothing. The result is
    // true even if that fallback leaves the extents unchanged.
    if (!kvdbViewExtents(*this, kvdbAs<Object>(vp), shownBlock(vp), extents)) takeLayoutExtents(vp, extents);
    return true;
  }
  // With extendOnly, the frames are added to the caller's block, in the caller's eye coordinates
  // if given, and the result tells whether that block is valid. Otherwise the extents are computed
  // afresh: contents first, then frames, and the layout only if both are empty.
  bool plotExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool extendOnly, bool isValid,
                   const KvGeMatrix3d* toEye) const override {
    if (extendOnly) return addFrames(vp, extents, isValid, toEye ? *toEye : worldToEye(vp));
    const bool showsAnything = kvdbViewExtents(*this, kvdbAs<Object>(vp), shownBlock(vp), extents);
    if (!addFrames(vp, extents, showsAnything, worldToEye(vp))) takeLayoutExtents(vp, extents);
    return true;
  }
  // Returns null for a viewport that is not in a block. For the overall viewport, the layout is
  // opened in the requested mode.
  KvRxObjectPtr plotDataObject(const KvRxObject* vp, bool forWrite) const override {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(kvdbAs<Object>(vp)->ownerId().openObject());
    if (block.isNull()) return nullptr;
    if (!showsPaper(vp)) return KvRxObjectPtr(vp);
    return KvRxObjectPtr(block->getLayoutId().safeOpenObject(forWrite ? KvDb::kForWrite : KvDb::kForRead).get());
  }
};
#undef KV_VIEWPORT_SWITCH

using DataOfViewport = KvDbAbstractViewportDataForDbViewport;
KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractViewportDataForDbViewport, KvDbAbstractViewportData);
KV_DEFINE_VIEW_EXTENSION(Viewport, KvDbViewport, KvDbAbstractViewportDataForDbViewport);

// A floating viewport keeps its size on the paper, and shows at least the given field. The overall viewport gets the
// size of the field.
void DataOfViewport::setView(KvRxObject* vp, const KvGePoint3d& middle, const KvGeVector3d& toEye,
                             const KvGeVector3d& up, double width, double height, bool perspective,
                             const KvGeVector2d& offset) const {
  const KvUpgraded<Object> viewport(vp);
  const bool isOverall = showsPaper(vp);
  // For a floating viewport, a field wider than its proportions raises the height. In a viewport
  // of 200 by 100, a field of 30 by 10 becomes 15 high, which shows exactly 30 across.
  KvGeVector2d field = kvdbCompleteField({width, height}, viewport->width(), viewport->height());
  if (!isOverall && viewport->width() > 1e-10 && field.x * viewport->height() > field.y * viewport->width())
    field.y = field.x * viewport->height() / viewport->width();
  // Checked before the first setter, so a rejected field leaves the view unchanged. The negated
  // comparison also catches NaN.
  if (!(field.y > 0) || !std::isfinite(field.y) || (isOverall && field.x == 0)) throw KvError(eInvalidInput);

  viewport->setViewDirection(toEye);
  viewport->setViewHeight(field.y);
  perspective ? viewport->setPerspectiveOn() : viewport->setPerspectiveOff();
  if (isOverall) {
    // With the target at the origin, the view center alone has to carry the position, so the
    // middle is projected on the eye axes. Seen from above with Y up, the middle (5, 3, 0) gives
    // the center (5, 3).
    const KvEyeAxes axes(toEye, up);
    viewport->setViewTarget(KvGePoint3d());
    viewport->setViewCenter({middle.asVector().dotProduct(axes.x), middle.asVector().dotProduct(axes.y)});
    viewport->setCenterPoint(KvGePoint3d());
    viewport->setWidth(field.x);
    viewport->setHeight(field.y);
    return;
  }
  // Here the size on the paper is left alone, and the up direction is stored as a twist angle.
  const KvStoredCamera camera = KvStoredCamera::of(middle, toEye, up, offset);
  viewport->setViewTarget(camera.target);
  viewport->setViewCenter(camera.center);
  viewport->setTwistAngle(camera.twist);
}

// --- what the viewport shows

KvDbObjectId DataOfViewport::shownBlock(const KvRxObject* vp) const {
  const KvDbViewportPtr viewport = kvdbAs<Object>(vp);
  // Needed for model space, but it applies to the overall viewport too: either kind throws without
  // a database.
  if (!viewport->database()) throw KvError(eNoDatabase);
  return showsPaper(vp) ? viewport->ownerId() : viewport->database()->getModelSpaceId();
}

// Leaves the extents as they are if the block has no layout or the layout has no valid box.
void DataOfViewport::takeLayoutExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const {
  const KvDbObjectPtr layout = KvDbBlockTableRecordPtr(shownBlock(vp).safeOpenObject())->getLayoutId().openObject();
  if (KvGeExtents3d box; !layout.isNull() && layout->getGeomExtents(box) == eOk && box.isValidExtents())
    extents = kvdbEyeBlock(box.minPoint(), box.maxPoint(), worldToEye(vp));
}

// A viewport whose border is invisible is still plotted if it is on. Returns whether `extents` is valid.
bool DataOfViewport::addFrames(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool isValid,
                               const KvGeMatrix3d& toEye) const {
  // Only paper has frames to add; for a floating viewport the caller's validity is passed back.
  if (!showsPaper(vp)) return isValid;
  const KvDbViewportPtr overall = kvdbAs<Object>(vp);
  const KvDbLayoutPtr layout = KvDbViewportImpl::getLayoutId(overall).safeOpenObject();
  for (const KvDbObjectId& id : layout->getViewportArray()) {
    const KvDbViewportPtr window = Object::cast(id.openObject());
    // The overall viewport is the sheet itself and has no frame on it. A window is left out only
    // if it is both invisible and off.
    if (window.isNull() || window == overall || (window->visibility() == KvDb::kInvisible && !window->isOn())) continue;
    for (const double x : {-0.5, 0.5})
      for (const double y : {-0.5, 0.5}) {
        // The corners lie half the size from the center: a window of 4 by 2 at (10, 5) spans 8 to
        // 12 and 4 to 6.
        const KvGePoint3d corner =
            toEye * (window->centerPoint() + KvGeVector3d(x * window->width(), y * window->height(), 0));
        // The first corner replaces a block that is not valid yet, so its old contents cannot
        // enlarge the result. Every later corner extends it.
        std::exchange(isValid, true) ? extents.extend(corner) : extents.set(corner, corner);
      }
  }
  if (isValid) kvdbBoxIfAxisAligned(extents);
  return isValid;
}

// --- functions of the viewport that use this interface

void KvDbViewport::zoomExtents() { KvAbstractViewPEPtr(this)->zoomExtents(this); }

// Applies the linked view to this viewport: the camera, then the UCS, then the other properties.
// Everything that can be wrong with the link is reported as a result code before the viewport is
// opened to changes.
KvResult KvDbViewport::syncModelView() {
  KvDbObjectId id;
  // Covers reading and resolving the link only. Errors thrown while the view is applied go on to
  // the caller.
  try {
    const KvDbXrefObjectId link = getModelView();
    if (link.isNull()) return eNoLinkedView;
    id = link.resolveObjectId();
  } catch (const KvError&) {
    return eLinkedViewUnresolved;
  }
  if (id.isErased()) return eLinkedViewUnresolved;
  const KvDbViewTableRecordPtr view = KvDbViewTableRecord::cast(id.openObject());
  if (view.isNull()) return eNotAView;
  assertWriteEnabled(false, false);
  const KvDbAbstractViewportDataPtr data(this);
  data->setView(this, view);
  data->setUcs(this, view.get());
  data->setProps(this, view);
  return eOk;
}
