/*
 * Derives, applies, files and repairs the UCS of a view. The functions that derive a UCS return a
 * new value and leave the object as it is; current and makeCurrent copy the UCS from and to the
 * header variables of model or paper space. An orthographic UCS belongs to a base UCS, where a
 * null id stands for the world, and isOrthographic accepts it only while that base is also the one
 * of the drawing. kvdbCheckUcsAxes repairs the axes in a copy and stores it if the repair is
 * accepted.
 */
#include "UCSInfo.h"

#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbObjectName.h"
#include "DbUCSTable.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Filers/DwgFields.h"
#include "Ge/KvGeMatrix3d.h"
#include "Host/HostReports.h"
#include "Objects/ObjectAudit.h"
#include "Undo/DatabaseRecords.h"
#include <cmath>

namespace {

bool isOneOfSix(KvDb::OrthographicView view) { return view >= KvDb::kTopView && view <= KvDb::kRightView; }

KvDbObjectId baseOf(const KvDbDatabase* database, KvUcsSpace space) {
  return space == KvUcsSpace::kModel ? database->getUCSBASE() : database->getPUCSBASE();
}

} // namespace

// --- deriving another UCS

void kvdbOrthographicAxes(KvDb::OrthographicView view, KvGeVector3d& xAxis, KvGeVector3d& yAxis) {
  if (!isOneOfSix(view)) throw KvError(eInvalidInput);
  // Copies, because xAxis and yAxis are both input and output.
  const KvGeVector3d x = xAxis, y = yAxis, z = x.crossProduct(y);
  // One row for each view, counted from kTopView. With the world axes, kTopView + 2 picks {x, z}:
  // X is (1, 0, 0) and Y is (0, 0, 1).
  const KvGeVector3d axes[][2] = {{x, y}, {-x, y}, {x, z}, {-x, z}, {-y, z}, {y, z}};
  xAxis = axes[view - KvDb::kTopView][0] + KvGeVector3d(); // adding the zero vector removes negative zeros
  yAxis = axes[view - KvDb::kTopView][1] + KvGeVector3d();
}

KvUCSInfo KvUCSInfo::withAxes(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) const {
  // Starts from a new KvUCSInfo, so the name, the base and the orthographic view are dropped; only
  // the elevation carries over.
  KvUCSInfo other;
  other.m_ucsOrigin = origin;
  other.m_ucsXAxis = xAxis.normal(KvGeContext::gZeroTol);
  other.m_ucsYAxis = yAxis.normal(KvGeContext::gZeroTol);
  other.m_elevation = m_elevation;
  if (!other.m_ucsXAxis.isPerpendicularTo(other.m_ucsYAxis)) throw KvError(eAxesNotPerpendicular);
  return other;
}

KvUCSInfo KvUCSInfo::withOrthographic(KvDb::OrthographicView view, const KvDbDatabase* database,
                                      KvUcsSpace space) const {
  if (!database) throw KvError(eNoDatabase);
  KvGePoint3d origin = space == KvUcsSpace::kModel ? database->getUCSBASEORG(view) : database->getPUCSBASEORG(view);
  KvGeVector3d xAxis = KvGeVector3d::kXAxis, yAxis = KvGeVector3d::kYAxis;
  // A base record replaces both the origin from the header variables and the world axes. Without
  // one, the view is relative to the world.
  if (const KvDbUCSTableRecordPtr base = baseOf(database, space).openObject(); !base.isNull()) {
    origin = base->ucsBaseOrigin(view);
    xAxis = base->xAxis();
    yAxis = base->yAxis();
  }
  kvdbOrthographicAxes(view, xAxis, yAxis);
  KvUCSInfo other = withAxes(origin, xAxis, yAxis);
  other.m_orthoView = view;
  other.m_baseUcsId = baseOf(database, space);
  return other;
}

