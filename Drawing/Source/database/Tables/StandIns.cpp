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

} // namespace

KvDbObjectId kvdbStandInFor(const KvDbObjectId& id, const KvDbDatabase* drawing,
                            const std::function<bool(const KvDbObjectId&)>& isGone, bool onlyNamesake) {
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
    return row.record && !onlyNamesake ? (drawing->*row.record)() : KvDbObjectId();
  }
  return KvDbObjectId();
}
