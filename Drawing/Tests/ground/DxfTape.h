// A DXF file in memory that is being recovered: its controller audits, and reads tables and their records from it.
#pragma once

#include "Loader.h"
#include "RecordingFilers.h"
#include "DbDatabase.h"

class DxfTape : public KvStaticRxObject<RecordingDxfFiler> {
public:
  explicit DxfTape(KvDbDatabase* database) : m_controller(this, database) {
    m_controller.auditInfo = &audit;
    tape.database = database;
    tape.controller = &m_controller;
  }
  KvDbAuditInfo audit;

  KvDbObjectPtr readObject() { // as a new object of the drawing; ids and handles are those of the file
    nextItem();
    const KvString name = rdString();
    const bool isTable = name == L"TABLE";
    const KvDbObjectPtr object = kvrxCreateObject(isTable ? tableClass : tableClass + L"Record");
    tape.database->addKvDbObject(object);
    lastResult = object->dxfIn(this);
    return object;
  }
  KvResult lastResult = eOk;
  KvString tableClass = L"AcDbRegAppTable";

private:
  struct Controller : Loader {
    Controller(DxfTape* filer, KvDbDatabase* database) : Loader(database), m_pFiler(filer) {}
    KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer*) const override { return m_pFiler->tape.version; }
    KvDbObjectPtr loadObjectAt(KvUInt64) override { return m_pFiler->readObject(); }
    DxfTape* m_pFiler;
  };
  Controller m_controller;
};
