// Reads a variable by its name, compared with a case-insensitive map and a shared value.
#include "DbDatabase.h"
#include "DbSysVarInfo.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <cwchar>
#include <map>
#include <memory>
#include <string>

namespace {

// Copies the names in the system variable dictionary into a map that ignores case, then times a
// thousand lookups of one name there against a thousand getSysVar calls on a database. Library is
// the first local of the benchmark and therefore destroyed last, after the database and the
// dictionary pointer are gone.
struct Library {
  Library() { kvInitializeDbCore(nullptr); }
  ~Library() { kvUninitializeDbCore(); }
};

struct IgnoringCase {
  bool operator()(const std::wstring& a, const std::wstring& b) const { return wcscasecmp(a.c_str(), b.c_str()) < 0; }
};

// The reader is copied into the closure, but what it captured by reference is not, so the closure
// must run while the caller's locals exist.
template<class Read> auto thousandTimes(Read read) {
  return [read] {
    for (int i = 0; i < 1000; ++i) benchmark::DoNotOptimize(read());
  };
}

void thousandReadsByName(benchmark::State& state) {
  const Library library;
  std::map<std::wstring, double, IgnoringCase> values;
  const KvSmartPtr<KvRxDictionary> variables = kvrxSysRegistry()->getAt(KVDB_SYSVARDICT);
  for (const auto it = variables->newIterator(); !it->done(); it->next()) values[it->currentKey().c_str()] = 1;
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  const std::wstring key = L"LTSCALE";
  const KvString name = key.c_str();
  // Converted once here, so that the conversion is not timed.
  compareInTurns(state, "by name/map",
                 thousandTimes([&] { return std::make_shared<double>(values.find(key)->second); }),
                 thousandTimes([&] { return database->getSysVar(name); }));
}

} // namespace

BENCHMARK(thousandReadsByName)->UseManualTime()->Unit(benchmark::kMicrosecond);
