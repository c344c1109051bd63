#pragma once

#include "DbLayerTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbLayerTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"LAYER"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  // Ensures that layer "0" exists and is the first record. Without `auditInfo`, repairs this without a report.
  void auditLayerZero(KvDbAuditInfo* auditInfo);
};
