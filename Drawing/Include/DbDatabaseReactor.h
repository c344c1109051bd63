// KvDbDatabaseReactor: follows the changes of one database (KvDbDatabase::addReactor). The database does not own it and
// takes no reference: remove it before it goes, or forget the database in goodbye. Every callback does nothing here.
#pragma once

#include "DbObject.h"
#include "Variables/VariableModes.h"

class KvDbDatabaseReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseReactor);
  virtual void objectAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectUnAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectReAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectModified(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectErased(const KvDbDatabase*, const KvDbObject*, bool /*erased*/) {}

  // A setting of the drawing changes: first the notice with its name in capitals, then its own. Before the change the
  // database still answers the old value. Read-only variables are not announced.
  virtual void headerSysVarWillChange(const KvDbDatabase*, const KvString& /*name*/) {}
#define KV_HDR(N, T, Mode, ...) KV_IF_SETTABLE(Mode, virtual void headerSysVar_##N##_WillChange(const KvDbDatabase*){})
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...)                                                                                                 \
  virtual void headerSysVar_dim##N##_WillChange(const KvDbDatabase*) {}
#include "Variables/DimensionVariables.def"
  virtual void headerSysVarChanged(const KvDbDatabase*, const KvString& /*name*/) {}
#define KV_HDR(N, ...)                                                                                                 \
  virtual void headerSysVar_##N##_Changed(const KvDbDatabase*) {}
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...)                                                                                                 \
  virtual void headerSysVar_dim##N##_Changed(const KvDbDatabase*) {}
#include "Variables/DimensionVariables.def"

  virtual void proxyResurrectionCompleted(const KvDbDatabase*, const KvString& /*appName*/, KvDbObjectIdArray&) {}
  virtual void undoStarted(const KvDbDatabase*, bool /*redo*/) {}
  virtual void undoEnded(const KvDbDatabase*, bool /*redo*/) {}
  virtual void undoAborted(const KvDbDatabase*, bool /*redo*/) {}
  virtual void goodbye(const KvDbDatabase*) {} // the database is being destroyed
};
