// Reading and writing clips. Only filers in memory store that a clip is inverted; for files see DbSpatialFilter.h.
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbSpatialFilterImpl.h"
#include "InvertedClip.h"
#include "Objects/Conversion.h"

using Impl = KvDbSpatialFilterImpl;
using Outline = KvDbSpatialFilter::Outline;

namespace {

// Both matrices are affine, so their last row is fixed and need not be stored.
constexpr unsigned kMatrixEntries = 12; // row by row, without the last row

// Entry 7, for example, is row 1 and column 3, the translation in y.
double& entryOf(KvGeMatrix3d& matrix, unsigned i) { return matrix[i / 4][i % 4]; }
double entryOf(const KvGeMatrix3d& matrix, unsigned i) { return matrix[i / 4][i % 4]; }

} // namespace

// --- DWG

void KvDbSpatialFilter::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbFilter::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvGiClipBoundary& clip = impl->m_clip;
  // The count is stored in 16 bits and read back as unsigned. 40000 points are written as -25536
  // and read as 40000 again.
  filer->wrInt16(static_cast<KvInt16>(clip.points.size()));
  for (const KvGePoint2d& point : clip.points) filer->wrPoint2d(point);
  filer->wrVector3d(clip.normal);
  filer->wrPoint3d(clip.origin);
  filer->wrInt16(impl->m_isEnabled);
  filer->wrInt16(clip.frontClipping);
  // A distance is present only after a flag that is set. dwgInFields tests the same flag, and a
  // difference between the two would shift all values that follow.
  if (clip.frontClipping) filer->wrDouble(clip.frontDistance);
  filer->wrInt16(clip.backClipping);
  if (clip.backClipping) filer->wrDouble(clip.backDistance);
  for (const KvGeMatrix3d* matrix : {&clip.inverseBlock, &clip.toClipSpace})
    for (unsigned i = 0; i < kMatrixEntries; ++i) filer->wrDouble(entryOf(*matrix, i));
  // This must stay the last value and under the same condition as in dwgInFields.
  if (!filer->isFile()) filer->wrBool(impl->m_isInverted);
}

KvResult KvDbSpatialFilter::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbFilter::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  KvGiClipBoundary& clip = impl->m_clip;
  clip.points.clear();
  for (auto count = static_cast<KvUInt16>(filer->rdInt16()); count > 0; --count) clip.points.append(filer->rdPoint2d());
  clip.normal = filer->rdVector3d();
  clip.origin = filer->rdPoint3d();
  impl->m_isEnabled = filer->rdInt16() != 0;
  // A missing plane becomes kNoPlane, which setDistances understands as a plane to remove. It
  // treats NaN in the same way.
  const double front = filer->rdInt16() ? filer->rdDoubleNoCheck() : kNoPlane;
  const double back = filer->rdInt16() ? filer->rdDoubleNoCheck() : kNoPlane;
  impl->setDistances(front, back);
  for (KvGeMatrix3d* matrix : {&clip.inverseBlock, &clip.toClipSpace})
    for (unsigned i = 0; i < kMatrixEntries; ++i) entryOf(*matrix, i) = filer->rdDouble();
  // The test for a file comes first, so that no value is read that was not written. A clip from a
  // file starts as not inverted, and composeForLoad may change that.
  impl->m_isInverted = !filer->isFile() && filer->rdBool();
  return eOk;
}

// --- DXF

void KvDbSpatialFilter::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbFilter::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvGiClipBoundary& clip = impl->m_clip;
  filer->wrSubclassMarker(desc()->name());
  filer->wrInt16(70, static_cast<KvInt16>(clip.points.size()));
  for (const KvGePoint2d& point : clip.points) filer->wrPoint2d(10, point);
  filer->wrVector3d(210, clip.normal);
  filer->wrPoint3d(11, clip.origin);
  filer->wrInt16(71, impl->m_isEnabled);
  filer->wrInt16(72, clip.frontClipping);
  if (clip.frontClipping) filer->wrDouble(40, clip.frontDistance);
  // This flag is written even if there is no back plane, because dxfInFields takes it as the sign
  // that the front distance can no longer follow.
  filer->wrInt16(73, clip.backClipping);
  if (clip.backClipping) filer->wrDouble(41, clip.backDistance);
  for (const KvGeMatrix3d* matrix : {&clip.inverseBlock, &clip.toClipSpace})
    for (unsigned i = 0; i < kMatrixEntries; ++i) filer->wrDouble(40, entryOf(*matrix, i), filer->kAllDigits);
  if (!filer->isFile()) filer->wrBool(290, impl->m_isInverted);
}

