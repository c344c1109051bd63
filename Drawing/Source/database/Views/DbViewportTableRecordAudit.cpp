// Checks that a model-space viewport is usable: spacings, axes, center, and the class of its sun.
#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbObjectName.h"
#include "DbViewportTableRecordImpl.h"
#include "Objects/ObjectAudit.h"
#include "SceneClasses.h"
#include <cmath>

using TileImpl = KvDbViewportTableRecordImpl;

void TileImpl::audit(KvObjectAudit& audit) {
  KvDbAbstractViewTableRecordImpl::audit(audit);
  auditSpacing(audit);
  auditAxes(audit);
  // One implausible coordinate is enough to discard both. The centre changes only if reportInvalid
  // returns true.
  if (!(kvdbIsPlausible(m_centerPoint.x) && kvdbIsPlausible(m_centerPoint.y)) &&
      audit.reportInvalid(audit.text(msgCenter, m_centerPoint.x, m_centerPoint.y), msgSetToOrigin)) {
    m_centerPoint = KvGePoint2d();
    audit.info()->requestRegen();
    try {
      static_cast<KvDbViewportTableRecord*>(audit.object())->zoomExtents();
    } catch (const KvError&) { // the extents need entities that have not been repaired yet: the origin is kept
    }
  }
  auditSun(audit);
}

void TileImpl::auditSpacing(KvObjectAudit& audit) {
  const double standard = spacingOf(database()->getMEASUREMENT());
  const auto report = [&](KvMessage what, double value, KvMessage rule, double repair) {
    return audit.report(audit.text(what, value), audit.text(rule), audit.text(msgSetToReal, repair));
  };
  KvGePoint2d &snap = m_snapIncrements, &grid = m_gridIncrements;
  // An unusable x takes over y if y is usable, so -1 and 5 become 5 and 5. If both are unusable, x
  // gets the standard, 10 for metric drawings and 0.5 for others, and the next check copies it to
  // y.
  if (!canSnap(snap.x) && report(msgSnapX, snap.x, msgMustBePositive, standard))
    snap.x = canSnap(snap.y) ? snap.y : standard;
  if (!canSnap(snap.y) && report(msgSnapY, snap.y, msgMustBePositive, standard)) snap.y = snap.x;
  // Zero is allowed here, unlike for the snap spacing. NaN fails the comparison with 0, and
  // infinity fails isfinite.
  const auto isSpacing = [](double spacing) { return spacing >= 0 && std::isfinite(spacing); };
  if (!isSpacing(grid.x) && report(msgGridX, grid.x, msgMustNotBeNegative, 0)) grid.x = 0;
  if (!isSpacing(grid.y) && report(msgGridY, grid.y, msgMustNotBeNegative, 0)) grid.y = 0;
  audit.checkFinite({&m_snapBase.x, &m_snapBase.y, &m_snapAngle});
}

// Each check gets the axes as the previous one would have corrected them, even if the audit does not fix errors.
void TileImpl::auditAxes(KvObjectAudit& audit) {
  // Returns a corrected copy and leaves the member alone, so that the perpendicular test below
  // works with unit vectors. An axis with a usable direction is only scaled, for example (0, 2, 0)
  // to (0, 1, 0); the standard axis replaces one that is zero or not finite.
  const auto unit = [&](const KvGeVector3d& axis, KvMessage what, const KvGeVector3d& standard) {
    if (axis.isUnitLength()) return axis;
    audit.report(audit.text(what), KvString(), audit.text(msgSetToUnitVector));
    return kvdbHasDirection(axis) ? axis.normal() : standard;
  };
  const KvGeVector3d x = unit(m_ucsXAxis, msgUcsXAxis, KvGeVector3d::kXAxis);
  KvGeVector3d y = unit(m_ucsYAxis, msgUcsYAxis, KvGeVector3d::kYAxis);
  if (!x.isPerpendicularTo(y)) {
    audit.report(audit.text(msgUcsYAxis), KvString(), audit.text(msgNormalized));
    // X is kept and Y gives way: its old direction is dropped for a vector that is perpendicular
    // to X.
    y = x.perpVector();
  }
  if (!audit.fixes()) return;
  m_ucsXAxis = x;
  m_ucsYAxis = y;
}

void TileImpl::auditSun(KvObjectAudit& audit) {
  const KvRxClass* sunClass = kvdbClassByName(kSunClassName);
  if (!sunClass) return audit.info()->reportInfo(L"AcDbSun class is not registered (object type check is skipped)");
  const KvDbObjectPtr sun = m_sunId.openObject();
  // An id that opens nothing passes without a report; only an object of another class is replaced
  // by a new sun.
  if (!sun.isNull() && !sun->isKindOf(sunClass))
    audit.repairInvalid(audit.text(msgOfWrongClass, kvDbGetObjectName(sun)), msgCreated,
                        [&] { replaceSun(audit.object(), kvdbNewSceneObject(kSunClassName)); });
}
