#pragma once

#include "DbRegAppTable.h"
#include "DbSymbolTableImpl.h"

class KvDbRegAppTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"APPID"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  // Ensures that "ACAD" exists and is the first record. Without `auditInfo`, repairs this without a report.
  void auditAcadRegApp(KvDbAuditInfo* auditInfo);
};
