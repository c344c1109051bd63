/*
 * Implements the circle: access to its values, drawing, transformations and filing. The center is
 * kept in the coordinates of the circle's plane and passes through toWorld and toPlane on its way
 * out and in, so it is meaningful only together with the normal. Arcs use the same implementation
 * with their own start angle and sweep.
 */
#include "DbCircle.h"

#include "DbCircleImpl.h"
#include "Gi/KvGiWorldDraw.h"
#include "Polylines.h"
#include <typeinfo>

KV_DB_DEFINE_OBJECT(KvDbCircle, KvDbPlanarEntity);

KvGePoint3d KvDbCircle::center() const { return reading<Impl>(this)->pointOnPlane(); }
double KvDbCircle::radius() const { return reading<Impl>(this)->m_radius; }
void KvDbCircle::setRadius(double radius) { writing<Impl>(this)->m_radius = validSize(radius); }

void KvDbCircle::setCenter(const KvGePoint3d& center) {
  validPoint(center);
  Impl* impl = writing<Impl>(this);
  impl->m_center = impl->toPlane(center);
}

bool KvDbCircle::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  draw->geometry().circle(impl->pointOnPlane(), impl->m_radius, impl->m_normal);
  return true;
}

// Unlike isKindOf, typeid does not accept derived classes.
bool KvDbCircleImpl::isExactlyThisClass(const KvDbEntity& entity) const { return typeid(entity) == typeid(KvDbCircle); }

KvDbEntityPtr KvDbCircleImpl::newWithOwnValues(const KvRxClass* cls) const {
  // Only a plain circle can be made here; any other class gives null. The center is copied in
  // plane coordinates, without the normal that belongs to it.
  if (cls != KvDbCircle::desc()) return nullptr;
  const KvDbCirclePtr circle = KvDbCircle::createObject();
  implOf<KvDbCircleImpl>(circle)->m_center = m_center;
  implOf<KvDbCircleImpl>(circle)->m_radius = m_radius;
  return circle.get();
}

// --- transformations

void KvDbCircleImpl::setNormal(const KvGeVector3d& normal) {
  // The world position must be taken before the normal changes, because both conversions depend on
  // the normal. Otherwise the circle would jump to another place.
  const KvGePoint3d center = toWorld(m_center);
  m_normal = normal;
  m_center = toPlane(center);
}

void KvDbCircleImpl::follow(const KvPlaneMove& move) {
  m_center = move.point(m_center);
  m_radius = move.length(m_radius);
  takePlane(move);
}

KvDbEntityPtr KvDbCircleImpl::distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const {
  const bool isClosed = sweep() == kFullTurn;
  KvGiPolyline::Vertex halves[3]; // a full circle needs at least two bulges
  // A full circle gives points at 0, 180 and 360 degrees with a bulge of tan(45 degrees) = 1, a
  // semicircle each. The third point repeats the first, so the closed polyline takes only two. An
  // open arc needs all three, and each of its two segments covers half the sweep.
  for (int i = 0; i < 3; ++i) {
    const KvGeVector2d spoke = KvGeVector2d(m_radius, 0).rotateBy(startAngle() + sweep() * i / 2);
    halves[i] = {m_center.convert2d() + spoke, std::tan(sweep() / 8)};
  }
  return kvdbPolylineLike(entity, {{halves, isClosed ? 2u : 3u}, isClosed, m_normal, m_center.z}, move);
}

// --- writing and reading

void KvDbCircleImpl::fileFields(KvDwgFields& file) {
  file(m_center, m_radius);
  fileExtrusion(file);
}

void KvDbCircleImpl::dxfOutSubclasses(KvDbDxfFiler* filer) const {
  wrSubclass(filer, KvDbCircle::desc()->name());
  filer->wrDoubleOpt(39, m_thickness, 0);
  filer->wrPoint3d(10, m_center);
  filer->wrDouble(40, m_radius);
  wrNormal(filer, m_normal);
}

KvResult KvDbCircleImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  switch (groupCode) {
  case 10: filer->rdPoint3d(m_center); return eOk;
  case 40: m_radius = filer->rdDouble(); return eOk;
  default: return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
}

void KvDbCircleImpl::repair(const KvDbFiler* filer, const KvDbEntity* entity) {
  constexpr double kDot = 1e-6; // a circle without a radius was invisible, and a tiny one remains so
  KvDbPlanarEntityImpl::repair(filer, entity);
  kvdbRepairSize(m_radius, kDot, msgRadius, filer, entity);
}
