#include "StandIns.h"

#include "DbDatabase.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableImpl.h"
#include "XRef/XrefSteps.h"

namespace {

constexpr struct {
  KvDbObjectId (KvDbDatabase::*table)() const;
  KvDbObjectId (KvDbDatabase::*record)() const; // null if there is no standard one
} kStandIns[] = {{&KvDbDatabase::getLayerTableId, &KvDbDatabase::getLayerZeroId},
                 {&KvDbDatabase::getLinetypeTableId, &KvDbDatabase::getLinetypeContinuousId},
                 {&KvDbDatabase::getTextStyleTableId, &KvDbDatabase::getTextStyleStandardId},
                 {&KvDbDatabase::getDimStyleTableId, &KvDbDatabase::getDimStyleStandardId},
                 {&KvDbDatabase::getBlockTableId, nullptr},
                 {&KvDbDatabase::getViewTableId, nullptr},
                 {&KvDbDatabase::getUCSTableId, nullptr}};

// Any record that does not depend on an xref. The first style of a table, which is the standard one, may be gone.
KvDbObjectId firstOwnRecord(const KvDbSymbolTable* table, const std::function<bool(const KvDbObjectId&)>& isGone) {
  for (const KvDbSymbolTableRecordPtr record : table->records())
    if (!record.isNull() && !record->isDependent() && !kvdbIsShapeFileStyle(record) && !isGone(record->objectId()))
      return record->objectId();
  return KvDbObjectId();
}

} // namespace

KvDbObjectId kvdbStandInFor(const KvDbObjectId& id, const KvDbDatabase* drawing,
                            const std::function<bool(const KvDbObjectId&)>& isGone) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject(KvDb::kForRead, true));
  if (id.isNull() || kvdbIsShapeFileStyle(record)) return KvDbObjectId();
  for (const auto& row : kStandIns) {
    const KvDbSymbolTablePtr table = (drawing->*row.table)().openObject();
    if (table.isNull()) continue;
    // Of a record that was erased without undo, only the id exists. It keeps the owner.
    const bool isOfTable = record.isNull() ? id->ownerId() == table->objectId()
                                           : implOf<KvDbSymbolTableImpl>(table)->isValidRecordClass(record->isA());
    if (!isOfTable) continue;
    const KvDbObjectId namesake = record.isNull() ? KvDbObjectId() : table->getAt(record->getName());
    if (namesake.originalDatabase() == drawing && !isGone(namesake)) return namesake;
    if (!row.record) return KvDbObjectId();
    const KvDbObjectId standard = (drawing->*row.record)();
    return isGone(standard) ? firstOwnRecord(table, isGone) : standard;
  }
  return KvDbObjectId();
}
