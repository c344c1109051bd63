// Writing and reading viewports in DWG and DXF files. Up to AC1014, their fields are only the rectangle;
// DbViewportMview.cpp stores the rest.
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbViewportImpl.h"
#include "Filers/DwgFields.h"
#include "Plot/DbPlotSettingsImpl.h"

// --- DWG

namespace {

using ViewportData = KvDbViewportImpl;

// one version lacks the angle and the base point
bool hasSnapFrame(KvDb::DwgVersion version) { return version != KvDb::vAC18 + 1; }

// The ids are collected first because the count stands before them in the stream. Files leave out
// erased layers, while other filers get those too: with three frozen layers of which one is
// erased, a file gets the count 2 and two ids, and the others get 3 and three ids.
void dwgOutFrozenLayers(KvDbDwgFiler* filer, const KvIndexedIds& frozen) {
  std::vector<KvDbObjectId> layers;
  for (const KvDbObjectId& layer : frozen.ids())
    if (!filer->isFile() || !layer.isErased()) layers.push_back(layer);
  filer->wrInt32(static_cast<KvInt32>(layers.size()));
  // The kind of pointer depends on the version and must follow the same test as in
  // dwgInFrozenLayers, or the reader would ask for the wrong kind of id.
  const bool isSoft = filer->dwgVersion() > KvDb::vAC15;
  for (const KvDbObjectId& layer : layers) isSoft ? filer->wrSoftPointerId(layer) : filer->wrHardPointerId(layer);
}

// Appends to the list without emptying it, so the caller has to do that first, as dwgInFields
// does.
void dwgInFrozenLayers(KvDbDwgFiler* filer, KvIndexedIds& layers) {
  const bool isSoft = filer->dwgVersion() > KvDb::vAC15;
  for (KvUInt32 count = filer->rdInt32(); count > 0; --count) {
    const KvDbObjectId layer = isSoft ? filer->rdSoftPointerId() : filer->rdHardPointerId();
    // A null id uses up one of the counted entries but is not kept, so the list can become shorter
    // than the count that was read.
    if (!layer.isNull()) layers.append(layer);
  }
}

// The id has its place in the stream in any case. When writing, a viewport outside the current
// paper space, or a filer without a database, gives a null id there, so that the reader still
// finds the next field where it expects it.
void fileVxRecord(KvDwgFields& file, ViewportData& data) {
  if (file.isReading()) return file(data.m_vxRecordId);
  // only the viewports of the active paper space have records
  const KvDbDatabase* const drawing = file.filer()->database();
  // A local id is written so that m_vxRecordId itself stays as it is; fileFields may still write
  // it in full afterwards.
  KvDbHardPointerId record;
  if (drawing && data.ownerId() == drawing->getPaperSpaceId()) record = data.m_vxRecordId;
  file(record);
}

// Serves both directions, depending on how the KvDwgFields object was made. The order of the calls
// is the layout of the stream: moving one changes writing and reading alike, and existing drawings
// could no longer be read.
void fileView(KvDwgFields& file, ViewportData& data) {
  KvDbDwgFiler* const filer = file.filer();
  const KvDb::DwgVersion version = filer->dwgVersion();
  file(data.m_target, data.m_viewDirection, data.m_viewTwist, data.m_viewHeight, data.m_lensLength, data.m_frontClip,
       data.m_backClip);
  if (hasSnapFrame(version)) file(data.m_snapAngle);
  file(data.m_centerPoint);
  if (hasSnapFrame(version)) file(data.m_snapBasePoint);
  file(data.m_snapIncrement, data.m_gridIncrement);
  // The type in the brackets is the one used in the stream, which need not be that of the member;
  // m_circleSides is unsigned in memory, for example.
  file.as<KvInt16>(data.m_circleSides);
  if (version > KvDb::vAC18) file(data.m_gridMajor);
  file.isReading() ? dwgInFrozenLayers(filer, data.m_frozenLayers) : dwgOutFrozenLayers(filer, data.m_frozenLayers);
  file(data.m_nonRectClipEntityId);
  // Versions up to vAC14 do not get here, because fileFields files the record id for them itself.
  if (version <= KvDb::vAC15) fileVxRecord(file, data);
  file.as<KvInt32>(data.m_statusFlags);
  file(data.m_plotStyleSheet);
  file.as<KvUInt8>(data.m_renderMode);
  if (file.isReading()) data.setRenderMode(data.m_renderMode); // replaces an invalid one
  file(data.m_ucsAtOrigin, data.m_ucsPerViewport);
  data.fileUcs(file);
  if (version > KvDb::vAC15) file.as<KvInt16>(data.m_shadePlot);
  // From here on, all fields belong to versions after vAC18 only. The shade plot mode has the
  // lower limit vAC15 and therefore comes before this return.
  if (version <= KvDb::vAC18) return;
  file(data.m_backgroundId, data.m_visualStyleId, data.m_shadePlotId);
  data.fileLighting(file);
  file(data.m_sunId);
}

// The common path of dwgOutFields and dwgInFields. Each version has the rectangle; after it comes
// either the whole view or, up to vAC14, just the record id. Fields that files do not contain
// follow at the end, so that they do not disturb the file format.
void fileFields(KvDwgFields file, ViewportData& data) {
  KvDbDwgFiler* const filer = file.filer();
  const KvDb::DwgVersion version = filer->dwgVersion();
  file(data.m_paperCenter, data.m_width, data.m_height);
  version > KvDb::vAC14 ? fileView(file, data) : fileVxRecord(file, data);
  // the reference to the sun is written, as the round-trip record refers to it
  if (!file.isReading() && version > KvDb::vAC12 && version <= KvDb::vAC18)
    filer->addReference(data.m_sunId, KvDb::kHardOwnershipRef);
  // Files have no place for this value, so it is passed on only between objects in memory and
  // other filers that are not files.
  if (!filer->isFile()) file.as<KvInt16>(data.m_snapIsoPair);
  if (!filer->restoresObject()) return;
  // The record id is filed once more without conditions, since fileVxRecord may have replaced it
  // by a null id, and is not called at all for versions after vAC15.
  file(data.m_vxRecordId);
  data.fileNewParts(file);
}

} // namespace

