// A million lines in model space, compared with plain structs with the same data: drawing the lines, and calculating
// their extents. "bytes" is the memory of one line, including all tables that refer to it. Also measures the time that
// the entity module adds to the start of a program.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLine.h"
#include "Ge/KvGeExtents3d.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace {

const size_t kLines = sized<size_t>(1000000);

struct CoreOnly : KvDbDatabase {
  bool usingCoreOnly() const override { return true; }
};

struct Program {
  explicit Program(bool withModule = true) {
    kvInitializeDbCore(nullptr);
    database = withModule ? KvDbDatabase::createObject() : KvDbDatabasePtr(new CoreOnly, kKvRxAttach);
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
    kvThrowIfFailed(database->getModelSpaceId().safeOpenObject()->getGeomExtents(box));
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

void fill(benchmark::State& state) {
  mallopt(M_TRIM_THRESHOLD, 1 << 30); // both reuse memory, because allocating new pages would take most of the time
  {
    const Program first;
    first.fill();
    Plain().fill();
  }
  const Program program;
  Plain plain;
  compareMaking(
      state, kLines, [&] { plain.fill(); }, [&] { program.fill(); });
}

void measure(benchmark::State& state) {
  const Program program;
  Plain plain;
  program.fill();
  plain.fill();
  compareInTurns(
      state, "times_plain", [&] { benchmark::DoNotOptimize(plain.extents()); },
      [&] { benchmark::DoNotOptimize(program.extents()); });
}

void start(benchmark::State& state) {
  compareInTurns(
      state, "times_core_only", [] { const Program program(false); }, [] { const Program program; });
}

BENCHMARK(start)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(fill)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(measure)->Name("extents")->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

} // namespace
