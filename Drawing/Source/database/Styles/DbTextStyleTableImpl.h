#pragma once

#include "Tables/DbSymbolTableImpl.h"
#include "DbTextStyleTable.h"

class KvDbAuditInfo;

class KvDbTextStyleTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"STYLE"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  bool needNameUnicity(const KvDbSymbolTableRecord* record) const override;
  KvDbObjectId idForFile(const KvDbObjectId& id, bool visretain) const override;

  void auditStandardStyle(KvDbAuditInfo* auditInfo); // "Standard" is there; without a context it is made silently
};
