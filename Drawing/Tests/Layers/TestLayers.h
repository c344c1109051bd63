// A drawing with layers, linetypes and named plot styles, which records undo steps.
#pragma once

#include "Database/DbDatabaseState.h"
#include "DwgTestFiler.h"
#include "Variables/DbDrawingSettings.h"
#include "DbErrorInvalidSysvar.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "TestDrawing.h"

// Base of the layer tests. The layer 0 of the metric drawing is kept in zero.
class LayerTest : public TestDrawing {
protected:
  LayerTest() : TestDrawing(KvDb::kMetric) {
    // Named plot styles are needed because setPlotStyleName() fails with eColorDependentMode
    // otherwise.
    KvDbDrawingSettings::of(database).setPSTYLEMODE(false);
    zero = database->getLayerZeroId();
    addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  }

  KvDbObjectId add(const KvChar* name) { return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name); }
  // Opens erased layers as well, which tests of erasing and undo rely on. The default is for
  // writing, so pass kForRead where a layer must stay unmodified.
  static KvDbLayerTableRecordPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode, true);
  }
  KvDbObjectId linetype(const KvChar* name) const { return KvDbSymUtil::getLinetypeId(name, database); }

  KvDbObjectId zero;
};
