// Objects get a field each, outside transactions. Time and undo for each stay the same however many there are.
#include "DbDatabase.h"
#include "DbField.h"
#include "DbPlaceHolder.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <malloc.h>

namespace {

void measure(benchmark::State& state) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  KvDbObjectIdArray ids;
  while (ids.size() < state.range(0)) ids.append(drawing->addKvDbObject(KvDbPlaceHolder::createObject()));
  drawing->startUndoRecord();
  const size_t before = mallinfo2().uordblks;
  for (auto _ : state)
    for (const KvDbObjectId& id : ids) id.safeOpenObject(KvDb::kForWrite)->setField(L"TEXT", KvDbField::createObject());
  state.SetItemsProcessed(ids.size());
  state.counters["bytes_each_with_undo"] = double(mallinfo2().uordblks - before) / ids.size();
}

void aFieldForEach(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  measure(state);
  kvUninitializeDbCore();
}
BENCHMARK(aFieldForEach)->Unit(benchmark::kMillisecond)->Iterations(1)->Arg(10'000)->Arg(100'000);

} // namespace
