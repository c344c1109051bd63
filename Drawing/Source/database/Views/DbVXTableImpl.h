#pragma once

#include "DbVXTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbVXTableImpl : public KvDbSymbolTableImpl {
public:
  bool isValidRecordClass(const KvRxClass* cls) const override;
  bool needNameUnicity(const KvDbSymbolTableRecord*) const override { return false; }
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;

  // Every record has its viewport, but for one, which is never alone. True when that is so.
  bool auditRecords(KvDbAuditInfo* auditInfo);
};
