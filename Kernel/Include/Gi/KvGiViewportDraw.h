// KvGiViewportDraw: what a drawable draws into if the result depends on the view.
#pragma once

#include "KvGiCommonDraw.h"

// Information about the view for drawables. This base class is a plan view of size 1 by 1.
class KvGiViewport {
public:
  virtual ~KvGiViewport() = default;
  virtual KvGeMatrix3d worldToEye() const { return {}; }
  KvGeMatrix3d eyeToWorld() const { return worldToEye().inverse(); }
  KvGeVector3d upVector() const { return eyeToWorld().getCsYAxis(); }
  virtual void corners(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const { // in drawing units of the view plane
    lowerLeft.set(-0.5, -0.5);
    upperRight.set(0.5, 0.5);
  }
  virtual KvDbStub* annotationScaleId() const { return nullptr; }
  virtual double linetypeScaleMultiplier() const { return 1; }
  virtual double millimeter() const { return 1; } // the length of 1 mm on paper, in drawing units
};

class KvGiViewportGeometry : public KvGiGeometry {
public:
  KV_DECLARE_MEMBERS(KvGiViewportGeometry);
};

class KvGiViewportDraw : public KvGiCommonDraw {
public:
  KV_DECLARE_MEMBERS(KvGiViewportDraw);
  virtual const KvGiViewport& viewport() const = 0;
  virtual KvDbStub* viewportObjectId() const = 0; // null if the view has no database object
  virtual KvGiViewportGeometry& geometry() const = 0;
};
