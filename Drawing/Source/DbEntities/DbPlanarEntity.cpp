#include "DbPlanarEntityImpl.h"

#include "Blocks/EntityContainer.h"
#include "Ge/KvGePlane.h"
#include "DbDwgClassMap.h"
#include "ResBuf.h"

KvDbPlanarEntity::KvDbPlanarEntity(Impl* impl) : KvDbEntity(impl) {}

KvGeVector3d KvDbPlanarEntity::normal() const { return reading<Impl>(this)->m_normal; }
double KvDbPlanarEntity::thickness() const { return reading<Impl>(this)->m_thickness; }

void KvDbPlanarEntity::setNormal(const KvGeVector3d& normal) {
  const KvGeVector3d unit = validNormal(normal);
  writing<Impl>(this)->setNormal(unit);
}

void KvDbPlanarEntity::setThickness(double thickness) {
  validNumber(thickness);
  Impl* impl = writing<Impl>(this);
  impl->m_thickness = thickness;
  impl->markGiven(Impl::kThicknessGiven);
}

KvResult KvDbPlanarEntity::getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const {
  plane.set(reading<Impl>(this)->pointOnPlane(), normal());
  planarity = KvDb::kPlanar;
  return eOk;
}

KvGeMatrix3d KvDbPlanarEntity::getEcs() const { return KvGeMatrix3d::planeToWorld(normal()); }

KvDbEntityPtr KvDbPlanarEntityImpl::newWithSameValues(const KvRxClass* cls) const {
  KvDbEntityPtr copy = newWithOwnValues(cls);
  if (copy.isNull()) return copy;
  auto* const own = implOf<KvDbPlanarEntityImpl>(static_cast<KvDbPlanarEntity*>(copy.get()));
  own->copyCommonValues(*this);
  own->m_normal = m_normal;
  return copy;
}

KvRxObjectPtr KvDbPlanarEntity::clone() const {
  const Impl* impl = reading<Impl>(this);
  const KvDbEntityPtr copy = impl->hasOnlyCommonData() ? impl->newWithSameValues(isA()) : nullptr;
  if (copy.isNull()) return KvDbEntity::clone();
  implOf<KvDbObjectImpl>(copy)->setDatabase(impl->database());
  Impl::fire_copied(this, copy);
  return copy.get();
}

// --- transformations

void KvDbPlanarEntityImpl::takePlane(const KvPlaneMove& move) {
  m_normal = move.normal();
  m_thickness = move.thickness(m_thickness);
}

void KvDbPlanarEntityImpl::moveExtrusion(const KvGeMatrix3d& matrix) {
  KvGeVector3d moved = matrix * m_normal;
  m_thickness *= moved.normalizeGetLength();
  if (moved.isUnitLength()) m_normal = moved;
}

KvResult KvDbPlanarEntity::subTransformBy(const KvGeMatrix3d& matrix) {
  if (!kvdbIsFitForEntities(matrix) || !(reading<Impl>(this)->isDistortable() || matrix.isUniScaledOrtho()))
    return eNotUniform;
  KvDbAnnouncedParts vertices;
  if (KvEntityContainer* list = implOf<Impl>(this)->entContainer()) {
    KvDbObjectImpl::announceChange(this);
    list->KvEntityContainer::forEachEntity([&](KvDbEntity* vertex) { vertices.add(vertex); });
  }
  writing<Impl>(this)->transformBy(matrix);
  xDataTransformBy(matrix);
  return eOk;
}

KvResult KvDbPlanarEntity::subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const {
  const Impl* impl = reading<Impl>(this);
  if (impl->isDistortable() || matrix.isUniScaledOrtho()) return KvDbEntity::subGetTransformedCopy(matrix, copy);
  const KvPlaneMove move(impl->m_normal, matrix);
  KvDbEntityPtr moved;
  if (move.keepsAPlane() && move.keepsShapes()) { // for example, scaling by 2, 2, 1
    moved = clone();
    writing<Impl>(KvSmartPtr<KvDbPlanarEntity>(moved))->transformBy(matrix);
    moved->xDataTransformBy(matrix);
  } else if (move.keepsAPlane()) {
    moved = impl->distortedCopy(this, move);
    if (const KvResBufPtr data = moved.isNull() ? nullptr : xData(); !data.isNull()) {
      moved->setXData(data);
      moved->xDataTransformBy(matrix);
    }
  }
  copy = moved;
  return copy.isNull() ? eNotUniform : eOk;
}

// --- writing and reading

void KvDbPlanarEntityImpl::repair(const KvDbFiler* filer, const KvDbEntity*) {
  kvdbRepairNormal(m_normal, filer, objectId());
}

KvResult KvDbPlanarEntity::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
  KvDwgFields file = KvDwgFields::reader(filer);
  implOf<Impl>(this)->fileFields(file);
  if (filer->isFile()) implOf<Impl>(this)->repair(filer, this);
  return eOk;
}

void KvDbPlanarEntity::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbEntity::dwgOutFields(filer);
  KvDwgFields file = KvDwgFields::writer(filer);
  implOf<Impl>(this)->fileFields(file);
}

KvResult KvDbPlanarEntityImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  if (groupCode == 39) markGiven(kThicknessGiven);
  if (groupCode != 210) return KvDbEntityImpl::dxfReadData(filer, groupCode, graphics);
  filer->rdVector3d(m_normal);
  return eOk;
}

KvResult KvDbPlanarEntity::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
  implOf<Impl>(this)->dxfInSubclasses(filer);
  implOf<Impl>(this)->repair(filer, this);
  return eOk;
}

void KvDbPlanarEntity::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  implOf<Impl>(this)->dxfOutSubclasses(filer);
}

KvResult KvDbPlanarEntity::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  impl->setMissingElevation(rdGroupsOfR12(filer, impl));
  impl->repair(filer, this);
  return eOk;
}

void KvDbPlanarEntity::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields_R12(filer);
  implOf<Impl>(this)->dxfOutSubclasses(filer);
}

// False in these cases: DXF files do not support face and edge styles, AC1009 does not support light polylines, and a
// class of an application may have its own conversion.
bool KvDbPlanarEntityImpl::isSavedAsItIs(const KvDbObject* entity, KvDb::SaveType type,
                                         KvDb::DwgVersion version) const {
  return version >= KvDb::vAC15 && (type == KvDb::kDxf ? !hasFaceOrEdgeStyle() : fitsDwgAsItIs(version)) &&
         kvDbDwgClassMap().has(entity->isA()) && !isModified() && !hasXData(nullptr) &&
         entity->extensionDictionary().isNull() && !KvDbSystemInternals::getImpl(entity)->entContainer();
}
