// Adds a field to each of 100,000 objects, outside transactions, compared with 10,000 objects. If time and undo data
// grow linearly, both ratios per object are 1. If they grew with the square of the number, the ratios would be 10.
#include "DbDatabase.h"
#include "DbField.h"
#include "DbPlaceHolder.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include "Timing.h"
#include "Undo/DbTransactImpl.h"
#include <benchmark/benchmark.h>

namespace {

struct CostOfEach {
  double seconds, undoBytes, heapBytes;
};

CostOfEach giveFields(KvUInt32 count) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  KvDbObjectIdArray ids;
  while (ids.size() < count) ids.append(drawing->addKvDbObject(KvDbPlaceHolder::createObject()));
  drawing->startUndoRecord();
  const size_t heap = heapInUse();
  const double seconds = secondsOf([&] {
    for (const KvDbObjectId& id : ids) id.safeOpenObject(KvDb::kForWrite)->setField(L"TEXT", KvDbField::createObject());
  });
  // the end of the undo data
  const KvInt64 undo = KvDbTransactImpl::getImpl(drawing)->existingUndoFiler()->levelStart();
  return {seconds / count, double(undo) / count, double(heapInUse() - heap) / count};
}

void aFieldForEach(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  for (auto _ : state) {
    const CostOfEach few = giveFields(10'000), many = giveFields(100'000);
    state.counters["time_ratio"] = many.seconds / few.seconds;
    state.counters["undo_ratio"] = many.undoBytes / few.undoBytes;
    state.counters["undo_bytes_each"] = many.undoBytes;
    state.counters["heap_bytes_each"] = many.heapBytes;
  }
  kvUninitializeDbCore();
}
BENCHMARK(aFieldForEach)->Unit(benchmark::kMillisecond)->Iterations(1);

} // namespace
