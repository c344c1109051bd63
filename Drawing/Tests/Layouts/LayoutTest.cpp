/*
 * Tests layouts within a living drawing: the objects a new drawing starts with, creating, renaming
 * and deleting sheets, switching between them, and the viewports and coordinate systems that go
 * with a switch. The Layouts fixture supplies a drawing that starts in model space with Layout1 as
 * its active sheet, and tabs, which collects the notices of the layout manager as text until
 * take() empties it. Much of the code checks that a layout and the drawing variables agree, and
 * that undo, redo, an aborted transaction or an exception brings both back. Sheets get their page
 * setup and overall viewport at the first visit, so many tests depend on which sheets were entered
 * before.
 */
#include "DbUCSTable.h"
#include "DbBlockTable.h"
#include "DbDatabaseReactor.h"
#include "DbDictionaryVar.h"
#include "DbCircle.h"
#include "DbEntitySequence.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "Files.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvAbstractViewPE.h"
#include "ResBuf.h"
#include "TestLayouts.h"
#include "Unchecked.h"
#include "Variables/DbDrawingSettings.h"
#include <cmath>
#include <limits>
#include <thread>

namespace {

// --- a new drawing

TEST_F(Layouts, aNewDrawingHasItsObjectsAtTheirHandles) {
  for (const KvDb::MeasurementValue measurement : {KvDb::kEnglish, KvDb::kMetric}) {
    const KvDbDatabasePtr drawing = services.createDatabase(true, measurement);
    std::string classes;
    // The names lose their first four letters, the common prefix. A dash stands for a handle with
    // no object: 4, 19 and 40.
    for (KvUInt64 handle = 1; handle <= 41; ++handle) {
      const KvDbObjectId id = drawing->getKvDbObjectId(handle);
      classes += (id.isNull() ? "-" : id.objectClass()->name().mid(4).toUtf8()) + " ";
    }
    EXPECT_EQ(classes, "BlockTable LayerTable TextStyleTable - LinetypeTable ViewTable UCSTable ViewportTable "
                       "RegAppTable DimStyleTable VXTable Dictionary Dictionary DictionaryWithDefault PlaceHolder "
                       "LayerTableRecord TextStyleTableRecord RegAppTableRecord - LinetypeTableRecord "
                       "LinetypeTableRecord LinetypeTableRecord Dictionary MlineStyle Dictionary Dictionary "
                       "BlockTableRecord BlockBegin BlockEnd Layout BlockTableRecord BlockBegin BlockEnd Layout "
                       "BlockTableRecord BlockBegin BlockEnd Layout DimStyleTableRecord - ViewportTableRecord ");
    EXPECT_FALSE(drawing->hasUndo());
    EXPECT_EQ(drawing->countLayouts(), 3);
    for (int tab = 0; const KvChar* name : {L"Model", L"Layout1", L"Layout2"}) {
      EXPECT_EQ(look(drawing->findLayoutNamed(name))->getTabOrder(), tab++);
      // The cast relies on both enumerations having the same values for inches and for
      // millimeters.
      EXPECT_EQ(look(drawing->findLayoutNamed(name))->plotPaperUnits(), Page::PlotPaperUnits(measurement));
    }
    const KvDbLayoutPtr ofModel = look(drawing->currentLayoutId());
    EXPECT_EQ(ofModel->getLIMMAX(), drawing->getLIMMAX());
    EXPECT_EQ(ofModel->getCanonicalMediaName(), L"Letter_(8.50_x_11.00_Inches)");
    EXPECT_EQ(ofModel->stdScaleType(), Page::kScaleToFit);
    // With false the answer is the active sheet, even though model space is current.
    EXPECT_EQ(drawing->findActiveLayout(false), L"Layout1");
  }
}

TEST_F(Layouts, aNewDrawingNeedsNoTextOfTheApplication) {
  struct Terse : HostServices {
    // Gives the same text for every message, so all default names are either empty or equal. The
    // drawing must still get three layouts with distinct names, one of them "Sheet" when that is
    // the text.
    KvString formatMessageArgs(KvUInt32, const KvMsgArgs&) override { return text; }
    KvString text;
  };
  for (const KvChar* text : {L"", L"Sheet"}) {
    KvStaticRxObject<Terse> terse;
    terse.text = text;
    // Declared after its services, so the drawing is destroyed before them.
    const KvDbDatabasePtr drawing = terse.createDatabase();
    EXPECT_EQ(drawing->countLayouts(), 3);
    EXPECT_EQ(drawing->findLayoutNamed(L"Sheet").isNull(), !*text);
  }
}

TEST_F(Layouts, aThousandDrawingsComeAndGo) {
  for (int i = 0; i < 1000; ++i)
    ASSERT_EQ(services.createDatabase(true, KvDb::MeasurementValue(i % 2))->countLayouts(), 3);
}

TEST_F(Layouts, standardObjectsAreMadeWhenAskedForWithoutATrace) {
  // An undone change leaves something to redo, and a new recorded change would discard it. That
  // redo is still there further down, which shows that the standard layers were made outside the
  // undo record.
  database->startUndoRecord();
  database->setLTSCALE(2);
  database->undo();
  EXPECT_TRUE(database->getLayerDefpointsId().isNull() && database->getSectionManager().isNull());
  EXPECT_EQ(KvDbSymUtil::getSymbolName(database->getLayerDefpointsId(true)), L"Defpoints");
  const KvDbObjectId constraints = database->getLayerAdskId(KvDb::kConstraintsLayer, true);
  EXPECT_EQ(database->getLayerAdskId(KvDb::kConstraintsLayer), constraints);
  EXPECT_TRUE(database->getLayerAdskId(KvDb::kSystemLightsLayer).isNull());
  EXPECT_TRUE(database->hasRedo());
  EXPECT_EQ(openAs(constraints)->erase(), eOk);
  // An erased standard layer does not count as present: asking with true has to give a living one.
  EXPECT_FALSE(database->getLayerAdskId(KvDb::kConstraintsLayer, true).isErased());

  // Opening for reading does not create the variable, opening for writing does. The name is found
  // in any case, and the number 7 is kept as text.
  EXPECT_TRUE(kvDbGetDictionaryVar(database, L"MINE", KvDb::kForRead).isNull());
  kvDbGetDictionaryVar(database, L"MINE", KvDb::kForWrite)->setValue(7);
  EXPECT_EQ(kvDbGetDictionaryVar(database, L"mine", KvDb::kForRead)->value(), L"7");

  const KvDbXrecordPtr product = KvDbXrecord::createObject();
  const KvResBufPtr texts = KvResBuf::newRb(300, L"A");
  texts->setNext(KvResBuf::newRb(300, L"B"));
  EXPECT_EQ(product->setFromRbChain(texts), eOk);
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"ACAD_CIP_PREVIOUS_PRODUCT_INFO", product);
  // The record holds only two texts, so the third string must be emptied, or "old" would end up in
  // the sum.
  KvString b, c = L"old";
  const KvString a = kvPreviousProductInfo(database, &b, &c);
  EXPECT_EQ(a + b + c, L"AB");
}

