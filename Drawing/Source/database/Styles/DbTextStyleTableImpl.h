#pragma once

#include "Tables/DbSymbolTableImpl.h"
#include "DbTextStyleTable.h"

class KvDbAuditInfo;

class KvDbTextStyleTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"STYLE"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  bool needNameUnicity(const KvDbSymbolTableRecord* record) const override;

  // Ensures that the style "Standard" exists. Without `auditInfo`, creates it without a report.
  void auditStandardStyle(KvDbAuditInfo* auditInfo);
};
