// The common implementation of the extensions for named views, model-space viewports and viewports in layouts, as
// templates with the extended class as a parameter.
#pragma once

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "Gi/KvGiViewportDraw.h"
#include "StoredCamera.h"

class KvDbSun;

// Casts the object. Throws KvError_NotThatKindOfClass if it has another class, and eNullPointer if it is null.
template<class Object> KvSmartPtr<Object> kvdbAs(const KvRxObject* object) {
  if (!object) throw KvError(eNullPointer);
  return KvSmartPtr<Object>(object);
}

// The visual style, render preset or background that can be copied to a view in this drawing: the same one, or the
// visual style of the same name if it is in another drawing. Returns null if there is none.
KvDbObjectId kvdbShadingFor(const KvDbDatabase* drawing, const KvDbObjectId& id);

// Keeps an object open for write that was open for read, as long as the guard exists. The constructor throws if the
// object cannot be opened for write.
class KvDbUpgradeOpenGuard {
public:
  explicit KvDbUpgradeOpenGuard(KvRxObject* object);
  ~KvDbUpgradeOpenGuard();
  KvDbUpgradeOpenGuard(const KvDbUpgradeOpenGuard&) = delete;
  KvDbUpgradeOpenGuard& operator=(const KvDbUpgradeOpenGuard&) = delete;

private:
  KvDbObjectPtr m_pUpgraded;
};

template<class Object> class KvUpgraded { // a cast and a guard in one object
public:
  explicit KvUpgraded(KvRxObject* object) : m_pObject(kvdbAs<Object>(object)), m_guard(object) {}
  Object* operator->() const { return m_pObject.get(); }

private:
  KvSmartPtr<Object> m_pObject;
  KvDbUpgradeOpenGuard m_guard;
};

// If one side of the field is 0, calculates it from the other one and the proportions of `width` and `height`, unless
// one of these is 0. Throws eInvalidInput if a side is negative or not finite.
KvGeVector2d kvdbCompleteField(KvGeVector2d field, double width, double height);

