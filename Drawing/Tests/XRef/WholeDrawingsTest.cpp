// Xrefs with more than layers, and operations on a whole drawing with an xref.
#include "DbIdMapping.h"
#include "DbLinetypeFile.h"
#include "DrawingWithEverything.h"
#include "TestXrefs.h"

namespace {

// Anonymous blocks get new numbers in files.
std::string withoutBlockNumbers(const std::string& text) {
  // Digits are left out as long as the result ends with U. Since a skipped digit is not added,
  // this holds for the whole number: "U12 A3" becomes "U A3", where the 3 stays because it follows
  // an A.
  std::string rest;
  for (const char c : text)
    if (c < '0' || c > '9' || !rest.ends_with('U')) rest += c;
  return rest;
}

// Unlike a fixture that comes with an xref, this one leaves it to each test to write its files and
// attach them. The tests compare text made by helpers such as picture() and shownBy() before and
// after saving, copying or binding a drawing, so that a single string covers many records at once.
struct WholeDrawings : TestXrefs {
  static KvUInt32 numEntries(const KvDbObjectId& dictionary) {
    return openAs<KvDbDictionary>(dictionary, KvDb::kForRead)->numEntries();
  }
  // Gives "name:file" for each shape file. The part before the colon tells the records apart: it
  // is SHAPE|REF while the record belongs to an xref and empty after binding.
  static std::vector<KvString> shapeFilesOf(const KvDbDatabase* drawing) {
    std::vector<KvString> names;
    const KvDbSymbolTablePtr table = drawing->getTextStyleTableId().safeOpenObject();
    for (const KvDbTextStyleTableRecordPtr style : table->records())
      if (style->isShapeFile()) names.push_back(style->getName() + L":" + style->fileName());
    return names;
  }
};

TEST_F(WholeDrawings, aLinetypeFileHasNoLinetypesOfXrefs) {
  addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Own");
  write("site", newSite());
  attachAndLoad("site");
  // Without this the comparison below would also succeed if the xref had brought no linetypes.
  ASSERT_FALSE(KvDbSymUtil::getLinetypeId(L"site|Dashed", database).isNull());
  const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
  kvDbSaveLineTypeFile(*database, *stream, KvDb::kTextFileEncodingANSI);
  std::string text(stream->length(), 0);
  // Writing has left the position at the end of the stream, so it must go back before the bytes
  // are read.
  stream->rewind();
  stream->getBytes(text.data(), static_cast<KvUInt32>(text.size()));
  EXPECT_EQ(text, "*Own,\r\nA\r\n");
}

// The same drawing serves as host and as xref, so practically every name from the xref meets its
// like in the host. Neither kind of binding may lose an entity or change the sheet of the host.
TEST_F(WholeDrawings, aDrawingWithEverythingIsShownAndBound) {
  write("All", drawingWithEverything(services));
  for (const bool insertBind : {false, true}) {
    database = drawingWithEverything(services);
    database->setFilename(pathOf("plan"));
    const auto sheet = [&] {
      return shownBy(openAs<KvDbBlockTableRecord>(database->getPaperSpaceId(), KvDb::kForRead));
    };
    const std::string sheetBefore = sheet();
    // Materials are counted before the attachment and scales after it. The final checks thus cover
    // loading and binding for materials, but only reloading and binding for scales.
    const KvUInt32 materials = numEntries(database->getMaterialDictionaryId(false));
    attachAndLoad("All");
    const KvUInt32 scales = numEntries(database->getScaleListDictionaryId(false));
    const std::string shown = shownBy(block("All"));
    expectStepsUndone({[&] { reload("All"); }, [&] { EXPECT_EQ(KvDbXRefMan::bind(block("All"), insertBind), eOk); }});
    const std::string bound = shownBy(block("All"));
    // Binding changes the names, so the strings can't be equal. Each name ends with a space, and
    // equal numbers of spaces mean that as many entities are shown as before.
    EXPECT_EQ(std::count(bound.begin(), bound.end(), ' '), std::count(shown.begin(), shown.end(), ' '));
    EXPECT_EQ(picture().find('|'), std::string::npos);
    EXPECT_EQ(numEntries(database->getMaterialDictionaryId(false)), materials);
    EXPECT_EQ(numEntries(database->getScaleListDictionaryId(false)), scales);
    EXPECT_EQ(sheet(), sheetBefore);
    database->clearUndo();
    database = throughFile(database, {});
    EXPECT_EQ(withoutBlockNumbers(shownBy(block("All"))), withoutBlockNumbers(bound));
  }
}

TEST_F(WholeDrawings, shapesMaterialsAndApplicationsComeAlong) {
  const KvDbDatabasePtr site = newSite();
  addShapeToDashed(site);
  {
    // The inner block closes the material and the tables before the site is written.
    const KvDbMaterialPtr brick = KvDbMaterial::createObject();
    EXPECT_EQ(brick->setName(L"Brick"), eOk);
    openAs<KvDbDictionary>(site->getMaterialDictionaryId(true))->setAt(L"Brick", brick);
    openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(site.get(), L"Walls"))->setMaterialId(brick->objectId());
    site->newRegApp(L"SURVEY");
  }
  write("Site", site);
  // Set before loading, because it decides whether applications of the xref are copied. With this
  // value SURVEY must be missing in the host.
  services.setXREFREGAPPCTL(1);
  attachAndLoad("Site");
  reload("Site");
  EXPECT_TRUE(KvDbSymUtil::getRegAppId(L"SURVEY", database).isNull());
  // The material is entered in the host under its plain name, and the dependent layer must refer
  // to that entry.
  EXPECT_EQ(layer(L"Site|Walls")->materialId(),
            openAs<KvDbDictionary>(database->getMaterialDictionaryId(false))->getAt(L"Brick"));
  // The xref has been loaded twice by now, yet there must be a single record for the shape file.
  EXPECT_EQ(shapeFilesOf(database), std::vector<KvString>{L"SHAPE|REF:signs.shx"});
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type});
    read->setFilename(pathOf("plan"));
    EXPECT_EQ(KvDbXRefMan::loadAll(read), eOk);
    const auto dashed = openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"Site|Dashed", read));
    EXPECT_FALSE(dashed->shapeStyleAt(0).isErased()) << type;
  }
  EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk);
  EXPECT_EQ(shapeFilesOf(database), std::vector<KvString>{L":signs.shx"});
}

