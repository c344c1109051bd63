// Clip boundaries: of what is drawn, only the part inside an outline and between two planes is kept.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "KvArray.h"

// A point p of the model lies at toClipSpace * inverse(inverseBlock) * p in the space of the outline.
struct KvGiClipBoundary {
  KvGeVector3d normal;
  KvGePoint3d origin;
  KvArray<KvGePoint2d> points; // two: opposite corners of a rectangle; more: a closed polygon
  KvGeMatrix3d toClipSpace, inverseBlock;
  double frontDistance = 0, backDistance = 0; // the greatest and the least z that is kept
  bool frontClipping = false, backClipping = false;
  bool drawBoundary = false;
};

// An outline of another kind than a rectangle or a polygon.
class KvGiAbstractClipBoundary {
public:
  enum Type : int { kNormal = 0, kInverted = 1, kLoops = 2 };
  virtual ~KvGiAbstractClipBoundary() = default;
  virtual Type type() const { return kNormal; }
};

// Keeps what lies outside of it.
class KvGiInvertedClipBoundary : public KvGiAbstractClipBoundary {
public:
  Type type() const override { return kInverted; }
  KvArray<KvGePoint2d> points;
};
