#include "DbDatabase.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbViewportImpl.h"
#include "Objects/ObjectAudit.h"
#include <cmath>

namespace {

void auditViewportSnap(ObjectAudit& audit, KvGeVector2d& snap) {
  const double standard = audit.object()->database()->getMEASUREMENT() == KvDb::kMetric ? 10 : 0.5;
  const auto isRepaired = [&](KvMessage what, double value) {
    return !KvDbViewportImpl::canSnap(value) &&
           audit.report(audit.text(what, value), audit.text(msgMustBePositive), audit.text(msgSetToReal, standard));
  };
  if (isRepaired(msgSnapX, snap.x)) snap.x = KvDbViewportImpl::canSnap(snap.y) ? snap.y : standard;
  if (isRepaired(msgSnapY, snap.y)) snap.y = snap.x;
}

void auditViewportAxes(ObjectAudit& audit, KvGeVector3d& x, KvGeVector3d& y) {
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

void KvDbViewportImpl::audit(ObjectAudit& audit) {
  KvDbEntityImpl::audit(audit);
  audit.checkPositive(m_width, msgWidth, 1);
  audit.checkPositive(m_height, msgHeight, 1);
  auditViewportSnap(audit, m_snapIncrement);
  if (!std::isfinite(m_viewHeight) && audit.report(audit.text(msgViewHeight, m_viewHeight), audit.text(msgNotFinite),
                                                   audit.text(msgSetToReal, m_height)))
    m_viewHeight = m_height;
  audit.checkFinite({&m_paperCenter.x, &m_paperCenter.y, &m_paperCenter.z, &m_centerPoint.x, &m_centerPoint.y,
                     &m_snapBasePoint.x, &m_snapBasePoint.y, &m_gridIncrement.x, &m_gridIncrement.y, &m_snapAngle});
  auditCamera(audit);
  const KvDbObjectId layerZero = database()->getLayerZeroId();
  if (layerId() != layerZero && isOverallVport(static_cast<const KvDbViewport*>(audit.object()))) {
    const KvString rule = audit.text(msgSetToLayer, L"0");
    if (audit.report(audit.text(msgLayer, kvDbGetObjectIdName(layerId()).c_str()), rule, rule))
      setLayer(layerZero, true);
  }
  if (m_ucsPerViewport) auditViewportAxes(audit, m_ucsXAxis, m_ucsYAxis);
  if (has(kNonRectClip) && m_nonRectClipEntityId.isErased() && audit.count()) set(kNonRectClip, false);
}
