#include "StandardRecordAudit.h"

#include "DbSymbolTableImpl.h"
#include "Host/HostReports.h"

StandardRecordAudit::StandardRecordAudit(const KvDbObjectId& table, KvDbAuditInfo* auditInfo)
    : m_pInfo(auditInfo), m_fixes(!auditInfo || auditInfo->fixErrors()),
      m_pTable(table.safeOpenObject(m_fixes ? KvDb::kForWrite : KvDb::kForRead)), m_host(kvdbHostOf(table.database())) {}

StandardRecordAudit::~StandardRecordAudit() {
  if (m_errors == 0) return;
  m_pInfo->errorsFound(m_errors);
  if (m_fixes) m_pInfo->errorsFixed(m_errors);
}

void StandardRecordAudit::report(const KvString& value, const KvString& validation, const KvString& repair) {
  if (!m_pInfo) return;
  ++m_errors;
  m_pInfo->reportError(m_pTable, value, validation, repair);
}

void StandardRecordAudit::keepFirst(const KvDbObjectId& record, KvUInt32 message) {
  const long position = record.isNull() ? 0 : KvDbSymbolTableImpl::getImpl(m_pTable)->getIndexById(record);
  if (position <= 0) return;
  report(text(message, position), text(552, 0), text(569, 0));
  if (m_fixes) KvDbSymbolTableImpl::moveToFront(m_pTable, record);
}
