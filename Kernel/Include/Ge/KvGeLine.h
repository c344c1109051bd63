// KvGeLine: the common template of KvGeLine2d and KvGeLine3d, an unbounded line. A line through two equal points has a
// zero direction: it intersects nothing, and distances are measured to its point.
#pragma once

#include "KvGeTol.h"

template<class Point, class Vector> class KvGeLine {
public:
  KvGeLine() = default; // the X axis
  KvGeLine(const Point& point, const Vector& direction) { set(point, direction); }
  KvGeLine(const Point& p1, const Point& p2) { set(p1, p2); }
  void set(const Point& point, const Vector& direction) {
    m_point = point;
    m_direction = direction.isZeroLength(KvGeContext::gZeroTol) ? Vector() : direction.normal(KvGeContext::gZeroTol);
  }
  void set(const Point& p1, const Point& p2) { set(p1, p1.isEqualTo(p2) ? Vector() : p2 - p1); }

  Point pointOnLine() const { return m_point; }
  Vector direction() const { return m_direction; } // unit length
  double distanceTo(const Point& p) const {
    const Vector offset = p - m_point;
    return (offset - m_direction * offset.dotProduct(m_direction)).length();
  }

private:
  Point m_point;
  Vector m_direction = Vector::kXAxis;
};
