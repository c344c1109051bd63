// Layers: a plan is switched between two layer states, and a filter picks some of its layers.
#include "Chapters.h"
#include "DbLayerStateManager.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "LyLayerFilterManager.h"

namespace {

template<class Wanted> void printLayers(const char* what, const KvDbDatabase* plan, Wanted wanted) {
  std::printf("%s:", what);
  for (const KvDbLayerTableRecordPtr layer : KvDbSymbolTablePtr(plan->getLayerTableId().safeOpenObject())->records())
    if (wanted(layer)) std::printf(" %s", layer->getName().toUtf8().c_str());
  std::printf("\n");
}

void setOff(KvDbDatabase* plan, const KvChar* name, bool off) {
  KvDbLayerTableRecordPtr(KvDbSymUtil::getLayerId(plan, name).safeOpenObject(KvDb::kForWrite))->setIsOff(off);
}

} // namespace

void showLayerStates(KvDbHostAppServices& services) {
  const KvDbDatabasePtr plan = services.createDatabase();
  KvDbLayerStateManager* const states = plan->getLayerStateManager();
  setOff(plan, L"Walls", false);
  setOff(plan, L"Chairs", false);
  setOff(plan, L"Water pipes", true);
  kvThrowIfFailed(states->saveLayerState(L"Furniture", KvDbLayerStateManager::kMaskAll));
  setOff(plan, L"Chairs", true);
  setOff(plan, L"Water pipes", false);
  kvThrowIfFailed(states->saveLayerState(L"Pipes", KvDbLayerStateManager::kMaskAll));
  const auto isOn = [](const KvDbLayerTableRecord* layer) { return !layer->isOff(); };
  for (const KvChar* state : {L"Furniture", L"Pipes"}) {
    kvThrowIfFailed(states->restoreLayerState(state));
    printLayers(("The state " + KvString(state).toUtf8() + " shows").c_str(), plan, isOn);
  }

  const KvLyLayerFilterPtr filter = KvLyLayerFilter::createObject();
  filter->setName(L"Visible pipes");
  kvThrowIfFailed(filter->setFilterExpression(L"NAME==\"*pipes\" AND OFF==\"False\""));
  KvLyLayerFilterPtr root, current;
  kvThrowIfFailed(kvlyGetLayerFilterManager(plan)->load(root, current));
  root->addNested(filter);
  kvlyGetLayerFilterManager(plan)->save(root, filter);
  printLayers("The filter picks", plan, [&](KvDbLayerTableRecord* layer) { return filter->filter(layer); });
}
