// Xrefs that contain xrefs, and the records that these share with the host drawing.
#include "DbDimStyleTable.h"
#include "Purging.h"
#include "TestXrefs.h"
#include "XRef/XrefSteps.h"

namespace {

// Builds files that contain each other, usually Site in Middle and Middle in Outer, and follows
// Site's records in the host drawing while xrefs are loaded, reloaded, bound, detached or purged.
// newMiddle() puts a line on a layer of the inner xref, and layerIn() later finds that line in a
// block and returns its layer's name and colour as one string. The tests write a file before
// anything attaches it. expectStepsUndone() leaves its steps done, one undo record for each, so a
// test that repeats them calls undo() as often.
class NestedRecords : public TestXrefs {
protected:
  // A drawing that contains Site, with a line on its layer "Walls" and a layer with its linetype "Dashed".
  KvDbDatabasePtr newMiddle(bool isOverlay = false, const KvChar* layerName = L"Site|Walls",
                            const std::string& inner = "Site") {
    const KvDbDatabasePtr middle = services.createDatabase();
    middle->setFilename(pathOf("middle"));
    attach(middle, inner, isOverlay);
    // The inner xref has to be loaded before the line gets its layer, because a layer such as
    // "Site|Walls" is in this drawing only from then on.
    EXPECT_EQ(KvDbXRefMan::loadAll(middle), eOk);
    const KvDbLinePtr line = KvDbLine::createObject();
    openAs<KvDbBlockTableRecord>(middle->getModelSpaceId())->appendKvDbEntity(line);
    EXPECT_EQ(line->setLayer(layerName), eOk);
    return middle;
  }
  // The line in a block that shows such a drawing.
  KvDbEntityPtr lineIn(const std::string& name) const {
    // Gives the first entity whose class is exactly that of a line. layerIn() uses the result
    // without a test for null, so it needs a block that has a line.
    for (const KvDbEntityPtr entity : block(name)->entities())
      if (entity->isA() == KvDbLine::desc()) return entity;
    return nullptr;
  }
  std::string layerIn(const std::string& name) const { return describe(lineIn(name)->layerId()); }
  // The colour is appended to the name without a separator: layer "Site|Walls" with colour 1 gives
  // "Site|Walls1". An id that cannot be opened gives "none".
  static std::string describe(const KvDbObjectId& layerId) {
    const KvDbLayerTableRecordPtr layer = layerId.openObject();
    return layer.isNull() ? "none" : layer->getName().toUtf8() + std::to_string(layer->colorIndex());
  }
  // Renames the layer instead of erasing it. The file has no layer of the old name any more, but
  // has one called "Renamed" with the given colour.
  void writeSiteWithout(const std::string& removed, KvInt16 color = 1) {
    const KvDbDatabasePtr site = newSite(color);
    openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(wide(removed), site.get()))->setName(L"Renamed");
    write("Site", site);
  }
};

TEST_F(NestedRecords, areThoseOfTheLoadedDrawingWhenTheFileHasNoneAnyMore) {
  write("Site", newSite());
  write("Middle", newMiddle());
  attach(database, "Middle");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // The new file has colour 3 where the old one had 1. The "1" expected at the end shows that the
  // line's layer comes from the Middle drawing, which is still loaded, and not from the new Site.
  writeSiteWithout("Walls", 3);
  expectStepsUndone({[&] { reload("Site"); }});
  EXPECT_EQ(layers(), Names{"Site|Renamed"});
  EXPECT_EQ(layerIn("Middle"), "Site|Walls1");
}

