// KvDbPlanarEntity: what lines, points, circles, arcs, polylines and texts share: a normal, and a thickness along
// it. It is no runtime class; files know these as children of KvDbEntity.
//
// Points and normals are in world coordinates, angles in radians about the normal, from the X axis of its plane. A
// setter throws eInvalidInput for a value that makes no sense, and changes nothing then.
//
// Lines and points follow every affine matrix. The others answer eNotUniform to transformBy when it would distort them,
// and getTransformedCopy is then the nearest entity that can: a light polyline, or a text with another width factor.
// A mirrored entity keeps its side: one in the XY plane that is mirrored there has the same normal afterwards.
#pragma once

#include "DbEntity.h"

class KvDbPlanarEntity : public KvDbEntity {
public:
  KvGeVector3d normal() const;
  void setNormal(const KvGeVector3d& normal); // of any length but 0; centres and positions stay where they are
  double thickness() const;
  void setThickness(double thickness);

  KvRxObjectPtr clone() const override;
  bool isPlanar() const override { return true; }
  KvResult getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const override;
  KvGeMatrix3d getEcs() const override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  using Impl = class KvDbPlanarEntityImpl;
  explicit KvDbPlanarEntity(Impl* impl);

  KvResult subTransformBy(const KvGeMatrix3d& matrix) override;
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;
};
