/*
 * Draws an entity through a vectorizer into a simplifier that gathers its lines as loops. The
 * constructor connects the two; `build` discards the former result, draws, and reports whether a
 * loop arose. Polylines and single faces end in `polylineOut`, which extends the last loop or
 * starts another. `counts` and `points` must grow together there, since the counts are what
 * divides the points into loops.
 */
#include "ClippingBoundaryBuilder.h"

#include "DbEntity.h"
#include "Gi/KvGiPolyline.h"
#include "Gs/KvGsViewImpl.h"

KvClippingBoundaryBuilder::KvClippingBoundaryBuilder() {
  m_loops.setDrawContext(&m_vectorizer);
  m_vectorizer.setDestGeometry(m_loops);
  m_vectorizer.setAlwaysVisible(true);
}

void KvClippingBoundaryBuilder::setView(const KvGsView* view) {
  m_viewDeviation.view = view;
  if (!KvGsViewImpl::cast(view).isNull()) m_loops.setDeviation(&m_viewDeviation);
}

double KvClippingBoundaryBuilder::ViewDeviation::deviation(KvGiDeviationType type, const KvGePoint3d& at) const {
  return KvGsViewImpl::cast(view)->deviation(type, at, true);
}

bool KvClippingBoundaryBuilder::build(const KvDbObjectId& clipEntity) {
  m_loops.counts.clear();
  m_loops.points.clear();
  if (const KvDbEntityPtr entity(clipEntity.openObject()); !entity.isNull()) m_vectorizer.draw(entity);
  return !m_loops.counts.isEmpty();
}

// The outline of a wide polyline is its centre line.
void KvClippingBoundaryBuilder::Loops::plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform,
                                                 KvUInt32 first, KvUInt32 end, const KvGeVector3d&) {
  std::vector<KvGiPolyline::Vertex> vertices(polyline.vertices.begin(), polyline.vertices.end());
  for (KvGiPolyline::Vertex& vertex : vertices) vertex.startWidth = vertex.endWidth = 0;
  KvGiPolyline thin = polyline;
  thin.vertices = vertices;
  KvGiGeometrySimplifier::plineProc(thin, transform, first, end, {});
}

void KvClippingBoundaryBuilder::Loops::polylineProc(Points points, const KvGeVector3d&, KvInt32) {
  polylineOut(static_cast<KvInt32>(points.size()), points.data());
}

// Only a single face has an outline.
void KvClippingBoundaryBuilder::Loops::meshProc(Points vertices, KvInt32 columns) {
  if (columns != 2 || vertices.size() != 4) return;
  // The corners come in rows of two, so the last two are swapped to walk around the face, and the
  // first is repeated to close it.
  const KvGePoint3d face[] = {vertices[0], vertices[1], vertices[3], vertices[2], vertices[0]};
  polylineOut(5, face);
}

void KvClippingBoundaryBuilder::Loops::polylineOut(KvInt32 count, const KvGePoint3d* line) {
  if (count < 2) return;
  // A closed line starts its own loop even where the last one ended. Joining drops the shared
  // point: 5 points and a line of 3 make 7.
  const bool isContinued = !counts.isEmpty() && line[0].isEqualTo(points.last()) && !line[0].isEqualTo(line[count - 1]);
  if (isContinued)
    counts.last() += count - 1;
  else
    counts.push_back(count);
  for (KvInt32 i = isContinued ? 1 : 0; i < count; ++i) points.push_back(line[i]);
}