void KvDbViewport::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbEntity::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  for (const KvDbObjectId& id : {impl->m_backgroundId, impl->m_shadePlotId}) kvdbReportAppearance(filer, id);
  fileFields(KvDwgFields::writer(filer), *impl);
  // An address has a meaning only in the running process, so it goes to the page filer alone. It
  // stands behind all other fields, where dwgInFields picks it up.
  if (filer->filerType() == KvDbFiler::kPageFiler) filer->wrAddress(impl->m_gsView);
}

// If the base class fails, its result is returned before any field of the viewport has been
// touched.
KvResult KvDbViewport::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  // The frozen layers are appended one by one while reading, so those from before have to go
  // first.
  impl->m_frozenLayers = {};
  fileFields(KvDwgFields::reader(filer), *impl);
  if (filer->filerType() == KvDbFiler::kPageFiler) impl->m_gsView = static_cast<KvGsView*>(filer->rdAddress());
  return eOk;
}

// --- DXF

namespace {

// Up to this version, dxfOutFields_R12 writes the centre with two coordinates, after it with
// three.
constexpr int kLastFlatVersion = 11;

// Each group written here has its case in dxfInView. A new field needs both, or it is lost when
// the drawing is read again.
void dxfOutView(KvDbDxfFiler* filer, const ViewportData& data) {
  filer->wrPoint2d(12, data.m_centerPoint);
  filer->wrPoint2d(13, data.m_snapBasePoint);
  filer->wrVector2d(14, data.m_snapIncrement);
  filer->wrVector2d(15, data.m_gridIncrement);
  filer->wrVector3d(16, data.m_viewDirection);
  filer->wrPoint3d(17, data.m_target);
  filer->wrDouble(42, data.m_lensLength);
  filer->wrDouble(43, data.m_frontClip);
  filer->wrDouble(44, data.m_backClip);
  filer->wrDouble(45, data.m_viewHeight);
  filer->wrAngle(50, data.m_snapAngle);
  filer->wrAngle(51, data.m_viewTwist);
  filer->wrInt16(72, static_cast<KvInt16>(data.m_circleSides));
  // Erased layers are left out for every kind of filer, unlike in dwgOutFrozenLayers. The group
  // code depends on the version, but dxfInView accepts both codes and need not know it.
  for (const KvDbObjectId& layer : data.m_frozenLayers.ids())
    if (!layer.isErased()) filer->wrObjectId(filer->dwgVersion() > KvDb::vAC15 ? 331 : 341, layer);
  filer->wrInt32(90, static_cast<KvInt32>(data.m_statusFlags));
  filer->wrObjectIdOpt(340, data.m_nonRectClipEntityId);
  filer->wrString(1, data.m_plotStyleSheet);
  filer->wrUInt8(281, data.m_renderMode);
}

void dxfOutViewportUcs(KvDbDxfFiler* filer, const ViewportData& data) {
  filer->wrInt16(71, data.m_ucsPerViewport);
  filer->wrInt16(74, data.m_ucsAtOrigin);
  filer->wrPoint3d(110, data.m_ucsOrigin, filer->kAllDigits);
  filer->wrVector3d(111, data.m_ucsXAxis);
  filer->wrVector3d(112, data.m_ucsYAxis);
  filer->wrObjectIdOpt(345, data.m_namedUcsId);
  filer->wrObjectIdOpt(346, data.m_baseUcsId);
  filer->wrInt16(79, static_cast<KvInt16>(data.m_orthoView));
  filer->wrDouble(146, data.m_elevation, filer->kAllDigits);
}

// The limits are the same as in fileView: up to vAC15 nothing is written, vAC18 gets group 170
// alone, and later versions get the rest too.
void dxfOutShading(KvDbDxfFiler* filer, const ViewportData& data) {
  if (filer->dwgVersion() > KvDb::vAC15) filer->wrInt16(170, data.m_shadePlot);
  if (filer->dwgVersion() <= KvDb::vAC18) return;
  filer->wrInt16(61, data.m_gridMajor);
  filer->wrObjectIdOpt(332, data.m_backgroundId);
  filer->wrObjectIdOpt(333, data.m_shadePlotId);
  filer->wrObjectIdOpt(348, data.m_visualStyleId);
  data.dxfOutLighting(filer);
  filer->wrObjectIdOpt(361, data.m_sunId);
}

// Lists of values are checked as by KvDbViewport::setWidth.
void dxfInSize(KvDbDxfFiler* filer, double& size) {
  const double read = filer->rdDouble();
  // Only a changed value is checked. A view height that still has its initial -1 can thus be put
  // back with a list that contains -1, whereas 0 in the same list throws and leaves the old value
  // in place. Files are not checked here.
  const bool isNew = filer->filerType() == KvDbFiler::kBagFiler && read != size;
  if (isNew && !ViewportData::isValidSize(read)) throw KvError(eInvalidInput);
  size = read;
}

// Both functions return false for other groups.
bool dxfInFrame(KvDbDxfFiler* filer, int code, ViewportData& data) {
  // These groups are shared by dxfInFields and dxfInFields_R12. The centre in group 10 is not
  // among them: dxfInView reads it for the one, and the other reads it itself.
  switch (code) {
  case 40: dxfInSize(filer, data.m_width); break;
  case 41: dxfInSize(filer, data.m_height); break;
  case 68: data.m_dxfStatusField = filer->rdInt16(); break;
  case 69: data.m_dxfViewportNumber = filer->rdInt16(); break;
  default: return false;
  }
  return true;
}

bool dxfInView(KvDbDxfFiler* filer, int code, ViewportData& data) {
  switch (code) {
  case 10: filer->rdPoint3d(data.m_paperCenter); break;
  case 12: filer->rdPoint2d(data.m_centerPoint); break;
  case 13: filer->rdPoint2d(data.m_snapBasePoint); break;
  case 14: filer->rdVector2d(data.m_snapIncrement); break;
  case 15: filer->rdVector2d(data.m_gridIncrement); break;
  case 16: filer->rdVector3d(data.m_viewDirection); break;
  case 17: filer->rdPoint3d(data.m_target); break;
  case 42: data.m_lensLength = filer->rdDouble(); break;
  case 43: data.m_frontClip = filer->rdDouble(); break;
  case 44: data.m_backClip = filer->rdDouble(); break;
  case 45: dxfInSize(filer, data.m_viewHeight); break;
  case 50: data.m_snapAngle = filer->rdAngle(); break;
  case 51: data.m_viewTwist = filer->rdAngle(); break;
  // The group is signed but the member is not. 40000 sides are written as -25536, and the cast
  // turns that into 40000 again.
  case 72: data.m_circleSides = static_cast<KvUInt16>(filer->rdInt16()); break;
  case 331:
  case 341:
    if (const KvDbObjectId layer = filer->rdObjectId(); !layer.isNull()) data.m_frozenLayers.append(layer);
    break;
  // As with the circle sides, the cast only restores the unsigned bit pattern of the flags.
  case 90: data.m_statusFlags = static_cast<KvUInt32>(filer->rdInt32()); break;
  case 340: data.m_nonRectClipEntityId = filer->rdObjectId(); break;
  case 1: data.m_plotStyleSheet = filer->rdString(); break;
  case 71: data.m_ucsPerViewport = filer->rdInt16() != 0; break;
  case 74: data.m_ucsAtOrigin = filer->rdInt16() != 0; break;
  case 170: data.m_shadePlot = static_cast<KvDbViewport::ShadePlotType>(filer->rdInt16()); break;
  case 61: data.m_gridMajor = filer->rdInt16(); break;
  case 333: data.m_shadePlotId = filer->rdObjectId(); break;
  default:
    // Groups without a case, such as 110 or 348, are offered to the UCS, the display and the
    // lighting in this order. The first that accepts the code ends the search.
    return data.dxfInUcs(filer, code) || data.dxfInDisplay(filer, code, data.objectId()) ||
           data.dxfInLighting(filer, code);
  }
  return true;
}

// In files, viewports of other layouts have the status 0 even if they are on.
void switchOffByStatus(const KvDbDxfFiler* filer, ViewportData& data) {
  // This can only switch a viewport off. If group 68 was absent, the field is -1 and the flag
  // stays as the other groups have left it.
  if (filer->isFile() && filer->database() && data.m_dxfStatusField == 0 &&
      data.ownerId() == filer->database()->getPaperSpaceId())
    data.set(ViewportData::kOff, true);
}

} // namespace

