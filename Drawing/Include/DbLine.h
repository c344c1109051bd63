// KvDbLine: a straight line between two points. The normal is the direction of its thickness.
#pragma once

#include "DbPlanarEntity.h"

class KvDbLine : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbLine, KvDbLineImpl);

  KvGePoint3d startPoint() const;
  void setStartPoint(const KvGePoint3d& point);
  KvGePoint3d endPoint() const;
  void setEndPoint(const KvGePoint3d& point);

  // One of the planes that contain the line.
  KvResult getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const override;

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
};

using KvDbLinePtr = KvSmartPtr<KvDbLine>;
