// Drawing a million lines on 100 layers, against opening them one by one and reading their points.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbObjectIterator.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsViewImpl.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <vector>

namespace {

// The program object builds the drawing and also provides the baseline, which opens every line and
// adds up its x coordinates. Against this, one benchmark sends the model space through a bare
// vectorizer into a sink, and the other draws it through a view with a viewport, with or without
// asking for the stroke of each polyline. The receivers add up x coordinates too, so that no side
// can skip its results.
constexpr size_t kLayers = 100;
const size_t kLines = sized<size_t>(1000000);

struct Program {
  Program() {
    // Comes first, since the database and all its objects need the running library.
    kvInitializeDbCore(nullptr);
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    const KvDbLayerTablePtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
    std::vector<KvDbObjectId> layers;
    for (size_t i = 0; i < kLayers; ++i) {
      const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
      KvString name;
      layer->setName(name.format(L"L%d", static_cast<int>(i)));
      // The ids are collected here so that the loop below can choose a layer by its number.
      layers.push_back(table->add(layer));
    }
    const KvDbBlockTableRecordPtr space = database->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (size_t i = 0; i < kLines; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({static_cast<double>(i), 1, 0});
      kvThrowIfFailed(line->setLayer(layers[i % kLayers]));
      space->appendKvDbEntity(line);
    }
  }
  ~Program() {
    // Must happen before the library stops; the member itself would be destroyed only afterwards.
    database.release();
    kvUninitializeDbCore();
  }
  double readAll() const {
    double sum = 0;
    // Opened anew in each turn, so this is part of the baseline's time.
    const KvDbBlockTableRecordPtr space = database->getModelSpaceId().safeOpenObject();
    for (const KvDbObjectIteratorPtr it = space->newIterator(); !it->done(); it->step()) {
      const KvDbLinePtr line = it->objectId().safeOpenObject();
      sum += line->startPoint().x + line->endPoint().x;
    }
    return sum;
  }
  KvDbDatabasePtr database;
};

struct Sum : KvGiGeometrySink {
  void polylineProc(Points points, const KvGeVector3d&, KvInt32) override {
    for (const KvGePoint3d& point : points) sum += point.x;
  }
  double sum = 0;
};

struct Picture : KvGiGeometrySimplifier {
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    for (KvInt32 i = 0; i < count; ++i) sum += points[i].x;
    // The colour has no meaning in this sum; adding it only makes use of the stroke that was asked
    // for.
    if (withStrokes) sum += drawContext()->stroke().color;
  }
  double sum = 0;
  bool withStrokes = false;
};

template<class Draw> void compareWithReading(benchmark::State& state, const Program& program, Draw draw) {
  compareInTurns(
      state, "times_reading", [&] { benchmark::DoNotOptimize(program.readAll()); }, draw);
}

void drawIntoSink(benchmark::State& state) {
  // Declared first and so destroyed last: its destructor stops the library, which the context and
  // the other objects here must not outlive.
  const Program program;
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(program.database, false);
  const KvGiViewport plan;
  Sum sum;
  compareWithReading(state, program, [&] {
    // Created in every turn, so its setup belongs to the measured time.
    KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
    vectorizer.setContext(&context);
    vectorizer.setView(plan, nullptr);
    vectorizer.setDestGeometry(sum);
    vectorizer.draw(KvSmartPtr<KvGiDrawable>(program.database->getModelSpaceId().safeOpenObject()));
  });
  // The sum grows over all turns; using it here keeps the additions from being optimised away.
  benchmark::DoNotOptimize(sum.sum);
}

void drawPicture(benchmark::State& state, bool withStrokes) {
  const Program program;
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(program.database, false);
  // Unlike the vectorizer above, the view is created and set up once, outside the measured time,
  // and then draws in every turn.
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->setUserGiContext(&context);
  view->add(KvSmartPtr<KvGiDrawable>(program.database->getModelSpaceId().safeOpenObject()), nullptr);
  view->setViewport(KvGsDCRect(0, 0, 1000, 1000));
  Picture picture;
  picture.withStrokes = withStrokes;
  compareWithReading(state, program, [&] { view->drawTo(picture); });
  benchmark::DoNotOptimize(picture.sum);
}

BENCHMARK(drawIntoSink)->Name("into_sink")->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
// The two variants differ only in the flag, so the gap between them is the cost of asking for
// strokes.
BENCHMARK_CAPTURE(drawPicture, on_device, false)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(drawPicture, with_strokes, true)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);

} // namespace
