// Checks the references of a layer, and its colour.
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
  constexpr int kByPen = 196; // found in old drawings
  if (method == KvCmEntityColor::kByACI) {
    if (index >= 1 && index <= 255) return;
    audit.report(audit.text(msgColorIndex, index), audit.text(msgNotALayerColor), audit.text(msgSetToColor, 7));
  } else {
    if (method == KvCmEntityColor::kForeground || method == KvCmEntityColor::kByColor || method == kByPen) return;
    audit.report(audit.text(msgColorMethod, method),
                 audit.text(isKnownMethod(method) ? msgNoMethodForLayers : msgUnknownColorMethod),
                 audit.text(msgSetToColor7));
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
  audit.report(audit.text(msgLinetype, kvDbGetObjectIdName(id)), audit.text(msgIsInvalid),
               audit.text(msgSetToLinetype, KvString(linetypeContinuousNameStr)));
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  setLinetype(database()->getLinetypeContinuousId());
}

void KvDbLayerTableRecordImpl::auditPlotStyle(ObjectAudit& audit) {
  if (m_plotStyleId.isNull()) return;
  const KvDbDictionaryPtr names = KvDbDictionary::cast(database()->getPlotStyleNameDictionaryId(false).openObject());
  if (!m_plotStyleId.isErased() && !names.isNull() && names->has(m_plotStyleId)) return;
  audit.report(audit.text(msgPlotStyle, kvDbGetObjectIdName(m_plotStyleId)), audit.text(msgIsInvalid),
               audit.text(msgSetToNull));
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  m_plotStyleId.setNull();
}
