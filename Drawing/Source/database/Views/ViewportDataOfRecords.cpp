// The implementations of KvDbAbstractViewportData for named views and model-space viewports.
#include "Module/ClassTable.h"
#include "DbBlockTableRecord.h"
#include "DbViewTable.h"
#include "DbViewportTableRecordImpl.h"
#include "ViewportData.h"

// Common part of the two classes below: the view that the record stores, and the setters that
// change it. A setter made by a property macro needs `Object` and `change(vp)` in the class where
// the macro stands, so both are declared here again.
class KvDbAbstractViewportDataForAbstractViewTabRec : public KvViewDataOf<KvDbAbstractViewTableRecord> {
  using Object = KvDbAbstractViewTableRecord;
  // The function of the same name in KvViewDataOf is private to it. The returned temporary lives
  // until the end of the full expression, so in `change(vp)->setX(value)` the record stays open
  // for write while the setter runs.
  static KvUpgraded<Object> change(KvRxObject* vp) { return KvUpgraded<Object>(vp); }

  KvStoredCamera storedCamera(const KvRxObject* vp) const override {
    // The camera is built anew from the record at each call, so target(), direction() and the
    // other getters of the base never show an old state.
    const KvSmartPtr<Object> record = kvdbAs<Object>(vp);
    const KvGeVector3d stored = record->viewDirection();
    // The base forbids a zero direction, so a record with direction (0, 0, 0) is shown as if it
    // had (0, 0, 1). The record itself is not changed.
    return {record->target(), record->centerPoint(),
            stored.isZeroLength(KvGeContext::gZeroTol) ? KvGeVector3d::kZAxis : stored, record->viewTwist()};
  }

public:
  KV_DECLARE_MEMBERS(KvDbAbstractViewportDataForAbstractViewTabRec);

  double fieldWidth(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->width(); }
  double fieldHeight(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->height(); }
  bool isPerspective(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->perspectiveEnabled(); }
  // The record has other names for these switches, so the macro with four names is needed.
  KV_VIEW_PROPERTY_AS(bool, isFrontClipOn, setFrontClipOn, frontClipEnabled, setFrontClipEnabled)
  KV_VIEW_PROPERTY_AS(bool, isFrontClipAtEyeOn, setFrontClipAtEyeOn, frontClipAtEye, setFrontClipAtEye)
  KV_VIEW_PROPERTY_AS(bool, isBackClipOn, setBackClipOn, backClipEnabled, setBackClipEnabled)

  using KvDbAbstractViewportData::setView;
  void setView(KvRxObject* vp, const KvGePoint3d& middle, const KvGeVector3d& toEye, const KvGeVector3d& up,
               double width, double height, bool perspective, const KvGeVector2d& offset) const override {
    // One guard for the whole function keeps the record open for write through all the setters. It
    // throws before the first change if the object has another class or cannot be opened.
    const KvUpgraded<Object> record(vp);
    // This must come before setHeight() and setWidth(), because a missing side is calculated from
    // the old proportions. If the record is 200 wide and 100 high and the call passes width 50 and
    // height 0, the field becomes 50 by 25. An invalid size throws here, while the record is still
    // unchanged.
    const KvGeVector2d field = kvdbCompleteField({width, height}, record->width(), record->height());
    const KvStoredCamera camera = KvStoredCamera::of(middle, toEye, up, offset);
    record->setViewDirection(camera.direction);
    record->setTarget(camera.target);
    record->setCenterPoint(camera.center);
    record->setViewTwist(camera.twist);
    record->setHeight(field.y);
    record->setWidth(field.x);
    record->setPerspectiveEnabled(perspective);
  }
};

// Named views. They have a UCS only if one is associated with the view, and they store no settings
// of drawing aids: those getters return constants and the setters ignore their values.
class KvDbAbstractViewportDataForDbViewTabRec : public KvDbAbstractViewportDataForAbstractViewTabRec {
public:
  KV_DECLARE_MEMBERS(KvDbAbstractViewportDataForDbViewTabRec);

  bool hasUcs(const KvRxObject* vp) const override { return kvdbAs<KvDbViewTableRecord>(vp)->isUcsAssociatedToView(); }
  // The same condition as hasUcs(), so orthoUcs() of the base answers kNonOrthoView for a view
  // without a UCS and does not ask the record.
  bool isUcsSavedWithViewport(const KvRxObject* vp) const override { return hasUcs(vp); }
  void setUcsPerViewport(KvRxObject* vp, bool on) const override {
    // Only `false` has an effect: it removes the association. With `true` the object is not even
    // cast, so its class is not checked.
    if (!on) kvdbAs<KvDbViewTableRecord>(vp)->disassociateUcsFromView();
  }
  bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d&) const override {
    // The cast is made only for its check: null or an object of another class throws here too. The
    // result is false and the extents stay as they were.
    kvdbAs<KvDbViewTableRecord>(vp);
    return false;
  }

// Each row of the included list becomes a getter with a fixed value and an empty setter. The macro
// must be defined before the list is included, and `Type` must match the interface exactly, or
// `override` does not compile.
#define KV_VIEWPORT_AID(Type, getter, setter, fixed)                                                                   \
  Type getter(const KvRxObject*) const override { return fixed; }                                                      \
  void setter(KvRxObject*, Type) const override {}
#include "ViewportAids.def"
  KvGsView* gsView(const KvRxObject*) const override { return nullptr; }
  void setGsView(KvRxObject*, KvGsView*) const override {}
};

