// KvDbViewport: a window on a sheet through which the model is seen, at a scale and with a coordinate system and frozen
// layers of its own. The first viewport of a sheet is its overall one: that shows the paper itself.
//
//   KvDbViewportPtr viewport = KvDbViewport::createObject();
//   viewport->setDatabaseDefaults(drawing);
//   viewport->setCenterPoint({100, 80, 0});    // where it lies on the paper
//   viewport->setWidth(160);
//   viewport->setHeight(120);
//   viewport->setViewCenter({4000, 3000});     // what it shows there
//   viewport->setCustomScale(1.0 / 50);
//   sheet->appendKvDbEntity(viewport);         // its layout hears of it when it is closed
#pragma once

#include "DbEntity.h"
#include "DbXrefObjectId.h"
#include "Ge/KvGePoint2d.h"
#include "Gi/KvGiViewportTraits.h"

class KvDbAnnotationScale;
class KvDbSun;
class KvGsView;

class KvDbViewport : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewport, KvDbViewportImpl);

  // --- its rectangle on the paper. A size that is not positive and finite throws eInvalidInput.
  KvGePoint3d centerPoint() const;
  void setCenterPoint(const KvGePoint3d& center);
  double width() const;
  void setWidth(double width);
  double height() const;
  void setHeight(double height);

  // --- its state on the sheet
  KvInt16 number() const; // 1: the overall one. -1: in no layout, or another one that is off or beyond MAXACTVP
  bool isOn() const;      // one that is off shows only its border
  void setOn();
  void setOff();
  bool isLocked() const; // its view is not to be changed by zooming or by following a coordinate system
  void setLocked();
  void setUnlocked();
  bool isTransparent() const;
  void setTransparent();
  void setOpaque();

  // --- another outline; null: none. A viewport that is in a drawing when it gets one takes the bounding box of the
  // entity, now and whenever that changes, and the two are erased together. Nothing has changed when setting throws:
  // KvError_NotThatKindOfClass for what is no entity, eInvalidInput for the viewport itself or when just one of its
  // sides is zero, eDifferentDatabase, or the code with which the entity refuses to open for write. A viewport outside
  // a drawing links it when it is first closed in one, and drops an entity that is refused then.
  KvDbObjectId nonRectClipEntityId() const;
  void setNonRectClipEntityId(const KvDbObjectId& entity);
  bool isNonRectClipOn() const;
  void setNonRectClipOn();
  void setNonRectClipOff();

  // --- the camera
  KvGePoint3d viewTarget() const;
  void setViewTarget(const KvGePoint3d& target);
  KvGeVector3d viewDirection() const; // from the target to the eye; of any length
  void setViewDirection(const KvGeVector3d& direction);
  KvGePoint2d viewCenter() const; // in the plane of the view, from the target
  void setViewCenter(const KvGePoint2d& center);
  double viewHeight() const;         // of what it shows, in units of the model
  void setViewHeight(double height); // as the sizes above
  double twistAngle() const;
  void setTwistAngle(double angle);
  double lensLength() const;
  void setLensLength(double length);
  bool isPerspectiveOn() const;
  void setPerspectiveOn();
  void setPerspectiveOff();
  double frontClipDistance() const;
  void setFrontClipDistance(double distance);
  bool isFrontClipOn() const;
  void setFrontClipOn();
  void setFrontClipOff();
  bool isFrontClipAtEyeOn() const;
  void setFrontClipAtEyeOn();
  void setFrontClipAtEyeOff();
  double backClipDistance() const;
  void setBackClipDistance(double distance);
  bool isBackClipOn() const;
  void setBackClipOn();
  void setBackClipOff();
  void zoomExtents();                // to all that it can see
  KvGeMatrix3d msWcsToPsWcs() const; // from the model to the paper; throws without the entity module

  // --- the scale is height() by viewHeight(); setting it changes the latter
  enum StandardScaleType : int {
    kScaleToFit = 0,
    kCustomScale,
    k1_1,
    k1_2,
    k1_4,
    k1_5,
    k1_8,
    k1_10,
    k1_16,
    k1_20,
    k1_30,
    k1_40,
    k1_50,
    k1_100,
    k2_1,
    k4_1,
    k8_1,
    k10_1,
    k100_1,
    k1_128in_1ft,
    k1_64in_1ft,
    k1_32in_1ft,
    k1_16in_1ft,
    k3_32in_1ft,
    k1_8in_1ft,
    k3_16in_1ft,
    k1_4in_1ft,
    k3_8in_1ft,
    k1_2in_1ft,
    k3_4in_1ft,
    k1in_1ft,
    k3_2in_1ft,
    k3in_1ft,
    k6in_1ft,
    k1ft_1ft
  };
  double customScale() const;
  void setCustomScale(double scale);       // eInvalidInput up to 1e-10, and for one that is not finite
  StandardScaleType standardScale() const; // the first of that ratio, or kCustomScale
  // kCustomScale changes nothing; eInvalidInput for a number that is none
  void setStandardScale(StandardScaleType type);

  // --- the scale at which it shows annotations: the unit scale until it gets one; null outside a drawing
  KvSmartPtr<KvDbAnnotationScale> annotationScale() const;
  // eNoDatabase; eInvalidInput unless the list has its name
  KvResult setAnnotationScale(const KvDbAnnotationScale* scale);

  // --- layers that are frozen in this viewport alone
  void freezeLayersInViewport(const KvDbObjectIdArray& layers);
  void thawLayersInViewport(const KvDbObjectIdArray& layers);
  void thawAllLayersInViewport();
  bool isLayerFrozenInViewport(const KvDbObjectId& layer) const;
  void getFrozenLayerList(KvDbObjectIdArray& layers) const; // appends those that are not erased

  // --- its coordinate system, which the drawing takes while the viewport is active. A refused one changes nothing.
  void getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;
  void setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis); // eAxesNotPerpendicular
  // The drawing counts only for a viewport outside of any. eNoDatabase; eInvalidInput for none of the six views.
  void setUcs(KvDb::OrthographicView view, const KvDbDatabase* database = nullptr);
  void setUcs(const KvDbObjectId& ucsId); // as safeOpenObject, and KvError_NotThatKindOfClass
  void setUcsToWorld();
  bool isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* database = nullptr) const;
  KvDbObjectId ucsName() const;
  double elevation() const;
  void setElevation(double elevation);
  bool isUcsSavedWithViewport() const;
  void setUcsPerViewport(bool on);
  bool isUcsFollowModeOn() const; // it shows the plan of whatever system becomes current
  void setUcsFollowModeOn();
  void setUcsFollowModeOff();
  bool isUcsIconVisible() const;
  void setUcsIconVisible();
  void setUcsIconInvisible();
  bool isUcsIconAtOrigin() const;
  void setUcsIconAtOrigin();
  void setUcsIconAtCorner();

  // --- snap
  bool isSnapOn() const;
  void setSnapOn();
  void setSnapOff();
  KvGePoint2d snapBasePoint() const;
  void setSnapBasePoint(const KvGePoint2d& base);
  KvGeVector2d snapIncrement() const;
  void setSnapIncrement(const KvGeVector2d& spacing); // passes over one that is not positive and finite
  double snapAngle() const;
  void setSnapAngle(double angle);
  bool isSnapIsometric() const;
  void setSnapIsometric();
  void setSnapStandard();
  KvUInt16 snapIsoPair() const;
  void setSnapIsoPair(KvUInt16 plane);

  // --- grid
  bool isGridOn() const;
  void setGridOn();
  void setGridOff();
  KvGeVector2d gridIncrement() const;
  void setGridIncrement(const KvGeVector2d& spacing);
  KvUInt16 gridMajor() const;
  void setGridMajor(KvUInt16 lines);
  bool isGridBoundToLimits() const;
  void setGridBoundToLimits(bool on);
  bool isGridAdaptive() const;
  void setGridAdaptive(bool on);
  bool isGridSubdivisionRestricted() const;
  void setGridSubdivisionRestricted(bool on);
  bool isGridFollow() const;
  void setGridFollow(bool on);

  // --- how the model looks in it
  KvDb::RenderMode renderMode() const;
  void setRenderMode(KvDb::RenderMode mode);
  KvDbObjectId visualStyle() const;
  void setVisualStyle(const KvDbObjectId& style);
  KvResult setVisualStyle(KvDbObjectId id, VisualStyleType type, bool doSubents = true) override { // of its border
    return KvDbEntity::setVisualStyle(id, type, doSubents);
  }
  KvDbObjectId background() const;
  void setBackground(const KvDbObjectId& background);
  KvUInt16 circleSides() const;
  void setCircleSides(KvUInt16 sides);
  bool isFastZoomOn() const;
  void setFastZoomOn();
  void setFastZoomOff();
  KvGsView* gsView() const;       // that draws it; not owned, and in no file
  void setGsView(KvGsView* view); // no change of the viewport: open for read will do
  void updateDisplay() const;     // not supported: always throws

  // --- light
  bool isDefaultLightingOn() const;
  void setDefaultLightingOn(bool on);
  KvGiViewportTraits::DefaultLightingType defaultLightingType() const;
  void setDefaultLightingType(KvGiViewportTraits::DefaultLightingType type);
  double brightness() const;
  void setBrightness(double brightness);
  double contrast() const;
  void setContrast(double contrast);
  KvCmColor ambientLightColor() const;
  void setAmbientLightColor(const KvCmColor& color);
  KvDbObjectId sunId() const;
  KvDbObjectId setSun(KvDbSun* sun); // it joins the drawing, and the old one is erased; eNoDatabase
  void toneOperatorParameters(KvGiToneOperatorParameters& parameters) const;
  void setToneOperatorParameters(const KvGiToneOperatorParameters& parameters); // eNoDatabase

  // --- plotting
  enum ShadePlotType : KvInt16 { kAsDisplayed = 0, kWireframe, kHidden, kRendered, kVisualStyle, kRenderPreset };
  ShadePlotType shadePlot() const;
  KvDbObjectId shadePlotId() const;      // a visual style or render settings
  void setShadePlot(ShadePlotType type); // hidden lines are removed with kHidden, and with no other
  void setShadePlot(ShadePlotType type, const KvDbObjectId& id);
  bool plotWireframe() const; // KvError_NotThatKindOfClass when shadePlotId() names something else
  bool plotAsRaster() const { return !plotWireframe(); }
  bool hiddenLinesRemoved() const;
  void removeHiddenLines();
  void showHiddenLines();
  KvString plotStyleSheet() const;
  void setPlotStyleSheet(const KvString& name);
  KvString effectivePlotStyleSheet() const;

  // --- links to a named view of the model, to one of the sheet, and to the block reference that labels it. Null: none.
  // A setter throws eNoDatabase outside a drawing, and changes nothing for an id that names no such object; a getter
  // throws for a link that a file has damaged.
  KvDbXrefObjectId getModelView() const;
  void setModelView(const KvDbXrefObjectId& view);
  void removeModelView();
  // takes view, coordinate system and aids from it; eNoLinkedView, eLinkedViewUnresolved, eNotAView
  KvResult syncModelView();
  KvDbObjectId getSheetView() const;
  void setSheetView(const KvDbObjectId& view);
  void removeSheetView();
  KvDbObjectId getLabelBlock() const;
  void setLabelBlock(const KvDbObjectId& reference);
  void removeLabelBlock();

  // --- filing. Its extended data for "ACAD" show the view, snap, grid and frozen layers as a group "MVIEW"; setting
  // such a group sets these.
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

  // --- what it hears from its clip entity
  void modified(const KvDbObject* object) override;
  void erased(const KvDbObject* object, bool erasing) override;

protected:
  void subSetDatabaseDefaults(KvDbDatabase* database, bool doSubents) override;
  void subClose() override;
  KvResult subErase(bool erasing) override; // refuses for the overall viewport of the current sheet
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // only the border
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
  KvResult subTransformBy(const KvGeMatrix3d& matrix) override; // the rectangle, which stays upright; not the view
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;

private:
  void applyClipBoundary(const KvDbObject* clipEntity);
};

using KvDbViewportPtr = KvSmartPtr<KvDbViewport>;
