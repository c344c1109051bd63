// Clip boundaries: only the part of the geometry inside an outline and between two planes is drawn.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "KvArray.h"

// The matrix toClipSpace * inverse(inverseBlock) transforms points of the model into the coordinates of the outline.
struct KvGiClipBoundary {
  KvGeVector3d normal;
  KvGePoint3d origin;
  KvArray<KvGePoint2d> points; // two: opposite corners of a rectangle; more: a closed polygon
  KvGeMatrix3d toClipSpace, inverseBlock;
  double frontDistance = 0, backDistance = 0; // the greatest and the least z that is drawn
  bool frontClipping = false, backClipping = false;
  bool drawBoundary = false;
};

// An outline that is neither a rectangle nor a polygon.
class KvGiAbstractClipBoundary {
public:
  enum Type : int { kNormal = 0, kInverted = 1, kLoops = 2 };
  virtual ~KvGiAbstractClipBoundary() = default;
  virtual Type type() const { return kNormal; }
};

// Only the part outside the outline is drawn.
class KvGiInvertedClipBoundary : public KvGiAbstractClipBoundary {
public:
  Type type() const override { return kInverted; }
  KvArray<KvGePoint2d> points;
};
