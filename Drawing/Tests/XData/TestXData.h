// A drawing with three registered applications, and lists with values for them.
#pragma once

#include "Database/DbDatabaseState.h"
#include "HostServices.h"
#include "Tables/DbDrawingTables.h"
#include "TestObject.h"
#include "DbSymUtl.h"
#include "DbXData.h"
#include "XData/XDataBase.h"

class XDataTest : public KvTestHost {
protected:
  XDataTest() {
    // The services get this setting before they create the drawing.
    services.stepsKept = 10;
    database = services.createDatabase(false);
    // The class has to be registered before the first Part is created, and it stays so until the
    // drawing is gone.
    Part::rxInit();
    database->disableUndoRecording(false);
    KvDbDrawingTables::of(database).createTables();
    for (const KvChar* name : {L"Alpha", L"Beta", L"Gamma"}) database->newRegApp(name);
    KvDbSymUtil::getLayerId(database, L"Walls");
  }
  // The drawing owns objects of the class Part, so it is released before the class is taken back.
  // Left to the destruction of the members, it would go too late.
  ~XDataTest() override {
    database.release();
    Part::rxUninit();
  }

  template<class T> static KvResBufPtr rb(int code, const T& value) { return KvResBuf::newRb(code, value); }
  // Chains the values behind an empty head, which is then dropped. A value may itself be a chain,
  // as in threeApps, so the end is looked for after each step. An empty list gives null.
  static KvResBufPtr list(std::initializer_list<KvResBufPtr> values) {
    const KvResBufPtr head = KvResBuf::newRb();
    KvResBufPtr last = head;
    for (const KvResBufPtr& value : values) last = last->setNext(value)->last();
    return head->next();
  }
  // One value of each type that extended data has.
  KvResBufPtr everyType(const KvChar* app, int seed) const {
    // The handle is that of an object which exists in the drawing. The seed goes into several
    // values, so that lists for different applications differ: a seed of 2 gives 2.5, -2 and
    // -140000 at the end.
    const KvResBufPtr bytes = KvResBuf::newRb(1004), handle = KvResBuf::newRb(1005);
    bytes->setBinaryChunk({1, 0, static_cast<KvUInt8>(seed)});
    handle->setHandle(database->getRegAppTableId().getHandle());
    return list({rb(1001, app), rb(1000, L"caf\xE9 \x3A9 \x1F600"), rb(1000, L""), rb(1002, L"{"), rb(1003, L"Walls"),
                 bytes, handle, rb(1010, KvGePoint3d(1, 2, seed)), rb(1011, KvGePoint3d(-1, 0, 1e9)), rb(1002, L"}"),
                 rb(1040, seed + 0.5), rb(1041, -1e-9), rb(1070, KvInt16(-seed)), rb(1071, KvInt32(-70000 * seed))});
  }
  KvResBufPtr threeApps() const {
    return list({everyType(L"Alpha", 1), everyType(L"Beta", 2), everyType(L"Gamma", 3)});
  }

  // Data is set only after the object has joined the drawing. The object is closed on return, so
  // the tests open it again by its id.
  KvDbObjectId add(const KvResBuf* data = nullptr) {
    const PartPtr part = Part::createObject();
    const KvDbObjectId id = database->addKvDbObject(part);
    if (data) part->setXData(data);
    return id;
  }
  static PartPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) { return id.safeOpenObject(mode); }
  static KvDbObjectImpl* implOf(const KvDbObject* object) { return KvDbSystemInternals::getImpl(object); }

  // for example "1001 Alpha, 1070 -1"; other types are represented by their code
  static std::string text(const KvResBuf* list) {
    // Points, reals and binary values appear without their content, so tests that depend on those
    // compare the lists with kvdbCompareRbChains instead.
    std::string all;
    for (; list; list = list->next()) {
      all += (all.empty() ? "" : ", ") + std::to_string(list->restype());
      const KvDxfCode::Type type = KvDxfCode::_getType(list->restype());
      if (type == KvDxfCode::String || type == KvDxfCode::LayerName || type == KvDxfCode::Handle)
        all += " " + list->getString().toUtf8();
      else if (type == KvDxfCode::Integer16)
        all += " " + std::to_string(list->getInt16());
    }
    return all;
  }

  // Declared before the drawing and therefore destroyed after it, as the drawing was created by
  // these services.
  KvStaticRxObject<HostServices> services;
  KvDbDatabasePtr database;
};
