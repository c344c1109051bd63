#include "DbPoint.h"

#include "DbPlanarEntityImpl.h"
#include "Gi/KvGiWorldDraw.h"

class KvDbPointImpl : public KvDbPlanarEntityImpl {
public:
  KvGePoint3d m_position;
  double m_rotation = 0;

  KvGePoint3d pointOnPlane() const override { return m_position; }
  bool isDistortable() const override { return true; }
  void transformBy(const KvGeMatrix3d& matrix) override {
    const KvGeVector3d xAxis = matrix * direction(m_rotation);
    m_position.transformBy(matrix);
    moveExtrusion(matrix);
    m_rotation = toPlane(xAxis.asPoint()).asVector().convert2d().angle();
  }

  void fileFields(KvDwgFields& file) override {
    file(m_position);
    fileExtrusion(file);
    file(m_rotation);
  }
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override {
    wrSubclass(filer, KvDbPoint::desc()->name());
    filer->wrPoint3d(10, m_position);
    filer->wrDoubleOpt(39, m_thickness, 0);
    wrNormal(filer, m_normal);
    filer->wrAngleOpt(50, m_rotation, 0);
  }
  void dxfInSubclasses(KvDbDxfFiler* filer) override { rdSubclass(filer, KvDbPoint::desc()->name(), this); }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    switch (groupCode) {
    case 10: filer->rdPoint3d(m_position); return eOk;
    case 50: m_rotation = filer->rdAngle(); return eOk;
    default: return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
    }
  }
  void setMissingElevation(double elevation) override { raise(m_position, elevation); }
};

KV_DB_DEFINE_OBJECT(KvDbPoint, KvDbPlanarEntity);

KvGePoint3d KvDbPoint::position() const { return reading<Impl>(this)->m_position; }
void KvDbPoint::setPosition(const KvGePoint3d& position) { writing<Impl>(this)->m_position = validPoint(position); }
double KvDbPoint::ecsRotation() const { return reading<Impl>(this)->m_rotation; }
void KvDbPoint::setEcsRotation(double angle) { writing<Impl>(this)->m_rotation = validNumber(angle); }

bool KvDbPoint::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  draw->geometry().polyline(1, &impl->m_position, &impl->m_normal);
  return true;
}
