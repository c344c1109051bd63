// The mesh of a location: pairs of a source point, in the drawing or its coordinate system, and a destination point, in
// longitude and latitude; and triangles between which points are interpolated.
#pragma once

#include "Ge/KvGeExtents2d.h"
#include "KvArray.h"
#include <array>
#include <functional>
#include <vector>

struct KvGeoMesh {
  using Points = KvArray<KvGePoint2d>;
  using Face = std::array<KvInt32, 3>; // the indexes of three pairs

  Points sources, destinations; // always of the same length
  KvArray<Face> faces;
};

struct KvGeoCircle {
  KvGePoint2d center;
  double squaredRadius = 0;
  bool contains(const KvGePoint2d& point) const { return squaredRadius >= (point - center).lengthSqrd(); }
};

// A triangle whose corners must all exist.
struct KvGeoTriangle {
  KvGeoTriangle(const KvArray<KvGePoint2d>& points, const KvGeoMesh::Face& face)
      : a(points[static_cast<KvUInt32>(face[0])]), b(points[static_cast<KvUInt32>(face[1])]),
        c(points[static_cast<KvUInt32>(face[2])]) {}
  KvGeoCircle circumcircle() const; // of radius 0 around the first corner if the corners lie on one line
  bool contains(const KvGePoint2d& point) const;
  KvGePoint2d map(const KvGePoint2d& point, const KvGeoTriangle& target) const; // linearly onto the other triangle

  KvGePoint2d a, b, c;
};

// Finds the triangle that contains a point, and interpolates between its corners.
class KvGeoMeshInterpolator {
public:
  KvGeoMeshInterpolator() = default;
  explicit KvGeoMeshInterpolator(const KvGeoMesh& mesh); // ignores triangles with corners that do not exist
  // Returns false, and leaves `out` unchanged, if no triangle contains the point.
  bool transform(const KvGePoint2d& in, KvGePoint2d& out, bool toDestination) const;

private:
  struct Face {
    KvGeoTriangle triangles[2]; // in the source and in the destination
    KvGeoCircle circles[2];
  };
  std::vector<Face> m_faces;
};

// Fills a mesh with pairs, so close together that interpolation agrees with `transform`, but at most 1000. It makes no
// triangles, since the pairs determine them.
void kvdbGenerateGeoMesh(const KvGeExtents2d& domain, const std::function<KvGePoint2d(const KvGePoint2d&)>& transform,
                         KvGeoMesh& mesh);
