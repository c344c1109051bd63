#include "StandardRecordAudit.h"

#include "DbSymbolTableImpl.h"

void StandardRecordAudit::keepFirst(const KvDbObjectId& record, KvUInt32 message) {
  const long position = record.isNull() ? 0 : KvDbSymbolTableImpl::getImpl(table())->getIndexById(record);
  if (position <= 0) return;
  report(text(message, position), text(552, 0), text(569, 0));
  if (fixes()) KvDbSymbolTableImpl::moveToFront(table(), record);
}
