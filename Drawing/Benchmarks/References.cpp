// Inserts a block with 100 lines 10,000 times, compared with plain structs with the same data: inserting ("bytes" is
// the memory of one block reference), calculating the extents of model space, and exploding every block reference.
// "times_plain" is the ratio. "move_with_scales" moves references that have five annotation scales, compared with as
// many that have none.
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbEntityExtensions.h"
#include "DbLine.h"
#include "DbObjectContextPE.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace {

// Builds the same plan twice, as block references in a database (DrawnPlan) and as structs on the
// heap (PlainPlan), and times the same work on both. Each plan offers place, measure and explode;
// the last two need a plan that has been placed, which placed() does before timing. The benchmark
// for moving uses two DrawnPlans instead, one of them with an annotative block.
constexpr int kLinesOfBlock = 100;
const int kPlacings = sized(10000);

struct DrawnPlan {
  DrawnPlan() {
    kvInitializeDbCore(nullptr);
    kvdbEntitiesModule();
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    const KvDbBlockTableRecordPtr record = KvDbBlockTableRecord::createObject();
    record->setName(L"Fan");
    for (int i = 0; i < kLinesOfBlock; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      // Every line starts at the default start point and ends at (i, 1, 0), the same end points
      // that PlainPlan::explode transforms.
      line->setEndPoint({1.0 * i, 1, 0});
      record->appendKvDbEntity(line);
    }
    block = KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(record);
  }
  ~DrawnPlan() {
    // Members are destroyed only after this body, so the database has to be released by hand
    // before the core goes. Where two plans exist at once, the calls that initialize and
    // uninitialize the core are nested.
    database.release();
    kvUninitializeDbCore();
  }
  KvDbBlockTableRecordPtr space(KvDb::OpenMode mode = KvDb::kForRead) const {
    return database->getModelSpaceId().safeOpenObject(mode);
  }
  // Adds to what model space already holds, so a second call would double the references.
  // Reference i gets y = i and rotation i, as in PlainPlan::place.
  void place() const {
    const KvDbBlockTableRecordPtr owner = space(KvDb::kForWrite);
    for (int i = 0; i < kPlacings; ++i) {
      const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
      reference->setBlockTableRecord(block);
      reference->setPosition({0, 1.0 * i, 0});
      reference->setRotation(i);
      owner->appendKvDbEntity(reference);
    }
  }
  void measure() const {
    KvGeExtents3d box;
    benchmark::DoNotOptimize(space()->getGeomExtents(box));
  }
  void explode() const {
    for (const KvDbEntityPtr reference : space()->entities()) {
      // Declared inside the loop, so the pieces of one reference are released before the next is
      // exploded, and releasing them is part of the measured time.
      KvArray<KvRxObjectPtr> pieces;
      benchmark::DoNotOptimize(reference->explode(pieces));
    }
  }
  KvDbDatabasePtr database;
  KvDbObjectId block;
};

