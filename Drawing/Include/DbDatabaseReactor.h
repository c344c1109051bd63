// KvDbDatabaseReactor: follows the changes of one database (KvDbDatabase::addReactor). The database does not own it and
// takes no reference: remove it before it goes, or forget the database in goodbye. Every callback does nothing here.
#pragma once

#include "DbObject.h"
#include "Variables/VariableModes.h"

class KvDbDatabaseReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseReactor);
#define KV_DATABASE_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbDatabaseEvents.def"

  // After the notice with its name each variable has its own. Read-only variables are not announced.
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