// --- creating, renaming, deleting

TEST_F(Layouts, undoLeavesOneStandardLayerOfAName) {
  const KvDbObjectId old = database->getLayerDefpointsId(true);
  database->startUndoRecord();
  EXPECT_EQ(openAs(old)->erase(), eOk);
  // The new layer is made outside the undo record, so undo does not remove it by itself. When the
  // old layer returns to the name, the new one has to give way.
  const KvDbObjectId made = database->getLayerDefpointsId(true);
  EXPECT_NE(made, old);
  database->undo();
  EXPECT_TRUE(made.isErased() && !old.isErased());

  database->startUndoRecord();
  // The same clash through a rename: undo gives the old layer its name back, and the layer made
  // meanwhile is erased.
  openAs<KvDbSymbolTableRecord>(old)->setName(L"Points");
  const KvDbObjectId second = database->getLayerDefpointsId(true);
  database->undo();
  EXPECT_TRUE(second.isErased());
  EXPECT_EQ(database->getLayerDefpointsId(), old);
}

TEST_F(Layouts, aNewSheetGetsAFreeNameOrLeavesNothingBehind) {
  // Both failed attempts must leave the next handle unchanged, so no object may have been made
  // before the name and the block were checked.
  const KvDbHandle seed = database->handseed();
  EXPECT_EQ(errorCodeOf([&] { database->createLayout(L"a,b"); }), eBadLayoutName);
  EXPECT_THROW(createLayout(database, L"Lost", view), KvError_NotThatKindOfClass);
  EXPECT_EQ(database->handseed(), seed);
  KvDbObjectId block;
  // The name is taken by Layout2, whatever the case, and the empty name below asks for a default.
  // They get the next free names, Layout3 and Layout4.
  const KvDbObjectId id = database->createLayout(L"layout2", &block);
  database->createLayout(L"");
  EXPECT_EQ(tabs.take(), "created Layout3;created Layout4;");
  EXPECT_EQ(look(id)->getTabOrder(), 3);
  EXPECT_EQ(kvdbGetBlockLayoutId(block), id);
  // A sheet that nobody has entered has no contents and no page setup yet.
  EXPECT_TRUE(look(id)->isEmpty() && !look(id)->isInitialized());
}

TEST_F(Layouts, renamingIsAnnouncedAlsoByUndoAndRedo) {
  for (const auto& [from, to, code] : {std::tuple{L"Model", L"Mine", eModelLayoutName},
                                       {L"Layout1", L"a?", eBadLayoutName},
                                       {L"Layout1", L"LAYOUT2", eLayoutNameInUse},
                                       {L"Lost", L"Found", eNullObjectId}}) {
    const KvString oldName = from, newName = to;
    EXPECT_EQ(errorCodeOf([&] { database->renameLayout(oldName, newName); }), code);
    // Even a rename that is refused is announced first, so listeners need the second notice to
    // learn that the old name stays.
    EXPECT_EQ(tabs.take(), "renaming " + oldName.toUtf8() + ";still " + oldName.toUtf8() + ";");
  }
  database->startUndoRecord();
  database->renameLayout(L"LAYOUT1", L"Plan");
  database->undo();
  EXPECT_EQ(look(first)->getLayoutName(), L"Layout1");
  database->redo();
  EXPECT_EQ(database->findLayoutNamed(L"Plan"), first);
  // The first notice repeats the name as the caller typed it; those of undo and redo use the
  // stored spelling.
  EXPECT_EQ(tabs.take(), "renaming LAYOUT1;renamed Plan;renaming Plan;renamed Layout1;renaming Layout1;renamed Plan;");
}

