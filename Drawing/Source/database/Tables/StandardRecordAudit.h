// StandardRecordAudit: looks after the records that a table must have.
#pragma once

#include "DbSymbolTable.h"
#include "Objects/ObjectAudit.h"

class StandardRecordAudit : public ObjectAudit {
public:
  using ObjectAudit::ObjectAudit;
  KvDbSymbolTable* table() const { return static_cast<KvDbSymbolTable*>(object()); }
  void reportMissing(const KvString& value) { report(value, text(msgIsInvalid), text(msgCreated)); }
  void keepFirst(const KvDbObjectId& record, KvMessage message); // the message tells its position; null: nothing
};
