// KvAbstractViewPE: one interface for all that has a camera: named views, tiles, viewports on sheets, graphics views.
// It is an extension of the view's class and holds nothing; every operation takes the view, `vp`.
//
//   const KvAbstractViewPEPtr camera(view);   // KvError_NotThatKindOfClass for what has none
//   camera->setView(view, otherView);         // of whatever kind
//   camera->zoomExtents(view);
//
// Eye coordinates have their origin in target(), the middle of the view; x points to the right, y up, z to the eye.
#pragma once

#include "Ge/KvGeBoundBlock3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePoint2d.h"
#include "KvGiViewportTraits.h"
#include "KvArray.h"
#include "KvViewModes.h"

class KvAbstractViewPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvAbstractViewPE);

  // --- its place, in fractions of the device
  virtual bool hasViewport(const KvRxObject*) const { return false; }
  virtual KvGePoint2d lowerLeftCorner(const KvRxObject*) const { return {0, 0}; }
  virtual KvGePoint2d upperRightCorner(const KvRxObject*) const { return {1, 1}; }
  virtual void setViewport(KvRxObject*, const KvGePoint2d& /*lowerLeft*/, const KvGePoint2d& /*upperRight*/) const {}

  // --- the camera
  virtual KvGePoint3d target(const KvRxObject* vp) const = 0;
  virtual KvGeVector3d direction(const KvRxObject* vp) const = 0; // from the target to the eye; of any length but 0
  virtual KvGeVector3d upVector(const KvRxObject* vp) const = 0;
  virtual double viewTwist(const KvRxObject* vp) const = 0;
  virtual double fieldWidth(const KvRxObject* vp) const = 0;
  virtual double fieldHeight(const KvRxObject* vp) const = 0;
  virtual bool isPerspective(const KvRxObject* vp) const = 0;
  virtual double lensLength(const KvRxObject* vp) const = 0;
  virtual void setLensLength(KvRxObject* vp, double length) const = 0;
  // From the target that the view stores, from which plot windows are measured, to target(); in eye coordinates.
  virtual bool hasViewOffset(const KvRxObject*) const { return false; }
  virtual KvGeVector2d viewOffset(const KvRxObject*) const { return {}; }
  virtual void setView(KvRxObject* vp, const KvGePoint3d& target, const KvGeVector3d& direction,
                       const KvGeVector3d& upVector, double fieldWidth, double fieldHeight, bool isPerspective,
                       const KvGeVector2d& viewOffset = KvGeVector2d()) const = 0;
  // Place, camera, depth, look and default lighting; within one drawing the frozen layers too. Not the coordinate
  // system. Nothing has changed when the source is no view.
  virtual void setView(KvRxObject* vp, const KvRxObject* source) const;
  virtual KvGeMatrix3d eyeToWorld(const KvRxObject* vp) const;
  virtual KvGeMatrix3d worldToEye(const KvRxObject* vp) const;

  // --- how deep it looks
  virtual bool isFrontClipOn(const KvRxObject* vp) const = 0;
  virtual void setFrontClipOn(KvRxObject* vp, bool on) const = 0;
  virtual bool isFrontClipAtEyeOn(const KvRxObject* vp) const = 0;
  virtual void setFrontClipAtEyeOn(KvRxObject* vp, bool on) const = 0;
  virtual double frontClipDistance(const KvRxObject* vp) const = 0;
  virtual void setFrontClipDistance(KvRxObject* vp, double distance) const = 0;
  virtual bool isBackClipOn(const KvRxObject* vp) const = 0;
  virtual void setBackClipOn(KvRxObject* vp, bool on) const = 0;
  virtual double backClipDistance(const KvRxObject* vp) const = 0;
  virtual void setBackClipDistance(KvRxObject* vp, double distance) const = 0;

  // --- how things look in it
  using LightingType = KvGiViewportTraits::DefaultLightingType;
  virtual KvDb::RenderMode renderMode(const KvRxObject* vp) const = 0;
  virtual void setRenderMode(KvRxObject* vp, KvDb::RenderMode mode) const = 0;
  virtual KvDbStub* visualStyle(const KvRxObject* vp) const = 0;
  virtual void setVisualStyle(KvRxObject* vp, KvDbStub* style) const = 0;
  virtual KvDbStub* background(const KvRxObject* vp) const = 0;
  virtual void setBackground(KvRxObject* vp, KvDbStub* background) const = 0;
  virtual bool isDefaultLightingOn(const KvRxObject*) const { return true; }
  virtual void setDefaultLightingOn(KvRxObject*, bool) const {}
  virtual LightingType defaultLightingType(const KvRxObject*) const { return KvGiViewportTraits::kTwoDistantLights; }
  virtual void setDefaultLightingType(KvRxObject*, LightingType) const {}
  virtual void frozenLayers(const KvRxObject*, KvArray<KvDbStub*>& layers) const { layers.clear(); }
  virtual void setFrozenLayers(KvRxObject*, const KvArray<KvDbStub*>&) const {}
  virtual KvDbStub* annotationScale(const KvRxObject*) const { return nullptr; }

  // --- its coordinate system. `database` counts for a view that belongs to none.
  virtual bool hasUcs(const KvRxObject*) const { return false; }
  virtual KvDb::OrthographicView orthoUcs(const KvRxObject*, const KvRxObject* /*database*/ = nullptr) const {
    return KvDb::kNonOrthoView;
  }
  virtual KvDbStub* ucsName(const KvRxObject*) const { return nullptr; }
  virtual void getUcs(const KvRxObject* vp, KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;
  virtual double elevation(const KvRxObject*) const { return 0; }
  virtual void setElevation(KvRxObject*, double) const {}
  virtual void setUcs(KvRxObject*, const KvGePoint3d& /*origin*/, const KvGeVector3d& /*xAxis*/,
                      const KvGeVector3d& /*yAxis*/) const {}
  // False when the view has not taken it: a name that is null, erased or of another drawing, say.
  virtual bool setUcs(KvRxObject*, KvDbStub* /*name*/) const { return false; }
  virtual bool setUcs(KvRxObject*, KvDb::OrthographicView, const KvRxObject* /*database*/ = nullptr) const {
    return false;
  }
  virtual void setUcs(KvRxObject* vp, const KvRxObject* source) const; // with its elevation; nothing when it has none

  // --- what there is to see, in eye coordinates, also beyond the field and the clip planes. False: nothing.
  virtual bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const = 0;
  // With what only a plot shows. extendOnly: `extents` only grows by that; isValid says whether it holds anything yet.
  virtual bool plotExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool extendOnly = false,
                           bool isValid = false, const KvGeMatrix3d* worldToEye = nullptr) const;
  // Fills the field with the block (null: viewExtents) times the factor. The field keeps its proportions and the view
  // the target that it stores. False, and nothing has changed, for a block that is empty or not finite.
  virtual bool zoomExtents(KvRxObject* vp, const KvGeBoundBlock3d* extents = nullptr, double factor = 1.02) const;

  // --- plotting
  virtual bool isPlotting(const KvRxObject*) const { return false; }
  virtual KvRxObjectPtr plotDataObject(const KvRxObject*, bool /*forWrite*/ = false) const { return nullptr; }
  virtual bool applyPlotSettings(KvRxObject* /*graphicsView*/, const KvRxObject* /*vp*/) const { return false; }

  // --- between drawings
  virtual KvRxObject* databaseOf(const KvRxObject*) const { return nullptr; }       // a graphics view belongs to none
  virtual KvDbStub* compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const; // what it can name for it, or null
};
using KvAbstractViewPEPtr = KvSmartPtr<KvAbstractViewPE>;

// The axes of eye coordinates, each of length 1. The up vector need not be perpendicular to the direction.
struct KvEyeAxes {
  KvEyeAxes(const KvGeVector3d& direction, const KvGeVector3d& upVector);
  KvGeVector3d x, y, z;
};
