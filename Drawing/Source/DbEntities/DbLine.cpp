#include "DbLine.h"

#include "DbPlanarEntityImpl.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGePlane.h"
#include "Gi/KvGiWorldDraw.h"
#include <algorithm>
#include <typeinfo>

class KvDbLineImpl : public KvDbPlanarEntityImpl {
public:
  KvGePoint3d m_ends[2];

  KvGePoint3d pointOnPlane() const override { return m_ends[0]; }
  bool isDistortable() const override { return true; }
  void transformBy(const KvGeMatrix3d& matrix) override {
    for (KvGePoint3d& end : m_ends) end.transformBy(matrix);
    moveExtrusion(matrix);
  }

  bool isExactlyThisClass(const KvDbEntity& entity) const override { return typeid(entity) == typeid(KvDbLine); }
  KvDbEntityPtr newWithOwnValues(const KvRxClass* cls) const override {
    if (cls != KvDbLine::desc()) return nullptr;
    const KvDbLinePtr line = KvDbLine::createObject();
    std::ranges::copy(m_ends, implOf<KvDbLineImpl>(line)->m_ends);
    return line.get();
  }

  void fileFields(KvDwgFields& file) override {
    file.pair(m_ends[0], m_ends[1]);
    fileExtrusion(file);
  }
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override {
    wrSubclass(filer, KvDbLine::desc()->name());
    filer->wrDoubleOpt(39, m_thickness, 0);
    filer->wrPoint3d(10, m_ends[0]);
    filer->wrPoint3d(11, m_ends[1]);
    wrNormal(filer, m_normal);
  }
  void dxfInSubclasses(KvDbDxfFiler* filer) override { rdSubclass(filer, KvDbLine::desc()->name(), this); }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    if (groupCode != 10 && groupCode != 11) return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
    filer->rdPoint3d(m_ends[groupCode - 10]);
    return eOk;
  }
  void setMissingElevation(double elevation) override {
    if (m_ends[0].z == 0 && m_ends[1].z == 0) m_ends[0].z = m_ends[1].z = elevation;
  }
};

KV_DB_DEFINE_OBJECT(KvDbLine, KvDbPlanarEntity);

KvGePoint3d KvDbLine::startPoint() const { return reading<Impl>(this)->m_ends[0]; }
void KvDbLine::setStartPoint(const KvGePoint3d& point) { writing<Impl>(this)->m_ends[0] = validPoint(point); }
KvGePoint3d KvDbLine::endPoint() const { return reading<Impl>(this)->m_ends[1]; }
void KvDbLine::setEndPoint(const KvGePoint3d& point) { writing<Impl>(this)->m_ends[1] = validPoint(point); }

KvResult KvDbLine::getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const {
  const KvGeVector3d along = endPoint() - startPoint(), across = normal().orthoProject(along);
  plane.set(startPoint(), across.isZeroLength() ? along.perpVector() : across);
  planarity = KvDb::kLinear;
  return eOk;
}

bool KvDbLine::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  draw->geometry().polyline(2, impl->m_ends, &impl->m_normal);
  return true;
}

// Most entities in drawings are lines, so this avoids the general calculation. A derived class may draw more than the
// line.
KvResult KvDbLine::subGetGeomExtents(KvGeExtents3d& extents) const {
  const Impl* impl = reading<Impl>(this);
  if (impl->m_thickness != 0 || isA() != desc()) return KvDbEntity::subGetGeomExtents(extents);
  extents.set(impl->m_ends[0], impl->m_ends[0]);
  extents.addPoint(impl->m_ends[1]);
  return extents.isValidExtents() ? eOk : eNoExtents;
}