TEST_F(Layouts, anErasedSheetReturnsWithItsName) {
  const KvDbObjectId plan = database->createLayout(L"Plan");
  // The second pass works only if the first has brought everything back, since it needs both Plan
  // and Layout2 under their old names.
  for (const bool isAborted : {false, true}) {
    database->startUndoRecord();
    database->startTransaction();
    EXPECT_EQ(openAs<KvDbLayout>(plan)->erase(), eOk);
    // The erased sheet's name is given to another one. Going back must free it again, so that Plan
    // leads to the old sheet and not to the renamed one.
    database->renameLayout(L"Layout2", L"Plan");
    isAborted ? database->abortTransaction() : database->endTransaction();
    if (!isAborted) database->undo();
    EXPECT_EQ(database->findLayoutNamed(L"Plan"), plan);
  }
}

TEST_F(Layouts, deletingTheCurrentSheetGoesToTheNewestOther) {
  EXPECT_THROW(database->deleteLayout(L"Lost"), KvError_InvalidKey);
  EXPECT_EQ(errorCodeOf([&] { database->deleteLayout(L"Model"); }), eModelLayout);
  EXPECT_EQ(tabs.take(), "removing Model;kept Model;");
  const KvDbObjectId third = database->createLayout(L"Third");
  database->setCurrentLayout(first);
  const KvDbObjectId block = database->getPaperSpaceId();
  tabs.take();
  database->deleteLayout(L"Layout1");
  // The drawing moves to another sheet before the current one goes, so it is never left without a
  // current layout. Third is chosen over Layout2 because it is newer.
  EXPECT_EQ(tabs.take(), "removing Layout1;leaving Layout1;at Third;removed Layout1;");
  EXPECT_TRUE(first.isErased() && block.isErased());
  // Third had tab 3 and closes the gap left by Layout1.
  EXPECT_EQ(look(third)->getTabOrder(), 2);

  database->setCurrentLayout(second);
  // Gives Layout2 a system that differs from the one in model space, to show further down that it
  // does not leak there.
  database->setCurrentUCS(KvDb::kFrontView);
  addViewport(second);
  database->setCurrentLayout(third);
  database->setTILEMODE(true);
  tabs.take();
  database->deleteLayout(L"Third");
  // Model space is current here, so nothing is left. Only the active sheet changes, from Third to
  // Layout2.
  EXPECT_EQ(tabs.take(), "removing Third;at Model;removed Third;");
  EXPECT_EQ(database->findActiveLayout(false), L"Layout2");
  EXPECT_EQ(database->getUCSYDIR(), KvGeVector3d::kYAxis); // still that of the model-space viewport
  EXPECT_EQ(errorCodeOf([&] { database->deleteLayout(L"Layout2"); }), eLastLayout);
}

TEST_F(Layouts, aReactorThatIsRemovedDuringANoticeHearsNoMore) {
  Tabs late;
  const KvSmartPtr<KvDbLayoutManager> manager = services.layoutManager();
  manager->addReactor(&late);
  // Adding a reactor twice counts once, as the single "reordered;" at the end shows.
  manager->addReactor(&late);
  manager->fireLayoutsReordered();
  // The first listener takes the second out of the list while a notice is being passed on. The
  // second must not hear that same notice any more.
  tabs.onNotice = [&](const std::string&) { manager->removeReactor(&late); };
  manager->createLayout(database, L"Plan");
  EXPECT_EQ(late.take(), "reordered;");
}

TEST_F(Layouts, afterReadingEachSpaceHasOneLayoutAndTabsHaveNoGaps) {
  const KvDbObjectId third = database->createLayout(L"Third"), lost = database->createLayout(L"Lost");
  const KvDbObjectId rival = database->createLayout(L"A rival");
  // its own block still refers to it
  storeUnchecked(edit(lost), [&](KvDbLayout& it) { it.setBlockTableRecordId(view); });
  openAs<KvDbBlockTableRecord>(look(rival)->getBlockTableRecordId())->setLayoutId(KvDbObjectId());
  // Two layouts now claim the block of Layout2. The block still names Layout2, so the rival is the
  // one that goes.
  edit(rival)->setBlockTableRecordId(look(second)->getBlockTableRecordId());
  edit(second)->setTabOrder(70);
  // The reverse case: the layout still knows its block, but the block no longer knows the layout.
  openAs<KvDbBlockTableRecord>(look(third)->getBlockTableRecordId())->setLayoutId(KvDbObjectId());
  for (const KvDbObjectId& id : {model, first}) EXPECT_EQ(edit(id)->erase(), eOk);
  // An entry that is no layout must not be counted or given a tab.
  openAs<KvDbDictionary>(database->getLayoutDictionaryId(false))->setAt(L"Note", KvDbXrecord::createObject());
  kvAdjustLayouts(database);
  EXPECT_EQ(database->countLayouts(), 5);
  // The sheets are ordered by their former tabs and then numbered from 0. Third goes from 3 to 2,
  // Lost from 4 to 3, and Layout2 from 70 to 4.
  for (int tab = 0; const KvChar* name : {L"Model", L"Layout1", L"Third", L"Lost", L"Layout2"}) {
    const KvDbLayoutPtr layout = look(database->findLayoutNamed(name));
    EXPECT_EQ(layout->getTabOrder(), tab++);
    EXPECT_EQ(kvdbGetBlockLayoutId(layout->getBlockTableRecordId()), layout->objectId());
  }
}

