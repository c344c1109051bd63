#pragma once

#include "DbRegAppTable.h"
#include "DbSymbolTableImpl.h"

class KvDbRegAppTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"APPID"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  // "ACAD" is there, as the first; without a context it is repaired silently
  void auditAcadRegApp(KvDbAuditInfo* auditInfo);
};
