// The dictionary of system variables, as an application uses it.
#pragma once

#include "DbSysVarInfo.h"
#include <utility>
#include <vector>

inline KvSmartPtr<KvRxDictionary> variableDictionary() { return kvrxSysRegistry()->getAt(KVDB_SYSVARDICT); }

inline std::vector<std::pair<KvString, KvSysVarInfoPtr>> allVariables() {
  std::vector<std::pair<KvString, KvSysVarInfoPtr>> all;
  for (const auto it = variableDictionary()->newIterator(); !it->done(); it->next())
    all.emplace_back(it->currentKey(), KvSysVarInfo::of(it->object()));
  return all;
}
