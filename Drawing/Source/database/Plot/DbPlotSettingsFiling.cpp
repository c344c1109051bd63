// Page setups in files, and the data that older versions do not support.
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbPlotSettingsImpl.h"
#include "DbVisualStyle.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Files/IdsInFiles.h"
#include "Objects/ObjectAudit.h"
#include "Objects/ReferenceCheck.h"

namespace {

// The number is not checked, so a value without an enumerator is kept as it was read.
template<class Enum, class Filer> void readPlotChoice(Filer* filer, Enum& value) {
  value = static_cast<Enum>(filer->rdInt16());
}

// The order of the pointers is the order in the file, and it has to match the list given to
// writePlotNumbers().
void readPlotNumbers(KvDbDwgFiler* filer, std::initializer_list<double*> values) {
  for (double* value : values) *value = filer->rdDouble();
}

void writePlotNumbers(KvDbDwgFiler* filer, std::initializer_list<double> values) {
  for (const double value : values) filer->wrDouble(value);
}

// Restores the defaults of the three numbers that versions up to vAC15 do not store. The id of the
// shading object is not touched.
void resetShading(KvPlotValues& values) {
  const KvPlotValues fresh;
  values.m_shadePlot = fresh.m_shadePlot;
  values.m_shadePlotResLevel = fresh.m_shadePlotResLevel;
  values.m_shadePlotCustomDPI = fresh.m_shadePlotCustomDPI;
}

// Compares the same three numbers that resetShading() restores. If all are defaults, an old file
// needs no extra records, since reading it gives the defaults anyway.
bool hasOwnShading(const KvPlotValues& values) {
  const KvPlotValues fresh;
  return values.m_shadePlot != fresh.m_shadePlot || values.m_shadePlotResLevel != fresh.m_shadePlotResLevel ||
         values.m_shadePlotCustomDPI != fresh.m_shadePlotCustomDPI;
}

} // namespace

// The setup stores its shading object as a soft pointer, which does not make the object needed.
// Filers that collect what to clone or what may be purged are therefore told of a hard reference;
// files get nothing from this call.
void kvdbReportAppearance(KvDbDwgFiler* filer, const KvDbObjectId& id) {
  const bool asksForNeeds =
      filer->filerType() == KvDbFiler::kWblockCloneFiler || filer->filerType() == KvDbFiler::kPurgeFiler;
  if (asksForNeeds && (kvdbRefersTo(id, KvDbVisualStyle::desc()) || kvdbRefersTo(id, kClassOfOtherModule)))
    filer->addReference(id, KvDb::kHardPointerRef);
}

void KvDbPlotSettingsImpl::readPlotViewName(const KvString& name, const KvDbFiler* filer) {
  setPlotViewName(name, filer->database());
  // While a file is being read, the view may not be there to be found yet, so the name is kept and
  // composeForLoad() tries again. With other filers, or if the view was found, an earlier pending
  // name is cleared.
  m_unresolvedViewName = m_plotViewId.isNull() && filer->isFile() ? name : KvString();
}

// --- DWG

