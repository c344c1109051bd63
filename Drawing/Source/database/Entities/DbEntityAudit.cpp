// The audit of the properties that all entities have.
#include "DbColor.h"
#include "DbDatabase.h"
#include "DbEntityImpl.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbObjectName.h"
#include "DbSymbolTable.h"
#include "Objects/ObjectAudit.h"
#include <cmath>

static constexpr KvChar kBadLayerName[] = L"$AUDIT-BAD-LAYER";

KvDbObjectId getAuditBadLayerId(KvDbDatabase* database) { return KvDbSymUtil::getLayerId(database, kBadLayerName); }

// Each check tests a value, reports it, and changes it only if the report returns true or, with
// repair, through the function passed along. Derived data in the base class come first.
void KvDbEntityImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  if (m_plotStyleNameType == KvDb::kPlotStyleById) auditPlotStyle(audit);
  if (m_entityColor.isByACI() && m_entityColor.colorIndex() > KvCmEntityColor::kACIbyLayer &&
      audit.report(audit.text(msgColorIndex, int(m_entityColor.colorIndex())), audit.text(msgNotAColor),
                   audit.text(msgReplaced)))
    m_entityColor.setColorMethod(KvCmEntityColor::kByLayer);
  // The comparison is negated so that NaN fails too: NaN >= 0 is false. Infinity fails the second
  // test, whereas 0 is accepted. A scale of -2 becomes 1.
  if (!(m_linetypeScale >= 0 && std::isfinite(m_linetypeScale)) &&
      audit.report(audit.text(msgNamedReal, KvString(L"LinetypeScale"), m_linetypeScale), audit.text(msgMustBePositive),
                   audit.text(msgSetToReal, 1.0)))
    m_linetypeScale = 1;

  // A null id means that no linetype was set and is no error. The same holds for the layer and the
  // material below.
  if (!m_linetypeId.isNull() && !kvdbRefersTo(m_linetypeId, KvDbLinetypeTableRecord::desc()))
    audit.repair(audit.text(msgLinetype, kvDbGetObjectIdName(m_linetypeId)), audit.text(msgIsInvalid),
                 audit.text(msgSetToLinetype, KvString(byLayerNameStr)),
                 [&] { setLinetype(database()->getLinetypeByLayerId()); });
  if (!m_layerId.isNull() && !kvdbRefersTo(m_layerId, KvDbLayerTableRecord::desc()))
    audit.repair(audit.text(msgLayer, kvDbGetObjectIdName(m_layerId)), audit.text(msgIsInvalid),
                 audit.text(msgSetToText, KvString(kBadLayerName)),
                 [&] { setLayer(getAuditBadLayerId(database()), false); });
  if (!m_materialId.isNull()) auditMaterial(audit);
  // Erased colours are left alone; outColor then writes the plain value instead of the id.
  if (const KvDbObjectId color = colorId();
      !color.isErased() && !kvdbRefersTo(color, KvDbColor::desc()) &&
      audit.reportInvalid(audit.text(msgObject, kvDbGetObjectIdName(color)), msgSetToNull))
    setColorId(KvDbObjectId());
}

void KvDbEntityImpl::auditPlotStyle(KvObjectAudit& audit) {
  // a null id stands for the default plot style
  if (m_plotStyleId.isNull() || kvdbIsEntryOf(database()->getPlotStyleNameDictionaryId(false), m_plotStyleId)) return;
  if (!audit.reportInvalid(audit.text(msgPlotStyle, kvDbGetObjectIdName(m_plotStyleId)), msgPlotStyleByLayer)) return;
  // Both must change together, since a null id with the type kPlotStyleById would mean the default
  // plot style instead of that of the layer.
  m_plotStyleNameType = KvDb::kPlotStyleByLayer;
  m_plotStyleId.setNull();
}

void KvDbEntityImpl::auditMaterial(KvObjectAudit& audit) {
  // The right class is not enough: the material must also be an entry of this drawing's material
  // dictionary.
  if (kvdbRefersTo(m_materialId, KvDbMaterial::desc()) &&
      kvdbIsEntryOf(database()->getMaterialDictionaryId(false), m_materialId))
    return;
  if (!audit.reportInvalid(audit.text(msgMaterial, kvDbGetObjectIdName(m_materialId)), msgMaterialByLayer)) return;
  // The id is cleared before the flags are set, so that the entity ends up with the material of
  // its layer.
  m_materialId.setNull();
  setMaterialFlags(kMaterialByLayer);
}
