// A custom object class, reactors that log their notifications, and a drawing for them.
#pragma once

#include "KvTestHost.h"
#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include "DbDwgFiler.h"
#include "DbObjectReactor.h"
#include <functional>

// Provides an object whose reactions a test can control, and logs of what is reported about it. A
// Part can refuse to be changed, fail while closing, or run a function when it closes or is
// notified. ObjectDiary and DatabaseDiary turn notifications into words in a shared text format,
// and Drawing registers the class and owns the database in which parts live.
class Part : public KvDbObject { // has one number, which is filed and supports undo
public:
  KV_DECLARE_MEMBERS(Part);
  KvInt32 number() const {
    assertReadEnabled();
    return m_number;
  }
  void setNumber(KvInt32 number) {
    // Must precede the assignment, so that the number before the change can be recorded for undo.
    assertWriteEnabled();
    m_number = number;
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult read = KvDbObject::dwgInFields(filer);
    // If the base class fails, nothing more is read and the previous number stays.
    if (read == eOk) m_number = filer->rdInt32();
    return read;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbObject::dwgOutFields(filer);
    filer->wrInt32(m_number);
  }
  KvResult refusal = eOk; // returned when the object is opened for write or erased
  bool throwsOnClose = false;
  std::function<void()> onClose; // called once
  // Called for both kinds of notification: as the owner and as a persistent reactor.
  std::function<void(const KvDbObject*)> onSubObject;

  void recvPropagateModify(const KvDbObject* subObject) override {
    if (onSubObject) onSubObject(subObject);
  }
  void modified(const KvDbObject* object) override {
    if (onSubObject) onSubObject(object);
  }

protected:
  // Reading is never refused, so a test can still inspect a part that rejects changes. Each mode
  // other than kForRead gets `refusal`.
  KvResult subOpen(KvDb::OpenMode mode) override { return mode == KvDb::kForRead ? eOk : refusal; }
  // The argument is ignored, so unerasing is refused as well.
  KvResult subErase(bool) override { return refusal; }
  void subClose() override {
    // The function is taken out before it is called, so it does not run again if it causes this
    // object to be closed once more. It runs even if closing then throws.
    if (onClose) std::exchange(onClose, nullptr)();
    if (throwsOnClose) throw KvError(L"closing fails");
  }

private:
  KvInt32 m_number = 0;
};
using PartPtr = KvSmartPtr<Part>;

// A log of events such as "modified" or "db:objectModified". `then` is called once, at the event `when`.
class Diary {
public:
  std::string text; // separated by spaces
  std::string when;
  std::function<void()> then;
  std::string taken() { return std::exchange(text, {}); }
  void write(const std::string& event) {
    // The separator goes before each event but the first: "modified", then "goodbye" gives
    // "modified goodbye".
    text += (text.empty() ? "" : " ") + event;
    // The event is already in the text when `then` runs. As `then` is cleared beforehand, the same
    // event caused from within does not call it again, and the function may set a new one.
    if (event == when && then) std::exchange(then, nullptr)();
  }
};

class ObjectDiary : public KvDbObjectReactor, public Diary {
public:
  // Reference counted, unlike DatabaseDiary, which is a static object that its owner must keep
  // alive while it is registered.
  static KvSmartPtr<ObjectDiary> create() { return KvRxObjectImpl<ObjectDiary>::createObject(); }
// Logs the name of the method itself. Methods whose flag matters, such as erased(), are written
// out instead.
#define HEARS(name, ...)                                                                                               \
  void name(__VA_ARGS__) override { write(#name); }
  HEARS(openedForModify, const KvDbObject*)
  HEARS(modified, const KvDbObject*)
  HEARS(modifiedGraphics, const KvDbObject*)
  HEARS(goodbye, const KvDbObject*)
  HEARS(objectClosed, const KvDbObjectId&)
  void erased(const KvDbObject*, bool erasing) override { write(erasing ? "erased" : "unerased"); }
};

class DatabaseDiary : public KvStaticRxObject<KvDbDatabaseReactor>, public Diary {
public:
  HEARS(objectAppended, const KvDbDatabase*, const KvDbObject*)
  HEARS(objectOpenedForModify, const KvDbDatabase*, const KvDbObject*)
  HEARS(objectModified, const KvDbDatabase*, const KvDbObject*)
  HEARS(goodbye, const KvDbDatabase*)
  void objectErased(const KvDbDatabase*, const KvDbObject*, bool erased) override {
    write(erased ? "objectErased" : "objectUnerased");
  }
#undef HEARS
};

class Drawing : public KvTestHost {
protected:
  Drawing() {
    Part::rxInit();
    database = KvDbDatabase::createObject();
  }
  // Parts in the database need their class until they are gone, so the database is released first.
  ~Drawing() override {
    database.release();
    Part::rxUninit();
  }
  KvDbObjectId add(KvInt32 number = 0, const KvDbObjectId& owner = KvDbObjectId()) {
    const PartPtr part = Part::createObject();
    part->setNumber(number);
    return database->addKvDbObject(part, owner);
  }
  // The second argument also admits erased objects, so numberOf() works for a part after it has
  // been erased.
  static PartPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForRead) {
    return id.safeOpenObject(mode, true);
  }
  static int numberOf(const KvDbObjectId& id) { return open(id)->number(); }
  KvDbDatabasePtr database;
};
