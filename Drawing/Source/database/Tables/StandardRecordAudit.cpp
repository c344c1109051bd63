/*
 * Moves a record to the front of its table as an audit repair.
 */
#include "StandardRecordAudit.h"

#include "DbSymbolTableImpl.h"

void KvStandardRecordAudit::keepFirst(const KvDbObjectId& record, KvMessage message) {
  const long position = record.isNull() ? 0 : implOf<KvDbSymbolTableImpl>(table())->getIndexById(record);
  // Position 0 is already the front; a null id gets it too.
  if (position <= 0) return;
  repair(text(message, position), text(msgMustBeInt, 0), text(msgSetToInt, 0),
         [&] { KvDbSymbolTableImpl::moveToFront(table(), record); });
}
