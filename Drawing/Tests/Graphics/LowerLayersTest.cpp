// Access to drawings for code that knows no database classes.
#include "DbDictionary.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbRoot/KvDbBaseBlockPEs.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseLayerPE.h"
#include "DbRoot/KvDbBaseLayoutPE.h"
#include "DbRoot/KvDbBaseStylePEs.h"
#include "DbScale.h"
#include "DbSymUtl.h"
#include "DbViewportTable.h"
#include "Gi/KvGiLinetype.h"
#include "KvFontServices.h"
#include "TestLayouts.h"
#include "TestReferences.h"
#include "XRef/TestXrefs.h"

namespace {

// Reaches drawings through extensions that take plain objects and ids, and checks the answers
// against the database classes. This function finds the extension for a whole drawing; those for
// layouts, block references, layers and blocks are cast from such an object in the same way. An
// extension belongs to a class and not to one object, which is why the object is passed again with
// each call.
KvSmartPtr<KvDbBaseDatabasePE> accessTo(const KvDbDatabase* database) { return KvDbBaseDatabasePE::cast(database); }

// Uses up the iterator and then checks that it stays at its end: another step fails, and there is
// no current object.
template<class NameOf> std::string namesIn(const KvSmartPtr<KvRxIterator>& it, NameOf nameOf) {
  std::string names;
  for (; !it->done(); it->next()) names += nameOf(it->object()).toUtf8() + ";";
  EXPECT_FALSE(it->next());
  EXPECT_TRUE(it->object().isNull());
  return names;
}

TEST_F(Layouts, areListedInTheOrderOfTheirTabs) {
  const auto access = accessTo(database);
  const auto names = [&] {
    return namesIn(access->layouts(database),
                   [](const KvRxObjectPtr& layout) { return KvDbBaseLayoutPE::cast(layout)->name(layout); });
  };
  EXPECT_EQ(names(), "Model;Layout1;Layout2;");
  // Moves the first layout behind the second. The list has to follow the tab order, not the names
  // or the order of creation.
  edit(access->findLayoutNamed(database, L"Layout1"))->setTabOrder(5);
  EXPECT_EQ(names(), "Model;Layout2;Layout1;");
  access->setCurrentLayoutId(database, access->findLayoutNamed(database, L"Layout2"));
  EXPECT_EQ(look(access->currentLayoutId(database))->getLayoutName(), L"Layout2");
}

TEST_F(Layouts, answerForTheirViewports) {
  database->setCurrentLayout(L"Layout1");
  const auto access = accessTo(database);
  const KvDbObjectId sheet = database->currentLayoutId(), model = access->getModelLayoutId(database);
  EXPECT_TRUE(look(model)->modelType());
  EXPECT_EQ(access->viewportLayoutId(database, look(sheet)->overallVportId()), sheet);
  // The overall viewport belongs to the sheet itself, but a viewport placed on the sheet shows the
  // model and therefore leads to the model layout.
  EXPECT_EQ(access->viewportLayoutId(database, addViewport(sheet)), model);
  EXPECT_EQ(access->viewportLayoutId(
                database, KvDbViewportTablePtr(database->getViewportTableId().safeOpenObject())->getActiveViewportId()),
            model);
  EXPECT_EQ(access->viewportLayoutId(database, sheet), nullptr) << "not a viewport";
}

TEST_F(Layouts, giveAndTakePlotSettings) {
  const KvDbLayoutPtr layout = look(database->findLayoutNamed(L"Layout1"));
  const auto settings = KvDbSetBasePlotSettingsPE::cast(layout);
  const auto access = KvDbBaseLayoutPE::cast(layout);
  EXPECT_EQ(settings->setPlotPaperSize(layout, 500, 700), eOk);
  EXPECT_EQ(settings->setPlotRotation(layout, KvDbLayout::k90degrees), eOk);
  // Nothing here asks for write access, so the setters must have obtained it themselves.
  EXPECT_TRUE(layout->isWriteEnabled());
  double width = 0, height = 0;
  access->getPaperSize(layout, width, height);
  EXPECT_EQ(std::pair(width, height), std::pair(500.0, 700.0));
  EXPECT_EQ(access->plotRotation(layout), KvDbLayout::k90degrees);
  // One value that is not a number is enough to refuse the size, even if the other is valid.
  EXPECT_EQ(settings->setPlotPaperSize(layout, std::nan(""), 1), eInvalidInput);
  KvGePoint3d min, max;
  const KvDbLayoutPtr model = look(accessTo(database)->getModelLayoutId(database));
  EXPECT_FALSE(access->getApproxExtents(model, min, max)) << "never set";
  // Even when the answer is false, the points are filled with what the drawing has.
  EXPECT_EQ(min, database->getEXTMIN());
}

TEST_F(References, answerWithoutTheirClasses) {
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 0});
  const auto access = KvDbBaseBlockRefPE::cast(reference);
  EXPECT_EQ(access->blockId(reference), door);
  EXPECT_TRUE(access->isBlockReference(reference) && !access->isMInsert(reference));
  const KvDbMInsertBlockPtr grid = placeGrid();
  // The two questions exclude each other: a grid does not count as a plain block reference.
  EXPECT_TRUE(access->isMInsert(grid) && !access->isBlockReference(grid));

  addDefinition(L"NUMBER");
  // Placed after the definition was added, so that this reference gets an attribute.
  const KvDbBlockReferencePtr numbered = place(door);
  const auto count = [&](bool skipErased) {
    int n = 0;
    for (auto it = access->newAttribIterator(numbered, skipErased); !it->done(); it->next())
      n += access->isAttribute(it->object());
    return n;
  };
  database->startUndoRecord(); // otherwise, nothing remains of the erased attribute
  EXPECT_EQ(numbered->openAttribute(*numbered->attributeIds().begin(), KvDb::kForWrite)->erase(), eOk);
  // The erased attribute is passed over in the first count and still found in the second.
  EXPECT_EQ(std::pair(count(true), count(false)), std::pair(0, 1));

  const auto database_ = accessTo(database);
  EXPECT_FALSE(database_->isAProxy(reference) || database_->isAProxy(nullptr));
  // Such a reference could never be drawn completely, and it is reported like a proxy.
  EXPECT_TRUE(database_->isAProxy(place(door, {}, door))) << "a block in itself";
  // An unknown handle gives null and no exception.
  EXPECT_EQ(database_->getObject(database, 0x7777777), nullptr);
  EXPECT_FALSE(database_->upgradeOpen(&services)) << "not an object of a database";
}

