// KvDbPolyline: the light polyline, a flat row of lines and arcs in one object. It explodes into these.
//
//   KvDbPolylinePtr slot = KvDbPolyline::createObject();
//   slot->addVertex({0, 0});
//   slot->addVertex({10, 0}, 1);   // a half circle to the next one
//   slot->addVertex({10, 4});
//   slot->addVertex({0, 4}, 1);
//   slot->setClosed(true);
#pragma once

#include "DbPlanarEntity.h"

class KvDbPolyline : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbPolyline, KvDbPolylineImpl);

  // --- vertices, in the object coordinates of the normal (getEcs); they turn with it. Each has the bulge and the
  // widths of the segment that begins there. The bulge is the tangent of a quarter of the arc's angle: 0 straight,
  // above 0 counter-clockwise. An index without a vertex throws KvError_InvalidIndex.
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

  // --- the whole
  bool isClosed() const;
  void setClosed(bool isClosed);
  double elevation() const; // of its plane, along the normal
  void setElevation(double elevation);
  bool isLinetypeGenerated() const; // the pattern runs through the vertices, and does not begin anew at each
  void setLinetypeGenerated(bool isGenerated);

  using KvDbPlanarEntity::decomposeForSave;
  // Files up to AC1009 get a KvDb2dPolyline in its place.
  KvDbObjectPtr decomposeForSave(KvDb::DwgVersion version, KvDbObjectId& replaceId, bool& exchangeXData) override;

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override;
};

using KvDbPolylinePtr = KvSmartPtr<KvDbPolyline>;