TEST_F(NestedRecords, areBoundOnceForAllThatShareThem) {
  write("Site", newSite());
  for (const std::string name : {"A", "B", "C"}) {
    write(name, newMiddle());
    attach(database, name);
  }
  for (const bool asInserted : {false, true}) {
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    // This is the name with the colour, as layerIn() returns it. The comparison with layers() cuts
    // off the last character, so that "Walls1" becomes "Walls".
    const std::string bound = asInserted ? "Walls1" : "Site$0$Walls1";
    // B is reloaded between the two bindings. It must then find the layer that was bound with A
    // and must not bring "Site|Walls" back. C is neither bound nor reloaded, yet its line has to
    // move to the bound layer as well.
    expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("A"), asInserted), eOk); }, [&] { reload("B"); },
                       [&] { EXPECT_EQ(KvDbXRefMan::bind(block("B"), asInserted), eOk); }});
    for (const std::string name : {"A", "B", "C"}) EXPECT_EQ(layerIn(name), bound);
    EXPECT_EQ(layers(), Names{bound.substr(0, bound.size() - 1)});
    // Three steps were done, so three undos lead back to the state before the binding, from which
    // the other kind starts.
    for (int i = 0; i < 3; ++i) database->undo();
  }
  // Here the layer is bound alone, before any xref. Binding A afterwards has to use that layer and
  // must not make a second one with another number.
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefManExt::bindRecords({layer(L"Site|Walls")->objectId()}, database), eOk); },
                     [&] { EXPECT_EQ(KvDbXRefMan::bind(block("A")), eOk); }});
  for (const std::string name : {"A", "B", "C"}) EXPECT_EQ(layerIn(name), "Site$0$Walls1");
  EXPECT_EQ(layers(), Names{"Site$0$Walls"});
}

TEST_F(NestedRecords, areSharedThroughTwoLevels) {
  write("Site", newSite());
  write("Middle", newMiddle());
  write("Outer", newMiddle(false, L"Site|Walls", "Middle"));
  // In the first pass the inner xrefs are loaded too, in the second only Outer. Each pass starts
  // with a new host drawing, since the first one changes names and colours.
  for (const bool isAllLoaded : {true, false}) {
    database = services.createDatabase();
    database->setFilename(pathOf("plan"));
    attachAndLoad("Outer");
    if (isAllLoaded) {
      // Renaming the block changes the prefix of its layers, and the colour is set in the host
      // drawing. Both must survive when the enclosing xrefs are reloaded, although their files
      // still say "Site|Walls" with colour 1.
      expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk); },
                         [&] { layer(L"Site|Walls")->setColorIndex(5); }, [&] { block("Site")->setName(L"Plot"); },
                         [&] { reload("Middle"); }, [&] { reload("Outer"); }});
      for (const std::string name : {"Middle", "Outer"}) EXPECT_EQ(layerIn(name), "Plot|Walls5");
    }
    expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Outer")), eOk); }});
    // In the first pass Site was bound along with Outer and the bound layer stays. In the second,
    // Site was not loaded and remains an xref, so its layer only appears now, with its old prefix
    // and the colour of its file.
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    EXPECT_EQ(layers(), Names{isAllLoaded ? "Plot$0$Walls" : "Site|Walls"});
    EXPECT_EQ(layerIn("Outer"), isAllLoaded ? "Plot$0$Walls5" : "Site|Walls1");
    expectSound(database);
  }
}

TEST_F(NestedRecords, ofTwoLevelsNeedNoBlockWhoseNameIsInUse) {
  write("Site", newSite());
  write("Middle", newMiddle());
  write("Outer", newMiddle(false, L"Site|Walls", "Middle"));
  // An ordinary block occupies the name that the nested xref would need. The line in Outer must
  // nevertheless keep a layer called "Site|Walls".
  addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Site");
  attachAndLoad("Outer");
  EXPECT_EQ(layerIn("Outer"), "Site|Walls1");
  expectSound(database);
}

TEST_F(NestedRecords, areFoundByADrawingThatWasNotLoadedWhenTheyWereBound) {
  write("Site", newSite());
  write("Middle", newMiddle());
  attach(database, "Site");
  attach(database, "Middle");
  // Takes the first name that binding would try. The bound layer therefore has to be
  // "Site$1$Walls", and Middle must find it there and not at this unrelated layer.
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Site$0$Walls");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  for (const bool asInserted : {true, false}) {
    // Middle is not loaded while Site is bound, so its line cannot be redirected at that time. The
    // layer has to be found when Middle is loaded again, under whichever name it got.
    expectStepsUndone({[&] { KvDbXRefMan::unload(block("Middle")); },
                       [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), asInserted), eOk); },
                       [&] { EXPECT_EQ(KvDbXRefMan::load(block("Middle")), eOk); }});
    EXPECT_EQ(layerIn("Middle"), asInserted ? "Walls1" : "Site$1$Walls1");
    for (int i = 0; i < 3; ++i) database->undo();
  }
}