TEST_F(References, layersKeepTheirOpenModeWhenTheyAreChanged) {
  for (const bool forWrite : {false, true}) {
    // Lives for one round only, which closes the layer before the next round opens it in the other
    // mode.
    const KvDbLayerTableRecordPtr layer =
        openAs<KvDbLayerTableRecord>(database->getLayerZeroId(), forWrite ? KvDb::kForWrite : KvDb::kForRead);
    const auto access = KvDbBaseLayerPE::cast(layer);
    access->setIsOff(layer, !access->isOff(layer));
    // Each round flips the state: the layer starts switched on, is off after the first round and
    // on again after the second.
    EXPECT_EQ(access->isOff(layer), !forWrite);
    // Changing a layer that is open for reading needs write access for a moment, which must not
    // remain.
    EXPECT_EQ(layer->isWriteEnabled(), forWrite);
  }
}

TEST_F(References, linetypesFollowTheScaleOfModelSpace) {
  const KvDbObjectId id = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  const auto dashed = openAs<KvDbLinetypeTableRecord>(id);
  dashed->setNumDashes(1);
  dashed->setDashLengthAt(0, 3);
  dashed->setPatternLength(3);
  const auto access = accessTo(database);
  KvGiLinetype linetype;
  // The scale 1:1 now stands for 2 drawing units, so a dash of 3 becomes 3 * 2 = 6 once linetypes
  // follow the scale.
  openAs<KvDbScale>(kvdbFindScale(database, L"1:1"))->setDrawingUnits(2);
  for (const bool follows : {false, true}) {
    database->setMSLTSCALE(follows);
    EXPECT_TRUE(access->getLineTypeById(database, id, linetype));
    EXPECT_EQ(linetype.dash(0).length, follows ? 6 : 3);
    EXPECT_EQ(linetype.patternLength(), follows ? 6 : 3);
  }
  // Also prepares the next check: the call with a null id must remove the mark for "by block" that
  // this one leaves in the linetype.
  EXPECT_TRUE(access->getLineTypeById(database, database->getLinetypeByBlockId(), linetype));
  EXPECT_TRUE(linetype.isByBlock() && !linetype.isByLayer());
  EXPECT_FALSE(access->getLineTypeById(database, nullptr, linetype));
  EXPECT_TRUE(linetype.dashes().isEmpty() && !linetype.isByBlock()) << "a plain line";
  // An id of the wrong class throws, whereas a null id merely returns false.
  EXPECT_THROW(access->getLineTypeById(database, door, linetype), KvError_NotThatKindOfClass);
}

