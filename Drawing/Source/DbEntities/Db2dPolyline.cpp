/*
 * Implements a polyline whose vertices are entities of their own in a container, while the plane,
 * the elevation and the default widths belong to the polyline. Drawing, exploding and distorted
 * copies share one path: drawnVertices collects the points, and shapeOf adds the closed flag and
 * the plane. Default widths are copied into vertices that have none of their own, either on
 * appending or after reading the sequence from DXF. In files, the polyline's own fields come
 * before its vertices.
 */
#include "Db2dPolylineImpl.h"

#include "Database/DbDatabaseState.h"
#include "Gi/KvGiWorldDraw.h"
#include "Polylines.h"

KV_DB_DEFINE_OBJECT(KvDb2dPolyline, KvDbPlanarEntity);

// --- vertices

KvDbObjectId KvDb2dPolyline::appendVertex(KvDb2dVertex* vertex) {
  // The write access and the class of the vertex are checked before either object is changed.
  assertWriteEnabled(false, false);
  implOf<Impl>(this)->checkEntity(vertex);
  vertex->setPropertiesFrom(this); // throws if it is not open for write
  Impl* impl = writing<Impl>(this);
  // Widths set by the caller are kept. With defaults of 0.5, a vertex given only a start width of
  // 0.2 gets 0.2 and 0.5.
  writing<KvDb2dVertexImpl>(vertex)->takeDefaultWidths(impl->m_startWidth, impl->m_endWidth);
  return impl->append(vertex);
}

KvDbObjectIteratorPtr KvDb2dPolyline::vertexIterator() const { return reading<Impl>(this)->newIterator(); }

// Expects each entity in the container to be a KvDb2dVertex, as isValidSubentityClass demands, and
// opens its implementation for writing.
template<class Change> void KvDb2dPolylineImpl::forEachVertex(Change change) {
  KvEntityContainer::forEachEntity(
      [&](KvDbEntity* entity) { change(*writing<KvDb2dVertexImpl>(KvDb2dVertexPtr(KvDbEntityPtr(entity)))); });
}

std::vector<KvGiPolyline::Vertex> KvDb2dPolylineImpl::drawnVertices() const {
  std::vector<KvGiPolyline::Vertex> vertices;
  vertices.reserve(numEntries());
  for (const KvDbEntityPtr entity : KvDbEntityCollectionView(newIterator(), true, true)) {
    const KvDb2dVertexPtr vertex = KvDb2dVertex::cast(entity);
    if (vertex.isNull()) continue;
    const KvDb2dVertexImpl* impl = reading<KvDb2dVertexImpl>(vertex);
    // Control points only define the curve and do not lie on it, so they stay in the container but
    // are left out of the shape.
    if (!(impl->m_flags & KvDb2dVertexImpl::kIsControlPoint)) vertices.push_back(impl->m_vertex);
  }
  return vertices;
}

void KvDb2dPolyline::subClose() {
  KvDbPlanarEntity::subClose();
  if (kvdbMayComplete(this)) implOf<Impl>(this)->addSeqEndIfNotPresent();
}

// --- polyline

double KvDb2dPolyline::defaultStartWidth() const { return reading<Impl>(this)->m_startWidth; }
// Vertices appended earlier keep their widths, because the defaults were copied into them at that
// time.
void KvDb2dPolyline::setDefaultStartWidth(double width) { writing<Impl>(this)->m_startWidth = validWidth(width); }
double KvDb2dPolyline::defaultEndWidth() const { return reading<Impl>(this)->m_endWidth; }
void KvDb2dPolyline::setDefaultEndWidth(double width) { writing<Impl>(this)->m_endWidth = validWidth(width); }
double KvDb2dPolyline::elevation() const { return reading<Impl>(this)->m_elevation; }
// The vertices only have 2D points, so this moves all of them.
void KvDb2dPolyline::setElevation(double elevation) { writing<Impl>(this)->m_elevation = validNumber(elevation); }
KvDb2dPolyline::CurveType KvDb2dPolyline::curveType() const { return CurveType(reading<Impl>(this)->m_curveType); }
void KvDb2dPolyline::setCurveType(CurveType type) { writing<Impl>(this)->m_curveType = type; }
bool KvDb2dPolyline::isClosed() const { return reading<Impl>(this)->m_flags & Impl::kIsClosed; }

void KvDb2dPolyline::setClosed(bool isClosed) {
  KvInt16& flags = writing<Impl>(this)->m_flags;
  // The other bits are kept: clearing the closed bit of 129 leaves 128, the generated linetype.
  flags = static_cast<KvInt16>(isClosed ? flags | Impl::kIsClosed : flags & ~Impl::kIsClosed);
}

bool KvDb2dPolyline::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  draw->geometry().pline(impl->shapeOf(impl->drawnVertices()));
  return true;
}

