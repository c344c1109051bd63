// Points and rectangles in device coordinates, usually pixels. A rectangle may be reversed: on a screen, where y points
// down, `min` is the lower left corner and has the greater y.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "KvTypes.h"

struct KvGsDCPoint {
  KvInt32 x = 0, y = 0;
  bool operator==(const KvGsDCPoint&) const = default;
};

template<class Point> struct KvGsRectangle {
  using Number = decltype(Point::x);
  KvGsRectangle() = default;
  KvGsRectangle(Number minX, Number minY, Number maxX, Number maxY) : min{minX, minY}, max{maxX, maxY} {}
  bool operator==(const KvGsRectangle&) const = default;

  Point min, max;
};

using KvGsDCRect = KvGsRectangle<KvGsDCPoint>;
using KvGsDCRectDouble = KvGsRectangle<KvGePoint2d>;

inline KvGsDCRectDouble kvgsExact(const KvGsDCRect& r) {
  return {double(r.min.x), double(r.min.y), double(r.max.x), double(r.max.y)};
}
// Halves are rounded away from zero, and numbers that are too large become the largest ones.
KvGsDCRect kvgsRounded(const KvGsDCRectDouble& rectangle);