KvUCSInfo KvUCSInfo::withRecord(const KvDbObjectId& ucsId) const {
  const KvDbUCSTableRecordPtr record = ucsId.safeOpenObject();
  KvUCSInfo other = withAxes(record->origin(), record->xAxis(), record->yAxis());
  other.m_namedUcsId = ucsId;
  return other;
}

void KvUCSInfo::moveUcs(const KvGeMatrix3d& move) {
  m_ucsOrigin.transformBy(move);
  m_ucsXAxis.transformBy(move);
  m_ucsYAxis.transformBy(move);
  if (m_baseUcsId.isNull()) m_orthoView = KvDb::kNonOrthoView; // the world has not been moved
}

bool KvUCSInfo::isOrthographic(const KvDbDatabase* database, KvUcsSpace space) const {
  return database && isOneOfSix(m_orthoView) && baseOf(database, space) == KvDbObjectId(m_baseUcsId);
}

KvUCSInfo KvUCSInfo::current(const KvDbDatabase* database, KvUcsSpace space) {
  const bool isModel = space == KvUcsSpace::kModel;
  KvUCSInfo ucs;
  ucs.m_ucsOrigin = isModel ? database->getUCSORG() : database->getPUCSORG();
  ucs.m_ucsXAxis = isModel ? database->getUCSXDIR() : database->getPUCSXDIR();
  ucs.m_ucsYAxis = isModel ? database->getUCSYDIR() : database->getPUCSYDIR();
  ucs.m_elevation = isModel ? database->getELEVATION() : database->getPELEVATION();
  ucs.m_namedUcsId = isModel ? database->getUCSNAME() : database->getPUCSNAME();
  const int view = isModel ? database->getUCSORTHOVIEW() : database->getPUCSORTHOVIEW();
  // The base is meaningful only together with an orthographic view, so other values leave both at
  // their defaults.
  if (!isOneOfSix(KvDb::OrthographicView(view))) return ucs;
  ucs.m_orthoView = KvDb::OrthographicView(view);
  ucs.m_baseUcsId = baseOf(database, space);
  return ucs;
}

bool KvUCSInfo::makeCurrent(KvDbDatabase* database, KvUcsSpace space, KvUcsParts parts) const {
  const bool isModel = space == KvUcsSpace::kModel;
  if (parts.hasElevation) isModel ? database->setELEVATION(m_elevation) : database->setPELEVATION(m_elevation);
  if (!parts.hasUcs) return false;
  // Each space has one base, so a view relative to another base is passed on as not orthographic.
  // The axes stay the same.
  const int view = isOrthographic(database, space) ? m_orthoView : KvDb::kNonOrthoView;
  return (isModel ? kvdbSetUcsHeaderVars : kvdbSetPaperUcsHeaderVars)(database, m_ucsOrigin, m_ucsXAxis, m_ucsYAxis,
                                                                      m_namedUcsId, view);
}

// --- writing and reading

void KvUCSInfo::fileUcs(KvDwgFields file) {
  // Serves both directions, since the caller passes a reader or a writer, so the order of the
  // fields cannot differ between them.
  file(m_ucsOrigin, m_ucsXAxis, m_ucsYAxis, m_elevation);
  file.as<KvInt16>(m_orthoView);
  file(m_namedUcsId, m_baseUcsId);
}

bool KvUCSInfo::dxfInUcs(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 110: filer->rdPoint3d(m_ucsOrigin); break;
  case 111: filer->rdVector3d(m_ucsXAxis); break;
  case 112: filer->rdVector3d(m_ucsYAxis); break;
  case 146: m_elevation = filer->rdDouble(); break;
  case 79: m_orthoView = static_cast<KvDb::OrthographicView>(filer->rdInt16()); break;
  case 345: m_namedUcsId = filer->rdObjectId(); break;
  case 346: m_baseUcsId = filer->rdObjectId(); break;
  default: return false;
  }
  return true;
}

