// KvDbArc: a part of a circle, counter-clockwise about its normal from the start angle to the end angle.
#pragma once

#include "DbPlanarEntity.h"

class KvDbArc : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbArc, KvDbArcImpl);

  KvGePoint3d center() const;
  void setCenter(const KvGePoint3d& center);
  double radius() const; // above 0; 1 in a new one
  void setRadius(double radius);

  // Equal angles leave a dot; angles a whole turn apart, a circle.
  double startAngle() const;
  void setStartAngle(double angle);
  double endAngle() const;
  void setEndAngle(double angle);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbArcPtr = KvSmartPtr<KvDbArc>;
