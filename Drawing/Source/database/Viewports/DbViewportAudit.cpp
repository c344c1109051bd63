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
  const auto isAxis = [](const KvGeVector3d& axis) { return !axis.isZeroLength() && std::isfinite(axis.length()); };
  if (isAxis(x) && isAxis(y)) return;
  if (!audit.report(audit.text(msgUcsAxes), audit.text(msgIsInvalid), KvString())) return;
  if (isAxis(x)) {
    y = x.perpVector();
  } else if (isAxis(y)) {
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
  const KvDbObjectId layerZero = database()->getLayerZeroId();
  if (layerId() != layerZero && isOverallVport(static_cast<const KvDbViewport*>(audit.object()))) {
    const KvString rule = audit.text(msgSetToLayer, L"0");
    if (audit.report(audit.text(msgLayer, kvDbGetObjectIdName(layerId()).c_str()), rule, rule))
      setLayer(layerZero, true);
  }
  if (m_ucsPerViewport) auditViewportAxes(audit, m_ucsXAxis, m_ucsYAxis);
  if (has(kNonRectClip) && m_nonRectClipEntityId.isErased() && audit.count()) set(kNonRectClip, false);
}
