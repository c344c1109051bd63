/*
 * Turns the outline of a clip boundary into convex cells, each a list of half-spaces, and cuts
 * lines and polygons against them. The constructor reads the loops of points and makes one cell of
 * a single convex outline, or lets Decomposition slice other outlines into trapezoids that become
 * a cell each. Half-spaces are converted to output coordinates when they are added, so cutting
 * needs no transforms. The tolerance must be known before the box is made, and the depth limits
 * are added to the finished cells.
 */
#include "KvGiClipRegion.h"

#include "Ge/KvGeExtents2d.h"
#include <algorithm>
#include <cmath>
#include <map>

namespace {

using Loop = std::vector<KvGePoint2d>;

double cross(const KvGeVector2d& a, const KvGeVector2d& b) { return a.x * b.y - a.y * b.x; }

// An extended boundary holds its loops one after another in a single array: counts {4, 3} over
// seven points give points 0 to 3 and 4 to 6. A count that is negative or exceeds the points that
// remain ends the reading, and the loops before it are kept.
std::vector<Loop> loopsOf(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other) {
  const auto loopOf = [](const KvArray<KvGePoint2d>& points) { return Loop(points.begin(), points.end()); };
  std::vector<Loop> loops;
  if (const auto* extended = dynamic_cast<const KvGiExtendedClipBoundary*>(other)) {
    const Loop all = loopOf(extended->points);
    size_t start = 0;
    for (const KvInt32 count : extended->counts) {
      if (count < 0 || size_t(count) > all.size() - start) break;
      loops.emplace_back(all.begin() + start, all.begin() + start + count);
      start += count;
    }
  } else if (const auto* inverted = dynamic_cast<const KvGiInvertedClipBoundary*>(other)) {
    loops.push_back(loopOf(inverted->points));
  } else {
    loops.push_back(loopOf(boundary.points));
  }
  // A loop of two points holds opposite corners of a rectangle: (0, 0) and (4, 2) become (0, 0),
  // (4, 0), (4, 2), (0, 2). Shorter loops enclose nothing and are dropped first.
  std::erase_if(loops, [](const Loop& loop) { return loop.size() < 2; });
  for (Loop& loop : loops)
    if (loop.size() == 2) loop = {loop[0], {loop[1].x, loop[0].y}, loop[1], {loop[0].x, loop[1].y}};
  return loops;
}

// Returns whether all turns go the same way and add up to one.
bool isConvex(const Loop& loop) {
  double turns = 0, least = 0, greatest = 0;
  const size_t count = loop.size();
  for (size_t i = 0; i < count; ++i) {
    const KvGeVector2d in = loop[(i + 1) % count] - loop[i], out = loop[(i + 2) % count] - loop[(i + 1) % count];
    // The signed angle of the turn. A square adds up to four times pi / 2, while a five-pointed
    // star goes round twice and is refused by the sum, although all its turns have one sign.
    const double turn = std::atan2(cross(in, out), in.dotProduct(out));
    turns += turn;
    least = std::min(least, turn);
    greatest = std::max(greatest, turn);
  }
  return (least >= 0 || greatest <= 0) && std::abs(std::abs(turns) - 6.283185307179586) < 1e-6;
}

// --- cutting a region with any outline into trapezoids that are bounded by two edges, and below and above by
// horizontal lines

struct Edge {
  KvGePoint2d low, high;
  double x = 0; // at the middle of the strip that is being cut
  double xAt(double y) const {
    // The ends are returned exactly, so edges that share a corner agree there and rounding does
    // not make them seem to cross.
    if (y == low.y || y == high.y) return y == low.y ? low.x : high.x;
    return low.x + (high.x - low.x) * ((y - low.y) / (high.y - low.y));
  }
};

struct Trapezoid {
  const Edge *left, *right; // null: unbounded
  double low, high;
};

// Sweeps upwards over the heights of all points. Between two neighbouring heights no edge starts
// or ends, so a strip needs only the left-to-right order of its edges. Pairing them alternately as
// left and right sides applies the even-odd rule, which makes holes of nested loops.
class Decomposition {
public:
  Decomposition(const std::vector<Loop>& loops, bool isInverted) : m_isInverted(isInverted) {
    std::vector<double> heights;
    for (const Loop& loop : loops)
      for (size_t i = 0; i < loop.size(); ++i) {
        const KvGePoint2d a = loop[i], b = loop[i + 1 < loop.size() ? i + 1 : 0];
        if (!std::isfinite(a.x) || !std::isfinite(a.y)) continue;
        heights.push_back(a.y);
        if (a.y != b.y && std::isfinite(b.x) && std::isfinite(b.y))
          m_edges.push_back(a.y < b.y ? Edge{a, b} : Edge{b, a});
      }
    std::ranges::sort(heights);
    heights.erase(std::unique(heights.begin(), heights.end()), heights.end());
    // Sorting must be finished before addresses of edges are taken, since `crossing` and the
    // trapezoids point into this vector.
    std::ranges::sort(m_edges, {}, [](const Edge& edge) { return edge.low.y; });

    if (heights.empty()) return;
    bottom = top = heights.front();
    std::vector<Edge*> crossing;
    size_t next = 0;
    for (size_t i = 0; i + 1 < heights.size() && top == heights[i]; ++i) {
      std::erase_if(crossing, [&](const Edge* edge) { return edge->high.y <= heights[i]; });
      for (; next < m_edges.size() && m_edges[next].low.y <= heights[i]; ++next) crossing.push_back(&m_edges[next]);
      top = addStrip(crossing, heights[i], heights[i + 1]);
    }
    finishGrowing(top);
  }
  const std::vector<Trapezoid>& trapezoids() const { return m_done; }
  double bottom = 0, top = 0;

private:
  // Edges of damaged outlines may cross. The strip is then divided at the crossing. Returns `high`, or if there are too
  // many crossings, the height at which the outline ends.
  double addStrip(std::vector<Edge*>& edges, double low, double high) {
    // The stack holds the upper ends of what is still to be done. For a strip from 0 to 10 with a
    // crossing at 4 it becomes {10, 4}: the part from 0 to 4 is finished first, then 4 to 10 with
    // the edges sorted anew at its own middle.
    std::vector<double> tops{high};
    while (!tops.empty()) {
      const double top = tops.back(), middle = low + (top - low) / 2;
      for (Edge* edge : edges) edge->x = edge->xAt(middle);
      std::ranges::sort(edges, {}, &Edge::x);
      if (const double y = crossingIn(edges, low, top); y > low && y < top) {
        if (++m_numCrossings <= kMostCrossings) {
          tops.push_back(y);
          continue;
        }
        // With few trapezoids, rounding has made it find one crossing again and again.
        if (m_done.size() > kMostCrossings) return low;
      }
      addTrapezoids(edges, low, top);
      low = top;
      tops.pop_back();
    }
    return low;
  }

