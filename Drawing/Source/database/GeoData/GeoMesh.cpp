/*
 * Maps points between two planes through a mesh of triangle pairs, and builds the points of such a
 * mesh from a given transform. KvGeoTriangle holds the geometry that both tasks share: the
 * circumcircle, the test for a point inside, and the affine map onto another triangle. The
 * interpolator prepares the usable faces once and then searches them for each point, in either
 * direction. The generator starts with two triangles over the domain and adds points while the
 * affine map misses the transform by too much.
 */
#include "GeoMesh.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

// Positive if v points to the left of u; its size is twice the area of the triangle they span.
double cross(const KvGeVector2d& u, const KvGeVector2d& v) { return u.x * v.y - u.y * v.x; }

} // namespace

// --- triangles

KvGeoCircle KvGeoTriangle::circumcircle() const {
  // Works relative to a. For (0, 0), (2, 0), (0, 2), d is 4 and toCenter is (8, 8), which gives
  // the centre (1, 1) and the squared radius 2.
  const KvGeVector2d u = b - a, v = c - a;
  const double d = cross(u, v);
  // Corners on one line have no circumcircle. The radius 0 keeps refine() from choosing such a
  // triangle.
  if (d == 0 || !std::isfinite(d)) return {a, 0};
  const KvGeVector2d toCenter(u.lengthSqrd() * v.y - v.lengthSqrd() * u.y, v.lengthSqrd() * u.x - u.lengthSqrd() * v.x);
  const KvGePoint2d center = a + toCenter * (0.5 / d);
  return {center, (a - center).lengthSqrd()};
}

bool KvGeoTriangle::contains(const KvGePoint2d& point) const {
  // The point must be on the same side of all three edges, so corners may run in either direction.
  const bool isLeft = cross(b - a, point - a) >= 0;
  return isLeft == (cross(a - c, point - c) >= 0) && isLeft == (cross(c - b, point - b) >= 0);
}

KvGePoint2d KvGeoTriangle::map(const KvGePoint2d& point, const KvGeoTriangle& target) const {
  // Solves w = s * u + t * v. With a = (0, 0), b = (2, 0), c = (0, 4) and the point (1, 1), t is 2
  // / 8 = 0.25 and s is 0.5. The same s and t are then applied to the edges of the target.
  const KvGeVector2d u = b - a, v = c - a, w = point - a;
  const double d = cross(u, v);
  const double t = d == 0 ? 0 : cross(u, w) / d;
  // Divides by a component of u that is not 0; if a and b coincide, s is 0.
  const double s = u.x != 0 ? (w.x - t * v.x) / u.x : u.y != 0 ? (w.y - t * v.y) / u.y : 0;
  return target.a + (target.b - target.a) * s + (target.c - target.a) * t;
}

// --- interpolation

KvGeoMeshInterpolator::KvGeoMeshInterpolator(const KvGeoMesh& mesh) {
  // An index must be valid in both lists, so the shorter one sets the limit. Faces with other
  // indices are left out.
  const auto count = static_cast<KvInt32>(std::min(mesh.sources.size(), mesh.destinations.size()));
  for (const KvGeoMesh::Face& face : mesh.faces) {
    if (!std::ranges::all_of(face, [count](KvInt32 i) { return 0 <= i && i < count; })) continue;
    const KvGeoTriangle source(mesh.sources, face), destination(mesh.destinations, face);
    m_faces.push_back({{source, destination}, {source.circumcircle(), destination.circumcircle()}});
  }
}

bool KvGeoMeshInterpolator::transform(const KvGePoint2d& in, KvGePoint2d& out, bool toDestination) const {
  const int from = toDestination ? 0 : 1;
  // The first face that fits wins. The circle test is not only a quick rejection: a face with
  // three equal corners would pass the triangle test for every point.
  const auto face = std::ranges::find_if(
      m_faces, [&](const Face& each) { return each.circles[from].contains(in) && each.triangles[from].contains(in); });
  if (face == m_faces.end()) return false;
  out = face->triangles[from].map(in, face->triangles[1 - from]);
  return true;
}

// --- generation: a Delaunay triangulation, refined at the centre of its largest circle until interpolation is exact
// there

