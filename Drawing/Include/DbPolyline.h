// KvDbPolyline: the lightweight polyline, a planar sequence of connected line and arc segments in one object. It
// explodes into lines and arcs.
//
//   KvDbPolylinePtr slot = KvDbPolyline::createObject();
//   slot->addVertex({0, 0});
//   slot->addVertex({10, 0}, 1);   // a semicircle to the next vertex
//   slot->addVertex({10, 4});
//   slot->addVertex({0, 4}, 1);
//   slot->setClosed(true);
#pragma once

#include "DbPlanarEntity.h"

class KvDbPolyline : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbPolyline, KvDbPolylineImpl);

  // --- vertices, in the object coordinate system of the normal (getEcs); they therefore move if the normal is changed.
  // Each vertex stores the bulge and the widths of the segment that begins there. The bulge is the tangent of a quarter
  // of the angle of the arc: 0 for a line, positive for a counter-clockwise arc. These functions throw
  // KvError_InvalidIndex for an invalid index, and eInvalidInput for values that are not finite and negative widths.
  KvUInt32 numVertices() const;
  void addVertex(const KvGePoint2d& point, double bulge = 0, double startWidth = 0, double endWidth = 0);
  void removeVertex(KvUInt32 index);
  KvGePoint2d pointAt(KvUInt32 index) const;
  void setPointAt(KvUInt32 index, const KvGePoint2d& point);
  double bulgeAt(KvUInt32 index) const;
  void setBulgeAt(KvUInt32 index, double bulge);
  double startWidthAt(KvUInt32 index) const;
  void setStartWidthAt(KvUInt32 index, double width);
  double endWidthAt(KvUInt32 index) const;
  void setEndWidthAt(KvUInt32 index, double width);

  // --- the polyline as a whole
  bool isClosed() const;
  void setClosed(bool isClosed);
  double elevation() const; // distance of the plane from the origin, along the normal
  void setElevation(double elevation);
  bool isLinetypeGenerated() const; // the linetype pattern continues across vertices instead of restarting
  void setLinetypeGenerated(bool isGenerated);

  using KvDbPlanarEntity::decomposeForSave;
  // Returns a KvDb2dPolyline for files up to AC1009, and null for newer versions, which store the polyline itself.
  KvDbObjectPtr decomposeForSave(KvDb::DwgVersion version, KvDbObjectId& replaceId, bool& exchangeXData) override;

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override;
};

using KvDbPolylinePtr = KvSmartPtr<KvDbPolyline>;
