#include "Gi/KvGiPolyline.h"

#include <algorithm>
#include <cmath>

std::optional<KvGeCircArc3d> KvGiPolyline::arcOf(KvUInt32 segment) const {
  // The centre of a flatter arc is so far away that rounding errors would be larger than the height of the arc.
  constexpr double kFlattest = 1e-8;
  const double bulge = vertices[segment].bulge;
  if (!(std::abs(bulge) > kFlattest) || !std::isfinite(bulge)) return {};
  const KvGePoint3d start = startOf(segment);
  const KvGeVector3d chord = endOf(segment) - start, left(-chord.y, chord.x, 0);
  if (chord.isZeroLength(KvGeContext::gZeroTol)) return {};
  const KvGeVector3d toCenter = chord / 2 + left * ((1 / bulge - bulge) / 4);
  if (!std::isfinite(toCenter.length())) return {};
  return KvGeCircArc3d(start + toCenter, {0, 0, bulge > 0 ? 1.0 : -1.0}, -toCenter, toCenter.length(), 0,
                       4 * std::atan(std::abs(bulge)));
}

KvGeVector2d KvGiPolyline::directionOf(KvUInt32 segment) const {
  return (endOf(segment) - startOf(segment)).convert2d();
}

// From a vertex to the corner on the left of the segment. The corners of two segments are joined on the line that
// halves the angle between them.
KvGeVector2d KvGiPolyline::toLeftCorner(KvUInt32 segment, bool atEnd) const {
  constexpr double kFarthest = 4; // from the vertex, in halves of the width
  const KvGeVector2d along = directionOf(segment), left = along.perpVector().normal(KvGeContext::gZeroTol);
  const double width = atEnd ? vertices[segment].endWidth : vertices[segment].startWidth;
  const KvGeVector2d perpendicular = left * (width / 2);
  const KvUInt32 count = numSegments();
  if (!isClosed && segment == (atEnd ? count - 1 : 0)) return perpendicular;
  const KvUInt32 next = (segment + (atEnd ? 1 : count - 1)) % count;
  if (vertices[next].bulge != 0 || (atEnd ? vertices[next].startWidth : vertices[next].endWidth) != width)
    return perpendicular;
  const KvGeVector2d alongNext = directionOf(next), leftOfNext = alongNext.perpVector().normal(KvGeContext::gZeroTol);
  const double cosine = left.dotProduct(leftOfNext), distanceSqrd = 2 / (1 + cosine);
  const double shortest = std::min(along.length(), alongNext.length());
  const bool isJoined = distanceSqrd <= kFarthest * kFarthest && // also false if it is not a number
                        width / 2 * std::sqrt(std::max(distanceSqrd - 1, 0.0)) <= shortest;
  return isJoined && shortest > 0 ? (left + leftOfNext) * (width / 2 / (1 + cosine)) : perpendicular;
}

std::array<KvGePoint3d, 4> KvGiPolyline::cornersOf(KvUInt32 segment) const {
  const KvGePoint3d start = startOf(segment), end = endOf(segment);
  const KvGeVector3d atStart(toLeftCorner(segment, false), 0), atEnd(toLeftCorner(segment, true), 0);
  return {start + atStart, end + atEnd, end - atEnd, start - atStart};
}
