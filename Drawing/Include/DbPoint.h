// KvDbPoint: a place that is marked with a dot.
#pragma once

#include "DbPlanarEntity.h"

class KvDbPoint : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbPoint, KvDbPointImpl);

  KvGePoint3d position() const;
  void setPosition(const KvGePoint3d& position);
  double ecsRotation() const; // of the sign that a program may show in place of the dot
  void setEcsRotation(double angle);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbPointPtr = KvSmartPtr<KvDbPoint>;
