// The order in which a setting of the drawing changes, once for all variables of a type.
#pragma once

#include "DbDwgFiler.h"
#include "Undo/DatabaseRecords.h"
#include "DbDatabaseReactor.h"
#include "Database/DbDatabaseReactors.h"
#include "DbDrawingSettings.h"
#include "Host/RxEventImpl.h"

struct KvVariable { // what a change needs besides the value
  const KvChar* name;
  KvInt16 undoCode;
  KvDbDatabaseReactors::VariableCallback willChange, changed;
};

enum KvDimensionUndoCode : KvInt16 { // 375 and up, in the order of the rows
  kBeforeDimensions = 374,
#define KV_DIM(N, ...) kUndoDim##N,
#include "Variables/DimensionVariables.def"
};

// To the reactors of the database, then to those of the application.
void announceWillChange(const KvDbDatabase* database, const KvVariable& variable);
void announceChanged(const KvDbDatabase* database, const KvVariable& variable);

using ApplicationNotice = void (KvRxEventImpl::*)(KvDbDatabase*, const KvString&);
void tellApplication(KvDbDatabase* database, const KvString& name, ApplicationNotice notice); // its reactors alone
void tellApplicationBeforeChange(KvDbDatabase* database, const KvString& name);

// Whole values, so that each comes back as it was, also one that a damaged file brought.
template<class T> void writeUndoValue(KvDbDwgFiler& filer, const T& value) {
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

template<class T> T readUndoValue(KvDbDwgFiler& filer) {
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

template<class T> void recordForUndo(KvDbDatabase& database, const KvVariable& variable, const T& oldValue) {
  if (KvDbDwgFiler* undo = kvdbBeginUndoRecord(&database, variable.undoCode)) writeUndoValue(*undo, oldValue);
}

// A plain variable. What reactors change before the store is recorded as the old value.
template<class T> void changeHeaderVariable(KvDbDatabase& database, const KvVariable& variable, T& stored, T value) {
  const KvDbDatabasePtr kept(&database);
  announceWillChange(&database, variable);
  recordForUndo(database, variable, stored);
  stored = std::move(value);
  announceChanged(&database, variable);
}

// A dimension variable: reactors find the change recorded already.
template<class T> void changeDimensionVariable(KvDbDatabase& database, const KvVariable& variable, T& stored, T value) {
  const KvDbDatabasePtr kept(&database);
  recordForUndo(database, variable, stored);
  announceWillChange(&database, variable);
  stored = std::move(value);
  announceChanged(&database, variable);
}

// Puts the value back that the record of `code` holds, through the variable's setter, so that the change is announced
// and can be done again. False when the code is not that of a variable; nothing was read then.
bool replayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer);