  // Returns where two neighbours change places, or `low` if there are none.
  static double crossingIn(const std::vector<Edge*>& edges, double low, double high) {
    for (size_t i = 0; i + 1 < edges.size(); ++i) {
      // The edges are in order at the middle of the strip, so a negative distance at either end
      // means a crossing. Distances of -2 at height 0 and 3 at height 10 give 10 * (-2 / -5) = 4.
      // The margin grows with the coordinates, so that edges that merely touch do not count.
      const double atLow = edges[i + 1]->xAt(low) - edges[i]->xAt(low);
      const double atHigh = edges[i + 1]->xAt(high) - edges[i]->xAt(high);
      const double rounding = 1e-12 * (std::abs(edges[i]->xAt(low)) + std::abs(edges[i]->xAt(high)));
      if (atLow < -rounding || atHigh < -rounding) return low + (high - low) * (atLow / (atLow - atHigh));
    }
    return low;
  }

  // Trapezoids between the same two edges as in the strip below become one.
  void addTrapezoids(const std::vector<Edge*>& edges, double low, double high) {
    Bottoms strip;
    const auto add = [&](const Edge* left, const Edge* right) {
      const bool isFlat = left && right && left->xAt(low) >= right->xAt(low) && left->xAt(high) >= right->xAt(high);
      if (isFlat) return;
      // A trapezoid that goes on is moved out of m_growing and keeps its old lower height. What is
      // left there has ended at `low`, so finishGrowing may run only after all pairs are added.
      const auto below = m_growing.extract({left, right});
      strip[{left, right}] = below ? below.mapped() : low;
    };
    // With edges 0 to 3 the pairs are 0-1 and 2-3. Inverted, they are the gaps: unbounded-0, 1-2
    // and 3-unbounded. An inverted strip without edges is kept whole.
    if (m_isInverted) add(nullptr, edges.empty() ? nullptr : edges.front());
    for (size_t i = m_isInverted; i + 1 < edges.size(); i += 2) add(edges[i], edges[i + 1]);
    if (m_isInverted && !edges.empty()) add(edges.back(), nullptr);
    finishGrowing(low);
    m_growing = std::move(strip);
  }

