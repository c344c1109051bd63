// KvSiShape: a part of space that can be tested against boxes. KvSi::Volume: what a camera sees, a pyramid that may be
// cut off by a near and a far plane.
#pragma once

#include "KvGeExtents3d.h"
#include "KvGeMatrix3d.h"
#include <array>
#include <memory>

class KvSiShape {
public:
  virtual ~KvSiShape() = default;
  // `planar` must be false: tests in a plane are not supported.
  virtual bool contains(const KvGeExtents3d& box, bool planar = false,
                        const KvGeTol& tol = KvGeContext::gTol) const = 0;
  // May also return true for a box that lies outside, near an edge of the shape.
  virtual bool intersects(const KvGeExtents3d& box, bool planar = false,
                          const KvGeTol& tol = KvGeContext::gTol) const = 0;
  virtual std::unique_ptr<KvSiShape> clone() const { return nullptr; }
  virtual void transformBy(const KvGeMatrix3d&) {}
};

namespace KvSi {

class Volume : public KvSiShape {
public:
  // The volume opens along `direction` if xAxis = direction x yAxis, and backwards if it is the opposite. The angles of
  // view are in radians; with xFovAsAspect, the first one is the ratio of width to height instead, and with
  // yFovAsAspect the second one. Both must not be set. The distances are measured from the eye along `direction`.
  Volume(const KvGePoint3d& eye, const KvGeVector3d& direction, const KvGeVector3d& yAxis, const KvGeVector3d& xAxis,
         double xFov, double yFov, bool xFovAsAspect, bool yFovAsAspect, bool hasNearPlane, double nearDistance,
         bool hasFarPlane, double farDistance);

  bool contains(const KvGeExtents3d& box, bool planar, const KvGeTol& tol) const override;
  bool intersects(const KvGeExtents3d& box, bool planar, const KvGeTol& tol) const override;
  std::unique_ptr<KvSiShape> clone() const override { return std::make_unique<Volume>(*this); }
  void transformBy(const KvGeMatrix3d& matrix) override;

private:
  struct Distances { // of the corners of a box from a plane; not negative inside
    double least = 0, greatest = 0;
  };
  struct Plane {
    Distances distancesOf(const KvGeExtents3d& box) const;
    KvGePoint3d point;
    KvGeVector3d normal; // inwards
    bool isEnabled = false;
  };
  bool isInside(const KvGeExtents3d& box, double Distances::*distance, const KvGeTol& tol) const;

  std::array<Plane, 6> m_planes; // four sides, near, far
};

} // namespace KvSi
