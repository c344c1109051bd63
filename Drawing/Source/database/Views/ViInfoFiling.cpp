// Writing and reading the data that views and viewports have in common.
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Dictionaries/RoundTripRecord.h"
#include "ViInfo.h"

namespace {
constexpr KvViInfo::ViewMode kModesInDwg[] = {KvViInfo::kPerspective, KvViInfo::kFrontClip, KvViInfo::kBackClip,
                                              KvViInfo::kFrontClipAtEye};
} // namespace

// --- DWG

void KvViInfo::dwgOut(KvDbDwgFiler* filer) const {
  filer->wrPoint2d(m_centerPoint);
  filer->wrPoint3d(m_target);
  filer->wrVector3d(m_viewDirection);
  for (const double value : {m_viewTwist, m_lensLength, m_frontClip, m_backClip}) filer->wrDouble(value);
  for (const ViewMode bit : kModesInDwg) filer->wrBool(hasMode(bit));
  const KvDb::DwgVersion version = filer->dwgVersion();
  if (version > KvDb::vAC14) filer->wrUInt8(m_renderMode);
  if (version > KvDb::vAC18) {
    filer->wrSoftPointerId(m_backgroundId);
    filer->wrHardPointerId(m_visualStyleId);
    dwgOutLighting(filer);
    filer->wrHardOwnershipId(m_sunId);
  } else if (version > KvDb::vAC12) {
    // the reference to the sun is written, as the round-trip record refers to it
    filer->addReference(m_sunId, KvDb::kHardOwnershipRef);
  }
}

void KvViInfo::dwgIn(KvDbDwgFiler* filer) {
  m_centerPoint = filer->rdPoint2d();
  m_target = filer->rdPoint3d();
  m_viewDirection = filer->rdVector3d();
  for (double* value : {&m_viewTwist, &m_lensLength, &m_frontClip, &m_backClip}) *value = filer->rdDouble();
  for (const ViewMode bit : kModesInDwg) setMode(bit, filer->rdBool());
  const KvDb::DwgVersion version = filer->dwgVersion();
  m_renderMode = version > KvDb::vAC14 ? static_cast<KvDb::RenderMode>(filer->rdUInt8()) : KvDb::k2DOptimized;
  if (version <= KvDb::vAC18) return;
  m_backgroundId = filer->rdSoftPointerId();
  m_visualStyleId = filer->rdHardPointerId();
  dwgInLighting(filer);
  m_sunId = filer->rdHardOwnershipId();
}

void KvViInfo::dwgOutLighting(KvDbDwgFiler* filer) const {
  filer->wrBool(m_isDefaultLightingOn);
  filer->wrUInt8(m_defaultLightingType);
  filer->wrDouble(m_brightness);
  filer->wrDouble(m_contrast);
  m_ambientColor.dwgOut(filer);
}

void KvViInfo::dwgInLighting(KvDbDwgFiler* filer) {
  m_isDefaultLightingOn = filer->rdBool();
  m_defaultLightingType = static_cast<KvGiViewportTraits::DefaultLightingType>(filer->rdUInt8());
  m_brightness = filer->rdDouble();
  m_contrast = filer->rdDouble();
  m_ambientColor.dwgIn(filer);
}

// --- DXF

bool KvViInfo::dxfInDisplay(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 281: setRenderMode(static_cast<KvDb::RenderMode>(filer->rdUInt8())); break;
  case 332: m_backgroundId = filer->rdObjectId(); break;
  case 348: m_visualStyleId = filer->rdObjectId(); break;
  case 361: m_sunId = filer->rdObjectId(); break;
  default: return false;
  }
  return true;
}

void KvViInfo::dxfOutLighting(KvDbDxfFiler* filer) const {
  filer->wrBool(292, m_isDefaultLightingOn);
  filer->wrUInt8(282, m_defaultLightingType);
  filer->wrDouble(141, m_brightness);
  filer->wrDouble(142, m_contrast);
  m_ambientColor.dxfOut(filer, 1);
}

bool KvViInfo::dxfInLighting(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 292: m_isDefaultLightingOn = filer->rdBool(); break;
  case 282: m_defaultLightingType = static_cast<KvGiViewportTraits::DefaultLightingType>(filer->rdUInt8()); break;
  case 141: m_brightness = filer->rdDouble(); break;
  case 142: m_contrast = filer->rdDouble(); break;
  case 63:
    filer->pushBackItem();
    m_ambientColor.dxfIn(filer, 1);
    break;
  default: return false;
  }
  return true;
}

// --- round trip

void KvViInfo::roundTripOutDisplay(KvRoundTripWriter& out, const KvString& prefix, KvUInt16 gridFlags) const {
  out.idGroup(prefix + L"BACKGROUND", 330, m_backgroundId);
  out.idGroup(prefix + L"VISUALSTYLE", 340, m_visualStyleId);
  out.group(prefix + L"GRIDDISPLAY", 70, gridFlags);
  out.group(prefix + L"GRIDMAJOR", 70, m_gridMajor);
  out.group(prefix + L"DEFAULTLIGHTING", 280, m_isDefaultLightingOn);
  out.group(prefix + L"DEFAULTLIGHTINGTYPE", 70, m_defaultLightingType);
  out.group(prefix + L"BRIGHTNESS", 141, m_brightness);
  out.group(prefix + L"CONTRAST", 142, m_contrast);
  out.ownedGroup(prefix + L"SUNID", m_sunId);
}

void KvViInfo::roundTripInDisplay(KvRoundTripReader& in, const KvString& prefix, KvUInt16& gridFlags,
                                  const KvDbObjectId& owner) {
  in.group(prefix + L"BACKGROUND", 330, m_backgroundId);
  in.group(prefix + L"VISUALSTYLE", 340, m_visualStyleId);
  in.group(prefix + L"GRIDDISPLAY", 70, gridFlags);
  in.group(prefix + L"GRIDMAJOR", 70, m_gridMajor);
  in.group(prefix + L"DEFAULTLIGHTING", 280, m_isDefaultLightingOn);
  in.group(prefix + L"DEFAULTLIGHTINGTYPE", 70, m_defaultLightingType);
  in.group(prefix + L"BRIGHTNESS", 141, m_brightness);
  in.group(prefix + L"CONTRAST", 142, m_contrast);
  in.ownedGroup(prefix + L"SUNID", m_sunId, owner);
}

void KvViInfo::roundTripInUcs(KvRoundTripReader& in, bool& iconFlag, bool& isUcsPerViewport) {
  if (!in.key(L"UCS")) return;
  const bool hasAxes = in.value(74, iconFlag) && in.value(71, isUcsPerViewport) && roundTripInAxes(in);
  if (hasAxes) {
    in.value(340, m_namedUcsId);
    in.value(341, m_baseUcsId);
  }
  if (!hasAxes || !in.value(79, m_orthoView)) in.skipGroup();
}

void KvViInfo::roundTripInRenderMode(KvRoundTripReader& in) {
  if (!in.key(L"VIEW")) return;
  if (KvDb::RenderMode mode{}; in.value(281, mode))
    setRenderMode(mode);
  else
    in.skipGroup();
}