TEST_F(References, textsAndEndsOfDrawingsAreReported) {
  const auto access = accessTo(database);
  const auto text = access->createTextIterator(database, L"5%%d", -1, false, nullptr);
  EXPECT_EQ(text->nextChar(), L'5');
  // The code %%d is a single character, the degree sign.
  EXPECT_EQ(text->nextChar(), L'\u00B0');
  EXPECT_EQ(text->nextChar(), 0);

  struct Ends : KvDbBaseDatabasePE::DatabaseUnloadReactor {
    void goodbye(const KvRxObject*) override { ++count; }
    int count = 0;
  } ends;
  KvDbDatabasePtr first = services.createDatabase(), second = services.createDatabase(),
                  third = services.createDatabase();
  // Without an existing reactor, a new one is made. Passing it on for the second and third drawing
  // lets one reactor watch them all, which is why &ends is needed only once.
  const KvRxObjectPtr reactor = access->addDatabaseUnloadReactor(first, nullptr, &ends);
  EXPECT_EQ(access->addDatabaseUnloadReactor(second, reactor, nullptr), reactor);
  access->addDatabaseUnloadReactor(third, reactor, nullptr);
  access->removeDatabaseUnloadReactor(third, reactor);
  for (KvDbDatabasePtr* each : {&first, &second, &third}) each->release();
  // All three drawings are closed, but the third is no longer watched.
  EXPECT_EQ(ends.count, 2);
}

TEST_F(TestXrefs, areLoadedForCodeThatKnowsNoXrefs) {
  write("site", newSite());
  const KvDbObjectId site = attach(database, "site");
  const auto access = KvDbBaseBlockPE::cast(openAs<KvDbBlockTableRecord>(site));
  // Opens the block anew for each question, so that it is not held open while references are
  // loaded or unloaded.
  const auto loaded = [&] { return access->xrefDatabase(openAs<KvDbBlockTableRecord>(site)); };
  // Attaching alone does not load the drawing.
  EXPECT_EQ(loaded(), nullptr);
  accessTo(database)->loadXrefs(database);
  ASSERT_NE(loaded(), nullptr);
  EXPECT_EQ(accessTo(database)->xrefBlockId(loaded()), site);
  EXPECT_TRUE(access->isFromExternalReference(openAs<KvDbBlockTableRecord>(site)));
  KvDbXRefMan::unload(openAs<KvDbBlockTableRecord>(site));
  // Loads what has not been loaded yet but must respect a deliberate unloading.
  accessTo(database)->loadXrefs(database);
  EXPECT_EQ(loaded(), nullptr) << "a user has unloaded it";
}

} // namespace