TEST_F(NestedRecords, remainWhileALayerOfALoadedXrefNeedsThem) {
  write("Site", newSite());
  write("Plans", newSite());
  attachAndLoad("Site");
  attachAndLoad("Plans");
  // The host drawing is not to retain its changes to xref layers. The changed linetype counts all
  // the same as long as Plans stays loaded.
  database->setVISRETAIN(false);
  layer(L"Plans|Walls")->setLinetypeObjectId(KvDbSymUtil::getLinetypeId(L"Site|Dashed", database));
  expectStepsUndone({[&] { KvDbXRefMan::unload(block("Site")); }});
  EXPECT_EQ(KvDbSymUtil::getSymbolName(layer(L"Plans|Walls")->linetypeObjectId()), L"Site|Dashed");
  // "Site|Spare" has gone with its xref, but "Site|Dashed" is still there because the layer of
  // Plans uses it. Once Plans is unloaded as well, nothing needs it and the list is empty.
  EXPECT_EQ(linetypes(), (Names{"Plans|Dashed", "Plans|Spare", "Site|Dashed"}));
  expectStepsUndone({[&] { KvDbXRefMan::unload(block("Plans")); }});
  EXPECT_EQ(linetypes(), Names{});
}

TEST_F(NestedRecords, keepTheNameThatTheHostDrawingHasGivenTheirXref) {
  write("Site", newSite());
  write("Middle", newMiddle());
  attach(database, "Middle");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const KvDbLinePtr line = KvDbLine::createObject();
  // The drawing is written and read again below. Ids do not outlast that, so the handle is kept to
  // find the same line in the new database.
  const KvDbHandle handle =
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line).getHandle();
  EXPECT_EQ(line->setLayer(L"Site|Walls"), eOk);
  // Middle's file still knows the xref as "Site". Neither the reload nor the later load from the
  // file may add a second block of that name beside "Plot".
  block("Site")->setName(L"Plot");
  expectStepsUndone({[&] { reload("Middle"); }});
  EXPECT_EQ(blocks(), (Names{"Middle", "Plot", "Plot|Door"}));
  database = throughFile(database, {});
  database->setFilename(pathOf("plan"));
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(KvDbEntityPtr(database->getKvDbObjectId(handle).safeOpenObject())->layer(), L"Plot|Walls");
  EXPECT_EQ(layerIn("Middle"), "Plot|Walls1");
  EXPECT_EQ(blocks(), (Names{"Middle", "Plot", "Plot|Door"}));
}

TEST_F(NestedRecords, areThereAgainAfterTheirRenamedXrefWasDetached) {
  write("Site", newSite());
  write("Middle", newMiddle());
  attachAndLoad("Middle");
  block("Site")->setName(L"Plot");
  // Middle is unloaded before the detaching, so that its nested xref is not in use. The load that
  // follows finds no "Plot" any more and has to create the block again under the name in the file.
  KvDbXRefMan::unload(block("Middle"));
  EXPECT_EQ(KvDbXRefMan::detach(block("Plot")), eOk);
  EXPECT_EQ(KvDbXRefMan::load(block("Middle")), eOk);
  EXPECT_FALSE(KvDbSymUtil::getBlockId(L"Site", database.get()).isErased());
}

TEST_F(NestedRecords, areNotListedAsNothingWhenTheirXrefIsGone) {
  write("Site", newSite());
  write("Middle", newMiddle());
  write("Outer", newMiddle(false, L"Site|Walls", "Middle")); // this file continues to list Site
  attachAndLoad("Outer");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const KvDbDatabasePtr outer(block("Outer")->xrefDatabase());
  // Looks into Outer's own drawing: Middle must be there, Site must not, and walking through the
  // symbol tables must not yield a null record where Site's records were.
  const auto expectRecords = [&] {
    EXPECT_FALSE(KvDbSymUtil::getBlockId(L"Middle", outer).isNull());
    EXPECT_TRUE(KvDbSymUtil::getBlockId(L"Site", outer).isNull());
    for (const KvDbObjectId& table : kvdbDependentTables(outer))
      for (const KvDbSymbolTableRecordPtr record : openAs<KvDbSymbolTable>(table)->records())
        EXPECT_FALSE(record.isNull());
  };
  // The new Middle is an ordinary drawing without an xref. Outer still lists Site, but nothing in
  // the host drawing stands for it now.
  write("Middle", newSite());
  // The check runs within both steps, after the reload and after the purge, and once more when
  // expectStepsUndone() has finished.
  expectStepsUndone({[&] {
                       reload("Middle");
                       expectRecords();
                     },
                     [&] {
                       purgeAll(database);
                       expectRecords();
                     }});
  expectRecords();
}

