// Named views in files, and their conversion for old versions.
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbViewTableRecordImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Filers/DwgFields.h"
#include "SceneClasses.h"
#include "Host/HostReports.h"
#include "KvMessages.h"

using View = KvDbViewTableRecord;
using ViewImpl = KvDbViewTableRecordImpl;

// --- DWG. Undo and paging also need the values that files do not contain.

void View::dwgOutFields(KvDbDwgFiler* filer) const {
  // The order and the version limits here must match dwgInFields step by step, since DWG data
  // carries no field codes. Files up to vAC14 get just the paper-space flag after the base fields,
  // files up to vAC18 also the UCS, and later ones the camera flag and the live section.
  KvDbAbstractViewTableRecord::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  filer->wrBool(!impl->isModelSpaceView());
  if (filer->dwgVersion() <= KvDb::vAC14) return;
  filer->wrBool(impl->m_ucsFlag);
  // A file gets the UCS only if the flag is set. Undo and paging get it regardless, because
  // disassociateUcsFromView clears the flag but leaves the UCS values in place.
  if (impl->m_ucsFlag || filer->restoresObject()) impl->fileUcs(KvDwgFields::writer(filer));
  if (filer->dwgVersion() <= KvDb::vAC18) return;
  filer->wrBool(impl->m_isCameraPlottable);
  filer->wrSoftPointerId(impl->m_liveSectionId);
  // Files do not get the camera link, only filers that restore the object do.
  if (filer->restoresObject()) filer->wrSoftPointerId(impl->m_cameraId);
}

KvResult View::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbAbstractViewTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->setPaperSpace(filer->rdBool());
  if (filer->dwgVersion() <= KvDb::vAC14) return eOk;
  impl->m_ucsFlag = filer->rdBool();
  // fileUcs serves both directions, so the order of the UCS fields is defined in one place. The
  // flag must be read before it, because it decides whether the fields follow.
  if (impl->m_ucsFlag || filer->restoresObject()) impl->fileUcs(KvDwgFields::reader(filer));
  if (filer->dwgVersion() <= KvDb::vAC18) return eOk;
  impl->m_isCameraPlottable = filer->rdBool();
  impl->m_liveSectionId = filer->rdSoftPointerId();
  if (filer->restoresObject()) impl->m_cameraId = filer->rdSoftPointerId();
  return eOk;
}

// --- DXF

void ViewImpl::dxfOutOldGroups(const KvDbObject* view, KvDbDxfFiler* filer) const {
  filer->wrDouble(40, m_viewHeight);
  filer->wrPoint2d(10, m_centerPoint);
  filer->wrDouble(41, m_viewWidth);
  filer->wrVector3d(11, m_viewDirection);
  constexpr int kAC1004 = 11;
  if (filer->dwgVersion() <= kAC1004) return;
  filer->wrPoint3d(12, m_target);
  // The view itself keeps its lens length; the file gets kNormalLens, and the host is warned under
  // the name of the view.
  if (hasWrongLens()) {
    KvDbBaseHostAppServices& host = kvdbHostOf(view->database());
    host.warning(host.formatMessage(msgLensLengthNotSaved, kvDbGetObjectName(view), m_lensLength));
  }
  filer->wrDouble(42, hasWrongLens() ? kNormalLens : m_lensLength);
  filer->wrDouble(43, m_frontClip);
  filer->wrDouble(44, m_backClip);
  filer->wrAngle(50, m_viewTwist);
  if (filer->dwgVersion() > KvDb::vAC21) filer->wrObjectIdOpt(361, m_sunId);
  filer->wrInt16(71, dxfViewMode());
}

bool ViewImpl::dxfInOldGroup(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 10: filer->rdPoint2d(m_centerPoint); break;
  case 11: filer->rdVector3d(m_viewDirection); break;
  case 12: filer->rdPoint3d(m_target); break;
  case 41: m_viewWidth = filer->rdDouble(); break;
  case 50: m_viewTwist = filer->rdAngle(); break;
  // Groups such as 40 and 42, which dxfOutOldGroups writes but no case names, are left to
  // dxfInCamera, whose result tells the caller whether the group was taken.
  default: return dxfInCamera(filer, code);
  }
  return true;
}

void ViewImpl::dxfOutUcs(KvDbDxfFiler* filer) const {
  // A bag filer gets the origin and the axes unconditionally, while for other filers the Opt calls
  // are given a default to compare with.
  if (filer->filerType() == KvDbFiler::kBagFiler) {
    filer->wrPoint3d(110, m_ucsOrigin, filer->kAllDigits);
    filer->wrVector3d(111, m_ucsXAxis);
    filer->wrVector3d(112, m_ucsYAxis);
  } else {
    filer->wrPoint3dOpt(110, m_ucsOrigin, KvGePoint3d(), filer->kAllDigits);
    filer->wrVector3dOpt(111, m_ucsXAxis, KvGeVector3d::kIdentity);
    filer->wrVector3dOpt(112, m_ucsYAxis, KvGeVector3d::kIdentity);
  }
  filer->wrInt16(79, static_cast<KvInt16>(m_orthoView));
  filer->wrDouble(146, m_elevation);
  filer->wrObjectIdOpt(345, m_namedUcsId);
  filer->wrObjectIdOpt(346, m_baseUcsId);
}