void KvDbPlotSettings::dwgOutFields(KvDbDwgFiler* filer) const {
  // The fields carry no keys, so each value, its type and each condition on the version must have
  // its counterpart at the same place in dwgInFields().
  const Impl& it = *reading<Impl>(this);
  KvDbObject::dwgOutFields(filer);
  const KvDb::DwgVersion version = filer->dwgVersion();
  // Goes only to filers that are no files, so the file format is not affected, and the reader has
  // to test the same condition.
  if (!filer->isFile()) filer->wrString(it.m_requestedMediaName);
  filer->wrString(it.m_plotSettingsName);
  filer->wrString(it.m_plotCfgName);
  // Writes the flags with the model bit that applies now, not the one stored.
  filer->wrInt16(static_cast<KvInt16>(it.effectivePlotFlags()));
  const KvPlotPaper& paper = it.m_paper;
  writePlotNumbers(filer, {paper.left, paper.bottom, paper.right, paper.top, paper.width, paper.height});
  filer->wrString(it.m_canonicalMediaName);
  writePlotNumbers(filer, {it.m_plotOrigin.x, it.m_plotOrigin.y});
  filer->wrInt16(it.m_plotPaperUnits);
  filer->wrInt16(it.m_plotRotation);
  filer->wrInt16(it.m_plotType);
  writePlotNumbers(filer, {it.m_windowLowerLeft.x, it.m_windowLowerLeft.y});
  writePlotNumbers(filer, {it.m_windowUpperRight.x, it.m_windowUpperRight.y});
  // Up to vAC15 the view is stored by name, later by id.
  version > KvDb::vAC15 ? filer->wrHardPointerId(it.m_plotViewId)
                        : filer->wrString(kvdbNameForFiler(filer, it.m_plotViewId));
  writePlotNumbers(filer, {it.m_customScaleNumerator, it.m_customScaleDenominator});
  filer->wrString(it.m_currentStyleSheet);
  filer->wrInt16(it.m_stdScaleType);
  writePlotNumbers(filer, {it.m_stdScale, it.m_paperImageOrigin.x, it.m_paperImageOrigin.y});
  // Stands before the return below, so references are reported for old versions too.
  kvdbReportAppearance(filer, it.m_shadePlotId);
  if (version <= KvDb::vAC15) return;
  filer->wrInt16(it.m_shadePlot);
  filer->wrInt16(it.m_shadePlotResLevel);
  filer->wrInt16(it.m_shadePlotCustomDPI);
  // Versions up to vAC18 have no place for the id; decomposeForSave() keeps it in a record
  // instead.
  if (version > KvDb::vAC18) filer->wrSoftPointerId(it.m_shadePlotId);
}

KvResult KvDbPlotSettings::dwgInFields(KvDbDwgFiler* filer) {
  Impl& it = *writing<Impl>(this);
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  const KvDb::DwgVersion version = filer->dwgVersion();
  // Present only if dwgOutFields() wrote to a filer that is no file; reading it from a file would
  // shift all values that follow.
  if (!filer->isFile()) it.m_requestedMediaName = filer->rdString();
  it.m_plotSettingsName = filer->rdString();
  it.m_plotCfgName = filer->rdString();
  readPlotChoice(filer, it.m_plotLayoutFlags);
  KvPlotPaper& paper = it.m_paper;
  readPlotNumbers(filer, {&paper.left, &paper.bottom, &paper.right, &paper.top, &paper.width, &paper.height});
  it.m_canonicalMediaName = filer->rdString();
  readPlotNumbers(filer, {&it.m_plotOrigin.x, &it.m_plotOrigin.y});
  readPlotChoice(filer, it.m_plotPaperUnits);
  readPlotChoice(filer, it.m_plotRotation);
  readPlotChoice(filer, it.m_plotType);
  readPlotNumbers(filer, {&it.m_windowLowerLeft.x, &it.m_windowLowerLeft.y});
  readPlotNumbers(filer, {&it.m_windowUpperRight.x, &it.m_windowUpperRight.y});
  if (version > KvDb::vAC15)
    it.m_plotViewId = filer->rdHardPointerId();
  else
    it.readPlotViewName(filer->rdString(), filer);
  readPlotNumbers(filer, {&it.m_customScaleNumerator, &it.m_customScaleDenominator});
  it.m_currentStyleSheet = filer->rdString();
  readPlotChoice(filer, it.m_stdScaleType);
  readPlotNumbers(filer, {&it.m_stdScale, &it.m_paperImageOrigin.x, &it.m_paperImageOrigin.y});
  // An object that is read again must not keep earlier shading when the version has none, so the
  // defaults come before the return.
  resetShading(it);
  if (version <= KvDb::vAC15) return eOk;
  readPlotChoice(filer, it.m_shadePlot);
  readPlotChoice(filer, it.m_shadePlotResLevel);
  it.m_shadePlotCustomDPI = filer->rdInt16();
  // For versions after vAC15 and up to vAC18 the numbers come from the file, but the id comes
  // later from the record that composeForLoad() reads.
  if (version > KvDb::vAC18) it.m_shadePlotId = filer->rdSoftPointerId();
  return eOk;
}

