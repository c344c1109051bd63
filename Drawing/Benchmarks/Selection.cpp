// Selecting by filter against a loop that opens each entity, a click against measuring all extents, and removing
// entities from sets of different sizes.
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSelectionSet.h"
#include "Ge/KvGeExtents3d.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>

namespace {

// Fills a drawing with lines and circles on a grid and times selection sets on it. Program owns
// the core, the services and the database, and its forEach is the plain loop that the filter and
// the click are compared with. The benchmark for removal has no counterpart; it runs with two
// sizes and gives the time per removed entity, so that the figures show how the cost grows.
struct Program {
  explicit Program(size_t count) {
    kvInitializeDbCore(nullptr);
    services = new KvStaticRxObject<KvDbHostAppServices>;
    database = services->createDatabase(false);
    database->initialize(KvDb::kMetric);
    const KvDbLayerTableRecordPtr record = KvDbLayerTableRecord::createObject();
    record->setName(L"Walls");
    walls = KvDbLayerTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(record);
    const KvDbBlockTableRecordPtr space = database->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (size_t i = 0; i < count; ++i) { // a third are lines on the layer
      // Rows of 1000: entity 2500 is at (500, 2).
      const auto x = static_cast<double>(i % 1000), y = static_cast<double>(i / 1000);
      KvDbEntityPtr entity;
      // With i % 3, 0 is a line on the layer Walls, 1 a circle on Walls, and 2 a line that stays
      // on its default layer. Thus neither the type nor the layer alone is enough to find the
      // right third.
      if (i % 3 != 1) {
        const KvDbLinePtr line = KvDbLine::createObject();
        line->setStartPoint({x, y, 0});
        line->setEndPoint({x + 0.5, y + 0.5, 0});
        entity = line;
      } else {
        const KvDbCirclePtr circle = KvDbCircle::createObject();
        circle->setCenter({x, y, 0});
        entity = circle;
      }
      if (i % 3 != 2) kvThrowIfFailed(entity->setLayer(walls));
      space->appendKvDbEntity(entity);
    }
  }
  ~Program() {
    // The reverse of the constructor: the database goes before the services that created it, and
    // both before the core. The services are on the heap so that their lifetime can be fitted in
    // between.
    database.release();
    delete services;
    kvUninitializeDbCore();
  }
  // Opens one entity at a time for reading; the reference passed to `use` is valid only during
  // that call.
  template<class Use> void forEach(Use use) const {
    const KvDbBlockTableRecordPtr space = database->getModelSpaceId().safeOpenObject();
    for (const KvDbObjectIteratorPtr it = space->newIterator(); !it->done(); it->step()) {
      const KvDbEntityPtr entity = it->objectId().safeOpenObject();
      use(*entity);
    }
  }
  KvStaticRxObject<KvDbHostAppServices>* services;
  KvDbDatabasePtr database;
  KvDbObjectId walls;
};

void selectByTypeAndLayer(benchmark::State& state) {
  const size_t count = sized<size_t>(1000000);
  const Program program(count);
  // The chain has two conditions, group code 0 for the type and 8 for the layer, and an entity
  // must meet both, as in the loop below.
  const KvResBufPtr filter = KvResBuf::newRb(0, L"LINE");
  filter->setNext(KvResBuf::newRb(8, L"Walls"));
  const auto search = [&] {
    size_t found = 0;
    program.forEach([&](const KvDbEntity& entity) {
      found += entity.isA() == KvDbLine::desc() && entity.layerId() == program.walls;
    });
    benchmark::DoNotOptimize(found);
  };
  compareInTurns(state, "times_loop", search, [&] {
    // The multiples of 3 below count, rounded up: for 1000000 entities, 1000002 / 3 = 333334. The
    // check also keeps the selection from being optimized away.
    if (KvDbSelectionSet::select(program.database, filter)->numEntities() != (count + 2) / 3)
      state.SkipWithError("wrong number");
  });
}

void click(benchmark::State& state) {
  const Program program(sized<size_t>(100000));
  // At full size the grid reaches from 0 to 999 in x and from 0 to 99 in y, so this point is near
  // its middle.
  const KvGePoint3d at(500.2, 50.2, 0);
  const auto measure = [&] {
    KvGeExtents3d all, box;
    program.forEach([&](const KvDbEntity& entity) {
      // Entities that report no extents are left out of the union.
      if (entity.getGeomExtents(box) == eOk) all.addExt(box);
    });
    benchmark::DoNotOptimize(all);
  };
  compareInTurns(state, "times_extents", measure, [&] {
    benchmark::DoNotOptimize(KvDbSelectionSet::select(program.database->activeViewportId(), 1, &at));
  });
}

void removeHalf(benchmark::State& state) {
  const auto count = static_cast<KvUInt32>(state.range(0));
  // Twice as many as are removed, so that half of the set remains.
  const Program program(2 * static_cast<size_t>(count));
  const KvDbSelectionSetPtr all = KvDbSelectionSet::select(program.database);
  const KvDbObjectIdArray ids = all->objectIdArray();
  double seconds = 0;
  for (auto _ : state) {
    // Removing uses up the set, so each turn fills a new one, outside the measured time.
    const KvDbSelectionSetPtr set = KvDbSelectionSet::createObject(program.database);
    set->append(ids);
    const double turn = secondsOf([&] {
      // Takes every second id, spread over the whole set: for a count of 10000, the indices 0, 2,
      // up to 19998.
      for (KvUInt32 i = 0; i < count; ++i) set->remove(ids[2 * i]);
      // Reading the ids is timed as well, so work that removal might put off until then is
      // included.
      benchmark::DoNotOptimize(set->objectIdArray());
    });
    state.SetIterationTime(turn);
    seconds += turn;
  }
  // The sum over all turns, divided by the removals in a turn and by the number of turns, in
  // nanoseconds.
  state.counters["ns_for_one"] = seconds * 1e9 / count / static_cast<double>(state.iterations());
}

BENCHMARK(selectByTypeAndLayer)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(click)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(removeHalf)
    ->Arg(sized(10000))
    ->Arg(sized(100000))
    ->UseManualTime()
    ->Iterations(20)
    ->Unit(benchmark::kMicrosecond);

} // namespace
