// A DXF filer in memory that knows where objects and the data of their classes begin, and a controller that reads whole
// objects from it.
#pragma once

#include "../values/RecordingFilers.h"
#include "DbDatabase.h"
#include "DbRoot/KvAuditInfo.h"

class DxfTape : public KvStaticRxObject<RecordingDxfFiler> {
public:
  explicit DxfTape(KvDbDatabase* database) : m_controller(this) {
    tape.database = database;
    tape.controller = &m_controller;
  }
  KvDbAuditInfo audit;

  using RecordingDxfFiler::rdBool;
  bool atEOF() override {
    // Code 0 starts the next object, 100 the data of the next class and 1000 or more the extended
    // data, so the fields of one class end at whichever comes first.
    return isNext([](int code) { return code == 0 || code == 100 || code >= 1000; });
  }
  bool atEndOfObject() override {
    return isNext([](int code) { return code == 0; });
  }
  bool atExtendedData() override {
    // The end of the tape is tested first because isNext() answers true there.
    return !tape.isAtEnd() && isNext([](int code) { return code == 1001; });
  }
  bool atSubclassData(const KvString& name) override {
    if (tape.isAtEnd() || !isNext([](int code) { return code == 100; })) return false;
    nextItem();
    if (rdString() == name) return true;
    // The marker of another class goes back, so that the caller can ask again with another name.
    // On a match it stays consumed.
    pushBackItem();
    return false;
  }
  KvDbObjectPtr readObject() { // as a new object of the drawing; ids and handles are those of the file
    nextItem();
    const KvString name = rdString();
    const bool isTable = name == L"TABLE";
    // With the default tableClass, TABLE creates an AcDbRegAppTable, and another name an
    // AcDbRegAppTableRecord.
    const KvDbObjectPtr object = kvrxCreateObject(isTable ? tableClass : tableClass + L"Record");
    tape.database->addKvDbObject(object);
    lastResult = object->dxfIn(this);
    return object;
  }
  KvResult lastResult = eOk;
  KvString tableClass = L"AcDbRegAppTable";

private:
  template<class Test> bool isNext(Test test) {
    // The end of the tape counts as a match, so that loops waiting for atEOF() or atEndOfObject()
    // stop there.
    if (tape.isAtEnd()) return true;
    const int code = nextItem();
    pushBackItem();
    return test(code);
  }
  struct Controller : KvStaticRxObject<KvDbFilerController> {
    explicit Controller(DxfTape* filer) : m_pFiler(filer) {}
    KvDbDatabase* database() const override { return m_pFiler->tape.database; }
    KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer*) const override { return m_pFiler->tape.version; }
    KvDbAuditInfo* getAuditInfo() const override { return &m_pFiler->audit; }
    void addReference(KvDbObjectId, KvDb::ReferenceType) override {}
    // Ignores the offset and reads the object that comes next on the tape.
    KvDbObjectPtr loadObjectAt(KvUInt64) override { return m_pFiler->readObject(); }
    DxfTape* m_pFiler;
  };
  Controller m_controller;
};
