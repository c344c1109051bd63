// KvDbDatabaseReactor: receives notifications about changes of one database (KvDbDatabase::addReactor). The database
// does not own its reactors and does not keep them alive: remove a reactor before it is destroyed, and do not use the
// database any more after goodbye. By default, the callbacks do nothing.
#pragma once

#include "DbObject.h"
#include "Variables/VariableModes.h"

class KvDbDatabaseReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseReactor);
#define KV_DATABASE_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbDatabaseEvents.def"

  // Each variable also has callbacks of its own, which are called after headerSysVarWillChange and headerSysVarChanged.
  // There are none for read-only variables.
#define KV_HDR(N, T, Mode, ...) KV_IF_SETTABLE(Mode, virtual void headerSysVar_##N##_WillChange(const KvDbDatabase*){})
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...)                                                                                                 \
  virtual void headerSysVar_dim##N##_WillChange(const KvDbDatabase*) {}
#include "Variables/DimensionVariables.def"
#define KV_HDR(N, ...)                                                                                                 \
  virtual void headerSysVar_##N##_Changed(const KvDbDatabase*) {}
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...)                                                                                                 \
  virtual void headerSysVar_dim##N##_Changed(const KvDbDatabase*) {}
#include "Variables/DimensionVariables.def"
};
