// Indexes of blocks: iteration over the entities of one layer, compared with opening all entities, and the cost of
// listing changed entities.
#include "DbBlockIterator.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "DbIndexFilterManager.h"
#include "DbLayerFilter.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSymbolTable.h"
#include "KvToolKit.h"
#include "Timing.h"

namespace {

constexpr int kLayers = 100;
// With a million entities, each of the 100 layers gets 10000.
const int kEntities = sized<int>(1000000);

struct Drawing {
  Drawing() {
    kvInitializeDbCore(nullptr);
    kvdbEntitiesModule();
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    std::vector<KvDbObjectId> layers;
    for (int i = 0; i < kLayers; ++i) {
      const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
      layer->setName(KvString().format(L"Layer %d", i));
      layers.push_back(KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer));
    }
    const KvDbBlockTableRecordPtr model = space(KvDb::kForWrite);
    for (int i = 0; i < kEntities; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      ids.push_back(model->appendKvDbEntity(line));
      // The layers take turns: entities 7, 107 and 207 go to "Layer 7". The line is appended
      // first, so that it is in the same drawing as the layer when it gets the id.
      kvThrowIfFailed(line->setLayer(layers[static_cast<size_t>(i % kLayers)]));
    }
    // The value 1 asks for a layer index without a spatial one. The index itself is built later,
    // by updateIndexes.
    database->setINDEXCTL(1);
  }
  ~Drawing() {
    // Must come before the library ends. Without this line the member would be released after the
    // body of the destructor, when the library is already gone.
    database.release();
    kvUninitializeDbCore();
  }
  KvDbBlockTableRecordPtr space(KvDb::OpenMode mode = KvDb::kForRead) const {
    return database->getModelSpaceId().safeOpenObject(mode);
  }
  KvDbDatabasePtr database;
  std::vector<KvDbObjectId> ids;
};

void walkOneLayer(benchmark::State& state) {
  const Drawing drawing;
  // The index has to be up to date before the filtered iterator can rely on it. This happens once,
  // outside the comparison.
  const double updating = secondsOf([&] { KvDbIndexFilterManager::updateIndexes(drawing.database); });
  const KvDbBlockTableRecordPtr model = drawing.space();
  const KvDbLayerFilterPtr filter = KvDbLayerFilter::createObject();
  filter->add(L"Layer 7");
  const KvDbObjectId layer =
      KvDbSymbolTablePtr(drawing.database->getLayerTableId().safeOpenObject())->getAt(L"Layer 7");
  int found = 0, expected = 0;
  double searching = 0;
  compareInTurns(
      state, "times_search",
      [&] {
        // The sum is kept here as well, because the cost of the update is later expressed in
        // searches.
        searching += secondsOf([&] {
          for (const KvDbEntityPtr entity : model->entities()) expected += entity->layerId() == layer;
        });
      },
      [&] {
        const KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(model, filter);
        for (it->start(); !it->currentId().isNull(); it->nextId()) ++found;
      });
  // Both counts run over all turns, so they agree only if the index yields as many entities as the
  // search finds by opening each one.
  if (found != expected) state.SkipWithError("the index is wrong");
  // Divides the update by the average search: an update of 2 s and five searches of 5 s in total
  // give 2 * 5 / 5 = 2.
  state.counters["update_times_search"] = updating * static_cast<double>(state.iterations()) / searching;
}

void changeEntities(benchmark::State& state) {
  const Drawing drawing;
  // Switches the mode and updates the indexes before the clock starts, so the time covers just the
  // changes. The mode is also the y of the new end point: as 0 and 2 alternate, each pass after
  // the first moves the lines again instead of setting the point they have.
  const auto change = [&](int mode) {
    drawing.database->setIndexingMode(mode);
    KvDbIndexFilterManager::updateIndexes(drawing.database); // begins or ends the list
    return secondsOf([&] {
      for (const KvDbObjectId& id : drawing.ids)
        KvDbLinePtr(id.safeOpenObject(KvDb::kForWrite))->setEndPoint(KvGePoint3d(state.iterations(), mode, 0));
    });
  };
  double plain = 0, listed = 0;
  for (auto _ : state) {
    // Both kinds run in every iteration, so that slow drifts of the machine affect them alike.
    // Only the listed one is reported as time.
    plain += change(0);
    const double turn = change(2);
    listed += turn;
    state.SetIterationTime(turn);
  }
  state.counters["times_unlisted"] = listed / plain;
}

BENCHMARK(walkOneLayer)->Name("walk_one_of_100_layers")->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(changeEntities)
    ->Name("change_listed_entities")
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

} // namespace
