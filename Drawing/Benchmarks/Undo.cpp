// The cost of undo: the first and all further changes of an object in a transaction, compared with plain stores; undo
// and redo of many objects; the number of bytes for a recorded change; and changing a large object piece by piece.
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbHostAppServices.h"
#include "DbUndoController.h"
#include "DbUndoFiler.h"
#include "KvToolKit.h"
#include "Timing.h"

namespace {

// Measures what undo recording adds to a very small change, storing one number in an object that
// holds an array of them. A Drawing fills a database with such curves, and its host services
// supply an undo controller that keeps no data, only a length. Whether differences are recorded is
// set before the database is created. The benchmarks then change curves through setX and vary what
// surrounds the change: a transaction, an undo record, or an opening and closing for each number.
class Curve : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Curve);
  void setX(size_t i, double x) {
    // Must come before the store: this is where the library can record the old state, which the
    // next line overwrites.
    assertWriteEnabled();
    m_x[i] = x;
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    // Reads in the order in which dwgOutFields writes: the data of the base class, the count, the
    // numbers. Both must be changed together.
    if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
    m_x.resize(static_cast<size_t>(filer->rdInt32()));
    for (double& x : m_x) x = filer->rdDouble();
    return eOk;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbObject::dwgOutFields(filer);
    filer->wrInt32(static_cast<KvInt32>(m_x.size()));
    for (const double x : m_x) filer->wrDouble(x);
  }
  std::vector<double> m_x;
};
using CurvePtr = KvSmartPtr<Curve>;

struct StepSize : KvDbUndoController { // only stores the size of the last step
  void pushData(KvStreamBuf*, KvInt64 length, int) override { bytes = length; }
  bool hasData() const override { return false; }
  int popData(KvStreamBuf*) override { return 0; }
  KvSmartPtr<KvRxIterator> newRecordIterator() const override { return nullptr; }
  void clearData() override {}
  KvInt64 bytes = 0;
};

struct Services : KvDbHostAppServices {
  // The controller is a member of the services, so it lives only as long as they do.
  KvSmartPtr<KvDbUndoController> newUndoController() override { return &size; }
  KvStaticRxObject<StepSize> size;
};

class Drawing { // with identical curves
public:
  Drawing(size_t count, size_t points, bool differences) {
    kvInitializeDbCore(nullptr);
    kvdbSetDiffUndoEnabled(differences);
    Curve::rxInit();
    services = new KvStaticRxObject<Services>;
    database = services->createDatabase(false);
    // A double negative: this turns recording on.
    database->disableUndoRecording(false);
    for (size_t i = 0; i < count; ++i) {
      const CurvePtr curve = Curve::createObject();
      curve->m_x.resize(points);
      // Each number gets its own index as its value, so 20 points hold 0 to 19. No setX is needed,
      // as the curve is not in the database yet.
      for (double& x : curve->m_x) x = double(&x - curve->m_x.data());
      ids.push_back(database->addKvDbObject(curve));
    }
  }
  ~Drawing() {
    // The reverse of the constructor: the database goes before the services that created it and
    // hold its controller, and the library goes last.
    database.release();
    delete services;
    Curve::rxUninit();
    kvUninitializeDbCore();
  }
  void changeAll(double x) {
    // The temporary pointer closes each curve at the end of the statement, before the next one is
    // opened.
    for (const KvDbObjectId& id : ids) CurvePtr(id.safeOpenObject(KvDb::kForWrite))->setX(0, x);
  }
  KvStaticRxObject<Services>* services;
  KvDbDatabasePtr database;
  std::vector<KvDbObjectId> ids;
};

const size_t kObjects = sized<size_t>(100000);

void plainStore(benchmark::State& state) {
  std::vector<double> x(20);
  for (auto _ : state) {
    x[0] += 1;
    // Forces the store to memory in each iteration; without it the compiler could merge them all.
    benchmark::ClobberMemory();
  }
}