TEST_F(NestedRecords, goWithTheBlockOfTheEnclosingXref) {
  write("Site", newSite());
  write("Middle", newMiddle());
  attach(database, "Middle");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // Erases the block itself instead of detaching the xref. The records of Middle and those of the
  // nested Site have to go with it, and to come back when this is undone.
  expectStepsUndone({[&] { EXPECT_EQ(block("Middle")->erase(), eOk); }});
  EXPECT_EQ(picture(), "");
}

TEST_F(NestedRecords, staySeparateWhenTheirNamesBeginWithAnAsterisk) {
  for (const std::string name : {"A", "B"}) {
    const KvDbDatabasePtr site = newSite(name == "A" ? 1 : 2);
    // A hidden layer has a name that begins with an asterisk, here "*Walls". When it is bound, the
    // asterisk moves in front of the prefix and gives "*A$0$Walls".
    openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"Walls", site.get()))->setIsHidden(true);
    write(name, site);
    attachAndLoad(name);
  }
  for (const std::string name : {"A", "B"}) EXPECT_EQ(KvDbXRefMan::bind(block(name)), eOk);
  // The colours 1 and 2 come from the two files. They prove that each line is still on the layer
  // of its own xref and that the two layers were not merged.
  EXPECT_EQ(layerIn("A"), "*A$0$Walls1");
  EXPECT_EQ(layerIn("B"), "*B$0$Walls2");
}

TEST_F(NestedRecords, ofOverlaysKeepAnAsteriskAtTheBeginning) {
  const KvDbDatabasePtr site = newSite();
  openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"Walls", site.get()))->setIsHidden(true);
  write("Site", site);
  // Middle has Site as an overlay, so Site does not become an xref of the host drawing. Its layer
  // is only in Middle's drawing, and binding has to bring it in from there.
  write("Middle", newMiddle(true, L"Site|*Walls"));
  attachAndLoad("Middle");
  for (const bool asInserted : {false, true}) {
    // The binding is not wrapped in expectStepsUndone() here, so the undo() at the end of the pass
    // needs a record that begins at this point.
    database->startUndoRecord();
    EXPECT_EQ(KvDbXRefMan::bind(block("Middle"), asInserted), eOk);
    // The asterisk from within "Site|*Walls" is expected at the very beginning. The usual kind of
    // binding puts Middle's prefix before Site's, and the other kind leaves Middle's out.
    EXPECT_EQ(layerIn("Middle"), asInserted ? "*Site$0$Walls1" : "*Middle$0$Site$0$Walls1");
    expectSound(database);
    database->undo();
  }
}

TEST_F(NestedRecords, thatAreNotInTheHostDrawingAreRefused) {
  write("Site", newSite());
  write("Middle", newMiddle(true));
  attachAndLoad("Middle");
  // Because of the overlay, this id belongs to the drawing of Middle. A line that is already in
  // the host drawing must not accept it.
  const KvDbObjectId walls = lineIn("Middle")->layerId();
  EXPECT_EQ(describe(walls), "Site|Walls1");
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(walls), eDifferentDatabase);
  EXPECT_EQ(line->setLinetype(openAs<KvDbLayerTableRecord>(walls)->linetypeObjectId()), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { line->setPropertiesFrom(lineIn("Middle")); }), eDifferentDatabase);
  const KvDbLinePtr added = KvDbLine::createObject();
  EXPECT_EQ(added->setLayer(walls), eOk); // it could be added to the middle drawing
  // The line got its layer while it was in no drawing. The conflict can only be noticed when it is
  // added, so appending has to fail with the same error.
  EXPECT_EQ(errorCodeOf([&] { openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(added); }),
            eDifferentDatabase);
  // ByBlock exists in every drawing. Instead of being refused, the linetype of the xref's drawing
  // is replaced by the equivalent one of the host drawing.
  layer(L"0")->setLinetypeObjectId(block("Middle")->xrefDatabase()->getLinetypeByBlockId());
  EXPECT_EQ(layer(L"0")->linetypeObjectId(), database->getLinetypeByBlockId());
}