// --- switching

struct Variables : KvStaticRxObject<KvDbDatabaseReactor> {
  Variables(KvDbDatabase* drawing, Tabs& into) : database(drawing), tabs(into) { database->addReactor(this); }
  ~Variables() override { database->removeReactor(this); }
  void headerSysVar_TILEMODE_WillChange(const KvDbDatabase*) override { tabs.note("TILEMODE?", L""); }
  void headerSysVar_TILEMODE_Changed(const KvDbDatabase*) override { tabs.note("TILEMODE!", L""); }
  void headerSysVar_PLIMMAX_Changed(const KvDbDatabase*) override { tabs.note("PLIMMAX!", L""); }
  KvDbDatabase* database;
  Tabs& tabs;
};

TEST_F(Layouts, theFirstVisitSetsASheetUpAndIsUndoneWhole) {
  // The metric numbers fit a sheet of 297 by 210 whose origin lies 20 and 7.5 inside the corner:
  // 297 - 20 = 277, and the center is 148.5 - 20 = 128.5. The overall viewport is 1.058 times as
  // wide as the paper, 297 * 1.058 = 314.226. In inches, 11 * 1.058 = 11.638.
  const struct {
    KvDb::MeasurementValue measurement;
    KvGePoint2d max, center;
    double width;
  } cases[] = {{KvDb::kMetric, {277, 202.5}, {128.5, 97.5}, 314.226},
               {KvDb::kEnglish, {10.75, 8.25}, {5.25, 4}, 11.638}};
  const KvGePoint2d before = database->getPLIMMAX();
  for (const auto& each : cases) {
    database->startUndoRecord();
    database->setMEASUREMENT(each.measurement);
    database->setCurrentLayout(L"Layout2");
    EXPECT_EQ(database->getPLIMMAX(), each.max);
    EXPECT_EQ(look(second)->getLIMMAX(), each.max);
    EXPECT_NEAR(reading<KvDbLayoutImpl>(look(second))->psUnitToMM(), each.measurement ? 1 : 25.4, 1e-9);
    EXPECT_EQ(database->currentSpaceId(), look(second)->getBlockTableRecordId());
    {
      const KvDbViewportPtr overall = database->paperSpaceVportId().safeOpenObject();
      EXPECT_EQ(overall->viewCenter(), each.center);
      EXPECT_NEAR(overall->width(), each.width, 1e-9);
      EXPECT_EQ(overall->number(), 1);
    }
    database->undo();
    EXPECT_EQ(database->findActiveLayout(false), L"Layout1");
    EXPECT_EQ(database->getPLIMMAX(), before);
    EXPECT_EQ(look(first)->getLIMMAX(), before);
    // The sheet must look as if it had never been entered. The next case depends on it, since it
    // needs a first visit as well.
    EXPECT_EQ(look(second)->getLIMMAX(), KvGePoint2d());
    EXPECT_EQ(look(second)->getCanonicalMediaName(), L"");
    EXPECT_TRUE(look(second)->overallVportId().isNull());
  }
}

TEST_F(Layouts, aSheetCanBeSetUpBeforeTheFirstVisit) {
  const KvDbObjectId fitted = database->createLayout(L"Fitted");
  for (const KvDbObjectId& id : {second, fitted}) {
    const KvDbLayoutPtr sheet = edit(id);
    EXPECT_EQ(validator->setCanonicalMediaName(sheet, L"Letter_(8.50_x_11.00_Inches)"), eOk);
    EXPECT_EQ(validator->setPlotPaperUnits(sheet, Page::kInches), eOk);
    EXPECT_EQ(validator->setPlotRotation(sheet, Page::k90degrees), eOk);
  }
  // The first visit must keep the setup made above. Turned by 90 degrees, the letter paper is 11
  // wide and 8.5 high.
  database->setCurrentLayout(second);
  const KvDbViewportPtr overall = database->paperSpaceVportId().safeOpenObject();
  EXPECT_NEAR(overall->width(), 11 * 1.058, 1e-6);
  EXPECT_NEAR(overall->height(), 8.5 * 1.058, 1e-6);

  const KvDbCirclePtr circle = KvDbCircle::createObject();
  circle->setRadius(1000);
  openAs<KvDbBlockTableRecord>(look(fitted)->getBlockTableRecordId())->appendKvDbEntity(circle);
  EXPECT_EQ(validator->setPlotType(edit(fitted), Page::kExtents), eOk);
  EXPECT_EQ(validator->setStdScaleType(edit(fitted), Page::kScaleToFit), eOk);
  double scale = 0;
  look(fitted)->getStdScale(scale);
  // This sheet was not entered at all. The circle is 2000 across, and the short side of 8.5 less a
  // margin of 0.25 at both edges leaves 8.
  EXPECT_NEAR(scale, 8 / 2000.0, 1e-6);
}

