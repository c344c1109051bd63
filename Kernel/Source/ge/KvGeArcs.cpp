// Circular and elliptical arcs.
#include "Ge/KvGeCircArc3d.h"
#include "Ge/KvGeEllipArc3d.h"
#include "Ge/KvGeMatrix3d.h"
#include <algorithm>

namespace {
constexpr double kPi = std::numbers::pi;
}

KvGeCircArc3d::KvGeCircArc3d(const KvGePoint3d& center, const KvGeVector3d& normal, const KvGeVector3d& refVec,
                             double radius, double startAng, double endAng)
    : m_center(center), m_normal(normal.normal(KvGeContext::gZeroTol)), m_refVec(refVec.normal(KvGeContext::gZeroTol)),
      m_radius(radius), m_startAng(startAng), m_endAng(endAng) {}

bool KvGeCircArc3d::set(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end) {
  const KvGeVector3d u = middle - start, v = end - start, n = u.crossProduct(v);
  if (u.isZeroLength() || v.isZeroLength() || u.isParallelTo(v) || !std::isfinite(n.lengthSqrd())) return false;
  const KvGeVector3d toCenter =
      (n.crossProduct(u) * v.lengthSqrd() + v.crossProduct(n) * u.lengthSqrd()) / (2 * n.lengthSqrd());
  const KvGePoint3d center = start + toCenter;
  *this = KvGeCircArc3d(center, n, -toCenter, toCenter.length(), 0, (-toCenter).angleTo(end - center, n));
  return true;
}

KvGeEllipArc3d::KvGeEllipArc3d(const KvGeCircArc3d& arc)
    : KvGeEllipArc3d(arc.center(), arc.refVec() * arc.radius(), arc.normal().crossProduct(arc.refVec()) * arc.radius(),
                     arc.startAng(), arc.endAng()) {}

KvGePoint3d KvGeEllipArc3d::evalPoint(double angle) const {
  return m_center + m_a * std::cos(angle) + m_b * std::sin(angle);
}

KvGeExtents3d KvGeEllipArc3d::extents() const {
  KvGeExtents3d box;
  box.addPoint(evalPoint(m_startAng));
  box.addPoint(evalPoint(m_endAng));
  const auto [low, high] = std::minmax(m_startAng, m_endAng);
  // Each coordinate has its extremes at the angle `turning` and every half turn from it.
  for (unsigned axis = 0; axis < 3; ++axis) {
    const double turning = std::atan2(m_b[axis], m_a[axis]);
    const double first = turning + kPi * std::ceil((low - turning) / kPi);
    for (const double angle : {first, first + kPi})
      if (angle <= high) box.addPoint(evalPoint(angle));
  }
  return box;
}

KvGeEllipArc3d& KvGeEllipArc3d::transformBy(const KvGeMatrix3d& matrix) {
  m_center.transformBy(matrix);
  m_a.transformBy(matrix);
  m_b.transformBy(matrix);
  return *this;
}

double KvGeEllipArc3d::largerRadius() const { // of the ellipse, even if a and b are not its axes
  const double longest = std::max(m_a.length(), m_b.length());
  if (!(longest > 0)) return 0;
  const KvGeVector3d a = m_a / longest, b = m_b / longest;
  const double difference = a.lengthSqrd() - b.lengthSqrd();
  return longest * std::sqrt((a.lengthSqrd() + b.lengthSqrd() + std::hypot(difference, 2 * a.dotProduct(b))) / 2);
}

void KvGeEllipArc3d::getSamplePoints(double deviation, KvArray<KvGePoint3d>& out) const {
  const double relative = deviation > 0 && std::isfinite(deviation) ? deviation / largerRadius() : 0.01;
  const double step = std::min(2 * std::acos(std::max(1 - relative, -1.0)), kPi / 4);
  const double span = m_endAng - m_startAng, steps = std::ceil(std::fabs(span) / step - 1e-9);
  const int count = steps > 1 ? static_cast<int>(std::min(steps, kMostSamplePoints - 1.0)) : 1;

  out.clear();
  out.reserve(count + 1);
  for (int i = 0; i < count; ++i) out.push_back(evalPoint(m_startAng + span * i / count));
  const bool isFullTurn = std::fabs(std::fabs(span) - 2 * kPi) <= 1e-10;
  out.push_back(isFullTurn ? KvGePoint3d(out.first()) : evalPoint(m_endAng));
}
