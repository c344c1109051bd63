// KvGeEllipArc3d: an ellipse or an elliptical arc, defined by the points center + a cos t + b sin t. The vectors a and
// b need not be perpendicular, so every affine transform is exact; the major and minor axes are not stored.
#pragma once

#include "KvGeExtents3d.h"
#include "KvArray.h"
#include <numbers>

class KvGeCircArc3d;

class KvGeEllipArc3d {
public:
  KvGeEllipArc3d() = default; // the unit circle
  KvGeEllipArc3d(const KvGePoint3d& center, const KvGeVector3d& a, const KvGeVector3d& b, double startAng = 0,
                 double endAng = 2 * std::numbers::pi)
      : m_center(center), m_a(a), m_b(b), m_startAng(startAng), m_endAng(endAng) {}
  explicit KvGeEllipArc3d(const KvGeCircArc3d& arc);

  KvGePoint3d center() const { return m_center; }
  KvGeVector3d a() const { return m_a; }
  KvGeVector3d b() const { return m_b; }
  double startAng() const { return m_startAng; }
  double endAng() const { return m_endAng; }
  KvGePoint3d evalPoint(double angle) const;
  KvGeExtents3d extents() const; // the exact bounding box

  KvGeEllipArc3d& transformBy(const KvGeMatrix3d& matrix);

  // Replaces the contents of `out` by points on the curve from the start to the end, both included, so close that no
  // chord is farther from the curve than the deviation. There are at least 2 points, at least 8 for each full turn, and
  // at most kMostSamplePoints. If the deviation is not positive and finite, a hundredth of the larger radius is used. A
  // full turn ends exactly at its first point.
  void getSamplePoints(double deviation, KvArray<KvGePoint3d>& out) const;
  static constexpr int kMostSamplePoints = 1024;

private:
  double largerRadius() const;

  KvGePoint3d m_center;
  KvGeVector3d m_a = KvGeVector3d::kXAxis, m_b = KvGeVector3d::kYAxis;
  double m_startAng = 0, m_endAng = 2 * std::numbers::pi;
};
