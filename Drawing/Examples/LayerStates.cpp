// Layers: a plan is switched between two layer states, another drawing gets one of them, and a filter picks layers.
#include "Chapters.h"
#include "DbLayerStateManager.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "LyLayerFilterManager.h"

namespace {

// Saves the layers of a plan twice under different names, restores each state, and carries one
// into a second drawing. A layer filter is then tried on the plan and stored in its filter tree.
// The printouts share this template, which takes any test for a layer: visibility for the states,
// the filter's own answer for the filter.
template<class Wanted> void printLayers(const char* what, const KvDbDatabase* drawing, Wanted wanted) {
  std::printf("%s:", what);
  const KvDbSymbolTablePtr table = drawing->getLayerTableId().safeOpenObject();
  for (const KvDbLayerTableRecordPtr layer : table->records())
    if (wanted(layer)) std::printf(" %s", layer->getName().toUtf8().c_str());
  std::printf("\n");
}

void setVisible(KvDbDatabase* drawing, const KvChar* name, bool visible) {
  const KvDbObjectId id = KvDbSymUtil::getLayerId(drawing, name); // creates the layer if it does not exist
  KvDbLayerTableRecordPtr(id.safeOpenObject(KvDb::kForWrite))->setIsOff(!visible);
}

bool isVisible(const KvDbLayerTableRecord* layer) { return !layer->isOff(); }

} // namespace

void showLayerStates(KvDbHostAppServices& services) {
  const KvDbDatabasePtr plan = services.createDatabase();
  KvDbLayerStateManager* const states = plan->getLayerStateManager();
  setVisible(plan, L"Walls", true);
  setVisible(plan, L"Chairs", true);
  setVisible(plan, L"Water pipes", false);
  kvThrowIfFailed(states->saveLayerState(L"Furniture", KvDbLayerStateManager::kMaskAll));
  // Walls stays on in both states; only these two layers change places.
  setVisible(plan, L"Chairs", false);
  setVisible(plan, L"Water pipes", true);
  kvThrowIfFailed(states->saveLayerState(L"Pipes", KvDbLayerStateManager::kMaskAll));

  kvThrowIfFailed(states->restoreLayerState(L"Furniture"));
  printLayers("The state Furniture shows", plan, isVisible);
  kvThrowIfFailed(states->restoreLayerState(L"Pipes"));
  printLayers("The state Pipes shows", plan, isVisible);

  const KvDbDatabasePtr extension = services.createDatabase(); // gets the layers, too
  // The import only brings the state along; the layers are switched when it is restored.
  kvThrowIfFailed(extension->getLayerStateManager()->importLayerStateFromDb(L"Furniture", plan));
  kvThrowIfFailed(extension->getLayerStateManager()->restoreLayerState(L"Furniture"));
  printLayers("Furniture in another drawing shows", extension, isVisible);

  const KvLyLayerFilterPtr filter = KvLyLayerFilter::createObject();
  filter->setName(L"Visible pipes");
  // Matches names that end in "pipes" on layers that are not off. Water pipes passes because the
  // state Pipes was restored last; after Furniture it would be off.
  kvThrowIfFailed(filter->setFilterExpression(L"NAME==\"*pipes\" AND OFF==\"False\""));
  printLayers("The filter picks", plan, [&](KvDbLayerTableRecord* layer) { return filter->filter(layer); });

  KvLyLayerFilterPtr root, current; // the plan stores its filters as a tree
  // The tree is loaded first and then extended, so the filters that the plan already has are kept
  // when it is saved.
  kvThrowIfFailed(kvlyGetLayerFilterManager(plan)->load(root, current));
  root->addNested(filter);
  kvlyGetLayerFilterManager(plan)->save(root, filter);
}
