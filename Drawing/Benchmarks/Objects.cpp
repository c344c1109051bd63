// Accesses objects of a drawing by their ids, compared with a standard hash map that returns shared pointers. There are
// a million of each. "times_map" is the median of seven rounds, "allocated" is the number of allocations while all
// objects are opened, and "bytes" is the memory of one object without data, including all tables that refer to it.
#include "DbDatabase.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <algorithm>
#include <memory>
#include <random>
#include <unordered_map>
#include <vector>

namespace {
size_t g_allocations = 0;
}

// Counts every allocation of the process.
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

struct Plain { // as large as a Thing with its implementation object
  virtual ~Plain() = default;
  char data[128] = {};
};

const size_t kObjects = sized<size_t>(1000000);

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

// Both functions return their time in seconds.
template<class OfMap, class OfDrawing> void compare(benchmark::State& state, OfMap ofMap, OfDrawing ofDrawing) {
  std::vector<double> ratios;
  for (auto _ : state) {
    const double map = ofMap(), drawing = ofDrawing();
    ratios.push_back(drawing / map);
    state.SetIterationTime(drawing);
  }
  std::ranges::sort(ratios);
  state.counters["times_map"] = ratios[ratios.size() / 2];
}

template<class Store> struct Filled : Store {
  explicit Filled(bool inOrder) {
    names.reserve(kObjects);
    const size_t before = heapInUse();
    for (size_t i = 0; i < kObjects; ++i) names.push_back(this->add());
    bytes = static_cast<double>(heapInUse() - before) / kObjects;
    if (!inOrder) std::shuffle(names.begin(), names.end(), std::mt19937_64(7));
  }
  double openAll() {
    const size_t before = g_allocations;
    const double seconds = secondsOf([this] {
      for (const auto& name : names) benchmark::DoNotOptimize(this->open(name));
    });
    allocations += g_allocations - before;
    return seconds;
  }
  std::vector<decltype(std::declval<Store>().add())> names;
  double bytes = 0;
  size_t allocations = 0;
};

void openAndClose(benchmark::State& state, bool inOrder) {
  Filled<Map> map(inOrder);
  Filled<Drawing> drawing(inOrder);
  compare(
      state, [&] { return map.openAll(); }, [&] { return drawing.openAll(); });
  state.counters["allocated"] = static_cast<double>(drawing.allocations);
  state.counters["bytes"] = drawing.bytes;
}

template<class Store> double addAll() {
  malloc_trim(0); // so that each round begins with new memory
  Store store;
  return secondsOf([&] {
    for (size_t i = 0; i < kObjects; ++i) benchmark::DoNotOptimize(store.add());
  });
}

void addObjects(benchmark::State& state) { compare(state, addAll<Map>, addAll<Drawing>); }

void inSevenTurns(benchmark::internal::Benchmark* b) {
  b->Iterations(7)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(openAndClose, inOrder, true)->Apply(inSevenTurns);
BENCHMARK_CAPTURE(openAndClose, random, false)->Apply(inSevenTurns);
BENCHMARK(addObjects)->Apply(inSevenTurns);

} // namespace
