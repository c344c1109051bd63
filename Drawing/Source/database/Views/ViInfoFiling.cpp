// Writing and reading the data that views and viewports have in common.
#include "DbDxfFiler.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Filers/DwgFields.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "SceneClasses.h"
#include "ViInfo.h"

namespace {
// The order is that of the bits in the file, so it must not change. kUcsFollow is not among them;
// fileFields files it only with the whole of m_viewMode, when an object is restored.
constexpr KvViInfo::ViewMode kModesInDwg[] = {KvViInfo::kPerspective, KvViInfo::kFrontClip, KvViInfo::kBackClip,
                                              KvViInfo::kFrontClipAtEye};
} // namespace

// --- DWG

void KvViInfo::fileFields(KvDwgFields file) {
  const KvDb::DwgVersion version = file.filer()->dwgVersion();
  // The same statements write and read, depending on the filer, so their order is the file format.
  // A field that is added or moved needs a version check, as the ones below have.
  file(m_centerPoint, m_target, m_viewDirection, m_viewTwist, m_lensLength, m_frontClip, m_backClip);
  // When writing, hasMode supplies the bit. When reading, the value returned comes from the file,
  // and only then is the mode changed.
  for (const ViewMode bit : kModesInDwg)
    if (const bool isOn = file.value(hasMode(bit)); file.isReading()) setMode(bit, isOn);
  if (file.filer()->restoresObject()) file(m_viewMode); // DXF files and lists of values may contain other bits
  // Records up to vAC14 have no render mode. The reader starts from the default, and
  // roundTripInRenderMode can replace it by the mode in the "VIEW" group.
  if (version > KvDb::vAC14)
    file.as<KvUInt8>(m_renderMode);
  else if (file.isReading())
    m_renderMode = KvDb::k2DOptimized;
  if (!file.isReading()) kvdbReportAppearance(file.filer(), m_backgroundId);
  // Older records have no room for these fields, and reading one leaves the members as they are.
  // For viewports, roundTripOutDisplay and roundTripInDisplay carry them instead.
  if (version > KvDb::vAC18) {
    file(m_backgroundId, m_visualStyleId);
    fileLighting(file);
    file(m_sunId);
  } else if (version > KvDb::vAC12 && !file.isReading()) {
    // the reference to the sun is written, as the round-trip record refers to it
    file.filer()->addReference(m_sunId, KvDb::kHardOwnershipRef);
  }
}

void KvViInfo::fileNewParts(KvDwgFields file) { file(m_newParts.hasUcs, m_newParts.hasElevation); }

void KvViInfo::fileLighting(KvDwgFields file) {
  file(m_isDefaultLightingOn);
  file.as<KvUInt8>(m_defaultLightingType);
  file(m_brightness, m_contrast, m_ambientColor);
}

// --- DXF

static bool isSunOfAnother(const KvDbObjectId& id, const KvDbObjectId& owner) {
  // A sun that cannot be opened does not count as the sun of another object, so its id is
  // accepted.
  const KvDbObjectPtr sun = id.openObject();
  return !sun.isNull() && sun->ownerId() != owner;
}

bool KvViInfo::dxfInDisplay(KvDbDxfFiler* filer, int code, const KvDbObjectId& owner) {
  switch (code) {
  case 281: setRenderMode(static_cast<KvDb::RenderMode>(filer->rdUInt8())); break;
  case 332: m_backgroundId = filer->rdObjectId(); break;
  case 348: m_visualStyleId = filer->rdObjectId(); break;
  case 361:
    // The id is read before the test, so the value is consumed even if it is refused; m_sunId then
    // stays as it was. The type of the filer is tested first, so no sun is opened while a file is
    // being read.
    if (const KvDbObjectId sun = filer->rdObjectId();
        filer->filerType() != KvDbFiler::kBagFiler || !isSunOfAnother(sun, owner))
      m_sunId = sun;
    break;
  // Nothing has been read at this point, so the caller can still handle the value itself.
  default: return false;
  }
  return true;
}

void KvViInfo::dxfOutLighting(KvDbDxfFiler* filer) const {
  filer->wrBool(292, m_isDefaultLightingOn);
  filer->wrUInt8(282, m_defaultLightingType);
  filer->wrDouble(141, m_brightness, filer->kAllDigits);
  filer->wrDouble(142, m_contrast, filer->kAllDigits);
  // The 1 is added to the usual group code of a colour, 62, which gives the 63 that dxfInLighting
  // waits for.
  m_ambientColor.dxfOut(filer, 1);
}

bool KvViInfo::dxfInLighting(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 292: m_isDefaultLightingOn = filer->rdBool(); break;
  case 282: m_defaultLightingType = static_cast<KvGiViewportTraits::DefaultLightingType>(filer->rdUInt8()); break;
  case 141: m_brightness = filer->rdDouble(); break;
  case 142: m_contrast = filer->rdDouble(); break;
  case 63:
    // A colour can take up several groups. The first is put back so that dxfIn finds the colour
    // from its beginning.
    filer->pushBackItem();
    m_ambientColor.dxfIn(filer, 1);
    break;
  default: return false;
  }
  return true;
}

// --- round trip

void KvViInfo::roundTripOutDisplay(KvRoundTripWriter& out, const KvString& prefix, KvUInt16 gridFlags) const {
  // The keys and group codes must agree with those in roundTripInDisplay. The grid flags come from
  // the caller, as this structure has no member for them.
  out.idGroup(prefix + L"BACKGROUND", 330, m_backgroundId);
  out.idGroup(prefix + L"VISUALSTYLE", 340, m_visualStyleId);
  out.group(prefix + L"GRIDDISPLAY", 70, gridFlags);
  out.group(prefix + L"GRIDMAJOR", 70, m_gridMajor);
  out.group(prefix + L"DEFAULTLIGHTING", 280, m_isDefaultLightingOn);
  out.group(prefix + L"DEFAULTLIGHTINGTYPE", 70, m_defaultLightingType);
  out.group(prefix + L"BRIGHTNESS", 141, m_brightness);
  out.group(prefix + L"CONTRAST", 142, m_contrast);
  out.ownedGroup(prefix + L"SUNID", kSunClassName, m_sunId);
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
  in.ownedGroup(prefix + L"SUNID", kSunClassName, m_sunId, owner);
}

void KvViInfo::roundTripInUcs(KvRoundTripReader& in, bool& iconFlag, bool& isUcsPerViewport) {
  if (!in.key(L"UCS")) return;
  // The values are read in the order of the group, and the first missing one stops the reading.
  // What has been read until then is kept.
  const bool hasAxes = in.value(74, iconFlag) && in.value(71, isUcsPerViewport) && roundTripInAxes(in);
  if (hasAxes) {
    in.value(340, m_namedUcsId);
    in.value(341, m_baseUcsId);
  }
  // The orthographic view is the last value. If it or an earlier one is missing, the rest of the
  // group is skipped so that reading can go on with the next key.
  if (!hasAxes || !in.value(79, m_orthoView)) in.skipGroup();
}

void KvViInfo::roundTripInRenderMode(KvRoundTripReader& in) {
  if (!in.key(L"VIEW")) return;
  // The mode is read into a local variable so that setRenderMode can check its range.
  if (KvDb::RenderMode mode{}; in.value(281, mode))
    setRenderMode(mode);
  else
    in.skipGroup();
}