namespace {

class Generator {
public:
  // The constructor does all the work. The transform is also called for the raised corner,
  // slightly outside the domain: for (0, 0) to (100, 100) that is (0, 100.1).
  Generator(const KvGeExtents2d& domain, const std::function<KvGePoint2d(const KvGePoint2d&)>& transform,
            KvGeoMesh& mesh)
      : m_domain(domain), m_transform(transform), m_mesh(mesh) {
    const KvGePoint2d low = domain.minPoint(), high = domain.maxPoint();
    const double raised = high.y + 0.001 * (high.y - low.y); // so that the four corners do not lie on one circle
    for (const KvGePoint2d& corner : {low, KvGePoint2d(high.x, low.y), high, KvGePoint2d(low.x, raised)}) add(corner);
    // Both triangles run counterclockwise, so their common edge is 2 to 0 in one and 0 to 2 in the
    // other. insert() depends on this.
    addTriangle({0, 1, 2});
    addTriangle({2, 3, 0});
    while (refine()) {
    }
  }

private:
  struct Triangle {
    KvGeoMesh::Face corners;
    KvGeoCircle circle;
  };
  using Edge = std::pair<KvInt32, KvInt32>;

  void add(const KvGePoint2d& point) {
    m_mesh.sources.append(point);
    m_mesh.destinations.append(m_transform(point));
  }
  void addTriangle(const KvGeoMesh::Face& corners) {
    m_triangles.push_back({corners, KvGeoTriangle(m_mesh.sources, corners).circumcircle()});
  }

  // Returns false if there is nothing to refine.
  bool refine() {
    constexpr KvUInt32 kMostPoints = 1000;
    constexpr double kSquaredTolerance = 1e-10;
    if (m_mesh.sources.size() >= kMostPoints) return false;
    const Triangle* largest = nullptr;
    for (const Triangle& each : m_triangles)
      if (each.circle.squaredRadius > (largest ? largest->circle.squaredRadius : 0) &&
          m_domain.contains(each.circle.center))
        largest = &each;
    if (!largest) return false;
    // A copy, because insert() erases triangles while it still uses the point.
    const KvGePoint2d point = largest->circle.center;
    // The centre can lie outside its own triangle: for (0, 0), (4, 0), (2, 1) it is (2, -1.5). The
    // prediction must come from the triangle that covers it.
    const auto around = std::ranges::find_if(m_triangles, [&](const Triangle& each) {
      return each.circle.contains(point) && KvGeoTriangle(m_mesh.sources, each.corners).contains(point);
    });
    if (around == m_triangles.end()) return false;
    const KvGePoint2d predicted =
        KvGeoTriangle(m_mesh.sources, around->corners).map(point, {m_mesh.destinations, around->corners});
    // The limit is a distance of 1e-5 in the destination plane. Written as a negation, the test
    // also stops the refinement if the distance is not a number.
    if (!((predicted - m_transform(point)).lengthSqrd() > kSquaredTolerance)) return false;
    insert(point);
    return true;
  }

  // All triangles whose circle contains the point are replaced by triangles between the point and their outline.
  void insert(const KvGePoint2d& point) {
    std::vector<Edge> outline;
    std::erase_if(m_triangles, [&](const Triangle& each) {
      if (!each.circle.contains(point)) return false;
      for (size_t i = 0; i < 3; ++i) {
        const Edge edge(each.corners[i], each.corners[(i + 1) % 3]);
        // Two neighbours run along their common edge in opposite directions.
        const auto common = std::ranges::find(outline, Edge(edge.second, edge.first));
        // An edge met for the second time lies inside the hole and is dropped. From {0, 1, 2} and
        // {2, 3, 0} the edges 0-1, 1-2, 2-3 and 3-0 remain, in their old direction, so the new
        // triangles are counterclockwise too.
        common == outline.end() ? outline.push_back(edge) : void(outline.erase(common));
      }
      return true;
    });
    // Must precede addTriangle(), which reads the new point to compute the circle.
    add(point);
    const auto last = static_cast<KvInt32>(m_mesh.sources.size()) - 1;
    for (const Edge& edge : outline) addTriangle({edge.first, edge.second, last});
  }

  const KvGeExtents2d m_domain;
  const std::function<KvGePoint2d(const KvGePoint2d&)>& m_transform;
  KvGeoMesh& m_mesh;
  std::vector<Triangle> m_triangles;
};

} // namespace

void kvdbGenerateGeoMesh(const KvGeExtents2d& domain, const std::function<KvGePoint2d(const KvGePoint2d&)>& transform,
                         KvGeoMesh& mesh) {
  // The generator appends its points and numbers the first four corners from 0, so the mesh has to
  // be empty.
  mesh = {};
  const Generator generator(domain, transform, mesh);
}
