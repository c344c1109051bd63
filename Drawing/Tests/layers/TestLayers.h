// A drawing with layers, linetypes and named plot styles, whose steps are kept for undo.
#pragma once

#include "../dictionaries/TestDictionaries.h"
#include "../host/HostServices.h"
#include "../undo/UndoHost.h"
#include "DbDatabaseState.h"
#include "Variables/DbDrawingSettings.h"
#include "DbErrorInvalidSysvar.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "Layers/DbLayerTableRecordImpl.h"

// Sets up a metric drawing with a linetype Dashed beside what initialize creates, and opens or
// adds layers for the tests. The drawing comes from the fixture's own services, which record
// warnings and supply an undo controller that keeps its steps in memory.
class LayerTest : public KvTestHost {
protected:
  LayerTest() : database(services.createDatabase(false)) {
    database->initialize(KvDb::kMetric);
    // With this mode off, the drawing uses named plot styles instead of those that go by color.
    KvDbDrawingSettings::of(database).setPSTYLEMODE(false);
    zero = database->getLayerZeroId();
    addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  }

  // The caller must pair Record with a table of its kind. The name is set first, so that the
  // record already has it when it enters the table.
  template<class Record> static KvDbObjectId addRecord(const KvDbObjectId& table, const KvChar* name) {
    const KvSmartPtr<Record> record = Record::createObject();
    record->setName(name);
    return KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(record);
  }
  KvDbObjectId add(const KvChar* name) { return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name); }
  static KvDbLayerTableRecordPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode, true);
  }
  KvDbObjectId linetype(const KvChar* name) const { return KvDbSymUtil::getLinetypeId(name, database); }

  struct Services : HostServices {
    KvSmartPtr<KvDbUndoController> newUndoController() override {
      return KvRxObjectImpl<StepsInMemory, KvDbUndoController>::createObject(10u);
    }
  };
  // Must stay ahead of database: members are built in this order, and the constructor asks the
  // services for the drawing. In reverse order, the drawing's pointer is released before the
  // services go.
  KvStaticRxObject<Services> services;
  KvDbDatabasePtr database;
  KvDbObjectId zero;
};