TEST_F(Layouts, aSwitchIsAnnouncedInOrderInBothDirections) {
  const Variables variables(database, tabs);
  database->startUndoRecord();
  database->setTILEMODE(false);
  EXPECT_EQ(tabs.take(), "leaving Model;TILEMODE?;PLIMMAX!;TILEMODE!;at Layout1;");
  // The sheet is already current, so this adds no notice; the next text begins with the undo.
  database->setCurrentLayout(first);
  database->undo();
  EXPECT_EQ(tabs.take(), "PLIMMAX!;leaving Layout1;TILEMODE?;TILEMODE!;at Model;");
  database->redo();
  // Redo repeats the recorded changes one after the other, so PLIMMAX follows the finished change
  // of TILEMODE instead of falling inside it as at the first switch.
  EXPECT_EQ(tabs.take(), "leaving Model;TILEMODE?;TILEMODE!;PLIMMAX!;at Layout1;");
}

TEST_F(Layouts, aSwitchThatFailsLeavesTheOldLayoutCurrent) {
  const KvDbDatabasePtr other = services.createDatabase();
  const Variables variables(database, tabs);
  tabs.take();
  EXPECT_EQ(errorCodeOf([&] { database->setCurrentLayout(other->findLayoutNamed(L"Layout1")); }), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { database->setCurrentLayout(L"Lost"); }), eLayoutNotFound);
  EXPECT_EQ(tabs.take(), "");
  const KvGePoint2d limits = database->getPLIMMAX();
  // A listener throws at three stages: before anything has changed, when TILEMODE is about to
  // change, and after the limits have changed already. Each time the switch must take back what it
  // did, including its undo record.
  for (const std::string notice : {"leaving Model", "TILEMODE?", "PLIMMAX!"}) {
    tabs.onNotice = [&](const std::string& heard) {
      if (heard == notice) throw KvError(eVetoed);
    };
    database->startUndoRecord();
    EXPECT_EQ(errorCodeOf([&] { database->setCurrentLayout(second); }), eVetoed);
    // Replaced before the checks, because the former function refers to the loop variable and
    // would throw again.
    tabs.onNotice = [](const std::string&) {};
    EXPECT_FALSE(database->hasUndo()) << notice;
    EXPECT_EQ(database->currentLayoutId(), model) << notice;
    EXPECT_EQ(database->findActiveLayout(false), L"Layout1");
    EXPECT_EQ(database->getPLIMMAX(), limits);
  }
}

TEST_F(Layouts, aSheetThatDiffersFromTheVariablesKeepsItsOwnValues) {
  implOf<KvDbLayoutImpl>(look(first))->m_insBase = KvGePoint3d(1, 2, 3); // as it may be read from a file
  database->startUndoRecord();
  database->setCurrentLayout(second);
  // Leaving a sheet usually carries the variables over to it. Here they disagree, and the value of
  // the sheet wins.
  EXPECT_EQ(look(first)->getINSBASE(), KvGePoint3d(1, 2, 3));
  database->undo();
  EXPECT_EQ(look(first)->getINSBASE(), KvGePoint3d(1, 2, 3));
  // After undo the variable has taken over the value of the sheet.
  EXPECT_EQ(database->getPINSBASE(), KvGePoint3d(1, 2, 3));
  implOf<KvDbLayoutImpl>(look(first))->m_insBase = KvGePoint3d(4, 5, 6);
  database->startTransaction();
  database->setCurrentLayout(second);
  database->abortTransaction();
  EXPECT_EQ(look(first)->getINSBASE(), KvGePoint3d(4, 5, 6));
  for (const bool isAborted : {false, true}) {
    implOf<KvDbLayoutImpl>(look(model))->m_insBase = KvGePoint3d(7, 8, 9);
    database->startUndoRecord();
    if (isAborted) database->startTransaction();
    database->setINSBASE({1, 1, 1});
    // Setting the variable writes to the current layout too. Going back must restore the 7, 8, 9
    // of the layout itself, not the value the variable had before.
    EXPECT_EQ(look(model)->getINSBASE(), KvGePoint3d(1, 1, 1));
    isAborted ? database->abortTransaction() : database->undo();
    EXPECT_EQ(look(model)->getINSBASE(), KvGePoint3d(7, 8, 9));
  }
}

TEST_F(Layouts, followTheVariablesAlsoWhileReactorsAreNotNotified) {
  kvdbSetDbNotificationSuppression(database, true);
  // The sheet cannot learn of this change through a notice, so it has to have the new limits by
  // the time the other sheet is entered.
  database->setPLIMMAX({3, 4});
  kvdbSetDbNotificationSuppression(database, false);
  database->setCurrentLayout(second);
  EXPECT_EQ(look(first)->getLIMMAX(), KvGePoint2d(3, 4));
}

