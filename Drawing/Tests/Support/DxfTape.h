// A DXF file in memory that is loaded for recovery. Its controller provides an audit, and reads tables and their
// records.
#pragma once

#include "Loader.h"
#include "RecordingFilers.h"
#include "DbDatabase.h"
#include "DbDwgClassMap.h"
#include "DbEntity.h"

class DxfTape : public KvStaticRxObject<RecordingDxfFiler> {
public:
  explicit DxfTape(KvDbDatabase* database) : m_controller(this, database) {
    m_controller.auditInfo = &audit;
    tape.database = database;
    tape.controller = &m_controller;
  }
  KvDbAuditInfo audit;

  KvDbObjectPtr readObject() { // creates a new object in the drawing, but ids and handles are those of the file
    nextItem();
    const KvString name = rdString();
    const KvDbObjectPtr object = kvrxCreateObject(classOf(name));
    tape.database->addKvDbObject(object);
    lastResult = object->dxfIn(this);
    return object;
  }
  KvResult lastResult = eOk;
  KvString tableClass = L"AcDbRegAppTable";

private:
  KvString classOf(const KvString& dxfName) const {
    for (const KvRxClass* cls : g_kvDbRegistredDwgClasses)
      if (cls && cls->dxfName() == dxfName && cls->isDerivedFrom(KvDbEntity::desc())) return cls->name();
    return dxfName == L"TABLE" ? tableClass : tableClass + L"Record";
  }
  struct Controller : Loader {
    Controller(DxfTape* filer, KvDbDatabase* database) : Loader(database), m_pFiler(filer) {}
    KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer*) const override { return m_pFiler->tape.version; }
    KvDbObjectPtr loadObjectAt(KvUInt64) override { return m_pFiler->readObject(); }
    DxfTape* m_pFiler;
  };
  Controller m_controller;
};
