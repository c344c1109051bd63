// Drawings that have records of an xref, as xrefs themselves and as sources of copies.
#include "DbDimStyleTable.h"
#include "DbIdMapping.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableImpl.h"
#include "TestXrefs.h"

namespace {

// Provides middle, a drawing with the reference Site whose records it uses in two ways: a line
// lies on a layer of Site and a dimension style names a linetype of Site. The tests then write
// middle to a file and attach it, or copy the line from it. Just the file of Site is written here,
// so each test can still change middle before it is saved.
class RecordsOfXrefs : public TestXrefs {
protected:
  RecordsOfXrefs() {
    write("Site", newSite());
    middle->setFilename(pathOf("Middle"));
    attach(middle, "Site");
    // Has to be loaded before the lines below, which look up records with the prefix "Site|".
    EXPECT_EQ(KvDbXRefMan::load(middle, L"Site"), eOk);
    const KvDbLinePtr line = KvDbLine::createObject();
    lineId = openAs<KvDbBlockTableRecord>(middle->getModelSpaceId())->appendKvDbEntity(line);
    EXPECT_EQ(line->setLayer(L"Site|Walls"), eOk);
    add<KvDbDimStyleTableRecord>(middle->getDimStyleTableId(), L"Plans")
        ->setDimltype(KvDbSymUtil::getLinetypeId(L"Site|Spare", middle));
  }

  // Created before the body of the constructor runs, as members are initialised first.
  const KvDbDatabasePtr middle = services.createDatabase();
  KvDbObjectId lineId;
};

TEST_F(RecordsOfXrefs, areThoseOfTheNestedXrefWhileItIsLoaded) {
  write("Middle", middle);
  attach(database, "Middle");
  // Tells the name and the colour of the layer of the line in one text, such as "Site|Walls1" for
  // colour 1. It is empty as long as the block of Middle has no line.
  const auto colorInMiddle = [&] {
    for (const KvDbEntityPtr entity : block("Middle")->entities())
      if (entity->isA() == KvDbLine::desc())
        return entity->layer().toUtf8() +
               std::to_string(KvDbLayerTableRecordPtr(entity->layerId().safeOpenObject())->colorIndex());
    return std::string();
  };
  std::vector<std::string> states{colorInMiddle()};
  const auto step = [&](const char* expected, const std::function<void()>& change) {
    database->startUndoRecord();
    change();
    EXPECT_EQ(states.emplace_back(colorInMiddle()), expected);
    expectNoLooseIds();
  };
  step("Site|Walls1", [&] { EXPECT_EQ(KvDbXRefMan::load(block("Middle")), eOk); });
  step("Site|Walls1", [&] { EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk); });
  // The line comes from Middle, but must show the colour set in the host, as both use the same
  // record.
  step("Site|Walls5", [&] { layer(L"Site|Walls")->setColorIndex(5); });
  EXPECT_EQ(layers(), Names{"Site|Walls"});
  EXPECT_EQ(linetypes(), (Names{"Site|Dashed", "Site|Spare"}));
  step("Site|Walls5", [&] { reload("Middle"); });
  // Without the nested drawing the line shows colour 1 again. The colour 5 is not forgotten, as
  // the next step brings it back.
  step("Site|Walls1", [&] { KvDbXRefMan::unload(block("Site")); });
  step("Site|Walls5", [&] { EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk); });
  // Binding Middle also binds the nested Site, so the prefix becomes "Site$0$" and the colour of
  // the host stays.
  step("Site$0$Walls5", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Middle")), eOk); });
  EXPECT_EQ(layers(), Names{"Site$0$Walls"});
  EXPECT_EQ(linetypes(), (Names{"Site$0$Dashed", "Site$0$Spare"}));
  expectUndoneAndRedone(states, colorInMiddle);
  expectSound(database);
}

TEST_F(RecordsOfXrefs, haveValidNamesWhenTheNestedXrefIsNotLoaded) {
  for (const bool isOverlay : {false, true}) {
    openAs<KvDbBlockTableRecord>(KvDbSymUtil::getBlockId(L"Site", middle))->setIsFromOverlayReference(isOverlay);
    write("Middle", middle);
    attachAndLoad("Middle");
    expectSound(database);
    EXPECT_EQ(KvDbXRefMan::bind(block("Middle")), eOk);
    // An attached Site becomes a reference of the host itself, and its layer keeps the name with
    // the bar. An overlay is not passed on, so its layer becomes an ordinary one, with the names
    // of both drawings in it.
    EXPECT_EQ(layers(), Names{isOverlay ? "Middle$0$Site$0$Walls" : "Site|Walls"});
    expectSound(database);
    database = services.createDatabase();
    database->setFilename(pathOf("plan"));
  }
}