void firstChangeInTransaction(benchmark::State& state) {
  Drawing drawing(1000, 20, state.range(0));
  std::vector<CurvePtr> curves;
  // The curves stay open throughout, so opening them is not part of the time.
  for (const KvDbObjectId& id : drawing.ids) curves.push_back(id.safeOpenObject(KvDb::kForWrite));
  double x = 0;
  // One pass counts as 1000 iterations, one for each curve, so the result is the time of a single
  // change. The number must match the count given to Drawing.
  while (state.KeepRunningBatch(1000)) {
    state.PauseTiming();
    drawing.database->startUndoRecord();
    drawing.database->startTransaction();
    x += 1;
    state.ResumeTiming();
    for (const CurvePtr& curve : curves) curve->setX(0, x);
    state.PauseTiming();
    drawing.database->endTransaction();
    state.ResumeTiming();
  }
}

void furtherChangeInTransaction(benchmark::State& state) {
  Drawing drawing(1, 20, state.range(0));
  const CurvePtr curve = drawing.ids[0].safeOpenObject(KvDb::kForWrite);
  // One transaction spans the whole loop, so only the first iteration is a first change.
  drawing.database->startTransaction();
  double x = 0;
  for (auto _ : state) curve->setX(0, x += 1);
  drawing.database->endTransaction();
}

void undo100000(benchmark::State& state) {
  Drawing drawing(kObjects, 20, state.range(0));
  drawing.database->startUndoRecord();
  drawing.changeAll(7);
  for (auto _ : state) {
    drawing.database->undo();
    state.PauseTiming();
    // Brings the changes back outside the measured time, so that the next undo has the same work
    // to do.
    drawing.database->redo();
    state.ResumeTiming();
  }
}

void smallAbort(benchmark::State& state) { // must not depend on the size of an earlier undo
  Drawing drawing(static_cast<size_t>(state.range(0)), 20, true);
  drawing.database->startUndoRecord();
  drawing.changeAll(7);
  drawing.database->undo();
  for (auto _ : state) {
    drawing.database->startTransaction();
    CurvePtr(drawing.ids[0].safeOpenObject(KvDb::kForWrite))->setX(0, 1);
    // Restores the number, so each iteration starts from the same state.
    drawing.database->abortTransaction();
  }
}

void bytesOfAChange(benchmark::State& state) { // a change of one of `points` numbers
  Drawing drawing(1000, static_cast<size_t>(state.range(1)), state.range(0));
  double x = 0;
  for (auto _ : state) {
    drawing.database->startUndoRecord();
    drawing.changeAll(x += 1);
  }
  // Begins another record, so that the last change is finished before its size is read. Dividing
  // by the 1000 curves gives the bytes for one.
  drawing.database->startUndoRecord();
  state.counters["bytes"] = static_cast<double>(drawing.services->size.bytes) / 1000;
}

// Changes each number of one curve, which is opened and closed for each change. The ratio to the same changes in a
// transaction must not grow with the curve.
void pieceByPiece(benchmark::State& state) {
  const auto count = sized(static_cast<size_t>(state.range(1)));
  Drawing drawing(1, count, state.range(0));
  double x = 0;
  const auto changeEach = [&] {
    // Both turns get a new value, so no store repeats the number that is already there.
    x += 1;
    for (size_t i = 0; i < count; ++i) CurvePtr(drawing.ids[0].safeOpenObject(KvDb::kForWrite))->setX(i, x);
  };
  compareInTurns(
      state, "times_in_transaction",
      [&] {
        drawing.database->startUndoRecord();
        drawing.database->startTransaction();
        changeEach();
        drawing.database->endTransaction();
      },
      [&] {
        drawing.database->startUndoRecord();
        changeEach();
      });
}

} // namespace

KV_CONS_DEFINE_MEMBERS(Curve, KvDbObject, KvDbNewObject<Curve>);

BENCHMARK(plainStore);
BENCHMARK(firstChangeInTransaction)->ArgName("differences")->Arg(0)->Arg(1);
BENCHMARK(furtherChangeInTransaction)->ArgName("differences")->Arg(0)->Arg(1);
BENCHMARK(undo100000)->ArgName("differences")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(smallAbort)->ArgName("undoneBefore")->Arg(1)->Arg(kObjects);
BENCHMARK(bytesOfAChange)
    ->ArgNames({"differences", "points"})
    ->Args({0, 20})
    ->Args({1, 20})
    ->Args({0, 1000})
    ->Args({1, 1000});
BENCHMARK(pieceByPiece)
    ->ArgNames({"differences", "points"})
    ->ArgsProduct({{0, 1}, {1000, 4000, 16000}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);
