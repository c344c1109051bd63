// Changing 300,000 lines, each of which is opened and closed, with and without an open window.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbGsManager.h"
#include "DbHostAppServices.h"
#include "DbLine.h"
#include "Gs/KvGsDeviceWrapper.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <vector>

namespace {

// Compares changing many lines in a drawing that nobody displays with the same changes while a
// window shows it. The device draws nothing itself and only notes that it has become out of date.
// Both turns run the same function on the same lines, so the ratio shows what the window adds.
struct Device : KvGsDeviceWrapperMinimalImpl<> {
  void invalidate() override { isOld = true; }
  bool isOld = false;
};

void changeWithWindow(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  {
    KvStaticRxObject<KvDbHostAppServices> services;
    const KvDbDatabasePtr drawing = services.createDatabase();
    std::vector<KvDbObjectId> lines;
    {
      const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
      for (int i = 0; i < sized(300000); ++i) lines.push_back(model->appendKvDbEntity(KvDbLine::createObject()));
    }
    double x = 0;
    const auto changeAll = [&] {
      // A new end point each time, so no turn sets the value that a line already has.
      x += 1;
      for (const KvDbObjectId& id : lines) KvDbLinePtr(id.safeOpenObject(KvDb::kForWrite))->setEndPoint({x, 1, 0});
    };
    const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
    context->setDatabase(drawing);
    compareInTurns(state, "times_without_window", changeAll, [&] {
      // Device and window live only inside this turn. Their setup and removal are timed too, and
      // the next baseline runs without them.
      const auto device = KvRxObjectImpl<Device, KvGsDevice>::createObject();
      const KvGsLayoutHelperPtr window = KvDbGsManager::setupActiveLayoutViews(device, context);
      changeAll();
    });
  }
  kvUninitializeDbCore();
}

BENCHMARK(changeWithWindow)->UseManualTime()->Iterations(15)->Unit(benchmark::kMillisecond);

} // namespace
