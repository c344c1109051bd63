// The audit of what all objects have: extension dictionary, reactors and extended data.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbObjectImpl.h"
#include "DbObjectName.h"
#include "ObjectAudit.h"

void KvDbObject::audit(KvDbAuditInfo* pAuditInfo) {
  KV_ASSERT(pAuditInfo);
  if (!pAuditInfo) throw KvError(eNullPointer);
  if (!isDBRO()) throw KvError(eNoDatabase);
  if (pAuditInfo->fixErrors()) assertWriteEnabled(false, false); // the undo image is written before the first repair
  KvObjectAudit checks(this, pAuditInfo);
  m_pImpl->audit(checks);
}

void KvDbObjectImpl::audit(KvObjectAudit& audit) {
  if (hasRefs()) {
    auditExtensionDictionary(audit);
    auditReactors(audit);
  }
  auditXData(audit);
}

void KvDbObjectImpl::auditExtensionDictionary(KvObjectAudit& audit) {
  const KvDbObjectId id = extras().extDictionary;
  if (id.isErased()) return;
  const KvDbObjectPtr object = id.openObject();
  const bool isWrong =
      object.isNull() ? kvdbIsMissing(id)
                      : !object->isKindOf(KvDbDictionary::desc()) || id == database()->getNamedObjectsDictionaryId();
  if (!isWrong) return;
  const KvString name = object.isNull() ? kvDbGetObjectIdName(id) : kvDbGetObjectName(object);
  if (audit.reportInvalid(audit.text(msgExtensionDictionary, name), msgSetToNull))
    setExtra(&Extras::extDictionary, nullptr);
}

// A reactor that has been erased in memory is no error: files are written without it.
void KvDbObjectImpl::auditReactors(KvObjectAudit& audit) {
  const KvDbObjectIdArray reactors = extras().persistentReactors.ids();
  KvDbObjectIdArray kept;
  for (const KvDbObjectId& id : reactors) {
    const bool isMissing = !id.isNull() && !id->flags(kErased) && kvdbIsMissing(id);
    if (!isMissing || !audit.reportInvalid(audit.text(msgReactorMissing, kvDbGetObjectIdName(id)), msgRemoved))
      kept.append(id);
  }
  if (kept.size() != reactors.size()) ownExtras().persistentReactors = kept;
}
