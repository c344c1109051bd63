#pragma once

#include "DbVXTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbVXTableImpl : public KvDbSymbolTableImpl {
public:
  bool isValidRecordClass(const KvRxClass* cls) const override;
  bool needNameUnicity(const KvDbSymbolTableRecord*) const override { return false; }
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;

  // Checks that each record has an existing viewport. A single record may be without one, if there are others. Returns
  // true if no errors were found.
  bool auditRecords(KvDbAuditInfo* auditInfo);
};