TEST_F(Layouts, knowTheirViewportsAlsoAfterOtherEntitiesHaveGotTheIds) {
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->paperSpaceVportId(),
                     line = openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())
                                ->appendKvDbEntity(KvDbLine::createObject());
  const KvDbObjectId floating = addViewport(first);
  edit(first)->setActiveViewportId(floating);
  // The two objects trade their ids, so the viewport is now found under the id of the line. The
  // layout must follow the object, and follow it back after the second swap.
  openAs(overall)->swapIdWith(line);
  EXPECT_EQ(database->paperSpaceVportId(), line);
  EXPECT_EQ(look(first)->activeViewportId(), floating);
  openAs(line)->swapIdWith(overall);
  EXPECT_EQ(database->paperSpaceVportId(), overall);
}

TEST_F(Layouts, neitherALockedLayerNorAnErasedOverallViewportKeepsTheUserOut) {
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->paperSpaceVportId(), floating = addViewport(first);
  database->setCurrentLayout(model);
  EXPECT_EQ(openAs(overall)->erase(), eOk);
  EXPECT_TRUE(database->paperSpaceVportId().isNull());
  openAs<KvDbLayerTableRecord>(database->getLayerZeroId())->setIsLocked(true);
  database->setCurrentLayout(second);
  database->setCurrentLayout(first);
  // The sheet gets its old overall viewport back instead of a new one. It also returns to its old
  // place in the block, so the floating viewport is still the last entity.
  EXPECT_FALSE(overall.isErased());
  EXPECT_EQ(kvdbEntLast(database), floating);
}

TEST_F(Layouts, aSheetWhoseSizesAreNoNumbersCanBeEnteredAndLeft) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  {
    const KvDbLayoutPtr sheet = edit(second);
    EXPECT_EQ(KvDbSetPlotSettingsPE::cast(sheet)->setPlotPaperSize(sheet, 100, 200), eOk);
    sheet->setLIMMIN({nan, 0});
    // Written past the setters, so both sheets carry a NaN: one in its limits, the other in its
    // paper size.
    writing<KvDbLayoutImpl>(edit(first))->m_paper = {nan, 200};
  }
  // Each of the two sheets is entered and left, and Layout2 is entered a second time after it has
  // been set up.
  for (const KvDbObjectId& id : {second, first, model, second}) {
    database->setCurrentLayout(id);
    if (id == model) continue;
    const KvDbViewportPtr overall = look(id)->overallVportId().safeOpenObject();
    // The comparison is false for NaN too, so it also proves that the width is a number.
    EXPECT_TRUE(overall->width() > 100 && std::isfinite(overall->centerPoint().x));
  }
}

TEST_F(Layouts, aCurrentSheetWithoutViewportsIsPaperSpace) {
  // Changes the variable alone, without a switch, so the sheet has not been set up and has no
  // viewports.
  KvDbDrawingSettings::of(database).setTILEMODE(false);
  EXPECT_EQ(database->currentSpaceId(), database->getPaperSpaceId());
}

// --- viewports

TEST_F(Layouts, theUserWorksInTheActiveViewport) {
  database->startTransaction(); // keeps new viewports open
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->activeViewportId(), left = addViewport(first), right = addViewport(first);
  edit(first)->setActiveViewportId(left);
  edit(first)->setActiveViewportId(right);
  database->endTransaction();
  // The viewport activated last comes first. As a floating one is active, work goes on in model
  // space although a sheet is current.
  EXPECT_EQ(stackOf(first), (Ids{right, left, overall}));
  EXPECT_EQ(database->currentSpaceId(), database->getModelSpaceId());
  // A viewport of another sheet is refused.
  EXPECT_EQ(errorCodeOf([&] { edit(second)->setActiveViewportId(left); }), eInvalidInput);

  openAs<KvDbViewport>(right)->setUcsPerViewport(false);
  database->setCurrentUCS({1, 2, 3}, KvGeVector3d::kXAxis, KvGeVector3d::kZAxis);
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d(1, 2, 3));
  // The system changes for the drawing, but this viewport does not store it, because it has no UCS
  // per viewport.
  EXPECT_FALSE(openAs<KvDbViewport>(right)->isUcsSavedWithViewport());
  edit(first)->setActiveViewportId(left);
  // The left viewport brings its own system, at the origin. Going back to the right one changes
  // nothing, since there is nothing stored to bring back, and neither does a change to its grid.
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d());
  edit(first)->setActiveViewportId(right); // has no UCS of its own
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d());
  openAs<KvDbViewport>(right)->setGridOn();
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d());
  edit(first)->setActiveViewportId(left);

  // The same for the overall viewport, whose system belongs to the paper. The origin and the
  // elevation set inside the transaction must outlast both its end and a later change to the
  // viewport.
  openAs<KvDbViewport>(overall)->setUcsPerViewport(false);
  edit(first)->setActiveViewportId(overall);
  database->startTransaction();
  database->setCurrentUCS({4, 5, 6}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  EXPECT_EQ(database->getPUCSORG(), KvGePoint3d(4, 5, 6));
  database->setPELEVATION(7);
  database->endTransaction();
  openAs<KvDbViewport>(overall)->setGridOn();
  EXPECT_EQ(std::pair(database->getPUCSORG().x, database->getPELEVATION()), std::pair(4.0, 7.0));
  for (const KvDbObjectId& id : {right, left}) edit(first)->setActiveViewportId(id);

  // Only two viewports may be shown at once. The two activated last get the ranks 1 and 2, and the
  // overall one gets -1.
  database->setMAXACTVP(2);
  const auto rankOf = [](const KvDbObjectId& id) { return KvDbViewportImpl::statusField(openAs<KvDbViewport>(id)); };
  EXPECT_EQ((std::vector<int>{rankOf(left), rankOf(right), rankOf(overall)}), (std::vector{1, 2, -1}));
  openAs<KvDbViewport>(left)->setUcsFollowModeOn();
  // A new viewport starts with the mode just set on the active one.
  EXPECT_TRUE(openAs<KvDbViewport>(addViewport(first))->isUcsFollowModeOn());
}