// The blocks of both xrefs are written, but nothing inside them, whether the drawing is loaded or
// its file was not found. Writing must not change the drawing in memory either, which the last
// check of each round compares.
TEST_F(WholeDrawings, noFileHasAnythingOfALoadedOrMissingDrawing) {
  write("Site", newSite());
  attach(database, "Site");
  attach(database, "Gone");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eFileNotFound);
  const std::string before = picture();
  for (const KvDbWriteOptions& options :
       {KvDbWriteOptions{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}, {KvDb::kDxf, KvDb::vAC12}}) {
    services.warnings.clear();
    // Only DXF can be searched as text; for DWG the first condition skips the search.
    EXPECT_TRUE(options.type == KvDb::kDwg || fileOf(database, options).find("\nLINE") == std::string::npos);
    const KvDbDatabasePtr read = throughFile(database, options);
    // Just Site and Gone are left. A block such as Site|Door, which came with the loaded drawing,
    // would make it three.
    EXPECT_EQ(namesIn(read->getBlockTableId()).size(), 2u) << options.version;
    for (const KvChar* name : {L"Site", L"Gone"})
      EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(KvDbSymUtil::getBlockId(name, read))), "") << options.version;
    EXPECT_TRUE(options.version == KvDb::vAC12 || services.warnings.empty());
    EXPECT_EQ(picture(), before);
  }
}

