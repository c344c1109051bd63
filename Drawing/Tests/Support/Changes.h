// Counts the changes of the databases to which it is added as a reactor.
#pragma once

#include "DbDatabaseReactor.h"

struct Changes : KvStaticRxObject<KvDbDatabaseReactor> {
  void objectAppended(const KvDbDatabase*, const KvDbObject*) override { ++count; }
  void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override { ++count; }
  void headerSysVarWillChange(const KvDbDatabase*, const KvString&) override { ++count; }
  int count = 0;
};
