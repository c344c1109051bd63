// KvGePlane: an unbounded plane, stored as a point on it and its unit normal.
#pragma once

#include "KvGePoint3d.h"

class KvGeLine3d;

class KvGePlane {
public:
  static const KvGePlane kXYPlane, kYZPlane, kZXPlane;

  constexpr KvGePlane() = default; // the XY plane
  KvGePlane(const KvGePoint3d& point, const KvGeVector3d& normal) { set(point, normal); }
  KvGePlane& set(const KvGePoint3d& point, const KvGeVector3d& normal); // a zero normal is replaced by the Z axis

  constexpr KvGePoint3d pointOnPlane() const { return m_point; }
  constexpr KvGeVector3d normal() const { return m_normal; }
  // Returns the object coordinate system (OCS) of the plane, as defined by the file formats.
  void getCoordSystem(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;

  KvGePlane& transformBy(const KvGeMatrix3d& matrix); // the normal stays perpendicular, even if the matrix shears
  double signedDistanceTo(const KvGePoint3d& p) const { return (p - m_point).dotProduct(m_normal); }
  // Returns false and leaves `at` unchanged if the line is parallel to the plane or lies in it.
  bool intersectWith(const KvGeLine3d& line, KvGePoint3d& at, const KvGeTol& tol = KvGeContext::gTol) const;

private:
  constexpr explicit KvGePlane(const KvGeVector3d& unitNormal) : m_normal(unitNormal) {}

  KvGePoint3d m_point;
  KvGeVector3d m_normal{0, 0, 1};
};

inline constexpr KvGePlane KvGePlane::kXYPlane{KvGeVector3d::kZAxis};
inline constexpr KvGePlane KvGePlane::kYZPlane{KvGeVector3d::kXAxis};
inline constexpr KvGePlane KvGePlane::kZXPlane{KvGeVector3d::kYAxis};
