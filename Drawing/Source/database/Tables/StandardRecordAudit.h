// StandardRecordAudit: looks after the records that a table must have.
#pragma once

#include "DbSymbolTable.h"
#include "Objects/ObjectAudit.h"

class StandardRecordAudit : public ObjectAudit {
public:
  using ObjectAudit::ObjectAudit;
  KvDbSymbolTable* table() const { return static_cast<KvDbSymbolTable*>(object()); }
  void reportMissing(const KvString& value) { report(value, text(563), text(581)); }
  void keepFirst(const KvDbObjectId& record, KvUInt32 message); // the message tells its position; null: nothing
};
