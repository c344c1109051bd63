#include "UniqueNames.h"

#include "Database/DbDatabaseState.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "NameIterator.h"
#include "Objects/Conversion.h"

void kvdbMakeUniqueRecordName(const KvDbSymbolTableRecord* record, KvString& name, KvCodePageId codePage) {
  constexpr int kLongest = 25;
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(record->ownerId().openObject());
  if (table.isNull() || !table->has(name)) return; // in damaged drawings, a record may have another owner
  // Saving may shorten thousands of names to the same one, so the counter continues where it stopped.
  const KvDbConversion* pass = KvDbDatabaseState::getImpl(table->database())->conversion();
  KvNameSuffixCounter fresh;
  KvNameSuffixCounter& counter = pass ? pass->suffixCounter(table->objectId(), name) : fresh;
  const KvNameIterator given(name, codePage);
  for (;; counter.next()) {
    const KvString& suffix = counter.text();
    const KvString candidate =
        given.length() + suffix.getLength() <= kLongest ? given.add(suffix) : given.replaceLastChars(suffix);
    if (table->has(candidate)) continue;
    name = candidate;
    return;
  }
}
