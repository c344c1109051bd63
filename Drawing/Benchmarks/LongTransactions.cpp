// Checks the lines of a block out and in again, without changes, compared with copying as many lines within the
// drawing.
#include "ApLongTransactions.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLine.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>

namespace {

struct Drawing {
  explicit Drawing(int count) {
    const KvDbBlockTableRecordPtr made = KvDbBlockTableRecord::createObject();
    made->setName(L"Lines");
    // The block must be in the table before lines are appended, so that they belong to the drawing
    // and get ids that can be cloned or checked out.
    block = KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(made);
    for (int i = 0; i < count; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({static_cast<double>(i), 1, 0});
      lines.append(made->appendKvDbEntity(line));
    }
  }
  // Declared before the drawing, which it creates, and thus destroyed after it.
  KvStaticRxObject<KvDbHostAppServices> services;
  KvDbDatabasePtr drawing = services.createDatabase();
  KvDbObjectId block;
  KvDbObjectIdArray lines;
};

void checkOutAndIn(benchmark::State& state) {
  // The library is started and ended outside the loop, so the drawings of each turn are gone
  // before it ends.
  kvInitializeDbCore(nullptr);
  double copying = 1e9, editing = 1e9;
  for (auto _ : state) {
    // Two new drawings in each turn: neither operation meets the copies of the other, and no turn
    // starts with lines left by the one before.
    Drawing plain(static_cast<int>(state.range(0))), edited(static_cast<int>(state.range(0)));
    copying = std::min(copying, secondsOf([&] {
                         // Copies into model space, the same target as the check-out below.
                         plain.drawing->deepCloneObjects(plain.lines, plain.drawing->getModelSpaceId(),
                                                         *KvDbIdMapping::createObject());
                       }));
    editing =
        std::min(editing, secondsOf([&] {
                   KvApLongTransactionManager* const edits = kvapLongTransactionManager();
                   const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
                   KvDbObjectId edit;
                   // Sets edit to the transaction that checkIn then ends. An error in either step
                   // throws, so a failed turn cannot pass for a fast one.
                   kvThrowIfFailed(edits->checkOut(edit, edited.lines, edited.drawing->getModelSpaceId(), *refused));
                   kvThrowIfFailed(edits->checkIn(edit, *refused));
                 }));
    state.SetIterationTime(editing);
  }
  // Compares the best turn of each kind, which leaves out turns that were disturbed.
  state.counters["times_copying"] = editing / copying;
  kvUninitializeDbCore();
}
BENCHMARK(checkOutAndIn)
    ->Arg(sized(1000))
    ->Arg(sized(10000))
    ->Arg(sized(100000))
    ->UseManualTime()
    ->Iterations(7)
    ->Unit(benchmark::kMillisecond);

} // namespace
