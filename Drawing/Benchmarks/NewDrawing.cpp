// Making a new drawing, against adding as many plain objects to one that is there.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbPlaceHolder.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>

namespace {

template<class Work> void withDrawing(benchmark::State& state, Work work) {
  kvInitializeDbCore(nullptr);
  {
    KvStaticRxObject<KvDbHostAppServices> services;
    const long numObjects = services.createDatabase()->approxNumObjects();
    for (auto _ : state) work(services, numObjects);
    state.counters["objects"] = static_cast<double>(numObjects);
  }
  kvUninitializeDbCore();
}

void newDrawing(benchmark::State& state) {
  withDrawing(state, [](KvDbHostAppServices& services, long) { benchmark::DoNotOptimize(services.createDatabase()); });
}

void plainObjects(benchmark::State& state) {
  withDrawing(state, [&](KvDbHostAppServices& services, long numObjects) {
    state.PauseTiming();
    const KvDbDatabasePtr drawing = services.createDatabase(false);
    state.ResumeTiming();
    for (long i = 0; i < numObjects; ++i) drawing->addKvDbObject(KvDbPlaceHolder::createObject());
  });
}

BENCHMARK(newDrawing)->Unit(benchmark::kMicrosecond);
BENCHMARK(plainObjects)->Unit(benchmark::kMicrosecond);

} // namespace
