// KvDbCircleImpl: the data of a circle, and the base class for that of an arc.
#pragma once

#include "DbPlanarEntityImpl.h"
#include <numbers>

class KvGiWorldDraw;

class KvDbCircleImpl : public KvDbPlanarEntityImpl {
public:
  static constexpr double kFullTurn = 2 * std::numbers::pi;

  KvGePoint3d m_center; // in object coordinates, as in files, so that saving does not change it
  double m_radius = 1;

  virtual double startAngle() const { return 0; }
  virtual double sweep() const { return kFullTurn; }

  KvGePoint3d pointOnPlane() const override { return toWorld(m_center); }
  void setNormal(const KvGeVector3d& normal) override;
  void transformBy(const KvGeMatrix3d& matrix) override { follow(KvPlaneMove(m_normal, matrix)); }
  KvDbEntityPtr distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const override;
  bool isExactlyThisClass(const KvDbEntity& entity) const override;
  KvDbEntityPtr newWithOwnValues(const KvRxClass* cls) const override;

  void fileFields(KvDwgFields& file) override;
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override;
  void dxfInSubclasses(KvDbDxfFiler* filer) override { rdSubclass(filer, L"AcDbCircle", this); }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  void setMissingElevation(double elevation) override { raise(m_center, elevation); }
  void repair(const KvDbFiler* filer, const KvDbEntity* entity) override;

protected:
  virtual void follow(const KvPlaneMove& move);
};