  void finishGrowing(double top) {
    for (const auto& [sides, bottom] : m_growing) m_done.push_back({sides.first, sides.second, bottom, top});
    m_growing.clear();
  }

  static constexpr int kMostCrossings = 10000;
  const bool m_isInverted;
  int m_numCrossings = 0;
  std::vector<Edge> m_edges;
  using Bottoms = std::map<std::pair<const Edge*, const Edge*>, double>;
  Bottoms m_growing; // the trapezoids that reach the top of the last strip, by their left and right edges
  std::vector<Trapezoid> m_done;
};

} // namespace

// --- building the cells

KvGiClipRegion::KvGiClipRegion(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                               const KvGeMatrix3d& fromClipSpace)
    : m_toClipSpace(fromClipSpace.inverse()) {
  const std::vector<Loop> loops = loopsOf(boundary, other);
  double greatest = 0;
  for (const Loop& loop : loops)
    for (const KvGePoint2d& point : loop) {
      const KvGePoint3d corner = fromClipSpace * KvGePoint3d(point, 0);
      greatest = std::max({greatest, std::abs(corner.x), std::abs(corner.y), std::abs(corner.z)});
    }
  // Relative to the largest coordinate, as the rounding of doubles is: an outline that reaches to
  // 1,000,000 gives 1e-7.
  m_tolerance = 1e-13 * greatest;

  const bool isInverted = other && other->type() == KvGiAbstractClipBoundary::kInverted;
  // Without a usable outline, one cell without sides remains, which keeps everything between the
  // depth limits.
  if (loops.empty())
    m_cells.emplace_back();
  else if (loops.size() == 1 && !isInverted && isConvex(loops[0]))
    addConvexCell(loops[0]);
  else
    addCells(loops, isInverted);
  for (std::vector<Cell>* cells : {&m_cells, &m_outerCells})
    for (Cell& cell : *cells) {
      if (boundary.frontClipping) addSide(cell, {0, 0, -1}, boundary.frontDistance);
      if (boundary.backClipping) addSide(cell, {0, 0, 1}, -boundary.backDistance);
    }
}

// The half-space is given in the coordinates of the outline.
void KvGiClipRegion::addSide(Cell& cell, const KvGeVector3d& normal, double offset) const {
  const auto along = [&](unsigned column) {
    return normal.x * m_toClipSpace(0, column) + normal.y * m_toClipSpace(1, column) +
           normal.z * m_toClipSpace(2, column);
  };
  const KvGeVector3d direction(along(0), along(1), along(2));
  // Dividing by the length makes Side::at() a true distance, which can be compared with
  // m_tolerance. A zero normal, as from an edge between equal points, adds no side.
  const double length = direction.length();
  if (length > 0) cell.push_back({direction / length, (along(3) + offset) / length});
}

