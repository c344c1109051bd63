/*
 * Searches the layer table for unreconciled layers, keeps layer "0" at its head, adds layers on
 * request and finds out which layers are in use. The usage marks live in the records:
 * generateUsageData writes them and isInUse merely reads them, so the answer is as old as the last
 * call of generateUsageData. The audit creates a missing layer "0" before it checks the position,
 * because that check looks the layer up by name.
 */
#include "DbLayerTable.h"

#include "DbDatabase.h"
#include "DbLayerTableImpl.h"
#include "DbLayerTableRecordImpl.h"
#include "DbSymUtl.h"
#include "Dictionaries/PlotStyleNames.h"
#include "Tables/StandardRecordAudit.h"

KV_DB_DEFINE_OBJECT(KvDbLayerTable, KvDbSymbolTable);

bool KvDbLayerTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbLayerTableRecord::desc());
}

// --- reconciled layers

bool KvDbLayerTable::hasUnreconciledLayers() const {
  for (const KvDbObjectId& id : ids())
    if (!KvDbLayerTableRecord::isReconciled(id)) return true;
  return false;
}

KvResult KvDbLayerTable::getUnreconciledLayers(KvDbObjectIdArray& found) const {
  found.clear();
  for (const KvDbObjectId& id : ids())
    if (!KvDbLayerTableRecord::isReconciled(id)) found.append(id);
  return eOk;
}

// --- layer "0"

void KvDbLayerTableImpl::auditLayerZero(KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(objectId(), auditInfo);
  if (!audit.table()->has(layerZeroNameStr))
    audit.repairMissing(audit.text(msgLayerZeroMissing), [&] {
      const KvDbLayerTableRecordPtr zero = KvDbLayerTableRecord::createObject();
      zero->setName(layerZeroNameStr);
      audit.table()->add(zero);
      database()->getPlotStyleNameDictionaryId(true);
      zero->setPlotStyleName(kvdbDefaultPlotStyleNameId(database()));
    });
  audit.keepFirst(audit.table()->getAt(layerZeroNameStr), msgLayerZeroPosition);
}

// Adds a layer if the lookup by name finds none. A null database or the name "." gives a null id
// and adds nothing.
KvDbObjectId KvDbSymUtil::getLayerId(KvDbDatabase* database, const KvString& name) {
  if (!database || name == L".") return KvDbObjectId();
  if (const KvDbObjectId found = getLayerId(name, database); !found.isNull()) return found;
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(name);
  return KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
}

bool KvDbLayerTableRecord::isInUse() const { return reading<Impl>(this)->m_isInUse; }

void KvDbLayerTable::generateUsageData() {
  const auto mark = [](const KvDbObjectIdArray& layers, bool isInUse) {
    for (const KvDbObjectId& id : layers)
      implOf<KvDbLayerTableRecordImpl>(KvDbLayerTableRecordPtr(id.safeOpenObject(KvDb::kForRead, true)))->m_isInUse =
          isInUse;
  };
  KvDbObjectIdArray layers;
  for (const KvDbSymbolTableIteratorPtr each = newIterator(); !each->done(); each->step())
    layers.append(each->getRecordId());
  mark(layers, true);
  // purge takes the layers that are still referenced out of the list, so what remains is unused
  // and loses the mark set above.
  if (database()) database()->purge(layers);
  mark(layers, false);
}
