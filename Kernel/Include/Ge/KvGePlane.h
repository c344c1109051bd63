// KvGePlane: an unbounded plane, held as a point on it and its unit normal.
#pragma once

#include "KvGePoint3d.h"

class KvGeLine3d;

class KvGePlane {
public:
  static const KvGePlane kXYPlane, kYZPlane, kZXPlane;

  constexpr KvGePlane() = default; // the XY plane
  KvGePlane(const KvGePoint3d& point, const KvGeVector3d& normal) { set(point, normal); }
  KvGePlane& set(const KvGePoint3d& point, const KvGeVector3d& normal); // a zero normal counts as the Z axis

  constexpr KvGePoint3d pointOnPlane() const { return m_point; }
  constexpr KvGeVector3d normal() const { return m_normal; }
  // The object coordinate system that file formats give the plane.
  void getCoordSystem(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;

  KvGePlane& transformBy(const KvGeMatrix3d& matrix); // the normal stays perpendicular, also when the matrix shears
  double signedDistanceTo(const KvGePoint3d& p) const { return (p - m_point).dotProduct(m_normal); }
  // False, with `at` unchanged, when the line is parallel to the plane or lies in it.
  bool intersectWith(const KvGeLine3d& line, KvGePoint3d& at, const KvGeTol& tol = KvGeContext::gTol) const;

private:
  constexpr explicit KvGePlane(const KvGeVector3d& unitNormal) : m_normal(unitNormal) {}

  KvGePoint3d m_point;
  KvGeVector3d m_normal{0, 0, 1};
};

inline constexpr KvGePlane KvGePlane::kXYPlane{KvGeVector3d::kZAxis};
inline constexpr KvGePlane KvGePlane::kYZPlane{KvGeVector3d::kXAxis};
inline constexpr KvGePlane KvGePlane::kZXPlane{KvGeVector3d::kYAxis};
