#include "Polylines.h"

#include "DbArc.h"
#include "DbLine.h"
#include "DbPolylineImpl.h"
#include "Ge/KvGeEllipArc3d.h"

namespace {

KvDbEntityPtr pieceOf(const KvGiPolyline& shape, KvUInt32 segment, const KvGeMatrix3d& toWorld) {
  const KvGePoint3d start = shape.startOf(segment), end = shape.endOf(segment);
  const std::optional<KvGeCircArc3d> bow = shape.arcOf(segment);
  if (!bow) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setNormal(shape.normal);
    line->setStartPoint(toWorld * start);
    line->setEndPoint(toWorld * end);
    return line;
  }
  const bool isClockwise = shape.vertices[segment].bulge < 0;
  const KvDbArcPtr arc = KvDbArc::createObject();
  arc->setNormal(shape.normal);
  arc->setCenter(toWorld * bow->center());
  arc->setRadius(bow->radius());
  arc->setStartAngle(((isClockwise ? end : start) - bow->center()).convert2d().angle());
  arc->setEndAngle(((isClockwise ? start : end) - bow->center()).convert2d().angle());
  return arc;
}

// Returns points on the segment, from its start to its end.
void samplePoints(const KvGiPolyline& shape, KvUInt32 segment, KvArray<KvGePoint3d>& points) {
  const std::optional<KvGeCircArc3d> bow = shape.arcOf(segment);
  points.resize(2);
  // The transformation may stretch the height of the arc more than its chord, so the tolerance is relative to the
  // height.
  if (bow) KvGeEllipArc3d(*bow).getSamplePoints(bow->radius() * (1 - std::cos(bow->endAng() / 2)) / 1000, points);
  points.first() = shape.startOf(segment);
  points.last() = shape.endOf(segment);
}

} // namespace

KvResult kvdbExplodePolyline(const KvDbEntity* source, const KvGiPolyline& shape, KvArray<KvRxObjectPtr>& pieces) {
  const KvGeMatrix3d toWorld = KvGeMatrix3d::planeToWorld(shape.normal);
  const KvUInt32 before = pieces.size();
  for (KvUInt32 i = 0; i < shape.numSegments(); ++i) {
    if (shape.startOf(i) == shape.endOf(i)) continue;
    const KvDbEntityPtr piece = pieceOf(shape, i, toWorld);
    piece->setPropertiesFrom(source);
    pieces.push_back(piece);
  }
  return pieces.size() > before ? eOk : eCannotExplode;
}

KvDbPolylinePtr kvdbPolylineLike(const KvDbEntity* source, const KvGiPolyline& shape, const KvPlaneMove& move) {
  const KvDbPolylinePtr polyline = KvDbPolyline::createObject();
  polyline->setPropertiesFrom(source);
  KvDbPolylineImpl* impl = implOf<KvDbPolylineImpl>(polyline);
  impl->m_normal = move.normal();
  impl->m_thickness = move.thickness(impl->m_thickness);
  impl->m_elevation = move.point({0, 0, shape.elevation}).z;
  impl->m_isClosed = shape.isClosed;
  KvArray<KvGePoint3d> points;
  for (KvUInt32 segment = 0; segment < shape.numSegments(); ++segment) {
    samplePoints(shape, segment, points);
    const KvGiPolyline::Vertex& vertex = shape.vertices[segment];
    const KvUInt32 numChords = points.size() - 1;
    for (KvUInt32 i = 0; i < numChords; ++i) {
      const auto widthAt = [&](double chords) {
        const double width = std::lerp(vertex.startWidth, vertex.endWidth, chords / numChords);
        return move.widthAcross((points[i + 1] - points[i]).convert2d(), width);
      };
      impl->m_vertices.push_back({move.point(points[i]).convert2d(), 0, widthAt(i), widthAt(i + 1)});
    }
  }
  if (shape.numSegments() < shape.vertices.size())
    impl->m_vertices.push_back({move.point({shape.vertices.back().point, shape.elevation}).convert2d()});
  return polyline;
}

void kvdbMoveVertex(KvGiPolyline::Vertex& vertex, double elevation, const KvPlaneMove& move) {
  vertex.point = move.point({vertex.point, elevation}).convert2d();
  if (move.isMirroring() && vertex.bulge != 0) vertex.bulge = -vertex.bulge;
  vertex.startWidth = move.length(vertex.startWidth);
  vertex.endWidth = move.length(vertex.endWidth);
}