void View::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  impl->dxfOutOldGroups(this, filer);
  if (filer->dwgVersion() <= KvDb::vAC14) return;
  filer->wrUInt8(281, impl->m_renderMode);
  filer->wrInt16(72, impl->m_ucsFlag);
  if (filer->dwgVersion() > KvDb::vAC18) {
    filer->wrInt16(73, impl->m_isCameraPlottable);
    filer->wrObjectIdOpt(332, impl->m_backgroundId);
    filer->wrObjectIdOpt(334, impl->m_liveSectionId);
    filer->wrObjectIdOpt(348, impl->m_visualStyleId);
  }
  if (impl->m_ucsFlag) impl->dxfOutUcs(filer);
}

KvResult View::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker the record keeps its present values, and this still counts as
  // success.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    KV_ASSERT_TEXT_ONCE(code != 361 || filer->dwgVersion() > KvDb::vAC21, "pFiler->dwgVersion() > KvDb::vAC21");
    switch (code) {
    case 72: impl->m_ucsFlag = filer->rdInt16() != 0; break;
    case 73: impl->m_isCameraPlottable = filer->rdInt16() != 0; break;
    case 334: impl->m_liveSectionId = filer->rdObjectId(); break;
    default:
      // The handlers are tried in turn, and the first that knows the code ends the chain. Only a
      // code that all three decline is reported.
      if (!impl->dxfInOldGroup(filer, code) && !impl->dxfInUcs(filer, code) &&
          !impl->dxfInDisplay(filer, code, objectId()))
        filer->reportUnknownGroup();
    }
  }
  return eOk;
}

void View::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  impl->dxfOutOldGroups(this, filer);
}

KvResult View::dxfInFields_R12(KvDbDxfFiler* filer) {
  // No subclass marker is expected here, so the loop runs until the object ends or extended data
  // begins. The result of dxfInOldGroup is ignored: groups it does not know are passed over
  // without a report.
  Impl* impl = writing<Impl>(this);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) impl->dxfInOldGroup(filer, filer->nextItem());
  return eOk;
}

// --- conversion for old versions

void ViewImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbAbstractViewTableRecordImpl::decomposeForSave(object, type, version);
  // Only DWG files up to vAC18 need this, for which dwgOutFields leaves out the camera flag and
  // the live section. The groups below keep them for composeForLoad.
  if (type != KvDb::kDwg || version > KvDb::vAC18 || !kvdbSavesRoundTrip(object)) return;
  KvRoundTripWriter out(object);
  out.group(L"CAMERAPLOTTABLE", 70, m_isCameraPlottable);
  out.idGroup(L"LIVESECTIONID", 330, m_liveSectionId);
  out.idGroup(L"BACKGROUND", 330, m_backgroundId);
  out.idGroup(L"VISUALSTYLE", 340, m_visualStyleId);
  out.ownedGroup(L"SUNID", kSunClassName, m_sunId);
  // Up to vAC14 dwgOutFields also omits the UCS flag and the UCS, so they join the record here.
  // roundTripInOwnUcs reads them in this order: 72, axes, 340, 79.
  if (version <= KvDb::vAC14) {
    roundTripOutAxes(out.key(L"UCS").value(72, m_ucsFlag));
    if (!m_baseUcsId.isNull()) out.value(340, KvDbObjectId(m_baseUcsId));
    out.value(79, m_orthoView).group(L"VIEW", 281, m_renderMode);
  }
  out.append();
}

bool ViewImpl::roundTripInOwnUcs(KvRoundTripReader& in) {
  if (!in.key(L"UCS") || !in.value(72, m_ucsFlag) || !roundTripInAxes(in)) return false;
  // The writer omits 340 for a null base UCS, so a missing one is no failure and the result is
  // ignored.
  in.value(340, m_baseUcsId);
  return in.value(79, m_orthoView);
}

void ViewImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                              KvDbAuditInfo* auditInfo) {
  KvDbAbstractViewTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  KvRoundTripReader in(object, KvRoundTripReader::kAfterFirstLetter);
  const auto dropDamaged = [&](bool isRead) {
    if (!isRead) in.skipGroup();
  };
  // The groups are read in the order in which decomposeForSave writes them. One that cannot be
  // read is skipped, so that damage to it does not cost the groups after it.
  dropDamaged(in.group(L"CAMERAPLOTTABLE", 70, m_isCameraPlottable));
  dropDamaged(in.group(L"LIVESECTIONID", 330, m_liveSectionId));
  dropDamaged(in.group(L"BACKGROUND", 330, m_backgroundId));
  dropDamaged(in.group(L"VISUALSTYLE", 340, m_visualStyleId));
  dropDamaged(in.ownedGroup(L"SUNID", kSunClassName, m_sunId));
  dropDamaged(roundTripInOwnUcs(in));
  roundTripInRenderMode(in);
  in.finish();
  KvViInfo::composeForLoad(object, type, version);
}