// The front distance and the entries of the matrices have the same code. The distance comes first, if there is a front
// plane.
KvResult KvDbSpatialFilter::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbFilter::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass the clip stays as it was.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  KvGiClipBoundary& clip = impl->m_clip;
  clip.points.clear();
  // Flags and distances are collected here and applied after the loop, since a plane needs both.
  double front = kNoPlane, back = kNoPlane;
  bool hasFront = false, hasBack = false, isFrontRead = false;
  unsigned numEntries = 0;
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 70: break; // the number of points that follow
    case 10: {
      KvGePoint2d point;
      filer->rdPoint2d(point);
      clip.points.append(point);
      break;
    }
    case 210: filer->rdVector3d(clip.normal); break;
    case 11: filer->rdPoint3d(clip.origin); break;
    case 71: impl->m_isEnabled = filer->rdInt16() != 0; break;
    case 72: hasFront = filer->rdInt16() != 0; break;
    case 73:
      hasBack = filer->rdInt16() != 0;
      // If there is no front plane, the next item with code 40 is already the first entry of a
      // matrix.
      isFrontRead = true;
      break;
    case 41: back = filer->rdDouble(); break;
    case 40:
      // std::exchange returns the former value, so only the first item with code 40 can become the
      // front distance, and only if it comes before code 73.
      if (!std::exchange(isFrontRead, true))
        front = filer->rdDouble();
      else if (numEntries < 2 * kMatrixEntries) {
        // The first twelve entries belong to inverseBlock and the next twelve to toClipSpace.
        // Number 13, counted from 0, goes to row 0, column 1 of toClipSpace. Further entries are
        // ignored.
        KvGeMatrix3d& matrix = numEntries < kMatrixEntries ? clip.inverseBlock : clip.toClipSpace;
        entryOf(matrix, numEntries++ % kMatrixEntries) = filer->rdDouble();
      }
      break;
    case 290: impl->m_isInverted = filer->rdBool(); break;
    default: filer->reportUnknownGroup();
    }
  }
  // A distance without its flag is dropped, and a flag without a distance gives no plane.
  impl->setDistances(hasFront ? front : kNoPlane, hasBack ? back : kNoPlane);
  // An unusable outline in a file costs only the outline, and the rest of the filter is still
  // loaded.
  if (!Impl::isUsable(clip.points)) {
    if (!filer->isFile()) throw KvError(eInvalidInput); // as in setDefinition
    clip.points.clear();
  }
  return eOk;
}

// --- conversion

void Impl::decomposeForSave(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbFilterImpl::decomposeForSave(filter, type, version);
  if (!m_isInverted || m_clip.points.size() < 2 || version <= KvDb::vAC12) return;
  // The ring must be determined before the members below change, because it follows from the
  // inverted clip and its own outline.
  const Outline ring = shownOutline();
  if (kvdbSavesRoundTrip(filter)) kvdbDecomposeInvertedClip(filter, type, version, m_clip.points, ring);
  filter->assertWriteEnabled();
  // From here on the filter itself is an ordinary clip with the ring as its outline.
  // composeForLoad can restore the inverted clip from the round-trip record.
  m_clip.points = ring;
  m_isInverted = false;
}

void Impl::composeForLoad(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo* auditInfo) {
  KvDbFilterImpl::composeForLoad(filter, type, version, auditInfo);
  // The stored outline is taken back only if the current points still match the stored ring. A
  // clip that was changed in the meantime keeps its new points and is not inverted.
  if (Outline outline;
      kvdbComposeInvertedClip(filter, type, version, &m_clip.points, true, outline) && isUsable(outline)) {
    m_clip.points = outline;
    m_isInverted = true;
  }
  // The back plane must lie below the front plane. With the front at 5 and the back at 7 the back
  // plane is removed and the front plane stays.
  if (m_clip.frontClipping && m_clip.backClipping && m_clip.backDistance >= m_clip.frontDistance)
    setDistances(m_clip.frontDistance, KvDbSpatialFilter::kNoPlane);
}
