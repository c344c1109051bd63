// KvGeLine2d: an unbounded line in the plane.
#pragma once

#include "KvGeLine.h"
#include "KvGePoint2d.h"

class KvGeMatrix3d;

class KvGeLine2d : public KvGeLine<KvGePoint2d, KvGeVector2d> {
public:
  using KvGeLine::KvGeLine;
  KvGeLine2d& transformBy(const KvGeMatrix3d& matrix); // in the XY plane
  void getPerpLine(const KvGePoint2d& point, KvGeLine2d& out) const { out.set(point, direction().perpVector()); }
  // Returns false and leaves `at` unchanged if the lines are parallel.
  bool intersectWith(const KvGeLine2d& line, KvGePoint2d& at, const KvGeTol& tol = KvGeContext::gTol) const;
};
