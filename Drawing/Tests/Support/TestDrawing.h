// TestDrawing: the fixture for most tests. It provides a new default drawing with undo, and application services that
// record warnings.
#pragma once

#include "DbDatabase.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "HostServices.h"

class TestDrawing : public KvTestHost {
protected:
  explicit TestDrawing(KvDb::MeasurementValue measurement = KvDb::kEnglish) {
    services.stepsKept = 1000;
    database = services.createDatabase(false);
    database->initialize(measurement);
  }

  template<class T = KvDbObject>
  static KvSmartPtr<T> openAs(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode);
  }
  template<class Record> static KvDbObjectId addRecord(const KvDbObjectId& table, const KvChar* name) {
    const KvSmartPtr<Record> record = Record::createObject();
    record->setName(name);
    return openAs<KvDbSymbolTable>(table)->add(record);
  }

  // `states` contains the results of `state` before the first step and after each step.
  template<class State, class Look> void expectUndoneAndRedone(const std::vector<State>& states, Look state) {
    for (size_t i = states.size() - 1; i-- > 0;) {
      database->undo();
      EXPECT_EQ(state(), states[i]) << "undone to " << i;
    }
    for (size_t i = 1; i < states.size(); ++i) {
      database->redo();
      EXPECT_EQ(state(), states[i]) << "redone to " << i;
    }
  }

  KvStaticRxObject<HostServices> services;
  KvDbDatabasePtr database;
};