void KvUCSInfo::roundTripOutAxes(KvRoundTripWriter& out) const {
  // Three items share the code 10 and differ only by position: origin, X axis, Y axis.
  // roundTripInAxes relies on it.
  out.value(10, m_ucsOrigin).value(10, m_ucsXAxis).value(10, m_ucsYAxis).value(146, m_elevation);
}

bool KvUCSInfo::roundTripInAxes(KvRoundTripReader& in) {
  // Stops at the first value that cannot be read; those before it have already been stored.
  return in.value(10, m_ucsOrigin) && in.value(10, m_ucsXAxis) && in.value(10, m_ucsYAxis) &&
         in.value(146, m_elevation);
}

// --- audit

void KvUCSInfo::audit(KvObjectAudit& audit) {
  audit.checkFinite({&m_ucsOrigin.x, &m_ucsOrigin.y, &m_ucsOrigin.z, &m_elevation});
  for (KvDbHardPointerId* id : {&m_namedUcsId, &m_baseUcsId})
    if (!id->isNull() && !kvdbRefersTo(*id, KvDbUCSTableRecord::desc()) &&
        audit.reportInvalid(audit.text(msgObject, kvDbGetObjectIdName(*id)), msgSetToNull))
      id->setNull();
}

bool kvdbHasDirection(const KvGeVector3d& axis) { return !axis.isZeroLength() && std::isfinite(axis.length()); }

namespace {

// Returns what was wrong.
std::vector<KvMessage> repairAxes(KvGeVector3d& x, KvGeVector3d& y) {
  // One unusable axis replaces both, as the other alone might not be perpendicular to a standard
  // axis.
  if (!kvdbHasDirection(x) || !kvdbHasDirection(y)) {
    x = KvGeVector3d::kXAxis;
    y = KvGeVector3d::kYAxis;
    return {msgUcsXAxis, msgUcsYAxis};
  }
  std::vector<KvMessage> faults;
  for (const auto& [axis, fault] : {std::pair(&x, msgUcsXAxis), std::pair(&y, msgUcsYAxis)})
    if (!axis->isUnitLength()) {
      axis->normalize();
      faults.push_back(fault);
    }
  if (!x.isPerpendicularTo(y)) {
    // The double cross product leaves the part of Y that is perpendicular to X. For X (1, 0, 0)
    // and Y (0.6, 0.8, 0) it is (0, 0.8, 0), which is scaled to (0, 1, 0). If Y is parallel to X
    // nothing remains, and some perpendicular vector is used.
    y = x.crossProduct(y).crossProduct(x);
    y = y.isZeroLength() ? x.perpVector() : y.normal();
    faults.push_back(msgUcsAxesNotPerpendicular);
  }
  return faults;
}

} // namespace

bool kvdbCheckUcsAxes(KvUCSInfo& ucs, KvDbAuditInfo* auditInfo, KvDbObject* owner) {
  KvUCSInfo repaired = ucs;
  const std::vector<KvMessage> faults = repairAxes(repaired.m_ucsXAxis, repaired.m_ucsYAxis);
  // Without audit info the repair is made regardless, and each fault becomes a warning if there is
  // an owner to name.
  bool isRepaired = !auditInfo || auditInfo->fixErrors();
  if (owner && !faults.empty()) {
    KvObjectAudit audit(owner, auditInfo);
    for (const KvMessage fault : faults) {
      const KvMessage repair = fault == msgUcsAxesNotPerpendicular ? msgCorrected : msgNormalized;
      isRepaired = audit.reportInvalid(audit.text(fault), repair) || !auditInfo; // the first repair may be refused
      if (!auditInfo) kvdbHostOf(owner->database()).warning(kvDbGetObjectName(owner) + L": " + audit.text(fault));
    }
  }
  if (isRepaired) ucs = repaired;
  // Tells whether the axes were right on entry, not whether they were repaired.
  return faults.empty();
}
