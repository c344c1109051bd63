// A drawing with its symbol tables.
#pragma once

#include "Database/DbDatabaseState.h"
#include "KvTestHost.h"
#include "Tables/DbDrawingTables.h"
#include "DbRegAppTable.h"

class TableTest : public KvTestHost {
protected:
  TableTest() : database(KvDbDatabase::createObject()) {
    KvDbDrawingTables::of(database).createTables();
    table = database->getRegAppTableId().safeOpenObject(KvDb::kForWrite);
  }
  static KvDbSymbolTableRecordPtr record(const KvChar* name) {
    const KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
    record->setName(name);
    return record;
  }
  KvDbObjectId add(const KvChar* name) { return table->add(record(name)); }
  static KvDbSymbolTableRecordPtr open(const KvDbObjectId& id) { return id.safeOpenObject(KvDb::kForWrite, true); }
  static void erase(const KvDbObjectId& id, bool erasing = true) { EXPECT_EQ(open(id)->erase(erasing), eOk); }

  KvDbDatabasePtr database;
  KvDbSymbolTablePtr table;
};
