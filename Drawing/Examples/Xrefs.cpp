// Xrefs: a plan contains a site. The file of the site changes and is loaded again. Then the site is bound to the plan.
#include "Chapters.h"
#include "DbBlockReference.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSymUtl.h"
#include "KvMemoryStream.h"
#include "XRefMan.h"
#include <filesystem>
#include <random>

static void drawOn(KvDbDatabase* site, const KvString& layer) {
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setEndPoint({40, 25, 0});
  KvDbBlockTableRecordPtr(site->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(line);
  kvThrowIfFailed(line->setLayer(KvDbSymUtil::getLayerId(site, layer)));
}

// Callers pass the load or bind call itself as `result`. Arguments are evaluated before the body
// runs, so the table read here already shows the outcome of that operation, and a failure is
// marked but does not stop the listing.
static void printLayersOfPlan(const char* when, KvResult result, const KvDbDatabase* plan) {
  std::printf("%s%s:", when, result == eOk ? "" : " (failed)");
  const KvDbLayerTablePtr layers = plan->getLayerTableId().safeOpenObject();
  for (const KvDbLayerTableRecordPtr layer : layers->records())
    std::printf("  %s (colour %d)", layer->getName().toUtf8().c_str(), layer->colorIndex());
  std::printf("\n");
}

void showXrefs(KvDbHostAppServices& services) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("site-" + std::to_string(std::random_device()()) + ".dwg");
  const KvString path = file.wstring().c_str();
  const KvDbDatabasePtr site = services.createDatabase(), plan = services.createDatabase();
  drawOn(site, L"Walls");
  // The xref is loaded from the file, not from the open drawing, so the site has to be written
  // before each load.
  site->writeFile(path);

  // This defines the block with its path and name; its content comes with the load below. The
  // reference placed in model space makes it visible in the plan.
  const KvDbBlockTableRecordPtr block = KvDbXRefManExt::addNewXRefDefBlock(plan, path, L"Site");
  const KvDbBlockReferencePtr placed = KvDbBlockReference::createObject();
  placed->setBlockTableRecord(block->objectId());
  KvDbBlockTableRecordPtr(plan->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(placed);
  printLayersOfPlan("A plan shows a site", KvDbXRefMan::load(block), plan);
  printExtents("The site in the plan", placed);

  // Layers of an xref appear in the plan under the block name, a bar and their own name. The
  // colour is changed in the plan, not in the site.
  KvDbLayerTableRecordPtr(KvDbSymUtil::getLayerId(plan, L"Site|Walls").safeOpenObject(KvDb::kForWrite))
      ->setColorIndex(1);
  drawOn(site, L"Trees");
  site->writeFile(path);
  // Unloading first makes the next load read the file again, now with the second line on its layer
  // Trees.
  KvDbXRefMan::unload(block);
  printLayersOfPlan("Its walls red, and loaded again with trees", KvDbXRefMan::load(block), plan);

  const KvSmartPtr<KvMemoryStream> saved = KvMemoryStream::createNew();
  plan->writeFile(saved);
  // Writing leaves the stream at its end, so it goes back to the start before it is read.
  saved->rewind();
  const KvDbDatabasePtr again = services.readFile(saved);
  // The reopened plan resolves its xref from the path stored in it, so the site file must still
  // exist here. That is why it is removed at the very end.
  if (KvDbXRefMan::loadAll(again) != eOk) std::printf("Some xrefs are missing: the warnings name them.\n");
  printExtents("The site in the plan, after opening it again", again->getModelSpaceId().safeOpenObject());

  printLayersOfPlan("Bound", KvDbXRefMan::bind(block), plan);
  std::filesystem::remove(file);
}
