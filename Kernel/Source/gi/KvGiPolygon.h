// Calculations with polygons, whose last side leads back to the first corner.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"
#include <span>

// Perpendicular to the polygon, and as long as twice its area.
inline KvGeVector3d kvgiAreaVector(std::span<const KvGePoint3d> polygon) {
  KvGeVector3d sum;
  for (size_t i = 1; i + 1 < polygon.size(); ++i)
    sum += (polygon[i] - polygon[0]).crossProduct(polygon[i + 1] - polygon[0]);
  return sum;
}

// Returns whether a ray from the point to the right crosses the side from a to b. A point is inside if its ray crosses
// an odd number of sides.
inline bool kvgiRayCrosses(const KvGePoint2d& point, const KvGePoint2d& a, const KvGePoint2d& b) {
  return (a.y > point.y) != (b.y > point.y) && point.x < a.x + (b.x - a.x) * ((point.y - a.y) / (b.y - a.y));
}
