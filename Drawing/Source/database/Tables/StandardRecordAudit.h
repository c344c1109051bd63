// StandardRecordAudit: checks the records that a table must have.
#pragma once

#include "DbSymbolTable.h"
#include "Objects/ObjectAudit.h"

class StandardRecordAudit : public ObjectAudit {
public:
  using ObjectAudit::ObjectAudit;
  KvDbSymbolTable* table() const { return static_cast<KvDbSymbolTable*>(object()); }
  void reportMissing(const KvString& value) { report(value, text(msgIsInvalid), text(msgCreated)); }
  // Makes the record the first one. The message reports its old position. A null id is ignored.
  void keepFirst(const KvDbObjectId& record, KvMessage message);
};
