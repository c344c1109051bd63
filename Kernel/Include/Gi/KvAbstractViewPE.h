// KvAbstractViewPE: one interface for all kinds of views: named views, model-space viewports, viewports in layouts, and
// graphics views. It is a protocol extension of the view's class and has no data of its own: every function takes the
// view, `vp`.
//
//   const KvAbstractViewPEPtr camera(view);   // throws KvError_NotThatKindOfClass if `view` is no view
//   camera->setView(view, otherView);         // of any kind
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

  // --- position on the device, in fractions of its size
  virtual bool hasViewport(const KvRxObject*) const { return false; }
  virtual KvGePoint2d lowerLeftCorner(const KvRxObject*) const { return {0, 0}; }
  virtual KvGePoint2d upperRightCorner(const KvRxObject*) const { return {1, 1}; }
  virtual void setViewport(KvRxObject*, const KvGePoint2d& /*lowerLeft*/, const KvGePoint2d& /*upperRight*/) const {}

  // --- camera
  virtual KvGePoint3d target(const KvRxObject* vp) const = 0;
  virtual KvGeVector3d direction(const KvRxObject* vp) const = 0; // from the target to the eye; of any length but 0
  virtual KvGeVector3d upVector(const KvRxObject* vp) const = 0;
  virtual double viewTwist(const KvRxObject* vp) const = 0;
  virtual double fieldWidth(const KvRxObject* vp) const = 0;
  virtual double fieldHeight(const KvRxObject* vp) const = 0;
  virtual bool isPerspective(const KvRxObject* vp) const = 0;
  virtual double lensLength(const KvRxObject* vp) const = 0;
  virtual void setLensLength(KvRxObject* vp, double length) const = 0;
  // The vector from the stored target of the view, which plot windows refer to, to target(), in eye coordinates.
  virtual bool hasViewOffset(const KvRxObject*) const { return false; }
  virtual KvGeVector2d viewOffset(const KvRxObject*) const { return {}; }
  virtual void setView(KvRxObject* vp, const KvGePoint3d& target, const KvGeVector3d& direction,
                       const KvGeVector3d& upVector, double fieldWidth, double fieldHeight, bool isPerspective,
                       const KvGeVector2d& viewOffset = KvGeVector2d()) const = 0;
  // Copies the position, camera, clip planes, visual style, background and default lighting of another view, and within
  // one drawing also its frozen layers, but not its coordinate system. Throws KvError_NotThatKindOfClass if the source
  // is no view, and eNullPointer if it is null; then nothing is changed.
  virtual void setView(KvRxObject* vp, const KvRxObject* source) const;
  virtual KvGeMatrix3d eyeToWorld(const KvRxObject* vp) const;
  virtual KvGeMatrix3d worldToEye(const KvRxObject* vp) const;

  // --- clip planes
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

  // --- appearance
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

  // --- user coordinate system (UCS). `database` is used for views that do not belong to a database.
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
  // Return false if the view does not accept it, for example a named UCS that is null, erased or from another drawing.
  virtual bool setUcs(KvRxObject*, KvDbStub* /*name*/) const { return false; }
  virtual bool setUcs(KvRxObject*, KvDb::OrthographicView, const KvRxObject* /*database*/ = nullptr) const {
    return false;
  }
  // Copies the UCS of another view with its elevation. Changes nothing if the source has none.
  virtual void setUcs(KvRxObject* vp, const KvRxObject* source) const;

  // --- extents of what the view can show, in eye coordinates, including what lies outside its field and clip planes.
  // Return false if there is nothing.
  virtual bool viewExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents) const = 0;
  // Includes what is visible only in a plot. With `extendOnly`, only adds this to `extents`; `isValid` is whether
  // `extents` already has a value.
  virtual bool plotExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool extendOnly = false,
                           bool isValid = false, const KvGeMatrix3d* worldToEye = nullptr) const;
  // Fits the field of the view to the block (null: to viewExtents), enlarged by the factor. The field has the
  // proportions below, and the view keeps its stored target. Returns false and changes nothing if the block is empty or
  // not finite.
  virtual bool zoomExtents(KvRxObject* vp, const KvGeBoundBlock3d* extents = nullptr, double factor = 1.02) const;
  // Width / height: those of a graphics view on its device, and those that the field of any other view has already.
  virtual double proportions(const KvRxObject* vp) const { return fieldWidth(vp) / fieldHeight(vp); }

  // --- plotting
  virtual bool isPlotting(const KvRxObject*) const { return false; }
  virtual KvRxObjectPtr plotDataObject(const KvRxObject*, bool /*forWrite*/ = false) const { return nullptr; }
  virtual bool applyPlotSettings(KvRxObject* /*graphicsView*/, const KvRxObject* /*vp*/) const { return false; }

  // --- between drawings
  virtual KvRxObject* databaseOf(const KvRxObject*) const { return nullptr; } // null for a graphics view
  // Returns the object that the view can refer to in place of `id`, or null.
  virtual KvDbStub* compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const;
};
using KvAbstractViewPEPtr = KvSmartPtr<KvAbstractViewPE>;

// The axes of eye coordinates, each of length 1. The up vector need not be perpendicular to the direction.
struct KvEyeAxes {
  KvEyeAxes(const KvGeVector3d& direction, const KvGeVector3d& upVector);
  KvGeMatrix3d worldToEye(const KvGePoint3d& target) const;
  KvGeVector3d x, y, z;
};