// Keeps what lies to the left of the line from `start` to `end`.
void KvGiClipRegion::addEdge(Cell& cell, const KvGePoint2d& start, const KvGePoint2d& end) const {
  const KvGeVector2d inwards = (end - start).perpVector();
  addSide(cell, {inwards.x, inwards.y, 0}, -inwards.dotProduct(start.asVector()));
}

void KvGiClipRegion::addConvexCell(const std::vector<KvGePoint2d>& outline) {
  const size_t count = outline.size();
  double area = 0;
  // Twice the signed area, positive if the outline runs counterclockwise: the unit square gives 1
  // + 1 = 2. Clockwise edges are reversed, because addEdge keeps the left side.
  for (size_t i = 1; i + 1 < count; ++i) area += cross(outline[i] - outline[0], outline[i + 1] - outline[0]);
  Cell& cell = m_cells.emplace_back();
  for (size_t i = 0; i < count; ++i) {
    const KvGePoint2d &a = outline[i], &b = outline[(i + 1) % count];
    if (area > 0)
      addEdge(cell, a, b);
    else
      addEdge(cell, b, a);
  }
}

void KvGiClipRegion::addCells(const std::vector<std::vector<KvGePoint2d>>& loops, bool isInverted) {
  const Decomposition parts(loops, isInverted);
  for (const Trapezoid& part : parts.trapezoids()) {
    Cell& cell = m_cells.emplace_back();
    addSide(cell, {0, 1, 0}, -part.low);
    addSide(cell, {0, -1, 0}, part.high);
    if (part.left) addEdge(cell, part.left->high, part.left->low);
    if (part.right) addEdge(cell, part.right->low, part.right->high);
  }
  setBox(loops);
  // What lies wholly beyond one side of the box cannot touch the outline. If inverted, one cell
  // without sides keeps it in one piece instead of dividing it among the strips; otherwise
  // m_outerCells stays empty and it vanishes.
  if (!isInverted) return;
  m_outerCells.emplace_back();
  addSide(m_cells.emplace_back(), {0, -1, 0}, parts.bottom);
  addSide(m_cells.emplace_back(), {0, 1, 0}, -parts.top);
}

void KvGiClipRegion::setBox(const std::vector<std::vector<KvGePoint2d>>& loops) {
  KvGeExtents2d box;
  for (const Loop& loop : loops)
    for (const KvGePoint2d& point : loop)
      if (std::isfinite(point.x) && std::isfinite(point.y)) box.addPoint(point);
  if (!box.isValidExtents()) return;
  addSide(m_box, {1, 0, 0}, -box.minPoint().x);
  addSide(m_box, {-1, 0, 0}, box.maxPoint().x);
  addSide(m_box, {0, 1, 0}, -box.minPoint().y);
  addSide(m_box, {0, -1, 0}, box.maxPoint().y);
  for (Side& side : m_box) side.offset += m_tolerance; // so that they never cut off what a cell keeps
}

// --- cutting

const std::vector<KvGiClipRegion::Cell>& KvGiClipRegion::cellsFor(std::span<const KvGePoint3d> points) const {
  const auto isBeyond = [&](const Side& side) {
    // All points must be beyond the same side. A line from the left of the box to above it may
    // still cross the outline, so it is cut by m_cells.
    return std::ranges::all_of(points, [&](const KvGePoint3d& point) { return side.at(point) < -m_tolerance; });
  };
  return std::ranges::any_of(m_box, isBeyond) ? m_outerCells : m_cells;
}

bool KvGiClipRegion::isInside(const KvGePoint3d& point) const {
  return std::ranges::any_of(m_cells, [&](const Cell& cell) {
    return std::ranges::all_of(cell, [&](const Side& side) { return side.at(point) >= -m_tolerance; });
  });
}

