// KvDbPoint: a point entity, drawn as a dot.
#pragma once

#include "DbPlanarEntity.h"

class KvDbPoint : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbPoint, KvDbPointImpl);

  KvGePoint3d position() const;
  void setPosition(const KvGePoint3d& position);
  double ecsRotation() const; // of the symbol that applications may draw instead of the dot
  void setEcsRotation(double angle);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
};

using KvDbPointPtr = KvSmartPtr<KvDbPoint>;
