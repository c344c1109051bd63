// Purges a drawing with a million entities, compared with writing the fields of each entity to a filer that ignores
// them.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "Filers/IdFiler.h"
#include "KvToolKit.h"
#include "Size.h"
#include <benchmark/benchmark.h>
#include <chrono>

namespace {

// Fills model space with lines, then alternates a timed purge of one candidate, layer zero, with a
// timed pass that files every line to a BlindFiler. Both times are summed over all rounds before
// they are divided.
const size_t kLines = sized<size_t>(1000000);

class BlindFiler : public KvIdFiler {
  void wrId(KvDb::ReferenceType, const KvDbObjectId&) override {}
};

void measure(benchmark::State& state) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  drawing->disableUndoRecording(true);
  KvDbObjectIdArray lines;
  // The pointer to model space lives only as long as this loop, so the space is no longer open for
  // writing when purging starts.
  for (const KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
       lines.size() < kLines;)
    lines.append(space->appendKvDbEntity(KvDbLine::createObject()));

  using Clock = std::chrono::steady_clock;
  std::chrono::duration<double> purging{}, filing{};
  for (auto _ : state) {
    // Built anew each round, so that nothing purge does to the array carries over.
    KvDbObjectIdArray candidates = {drawing->getLayerZeroId()};
    KvStaticRxObject<BlindFiler> filer;
    const auto start = Clock::now();
    drawing->purge(candidates);
    const auto purged = Clock::now();
    for (const KvDbObjectId& id : lines) id.safeOpenObject()->dwgOutFields(&filer);
    purging += purged - start;
    filing += Clock::now() - purged;
  }
  state.counters["times_plain"] = purging / filing;
}

void purge(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  kvdbEntitiesModule();
  // A separate function, so that its pointers to the drawing are gone before the core is
  // uninitialized.
  measure(state);
  kvUninitializeDbCore();
}
BENCHMARK(purge)->Unit(benchmark::kMillisecond)->Iterations(7);

} // namespace
