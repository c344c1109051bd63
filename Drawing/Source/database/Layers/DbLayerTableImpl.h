#pragma once

#include "DbLayerTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbLayerTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"LAYER"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  KvDbObjectId idForFile(const KvDbObjectId& id, bool visretain) const override;
  void auditLayerZero(KvDbAuditInfo* auditInfo); // it is there, as the first; without a context it is repaired silently
};
