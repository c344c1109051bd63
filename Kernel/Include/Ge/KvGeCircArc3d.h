// KvGeCircArc3d: a circle or a circular arc. Angles are measured about the normal, starting at the reference vector.
#pragma once

#include "KvGePoint3d.h"
#include <numbers>

class KvGeCircArc3d {
public:
  KvGeCircArc3d() = default; // the unit circle
  KvGeCircArc3d(const KvGePoint3d& center, const KvGeVector3d& normal, const KvGeVector3d& refVec, double radius,
                double startAng = 0, double endAng = 2 * std::numbers::pi);
  // Sets the arc from start through middle to end. Returns false and changes nothing if the points lie on one line.
  bool set(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end);

  KvGePoint3d center() const { return m_center; }
  KvGeVector3d normal() const { return m_normal; } // unit length, like the reference vector
  KvGeVector3d refVec() const { return m_refVec; }
  double radius() const { return m_radius; }
  double startAng() const { return m_startAng; }
  double endAng() const { return m_endAng; }

private:
  KvGePoint3d m_center;
  KvGeVector3d m_normal = KvGeVector3d::kZAxis, m_refVec = KvGeVector3d::kXAxis;
  double m_radius = 1, m_startAng = 0, m_endAng = 2 * std::numbers::pi;
};
