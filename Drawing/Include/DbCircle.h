// KvDbCircle: a circle. Setters throw eInvalidInput for values that are not finite.
#pragma once

#include "DbPlanarEntity.h"

class KvDbCircle : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbCircle, KvDbCircleImpl);

  KvGePoint3d center() const;
  void setCenter(const KvGePoint3d& center);
  double radius() const;         // 1 in a new circle
  void setRadius(double radius); // throws eInvalidInput unless `radius` is positive

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbCirclePtr = KvSmartPtr<KvDbCircle>;
