#include "StandardRecordAudit.h"

#include "DbSymbolTableImpl.h"

void StandardRecordAudit::keepFirst(const KvDbObjectId& record, KvMessage message) {
  const long position = record.isNull() ? 0 : implOf<KvDbSymbolTableImpl>(table())->getIndexById(record);
  if (position <= 0) return;
  report(text(message, position), text(msgMustBeInt, 0), text(msgSetToInt, 0));
  if (fixes()) KvDbSymbolTableImpl::moveToFront(table(), record);
}
