// A new drawing that never loads the entities module.
#pragma once

#include "DbDatabase.h"

inline KvDbDatabasePtr newCoreOnlyDrawing() {
  struct CoreOnly : KvDbDatabase {
    bool usingCoreOnly() const override { return true; }
  };
  const KvDbDatabasePtr drawing(new CoreOnly, kKvRxAttach);
  drawing->initialize(KvDb::kEnglish);
  return drawing;
}
