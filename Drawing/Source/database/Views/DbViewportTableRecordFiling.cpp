// Model-space viewports in files, and their conversion for old versions.
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbViewportTableRecordImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Filers/DwgFields.h"
#include "Host/HostReports.h"
#include "DbHostAppServices.h"
#include "KvMessages.h"

using Tile = KvDbViewportTableRecord;
using TileImpl = KvDbViewportTableRecordImpl;

namespace {
// Asked by both dwgOutFields and dwgInFields, so that they agree on whether the snap angle and
// base are in the data.
bool hasSnapOrigin(const KvDbFiler* filer) { return filer->dwgVersion() != KvDb::vAC18 + 1; } // AC701a does not have it
// Bits of DXF group 74. An icon that is on and at the origin is stored as 1 + 2 = 3.
enum IconBits : KvInt16 { kIconOn = 1, kIconAtOrigin = 2, kIconFlag4 = 4 };
} // namespace

// Resets both corners to the full window, (0, 0) to (1, 1), unless each lies in the window and the
// first is strictly below and to the left of the second. Corners (0.5, 0) and (0.5, 1) fail
// because the width is zero. A NaN coordinate fails too, as comparisons with it are false.
void TileImpl::checkTileModeCorners(const KvDbObject* tile, const KvDbFiler* filer) {
  // Copies, because the message needs the old values after the members have been reset.
  const KvGePoint2d from = m_lowerLeft, to = m_upperRight;
  if (isInWindow(from) && isInWindow(to) && from.x < to.x && from.y < to.y) return;
  m_lowerLeft = {0, 0};
  m_upperRight = {1, 1};
  if (!filer->getAuditInfo()) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  kvdbReportRepair(filer, tile, host.formatMessage(msgCorners, from.x, from.y, to.x, to.y),
                   host.formatMessage(msgOutsideZeroToOne), host.formatMessage(msgCornersReset));
}

// --- DWG

void Tile::dwgOutFields(KvDbDwgFiler* filer) const {
  // The data has no field codes, so the order and the version conditions must stay the same as in
  // dwgInFields. A value added to one of them alone shifts whatever is read after it.
  KvDbAbstractViewTableRecord::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  filer->wrPoint2d(impl->m_lowerLeft);
  filer->wrPoint2d(impl->m_upperRight);
  filer->wrBool(impl->hasMode(Impl::kUcsFollow));
  filer->wrInt16(static_cast<KvInt16>(impl->m_circleSides));
  for (const bool on : {impl->m_hasFastZooms, impl->m_isIconOn, impl->m_isIconAtOrigin, impl->m_isGridOn})
    filer->wrBool(on);
  filer->wrPoint2d(impl->m_gridIncrements);
  filer->wrBool(impl->m_isSnapOn);
  filer->wrBool(impl->m_isSnapIsometric);
  filer->wrInt16(impl->m_snapPair);
  if (hasSnapOrigin(filer)) {
    filer->wrDouble(impl->m_snapAngle);
    filer->wrPoint2d(impl->m_snapBase);
  }
  filer->wrPoint2d(impl->m_snapIncrements);
  if (filer->dwgVersion() > KvDb::vAC14) {
    filer->wrBool(impl->m_iconFlag4);
    filer->wrBool(impl->m_ucsFlag);
    impl->fileUcs(KvDwgFields::writer(filer));
  }
  if (filer->dwgVersion() > KvDb::vAC18) {
    filer->wrInt16(static_cast<KvInt16>(impl->m_gridFlags));
    filer->wrInt16(impl->m_gridMajor);
  }
  if (filer->restoresObject()) impl->fileNewParts(KvDwgFields::writer(filer));
  // A raw address means something only while this process runs, so just the page filer gets it.
  if (filer->filerType() == KvDbFiler::kPageFiler) filer->wrAddress(impl->m_pGsView);
}

KvResult Tile::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbAbstractViewTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_lowerLeft = filer->rdPoint2d();
  impl->m_upperRight = filer->rdPoint2d();
  if (filer->isFile()) impl->checkTileModeCorners(this, filer); // undo and copies only contain valid corners
  impl->setMode(Impl::kUcsFollow, filer->rdBool());
  // The unsigned value passes through a signed field: 40000 is written as -25536, and the cast
  // restores 40000.
  impl->m_circleSides = static_cast<KvUInt16>(filer->rdInt16());
  for (bool* on : {&impl->m_hasFastZooms, &impl->m_isIconOn, &impl->m_isIconAtOrigin, &impl->m_isGridOn})
    *on = filer->rdBool();
  impl->m_gridIncrements = filer->rdPoint2d();
  impl->m_isSnapOn = filer->rdBool();
  impl->m_isSnapIsometric = filer->rdBool();
  impl->m_snapPair = filer->rdInt16();
  if (hasSnapOrigin(filer)) {
    impl->m_snapAngle = filer->rdDouble();
    impl->m_snapBase = filer->rdPoint2d();
  }
  impl->m_snapIncrements = filer->rdPoint2d();
  if (filer->dwgVersion() > KvDb::vAC14) {
    impl->m_iconFlag4 = filer->rdBool();
    impl->m_ucsFlag = filer->rdBool();
    impl->fileUcs(KvDwgFields::reader(filer));
  }
  if (filer->dwgVersion() > KvDb::vAC18) {
    impl->m_gridFlags = static_cast<KvUInt16>(filer->rdInt16());
    impl->m_gridMajor = filer->rdInt16();
  }
  if (filer->restoresObject()) impl->fileNewParts(KvDwgFields::reader(filer));
  if (filer->filerType() == KvDbFiler::kPageFiler) impl->m_pGsView = static_cast<KvGsView*>(filer->rdAddress());
  return eOk;
}

