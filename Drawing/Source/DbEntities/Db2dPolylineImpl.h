// The implementation objects of 2D polylines and their vertices.
#pragma once

#include "Blocks/EntityContainer.h"
#include "Db2dPolyline.h"
#include "DbPlanarEntityImpl.h"
#include "Gi/KvGiPolyline.h"

// A vertex holds a 2D point in the plane of its polyline. Its elevation and normal are found in
// the owner.
class KvDb2dVertexImpl : public KvDbEntityImpl {
public:
  // Only these bits are evaluated. m_flags is read and written as a whole, so other bits survive.
  enum Flags : KvUInt8 { kHasTangent = 2, kIsControlPoint = 16 }; // files contain other flags too

  KvGiPolyline::Vertex m_vertex;
  // Only meaningful with kHasTangent, though it is filed in any case.
  double m_tangent = 0;
  KvUInt8 m_flags = 0;
  bool m_hasStartWidth = false, m_hasEndWidth = false; // otherwise set to the default widths of the polyline

  void takeDefaultWidths(double start, double end);
  void fileFields(KvDwgFields& file);
  void audit(KvObjectAudit& audit) override;
  void dxfOutSubclass(KvDbDxfFiler* filer) const;
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
};

// The vertices are in the container, and m_elevation and m_normal place them in space.
class KvDb2dPolylineImpl : public KvDbWithSubentities<KvDbPlanarEntityImpl> {
public:
  enum Flags : KvInt16 { kIsClosed = 1, kIsLinetypeGenerated = 128 }; // files contain other flags too

  // The widths are defaults for vertices without their own. They do not affect drawing directly,
  // as drawing uses the widths of the vertices.
  double m_startWidth = 0, m_endWidth = 0, m_elevation = 0;
  KvInt16 m_flags = 0, m_curveType = 0;

  std::vector<KvGiPolyline::Vertex> drawnVertices() const;
  KvGiPolyline shapeOf(std::span<const KvGiPolyline::Vertex> vertices) const {
    return {vertices, (m_flags & kIsClosed) != 0, m_normal, m_elevation};
  }

  // Classes derived from the 2D vertex are accepted too.
  bool isValidSubentityClass(const KvRxClass* cls) const override { return cls->isDerivedFrom(KvDb2dVertex::desc()); }
  void sequenceEndRead() override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;

  KvGePoint3d pointOnPlane() const override { return toWorld({0, 0, m_elevation}); }
  void transformBy(const KvGeMatrix3d& matrix) override;
  KvDbEntityPtr distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const override;

  void fileFields(KvDwgFields& file) override;
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override;
  void dxfInSubclasses(KvDbDxfFiler* filer) override { rdSubclass(filer, L"AcDb2dPolyline", this); }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  // An elevation of 0 counts as missing, even if it was set on purpose: 5 stays 5, and 0 becomes
  // the given value.
  void setMissingElevation(double elevation) override {
    if (m_elevation == 0) m_elevation = elevation;
  }

private:
  // Defined in Db2dPolyline.cpp, so it can only be used there.
  template<class Change> void forEachVertex(Change change);
};
