// Checks the references of a layer, and its colour.
#include "DbDatabase.h"
#include "DbLayerTableRecordImpl.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectName.h"
#include "Objects/ObjectAudit.h"

void KvDbLayerTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbSymbolTableRecordImpl::audit(audit);
  auditColor(audit);
  auditLinetype(audit);
  auditPlotStyle(audit);
  auditMaterial(audit);
}

// The index is judged only for colours given by index: 256 is reported and becomes 7, while true
// colours and the foreground method pass without a look at it.
void KvDbLayerTableRecordImpl::auditColor(KvObjectAudit& audit) {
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
  // The reports above are made either way, but the colour changes only in an audit that fixes. The
  // record is made writable first because the member is set directly.
  if (!audit.fixes()) return;
  audit.object()->assertWriteEnabled(true, true);
  m_color.setColorIndex(KvCmEntityColor::kACIforeground);
}

void KvDbLayerTableRecordImpl::auditLinetype(KvObjectAudit& audit) {
  // linetypeId() turns null into Continuous, so a layer without a linetype is not reported for
  // that.
  const KvDbObjectId id = linetypeId();
  const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::cast(id.openObject());
  // ByLayer and ByBlock are linetypes by class, but a layer has nothing to take its linetype from,
  // so both are rejected by id.
  const bool isOwn = id != database()->getLinetypeByLayerId() && id != database()->getLinetypeByBlockId();
  const bool isSuitable = linetype.isNull() ? kvdbRefersTo(id, KvDbLinetypeTableRecord::desc()) // refuses to be opened
                                            : acceptsLinetype(id);
  if (isOwn && isSuitable) return;
  if (audit.report(audit.text(msgLinetype, kvDbGetObjectIdName(id)), audit.text(msgIsInvalid),
                   audit.text(msgSetToLinetype, KvString(linetypeContinuousNameStr))))
    setLinetype(database()->getLinetypeContinuousId());
}

void KvDbLayerTableRecordImpl::auditPlotStyle(KvObjectAudit& audit) {
  // Null is valid here. Any other id has to be an entry of the plot style dictionary, and `false`
  // keeps the mere check from creating one.
  if (m_plotStyleId.isNull() || kvdbIsEntryOf(database()->getPlotStyleNameDictionaryId(false), m_plotStyleId)) return;
  if (audit.reportInvalid(audit.text(msgPlotStyle, kvDbGetObjectIdName(m_plotStyleId)), msgSetToNull))
    m_plotStyleId.setNull();
}

void KvDbLayerTableRecordImpl::auditMaterial(KvObjectAudit& audit) {
  // Null stands for the global material, which is why setting null is reported as setting the
  // default.
  if (m_materialId.isNull() || kvdbIsEntryOf(database()->getMaterialDictionaryId(false), m_materialId)) return;
  if (audit.reportInvalid(audit.text(msgMaterial, kvDbGetObjectIdName(m_materialId)), msgSetToDefault))
    m_materialId.setNull();
}
