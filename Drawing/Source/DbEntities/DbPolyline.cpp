#include "DbPolyline.h"

#include "Db2dPolylineImpl.h"
#include "DbPolylineImpl.h"
#include "Gi/KvGiWorldDraw.h"
#include "Polylines.h"
#include <algorithm>

KV_DB_DEFINE_OBJECT(KvDbPolyline, KvDbPlanarEntity);

// --- vertices

KvUInt32 KvDbPolylineImpl::checked(KvUInt32 index) const {
  if (index >= m_vertices.size()) throw KvError_InvalidIndex();
  return index;
}

namespace {
const KvGiPolyline::Vertex& vertexAt(const KvDbPolylineImpl* impl, KvUInt32 index) {
  return impl->m_vertices[impl->checked(index)];
}
KvGiPolyline::Vertex& changingAt(KvDbPolyline* polyline, KvUInt32 index) {
  implOf<KvDbPolylineImpl>(polyline)->checked(index);
  KvDbPolylineImpl* impl = writing<KvDbPolylineImpl>(polyline);
  return impl->m_vertices[impl->checked(index)]; // a reactor may have removed it
}
} // namespace

KvUInt32 KvDbPolyline::numVertices() const { return static_cast<KvUInt32>(reading<Impl>(this)->m_vertices.size()); }

void KvDbPolyline::addVertex(const KvGePoint2d& point, double bulge, double startWidth, double endWidth) {
  const Impl::Vertex vertex{validPoint(point), validNumber(bulge), validWidth(startWidth), validWidth(endWidth)};
  Impl* impl = writing<Impl>(this);
  impl->m_vertices.push_back(vertex);
  if (std::vector<KvInt32>& numbers = impl->m_vertexNumbers; !numbers.empty())
    numbers.resize(impl->m_vertices.size(), std::min(*std::ranges::max_element(numbers), INT32_MAX - 1) + 1);
}

void KvDbPolyline::removeVertex(KvUInt32 index) {
  implOf<Impl>(this)->checked(index);
  Impl* impl = writing<Impl>(this);
  impl->m_vertices.erase(impl->m_vertices.begin() + impl->checked(index));
  if (index < impl->m_vertexNumbers.size()) impl->m_vertexNumbers.erase(impl->m_vertexNumbers.begin() + index);
}

KvGePoint2d KvDbPolyline::pointAt(KvUInt32 index) const { return vertexAt(reading<Impl>(this), index).point; }
double KvDbPolyline::bulgeAt(KvUInt32 index) const { return vertexAt(reading<Impl>(this), index).bulge; }
double KvDbPolyline::startWidthAt(KvUInt32 index) const { return vertexAt(reading<Impl>(this), index).startWidth; }
double KvDbPolyline::endWidthAt(KvUInt32 index) const { return vertexAt(reading<Impl>(this), index).endWidth; }

void KvDbPolyline::setPointAt(KvUInt32 index, const KvGePoint2d& point) {
  changingAt(this, index).point = validPoint(point);
}
void KvDbPolyline::setBulgeAt(KvUInt32 index, double bulge) { changingAt(this, index).bulge = validNumber(bulge); }
void KvDbPolyline::setStartWidthAt(KvUInt32 index, double width) {
  changingAt(this, index).startWidth = validWidth(width);
}
void KvDbPolyline::setEndWidthAt(KvUInt32 index, double width) { changingAt(this, index).endWidth = validWidth(width); }

// --- polyline

bool KvDbPolyline::isClosed() const { return reading<Impl>(this)->m_isClosed; }
void KvDbPolyline::setClosed(bool isClosed) { writing<Impl>(this)->m_isClosed = isClosed; }
double KvDbPolyline::elevation() const { return reading<Impl>(this)->m_elevation; }
void KvDbPolyline::setElevation(double elevation) { writing<Impl>(this)->m_elevation = validNumber(elevation); }
bool KvDbPolyline::isLinetypeGenerated() const { return reading<Impl>(this)->m_isLinetypeGenerated; }
void KvDbPolyline::setLinetypeGenerated(bool isGenerated) { writing<Impl>(this)->m_isLinetypeGenerated = isGenerated; }

bool KvDbPolyline::subWorldDraw(KvGiWorldDraw* draw) const {
  draw->geometry().pline(reading<Impl>(this)->shape());
  return true;
}

KvResult KvDbPolyline::subExplode(KvArray<KvRxObjectPtr>& pieces) const {
  return kvdbExplodePolyline(this, reading<Impl>(this)->shape(), pieces);
}

void KvDbPolylineImpl::transformBy(const KvGeMatrix3d& matrix) {
  const KvPlaneMove move(m_normal, matrix);
  for (Vertex& vertex : m_vertices) kvdbMoveVertex(vertex, m_elevation, move);
  m_elevation = move.point({0, 0, m_elevation}).z;
  takePlane(move);
}

KvDbEntityPtr KvDbPolylineImpl::distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const {
  const KvDbPolylinePtr copy = kvdbPolylineLike(entity, shape(), move);
  copy->setLinetypeGenerated(m_isLinetypeGenerated);
  return copy;
}

KvDbObjectPtr KvDbPolyline::decomposeForSave(KvDb::DwgVersion version, KvDbObjectId&, bool&) {
  if (version > KvDb::vAC12) return nullptr;
  const Impl* impl = reading<Impl>(this);
  const KvDb2dPolylinePtr old = KvDb2dPolyline::createObject();
  old->setPropertiesFrom(this);
  KvDb2dPolylineImpl* oldImpl = implOf<KvDb2dPolylineImpl>(old);
  oldImpl->markGiven(Impl::kAllGiven);
  oldImpl->m_normal = impl->m_normal;
  oldImpl->m_elevation = impl->m_elevation;
  if (impl->m_isLinetypeGenerated) oldImpl->m_flags = KvDb2dPolylineImpl::kIsLinetypeGenerated;
  old->setClosed(impl->m_isClosed);
  for (const Impl::Vertex& each : impl->m_vertices) {
    const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
    old->appendVertex(vertex);
    implOf<KvDb2dVertexImpl>(vertex)->m_vertex = each;
  }
  return old;
}
