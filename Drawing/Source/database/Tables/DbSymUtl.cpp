/*
 * Finds the records of symbol tables by name, and the name of a record by its id. The searches for
 * blocks, layers, linetypes, styles and applications take the id of the matching table from the
 * drawing and pass it to find(), which opens the table and asks it. A null drawing gives a null
 * id. The DXF filer uses the same search for names that it reads.
 */
#include "DbSymUtl.h"

#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"

// Also opens erased records, so their names can still be shown in messages. An id of anything but
// a record gives an empty string.
KvString KvDbSymUtil::getSymbolName(const KvDbObjectId& id) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject(KvDb::kForRead, true));
  return record.isNull() ? KvString() : record->getName();
}

namespace {
KvDbObjectId find(const KvDbObjectId& tableId, const KvString& name) {
  const KvDbSymbolTablePtr table = tableId.safeOpenObject();
  KV_ASSERT(!table->isKvDbObjectIdsInFlux());
  return table->getAt(name);
}
} // namespace

KvDbObjectId KvDbDxfFiler::rdRecordOf(const KvDbObjectId& table) {
  KvString name = rdString();
  const KvDbObjectId id = find(table, name);
  // The name is tried first as it was read, so a record whose name really has blanks is preferred.
  // If " WALL" is not found, "WALL" is searched.
  return id.isNull() ? find(table, name.trimLeft().trimRight()) : id; // some programs write blanks beside it
}

KvDbObjectId KvDbSymUtil::getBlockId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getBlockTableId(), name) : KvDbObjectId();
}
KvDbObjectId KvDbSymUtil::getLayerId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getLayerTableId(), name) : KvDbObjectId();
}
KvDbObjectId KvDbSymUtil::getLinetypeId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getLinetypeTableId(), name) : KvDbObjectId();
}
KvDbObjectId KvDbSymUtil::getTextStyleId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getTextStyleTableId(), name) : KvDbObjectId();
}
// Searches by name, whereas KvDbDatabase::getTextStyleStandardId takes the first record.
KvDbObjectId KvDbSymUtil::textStyleStandardId(const KvDbDatabase* database) {
  return getTextStyleId(standardStr, database);
}
KvDbObjectId KvDbSymUtil::getDimStyleId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getDimStyleTableId(), name) : KvDbObjectId();
}
KvDbObjectId KvDbSymUtil::getRegAppId(const KvString& name, const KvDbDatabase* database) {
  return database ? find(database->getRegAppTableId(), name) : KvDbObjectId();
}

bool KvDbSymUtil::isViewportActiveName(const KvString& name) { return name.iCompare(viewportActiveNameStr) == 0; }
