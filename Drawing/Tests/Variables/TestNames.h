// A drawing whose variables are accessed by name, and reactors that log the notifications.
#pragma once

#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbErrorInvalidSysvar.h"
#include "Editor.h"
#include "TestDrawing.h"
#include "VariablesByName.h"
#include <string>

// The cast cuts the number to 16 bits, so larger numbers need wide().
inline KvResBufPtr whole(int number) { return KvResBuf::newRb(KvResBuf::kRtInt16, static_cast<KvInt16>(number)); }
inline KvResBufPtr wide(KvInt32 number) { return KvResBuf::newRb(KvResBuf::kRtInt32, number); }
inline KvResBufPtr real(double number) { return KvResBuf::newRb(KvResBuf::kRtDouble, number); }
inline KvResBufPtr text(const KvString& value) { return KvResBuf::newRb(KvResBuf::kRtString, value); }
// Makes a 3D buffer even when only x and y are given; z is then 0.
inline KvResBufPtr point(double x, double y, double z = 0) {
  return KvResBuf::newRb(KvResBuf::kRtPoint3d, KvGePoint3d(x, y, z));
}

// Both reactors append to one string, so a test can check not only which notifications came but
// also how those of the database and of the application interleave.
class ByName : public TestDrawing {
protected:
  // The reactors get their log before they are registered, since they write through the pointer
  // without checking it.
  ByName() {
    drawingEar.heard = applicationEar.heard = &heard;
    database->addReactor(&drawingEar);
    kvrxEvent()->addReactor(&applicationEar);
  }
  // The reactors are members and die with this object, so both must be unregistered first. The
  // application's events outlive the test and would otherwise call a destroyed reactor during a
  // later one.
  ~ByName() override {
    database->removeReactor(&drawingEar);
    kvrxEvent()->removeReactor(&applicationEar);
    asserted("Invalid Execution."); // asserts for the first rejected value of a process
  }

  KvResBufPtr get(const KvString& name) const { return database->getSysVar(name); }
  // Reads the buffer as a 16-bit integer, so it suits only variables of that type.
  int number(const KvString& name) const { return get(name)->getInt16(); }
  // Turns an exception from setSysVar into its error code, so that tests can compare rejections as
  // values.
  KvResult trySet(const KvString& name, const KvResBuf* value) {
    return errorCodeOf([&] { database->setSysVar(name, value); });
  }
  void set(const KvString& name, const KvResBuf* value) { EXPECT_EQ(trySet(name, value), eOk) << name.toUtf8(); }
  void set(const KvString& name, int value) { set(name, whole(value)); }

  // Calls the hook of a variable directly, without getting or setting the variable. The hook works
  // on the buffer passed in, and that same buffer is returned.
  KvResBufPtr hooked(const KvString& name, const KvResBufPtr& value, int direction) {
    KvSysVarInfo::of(variableDictionary()->getAt(name))->hook(database, value, direction);
    return value;
  }
  // The text a user would see: the current value after the outward hook. type() goes the other way
  // and sends text through the inward hook before storing it.
  KvString shown(const KvString& name) { return hooked(name, get(name), KvSysVarInfo::kOutward)->getString(); }
  void type(const KvString& name, const KvString& value) {
    set(name, hooked(name, text(value), KvSysVarInfo::kInward));
  }

  KvDbDictionaryPtr namedObjects() const { return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId()); }
  // Empties the log as it returns it, so each check sees only what was heard since the previous
  // one.
  std::string takeHeard() { return std::exchange(heard, {}); }

  // One change of a variable X is logged here as "(XX)", and by the other reactor as "[X X]".
  struct DrawingEar : KvDbDatabaseReactor { // logs "(NAME" and "NAME)"
    void headerSysVarWillChange(const KvDbDatabase*, const KvString& name) override { *heard += "(" + name.toUtf8(); }
    void headerSysVarChanged(const KvDbDatabase*, const KvString& name) override { *heard += name.toUtf8() + ")"; }
    std::string* heard;
  };
  struct ApplicationEar : KvEditorReactor { // logs "[NAME " and "NAME]"
    void sysVarWillChange(KvDbDatabase*, const KvString& name) override { *heard += "[" + name.toUtf8() + " "; }
    void sysVarChanged(KvDbDatabase*, const KvString& name) override { *heard += name.toUtf8() + "]"; }
    std::string* heard;
  };
  std::string heard;
  KvStaticRxObject<DrawingEar> drawingEar;
  KvStaticRxObject<ApplicationEar> applicationEar;
};