TEST_F(Layouts, anAddedViewportNeverTakesThePlaceOfTheOverallOne) {
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->paperSpaceVportId();
  database->setCurrentLayout(model);
  EXPECT_EQ(openAs(overall)->erase(), eOk);
  // Added while the overall viewport is erased. It must not be taken for the overall one, in files
  // or in copies.
  addViewport(first);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr loaded = throughFile(database, {type, KvDb::vAC32});
    EXPECT_EQ(look(loaded->findLayoutNamed(L"Layout1"))->overallVportId().getHandle(), overall.getHandle());
  }
  const KvDbObjectId copy = services.layoutManager()->cloneLayout(database, look(first), L"Copy", 0);
  // Two: an overall viewport and the floating one.
  EXPECT_EQ(look(copy)->getViewportArray().size(), 2u);
}

TEST_F(Layouts, filesAndCopiesReplaceAnErasedOverallViewport) {
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->paperSpaceVportId();
  addViewport(first);
  addViewport(first);
  database->setCurrentLayout(model);
  EXPECT_EQ(openAs(overall)->erase(), eOk);
  const auto widthsIn = [](const KvDbObjectId& layout) {
    std::vector<int> widths;
    for (const KvDbObjectId& id : look(layout)->getViewportArray())
      widths.push_back(int(openAs<KvDbViewport>(id, KvDb::kForRead)->width()));
    return widths;
  };
  // The overall viewport is 314.226 wide, cut to 314 by the conversion; the added ones are 40
  // wide.
  const std::vector<int> expected{314, 40, 40};
  for (const KvDbWriteOptions& options : {KvDbWriteOptions{KvDb::kDwg, KvDb::vAC15},
                                          {KvDb::kDwg, KvDb::vAC32},
                                          {KvDb::kDxf, KvDb::vAC15},
                                          {KvDb::kDxf, KvDb::vAC32}})
    EXPECT_EQ(widthsIn(throughFile(database, options)->findLayoutNamed(L"Layout1")), expected) << options.type;
  const KvDbDatabasePtr copy = database->wblock();
  // The copy has to be complete in itself, and still be so after being saved in turn.
  EXPECT_EQ(widthsIn(copy->findLayoutNamed(L"Layout1")), expected);
  EXPECT_EQ(widthsIn(throughFile(copy, {KvDb::kDwg, KvDb::vAC15})->findLayoutNamed(L"Layout1")), expected);
  EXPECT_EQ(widthsIn(services.layoutManager()->cloneLayout(database, look(first), L"Copy", 0)), expected);
  EXPECT_EQ(widthsIn(services.layoutManager()->cloneLayout(copy, look(first), L"Copy", 0)), expected);
  // Writing and copying must not mend the source on the way: its viewport stays erased.
  EXPECT_TRUE(overall.isErased());
  EXPECT_EQ(widthsIn(first), (std::vector<int>{40, 40}));
}

TEST_F(Layouts, areSavedAlsoIfOnlyTheIdOfTheirOverallViewportExists) {
  database->setCurrentLayout(first);
  const KvDbObjectId overall = database->paperSpaceVportId();
  addViewport(first);
  database->setCurrentLayout(model);
  {
    // Holds the object while its id is erased for good. Afterwards the layout still has an id, but
    // one that leads to no object.
    const KvDbObjectPtr kept = openAs(overall);
    overall->erasePermanently();
  }
  EXPECT_FALSE(overall.isValid());
  EXPECT_EQ(errorCodeOf([&] { throughFile(database, {}); }), eOk);
}

TEST_F(Layouts, aCopyShowsTheLayersAsItsOriginal) {
  database->setCurrentLayout(first);
  const KvDbObjectId floating = addViewport(first);
  {
    const auto layer = openAs<KvDbLayerTableRecord>(database->getLayerZeroId());
    layer->setLineWeight(KvDb::LineWeight(50), floating);
    layer->setLinetypeObjectId(database->getLinetypeContinuousId(), floating);
  }
  const KvDbDatabasePtr other = services.createDatabase();
  // Copies into the same drawing and into another one. In the second case the overrides have to
  // reach the layer 0 of the other drawing and its own linetype.
  for (KvDbDatabase* drawing : {database.get(), other.get()}) {
    const KvDbObjectId copy = services.layoutManager()->cloneLayout(drawing, look(first), L"Copy", 0);
    const KvDbObjectIdArray viewports = look(copy)->getViewportArray();
    ASSERT_EQ(viewports.size(), 2u);
    const KvDbLayerTableRecordPtr layer = drawing->getLayerZeroId().safeOpenObject();
    EXPECT_EQ(layer->lineWeight(viewports[1]), KvDb::LineWeight(50));
    bool isOverridden = false;
    EXPECT_EQ(layer->linetypeObjectId(viewports[1], &isOverridden), drawing->getLinetypeContinuousId());
    // The flag tells an override from the layer's own linetype, which the id alone cannot. The
    // overall viewport had no override and must not get one.
    EXPECT_TRUE(isOverridden && !layer->hasOverrides(viewports[0]));
  }
}

