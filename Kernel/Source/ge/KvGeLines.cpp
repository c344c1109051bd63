// Lines and segments, and their intersections.
#include "Ge/KvGeLine2d.h"
#include "Ge/KvGeLine3d.h"
#include "Ge/KvGeLineSeg2d.h"
#include "Ge/KvGeMatrix3d.h"
#include <algorithm>

KvGeLine3d& KvGeLine3d::transformBy(const KvGeMatrix3d& matrix) {
  set(matrix * pointOnLine(), matrix * direction());
  return *this;
}

KvGeLine2d& KvGeLine2d::transformBy(const KvGeMatrix3d& matrix) {
  set((matrix * KvGePoint3d(pointOnLine(), 0)).convert2d(), (matrix * KvGeVector3d(direction(), 0)).convert2d());
  return *this;
}

bool KvGeLine2d::intersectWith(const KvGeLine2d& line, KvGePoint2d& at, const KvGeTol& tol) const {
  // A vector perpendicular to the other line, so that the dot product below vanishes when the two
  // lines are parallel.
  const KvGeVector2d across = line.direction().perpVector();
  const double sine = direction().dotProduct(across);
  // Written as a negated comparison so that NaN is rejected too; the output point is then left
  // unchanged.
  if (!(std::fabs(sine) > tol.equalVector())) return false;
  // Solves for the step along this line that leaves no distance across the other. From (0,0) along
  // (1,0), a vertical line through (3,-1) gives step 3 and the point (3,0).
  at = pointOnLine() + direction() * ((line.pointOnLine() - pointOnLine()).dotProduct(across) / sine);
  return true;
}

double KvGeLineSeg2d::distanceTo(const KvGePoint2d& p) const {
  KvGeVector2d direction = m_end - m_start;
  const double length = direction.normalizeGetLength();
  // Clamping makes the nearer end point count beyond the segment: for (0,0) to (10,0), the point
  // (13,4) gives 10 and distance 5.
  const double along = length > 0 ? std::clamp((p - m_start).dotProduct(direction), 0.0, length) : 0;
  return p.distanceTo(m_start + direction * along);
}

bool KvGeLineSeg2d::intersectWith(const KvGeLine2d& line, KvGePoint2d& at, const KvGeTol& tol) const {
  // A segment shorter than the tolerance has no usable direction and is treated as a point.
  if (m_start.isEqualTo(m_end, tol)) {
    if (line.direction().isZeroLength() || !(line.distanceTo(m_start) <= tol.equalPoint())) return false;
    at = m_start;
    return true;
  }
  KvGePoint2d crossing;
  if (!KvGeLine2d(m_start, m_end - m_start).intersectWith(line, crossing, tol)) return false;
  if (!(distanceTo(crossing) <= tol.equalPoint())) return false;
  at = crossing;
  return true;
}
