// The implementation objects of KvDbPlanarEntity. Derived classes define how their data is written, read and
// transformed. KvDbPlanarEntity does the rest.
#pragma once

#include "DbPlanarEntity.h"
#include "Filers/DwgFields.h"
#include "DxfGroups.h"
#include "PlaneMove.h"
#include "ValidValues.h"

class KvDbPlanarEntityImpl : public KvDbEntityImpl {
public:
  double thickness() const override { return m_thickness; }
  void setThickness(double thickness) override { m_thickness = thickness; }

  // --- position
  virtual KvGePoint3d pointOnPlane() const = 0;
  virtual void setNormal(const KvGeVector3d& normal) { m_normal = normal; }
  KvGePoint3d toWorld(const KvGePoint3d& p) const { return isLevel() ? p : KvGeMatrix3d::planeToWorld(m_normal) * p; }
  KvGePoint3d toPlane(const KvGePoint3d& p) const { return isLevel() ? p : KvGeMatrix3d::worldToPlane(m_normal) * p; }
  KvGeVector3d direction(double angle) const { return toWorld({std::cos(angle), std::sin(angle), 0}).asVector(); }

  // --- transformations
  virtual bool isDistortable() const { return false; }
  virtual void transformBy(const KvGeMatrix3d& matrix) = 0;
  // For a transformation that does not keep shapes. Returns null if the result cannot be represented.
  virtual KvDbEntityPtr distortedCopy(const KvDbEntity* /*entity*/, const KvPlaneMove&) const { return nullptr; }

  // --- fast copying without a filer, for entities that are frequent in blocks. Returns a new entity of exactly this
  // class with the same values, or null.
  virtual KvDbEntityPtr newWithOwnValues(const KvRxClass* /*cls*/) const { return nullptr; }
  KvDbEntityPtr newWithSameValues(const KvRxClass* cls) const override;

  // --- writing and reading
  virtual void fileFields(KvDwgFields& file) = 0;
  virtual void dxfOutSubclasses(KvDbDxfFiler* filer) const = 0;
  virtual void dxfInSubclasses(KvDbDxfFiler* filer) = 0;
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  virtual void setMissingElevation(double /*elevation*/) {
  } // for the oldest files: sets the missing z coordinates of points
  void audit(KvObjectAudit& audit) override;
  virtual void repair(const KvDbFiler* filer, const KvDbEntity* entity); // after everything has been read
  bool isSavedAsItIs(const KvDbObject* entity, KvDb::SaveType type, KvDb::DwgVersion version) const override;

  KvGeVector3d m_normal = KvGeVector3d::kZAxis;
  double m_thickness = 0;

protected:
  void takePlane(const KvPlaneMove& move);        // normal and thickness
  void moveExtrusion(const KvGeMatrix3d& matrix); // the same for an entity that is not in a plane
  void fileExtrusion(KvDwgFields& file) {
    file.thickness(m_thickness);
    file.extrusion(m_normal);
  }
  static void raise(KvGePoint3d& point, double elevation) {
    if (point.z == 0) point.z = elevation;
  }

private:
  bool isLevel() const { return m_normal.x == 0 && m_normal.y == 0 && m_normal.z > 0; }
};