// What drawables can ask about a view of the drawing while they are drawn as it shows them.
class KvDbGiView : public KvGiViewport {
public:
  KvDbGiView(const KvAbstractViewPE& camera, const KvRxObject* view);
  KvGeMatrix3d worldToEye() const override { return m_worldToEye; }
  void corners(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const override;
  KvDbStub* annotationScaleId() const override { return m_camera.annotationScale(m_pView); }

private:
  const KvAbstractViewPE& m_camera;
  const KvRxObject* m_pView;
  const KvGeMatrix3d m_worldToEye;
};

// Calculates the extents of everything in the block that the view shows, in eye coordinates. Returns false and does not
// change `extents` if there is nothing to see.
bool kvdbViewExtents(const KvAbstractViewPE& camera, const KvDbObject* view, const KvDbObjectId& block,
                     KvGeBoundBlock3d& extents);
KvGeBoundBlock3d kvdbEyeBlock(const KvGePoint3d& min, const KvGePoint3d& max, const KvGeMatrix3d& worldToEye);
void kvdbBoxIfAxisAligned(KvGeBoundBlock3d& block);

KvDbSun* kvdbAsSun(KvRxObject* object); // null if the object is not a sun; throws if the class is not registered

// Implements a property for a class with `Object` and `change(vp)`. The first macro is for properties with other names
// in `Object`,
#define KV_VIEW_PROPERTY_AS(Type, getter, setter, ownGetter, ownSetter)                                                \
  std::remove_cvref_t<Type> getter(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->ownGetter(); }    \
  void setter(KvRxObject* vp, Type value) const override { change(vp)->ownSetter(value); }
// the second one for those with the same names.
#define KV_VIEW_PROPERTY(Type, getter, setter) KV_VIEW_PROPERTY_AS(Type, getter, setter, getter, setter)

// For all three classes.
template<class Object> class KvViewDataOf : public KvDbAbstractViewportData {
  static KvUpgraded<Object> change(KvRxObject* vp) { return KvUpgraded<Object>(vp); }

protected:
  virtual KvStoredCamera storedCamera(const KvRxObject* vp) const = 0; // the direction must not be zero

public:
  KvGePoint3d target(const KvRxObject* vp) const override { return storedCamera(vp).middle(); }
  KvGeVector3d direction(const KvRxObject* vp) const override { return storedCamera(vp).direction; }
  KvGeVector3d upVector(const KvRxObject* vp) const override { return storedCamera(vp).upVector(); }
  double viewTwist(const KvRxObject* vp) const override { return storedCamera(vp).twist; }
  KvGeVector2d viewOffset(const KvRxObject* vp) const override { return storedCamera(vp).center.asVector(); }
  KV_VIEW_PROPERTY(double, lensLength, setLensLength)
  KV_VIEW_PROPERTY(double, frontClipDistance, setFrontClipDistance)
  KV_VIEW_PROPERTY(double, backClipDistance, setBackClipDistance)
  KV_VIEW_PROPERTY(KvDb::RenderMode, renderMode, setRenderMode)
  KV_VIEW_PROPERTY(KvDbStub*, visualStyle, setVisualStyle)
  KV_VIEW_PROPERTY(KvDbStub*, background, setBackground)
  KV_VIEW_PROPERTY(bool, isDefaultLightingOn, setDefaultLightingOn)
  KV_VIEW_PROPERTY(LightingType, defaultLightingType, setDefaultLightingType)
  KV_VIEW_PROPERTY(double, brightness, setBrightness)
  KV_VIEW_PROPERTY(double, contrast, setContrast)
  KV_VIEW_PROPERTY(const KvCmColor&, ambientLightColor, setAmbientLightColor)
  KV_VIEW_PROPERTY(double, elevation, setElevation)

  KvDbStub* sunId(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->sunId(); }
  KvDbStub* setSun(KvRxObject* vp, KvRxObject* sun) const override { return change(vp)->setSun(kvdbAsSun(sun)); }
  void toneOperatorParameters(const KvRxObject* vp, KvGiToneOperatorParameters& parameters) const override {
    kvdbAs<Object>(vp)->toneOperatorParameters(parameters);
  }
  void setToneOperatorParameters(KvRxObject* vp, const KvGiToneOperatorParameters& parameters) const override {
    change(vp)->setToneOperatorParameters(parameters);
  }

  bool hasUcs(const KvRxObject*) const override { return true; }
  KvDbStub* ucsName(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->ucsName(); }
  void getUcs(const KvRxObject* vp, KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const override {
    kvdbAs<Object>(vp)->getUcs(origin, xAxis, yAxis);
  }
  KvDb::OrthographicView orthoUcs(const KvRxObject* vp, const KvRxObject* database) const override {
    KvDb::OrthographicView side = KvDb::kNonOrthoView;
    const bool isOne =
        isUcsSavedWithViewport(vp) && kvdbAs<Object>(vp)->isUcsOrthographic(side, KvDbDatabasePtr(database));
    return isOne ? side : KvDb::kNonOrthoView;
  }
  using KvDbAbstractViewportData::setUcs;
  void setUcs(KvRxObject* vp, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
              const KvGeVector3d& yAxis) const override {
    change(vp)->setUcs(origin, xAxis, yAxis);
  }
  bool setUcs(KvRxObject* vp, KvDbStub* name) const override {
    if (KvDbObjectId(name).isErased() || !KvAbstractViewPE::compatibleCopyObject(vp, name)) return false;
    change(vp)->setUcs(KvDbObjectId(name));
    return true;
  }
  bool setUcs(KvRxObject* vp, KvDb::OrthographicView side, const KvRxObject* database) const override {
    change(vp)->setUcs(side, KvDbDatabasePtr(database));
    return true;
  }
};

// For model-space viewports and viewports in layouts. `Change` opens the object for the setters.
template<class Object, class Base, class Change> class KvWorkingViewDataOf : public Base {
  const KvDbDatabase* databaseProvidingUcs(const KvRxObject* vp) const { // null if the viewport has its own UCS
    return isUcsSavedWithViewport(vp) ? nullptr : kvdbAs<Object>(vp)->database();
  }

protected:
  static Change change(KvRxObject* vp) { return Change(vp); }
  virtual bool showsPaper(const KvRxObject*) const { return false; }

public:
  KV_VIEW_PROPERTY(bool, isUcsSavedWithViewport, setUcsPerViewport)
  KV_VIEW_PROPERTY(KvUInt16, circleSides, setCircleSides)
  KV_VIEW_PROPERTY(double, snapAngle, setSnapAngle)
  KV_VIEW_PROPERTY(bool, isGridBoundToLimits, setGridBoundToLimits)
  KV_VIEW_PROPERTY(bool, isGridAdaptive, setGridAdaptive)
  KV_VIEW_PROPERTY(bool, isGridSubdivisionRestricted, setGridSubdivisionRestricted)
  KV_VIEW_PROPERTY(bool, isGridFollow, setGridFollow)
  KV_VIEW_PROPERTY(KvInt16, gridMajor, setGridMajor)
  KvGsView* gsView(const KvRxObject* vp) const override { return kvdbAs<Object>(vp)->gsView(); }
  void setGsView(KvRxObject* vp, KvGsView* view) const override { kvdbAs<Object>(vp)->setGsView(view); }

  KvDbStub* ucsName(const KvRxObject* vp) const override {
    const KvDbDatabase* drawing = databaseProvidingUcs(vp);
    if (!drawing) return Base::ucsName(vp);
    return showsPaper(vp) ? drawing->getPUCSNAME() : drawing->getUCSNAME();
  }
  double elevation(const KvRxObject* vp) const override {
    const KvDbDatabase* drawing = databaseProvidingUcs(vp);
    if (!drawing) return Base::elevation(vp);
    return showsPaper(vp) ? drawing->getPELEVATION() : drawing->getELEVATION();
  }
  void getUcs(const KvRxObject* vp, KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const override {
    const KvDbDatabase* drawing = databaseProvidingUcs(vp);
    if (!drawing) return Base::getUcs(vp, origin, xAxis, yAxis);
    const bool isPaper = showsPaper(vp);
    origin = isPaper ? drawing->getPUCSORG() : drawing->getUCSORG();
    xAxis = isPaper ? drawing->getPUCSXDIR() : drawing->getUCSXDIR();
    yAxis = isPaper ? drawing->getPUCSYDIR() : drawing->getUCSYDIR();
  }
};

// Registers one extension object under both interfaces. The rows are KV_STEP(position, NameCamera) and
// KV_STEP(position, NameData).
#define KV_DEFINE_VIEW_EXTENSION(Name, Extended, Extension)                                                            \
  KV_DEFINE_EXTENSION(Name##Camera, Extended, KvAbstractViewPE, Extension);                                            \
  KV_DEFINE_EXTENSION(Name##Data, Extended, KvDbAbstractViewportData, Extension)
