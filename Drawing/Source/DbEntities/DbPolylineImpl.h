// KvDbPolylineImpl: the data of a light polyline.
#pragma once

#include "DbPlanarEntityImpl.h"
#include "Gi/KvGiPolyline.h"
#include <vector>

class KvDbPolylineImpl : public KvDbPlanarEntityImpl {
public:
  using Vertex = KvGiPolyline::Vertex;

  std::vector<Vertex> m_vertices;
  // The numbers by which other objects refer to the vertices, or none. A file may have given fewer than vertices.
  std::vector<KvInt32> m_vertexNumbers;
  double m_elevation = 0;
  bool m_isClosed = false;
  bool m_isLinetypeGenerated = false;

  KvGiPolyline shape() const { return {m_vertices, m_isClosed, m_normal, m_elevation}; }
  KvUInt32 checked(KvUInt32 index) const; // throws KvError_InvalidIndex

  KvGePoint3d pointOnPlane() const override { return toWorld({0, 0, m_elevation}); }
  void transformBy(const KvGeMatrix3d& matrix) override;
  KvDbEntityPtr distortedCopy(const KvDbEntity* entity, const KvPlaneMove& move) const override;

  void fileFields(KvDwgFields& file) override;
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override;
  void dxfInSubclasses(KvDbDxfFiler* filer) override;
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;

private:
  std::optional<double> constantWidth() const; // nothing if the widths differ
  KvInt16 dwgFlags(bool withNumbers) const;
  void fileVertices(KvDwgFields& file, KvInt16 flags, double width);

  double m_widthBeingRead = 0; // in DXF, it precedes the vertices
};