TEST_F(RecordsOfXrefs, areCopiedToWhatTheirXrefIsThere) {
  write("Other", newSite(3));
  // The name with the bar is right only where Site means the same file or does not exist yet. If
  // the name belongs to a reference to another file or to an ordinary block, the layer must become
  // independent.
  const std::pair<std::function<void()>, std::string> destinations[] = {
      {[&] {}, "Site|Walls"},
      {[&] { attachAndLoad("Site"); }, "Site|Walls"},
      {[&] { attach(database, "Site", false, "Other"); }, "Site$0$Walls"},
      {[&] { addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Site"); }, "Site$0$Walls"}};
  // The line is copied directly into model space, where the mapping tells its new id, or by way of
  // a block that is inserted as a whole.
  const std::function<KvDbObjectId()> ways[] = {
      [&] {
        const KvDbIdMappingPtr pairs = KvDbIdMapping::createObject();
        middle->wblockCloneObjects({lineId}, database->getModelSpaceId(), *pairs, KvDb::kDrcIgnore);
        KvDbIdPair pair(lineId);
        pairs->lookup(pair);
        return pair.value();
      },
      [&] {
        const KvDbObjectId inserted = database->insert(L"Part", middle->wblock({lineId}, {}));
        return openAs<KvDbBlockTableRecord>(inserted)->newIterator()->objectId();
      }};
  for (const auto& [prepare, expected] : destinations)
    for (const auto& copy : ways) {
      // Each of the eight combinations needs a new host, since an earlier copy would already have
      // brought the layer. The lambdas use whatever database is at the time they are called.
      database = services.createDatabase();
      database->setFilename(pathOf("plan"));
      prepare();
      const KvDbEntityPtr line = copy().safeOpenObject();
      // The difference of the addresses is the index of the way, 0 or 1, for the message.
      EXPECT_EQ(line->layer().toUtf8(), expected) << &copy - ways;
      EXPECT_EQ(KvDbLayerTableRecordPtr(line->layerId().safeOpenObject())->isDependent(), expected == "Site|Walls");
      expectSound(database);
      (void)KvDbXRefMan::loadAll(database, false);
      EXPECT_EQ(line->layer().toUtf8(), expected) << &copy - ways << " after loading";
    }
}

TEST_F(RecordsOfXrefs, keepWhatTheHostHasAttached) {
  attachAndLoad("Site");
  const KvDbObjectId watcher = insert(block("Site")->objectId());
  // Finds the record by name every time, so the checks hold no matter whether a reload keeps the
  // object or replaces it.
  const auto spare = [&] {
    return openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"Site|Spare", database));
  };
  spare()->addPersistentReactor(watcher);
  database->newRegApp(L"HOST");
  const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"HOST"));
  data->setNext(KvResBuf::newRb(1070, KvInt16(5)));
  spare()->setXData(data);
  EXPECT_EQ(spare()->createXrecord(L"HOST")->setFromRbChain(KvResBuf::newRb(70, KvInt16(7))), eOk);
  const auto expectAttached = [&] {
    EXPECT_TRUE(spare()->hasPersistentReactor(watcher));
    // Ends just this lambda if the data is missing, so that the next line does not follow a null
    // pointer.
    ASSERT_TRUE(spare()->hasXData(L"HOST"));
    EXPECT_EQ(spare()->xData(L"HOST")->next()->getInt16(), 5);
    const KvDbXrecordPtr entry = KvDbXrecord::open(spare(), L"HOST", KvDb::kForRead);
    ASSERT_FALSE(entry.isNull());
    EXPECT_EQ(entry->rbChain()->getInt16(), 7);
  };
  // Reads the implementation of the block table, because its positions show whether a reload adds
  // entries instead of using the present ones again.
  const auto numPositions = [&] {
    return implOf<KvDbSymbolTableImpl>(openAs<KvDbSymbolTable>(database->getBlockTableId()))->items().size();
  };
  const size_t before = numPositions();
  // The second round shows that the attached data survives not just once, and that the table does
  // not grow with each reload.
  for (int round = 0; round < 2; ++round) {
    database->startUndoRecord();
    reload("Site");
    EXPECT_EQ(numPositions(), before);
    expectAttached();
    expectSound(database);
  }
  // Takes back the second reload only, as each round has its own undo record.
  database->undo();
  expectAttached();
  database = throughFile(database, {});
  database->setFilename(pathOf("plan"));
  EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk);
  // The other checks cannot be used here: watcher is an id of the drawing before it went through
  // the file.
  EXPECT_TRUE(spare()->hasXData(L"HOST"));
}

