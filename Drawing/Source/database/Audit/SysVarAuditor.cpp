/*
 * Turns a failed check of a variable into a report, counts and an optional repair, and judges
 * which objects a variable may refer to. Auditors of references ask kvdbIsValidTarget() first;
 * report() itself checks nothing and expects a value already found bad.
 */
#include "SysVarAuditor.h"

#include "DbObjectName.h"
#include "Host/HostReports.h"
#include "Objects/DbObjectImpl.h"

KvVariableReports::KvVariableReports(KvDbAuditInfo* auditInfo, KvDbDatabase* database, KvDbObject* holder)
    : m_pInfo(auditInfo), m_pDatabase(database), m_pHolder(holder), m_host(kvdbHostOf(database)) {}

void KvVariableReports::report(const KvChar* variable, const KvString& validation, const KvString& repair,
                               const KvObjectAudit::Steps& store) const {
  m_pInfo->errorsFound(1);
  m_pInfo->reportError(m_pHolder ? kvDbGetObjectName(m_pHolder) : text(msgHeaderAndDefaults),
                       text(m_pHolder ? msgValue : msgVariable, KvString(variable)), validation, repair);
  const bool isRepaired = m_pInfo->fixErrors() && kvdbTryRepair(m_pDatabase, [&] {
                            // Part of the repair steps and ahead of `store`, so that a holder not
                            // open for write keeps its field unchanged.
                            if (m_pHolder) m_pHolder->assertWriteEnabled();
                            store();
                          });
  if (isRepaired) m_pInfo->errorsFixed(1);
}

static bool isProxy(const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  return !object.isNull() && KvDbSystemInternals::getImpl(object)->isAProxy();
}

bool kvdbIsValidTarget(KvDbDatabase* database, KvReferenceTarget where, const KvDbObjectId& id, const KvRxClass* cls) {
  // Null counts as erased and is refused; callers that allow it must test for it first.
  if (id.isErased() || (cls && !kvdbRefersTo(id, cls) && !isProxy(id))) return false;
  try {
    return kvdbHasReferenceTarget(database, where, id, false);
  } catch (const KvError&) {
    return true; // the table refuses to be opened
  }
}