void KvDbViewport::dxfOutFields(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  const KvDb::DwgVersion version = filer->dwgVersion();
  // The older versions get nothing at all from here, not even the fields of the base class.
  if (version <= Impl::kLastVersionWithoutViewports) return;
  KvDbEntity::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  // The status and the number are worked out from the current lists of the layout. The values once
  // read from DXF are not written back, since they may be out of date.
  const KvInt16 status = Impl::statusField(this);
  if (version <= KvDb::vAC13) filer->wrInt16(68, status);
  filer->wrPoint3d(10, impl->m_paperCenter);
  filer->wrDouble(40, impl->m_width);
  filer->wrDouble(41, impl->m_height);
  if (version > KvDb::vAC14)
    filer->wrInt16Opt(68, status, 0);
  else if (version > KvDb::vAC12)
    filer->wrInt16(68, status);
  filer->wrInt16(69, Impl::viewportNumber(this));
  if (version <= KvDb::vAC14) return;
  dxfOutView(filer, *impl);
  dxfOutViewportUcs(filer, *impl);
  dxfOutShading(filer, *impl);
}

KvResult KvDbViewport::dxfInFields(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker, the viewport keeps its frozen layers, status and number, and the
  // result is still eOk.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // Needed at the end for a list of values. If the clip entity was A and the list contains B, the
  // exchange puts A back into the field and hands B to setNonRectClipEntityId, which then sees a
  // real change from A to B.
  const KvDbObjectId clipBefore = impl->m_nonRectClipEntityId;
  impl->m_frozenLayers = {};
  // -1 stands for a group that did not come. A 0 left from an earlier reading would switch the
  // viewport off.
  impl->m_dxfStatusField = impl->m_dxfViewportNumber = -1;
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    if (dxfInFrame(filer, code, *impl) || dxfInView(filer, code, *impl)) continue;
    filer->reportUnknownGroup();
    (void)impl->dxfReadData(filer, code, nullptr);
  }
  // This has to wait until all groups are read, because group 90 replaces all status flags, kOff
  // included, and dxfOutFields writes it after group 68.
  switchOffByStatus(filer, *impl);
  // The viewport follows a clip entity from a list of values. That of another viewport is removed when this one closes.
  if (filer->filerType() == KvDbFiler::kBagFiler && !Impl::hasClipEntityOfAnother(this))
    setNonRectClipEntityId(std::exchange(impl->m_nonRectClipEntityId, clipBefore));
  return eOk;
}

void KvDbViewport::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbEntity::dxfOutFields_R12(filer);
  if (filer->dwgVersion() > kLastFlatVersion)
    filer->wrPoint3d(10, impl->m_paperCenter);
  else
    filer->wrPoint2d(10, impl->m_paperCenter.convert2d());
  filer->wrDouble(40, impl->m_width);
  filer->wrDouble(41, impl->m_height);
  // The number is written for every version, but the status only after
  // kLastVersionWithoutViewports: version 13 gets group 69 alone, version 14 gets 68 and 69.
  if (filer->dwgVersion() > Impl::kLastVersionWithoutViewports) filer->wrInt16(68, Impl::statusField(this));
  filer->wrInt16(69, Impl::viewportNumber(this));
}

KvResult KvDbViewport::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  // The member is true by default, and this format has no group that could say otherwise.
  if (filer->isFile()) impl->m_ucsPerViewport = false;
  // The loop also stops in front of the extended data, which is left for the caller to read.
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    if (code == 10)
      filer->rdPoint3d(impl->m_paperCenter);
    else if (!dxfInFrame(filer, code, *impl))
      (void)impl->dxfReadData(filer, code, nullptr);
  }
  switchOffByStatus(filer, *impl);
  return eOk;
}
