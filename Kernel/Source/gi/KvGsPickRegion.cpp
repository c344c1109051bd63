/*
 * Decides how lines and polygons in device coordinates relate to a picked area or fence. The
 * constructor settles the shape and its bounding box once, and the queries only read them. Each
 * query splits the line into segments, discards what lies outside the box, and then compares the
 * segment with the edges of the region. Queries need a region that is not empty and lines with at
 * least one point.
 */
#include "KvGsPickRegion.h"

#include "KvGiPolygon.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr double kRounding = 1e-6; // pixels

double cross(const KvGeVector2d& a, const KvGeVector2d& b) { return a.x * b.y - a.y * b.x; }

// The distance of a point from the infinite line through a and b, positive on its left; 0 if they coincide.
double offsetFrom(const KvGePoint2d& a, const KvGePoint2d& b, const KvGePoint2d& point) {
  const KvGeVector2d along = b - a;
  const double length = along.length();
  return length > 0 ? cross(along, point - a) / length : 0;
}

bool areOnOneSide(double a, double b) { return (a > kRounding && b > kRounding) || (a < -kRounding && b < -kRounding); }

bool areApart(double a1, double a2, double b1, double b2) { // also true for what is not a number
  return !(std::max(a1, a2) + kRounding >= std::min(b1, b2) && std::max(b1, b2) + kRounding >= std::min(a1, a2));
}

// Collinear segments have offsets of 0 from each other, so only the ranges can tell (0,0)-(1,1)
// from (2,2)-(3,3).
bool doMeet(const KvGePoint2d& a, const KvGePoint2d& b, const KvGePoint2d& c, const KvGePoint2d& d) {
  return !areApart(a.x, b.x, c.x, d.x) && !areApart(a.y, b.y, c.y, d.y) &&
         !areOnOneSide(offsetFrom(a, b, c), offsetFrom(a, b, d)) &&
         !areOnOneSide(offsetFrom(c, d, a), offsetFrom(c, d, b));
}

// Calls `visit` with the ends of each segment until it returns true. A dot is a segment without length.
template<class Visit> bool anySegment(KvGsPickRegion::Points line, Visit visit) {
  // A single point still gets one round, with both ends at line[0].
  for (size_t i = 0; i + 1 < std::max<size_t>(line.size(), 2); ++i)
    if (visit(line[i].convert2d(), line[std::min(i + 1, line.size() - 1)].convert2d())) return true;
  return false;
}

} // namespace

bool kvgsIsInPolygon(const KvGePoint2d& point, KvGsPickRegion::Points polygon) {
  bool isInside = false;
  // Each crossed side flips the result: one crossing means inside, two mean outside. The last side
  // leads back to the first point.
  for (size_t i = 0; i < polygon.size(); ++i)
    isInside ^= kvgiRayCrosses(point, polygon[i].convert2d(), polygon[i + 1 < polygon.size() ? i + 1 : 0].convert2d());
  return isInside;
}

KvGsPickRegion::KvGsPickRegion(const KvGePoint2d* points, int numPoints, KvGsView::SelectionMode mode)
    : m_points(points, points + std::max(numPoints, 0)), m_isFence(mode == KvGsView::kFence) {
  // Corners (1,2) and (5,7) become (1,2), (5,2), (5,7), (1,7).
  if (m_points.size() == 2 && !m_isFence) {
    m_points = {points[0], {points[1].x, points[0].y}, points[1], {points[0].x, points[1].y}};
    m_isConvex = true;
  }
  if (isEmpty()) return;
  m_min = m_max = m_points[0];
  for (const KvGePoint2d& point : m_points) {
    m_min.set(std::min(m_min.x, point.x), std::min(m_min.y, point.y));
    m_max.set(std::max(m_max.x, point.x), std::max(m_max.y, point.y));
  }
}

template<class Visit> bool KvGsPickRegion::anyEdge(Visit visit) const {
  for (size_t i = 0; i + 1 < m_points.size(); ++i)
    if (visit(m_points[i], m_points[i + 1])) return true;
  // Only an area has an edge from the last point back to the first.
  return !m_isFence && visit(m_points.back(), m_points.front());
}

bool KvGsPickRegion::isNear(const KvGePoint2d& a, const KvGePoint2d& b) const {
  return !areApart(a.x, b.x, m_min.x, m_max.x) && !areApart(a.y, b.y, m_min.y, m_max.y);
}

bool KvGsPickRegion::isInside(const KvGePoint2d& point) const {
  if (!isNear(point, point)) return false;
  // The box is the area itself here, so the test above has already decided.
  if (m_isConvex) return true; // a rectangle
  bool isInside = false;
  (void)anyEdge([&](const KvGePoint2d& a, const KvGePoint2d& b) {
    isInside ^= kvgiRayCrosses(point, a, b);
    return false;
  });
  // Crossings alone leave points on the border undecided; they count as inside, within kRounding.
  return isInside || anyEdge([&](const KvGePoint2d& a, const KvGePoint2d& b) { return doMeet(a, b, point, point); });
}

bool KvGsPickRegion::touches(Points line) const {
  return anySegment(line, [this](const KvGePoint2d& a, const KvGePoint2d& b) {
    // A segment that lies wholly inside meets no edge, so its ends are tested too.
    return isNear(a, b) && ((!m_isFence && (isInside(a) || isInside(b))) ||
                            anyEdge([&](const KvGePoint2d& c, const KvGePoint2d& d) { return doMeet(a, b, c, d); }));
  });
}

bool KvGsPickRegion::contains(Points line) const {
  return !anySegment(line, [this](const KvGePoint2d& a, const KvGePoint2d& b) { return !containsSegment(a, b); });
}

bool KvGsPickRegion::containsSegment(const KvGePoint2d& a, const KvGePoint2d& b) const {
  if (!isInside(a) || !isInside(b)) return false;
  if (m_isConvex) return true;
  std::vector<double> cuts{0, 1}; // between them, the segment lies completely inside or outside
  (void)anyEdge([&](const KvGePoint2d& c, const KvGePoint2d& d) {
    const double atA = offsetFrom(c, d, a), atB = offsetFrom(c, d, b);
    // Offsets of 3 and -1 give a cut at 3 / 4 = 0.75. The divisor is not 0, because just one
    // offset is positive. Cuts beyond the ends of an edge only add pieces.
    if ((atA > 0) != (atB > 0)) cuts.push_back(atA / (atA - atB));
    return false;
  });
  std::ranges::sort(cuts);
  // In a U-shaped area both ends may lie in the arms while the middle of a piece lies outside.
  for (size_t i = 0; i + 1 < cuts.size(); ++i)
    if (!isInside(a + (b - a) * ((cuts[i] + cuts[i + 1]) / 2))) return false;
  return true;
}

// Without touching edges, one corner speaks for the whole area.
bool KvGsPickRegion::liesWithin(Points polygon) const { return !m_isFence && kvgsIsInPolygon(m_points[0], polygon); }