// --- DXF

void TileImpl::dxfOutOldGroups(KvDbDxfFiler* filer) const {
  // The list order gives the codes: 10 for the lower left corner up to 15 for the grid increments.
  // A point inserted in the middle would change the codes of those after it.
  int code = 10;
  for (const KvGePoint2d& point :
       {m_lowerLeft, m_upperRight, m_centerPoint, m_snapBase, m_snapIncrements, m_gridIncrements})
    filer->wrPoint2d(code++, point);
  filer->wrVector3d(16, m_viewDirection);
  filer->wrPoint3d(17, m_target);
  filer->wrDouble(40, m_viewHeight);
  // The aspect ratio is stored instead of the width, so 20 by 10 gives 2. A height of 0 gives 0
  // and avoids the division.
  filer->wrDouble(41, m_viewHeight == 0 ? 0 : m_viewWidth / m_viewHeight, filer->kAllDigits);
  filer->wrDouble(42, m_lensLength);
  filer->wrDouble(43, m_frontClip);
  filer->wrDouble(44, m_backClip);
  filer->wrAngle(50, m_snapAngle);
  filer->wrAngle(51, m_viewTwist);
  filer->wrInt16(71, dxfViewMode());
  filer->wrInt16(72, static_cast<KvInt16>(m_circleSides));
  filer->wrInt16(73, m_hasFastZooms);
  const bool hasFlag4 = m_iconFlag4 && filer->dwgVersion() > KvDb::vAC12;
  // vAC12 and older get no bit 4: with all three flags set, the group is 3 there and 7 in later
  // versions.
  filer->wrInt16(74,
                 static_cast<KvInt16>(m_isIconOn * kIconOn | m_isIconAtOrigin * kIconAtOrigin | hasFlag4 * kIconFlag4));
  filer->wrInt16(75, m_isSnapOn);
  filer->wrInt16(76, m_isGridOn);
  filer->wrInt16(77, m_isSnapIsometric);
  filer->wrInt16(78, m_snapPair);
}

bool TileImpl::dxfInOldGroup(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 10: filer->rdPoint2d(m_lowerLeft); break;
  case 11: filer->rdPoint2d(m_upperRight); break;
  case 12: filer->rdPoint2d(m_centerPoint); break;
  case 13: filer->rdPoint2d(m_snapBase); break;
  case 14: filer->rdPoint2d(m_snapIncrements); break;
  case 15: filer->rdPoint2d(m_gridIncrements); break;
  case 16: filer->rdVector3d(m_viewDirection); break;
  case 17: filer->rdPoint3d(m_target); break;
  // The stored ratio becomes a width again, so m_viewHeight must already be set. dxfOutOldGroups
  // writes the height, group 40, before group 41. With a height of 10, a ratio of 2 gives 20.
  case 41: m_viewWidth = filer->rdDouble() * m_viewHeight; break;
  case 50: m_snapAngle = filer->rdAngle(); break;
  case 51: m_viewTwist = filer->rdAngle(); break;
  case 68:
  case 69: break; // status and number, which only viewports in layouts have
  case 72: m_circleSides = static_cast<KvUInt16>(filer->rdInt16()); break;
  case 73: m_hasFastZooms = filer->rdInt16() == 1; break;
  case 74: {
    const KvInt16 icon = filer->rdInt16();
    m_isIconOn = icon & kIconOn;
    m_isIconAtOrigin = icon & kIconAtOrigin;
    // For older files the bit is not evaluated, so the flag keeps its present value instead of
    // being cleared.
    if (filer->dwgVersion() > KvDb::vAC12) m_iconFlag4 = icon & kIconFlag4;
    break;
  }
  case 75: m_isSnapOn = filer->rdInt16() == 1; break;
  case 76: m_isGridOn = filer->rdInt16() == 1; break;
  case 77: m_isSnapIsometric = filer->rdInt16() == 1; break;
  case 78: m_snapPair = filer->rdInt16(); break;
  // A code that dxfInCamera does not take either makes the result false, so the caller can offer
  // it to another function.
  default: return dxfInCamera(filer, code);
  }
  return true;
}

