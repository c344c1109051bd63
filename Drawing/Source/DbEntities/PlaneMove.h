// KvPlaneMove: how a matrix transforms the plane of a planar entity, from the old to the new object coordinates. The
// new normal points to the side to which the matrix moves the old one.
#pragma once

#include "Ge/KvGeMatrix3d.h"

class KvPlaneMove {
public:
  KvPlaneMove(const KvGeVector3d& normal, const KvGeMatrix3d& matrix);

  bool keepsAPlane() const { return m_keepsAPlane; } // if false, all other functions are meaningless
  bool keepsShapes() const;                          // whether circles remain circles
  bool isMirroring() const { return areaScale() < 0; }

  const KvGeVector3d& normal() const { return m_normal; }
  KvGePoint3d point(const KvGePoint3d& old) const { return m_toNew * old; }
  KvGeVector2d vector(const KvGeVector2d& old) const { return (m_toNew * KvGeVector3d(old, 0)).convert2d(); }
  double angle(double old) const { return vector({std::cos(old), std::sin(old)}).angle(); }
  double length(double old) const { return old * vector(KvGeVector2d::kXAxis).length(); } // only if shapes are kept
  double widthAcross(const KvGeVector2d& direction, double old) const;
  double thickness(double old) const { return old * m_toNew(2, 2); }

private:
  double areaScale() const { return m_toNew(0, 0) * m_toNew(1, 1) - m_toNew(0, 1) * m_toNew(1, 0); }

  KvGeVector3d m_normal;
  KvGeMatrix3d m_toNew;
  bool m_keepsAPlane;
};

// Whether the matrix is affine and all its elements are finite.
bool kvdbIsFitForEntities(const KvGeMatrix3d& matrix);