TEST_F(NestedRecords, ofArrowheadsFollowTheFiles) {
  // The length of the line tells which version of the file the arrow comes from. The line is
  // appended before the nested block, because length() reads the first entity. With isUsed, a
  // dimension style of Site refers to the arrow; without it, nothing in the file does.
  const auto writeSite = [&](double length, bool isUsed) {
    const KvDbDatabasePtr site = newSite();
    const KvDbObjectId arrow = addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"Arrow");
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setEndPoint({length, 0, 0});
    openAs<KvDbBlockTableRecord>(arrow)->appendKvDbEntity(line);
    const KvDbBlockReferencePtr part = KvDbBlockReference::createObject();
    part->setBlockTableRecord(addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"*U"));
    openAs<KvDbBlockTableRecord>(arrow)->appendKvDbEntity(part);
    if (isUsed) add<KvDbDimStyleTableRecord>(site->getDimStyleTableId(), L"Dims")->setDimblk(arrow);
    write("Site", site);
  };
  const auto length = [&] {
    const KvDbLinePtr line = KvDbBlockTableRecordPtr(database->dimblk().safeOpenObject())->newIterator()->entity();
    return line->endPoint().x;
  };
  // Two are expected: the arrow and the anonymous block that it contains. More would mean that a
  // reload has left old copies behind.
  const auto numBlocks = [&] {
    return kvdbDependentRecords(database->getBlockTableId(), block("Site")->objectId()).size();
  };
  writeSite(1, true);
  attachAndLoad("Site");
  database->setDimblk(block("Site|Arrow")->objectId());
  for (const bool isUsed : {true, false}) {
    // The first pass writes length 2 with the dimension style, the second length 3 without it. In
    // the second the arrow must still be updated, because DIMBLK of the host drawing refers to it.
    writeSite(isUsed ? 2 : 3, isUsed);
    expectStepsUndone({[&] { reload("Site"); }});
    EXPECT_EQ(length(), isUsed ? 2 : 3);
    EXPECT_EQ(numBlocks(), 2u);
  }
  // This file has no arrow at all, so the host drawing cannot keep its reference and DIMBLK
  // becomes null.
  write("Site", newSite());
  reload("Site");
  EXPECT_TRUE(database->dimblk().isNull());
}

TEST_F(NestedRecords, getTheirPropertiesFromTheirOwnFile) {
  write("Site", newSite());
  const KvDbDatabasePtr middle = newMiddle();
  // Changes the colour in Middle's file only, while Site's own file still says 1. The test tells
  // by this which of the two files a property was taken from.
  openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"Site|Walls", middle.get()))->setColorIndex(5);
  const KvDbObjectId arrow = addRecord<KvDbBlockTableRecord>(middle->getBlockTableId(), L"Arrow");
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(arrow)->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(L"Site|Walls"), eOk);
  add<KvDbDimStyleTableRecord>(middle->getDimStyleTableId(), L"Dims")->setDimblk(arrow);
  write("Middle", middle);
  attachAndLoad("Middle");
  // Only Middle is loaded so far, so the colour can come from nowhere but its file.
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 5);
  layer(L"Site|Walls")->setIsOff(true);
  database = throughFile(database, {});
  database->setFilename(pathOf("plan"));
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // Now Site itself is loaded and its file decides: 5 was Middle's value and gives way to 1. The
  // layer stays off, because that was set in the host drawing.
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 1);
  EXPECT_TRUE(layer(L"Site|Walls")->isOff());
  layer(L"Site|Walls")->setColorIndex(4);
  // A colour that the host drawing has set itself is retained, so 4 is not replaced by the 1 in
  // the file.
  reload("Site");
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 4);
}

} // namespace
