// A file with 100,000 lines on 1,000 layers: loading it as an xref, compared with only reading it, and iterating over
// it through the block of the xref, compared with iterating in its own drawing.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSymUtl.h"
#include "KvToolKit.h"
#include "Timing.h"
#include "XRefMan.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <filesystem>
#include <random>

namespace {

// Writes one large drawing to a file and then uses it in two ways in each iteration: read as a
// drawing of its own, and loaded as an xref into an empty plan. In both cases the lines are walked
// twice, without and with opening their layers. The shortest time of each step is kept, and the
// counters at the end relate them to each other. These counters are the result, since the time of
// the library covers the whole iteration.
void writeSite(KvDbHostAppServices& services, const KvString& path) {
  const KvDbDatabasePtr site = services.createDatabase();
  const KvDbBlockTableRecordPtr model = site->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  for (int i = 0; i < sized(100'000); ++i) {
    const KvDbLinePtr line = KvDbLine::createObject();
    model->appendKvDbEntity(line);
    line->setEndPoint({1.0 * i, 2, 0});
    kvThrowIfFailed(line->setLayer(KvDbSymUtil::getLayerId(site.get(), KvString().format(L"L%d", i % 1000))));
  }
  model->downgradeOpen();
  site->writeFile(path);
}

// The minimum, because other work on the machine can only make a run longer.
template<class Work> void keepBest(double& best, Work work) { best = std::min(best, secondsOf(work)); }

void walk(const KvDbBlockTableRecord* block, bool opensLayers) {
  for (const KvDbEntityPtr entity : block->entities())
    benchmark::DoNotOptimize(opensLayers ? entity->layerId().openObject().isNull() : entity->colorIndex() == 0);
}

void measure(benchmark::State& state, const KvString& path) {
  KvStaticRxObject<KvDbHostAppServices> services;
  writeSite(services, path);
  // Starts far above any real time, so the first run replaces it. In the arrays, index 0 is
  // without layers and 1 with them.
  double reading = 1e9, loading = 1e9, atHome[] = {1e9, 1e9}, through[] = {1e9, 1e9};
  for (auto _ : state) {
    { // only one drawing at a time: the second one would need new memory
      KvDbDatabasePtr site;
      keepBest(reading, [&] { site = services.readFile(path); });
      const KvDbBlockTableRecordPtr model = site->getModelSpaceId().safeOpenObject();
      for (const bool opensLayers : {false, true}) keepBest(atHome[opensLayers], [&] { walk(model, opensLayers); });
    }
    const KvDbDatabasePtr plan = services.createDatabase();
    const KvDbBlockTableRecordPtr block = KvDbXRefManExt::addNewXRefDefBlock(plan, path, L"Site");
    // Only the loading is timed, not the creation of the plan and its block.
    keepBest(loading, [&] {
      if (KvDbXRefMan::load(block) != eOk) state.SkipWithError("not loaded");
    });
    for (const bool opensLayers : {false, true}) keepBest(through[opensLayers], [&] { walk(block, opensLayers); });
  }
  state.counters["read_ms"] = 1000 * reading;
  state.counters["load_times_read"] = loading / reading;
  state.counters["walk_times_home"] = through[0] / atHome[0];
  state.counters["with_layers"] = through[1] / atHome[1];
}

void xrefs(benchmark::State& state) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("site-" + std::to_string(std::random_device()()) + ".dwg");
  kvInitializeDbCore(nullptr);
  // The services and drawings are local to measure, so they are gone before the library is
  // uninitialized.
  measure(state, file.wstring().c_str());
  kvUninitializeDbCore();
  std::filesystem::remove(file);
}
BENCHMARK(xrefs)->Unit(benchmark::kMillisecond)->Iterations(21);

} // namespace
