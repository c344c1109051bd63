#include "Ge/KvGePlane.h"
#include "Ge/KvGeMatrix3d.h"

KvGePlane& KvGePlane::set(const KvGePoint3d& point, const KvGeVector3d& normal) {
  m_point = point;
  m_normal = normal.isZeroLength(KvGeContext::gZeroTol) ? KvGeVector3d::kZAxis : normal.normal(KvGeContext::gZeroTol);
  return *this;
}

void KvGePlane::getCoordSystem(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const {
  KvGeVector3d zAxis;
  KvGeMatrix3d::planeToWorld(*this).getCoordSystem(origin, xAxis, yAxis, zAxis);
}
