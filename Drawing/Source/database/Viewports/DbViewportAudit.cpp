/*
 * Checks the stored values of a viewport and replaces those that cannot be used. A value is
 * changed here only if the audit's report call returns true, so a refused repair leaves it alone.
 * The order matters: width and height are made positive first, because the height then serves as
 * the substitute for a view height that is not finite.
 */
#include "DbDatabase.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbViewportImpl.h"
#include "Objects/ObjectAudit.h"
#include <cmath>

namespace {

// A bad X spacing takes the Y spacing if that is usable, otherwise the standard; a bad Y then
// takes X. So (0, 5) becomes (5, 5), and (0, 0) becomes (10, 10) in a metric drawing.
void auditViewportSnap(KvObjectAudit& audit, KvGeVector2d& snap) {
  const double standard = audit.object()->database()->getMEASUREMENT() == KvDb::kMetric ? 10 : 0.5;
  const auto isRepaired = [&](KvMessage what, double value) {
    return !KvDbViewportImpl::canSnap(value) &&
           audit.report(audit.text(what, value), audit.text(msgMustBePositive), audit.text(msgSetToReal, standard));
  };
  if (isRepaired(msgSnapX, snap.x)) snap.x = KvDbViewportImpl::canSnap(snap.y) ? snap.y : standard;
  if (isRepaired(msgSnapY, snap.y)) snap.y = snap.x;
}

// One report covers both axes. A usable axis is kept and the other is made perpendicular to it;
// axes that both have a direction are not compared with each other.
void auditViewportAxes(KvObjectAudit& audit, KvGeVector3d& x, KvGeVector3d& y) {
  if (kvdbHasDirection(x) && kvdbHasDirection(y)) return;
  if (!audit.report(audit.text(msgUcsAxes), audit.text(msgIsInvalid), KvString())) return;
  if (kvdbHasDirection(x)) {
    y = x.perpVector();
  } else if (kvdbHasDirection(y)) {
    x = y.perpVector();
  } else {
    x = KvGeVector3d::kXAxis;
    y = KvGeVector3d::kYAxis;
  }
}

} // namespace

void KvDbViewportImpl::audit(KvObjectAudit& audit) {
  KvDbEntityImpl::audit(audit);
  audit.checkPositive(m_width, msgWidth, 1);
  audit.checkPositive(m_height, msgHeight, 1);
  auditViewportSnap(audit, m_snapIncrement);
  // Catches NaN and infinity only; zero and negative values pass.
  const auto checkFinite = [&](double& value, KvMessage what, double standard) {
    if (!std::isfinite(value) &&
        audit.report(audit.text(what, value), audit.text(msgNotFinite), audit.text(msgSetToReal, standard)))
      value = standard;
  };
  checkFinite(m_viewHeight, msgViewHeight, m_height);
  checkFinite(m_lensLength, msgLensLength, kNormalLens);
  if (!std::isfinite(m_viewDirection.length()) && audit.reportInvalid(audit.text(msgViewDirection), msgSetToZAxis))
    m_viewDirection = KvGeVector3d::kZAxis;
  audit.checkFinite({&m_paperCenter.x, &m_paperCenter.y, &m_paperCenter.z, &m_centerPoint.x, &m_centerPoint.y,
                     &m_viewTwist, &m_snapBasePoint.x, &m_snapBasePoint.y, &m_gridIncrement.x, &m_gridIncrement.y,
                     &m_snapAngle});
  auditNumbers(audit);
  const KvDbObjectId layerZero = database()->getLayerZeroId();
  // The overall viewport belongs on layer 0; floating viewports may be on any layer.
  if (layerId() != layerZero && isOverallVport(static_cast<const KvDbViewport*>(audit.object()))) {
    const KvString rule = audit.text(msgSetToLayer, L"0");
    if (audit.report(audit.text(msgLayer, kvDbGetObjectIdName(layerId()).c_str()), rule, rule))
      setLayer(layerZero, true);
  }
  if (m_ucsPerViewport) auditViewportAxes(audit, m_ucsXAxis, m_ucsYAxis);
  // Only the flag is cleared, so the viewport falls back to its rectangular border.
  if (has(kNonRectClip) && m_nonRectClipEntityId.isErased() &&
      audit.reportInvalid(audit.text(msgObject, kvDbGetObjectIdName(m_nonRectClipEntityId)), msgRemoved))
    set(kNonRectClip, false);
}
