// Copies 100,000 lines within a drawing and inserts them into another one, compared with calling clone() and appending
// as many lines in a transaction.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbIdMapping.h"
#include "DbLine.h"
#include "Ge/KvGeMatrix3d.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>

namespace {

// Each measurement gets a fresh pair of drawings, because every way of copying changes one of
// them. The constructor draws the lines before the clock starts. `copying` then alternates between
// the loop by hand and one library call, and reports the ratio of their best times.
struct Drawings {
  Drawings() {
    const KvDbBlockTableRecordPtr space = source->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (int i = 0; i < sized(100000); ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      // Line i ends at (i, 1, 0), so no two lines are equal.
      line->setEndPoint({static_cast<double>(i), 1, 0});
      lines.append(space->appendKvDbEntity(line));
    }
  }
  // Declared first, so that it exists before both drawings are created from it and outlives them.
  KvStaticRxObject<KvDbHostAppServices> services;
  KvDbDatabasePtr source = services.createDatabase(), other = services.createDatabase();
  KvDbObjectIdArray lines;
};

void byHand(Drawings& d) {
  d.source->startTransaction();
  const KvDbBlockTableRecordPtr space = d.source->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  // Goes through the list of ids made earlier, not through the space, so the copies appended here
  // are not copied again.
  for (const KvDbObjectId& id : d.lines) space->appendKvDbEntity(KvDbEntityPtr(id.safeOpenObject()->clone()));
  d.source->endTransaction();
}
void within(Drawings& d) {
  d.source->deepCloneObjects(d.lines, d.source->getModelSpaceId(), *KvDbIdMapping::createObject());
}
void inserted(Drawings& d) { d.other->insert(KvGeMatrix3d(), d.source); }
// A real translation, so that the inserted lines do not keep their coordinates as they do with the
// identity matrix above.
void insertedAndMoved(Drawings& d) { d.other->insert(KvGeMatrix3d::translation({1, 2, 3}), d.source); }

double secondsInNewDrawings(void (*copy)(Drawings&)) {
  Drawings drawings;
  return secondsOf([&] { copy(drawings); });
}

void copying(benchmark::State& state, void (*copy)(Drawings&)) {
  kvInitializeDbCore(nullptr);
  double plain = 1e9, ours = 1e9;
  for (auto _ : state) {
    plain = std::min(plain, secondsInNewDrawings(byHand));
    ours = std::min(ours, secondsInNewDrawings(copy));
    // Reports the best time so far: turns of 0.5, 0.4 and 0.6 s are set as 0.5, 0.4 and 0.4.
    state.SetIterationTime(ours);
  }
  state.counters["ratio"] = ours / plain;
  kvUninitializeDbCore();
}
#define COPYING(copy)                                                                                                  \
  BENCHMARK_CAPTURE(copying, copy, copy)->UseManualTime()->Iterations(7)->Unit(benchmark::kMillisecond)
COPYING(within);
COPYING(inserted);
COPYING(insertedAndMoved);

} // namespace
