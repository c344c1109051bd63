// A million lines in model space against plain structs with the same data: drawing them, and measuring them all.
// "bytes" is the memory of one, with all that names it. And what the entity module adds to the start of a program.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "Ge/KvGeExtents3d.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace {

constexpr size_t kLines = 1000000;

struct Program {
  explicit Program(bool withModule = true) {
    kvInitializeDbCore(nullptr);
    if (withModule) kvdbEntitiesModule();
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
  }
  ~Program() {
    database.release();
    kvUninitializeDbCore();
  }
  void fill() const {
    const KvDbBlockTableRecordPtr space = database->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (size_t i = 0; i < kLines; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({static_cast<double>(i), 1, 0});
      space->appendKvDbEntity(line);
    }
  }
  KvGeExtents3d extents() const {
    KvGeExtents3d box;
    database->getModelSpaceId().safeOpenObject()->getGeomExtents(box);
    return box;
  }
  KvDbDatabasePtr database;
};

struct Plain {
  struct Line {
    KvGePoint3d start, end;
    KvGeVector3d normal;
    double thickness = 0, linetypeScale = 1;
    KvUInt64 handle = 0;
    void *owner = nullptr, *layer = nullptr, *linetype = nullptr, *plotStyle = nullptr, *material = nullptr;
    KvUInt32 color = 0, transparency = 0, flags = 0;
  };
  void fill() {
    for (size_t i = 0; i < kLines; ++i) lines.emplace_back(new Line)->end.set(static_cast<double>(i), 1, 0);
  }
  KvGeExtents3d extents() const {
    KvGeExtents3d box;
    for (const auto& line : lines) box.addPoint(line->start), box.addPoint(line->end);
    return box;
  }
  std::vector<std::unique_ptr<Line>> lines;
};

template<class Lines> void fill(benchmark::State& state) {
  mallopt(M_TRIM_THRESHOLD, 1 << 30); // both get memory that was used before: fresh pages cost more than all else
  Lines().fill();
  Lines lines;
  const size_t before = heapInUse();
  for (auto _ : state) lines.fill();
  state.counters["bytes"] = static_cast<double>(heapInUse() - before) / kLines;
}

template<class Lines> void measure(benchmark::State& state) {
  Lines lines;
  lines.fill();
  for (auto _ : state) benchmark::DoNotOptimize(lines.extents());
}

template<bool withModule> void start(benchmark::State& state) {
  for (auto _ : state) const Program program(withModule);
}

BENCHMARK(fill<Program>)->Name("fill/drawing")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(fill<Plain>)->Name("fill/plain")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(measure<Program>)->Name("extents/drawing")->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(measure<Plain>)->Name("extents/plain")->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(start<true>)->Name("start/module")->Unit(benchmark::kMicrosecond);
BENCHMARK(start<false>)->Name("start/core")->Unit(benchmark::kMicrosecond);

} // namespace
