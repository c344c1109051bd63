// KvGiPolyline: a planar polyline with arcs and widths. It does not own its vertices.
#pragma once

#include "Ge/KvGeCircArc3d.h"
#include "KvTypes.h"
#include <array>
#include <optional>
#include <span>

struct KvGiPolyline {
  struct Vertex {      // and the segment that begins there
    KvGePoint2d point; // in the object coordinates of the normal
    double bulge = 0;  // the tangent of a quarter of the arc's angle; above 0 counter-clockwise
    double startWidth = 0, endWidth = 0;
  };
  std::span<const Vertex> vertices;
  bool isClosed = false;
  KvGeVector3d normal = KvGeVector3d::kZAxis;
  double elevation = 0;

  KvUInt32 numSegments() const { return vertices.size() < 2 ? 0 : KvUInt32(vertices.size()) - !isClosed; }

  // --- a segment in object coordinates
  KvGePoint3d startOf(KvUInt32 segment) const { return {vertices[segment].point, elevation}; }
  KvGePoint3d endOf(KvUInt32 segment) const { return startOf(segment + 1 < vertices.size() ? segment + 1 : 0); }
  // Returns the arc from the start to the end of a segment, whose normal points down if it is clockwise, or
  // std::nullopt for a straight segment.
  std::optional<KvGeCircArc3d> arcOf(KvUInt32 segment) const;
  // The corners of a wide straight segment, all around: on its left at the start and at the end, then on its right.
  // Where two such segments of the same width meet, they share their corners, unless the angle is very sharp.
  std::array<KvGePoint3d, 4> cornersOf(KvUInt32 segment) const;

private:
  KvGeVector2d directionOf(KvUInt32 segment) const;
  KvGeVector2d toLeftCorner(KvUInt32 segment, bool atEnd) const;
};
