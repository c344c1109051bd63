// Sets a number of the drawing without any reactors, compared with a plain store in a virtual function.
#include "DbDatabase.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <new>

namespace {

long g_allocations = 0;

struct Plain {
  virtual ~Plain() = default;
  virtual void setLTSCALE(double value) { m_LTSCALE = value; }
  double m_LTSCALE = 1;
};

template<class Target> void setNumber(benchmark::State& state, Target* target) {
  benchmark::DoNotOptimize(target);
  double value = 1;
  const long before = g_allocations;
  for (auto _ : state) {
    target->setLTSCALE(value = 3 - value); // always a different value
    benchmark::ClobberMemory();
  }
  state.counters["allocations"] = static_cast<double>(g_allocations - before);
}

void plainStore(benchmark::State& state) {
  Plain plain;
  setNumber(state, &plain);
}

void setter(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  {
    const KvDbDatabasePtr database = KvDbDatabase::createObject();
    setNumber(state, database.get());
  }
  kvUninitializeDbCore();
}

} // namespace

// Counts all allocations of the library.
extern "C" void* __libc_malloc(size_t);
extern "C" void* malloc(size_t size) {
  ++g_allocations;
  return __libc_malloc(size);
}

BENCHMARK(plainStore);
BENCHMARK(setter);
