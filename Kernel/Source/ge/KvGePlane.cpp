/*
 * Represents a plane by a point and a unit normal, and derives its axes from the plane-to-world
 * matrix, so that both agree. Transforming goes through these axes, and set() normalises the
 * result again.
 */
#include "Ge/KvGePlane.h"
#include "Ge/KvGeLine3d.h"
#include "Ge/KvGeMatrix3d.h"

KvGePlane& KvGePlane::set(const KvGePoint3d& point, const KvGeVector3d& normal) {
  m_point = point;
  // A zero normal is replaced by the Z axis, so that the stored normal has a direction.
  m_normal = normal.isZeroLength(KvGeContext::gZeroTol) ? KvGeVector3d::kZAxis : normal.normal(KvGeContext::gZeroTol);
  return *this;
}

void KvGePlane::getCoordSystem(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const {
  KvGeVector3d zAxis;
  KvGeMatrix3d::planeToWorld(*this).getCoordSystem(origin, xAxis, yAxis, zAxis);
}

KvGePlane& KvGePlane::transformBy(const KvGeMatrix3d& matrix) {
  KvGePoint3d origin;
  KvGeVector3d x, y;
  getCoordSystem(origin, x, y);
  // The normal is rebuilt from transformed in-plane axes, as it does not stay perpendicular under
  // uneven scaling. Doubling x turns the normal (1,1,0) into the direction (1,2,0), not (2,1,0).
  const KvGeVector3d across = x.transformBy(matrix)
                                  .normal(KvGeContext::gZeroTol)
                                  .crossProduct(y.transformBy(matrix).normal(KvGeContext::gZeroTol));
  // What was in front of the plane stays in front of it, even if the matrix mirrors.
  return set(matrix * m_point, across.dotProduct(matrix * m_normal) < 0 ? -across : across);
}

bool KvGePlane::intersectWith(const KvGeLine3d& line, KvGePoint3d& at, const KvGeTol& tol) const {
  const double sine = line.direction().dotProduct(m_normal);
  // Rejects a line parallel to the plane, even one lying in it, and also NaN.
  if (!(std::fabs(sine) > tol.equalVector())) return false;
  at = line.pointOnLine() - line.direction() * (signedDistanceTo(line.pointOnLine()) / sine);
  return true;
}
