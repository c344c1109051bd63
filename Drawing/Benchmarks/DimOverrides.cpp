// Reads one of five overrides of an object, compared with creating the list of its extended data.
#include "DimVarDefs.h"

#include "DbDatabase.h"
#include "DbPlaceHolder.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>

namespace {

// One object receives five overrides, and each iteration then times 100,000 reads of a single
// value and as many requests for the whole list. Both times are summed over the same iterations,
// so their number cancels out in the ratio.
template<class Work> double secondsOfMany(Work work) {
  return secondsOf([&] {
    for (int i = 0; i < 100'000; ++i) benchmark::DoNotOptimize(work());
  });
}

void measure(benchmark::State& state) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  const KvDbObjectPtr object = drawing->addKvDbObject(KvDbPlaceHolder::createObject()).safeOpenObject(KvDb::kForWrite);
  kvdbSetDimtad(object, 1);
  kvdbSetDimgap(object, 1);
  // The value that is read back below; the other four only make the list longer.
  kvdbSetDimasz(object, 1);
  kvdbSetDimtxt(object, 1);
  kvdbSetDimdec(object, 1);
  double one = 0, all = 0;
  for (auto _ : state) {
    one += secondsOfMany([&] { return kvdbGetDimasz({}, object); });
    all += secondsOfMany([&] { return object->xData(L"ACAD"); });
  }
  // Below 1, reading the single value is quicker than creating the list.
  state.counters["times_list"] = one / all;
}

void oneOverride(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  measure(state);
  kvUninitializeDbCore();
}
BENCHMARK(oneOverride)->Unit(benchmark::kMillisecond)->Iterations(7);

} // namespace