// The counterpart without a database. Its structs carry fields such as an entity has, so that
// memory and copying are comparable, though the work here reads only a few of them.
struct PlainPlan {
  struct Common {
    KvGeVector3d normal = KvGeVector3d::kZAxis;
    double linetypeScale = 1;
    KvUInt64 handle = 0;
    void *owner = nullptr, *layer = nullptr, *linetype = nullptr, *plotStyle = nullptr, *material = nullptr;
    KvUInt32 color = 0, transparency = 0, flags = 0;
  };
  struct Line : Common {
    KvGePoint3d start, end;
    double thickness = 0;
  };
  struct Reference : Common {
    // Turns about the normal, then sets the position as the translation. The scale is left out,
    // which is right only while it keeps its default, as it does in place().
    KvGeMatrix3d transform() const { return KvGeMatrix3d::rotation(rotation, normal).setTranslation(position); }
    KvGeVector3d position;
    KvGeScale3d scale;
    double rotation = 0;
    void* block = nullptr;
    std::vector<void*> attributes;
  };
  void place() {
    for (int i = 0; i < kPlacings; ++i) {
      references.emplace_back(new Reference)->position.y = i;
      references.back()->rotation = i;
    }
  }
  void measure() const {
    KvGeExtents3d all;
    for (const auto& reference : references) {
      // One fixed box serves for the whole block, so a reference costs one transformation and one
      // union, without looking at its 100 lines.
      KvGeExtents3d box({0, 0, 0}, {kLinesOfBlock, 1, 0});
      box.transformBy(reference->transform());
      all.addExt(box);
    }
    benchmark::DoNotOptimize(all);
  }
  void explode() const {
    for (const auto& reference : references) {
      const KvGeMatrix3d matrix = reference->transform();
      std::vector<std::unique_ptr<Line>> pieces;
      for (int i = 0; i < kLinesOfBlock; ++i) {
        // The vector owns the line; the reference stays valid when the vector grows, because only
        // the pointers move.
        Line& line = *pieces.emplace_back(new Line);
        line.start = matrix * KvGePoint3d::kOrigin;
        line.end = matrix * KvGePoint3d(i, 1, 0);
      }
      benchmark::DoNotOptimize(pieces.data());
    }
  }
  std::vector<std::unique_ptr<Reference>> references;
};

void placing(benchmark::State& state) {
  DrawnPlan drawn;
  PlainPlan plain;
  // Both sides create kPlacings references, each into a plan that is empty at first.
  compareMaking(
      state, kPlacings, [&] { plain.place(); }, [&] { drawn.place(); });
}

// The methods are template arguments, so each pair becomes a benchmark function of its own that
// BENCHMARK can register. They must be const, since they run repeatedly on the same placed plans.
template<void (DrawnPlan::*work)() const, void (PlainPlan::*plainWork)() const> void placed(benchmark::State& state) {
  DrawnPlan drawn;
  PlainPlan plain;
  drawn.place();
  plain.place();
  compareInTurns(
      state, "times_plain", [&] { (plain.*plainWork)(); }, [&] { (drawn.*work)(); });
}

void moveAll(const DrawnPlan& plan) {
  // The shift accumulates: every call moves all references by another 1 along x. A failure throws,
  // so a reference that did not move cannot pass unnoticed.
  for (const KvDbObjectId& id : plan.space()->ids())
    kvThrowIfFailed(
        KvDbEntityPtr(id.safeOpenObject(KvDb::kForWrite))->transformBy(KvGeMatrix3d::translation({1, 0, 0})));
}

void movingWithScales(benchmark::State& state) {
  DrawnPlan plain, annotative;
  // Declared after the plans and so destroyed before them, which lets go of the block before its
  // database is released.
  const KvDbObjectPtr block = annotative.block.safeOpenObject(KvDb::kForWrite);
  // Done before any reference is placed, so that all of them refer to a block that is already
  // annotative.
  kvThrowIfFailed(KvDbAnnotativeObjectPE::cast(block)->setAnnotativeState(block, true));
  plain.place();
  annotative.place();
  const KvDbObjectContextCollection* scales =
      annotative.database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  for (const KvDbObjectId& id : annotative.space()->ids()) {
    const KvDbObjectPtr reference = id.safeOpenObject(KvDb::kForWrite);
    // The scales are looked up by name in the collection of the same database, and each reference
    // gets all five before the timing starts.
    for (const KvChar* name : {L"1:1", L"1:2", L"1:5", L"1:10", L"1:20"})
      kvThrowIfFailed(kvdbContextsOf(reference)->addContext(reference, scales->getContext(name)));
  }
  compareInTurns(
      state, "times_without_scales", [&] { moveAll(plain); }, [&] { moveAll(annotative); });
}

BENCHMARK(placing)->Name("place")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(placed<&DrawnPlan::measure, &PlainPlan::measure>)
    ->Name("extents")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(placed<&DrawnPlan::explode, &PlainPlan::explode>)
    ->Name("explode")
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(movingWithScales)->Name("move_with_scales")->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

} // namespace