TEST_F(RecordsOfXrefs, doNotDisturbTheTextForAMissingFile) {
  attachAndLoad("Site");
  // The current text style now belongs to a reference. Loading another one whose file is missing
  // must still end with eFileNotFound and not with an error about the style.
  database->setTEXTSTYLE(KvDbSymUtil::getTextStyleId(L"Site|Standard", database));
  attach(database, "Gone");
  EXPECT_EQ(KvDbXRefMan::load(block("Gone")), eFileNotFound);
  EXPECT_EQ(block("Gone")->xrefStatus(), KvDb::kXrfFileNotFound);
}

TEST_F(RecordsOfXrefs, goWithTheBlock) {
  attachAndLoad("Site");
  expectStepsUndone({[&] { EXPECT_EQ(block("Site")->erase(), eOk); }});
  EXPECT_EQ(picture(), "");
  database->undo();
  // Now the same name belongs to an unloaded reference, and inserting a drawing under it must
  // remove the layers that came with that reference.
  KvDbXRefMan::unload(block("Site"));
  expectStepsUndone({[&] { database->insert(L"Site", services.createDatabase()); }});
  EXPECT_EQ(layers(), Names{});
  expectSound(database);
}

TEST_F(RecordsOfXrefs, areNotKeptByViewportsThatFreezeThem) {
  attachAndLoad("Site");
  // Without retained settings, the layers of the reference are not to be saved, and the list of
  // frozen layers in the viewport must not count as a use that keeps them.
  database->setVISRETAIN(false);
  const KvDbObjectId id =
      openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  openAs<KvDbViewport>(id)->setWidth(1);
  openAs<KvDbViewport>(id)->setHeight(1);
  openAs<KvDbViewport>(id)->freezeLayersInViewport({layer(L"Site|Walls")->objectId()});
  for (const KvDbWriteOptions& format : {KvDbWriteOptions{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}}) {
    const KvDbDatabasePtr read = throughFile(database, format);
    EXPECT_EQ(namesIn(read->getLayerTableId()), Names{}) << format.version;
    KvDbObjectIdArray frozen;
    openAs<KvDbViewport>(read->getKvDbObjectId(id.getHandle()))->getFrozenLayerList(frozen);
    // The list must be empty as well, since an entry would name a layer that the file does not
    // contain.
    EXPECT_TRUE(frozen.isEmpty()) << format.version;
    expectSound(read);
  }
}

TEST_F(RecordsOfXrefs, leaveNoEmptyBlocksInFiles) {
  // The same file is referred to twice by middle, once attached as Site and once as the overlay
  // Shown, which the host does not take over.
  attach(middle, "Shown", true, "Site"); // an overlay
  write("Middle", middle);
  attachAndLoad("Middle");
  const auto numBlocks = [&] {
    int count = 0;
    // Adds 1 for each block of the host itself. The table also lists blocks of loaded references,
    // whose ids belong to other drawings.
    for (const KvDbObjectId& id : openAs<KvDbSymbolTable>(database->getBlockTableId())->ids())
      count += id.originalDatabase() == database.get();
    return count;
  };
  database = throughFile(database, {KvDb::kDxf});
  // Counted after a first pass through a file, so that both numbers come from drawings just read
  // and differ only by what loading in between has left behind.
  const int before = numBlocks();
  database->setFilename(pathOf("plan"));
  (void)KvDbXRefMan::loadAll(database);
  database = throughFile(database, {KvDb::kDxf});
  EXPECT_EQ(numBlocks(), before);
}

} // namespace