// These files have one UCS for all viewports.
TEST_F(Layouts, aDrawingFromAnOldFileKeepsItsSystem) {
  for (const bool isInModel : {true, false}) {
    if (!isInModel) {
      database->setCurrentLayout(first);
      // Gives the paper a system of its own before a floating viewport becomes active, so a mix-up
      // of both would show as 7 instead of 1.
      database->setCurrentUCS({7, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
      edit(first)->setActiveViewportId(addViewport(first));
    }
    database->setCurrentUCS({1, 2, 3}, KvGeVector3d::kYAxis, KvGeVector3d::kZAxis);
    const KvDbDatabasePtr loaded = throughFile(database, {KvDb::kDxf, KvDb::vAC12});
    const KvDbObjectPtr view = loaded->activeViewportId().safeOpenObject(KvDb::kForWrite);
    // Zooming writes to the view. That must not bring in a system other than the one read from the
    // file.
    KvAbstractViewPEPtr(view)->zoomExtents(view);
    EXPECT_EQ(loaded->getUCSORG(), KvGePoint3d(1, 2, 3));
    EXPECT_EQ(loaded->getPUCSORG().x, isInModel ? 0 : 7);
  }
}

TEST_F(Layouts, theSystemOfThePaperNeverBecomesThatOfTheModel) {
  database->setCurrentLayout(first);
  database->setCurrentUCS({1, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  openAs<KvDbViewport>(addViewport(first))->setUcs({2, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  database->setCurrentLayout(model);
  database->setCurrentLayout(first);
  // On return the paper has its own origin again, and that of the model comes from the floating
  // viewport rather than from the paper.
  EXPECT_EQ(std::pair(database->getPUCSORG().x, database->getUCSORG().x), std::pair(1.0, 2.0));
}

TEST_F(Layouts, anAbortTakesTheNamedSystemFromTheSheetThatGotIt) {
  const KvDbObjectId ucs = addRecord<KvDbUCSTableRecord>(database->getUCSTableId(), L"Title");
  const auto namedUcsOf = [](const KvDbObjectId& id) {
    return KvDbObjectId(reading<KvDbLayoutImpl>(look(id))->m_namedUcsId);
  };
  // Both sheets are visited beforehand, so the transaction holds only the switch and the name, not
  // their first setup.
  database->setCurrentLayout(second);
  database->setCurrentLayout(first);
  database->startTransaction();
  database->setCurrentLayout(second);
  database->setPUCSNAME(ucs);
  EXPECT_EQ(namedUcsOf(second), ucs);
  database->abortTransaction();
  // The name goes to the sheet that was current when it was set. After the abort neither sheet may
  // have it, including the one that becomes current again.
  EXPECT_TRUE(namedUcsOf(first).isNull() && namedUcsOf(second).isNull());
}

TEST_F(Layouts, theExtentsOfASheetAreThoseOfItsViewports) {
  const auto upperRight = [](const KvDbObjectId& id) {
    KvGeExtents3d extents;
    EXPECT_EQ(look(id)->getGeomExtents(extents), eOk);
    return extents.maxPoint();
  };
  database->setLIMMAX({5, 6});
  EXPECT_EQ(upperRight(model), KvGePoint3d(5, 6, 0));
  database->setCurrentLayout(first);
  // With only the overall viewport the limits count. A floating viewport takes their place, and
  // once it is off, the result is the whole paper of 297 by 210.
  EXPECT_EQ(upperRight(first), KvGePoint3d(277, 202.5, 0));
  const KvDbObjectId floating = addViewport(first);
  EXPECT_EQ(upperRight(first), KvGePoint3d(120, 110, 0));
  openAs<KvDbViewport>(floating)->setOff();
  EXPECT_EQ(upperRight(first), KvGePoint3d(297, 210, 0));
}

TEST_F(Layouts, ThreadsThatRenderPutTheListsInOrderOnce) {
  const Ids viewports{addViewport(second), addViewport(second)};
  // Marks the lists as out of date, so the threads meet at the moment when they have to be put in
  // order. The sheet has not been entered, so the two added viewports are all it has.
  kvdbInvalidateLayoutViewports(look(second));
  database->setMultiThreadedMode(KvDb::kMTRendering);
  {
    // The threads join when this vector is destroyed at the closing brace, before the drawing
    // returns to a single thread.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] { EXPECT_EQ(all(look(second)->getViewportArray()), viewports); });
  }
  database->setMultiThreadedMode(KvDb::kSTMode);
}

} // namespace