// Model-space viewports. KvWorkingViewDataOf stands between this class and the common part, so its
// UCS getters win: they take the UCS of the drawing if the viewport does not save its own.
// showsPaper() keeps its default, so that is the UCS of model space. `change` makes a plain smart
// pointer here, without the guard that upgrades the object.
class KvDbAbstractViewportDataForDbVpTabRec
    : public KvWorkingViewDataOf<KvDbViewportTableRecord, KvDbAbstractViewportDataForAbstractViewTabRec,
                                 KvDbViewportTableRecordPtr> {
  using Object = KvDbViewportTableRecord;
  static const KvDbDatabase* drawingOfTile(const KvRxObject* vp) {
    const KvDbDatabase* drawing = kvdbAs<Object>(vp)->database();
    // A `throw` can be one branch of a conditional expression, which then has the type of the
    // other branch. The result is therefore never null.
    return drawing ? drawing : throw KvError(eNoDatabase);
  }

public:
  KV_DECLARE_MEMBERS(KvDbAbstractViewportDataForDbVpTabRec);

  bool hasViewport(const KvRxObject*) const override { return true; }
  KvGePoint2d lowerLeftCorner(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->lowerLeftCorner(); }
  KvGePoint2d upperRightCorner(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->upperRightCorner(); }
  void setViewport(KvRxObject* vp, const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) const override {
    // checked before the other corner is stored
    if (!KvDbViewportTableRecordImpl::isInWindow(upperRight)) throw KvError(eInvalidInput);
    change(vp)->setLowerLeftCorner(lowerLeft);
    change(vp)->setUpperRightCorner(upperRight);
  }

  KV_VIEW_PROPERTY_AS(bool, isUcsFollowModeOn, setUcsFollowModeOn, ucsFollowMode, setUcsFollowMode)
  KV_VIEW_PROPERTY_AS(bool, isUcsIconVisible, setUcsIconVisible, iconEnabled, setIconEnabled)
  KV_VIEW_PROPERTY_AS(bool, isUcsIconAtOrigin, setUcsIconAtOrigin, iconAtOrigin, setIconAtOrigin)
  KV_VIEW_PROPERTY_AS(bool, isSnapOn, setSnapOn, snapEnabled, setSnapEnabled)
  KV_VIEW_PROPERTY_AS(bool, isSnapIsometric, setSnapIsometric, isometricSnapEnabled, setIsometricSnapEnabled)
  KV_VIEW_PROPERTY(KvGePoint2d, snapBase, setSnapBase)
  KV_VIEW_PROPERTY_AS(KvUInt16, snapIsoPair, setSnapIsoPair, snapPair, setSnapPair)
  KV_VIEW_PROPERTY_AS(bool, isGridOn, setGridOn, gridEnabled, setGridEnabled)
  KvGeVector2d snapIncrement(const KvRxObject* vp) const override {
    // The record keeps the steps as a point and the interface uses a vector. The numbers stay the
    // same: (0.5, 0.25) is returned as (0.5, 0.25).
    return kvdbAs<Object>(vp)->snapIncrements().asVector();
  }
  void setSnapIncrement(KvRxObject* vp, KvGeVector2d step) const override {
    change(vp)->setSnapIncrements({step.x, step.y});
  }
  KvGeVector2d gridIncrement(const KvRxObject* vp) const override {
    return kvdbAs<Object>(vp)->gridIncrements().asVector();
  }
  void setGridIncrement(KvRxObject* vp, KvGeVector2d step) const override {
    change(vp)->setGridIncrements({step.x, step.y});
  }

  // If there are no visible entities, returns the limits.
  bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const override {
    const KvDbDatabase* drawing = drawingOfTile(vp);
    // If this returns false, `extents` is unchanged, and the limits replace it below.
    if (kvdbViewExtents(*this, kvdbAs<Object>(vp), drawing->getModelSpaceId(), extents)) return true;
    const KvGePoint2d min = drawing->getLIMMIN(), max = drawing->getLIMMAX();
    // The limits are 2D points in the plane z = 0 of the world. They are converted because the
    // extents are expected in eye coordinates.
    extents = kvdbEyeBlock({min, 0}, {max, 0}, worldToEye(vp));
    // Limits from (0, 0) to (12, 9) give true. If both corners are equal, the result is false,
    // although `extents` has already been assigned.
    return !min.isEqualTo(max);
  }

  KvRxObjectPtr plotDataObject(const KvRxObject* vp, bool forWrite) const override {
    // The layout belongs to the block of model space and not to the viewport, so all tiles of a
    // drawing share one object. The block is needed only for the ID; `forWrite` applies to the
    // layout alone.
    const KvDbBlockTableRecordPtr model = drawingOfTile(vp)->getModelSpaceId().safeOpenObject();
    return KvRxObjectPtr(model->getLayoutId().safeOpenObject(forWrite ? KvDb::kForWrite : KvDb::kForRead).get());
  }
};

KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractViewportDataForAbstractViewTabRec, KvDbAbstractViewportData);
KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractViewportDataForDbViewTabRec, KvDbAbstractViewportDataForAbstractViewTabRec);
KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractViewportDataForDbVpTabRec, KvDbAbstractViewportDataForAbstractViewTabRec);
// The class table needs rows for the names made here: NamedViewCamera and NamedViewData, and for
// the next line TileCamera and TileData.
KV_DEFINE_VIEW_EXTENSION(NamedView, KvDbViewTableRecord, KvDbAbstractViewportDataForDbViewTabRec);
KV_DEFINE_VIEW_EXTENSION(Tile, KvDbViewportTableRecord, KvDbAbstractViewportDataForDbVpTabRec);

// The extension is found by the class of the record; for this class it is the one registered above
// as Tile.
void KvDbViewportTableRecord::zoomExtents() { KvAbstractViewPEPtr(this)->zoomExtents(this); }
