/*
 * Stores and files the vertices of 2D polylines. Each width has a flag that tells whether it is
 * the vertex's own, which the setters and both readers maintain and takeDefaultWidths uses to
 * decide what to fill in. DWG always supplies both widths, while DXF may omit them and leave them
 * to the polyline. Writing DXF therefore looks at the owner, which also supplies the elevation.
 */
#include "Db2dPolylineImpl.h"

KV_DB_DEFINE_ABSTRACT_OBJECT(KvDbVertex, KvDbEntity);
KV_DB_DEFINE_OBJECT(KvDb2dVertex, KvDbVertex);

KvGePoint2d KvDb2dVertex::position() const { return reading<Impl>(this)->m_vertex.point; }
void KvDb2dVertex::setPosition(const KvGePoint2d& position) {
  writing<Impl>(this)->m_vertex.point = validPoint(position);
}
double KvDb2dVertex::bulge() const { return reading<Impl>(this)->m_vertex.bulge; }
void KvDb2dVertex::setBulge(double bulge) { writing<Impl>(this)->m_vertex.bulge = validNumber(bulge); }
double KvDb2dVertex::startWidth() const { return reading<Impl>(this)->m_vertex.startWidth; }
double KvDb2dVertex::endWidth() const { return reading<Impl>(this)->m_vertex.endWidth; }

void KvDb2dVertex::setStartWidth(double width) {
  writing<Impl>(this)->m_vertex.startWidth = validWidth(width);
  // The flag is needed even for a width of 0, which otherwise could not be told from a missing one
  // and would be replaced by the default.
  implOf<Impl>(this)->m_hasStartWidth = true;
}

void KvDb2dVertex::setEndWidth(double width) {
  writing<Impl>(this)->m_vertex.endWidth = validWidth(width);
  implOf<Impl>(this)->m_hasEndWidth = true;
}

// The exchange returns the old flag and sets it, so each width takes a default at most once, and
// later calls change nothing.
void KvDb2dVertexImpl::takeDefaultWidths(double start, double end) {
  if (!std::exchange(m_hasStartWidth, true)) m_vertex.startWidth = start;
  if (!std::exchange(m_hasEndWidth, true)) m_vertex.endWidth = end;
}

// --- DWG

void KvDb2dVertexImpl::fileFields(KvDwgFields& file) {
  // Works on a copy: writing leaves the vertex as it is, and reading stores the values only after
  // all fields are done.
  KvGiPolyline::Vertex filed = m_vertex;
  file(m_flags);
  // The file has a 3D point. Its z is written as 0 and dropped on reading, since the polyline has
  // the elevation.
  filed.point = file.value(KvGePoint3d(filed.point, 0)).convert2d();
  const double start = std::abs(filed.startWidth);
  // Negative if it applies to both ends. An audit replaces infinite numbers one by one.
  const bool isForBothEnds = start > 0 && std::isfinite(start) && start == filed.endWidth;
  // Equal widths of 0.5 are filed as the single number -0.5, but 0.5 and 0.2 as two numbers.
  // Widths of 0 also take two, since a zero cannot carry the sign.
  const double first = file.value(isForBothEnds ? -start : start);
  filed.startWidth = std::abs(first);
  // The sign decides in both directions whether a second number exists, so reader and writer stay
  // in step.
  filed.endWidth = first < 0 ? -first : file.value(filed.endWidth);
  file(filed.bulge);
  if (file.isFrom(KvDb::vAC24)) file.value(KvInt32{}); // the number of the vertex
  file(m_tangent);
  if (!file.isReading()) return;
  m_vertex = filed;
  // These widths are the vertex's own, even if 0, so the defaults of the polyline must not replace
  // them later.
  m_hasStartWidth = m_hasEndWidth = true;
}

KvResult KvDb2dVertex::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbVertex::dwgInFields(filer);
  if (KvDwgFields file = KvDwgFields::reader(filer); result == eOk) implOf<Impl>(this)->fileFields(file);
  return result;
}

void KvDb2dVertex::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbVertex::dwgOutFields(filer);
  KvDwgFields file = KvDwgFields::writer(filer);
  implOf<Impl>(this)->fileFields(file);
}

// --- DXF

// A missing width means the default width of the polyline.
void KvDb2dVertexImpl::dxfOutSubclass(KvDbDxfFiler* filer) const {
  const KvDb2dPolylinePtr owner = KvDb2dPolyline::cast(ownerId().openObject());
  const bool hasDefaults = !owner.isNull() && (owner->defaultStartWidth() != 0 || owner->defaultEndWidth() != 0);
  wrSubclass(filer, KvDb2dVertex::desc()->name());
  filer->wrPoint3d(10, {m_vertex.point, owner.isNull() ? 0 : owner->elevation()});
  // If the polyline has a default of 0.5, a vertex of width 0 must state it, or it would come back
  // with 0.5. Both widths are written together, even if only one differs from 0.
  if (hasDefaults || m_vertex.startWidth != 0 || m_vertex.endWidth != 0 || filer->includesDefaultValues()) {
    filer->wrDouble(40, m_vertex.startWidth);
    filer->wrDouble(41, m_vertex.endWidth);
  }
  filer->wrDoubleOpt(42, m_vertex.bulge, 0, filer->kAllDigits);
  filer->wrInt16Opt(70, m_flags, 0);
  filer->wrAngleOpt(50, m_tangent, 0);
}

KvResult KvDb2dVertexImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  switch (groupCode) {
  case 10: {
    KvGePoint3d point;
    filer->rdPoint3d(point);
    // Drops z, which dxfOutSubclass took from the owner.
    m_vertex.point = point.convert2d();
    break;
  }
  case 40:
    m_vertex.startWidth = filer->rdDouble();
    // If the group is absent, the flag stays false, and the polyline supplies its default after
    // the last vertex.
    m_hasStartWidth = true;
    break;
  case 41:
    m_vertex.endWidth = filer->rdDouble();
    m_hasEndWidth = true;
    break;
  case 42: m_vertex.bulge = filer->rdDouble(); break;
  case 50: m_tangent = filer->rdAngle(); break;
  // Only the low eight bits of the group are kept.
  case 70: m_flags = static_cast<KvUInt8>(filer->rdInt16()); break;
  case 91: break; // the number of the vertex
  default: return KvDbEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
  return eOk;
}

KvResult KvDbVertex::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbEntity::dxfInFields(filer);
  // Each class reads its own section after that of its base, in the order in which dxfOutFields
  // writes them.
  if (result == eOk) rdSubclass(filer, KvDbVertex::desc()->name(), implOf<Impl>(this));
  return result;
}

void KvDbVertex::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  wrSubclass(filer, KvDbVertex::desc()->name());
}

KvResult KvDb2dVertex::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbVertex::dxfInFields(filer);
  if (result == eOk) rdSubclass(filer, KvDb2dVertex::desc()->name(), implOf<Impl>(this));
  return result;
}

void KvDb2dVertex::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbVertex::dxfOutFields(filer);
  implOf<Impl>(this)->dxfOutSubclass(filer);
}

KvResult KvDb2dVertex::dxfInFields_R12(KvDbDxfFiler* filer) {
  rdGroupsOfR12(filer, writing<Impl>(this)); // the elevation belongs to the polyline
  return eOk;
}

void KvDb2dVertex::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbVertex::dxfOutFields_R12(filer);
  implOf<Impl>(this)->dxfOutSubclass(filer);
}
