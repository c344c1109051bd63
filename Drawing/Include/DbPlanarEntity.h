// KvDbPlanarEntity: base class of lines, points, circles, arcs, polylines and texts. They have a normal, and a
// thickness along it. It is not a runtime class: to isKindOf(), the parent of these classes is KvDbEntity.
//
// Points and normals are in world coordinates. Angles are in radians, counter-clockwise about the normal from the X
// axis of the object coordinate system (getEcs). Setters throw eInvalidInput for invalid values, such as infinite
// numbers or a size of 0, and leave the entity unchanged.
//
// Lines and points accept every affine matrix. For the other entities, transformBy returns eNotUniform if the matrix
// would distort them; getTransformedCopy then returns the closest entity that can represent the result, such as a
// KvDbPolyline or a text with a different width factor. Mirroring an entity within its plane does not reverse the
// normal.
#pragma once

#include "DbEntity.h"

class KvDbPlanarEntity : public KvDbEntity {
public:
  KvGeVector3d normal() const;
  void setNormal(const KvGeVector3d& normal); // of any length but 0; does not move centres and positions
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
