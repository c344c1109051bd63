// KvStandardRecordAudit: checks the records that a table must have.
#pragma once

#include "DbSymbolTable.h"
#include "Objects/ObjectAudit.h"

class KvStandardRecordAudit : public KvObjectAudit {
public:
  using KvObjectAudit::KvObjectAudit;
  KvDbSymbolTable* table() const { return static_cast<KvDbSymbolTable*>(object()); }
  void repairMissing(const KvString& value, const Steps& create) { repairInvalid(value, msgCreated, create); }
  // Makes the record the first one. The message reports its old position. A null id is ignored.
  void keepFirst(const KvDbObjectId& record, KvMessage message);
};
