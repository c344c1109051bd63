// What a layer may refer to, and which colours it may have.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbLayerTableRecordImpl.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectName.h"
#include "Objects/ObjectAudit.h"

void KvDbLayerTableRecordImpl::auditProperties(KvDbAuditInfo* auditInfo) {
  ObjectAudit audit(objectId(), auditInfo);
  auditColor(audit);
  auditLinetype(audit);
  auditPlotStyle(audit);
}

void KvDbLayerTableRecordImpl::auditColor(ObjectAudit& audit) {
  const int method = m_color.colorMethod(), index = m_color.isByColor() ? 0 : m_color.colorIndex();
  constexpr int kByPen = 196; // stands in old drawings
  if (method == KvCmEntityColor::kByACI) {
    if (index >= 1 && index <= 255) return;
    audit.report(audit.text(587, index), audit.text(590), audit.text(572, 7));
  } else {
    if (method == KvCmEntityColor::kForeground || method == KvCmEntityColor::kByColor || method == kByPen) return;
    audit.report(audit.text(588, method), audit.text(isKnownMethod(method) ? 592 : 591), audit.text(586));
  }
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  m_color.setColorIndex(KvCmEntityColor::kACIforeground);
}

void KvDbLayerTableRecordImpl::auditLinetype(ObjectAudit& audit) {
  const KvDbObjectId id = linetypeId();
  const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::cast(id.openObject());
  const bool isOwn = id != database()->getLinetypeByLayerId() && id != database()->getLinetypeByBlockId();
  if (isOwn && !linetype.isNull() && (isDependentOnXref() || !linetype->isDependent())) return;
  audit.report(audit.text(599, kvDbGetObjectIdName(id)), audit.text(563),
               audit.text(574, KvString(linetypeContinuousNameStr)));
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  setLinetype(database()->getLinetypeContinuousId());
}

void KvDbLayerTableRecordImpl::auditPlotStyle(ObjectAudit& audit) {
  if (m_plotStyleId.isNull()) return;
  const KvDbDictionaryPtr names = KvDbDictionary::cast(database()->getPlotStyleNameDictionaryId(false).openObject());
  if (!m_plotStyleId.isErased() && !names.isNull() && names->has(m_plotStyleId)) return;
  audit.report(audit.text(601, kvDbGetObjectIdName(m_plotStyleId)), audit.text(563), audit.text(579));
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  m_plotStyleId.setNull();
}
