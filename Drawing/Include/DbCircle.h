// KvDbCircle: a whole circle.
#pragma once

#include "DbPlanarEntity.h"

class KvDbCircle : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbCircle, KvDbCircleImpl);

  KvGePoint3d center() const;
  void setCenter(const KvGePoint3d& center);
  double radius() const; // above 0; 1 in a new one
  void setRadius(double radius);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbCirclePtr = KvSmartPtr<KvDbCircle>;
