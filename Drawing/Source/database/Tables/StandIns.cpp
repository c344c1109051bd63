#include "StandIns.h"

#include "DbDatabase.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableImpl.h"
#include "XRef/XrefSteps.h"

namespace {

constexpr struct {
  KvDbObjectId (KvDbDatabase::*table)() const;
  KvDbObjectId (KvDbDatabase::*record)() const;
} kStandIns[] = {{&KvDbDatabase::getLayerTableId, &KvDbDatabase::getLayerZeroId},
                 {&KvDbDatabase::getLinetypeTableId, &KvDbDatabase::getLinetypeContinuousId},
                 {&KvDbDatabase::getTextStyleTableId, &KvDbDatabase::getTextStyleStandardId},
                 {&KvDbDatabase::getDimStyleTableId, &KvDbDatabase::getDimStyleStandardId}};

} // namespace

KvDbObjectId kvdbStandInFor(const KvDbObjectId& id, const KvDbDatabase* drawing,
                            const std::function<bool(const KvDbObjectId&)>& isGone) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject(KvDb::kForRead, true));
  if (record.isNull() || kvdbIsShapeFileStyle(record)) return KvDbObjectId();
  for (const auto& row : kStandIns) {
    const KvDbSymbolTablePtr table = (drawing->*row.table)().openObject();
    if (table.isNull() || !implOf<KvDbSymbolTableImpl>(table)->isValidRecordClass(record->isA())) continue;
    const KvDbObjectId namesake = table->getAt(record->getName());
    return namesake.originalDatabase() == drawing && !isGone(namesake) ? namesake : (drawing->*row.record)();
  }
  return KvDbObjectId();
}
