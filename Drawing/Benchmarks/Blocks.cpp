// Lists of entities and their draw order, compared with plain vectors. "times_plain" is the ratio.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbHostAppServices.h"
#include "DbSortentsTable.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <random>
#include <vector>

namespace {

// Two benchmarks share a drawing filled with entities that have no data of their own. The first
// appends them within one undo record, walks them as ids and as opened entities, and finally
// undoes everything, against a vector of separately allocated structs. The second moves the lowest
// entity to the top and walks the new order, against sorting as many random pairs.
const size_t kMany = sized<size_t>(1000000), kOrdered = sized<size_t>(100000);

class Dot : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Dot);
};
KV_CONS_DEFINE_MEMBERS(Dot, KvDbEntity, KvDbNewObject<Dot>);

struct Plain {
  // Sixteen doubles make 128 bytes, allocated one by one, so that the plain walk also follows a
  // pointer to each element.
  double values[16] = {};
};

struct Drawing {
  Drawing() {
    // The library must run before the class is registered, and the class must be registered before
    // `fill` creates objects of it.
    kvInitializeDbCore(nullptr);
    Dot::rxInit();
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    space = database->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  }
  ~Drawing() {
    // Members would otherwise be destroyed only after this body, when the class and the library
    // are already gone.
    space.release();
    database.release();
    Dot::rxUninit();
    kvUninitializeDbCore();
  }
  void fill(size_t count) const {
    while (count-- > 0) space->appendKvDbEntity(Dot::createObject());
  }
  KvDbDatabasePtr database;
  KvDbBlockTableRecordPtr space;
};

void appendAndWalk(benchmark::State& state) {
  for (auto _ : state) {
    const Drawing drawing;
    std::vector<std::unique_ptr<Plain>> plain;
    // Opened before the entities are appended, so that the undo at the end has a record that
    // covers them.
    drawing.database->startUndoRecord();
    const double pushing = secondsOf([&] {
      while (plain.size() < kMany) plain.push_back(std::make_unique<Plain>());
    });
    const double looping = secondsOf([&] {
      for (const auto& each : plain) benchmark::DoNotOptimize(each->values[0] + 1);
    });
    const double appending = secondsOf([&] { drawing.fill(kMany); });
    // Only the appending counts as the time of the iteration; the other measurements appear as
    // ratios.
    state.SetIterationTime(appending);
    state.counters["append_times_plain"] = appending / pushing;
    state.counters["ids_times_plain"] = secondsOf([&] {
                                          for (KvDbObjectId id : drawing.space->ids()) benchmark::DoNotOptimize(id);
                                        }) /
                                        looping;
    state.counters["entities_times_plain"] = secondsOf([&] {
                                               for (const KvDbEntityPtr entity : drawing.space->entities())
                                                 benchmark::DoNotOptimize(entity->linetypeScale());
                                             }) /
                                             looping;
    const auto& entries = implOf<KvDbBlockTableRecordImpl>(drawing.space)->entries();
    // Capacity counts spare room too: room for 1,250,000 entries of 8 bytes would give 10 bytes
    // for each of a million entities.
    state.counters["bytes_an_entry"] = double(entries.capacity() * sizeof entries[0]) / kMany;
    // Comes last, because it takes back the entities that the walks above need.
    state.counters["undo_times_append"] = secondsOf([&] { drawing.database->undo(); }) / appending;
  }
}

void moveToTopAndWalk(benchmark::State& state) {
  const Drawing drawing;
  drawing.fill(kOrdered);
  std::mt19937_64 random(1);
  double sorting = 0, working = 0;
  for (auto _ : state) {
    // Made anew in each turn, since sorting pairs that are already in order would not be the same
    // work.
    std::vector<std::pair<KvUInt64, void*>> pairs(kOrdered);
    for (auto& pair : pairs) pair.first = random();
    sorting += secondsOf([&] { std::sort(pairs.begin(), pairs.end()); });
    drawing.database->startUndoRecord();
    const double turn = secondsOf([&] {
      // The first id in the order that the walk below uses. What one turn moves to the top is no
      // longer lowest in the next, so each turn changes the order again.
      const KvDbObjectId lowest = drawing.space->newIterator(true, true, true)->objectId();
      drawing.space->getSortentsTable()->moveToTop({lowest});
      for (KvDbObjectId id : drawing.space->ids(true, true, true)) benchmark::DoNotOptimize(id);
    });
    state.SetIterationTime(turn);
    working += turn;
  }
  state.counters["times_plain"] = working / sorting;
}

BENCHMARK(appendAndWalk)->Name("list")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(moveToTopAndWalk)->Name("draw order")->UseManualTime()->Iterations(20)->Unit(benchmark::kMillisecond);

} // namespace
