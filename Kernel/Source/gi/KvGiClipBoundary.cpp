/*
 * Checks whether points can serve as a clip outline, and copies boundaries in their own class. An
 * outline is either two different points or a polygon with a real area whose edges do not cross;
 * all coordinates must be finite. The polygon's edges are collected while its area is added up,
 * then handed to a sweep along X that looks for crossings.
 */
#include "Gi/KvGiClipBoundary.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

namespace {

template<class Boundary> std::unique_ptr<KvGiAbstractClipBoundary> copyOf(const Boundary& boundary) {
  return std::make_unique<Boundary>(boundary);
}

struct Edge {
  KvGePoint2d start, end;
  double left() const { return std::min(start.x, end.x); }
  double right() const { return std::max(start.x, end.x); }
};

// Returns 1 or -1 for the side of the edge on which the point lies, or 0 if it lies on its line within rounding errors.
int sideOf(const Edge& edge, const KvGePoint2d& point) {
  const KvGeVector2d along = edge.end - edge.start, to = point - edge.start;
  const double first = along.x * to.y, second = along.y * to.x;
  // The tolerance grows with the products, so it suits large and small coordinates alike.
  const double sure = 8 * std::numeric_limits<double>::epsilon() * (std::abs(first) + std::abs(second));
  return first - second > sure ? 1 : first - second < -sure ? -1 : 0;
}

// Each edge must have its ends strictly on both sides of the other, so neighbours that share a
// vertex do not cross.
bool isCrossing(const Edge& a, const Edge& b) {
  return sideOf(a, b.start) * sideOf(a, b.end) < 0 && sideOf(b, a.start) * sideOf(b, a.end) < 0;
}

// Compares only edges that overlap along X.
bool hasCrossing(std::vector<Edge> edges) {
  std::ranges::sort(edges, {}, &Edge::left);
  // Points into edges, which must therefore not be reordered or resized after the sort.
  std::vector<const Edge*> open;
  for (const Edge& edge : edges) {
    std::erase_if(open, [&](const Edge* other) { return other->right() < edge.left(); });
    if (std::ranges::any_of(open, [&](const Edge* other) { return isCrossing(*other, edge); })) return true;
    open.push_back(&edge);
  }
  return false;
}

} // namespace

std::unique_ptr<KvGiAbstractClipBoundary> KvGiAbstractClipBoundary::clone() const { return copyOf(*this); }
std::unique_ptr<KvGiAbstractClipBoundary> KvGiInvertedClipBoundary::clone() const { return copyOf(*this); }
std::unique_ptr<KvGiAbstractClipBoundary> KvGiExtendedClipBoundary::clone() const { return copyOf(*this); }

bool KvGiClipBoundary::isValidOutline(std::span<const KvGePoint2d> points) {
  if (!std::ranges::all_of(points, [](const KvGePoint2d& p) { return std::isfinite(p.x) && std::isfinite(p.y); }))
    return false;
  if (points.size() <= 2) return points.size() == 2 && (points[0].x != points[1].x || points[0].y != points[1].y);

  std::vector<Edge> edges;
  double area = 0, greatest = 0;
  for (size_t i = 0; i < points.size(); ++i) {
    const Edge edge{points[i], points[i + 1 < points.size() ? i + 1 : 0]};
    // Measured from the first point, which preserves digits when the outline is far from the
    // origin.
    const KvGeVector2d a = edge.start - points[0], b = edge.end - points[0];
    // Adds up to twice the signed area: 8 for a square of side 2, or -8 if it runs clockwise.
    area += a.x * b.y - a.y * b.x;
    greatest = std::max(greatest, a.lengthSqrd());
    edges.push_back(edge);
  }
  constexpr double kRounding = 1e-14;
  return std::abs(area) > kRounding * greatest && !hasCrossing(std::move(edges));
}
