// The steps in which a variable of the drawing changes, defined once for all variables.
#pragma once

#include "DbDwgFiler.h"
#include "Undo/DatabaseRecords.h"
#include "DbDatabaseReactor.h"
#include "Database/DbDatabaseReactors.h"
#include "DbDrawingSettings.h"
#include "RxEventImpl.h"

struct KvVariable { // everything that a change needs apart from the value
  const KvChar* name;
  KvInt16 undoCode;
  KvDbDatabaseReactors::VariableCallback willChange, changed;
};

enum KvDimensionUndoCode : KvInt16 { // from 375, in the order of the rows
  kBeforeDimensions = 374,
#define KV_DIM(N, ...) kUndoDim##N,
#include "Variables/DimensionVariables.def"
};

// Notify first the reactors of the database, then those of the application.
void kvdbAnnounceWillChange(const KvDbDatabase* database, const KvVariable& variable);
void kvdbAnnounceChanged(const KvDbDatabase* database, const KvVariable& variable);

using ApplicationNotice = void (KvRxEventImpl::*)(KvDbDatabase*, const KvString&);
// only the reactors of the application
void kvdbTellApplication(KvDbDatabase* database, const KvString& name, ApplicationNotice notice);
void kvdbTellApplicationBeforeChange(KvDbDatabase* database, const KvString& name);

// Undo records contain complete values, so that undo also restores invalid ones from damaged files.
template<class T> void kvdbWriteUndoValue(KvDbDwgFiler& filer, const T& value) {
  if constexpr (std::is_same_v<T, bool>)
    filer.wrBool(value);
  else if constexpr (std::is_same_v<T, double>)
    filer.wrDouble(value);
  else if constexpr (std::is_same_v<T, KvString>)
    filer.wrString(value);
  else if constexpr (std::is_same_v<T, KvGePoint2d>)
    filer.wrPoint2d(value);
  else if constexpr (std::is_same_v<T, KvGePoint3d>)
    filer.wrPoint3d(value);
  else if constexpr (std::is_same_v<T, KvCmColor>)
    value.dwgOut(&filer);
  else if constexpr (std::is_same_v<T, KvCmTransparency>)
    transparencyUndoOut(&filer, value);
  else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    filer.wrHardPointerId(value);
  else if constexpr (std::is_enum_v<T>)
    filer.wrInt32(value);
  else if constexpr (sizeof(T) == 1)
    filer.wrInt8(static_cast<KvInt8>(value));
  else {
    static_assert(sizeof(T) == 2);
    filer.wrInt16(static_cast<KvInt16>(value));
  }
}

template<class T> T kvdbReadUndoValue(KvDbDwgFiler& filer) {
  T value{};
  if constexpr (std::is_same_v<T, bool>)
    value = filer.rdBool();
  else if constexpr (std::is_same_v<T, double>)
    value = filer.rdDouble();
  else if constexpr (std::is_same_v<T, KvString>)
    value = filer.rdString();
  else if constexpr (std::is_same_v<T, KvGePoint2d>)
    value = filer.rdPoint2d();
  else if constexpr (std::is_same_v<T, KvGePoint3d>)
    value = filer.rdPoint3d();
  else if constexpr (std::is_same_v<T, KvCmColor>)
    value.dwgIn(&filer);
  else if constexpr (std::is_same_v<T, KvCmTransparency>)
    transparencyUndoIn(&filer, value);
  else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    value = filer.rdHardPointerId();
  else if constexpr (std::is_enum_v<T>)
    value = static_cast<T>(filer.rdInt32());
  else if constexpr (sizeof(T) == 1)
    value = static_cast<T>(filer.rdInt8());
  else
    value = static_cast<T>(filer.rdInt16());
  return value;
}

template<class T> void kvdbRecordForUndo(KvDbDatabase& database, const KvVariable& variable, const T& oldValue) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(&database, variable.undoCode))
    kvdbWriteUndoValue(*undo, oldValue);
}

// Reactors can refuse the change, so they are notified before it is recorded. If they change the value themselves,
// theirs is recorded as the old one.
template<class T> void kvdbChangeVariable(KvDbDatabase& database, const KvVariable& variable, T& stored, T value) {
  const KvDbDatabasePtr kept(&database);
  kvdbAnnounceWillChange(&database, variable);
  kvdbRecordForUndo(database, variable, stored);
  stored = std::move(value);
  kvdbAnnounceChanged(&database, variable);
}

// Restores the value in the undo record with this code through the variable's setter, so that reactors are notified and
// the change can be redone. Returns false, without reading anything, if the code does not belong to a variable.
bool kvdbReplayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer);
