// Reading a variable by its name, against a map that ignores case and a shared value.
#include "DbDatabase.h"
#include "DbSysVarInfo.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <chrono>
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

template<class Read> std::chrono::duration<double> timeOf(Read read) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 1000; ++i) benchmark::DoNotOptimize(read());
  return std::chrono::steady_clock::now() - start;
}

// In turns, so that a busy machine slows down both.
void thousandReadsByName(benchmark::State& state) {
  const Library library;
  std::map<std::wstring, double, IgnoringCase> values;
  const KvSmartPtr<KvRxDictionary> variables = kvrxSysRegistry()->getAt(KVDB_SYSVARDICT);
  for (const auto it = variables->newIterator(); !it->done(); it->next()) values[it->currentKey().c_str()] = 1;
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  const std::wstring key = L"LTSCALE";
  const KvString name = key.c_str();
  std::chrono::duration<double> plain{}, own{};
  for (auto _ : state) {
    plain += timeOf([&] { return std::make_shared<double>(values.find(key)->second); });
    const auto turn = timeOf([&] { return database->getSysVar(name); });
    own += turn;
    state.SetIterationTime(turn.count());
  }
  state.counters["by name/map"] = own / plain;
}

} // namespace

BENCHMARK(thousandReadsByName)->UseManualTime()->Unit(benchmark::kMicrosecond);