KvResult KvDb2dPolyline::subExplode(KvArray<KvRxObjectPtr>& pieces) const {
  const Impl* impl = reading<Impl>(this);
  return kvdbExplodePolyline(this, impl->shapeOf(impl->drawnVertices()), pieces);
}

void KvDb2dPolylineImpl::transformBy(const KvGeMatrix3d& matrix) {
  // The move is built from the old normal, and the vertices need the old elevation. So both are
  // replaced only after the loop, the normal last.
  const KvPlaneMove move(m_normal, matrix);
  forEachVertex([&](KvDb2dVertexImpl& vertex) {
    kvdbMoveVertex(vertex.m_vertex, m_elevation, move);
    // Without the flag the tangent has no meaning, and is left alone.
    if (vertex.m_flags & KvDb2dVertexImpl::kHasTangent) vertex.m_tangent = move.angle(vertex.m_tangent);
  });
  m_startWidth = move.length(m_startWidth);
  m_endWidth = move.length(m_endWidth);
  // The new elevation is the height of the transformed plane origin, measured along the new
  // normal.
  m_elevation = move.point({0, 0, m_elevation}).z;
  takePlane(move);
}

// The result is a light polyline from the drawn vertices, so control points and the curve type are
// not carried over. The linetype flag is not part of the shape and has to be set separately.
KvDbEntityPtr KvDb2dPolylineImpl::distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const {
  const KvDbPolylinePtr light = kvdbPolylineLike(entity, shapeOf(drawnVertices()), move);
  light->setLinetypeGenerated(m_flags & kIsLinetypeGenerated);
  return light;
}

// --- writing and reading

void KvDb2dPolylineImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbPlanarEntityImpl::decomposeForSave(object, type, version);
  addSeqEndIfNotPresent(); // a file may not have contained one
}

void KvDb2dPolylineImpl::fileFields(KvDwgFields& file) {
  // The same calls read and write, so their order is the order in the file. The container's
  // fields, which lead to the vertices, come last.
  file(m_flags, m_curveType, m_startWidth, m_endWidth);
  file.thickness(m_thickness);
  file(m_elevation);
  file.extrusion(m_normal);
  file.isReading() ? dwgInFields(file.filer()) : dwgOutFields(file.filer());
}

void KvDb2dPolylineImpl::dxfOutSubclasses(KvDbDxfFiler* filer) const {
  wrSubclass(filer, L"AcDb2dPolyline");
  filer->wrInt16(66, 1);
  // Only z carries a value here. The reader likewise takes z and ignores x and y.
  filer->wrPoint3d(10, {0, 0, m_elevation});
  filer->wrDoubleOpt(39, m_thickness, 0);
  // Values of 0 may be left out, because the members start as 0 when the object is read.
  filer->wrInt16Opt(70, m_flags, 0);
  filer->wrDoubleOpt(40, m_startWidth, 0);
  filer->wrDoubleOpt(41, m_endWidth, 0);
  filer->wrInt16Opt(75, m_curveType, 0);
  wrNormal(filer, m_normal);
}

KvResult KvDb2dPolylineImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  KvGePoint3d origin;
  switch (groupCode) {
  case 10:
    filer->rdPoint3d(origin);
    m_elevation = origin.z;
    return eOk;
  case 40: m_startWidth = filer->rdDouble(); return eOk;
  case 41: m_endWidth = filer->rdDouble(); return eOk;
  case 70: m_flags = filer->rdInt16(); return eOk;
  case 75: m_curveType = filer->rdInt16(); return eOk;
  case 66: // vertices always follow
  case 71: // 71 to 74 are the sizes of a mesh
  case 72:
  case 73:
  case 74: return eOk;
  default: return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
}

// Fills in the widths that were missing in the file. If the default is 0.3, a vertex without group
// 40 starts with 0.3, but one with an explicit 0 keeps it. With both defaults at 0 there is
// nothing to do, since the widths of a vertex start as 0.
void KvDb2dPolylineImpl::sequenceEndRead() {
  if (m_startWidth == 0 && m_endWidth == 0) return;
  forEachVertex([this](KvDb2dVertexImpl& vertex) { vertex.takeDefaultWidths(m_startWidth, m_endWidth); });
}

KvResult KvDb2dPolyline::dxfIn(KvDbDxfFiler* filer) {
  const KvResult result = KvDbPlanarEntity::dxfIn(filer);
  if (result != eOk || !filer->isFile()) return result;
  // In a file, the vertices follow as separate objects, so they are read after the polyline's own
  // groups. The default widths can only be handed out once all of them are there.
  implOf<Impl>(this)->dxfIn(filer, L"VERTEX");
  implOf<Impl>(this)->sequenceEndRead();
  return eOk;
}

void KvDb2dPolyline::dxfOut(KvDbDxfFiler* filer) const {
  KvDbPlanarEntity::dxfOut(filer);
  implOf<Impl>(this)->dxfOut(filer);
}