// --- DXF

// Returns the number that belongs to one of the groups 40 to 49 and 140 to 143; null for other groups.
template<class Values> static auto* plotNumberOfGroup(Values& it, int code) {
  // The position in this list decides the group, so the order must not change. The pointers lead
  // into `it`: for the const object of the writer they are const, and for the reader they can be
  // written through.
  const auto numbers = {
      &it.m_paper.left,           &it.m_paper.bottom,          &it.m_paper.right,        &it.m_paper.top,
      &it.m_paper.width,          &it.m_paper.height,          &it.m_plotOrigin.x,       &it.m_plotOrigin.y,
      &it.m_windowLowerLeft.x,    &it.m_windowLowerLeft.y,     &it.m_windowUpperRight.x, &it.m_windowUpperRight.y,
      &it.m_customScaleNumerator, &it.m_customScaleDenominator};
  // Groups 40 to 49 are entries 0 to 9, so 45 is entry 5, the paper height.
  if (code >= 40 && code <= 49) return numbers.begin()[code - 40];
  // Groups 140 to 143 follow as entries 10 to 13, hence 130: 142 is entry 12, the numerator of the
  // custom scale.
  return code >= 140 && code <= 143 ? numbers.begin()[code - 130] : nullptr;
}

void KvDbPlotSettings::dxfOutFields(KvDbDxfFiler* filer) const {
  const Impl& it = *reading<Impl>(this);
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrString(1, it.m_plotSettingsName);
  filer->wrName(2, it.m_plotCfgName);
  filer->wrString(4, it.m_canonicalMediaName);
  filer->wrName(6, kvdbNameForFiler(filer, it.m_plotViewId));
  // The two numbers of the custom scale are written with all digits, because their quotient is the
  // plot scale.
  for (const int code : {40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 140, 141, 142, 143})
    filer->wrDouble(code, *plotNumberOfGroup(it, code), code == 142 || code == 143 ? filer->kAllDigits : -1);
  filer->wrInt16(70, static_cast<KvInt16>(it.m_plotLayoutFlags));
  filer->wrInt16(72, it.m_plotPaperUnits);
  filer->wrInt16(73, it.m_plotRotation);
  filer->wrInt16(74, it.m_plotType);
  filer->wrName(7, it.m_currentStyleSheet);
  filer->wrInt16(75, it.m_stdScaleType);
  if (filer->dwgVersion() > KvDb::vAC15) {
    filer->wrInt16(76, it.m_shadePlot);
    filer->wrInt16(77, it.m_shadePlotResLevel);
    filer->wrInt16(78, it.m_shadePlotCustomDPI);
  }
  filer->wrDouble(147, it.m_stdScale, filer->kAllDigits);
  filer->wrDouble(148, it.m_paperImageOrigin.x);
  filer->wrDouble(149, it.m_paperImageOrigin.y);
  // Unlike in DWG, a null id is left out, since a reader can tell from the group codes that it is
  // missing.
  if (filer->dwgVersion() > KvDb::vAC18 && !it.m_shadePlotId.isNull()) filer->wrObjectId(333, it.m_shadePlotId);
}

