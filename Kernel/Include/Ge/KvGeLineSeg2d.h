// KvGeLineSeg2d: a line segment in the plane.
#pragma once

#include "KvGePoint2d.h"

class KvGeLine2d;

class KvGeLineSeg2d {
public:
  KvGeLineSeg2d() = default;
  KvGeLineSeg2d(const KvGePoint2d& start, const KvGePoint2d& end) : m_start(start), m_end(end) {}
  void set(const KvGePoint2d& start, const KvGePoint2d& end) { *this = KvGeLineSeg2d(start, end); }

  KvGePoint2d startPoint() const { return m_start; }
  KvGePoint2d endPoint() const { return m_end; }
  double length() const { return m_start.distanceTo(m_end); }
  double distanceTo(const KvGePoint2d& p) const;
  // The intersection may lie up to equalPoint beyond the ends. A segment of zero length intersects a line through its
  // point. Returns false and leaves `at` unchanged if there is no intersection.
  bool intersectWith(const KvGeLine2d& line, KvGePoint2d& at, const KvGeTol& tol = KvGeContext::gTol) const;

private:
  KvGePoint2d m_start, m_end;
};
