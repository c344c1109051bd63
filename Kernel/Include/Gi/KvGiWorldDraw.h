// KvGiWorldDraw: what a drawable draws into if it looks the same in every view.
//
//   bool subWorldDraw(KvGiWorldDraw* draw) const override {
//     draw->geometry().circle(m_center, m_radius, KvGeVector3d::kZAxis);
//     return true;
//   }
#pragma once

#include "KvGiCommonDraw.h"

class KvGiWorldGeometry : public KvGiGeometry {
public:
  KV_DECLARE_MEMBERS(KvGiWorldGeometry);
  virtual void setExtents(const KvGePoint3d corners[2]) = 0; // a box that is only added to calculated extents
  virtual void startAttributesSegment() = 0;                 // the attributes of a block reference follow
};

class KvGiWorldDraw : public KvGiCommonDraw {
public:
  KV_DECLARE_MEMBERS(KvGiWorldDraw);
  virtual KvGiWorldGeometry& geometry() const = 0;
};
