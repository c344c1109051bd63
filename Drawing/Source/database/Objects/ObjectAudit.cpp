#include "ObjectAudit.h"

#include "Host/HostReports.h"

ObjectAudit::ObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo)
    : m_pInfo(auditInfo), m_fixes(!auditInfo || auditInfo->fixErrors()),
      m_pObject(id.safeOpenObject(m_fixes ? KvDb::kForWrite : KvDb::kForRead)), m_host(kvdbHostOf(id.database())) {}

ObjectAudit::~ObjectAudit() {
  if (m_errors == 0) return;
  m_pInfo->errorsFound(m_errors);
  if (m_fixes) m_pInfo->errorsFixed(m_errors);
}

void ObjectAudit::report(const KvString& value, const KvString& validation, const KvString& repair) {
  if (!m_pInfo) return;
  ++m_errors;
  m_pInfo->reportError(m_pObject, value, validation, repair);
}
