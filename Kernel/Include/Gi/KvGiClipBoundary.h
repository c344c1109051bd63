// Clip boundaries: only the part of the geometry inside an outline and between two planes is drawn.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "KvArray.h"
#include <memory>
#include <span>

// The matrix toClipSpace * inverse(inverseBlock) transforms points of the model into the coordinates of the outline.
struct KvGiClipBoundary {
  KvGeVector3d normal;
  KvGePoint3d origin;
  KvArray<KvGePoint2d> points; // two: opposite corners of a rectangle; more: a closed polygon
  KvGeMatrix3d toClipSpace, inverseBlock;
  double frontDistance = 0, backDistance = 0; // the greatest and the least z that is drawn
  bool frontClipping = false, backClipping = false;
  bool drawBoundary = false;

  // Returns whether the points can be used as an outline: all of them finite; two different points, or at least three
  // that enclose an area and no edges that cross each other. Edges may touch, and may lie as close together as 1e-5.
  static bool isValidOutline(std::span<const KvGePoint2d> points);
};

// An outline that is neither a rectangle nor a polygon.
class KvGiAbstractClipBoundary {
public:
  enum Type : int { kNormal = 0, kInverted = 1, kLoops = 2 };
  virtual ~KvGiAbstractClipBoundary() = default;
  virtual Type type() const { return kNormal; }
  virtual std::unique_ptr<KvGiAbstractClipBoundary> clone() const;
};

// Only the part outside the outline is drawn.
class KvGiInvertedClipBoundary : public KvGiAbstractClipBoundary {
public:
  Type type() const override { return kInverted; }
  std::unique_ptr<KvGiAbstractClipBoundary> clone() const override;
  KvArray<KvGePoint2d> points;
};

// An outline of several closed loops. A point is inside if it is inside an odd number of them.
class KvGiExtendedClipBoundary : public KvGiAbstractClipBoundary {
public:
  Type type() const override { return kLoops; }
  std::unique_ptr<KvGiAbstractClipBoundary> clone() const override;
  KvArray<KvInt32> counts;     // of the points of each loop
  KvArray<KvGePoint2d> points; // of all loops
};
