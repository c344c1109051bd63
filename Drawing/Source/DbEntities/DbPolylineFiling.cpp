// Writing and reading light polylines. Files contain no bulges and widths if all are 0, and a single width if all are
// equal.
#include "DbPolyline.h"
#include "DbPolylineImpl.h"
#include <algorithm>

namespace {

enum DwgFlags : KvInt16 {
  kHasNormal = 1,
  kHasThickness = 2,
  kHasConstantWidth = 4,
  kHasElevation = 8,
  kHasBulges = 16,
  kHasWidths = 32,
  kIsLinetypeGenerated = 256,
  kIsClosed = 512,
  kHasVertexNumbers = 1024
};
enum DxfFlags : KvInt16 { kDxfIsClosed = 1, kDxfIsLinetypeGenerated = 128 };

} // namespace

std::optional<double> KvDbPolylineImpl::constantWidth() const {
  const double width = m_vertices.empty() ? 0 : m_vertices[0].startWidth;
  const auto hasIt = [=](const Vertex& vertex) { return vertex.startWidth == width && vertex.endWidth == width; };
  return std::all_of(m_vertices.begin(), m_vertices.end(), hasIt) ? std::optional(width) : std::nullopt;
}

// --- DWG

KvInt16 KvDbPolylineImpl::dwgFlags(bool withNumbers) const {
  const std::optional<double> width = constantWidth();
  int flags = !width ? kHasWidths : *width != 0 ? kHasConstantWidth : 0;
  if (m_normal.x != 0 || m_normal.y != 0 || m_normal.z != 1) flags |= kHasNormal;
  if (m_thickness != 0) flags |= kHasThickness;
  if (m_elevation != 0) flags |= kHasElevation;
  if (std::any_of(m_vertices.begin(), m_vertices.end(), [](auto& vertex) { return vertex.bulge != 0; }))
    flags |= kHasBulges;
  if (m_isLinetypeGenerated) flags |= kIsLinetypeGenerated;
  if (m_isClosed) flags |= kIsClosed;
  if (withNumbers && !m_vertexNumbers.empty()) flags |= kHasVertexNumbers;
  return static_cast<KvInt16>(flags);
}

void KvDbPolylineImpl::fileFields(KvDwgFields& file) {
  const KvInt16 flags = file.value(file.isReading() ? KvInt16(0) : dwgFlags(file.isFrom(KvDb::vAC24)));
  double width = m_vertices.empty() ? 0 : m_vertices[0].startWidth;
  file.optional(flags & kHasConstantWidth, width, 0.0);
  file.optional(flags & kHasElevation, m_elevation, 0.0);
  file.optional(flags & kHasThickness, m_thickness, 0.0);
  file.optional(flags & kHasNormal, m_normal, KvGeVector3d::kZAxis);
  if (file.isReading()) {
    m_isClosed = flags & kIsClosed;
    m_isLinetypeGenerated = flags & kIsLinetypeGenerated;
  }
  fileVertices(file, flags, width);
}

// Vertices are created while they are read, so a wrong count cannot allocate memory beyond the end of the data.
void KvDbPolylineImpl::fileVertices(KvDwgFields& file, KvInt16 flags, double width) {
  const auto count = [&](bool isFiled, const auto& values) {
    const KvInt32 filed = isFiled ? file.value(static_cast<KvInt32>(values.size())) : 0;
    if (filed < 0) throw KvError_DwgObjectImproperlyRead();
    return static_cast<size_t>(filed);
  };
  const size_t numPoints = count(true, m_vertices), numBulges = count(flags & kHasBulges, m_vertices);
  const size_t numNumbers = count(flags & kHasVertexNumbers && file.isFrom(KvDb::vAC24), m_vertexNumbers);
  const size_t numWidths = count(flags & kHasWidths, m_vertices);
  if (file.isReading()) {
    m_vertices.clear();
    m_vertexNumbers.clear();
  }
  for (size_t i = 0; i < numPoints; ++i) {
    if (file.isReading()) m_vertices.push_back({{}, 0, width, width});
    i == 0 ? file(m_vertices[0].point) : file.near(m_vertices[i].point, m_vertices[i - 1].point);
  }
  Vertex spare; // for values without a vertex
  const auto at = [&](size_t i) -> Vertex& { return i < numPoints ? m_vertices[i] : spare; };
  for (size_t i = 0; i < numBulges; ++i) file(at(i).bulge);
  for (size_t i = 0; i < numNumbers; ++i) {
    if (file.isReading()) m_vertexNumbers.push_back(0);
    file(m_vertexNumbers[i]);
  }
  for (size_t i = 0; i < numWidths; ++i) file(at(i).startWidth, at(i).endWidth);
}

// --- DXF

void KvDbPolylineImpl::dxfOutSubclasses(KvDbDxfFiler* filer) const {
  const std::optional<double> width = constantWidth();
  wrSubclass(filer, KvDbPolyline::desc()->name());
  filer->wrInt32(90, static_cast<KvInt32>(m_vertices.size()));
  filer->wrInt16(70, KvInt16((m_isClosed ? kDxfIsClosed : 0) | (m_isLinetypeGenerated ? kDxfIsLinetypeGenerated : 0)));
  if (width) filer->wrDouble(43, *width);
  filer->wrDoubleOpt(38, m_elevation, 0);
  filer->wrDoubleOpt(39, m_thickness, 0);
  const size_t numNumbers = filer->dwgVersion() < KvDb::vAC24 ? 0 : m_vertexNumbers.size();
  for (size_t i = 0; i < m_vertices.size(); ++i) {
    const Vertex& vertex = m_vertices[i];
    filer->wrPoint2d(10, vertex.point);
    if (i < numNumbers) filer->wrInt32(91, m_vertexNumbers[i]);
    if (!width) {
      filer->wrDouble(40, vertex.startWidth);
      filer->wrDouble(41, vertex.endWidth);
    }
    filer->wrDoubleOpt(42, vertex.bulge, 0, filer->kAllDigits);
  }
  wrNormal(filer, m_normal);
}

void KvDbPolylineImpl::dxfInSubclasses(KvDbDxfFiler* filer) {
  if (!filer->atSubclassData(L"AcDbPolyline")) return;
  m_vertices.clear();
  m_vertexNumbers.clear();
  m_widthBeingRead = 0;
  while (!filer->atEOF()) (void)dxfReadData(filer, filer->nextItem(), nullptr);
}

KvResult KvDbPolylineImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  Vertex spare; // for values before the first vertex
  Vertex& last = m_vertices.empty() ? spare : m_vertices.back();
  switch (groupCode) {
  case 10:
    m_vertices.push_back({{}, 0, m_widthBeingRead, m_widthBeingRead});
    filer->rdPoint2d(m_vertices.back().point);
    return eOk;
  case 38: m_elevation = filer->rdDouble(); return eOk;
  case 40: last.startWidth = filer->rdDouble(); return eOk;
  case 41: last.endWidth = filer->rdDouble(); return eOk;
  case 42: last.bulge = filer->rdDouble(); return eOk;
  case 43: m_widthBeingRead = filer->rdDouble(); return eOk;
  case 70: {
    const KvInt16 flags = filer->rdInt16();
    m_isClosed = flags & kDxfIsClosed;
    m_isLinetypeGenerated = flags & kDxfIsLinetypeGenerated;
    return eOk;
  }
  case 90: return eOk; // the number of vertices, which are counted when they are read
  case 91:
    m_vertexNumbers.resize(m_vertices.size());
    if (!m_vertexNumbers.empty()) m_vertexNumbers.back() = filer->rdInt32();
    return eOk;
  default: return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
}
