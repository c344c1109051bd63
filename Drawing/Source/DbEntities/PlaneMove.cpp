#include "PlaneMove.h"

#include <cmath>
#include <initializer_list>

bool kvdbIsFitForEntities(const KvGeMatrix3d& matrix) {
  for (const auto& row : matrix.entry)
    for (const double entry : row)
      if (!std::isfinite(entry)) return false;
  return matrix.isAffine();
}

KvPlaneMove::KvPlaneMove(const KvGeVector3d& normal, const KvGeMatrix3d& matrix) {
  const KvGeMatrix3d toWorld = matrix * KvGeMatrix3d::planeToWorld(normal);
  const KvGeTol& exact = KvGeContext::gZeroTol;
  m_normal = toWorld.getCsXAxis().normal(exact).crossProduct(toWorld.getCsYAxis().normal(exact));
  m_keepsAPlane = kvdbIsFitForEntities(matrix) && !m_normal.isZeroLength();
  m_normal.normalize();
  if (m_normal.dotProduct(toWorld.getCsZAxis()) < 0) m_normal = -m_normal;
  for (const unsigned i : {0u, 1u, 2u}) // removes rounding errors after a rotation by 90 degrees, and negative zeros
    if (std::abs(m_normal[i]) < 1e-15) m_normal[i] = 0;
  m_toNew = KvGeMatrix3d::worldToPlane(m_normal) * toWorld;
}

bool KvPlaneMove::keepsShapes() const {
  const KvGeVector2d x = vector(KvGeVector2d::kXAxis), y = vector(KvGeVector2d::kYAxis);
  return ((isMirroring() ? -x : x).perpVector() - y).length() <= 1e-9 * x.length();
}

double KvPlaneMove::widthAcross(const KvGeVector2d& direction, double old) const {
  const double along = vector(direction.normal(KvGeContext::gZeroTol)).length();
  return along > 0 ? old * std::abs(areaScale()) / along : length(old);
}
