// StandardRecordAudit: looks after the records that a table must have. It reports what is wrong, and counts it when it goes.
// Without a context it is silent, and everything is to be repaired.
#pragma once

#include "DbHostAppServices.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymbolTable.h"

class StandardRecordAudit {
public:
  StandardRecordAudit(const KvDbObjectId& table, KvDbAuditInfo* auditInfo); // opens the table, for write when it may repair
  ~StandardRecordAudit();
  StandardRecordAudit(const StandardRecordAudit&) = delete;
  StandardRecordAudit& operator=(const StandardRecordAudit&) = delete;

  bool fixes() const { return m_fixes; }
  KvDbSymbolTable* table() const { return m_pTable.get(); }
  template<class... Args> KvString text(KvUInt32 message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }

  void report(const KvString& value, const KvString& validation, const KvString& repair);
  void reportMissing(const KvString& value) { report(value, text(563), text(581)); }
  void keepFirst(const KvDbObjectId& record, KvUInt32 message); // the message tells its position; null: nothing

private:
  KvDbAuditInfo* m_pInfo;
  const bool m_fixes;
  KvDbSymbolTablePtr m_pTable;
  KvDbBaseHostAppServices& m_host;
  int m_errors = 0;
};
