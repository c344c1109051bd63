// KvDbDatabaseReactor: follows the changes of one database (KvDbDatabase::addReactor). The database does not own it and takes
// no reference: remove it before it goes, or forget the database in goodbye. Every callback does nothing here.
#pragma once

#include "DbObject.h"

class KvDbDatabaseReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseReactor);
  virtual void objectAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectUnAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectReAppended(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectModified(const KvDbDatabase*, const KvDbObject*) {}
  virtual void objectErased(const KvDbDatabase*, const KvDbObject*, bool /*erased*/) {}

  virtual void proxyResurrectionCompleted(const KvDbDatabase*, const KvString& /*appName*/, KvDbObjectIdArray&) {}
  virtual void undoStarted(const KvDbDatabase*, bool /*redo*/) {}
  virtual void undoEnded(const KvDbDatabase*, bool /*redo*/) {}
  virtual void undoAborted(const KvDbDatabase*, bool /*redo*/) {}
  virtual void goodbye(const KvDbDatabase*) {} // the database is being destroyed
};
