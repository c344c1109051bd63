// KvDbViewport: a viewport in the paper space of a layout. It shows the model at its own scale, and has its own
// coordinate system (UCS) and frozen layers. The first viewport of a layout is its overall viewport, which shows the
// paper itself.
//
//   KvDbViewportPtr viewport = KvDbViewport::createObject();
//   viewport->setDatabaseDefaults(drawing);
//   viewport->setCenterPoint({100, 80, 0});    // position on the paper
//   viewport->setWidth(160);
//   viewport->setHeight(120);
//   viewport->setViewCenter({4000, 3000});     // the part of the model that it shows
//   viewport->setCustomScale(1.0 / 50);
//   paperSpace->appendKvDbEntity(viewport);    // the layout lists the viewport as soon as it is closed
//
// Make a new layout current once (KvDbDatabase::setCurrentLayout) before you add viewports to it. Otherwise the first
// one becomes its overall viewport.
#pragma once

#include "DbEntity.h"
#include "DbXrefObjectId.h"
#include "Ge/KvGePoint2d.h"
#include "Gi/KvGiViewportTraits.h"

class KvDbAnnotationScale;
class KvDbSun;
class KvGiDeviation;
class KvGsView;

class KvDbViewport : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewport, KvDbViewportImpl);

  // --- the rectangle on the paper. setWidth and setHeight throw eInvalidInput if the value is not positive and finite.
  KvGePoint3d centerPoint() const;
  void setCenterPoint(const KvGePoint3d& center);
  double width() const;
  void setWidth(double width);
  double height() const;
  void setHeight(double height);

  // --- state in the layout
  // Returns the viewport's number in its layout; the overall viewport has number 1. Returns -1 if the viewport is not
  // in a layout. All but the overall viewport also return -1 if they are off or their number is above MAXACTVP.
  KvInt16 number() const;
  // A viewport that is off shows only its border. The setters also show and hide its graphics view.
  bool isOn() const;
  void setOn();
  void setOff();
  bool isLocked() const; // if locked, UCS follow mode does not change the view, and applications should not zoom it
  void setLocked();
  void setUnlocked();
  bool isTransparent() const;
  void setTransparent();
  void setOpaque();

  // --- clipping by an entity, for viewports that are not rectangular. The rectangle of the viewport becomes the
  // bounding box of the clip entity and follows its changes, and the two are erased together. If the viewport is not in
  // a database yet, this begins when it is first closed in one; an entity that cannot be used is then dropped.
  //
  // Move, turn, scale or erase a viewport and its clip entity in one transaction. Otherwise the entity takes the
  // viewport along, which is then moved twice, or is erased already.
  KvDbObjectId nonRectClipEntityId() const; // null if there is none
  // Null removes the clip entity. Throws KvError_NotThatKindOfClass if the object is not an entity, eDifferentDatabase
  // if it is in another database, KvError_WithId if it cannot be opened for write, and eInvalidInput if it is the
  // viewport itself or if only one of the viewport's width and height is zero. The viewport is unchanged after a
  // failure.
  void setNonRectClipEntityId(const KvDbObjectId& entity);
  bool isNonRectClipOn() const;
  void setNonRectClipOn();
  void setNonRectClipOff();

  // --- the camera
  KvGePoint3d viewTarget() const;
  void setViewTarget(const KvGePoint3d& target);
  KvGeVector3d viewDirection() const; // from the target to the camera; not normalized
  void setViewDirection(const KvGeVector3d& direction);
  KvGePoint2d viewCenter() const; // in the view plane, relative to the target
  void setViewCenter(const KvGePoint2d& center);
  double viewHeight() const;         // height of the visible area in model units
  void setViewHeight(double height); // throws eInvalidInput if the value is not positive and finite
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
  // Shows all visible entities of model space, or of the layout for the overall viewport. Throws eNoDatabase if the
  // viewport is not in a database.
  void zoomExtents();
  KvGeMatrix3d msWcsToPsWcs() const; // from model space to paper space; throws if the entity module is not loaded
  // Appends what the viewport shows, as points, lines and polylines on the paper, with its border. They belong to no
  // drawing. Texts become the strokes of their letters. Returns eCannotExplode if the viewport is not in a database,
  // and for the overall viewport.
  KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const override;
  // The same, but appends only pieces of these classes, for example { KvDbLine::desc() }, or all if there are none.
  virtual KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces, const KvArray<KvRxClass*>& classes) const;

  // --- the scale, in paper units per model unit: height() / viewHeight(). Setting the scale changes viewHeight().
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
  void setCustomScale(double scale);       // throws eInvalidInput if the value is not finite or not above 1e-10
  StandardScaleType standardScale() const; // the first standard scale with this ratio, or kCustomScale
  // kScaleToFit zooms to the extents, and kCustomScale changes nothing. Throws eInvalidInput for an undefined type.
  void setStandardScale(StandardScaleType type);

  // --- the scale of annotative objects
  // Returns the 1:1 scale until a scale is set, and null if the viewport is not in a database.
  KvSmartPtr<KvDbAnnotationScale> annotationScale() const;
  // Returns eNoDatabase if the viewport is not in a database, and eInvalidInput if `scale` is null or the drawing's
  // scale list has no scale of its name.
  KvResult setAnnotationScale(const KvDbAnnotationScale* scale);

  // --- layers that are frozen in this viewport only. A copy in another drawing has those that exist there.
  void freezeLayersInViewport(const KvDbObjectIdArray& layers);
  void thawLayersInViewport(const KvDbObjectIdArray& layers);
  void thawAllLayersInViewport();
  bool isLayerFrozenInViewport(const KvDbObjectId& layer) const;
  void getFrozenLayerList(KvDbObjectIdArray& layers) const; // appends the ids; omits erased layers

  // --- coordinate system. It becomes the current UCS of the drawing if it is set in the active viewport, when that is
  // closed, and if the viewport becomes active and isUcsSavedWithViewport(). If a setter throws, it is unchanged.
  void getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;
  // Normalizes the axes. Throws eAxesNotPerpendicular.
  void setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis);
  // Sets an orthographic UCS relative to UCSBASE (PUCSBASE for the overall viewport). `database` is used only if the
  // viewport itself is not in a database. Throws eNoDatabase if there is none, and eInvalidInput if `view` is not one
  // of the six orthographic views.
  void setUcs(KvDb::OrthographicView view, const KvDbDatabase* database = nullptr);
  // Takes the UCS from a record of the UCS table. Throws KvError_WithId if it cannot be opened, and
  // KvError_NotThatKindOfClass for any other object.
  void setUcs(const KvDbObjectId& ucsId);
  void setUcsToWorld();
  // Returns whether the UCS is orthographic relative to the current UCSBASE (or PUCSBASE). `view` receives the stored
  // value even if the result is false.
  bool isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* database = nullptr) const;
  KvDbObjectId ucsName() const; // the UCS table record that was set, or null
  double elevation() const;
  void setElevation(double elevation);
  bool isUcsSavedWithViewport() const;
  void setUcsPerViewport(bool on);
  bool isUcsFollowModeOn() const; // if on, the viewport changes to the plan view of each UCS that becomes current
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
  void setSnapIncrement(const KvGeVector2d& spacing); // does nothing unless both values are positive and finite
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

  // --- display of the model
  KvDb::RenderMode renderMode() const;
  void setRenderMode(KvDb::RenderMode mode);
  KvDbObjectId visualStyle() const;
  void setVisualStyle(const KvDbObjectId& style);
  // sets the visual style of the viewport entity itself, as for any entity, not that of the model
  KvResult setVisualStyle(KvDbObjectId id, VisualStyleType type, bool doSubents = true) override {
    return KvDbEntity::setVisualStyle(id, type, doSubents);
  }
  KvDbObjectId background() const;
  void setBackground(const KvDbObjectId& background);
  KvUInt16 circleSides() const;
  void setCircleSides(KvUInt16 sides);
  bool isFastZoomOn() const;
  void setFastZoomOn();
  void setFastZoomOff();
  KvGsView* gsView() const;       // the graphics view that draws the viewport; not owned and not saved in files
  void setGsView(KvGsView* view); // the viewport may be open for read
  void updateDisplay() const;     // not supported: always throws eNotApplicable

  // --- lighting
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
  // Makes the viewport the owner of `sun`, erases its previous sun and returns the new id. Throws eNoDatabase if the
  // viewport is not in a database, and eAlreadyInDb if `sun` already is in one.
  KvDbObjectId setSun(KvDbSun* sun);
  void toneOperatorParameters(KvGiToneOperatorParameters& parameters) const; // defaults if none have been set
  // throws eNoDatabase if the viewport is not in a database
  void setToneOperatorParameters(const KvGiToneOperatorParameters& parameters);

  // --- plotting
  enum ShadePlotType : KvInt16 { kAsDisplayed = 0, kWireframe, kHidden, kRendered, kVisualStyle, kRenderPreset };
  ShadePlotType shadePlot() const;
  KvDbObjectId shadePlotId() const; // a visual style or a render preset
  // Both turn hiddenLinesRemoved on for kHidden and off for all other types. For kVisualStyle and kRenderPreset, they
  // throw eWrongClass if the id is neither of a visual style nor of a render preset, eWasErased or eDifferentDatabase.
  // The other types do not need the id, and store null in place of an invalid one.
  void setShadePlot(ShadePlotType type);
  void setShadePlot(ShadePlotType type, const KvDbObjectId& id);
  // Depends on renderMode() if shadePlotId() is neither a visual style nor a render preset.
  bool plotWireframe() const;
  bool plotAsRaster() const { return !plotWireframe(); }
  bool hiddenLinesRemoved() const;
  void removeHiddenLines();
  void showHiddenLines();
  KvString plotStyleSheet() const;
  void setPlotStyleSheet(const KvString& name);
  KvString effectivePlotStyleSheet() const; // always empty

  // --- links to the named view of the model that the viewport shows, to a named view of its own layout, and to the
  // block reference that labels the viewport. Getters return null if there is no link, and throw eViewLinkMissing if
  // the stored link is damaged. Setters throw eNoDatabase if the viewport is not in a database, and eDifferentDatabase
  // if the object is in another one. The link is unchanged after a failure.
  KvDbXrefObjectId getModelView() const;
  // The view may be in an xref. Throws eInvalidXrefId if the id is invalid, and eLinkedViewNotFound (eViewInXref for an
  // xref) if it does not lead to a named view.
  void setModelView(const KvDbXrefObjectId& view);
  void removeModelView();
  // Copies camera, UCS and drawing aids from the model view. Returns eNoLinkedView if there is no link,
  // eLinkedViewUnresolved if its object cannot be found, and eNotAView if that is not a named view.
  KvResult syncModelView();
  KvDbObjectId getSheetView() const;
  void setSheetView(const KvDbObjectId& view); // throws eInvalidXrefId if the object is not a named view
  void removeSheetView();
  KvDbObjectId getLabelBlock() const;
  void setLabelBlock(const KvDbObjectId& reference); // throws eInvalidXrefId if the object is not a block reference
  void removeLabelBlock();

  // --- filing. The extended data of "ACAD" include the view, snap, grid and frozen layers as a group "MVIEW". Setting
  // extended data with such a group changes these properties.
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

  // --- notifications from the clip entity
  void modified(const KvDbObject* object) override;
  void erased(const KvDbObject* object, bool erasing) override;

protected:
  void subSetDatabaseDefaults(KvDbDatabase* database, bool doSubents) override;
  KvResult subOpen(KvDb::OpenMode mode) override;
  void subClose() override;
  KvResult subErase(bool erasing) override; // returns eCannotBeErased for the overall viewport of the current layout
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // draws only the border
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
  // Moves and scales the rectangle, which is never rotated; the view is unchanged. Returns eInvalidInput if the width
  // or height would become zero or infinite.
  KvResult subTransformBy(const KvGeMatrix3d& matrix) override;
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;

private:
  void applyClipBoundary(const KvDbObject* clipEntity);
};

using KvDbViewportPtr = KvSmartPtr<KvDbViewport>;

// Returns the outline of a viewport on the paper: that of its clip entity, or its rectangle, which it also shows while
// the layer of the clip entity is frozen. `counts` receives the
// number of points of each loop, and `points` those of all loops. Curves are followed as exactly as specified, or, if
// that is null, as exactly as the graphics view of the paper shows them.
void kvdbGetViewportClipBoundary(const KvDbViewport* viewport, KvArray<KvInt32>& counts, KvArray<KvGePoint3d>& points,
                                 const KvGiDeviation* deviation = nullptr);
