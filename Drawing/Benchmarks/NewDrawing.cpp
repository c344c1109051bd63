// Creates a new drawing, compared with adding as many plain objects to an existing one. Both are measured alternately,
// so that a busy machine slows down both. Destroying the drawings is not measured. The counter "times_plain_objects" is
// the ratio.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbPlaceHolder.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <chrono>

namespace {

void compareWithPlainObjects(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  KvStaticRxObject<KvDbHostAppServices> services;
  const long numObjects = services.createDatabase()->approxNumObjects();
  std::chrono::duration<double> making{}, adding{};
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    const KvDbDatabasePtr drawing = services.createDatabase();
    const Clock::time_point made = Clock::now();
    for (long i = 0; i < numObjects; ++i) drawing->addKvDbObject(KvDbPlaceHolder::createObject());
    adding += Clock::now() - made;
    making += made - start;
    state.SetIterationTime(std::chrono::duration<double>(made - start).count());
  }
  state.counters["objects"] = static_cast<double>(numObjects);
  state.counters["times_plain_objects"] = making / adding;
}

void newDrawing(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  compareWithPlainObjects(state);
  kvUninitializeDbCore();
}

BENCHMARK(newDrawing)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace
