// Reading a variable by its name, against a map that ignores case and a shared value.
#include "DbDatabase.h"
#include "DbSysVarInfo.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <cwchar>
#include <map>
#include <memory>
#include <string>

namespace {

struct Library {
  Library() { kvInitializeDbCore(nullptr); }
  ~Library() { kvUninitializeDbCore(); }
};

struct IgnoringCase {
  bool operator()(const std::wstring& a, const std::wstring& b) const { return wcscasecmp(a.c_str(), b.c_str()) < 0; }
};

void plainMap(benchmark::State& state) {
  const Library library;
  std::map<std::wstring, double, IgnoringCase> values;
  const KvSmartPtr<KvRxDictionary> variables = kvrxSysRegistry()->getAt(KVDB_SYSVARDICT);
  for (const auto it = variables->newIterator(); !it->done(); it->next()) values[it->currentKey().c_str()] = 1;
  const std::wstring name = L"LTSCALE";
  for (auto _ : state) benchmark::DoNotOptimize(std::make_shared<double>(values.find(name)->second));
}

void getSysVar(benchmark::State& state) {
  const Library library;
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  const KvString name = L"LTSCALE";
  for (auto _ : state) benchmark::DoNotOptimize(database->getSysVar(name));
}

} // namespace

BENCHMARK(plainMap);
BENCHMARK(getSysVar);
