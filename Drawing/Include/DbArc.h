// KvDbArc: a circular arc. It runs counter-clockwise about its normal from the start angle to the end angle. Setters
// throw eInvalidInput for values that are not finite.
#pragma once

#include "DbPlanarEntity.h"

class KvDbArc : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbArc, KvDbArcImpl);

  KvGePoint3d center() const;
  void setCenter(const KvGePoint3d& center);
  double radius() const;         // 1 in a new arc
  void setRadius(double radius); // throws eInvalidInput unless `radius` is positive

  // In radians. Equal angles yield a point; angles that differ by a multiple of 2 pi yield a full circle.
  double startAngle() const;
  void setStartAngle(double angle);
  double endAngle() const;
  void setEndAngle(double angle);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbArcPtr = KvSmartPtr<KvDbArc>;