// Site is nested in Outer. A copy made by wblock or insert has only the two empty blocks, yet it
// must be able to load both again by itself and lose both when Outer is detached.
TEST_F(WholeDrawings, copiesOfThePlanShowTheFileByThemselves) {
  const KvDbDatabasePtr outer = newSite();
  attach(outer, "Site");
  write("Outer", outer);
  write("Site", newSite());
  attach(database, "Outer");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const Names loaded = blocks();
  const KvDbDatabasePtr inserted = services.createDatabase();
  inserted->insert(KvGeMatrix3d(), database);
  // Both copies are in the list before the body runs. This matters because the body assigns to
  // database, from which they are made.
  for (const KvDbDatabasePtr& copy : {database->wblock(), inserted}) {
    database = copy;
    database->setFilename(pathOf("plan"));
    expectNoLooseIds();
    EXPECT_EQ(blocks(), (Names{"Outer", "Site"}));
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    EXPECT_EQ(blocks(), loaded);
    EXPECT_EQ(KvDbXRefMan::detach(block("Outer")), eOk);
    EXPECT_EQ(picture(), "");
  }
}

// Colour and frozen state are set on each dependent layer of the plan. A copy of the reference or
// its block must show them after loading if VISRETAIN was on when it was copied, and must not
// otherwise.
TEST_F(WholeDrawings, copiesOfXrefsKeepWhatTheUserHasSetOnTheirLayers) {
  const auto addFurniture = [&](const KvDbDatabasePtr& drawing) {
    add<KvDbLayerTableRecord>(drawing->getLayerTableId(), L"Furniture"); // nothing in the plan uses it
    return drawing;
  };
  const KvDbDatabasePtr outer = addFurniture(newSite());
  attach(outer, "Site");
  write("Outer", outer);
  write("Site", addFurniture(newSite()));
  const KvDbDatabasePtr plan = database;
  // The block R holds a second reference to Outer, for the way that copies a block containing the
  // xref and not the reference itself.
  const KvDbObjectId block = attach(plan, "Outer"),
                     room = addRecord<KvDbBlockTableRecord>(plan->getBlockTableId(), L"R");
  const KvDbBlockReferencePtr inRoom = KvDbBlockReference::createObject();
  inRoom->setBlockTableRecord(block);
  openAs<KvDbBlockTableRecord>(room)->appendKvDbEntity(inRoom);
  EXPECT_EQ(KvDbXRefMan::loadAll(plan), eOk);
  for (const std::string& name : layers()) {
    layer(wide(name).c_str())->setColorIndex(6);
    layer(wide(name).c_str())->setIsFrozen(true);
  }
  // Makes the copy the current database, since layers() and layer() work on that; plan still holds
  // the original. The 4 are Walls and Furniture, once from Outer and once from Site.
  const auto expectKept = [&](const KvDbDatabasePtr& copy, bool isKept) {
    database = copy;
    database->setFilename(pathOf("copy"));
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    int numKept = 0;
    for (const std::string& name : layers())
      numKept += layer(wide(name).c_str())->isFrozen() && layer(wide(name).c_str())->colorIndex() == 6;
    EXPECT_EQ(numKept, isKept ? 4 : 0);
    expectSound(database);
  };
  const auto into = [&](const KvDbDatabasePtr& copy, const KvDbObjectId& id, const KvDbObjectId& owner) {
    plan->wblockCloneObjects({id}, owner, *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
    return copy;
  };
  const KvDbObjectId reference = openAs<KvDbBlockTableRecord>(plan->getModelSpaceId())->newIterator()->objectId();
  const std::function<KvDbDatabasePtr(const KvDbDatabasePtr&)> ways[] = {
      [&](const KvDbDatabasePtr&) { return plan->wblock({reference}, {}); },
      [&](const KvDbDatabasePtr&) { return plan->wblock(room); },
      [&](const KvDbDatabasePtr& copy) { return into(copy, reference, copy->getModelSpaceId()); },
      [&](const KvDbDatabasePtr& copy) { return into(copy, block, copy->getBlockTableId()); }};
  // The loaded state has to come first, because the plan is unloaded for good in the second round.
  for (const bool isLoaded : {true, false}) {
    if (!isLoaded) KvDbXRefMan::unloadAll(plan);
    for (const bool retains : {false, true}) // the last one decides what unloading leaves
      for (const auto& copy : ways) {
        SCOPED_TRACE(testing::Message() << "way " << &copy - ways << isLoaded << retains);
        plan->setVISRETAIN(retains);
        const KvDbDatabasePtr other = services.createDatabase();
        other->setFilename(pathOf("copy"));
        expectKept(copy(other), retains);
      }
  }
  plan->setVISRETAIN(true);
  const KvDbDatabasePtr other = services.createDatabase();
  other->setFilename(pathOf("copy"));
  attach(other, "Outer");
  EXPECT_EQ(KvDbXRefMan::loadAll(other), eOk);
  // The target has loaded Outer before and already has these layers. With kDrcIgnore its records
  // win over those of the plan, so none is frozen.
  expectKept(ways[2](other), false); // it has its own settings
}

// While loaded, the records of Site bear prefixed names. A file or copy made from it must have
// plain ones, Walls and not Site|Walls, and the plan that shows it must stay as it was.
TEST_F(WholeDrawings, aLoadedDrawingIsSavedAndCopiedUnderItsOwnNames) {
  write("Site", newSite());
  const KvDbObjectId id = attachAndLoad("Site");
  const KvDbDatabasePtr plan = database, site(block("Site")->xrefDatabase());
  const std::string merged = picture();
  KvDbObjectIdArray entities;
  for (const KvDbObjectId& entity : block("Site")->ids()) entities.append(entity);
  const auto copyInto = [&](KvDbDatabase* other) {
    site->wblockCloneObjects(entities, other->getModelSpaceId(), *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
  };
  const std::function<void()> ways[] = {[&] { database = throughFile(site, {}); },
                                        [&] { database = throughFile(site, {KvDb::kDxf}); },
                                        [&] { database = site->wblock(); },
                                        [&] { database = plan->wblock(id); },
                                        [&] { database->insert(KvGeMatrix3d(), site); },
                                        [&] { site->wblock(database, entities, {}, KvDb::kDrcIgnore); },
                                        [&] { copyInto(database); }};
  for (const auto& way : ways) {
    // Some ways replace this empty drawing, others copy into it. The helpers look at database in
    // either case, and it is set back to the plan before the next round.
    database = services.createDatabase();
    way();
    EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())), "Walls Door ") << &way - ways;
    EXPECT_TRUE(picture().starts_with("Walls:1 Dashed ")) << picture();
    database = plan;
    EXPECT_EQ(picture(), merged);
  }
  // Now the plan itself is the target. The last step puts an ordinary drawing in the place of the
  // xref, so the final picture has no prefixed name left.
  expectStepsUndone({[&] { copyInto(plan); }, [&] { plan->insert(L"Site", L"Copy", plan); },
                     [&] { plan->insert(L"Site", newSite(3)); }});
  EXPECT_EQ(picture(), "Walls:1 Dashed Spare Copy0{Walls Door } Door0{Walls } Site0{Walls Door } ");
}

TEST_F(WholeDrawings, aNewReferenceTakesOverWhatAnErasedOneHasLeft) {
  write("Site", newSite());
  attachAndLoad("Site");
  KvDbXRefMan::unload(block("Site"));
  EXPECT_EQ(block("Site")->erase(), eOk);
  const KvDbObjectId id = attachAndLoad("Site");
  // The name alone would not show who owns the layer. It must be tied to the block of the new
  // reference, as the detach that follows has to remove it.
  EXPECT_EQ(KvDbXRefManExt::getSymbolTableRecordXrefBlockId(layer(L"Site|Walls")), id);
  EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk);
  EXPECT_EQ(picture(), "");
}

} // namespace
