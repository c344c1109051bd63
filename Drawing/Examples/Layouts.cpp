// The contents of a new drawing, a page setup, and a layout that copies it.
#include "Chapters.h"
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbPlotSettingsValidator.h"
#include "DbSymUtl.h"

// Lists what a new drawing contains, adds a page setup for a window in model space, and then
// rearranges the layouts and takes that back in one step. The setup is changed through the
// validator of the host services, which matches the paper, window and scale. The layouts are
// printed at each stage, with the current one in brackets.
static void printLayouts(const char* title, const KvDbDatabase* drawing) {
  std::printf("%s:", title);
  const KvDbDictionaryPtr layouts = drawing->getLayoutDictionaryId(true).safeOpenObject();
  for (KvDbDictionaryIterator& entry : *layouts)
    std::printf(entry.objectId() == drawing->currentLayoutId() ? " [%s]" : " %s", entry.name().toUtf8().c_str());
  std::printf("\n");
}

static void printContent(const KvDbDatabase* drawing) {
  std::printf("A new drawing has %ld objects; current are layer %s, text style %s and dimension style %s.\n",
              drawing->approxNumObjects(), KvDbSymUtil::getSymbolName(drawing->getCLAYER()).toUtf8().c_str(),
              KvDbSymUtil::getSymbolName(drawing->getTEXTSTYLE()).toUtf8().c_str(),
              KvDbSymUtil::getSymbolName(drawing->getDIMSTYLE()).toUtf8().c_str());
  const KvDbDictionaryPtr named = drawing->getNamedObjectsDictionaryId().safeOpenObject();
  for (KvDbDictionaryIterator& entry : *named)
    if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(entry.getObject()); !dictionary.isNull())
      std::printf("  %-20s %u\n", entry.name().toUtf8().c_str(), dictionary->numEntries());
}

void showLayouts(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  printContent(drawing);
  printLayouts("Its layouts", drawing);

  const KvDbPlotSettingsPtr setup = KvDbPlotSettings::createObject();
  setup->setPlotSettingsName(L"Detail");
  setup->setModelType(true);
  // From here on the drawing holds the setup, and the calls below change it there.
  setup->addToPlotSettingsDict(drawing);
  KvDbPlotSettingsValidator* validator = services.plotSettingsValidator();
  kvThrowIfFailed(validator->setClosestMediaName(setup, 400, 300, KvDbPlotSettings::kMillimeters, false));
  // relative to the target of the view, which a new drawing has at (0, 0)
  kvThrowIfFailed(validator->setPlotWindowArea(setup, 0, 0, 12000, 9000));
  // The window area is set before this, because a plot of type kWindow needs one. At 1:50 its
  // 12000 by 9000 units take 240 by 180 mm, well within the 400 by 300 asked for.
  kvThrowIfFailed(validator->setPlotType(setup, KvDbPlotSettings::kWindow));
  kvThrowIfFailed(validator->setStdScaleType(setup, KvDbPlotSettings::k1_50));
  double paperUnits, drawingUnits;
  setup->getCustomPrintScale(paperUnits, drawingUnits);
  std::printf("The page setup \"Detail\" plots a window at %g:%g on %s.\n", paperUnits, drawingUnits,
              validator->getLocalMediaName(setup, setup->getCanonicalMediaName()).toUtf8().c_str());

  // The four changes below fall into this one record, so a single undo brings back Layout1 and the
  // old name of Layout2, and removes Plan.
  drawing->startUndoRecord();
  drawing->createLayout(L"Plan");
  // Plan becomes current before Layout1 is deleted, so the drawing does not lose the sheet it is
  // showing.
  drawing->setCurrentLayout(L"Plan");
  drawing->deleteLayout(L"Layout1");
  drawing->renameLayout(L"Layout2", L"Section");
  printLayouts("On a new sheet", drawing);
  std::printf("Its paper reaches to %g, %g.\n", drawing->getPLIMMAX().x, drawing->getPLIMMAX().y);
  drawing->undo();
  printLayouts("Undone", drawing);
}
