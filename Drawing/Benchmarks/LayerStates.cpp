// Layer states and filters, compared with reading the same properties of all layers.
#include "DbDatabase.h"
#include "DbLayerStateManager.h"
#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"
#include "KvToolKit.h"
#include "LyLayerFilter.h"
#include "Timing.h"

namespace {

using Manager = KvDbLayerStateManager;

struct Drawing {
  explicit Drawing(int numLayers) {
    kvInitializeDbCore(nullptr);
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    const KvDbSymbolTablePtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
    for (int i = 0; i < numLayers; ++i) {
      const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
      layer->setName(KvString().format(L"Layer %d", i));
      // Keeps the index within 1 to 255: layer 0 gets 1, layer 254 gets 255, and layer 255 starts
      // again with 1.
      layer->setColorIndex(static_cast<KvInt16>(i % 255 + 1));
      table->add(layer);
    }
  }
  ~Drawing() {
    // The drawing has to go before the library does, and members are released only after this
    // body.
    database.release();
    kvUninitializeDbCore();
  }
  // Opens the layers for reading and lends each one to visit for the length of the call. A visitor
  // that changes a layer must upgrade it first, as restore does.
  template<class Visit> void forEachLayer(Visit visit) const {
    for (const KvDbLayerTableRecordPtr layer :
         KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject())->records())
      visit(layer.get());
  }
  // The yardstick for the other measurements. The results go to DoNotOptimize, since the compiler
  // could otherwise drop reads that nobody uses.
  void readAll() const {
    forEachLayer([](const KvDbLayerTableRecord* layer) {
      benchmark::DoNotOptimize(layer->getName().getLength() + layer->isOff() + layer->isFrozen() + layer->isLocked() +
                               layer->isPlottable() + layer->VPDFLT() + layer->lineWeight());
      benchmark::DoNotOptimize(layer->color().colorIndex());
      benchmark::DoNotOptimize(layer->linetypeObjectId().isNull());
      benchmark::DoNotOptimize(layer->plotStyleName().getLength());
      benchmark::DoNotOptimize(layer->transparency().alpha());
    });
  }
  KvDbDatabasePtr database;
};

void check(benchmark::State& state, bool isGood) {
  // Marks the measurement as failed but does not leave the calling function, so the code after a
  // check still runs.
  if (!isGood) state.SkipWithError("the layer state is wrong");
}

void save(benchmark::State& state) {
  const Drawing drawing(static_cast<int>(state.range(0)));
  Manager* const states = drawing.database->getLayerStateManager();
  compareInTurns(
      state, "times_reading", [&] { drawing.readAll(); },
      [&] { check(state, states->saveLayerState(L"A", Manager::kMaskAll) == eOk); });
}

void compare(benchmark::State& state) {
  const Drawing drawing(static_cast<int>(state.range(0)));
  Manager* const states = drawing.database->getLayerStateManager();
  // Nothing changes after this, so the comparison has to find all layers equal and cannot stop
  // early at a difference.
  check(state, states->saveLayerState(L"A", Manager::kMaskAll) == eOk);
  compareInTurns(
      state, "times_reading", [&] { drawing.readAll(); }, [&] { check(state, states->compareLayerStateToDb(L"A")); });
}

void restore(benchmark::State& state) { // every layer changes
  const Drawing drawing(static_cast<int>(state.range(0)));
  Manager* const states = drawing.database->getLayerStateManager();
  check(state, states->saveLayerState(L"A", Manager::kMaskAll) == eOk);
  double reading = 0, restoring = 0;
  for (auto _ : state) {
    // Runs before each turn and outside both times. Without it, the second restore would find the
    // layers already as they were saved.
    drawing.forEachLayer([](KvDbLayerTableRecord* layer) {
      kvThrowIfFailed(layer->upgradeOpen());
      layer->setIsOff(true);
      // The new color differs from the old one in any case: 1 becomes 2, and 255 becomes 1.
      layer->setColorIndex(static_cast<KvInt16>(layer->colorIndex() % 255 + 1));
    });
    // Measured by hand instead of by compareInTurns, because the changes above must come between
    // the turns without being counted.
    reading += secondsOf([&] { drawing.readAll(); });
    const double turn = secondsOf([&] { check(state, states->restoreLayerState(L"A") == eOk); });
    restoring += turn;
    state.SetIterationTime(turn);
  }
  state.counters["times_reading"] = restoring / reading;
}

void filter(benchmark::State& state) {
  const Drawing drawing(static_cast<int>(state.range(0)));
  const KvLyLayerFilterPtr filter = KvLyLayerFilter::createObject();
  // Matches names that end in 7 with a color that begins with 1, among layers that are on. "Layer
  // 17" has color 18 and passes, while "Layer 7" has color 8 and does not.
  check(state, filter->setFilterExpression(L"NAME==\"*7\" AND COLOR==\"1*\" AND OFF==\"False\"") == eOk);
  int found = 0;
  compareInTurns(
      state, "times_reading", [&] { drawing.readAll(); },
      [&] { drawing.forEachLayer([&](KvDbLayerTableRecord* layer) { found += filter->filter(layer); }); });
  // Guards against an expression that is accepted but matches nothing, which would make the time
  // meaningless.
  check(state, found > 0);
}

// Two sizes, ten times apart, show whether the ratio to plain reading stays the same as the number
// of layers grows.
#define KV_MEASURE(function, name)                                                                                     \
  BENCHMARK(function)                                                                                                  \
      ->Name(name)                                                                                                     \
      ->Arg(sized(10000))                                                                                              \
      ->Arg(sized(100000))                                                                                             \
      ->UseManualTime()                                                                                                \
      ->Iterations(10)                                                                                                 \
      ->Unit(benchmark::kMillisecond)
KV_MEASURE(save, "save_layer_state");
KV_MEASURE(compare, "compare_layer_state");
KV_MEASURE(restore, "restore_layer_state");
KV_MEASURE(filter, "filter_layers");

} // namespace