void Tile::dxfOutFields(KvDbDxfFiler* filer) const {
  // Calls KvDbSymbolTableRecord and passes over KvDbAbstractViewTableRecord, because
  // dxfOutOldGroups writes the camera with the codes of this record type.
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  impl->dxfOutOldGroups(filer);
  if (filer->dwgVersion() <= KvDb::vAC14) return;
  filer->wrUInt8(281, impl->m_renderMode);
  filer->wrInt16(65, impl->m_ucsFlag);
  filer->wrPoint3d(110, impl->m_ucsOrigin, filer->kAllDigits);
  filer->wrVector3d(111, impl->m_ucsXAxis);
  filer->wrVector3d(112, impl->m_ucsYAxis);
  filer->wrObjectIdOpt(345, impl->m_namedUcsId);
  // The base matters only to an orthographic UCS. If it is null, the group is left out.
  if (impl->m_orthoView != KvDb::kNonOrthoView && !impl->m_baseUcsId.isNull())
    filer->wrObjectId(346, impl->m_baseUcsId);
  filer->wrInt16(79, static_cast<KvInt16>(impl->m_orthoView));
  filer->wrDouble(146, impl->m_elevation);
  if (filer->dwgVersion() <= KvDb::vAC18) return;
  filer->wrObjectIdOpt(332, impl->m_backgroundId);
  filer->wrObjectIdOpt(348, impl->m_visualStyleId);
  filer->wrInt16(60, static_cast<KvInt16>(impl->m_gridFlags));
  filer->wrInt16(61, impl->m_gridMajor);
  impl->dxfOutLighting(filer);
  filer->wrObjectIdOpt(361, impl->m_sunId);
}

KvResult Tile::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass section the record keeps the values it has, and this is not an error.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  while (!filer->atEOF()) {
    switch (const int code = filer->nextItem()) {
    case 60: impl->m_gridFlags = static_cast<KvUInt16>(filer->rdInt16()); break;
    case 61: impl->m_gridMajor = filer->rdInt16(); break;
    case 65: impl->m_ucsFlag = filer->rdInt16() == 1; break;
    default:
      // The functions are tried in turn, and the first that returns true ends the search. A code
      // that two of them knew would go to the earlier one.
      if (!impl->dxfInOldGroup(filer, code) && !impl->dxfInUcs(filer, code) &&
          !impl->dxfInDisplay(filer, code, objectId()) && !impl->dxfInLighting(filer, code))
        filer->reportUnknownGroup();
    }
  }
  // The corners arrive in separate groups, so they can be compared only after the loop.
  impl->checkTileModeCorners(this, filer);
  return eOk;
}

void Tile::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  impl->dxfOutOldGroups(filer);
}

KvResult Tile::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  impl->m_ucsFlag = false; // in these versions, all viewports have the same UCS
  while (!filer->atEndOfObject() && !filer->atExtendedData()) impl->dxfInOldGroup(filer, filer->nextItem());
  impl->checkTileModeCorners(this, filer);
  return eOk;
}

// --- conversion for old versions; see also the table

void TileImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbAbstractViewTableRecordImpl::decomposeForSave(object, type, version);
  // For versions after vAC12 up to vAC14, dwgOutFields leaves these values out, as it writes the
  // UCS only for later ones. They go into a round-trip record, from which composeForLoad can take
  // them back.
  if (type == KvDb::kDwg && version > KvDb::vAC12 && version <= KvDb::vAC14 && kvdbSavesRoundTrip(object)) {
    KvRoundTripWriter out(object);
    roundTripOutAxes(out.key(L"UCS").value(74, m_iconFlag4).value(71, m_ucsFlag));
    out.value(79, m_orthoView).group(L"VIEW", 281, m_renderMode);
    out.append();
  }
  if (version == KvDb::vAC21 && database()->originalFileVersion() < KvDb::vAC21)
    m_ambientColor.setColorIndex(kDefaultAmbientColor); // the original file did not contain the colour
}

void TileImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                              KvDbAuditInfo* auditInfo) {
  KvDbAbstractViewTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  // Must come before the round-trip data is read, or the UCS of the drawing would overwrite what
  // the record restores for this viewport.
  if (version <= KvDb::vAC14) ucs() = current(database(), KvUcsSpace::kModel); // these files have one UCS for all
  KvRoundTripReader in(object);
  roundTripInUcs(in, m_iconFlag4, m_ucsFlag);
  roundTripInRenderMode(in);
  in.finish();
  KvViInfo::composeForLoad(object, type, version);
}