KvResult KvDbPlotSettings::dxfInFields(KvDbDxfFiler* filer) {
  Impl& it = *writing<Impl>(this);
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the marker there is no data of this class; that is no error, and the values stay as
  // they are.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // Old files lack groups 76 to 78, and the shading must then be the default. Other values whose
  // groups are missing stay unchanged.
  resetShading(it);
  while (!filer->atEOF()) {
    switch (const int code = filer->nextItem()) {
    case 1: it.m_plotSettingsName = filer->rdString(); break;
    case 2: it.m_plotCfgName = filer->rdString(); break;
    case 4: it.m_canonicalMediaName = filer->rdString(); break;
    // The name is resolved at once or kept for composeForLoad(), as with old DWG files.
    case 6: it.readPlotViewName(filer->rdName(), filer); break;
    case 7: it.m_currentStyleSheet = filer->rdString(); break;
    case 70: readPlotChoice(filer, it.m_plotLayoutFlags); break;
    case 72: readPlotChoice(filer, it.m_plotPaperUnits); break;
    case 73: readPlotChoice(filer, it.m_plotRotation); break;
    case 74: readPlotChoice(filer, it.m_plotType); break;
    case 75: readPlotChoice(filer, it.m_stdScaleType); break;
    case 76: readPlotChoice(filer, it.m_shadePlot); break;
    case 77: readPlotChoice(filer, it.m_shadePlotResLevel); break;
    case 78: it.m_shadePlotCustomDPI = filer->rdInt16(); break;
    case 147: it.m_stdScale = filer->rdDouble(); break;
    case 148: it.m_paperImageOrigin.x = filer->rdDouble(); break;
    case 149: it.m_paperImageOrigin.y = filer->rdDouble(); break;
    case 333: it.m_shadePlotId = filer->rdObjectId(); break;
    default:
      // The same table serves writing and reading, so the numbers need no cases of their own. A
      // group that is in neither place is reported.
      if (double* number = plotNumberOfGroup(it, code))
        *number = filer->rdDouble();
      else
        filer->reportUnknownGroup();
    }
  }
  return eOk;
}

// --- older versions

void KvDbPlotSettingsImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(object, type, version);
  // The records are only for files that are to give the data back when they are loaded again.
  if (!kvdbSavesRoundTrip(object)) return;
  KvRoundTripWriter out(object);
  // The format has no place for the id in these versions. A file of vAC18 gets this record alone,
  // because it stores the other three numbers itself; one of vAC15 may get all four.
  if (version > KvDb::vAC12 && version <= KvDb::vAC18) out.idGroup(L"SHADEPLOTID", 330, m_shadePlotId);
  // Default shading is left out, as resetShading() gives the same values on loading.
  if (version <= KvDb::vAC15 && hasOwnShading(*this)) {
    out.group(L"SHADEPLOT", 70, m_shadePlot);
    out.group(L"SHADEPLOTRESLEVEL", 70, m_shadePlotResLevel);
    out.group(L"SHADEPLOTCUSTOMDPI", 70, m_shadePlotCustomDPI);
  }
  out.prepend(); // other programs expect them at the beginning
}

void KvDbPlotSettingsImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                          KvDbAuditInfo* auditInfo) {
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  // The second try for a name that was not found during reading. The exchange empties the member
  // first, so the name is tried only once more and is dropped if the view does not exist.
  if (!m_unresolvedViewName.isEmpty()) setPlotViewName(std::exchange(m_unresolvedViewName, KvString()), database());
  // The records are in the extension dictionary; without one there is nothing to restore.
  if (safeXDictionary(auditInfo).isNull()) return;
  KvRoundTripReader in(object);
  // Read into a local, so an id that came from the file stays if there is no such record.
  if (KvDbObjectId id; in.group(L"SHADEPLOTID", 330, id)) m_shadePlotId = id;
  in.group(L"SHADEPLOT", 70, m_shadePlot);
  in.group(L"SHADEPLOTRESLEVEL", 70, m_shadePlotResLevel);
  in.group(L"SHADEPLOTCUSTOMDPI", 70, m_shadePlotCustomDPI);
  in.finish();
}

// --- audit

void KvDbPlotSettingsImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  // The file readers store numbers unchecked, so NaN and infinity are looked for here. The two
  // lists together cover each floating-point value that dwgInFields() and dxfInFields() fill; a
  // new one has to be added here as well.
  audit.checkFinite({&m_paper.width, &m_paper.height, &m_paper.left, &m_paper.bottom, &m_paper.right, &m_paper.top});
  audit.checkFinite({&m_plotOrigin.x, &m_plotOrigin.y, &m_paperImageOrigin.x, &m_paperImageOrigin.y,
                     &m_windowLowerLeft.x, &m_windowLowerLeft.y, &m_windowUpperRight.x, &m_windowUpperRight.y,
                     &m_stdScale, &m_customScaleNumerator, &m_customScaleDenominator});
}
