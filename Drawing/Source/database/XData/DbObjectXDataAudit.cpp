// The audit of extended data: the application of each item must be registered, and its values must be complete and
// plausible.
#include "DbDatabase.h"
#include "DbObjectName.h"
#include "DbRegAppTable.h"
#include "DbSymUtl.h"
#include "Objects/ObjectAudit.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "XDataBase.h"
#include <cmath>

namespace {

// --- applications

bool isRegistered(const KvDbObjectId& id, const KvDbDatabase* database) {
  const KvDbObjectPtr object = id.openObject();
  if (object.isNull()) return !id.isErased() && !kvdbIsMissing(id);
  const KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::cast(object);
  return !record.isNull() && KvDbSymUtil::getRegAppId(record->getName(), database) == id;
}

// Returns the record to which the item must refer: one with the same name, its own record after unerasing it, or a new
// one.
KvDbObjectId registerAgain(const KvDbObjectId& id, KvDbDatabase* database) {
  KvString name = KvDbSymUtil::getSymbolName(id);
  if (name.isEmpty()) name = kvDbGenerateName(id, database->appServices());
  if (const KvDbObjectId living = KvDbSymUtil::getRegAppId(name, database); !living.isNull()) return living;

  const KvDbSymbolTablePtr table = database->getRegAppTableId().safeOpenObject(KvDb::kForWrite);
  const bool isOurs = !id.isNull() && id.originalDatabase() == database;
  KvDbRegAppTableRecordPtr record =
      isOurs ? KvDbRegAppTableRecord::cast(id.openObject(KvDb::kForWrite, true)) : nullptr;
  if (record.isNull() || record->getName() != name || record->erase(false) != eOk) {
    record = KvDbRegAppTableRecord::createObject();
    implOf<KvDbSymbolTableRecordImpl>(KvDbSymbolTableRecordPtr(record))->setKeyName(name);
    // with the old handle if that is unused, because other objects also refer to it
    database->addKvDbObject(record, table->objectId(), isOurs && !id.isValid() ? id.getHandle() : KvDbHandle());
  }
  if (!implOf<KvDbSymbolTableImpl>(table)->recordRestored(record->objectId())) table->add(record);
  return record->objectId();
}

// Returns false if the item has been removed.
bool auditApplication(KvObjectAudit& audit, KvDbXData& data, KvUInt32 pos, const KvDbXData::Item& item) {
  KvDbDatabase* database = audit.object()->database();
  const KvDbObjectId id = item.getAppId(database);
  if (isRegistered(id, database)) return true;
  const KvString value = audit.text(msgApplication, kvDbGetObjectIdName(id));
  const bool hasId = data.getAppAsIdFlag();
  if (!hasId && item.getAppName().isEmpty()) {
    if (!audit.reportInvalid(value, msgCreated)) return true;
    data.itemResize(pos, 0);
    return false;
  }
  audit.repairInvalid(value, msgCreated, [&] {
    hasId ? data.setAppId(pos, registerAgain(id, database))
          : void(KvDbDrawingTables::of(database).addRegApp(item.getAppName()));
  });
  return true;
}

// --- values

bool isHuge(double value) { return !(std::abs(value) < 1e100); } // also if it is undefined

void auditValue(KvObjectAudit& audit, KvXDataIterator& it) {
  const int code = it.curRestype();
  const auto setToZero = [&](const KvString& value) {
    return audit.report(value, audit.text(msgIsInvalid), audit.text(msgSetToReal, 0.0));
  };
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle:
    if (const KvDbHandle handle = it.getHandle();
        !handle.isNull() && kvdbIsMissing(audit.object()->database()->getKvDbObjectId(handle)) &&
        audit.reportInvalid(audit.text(msgHandle, kvDbGetHandleName(handle)), msgSetToNull))
      it.setHandle(code, KvDbHandle());
    break;
  case KvDxfCode::Point:
    if (const KvGePoint3d p = it.getPoint3d();
        (isHuge(p.x) || isHuge(p.y) || isHuge(p.z)) && setToZero(audit.text(msgGroupPoint, code, p.x, p.y, p.z)))
      it.setPoint3d(code, {isHuge(p.x) ? 0 : p.x, isHuge(p.y) ? 0 : p.y, isHuge(p.z) ? 0 : p.z});
    break;
  case KvDxfCode::Double:
    if (isHuge(it.getDouble()) && setToZero(audit.text(msgGroupValue, code, it.getDouble()))) it.setDouble(code, 0);
    break;
  default: break;
  }
}

// Returns the number of bytes with valid entries in the item.
KvUInt32 auditValues(KvObjectAudit& audit, KvDbXData& data, const KvDbXData::Item& item) {
  const KvXDataIteratorPtr it = data.entries(item, true);
  const KvUInt32 start = it->position();
  KvUInt32 balanced = 0; // up to here, all braces are closed
  int depth = 0;
  for (; depth >= 0 && it->isReadable(); it->next()) {
    if (depth == 0) balanced = it->position() - start;
    if (it->curRestype() == 1002)
      depth += it->getString() == L"{" ? 1 : -1;
    else
      auditValue(audit, *it);
  }
  if (depth == 0) balanced = it->position() - start;

  const bool isStuck = depth >= 0 && !it->atEndOfApp();
  const bool isUnknown = isStuck && KvDxfCode::_getType(it->curRestype()) == KvDxfCode::Unknown;
  if (isUnknown) audit.reportInvalid(audit.text(msgUnknownGroupCode, it->curRestype()), msgRemoved);
  if (depth != 0) audit.reportInvalid(audit.text(msgUnbalancedBraces), msgRemoved);
  if (isStuck && !isUnknown) {
    const KvDbObjectId application = item.getAppId(audit.object()->database());
    audit.reportInvalid(audit.text(msgApplication, kvDbGetObjectIdName(application)), msgRemoved);
  }
  return isUnknown || (!isStuck && depth == 0) ? balanced : 0;
}

KvDbXData::Item itemAt(const KvDbXData& data, KvUInt32 pos) {
  KvDbXData::Item item;
  data.nextItem(pos, item);
  return item;
}

// Returns the position of the next item.
KvUInt32 auditItem(KvObjectAudit& audit, KvDbXData& data, KvUInt32 pos) {
  if (!auditApplication(audit, data, pos, itemAt(data, pos))) return pos;
  const KvUInt32 keptSize = auditValues(audit, data, itemAt(data, pos));
  KvDbXData::Item item = itemAt(data, pos); // repairs may have moved the data
  if (keptSize == item.size || !audit.fixes()) return pos + data.itemSize(pos);
  KvBinaryData kept;
  kept.assign(item.data, item.data + keptSize);
  item.size = keptSize;
  item.data = kept.getPtr();
  data.setNextItem(pos, item, audit.object()->database());
  return pos;
}

} // namespace

// Works on a copy: the first repair takes the undo image and notifies reactors, which may change the object.
void KvDbObjectImpl::auditXData(KvObjectAudit& audit) {
  if (!m_pXData) return;
  KvDbXData data = *m_pXData;
  const int errorsBefore = audit.numErrors();
  for (KvUInt32 pos = data.firstItemPos(); data.itemSize(pos) != 0;) pos = auditItem(audit, data, pos);
  if (!audit.fixes() || audit.numErrors() == errorsBefore) return;
  m_pXData = data.isEmpty() ? nullptr : std::make_unique<KvDbXData>(std::move(data));
  noteXDataChange();
}