// Returns false if the segment does not enter the cell.
bool KvGiClipRegion::spanIn(const Cell& cell, const KvGePoint3d& start, const KvGePoint3d& end, Span& span) const {
  span = {0, 1};
  for (const Side& side : cell) {
    const double a = side.at(start), b = side.at(end);
    const bool startsInside = a >= -m_tolerance, endsInside = b >= -m_tolerance;
    if (!startsInside && !endsInside) return false;
    // With distances a = -1 and b = 3 the side is crossed at -1 / (-1 - 3) = 0.25. Ends that no
    // side cuts stay exactly 0 and 1, on which cutLine relies.
    if (!startsInside) span.from = std::max(span.from, a / (a - b));
    if (!endsInside) span.to = std::min(span.to, a / (a - b));
  }
  return span.from < span.to;
}

void KvGiClipRegion::findSpans(const KvGePoint3d& start, const KvGePoint3d& end, std::vector<Span>& spans) const {
  constexpr double kGap = 1e-9; // between the spans in neighbouring cells, by rounding
  spans.clear();
  const KvGePoint3d ends[] = {start, end};
  for (const Cell& cell : cellsFor(ends))
    if (Span span; spanIn(cell, start, end, span)) spans.push_back(span);
  if (spans.size() < 2) return;
  // Neighbouring cells share borders, so a line through two of them gives spans such as 0 to 0.4
  // and 0.4 to 1. They are joined in place to 0 to 1.
  std::ranges::sort(spans, {}, &Span::from);
  size_t last = 0;
  for (size_t i = 1; i < spans.size(); ++i)
    if (spans[i].from <= spans[last].to + kGap)
      spans[last].to = std::max(spans[last].to, spans[i].to);
    else
      spans[++last] = spans[i];
  spans.resize(last + 1);
}

void KvGiClipRegion::cutLine(const Points& line, std::vector<Points>& parts) const {
  if (line.size() == 1) {
    if (isInside(line[0])) parts.push_back(line);
    return;
  }
  std::vector<Span> spans;
  bool isConnected = false; // the last part ends at the start of this segment
  for (size_t i = 0; i + 1 < line.size(); ++i) {
    const KvGePoint3d &start = line[i], &end = line[i + 1];
    findSpans(start, end, spans);
    for (const Span& span : spans) {
      // A new part begins unless this segment continues the last one. isConnected is set only
      // after this call has appended a part, so parts.back() is never one that the caller had
      // before.
      if (!isConnected || span.from > 0) parts.push_back({span.from > 0 ? start + (end - start) * span.from : start});
      parts.back().push_back(span.to < 1 ? start + (end - start) * span.to : end);
      isConnected = false;
    }
    isConnected = !spans.empty() && spans.back().to == 1;
  }
}

// Cuts off the part outside one side. A polygon that only touches the side from outside disappears.
void KvGiClipRegion::cutAt(const Side& side, Points& polygon) const {
  std::vector<double> depths;
  for (const KvGePoint3d& point : polygon) depths.push_back(side.at(point));
  const auto [least, greatest] = std::ranges::minmax(depths);
  if (least >= -m_tolerance) return;
  Points kept;
  for (size_t i = 0; i < polygon.size() && greatest > m_tolerance; ++i) {
    const size_t next = i + 1 < polygon.size() ? i + 1 : 0;
    const double a = depths[i], b = depths[next];
    // Points on the side count as inside and a crossing needs strictly opposite signs, so no point
    // is added twice. Depths of 2 and -6 put the crossing at 2 / 8 = 0.25 of the way.
    if (a >= 0) kept.push_back(polygon[i]);
    if ((a > 0 && b < 0) || (a < 0 && b > 0)) kept.push_back(polygon[i] + (polygon[next] - polygon[i]) * (a / (a - b)));
  }
  polygon.swap(kept);
}

void KvGiClipRegion::cutPolygon(const Points& polygon, std::vector<Points>& parts) const {
  for (const Cell& cell : cellsFor(polygon)) {
    Points part = polygon;
    for (const Side& side : cell) {
      // cutAt takes the least and greatest depth, for which it needs at least one point.
      if (part.empty()) break;
      cutAt(side, part);
    }
    if (part.size() >= 3) parts.push_back(std::move(part));
  }
}
