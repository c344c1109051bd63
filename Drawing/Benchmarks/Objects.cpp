// Objects of a drawing by their ids, against objects in a standard hash map that hands out shared pointers. A million
// of each. "allocated" counts the allocations of one step, "bytes" is the memory of one object without data and all
// that names it.
#include "DbDatabase.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <algorithm>
#include <memory>
#include <random>
#include <unordered_map>

namespace {
size_t g_allocations = 0;
}

// Every allocation of the process passes here.
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) {
  ++g_allocations;
  return __libc_malloc(size);
}

namespace {

class Thing : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Thing);
};
KV_CONS_DEFINE_MEMBERS(Thing, KvDbObject, KvDbNewObject<Thing>);

struct Plain { // as large as a Thing with its record
  virtual ~Plain() = default;
  char data[128] = {};
};

constexpr size_t kObjects = 1000000;

struct Drawing {
  Drawing() {
    kvInitializeDbCore(nullptr);
    Thing::rxInit();
    database = KvDbDatabase::createObject();
  }
  ~Drawing() {
    database.release();
    Thing::rxUninit();
    kvUninitializeDbCore();
  }
  KvDbObjectId add() { return database->addKvDbObject(Thing::createObject()); }
  static KvDbObjectPtr open(const KvDbObjectId& id) { return id.openObject(); }
  KvDbDatabasePtr database;
};

struct Map {
  KvUInt64 add() {
    map.emplace(++last, std::shared_ptr<Plain>(new Plain));
    return last;
  }
  std::shared_ptr<Plain> open(KvUInt64 key) const { return map.find(key)->second; }
  std::unordered_map<KvUInt64, std::shared_ptr<Plain>> map;
  KvUInt64 last = 0;
};

template<class Store, bool inOrder> void openAndClose(benchmark::State& state) {
  Store store;
  std::vector<decltype(store.add())> names;
  names.reserve(kObjects);
  const size_t before = heapInUse();
  for (size_t i = 0; i < kObjects; ++i) names.push_back(store.add());
  const double bytes = static_cast<double>(heapInUse() - before) / kObjects;
  if (!inOrder) std::shuffle(names.begin(), names.end(), std::mt19937_64(7));
  size_t i = 0;
  const size_t allocations = g_allocations;
  for (auto _ : state) {
    benchmark::DoNotOptimize(store.open(names[i]));
    if (++i == kObjects) i = 0;
  }
  state.counters["allocated"] = static_cast<double>(g_allocations - allocations);
  state.counters["bytes"] = bytes;
}

template<class Store> void addObjects(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    auto store = std::make_unique<Store>();
    state.ResumeTiming();
    for (size_t i = 0; i < kObjects; ++i) benchmark::DoNotOptimize(store->add());
    state.PauseTiming();
    store.reset();
    malloc_trim(0); // the next round begins with fresh memory too
    state.ResumeTiming();
  }
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * kObjects));
}

BENCHMARK(openAndClose<Drawing, true>)->Name("open/inOrder/drawing");
BENCHMARK(openAndClose<Map, true>)->Name("open/inOrder/map");
BENCHMARK(openAndClose<Drawing, false>)->Name("open/random/drawing");
BENCHMARK(openAndClose<Map, false>)->Name("open/random/map");
BENCHMARK(addObjects<Drawing>)->Name("add/drawing")->Unit(benchmark::kMillisecond);
BENCHMARK(addObjects<Map>)->Name("add/map")->Unit(benchmark::kMillisecond);

} // namespace
