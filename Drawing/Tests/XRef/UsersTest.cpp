// Objects of the host drawing that refer to a removed xref, and blocks that are removed while their xref is loaded.
#include "DbDictionary.h"
#include "DbDimStyleTable.h"
#include "DbErrorInvalidSysvar.h"
#include "DbIdMapping.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbUndoFiler.h"
#include "DbVisualStyle.h"
#include "DimVarDefs.h"
#include "TestXrefs.h"

namespace {

// Gives its tests a host drawing, held in database, to which the xref Site is attached and loaded.
// A test lets objects of the host refer to what came with Site, then unloads, detaches, binds,
// reloads or replaces the xref and checks where the references lead. A record such as Site|Walls
// can exist twice, in the loaded drawing that xrefDatabase() returns and as a copy in the host, so
// many checks ask which drawing an id belongs to and not just what name it has.
struct XrefUsers : TestXrefs {
  XrefUsers() {
    write("Site", newSite());
    attachAndLoad("Site");
  }
  // Returns the entity still open, after adding it to the model space of the host. It closes when
  // the caller drops the pointer, so append<KvDbLine>()->objectId() leaves a closed entity behind.
  template<class Entity> KvSmartPtr<Entity> append() const {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
    return entity;
  }
  // Takes the layer from an entity inside the xref, as a program does after a pick, and not from
  // the layer table of the host.
  KvDbObjectId layerInSite() const { return block("Site")->newIterator()->entity()->layerId(); }

  // A copy in the host drawing, an id of the loaded drawing that leads to it, and records that were not copied.
  void useAllKinds() {
    const KvDbTextPtr text = append<KvDbText>();
    EXPECT_EQ(text->setLayer(L"Site|Walls"), eOk);
    EXPECT_EQ(text->setLinetype(L"Site|Spare"), eOk);
    database->setTEXTSTYLE(KvDbSymUtil::getTextStyleId(L"Site|Standard", database));
    textId = text->objectId();
    const KvDbLinePtr line = append<KvDbLine>();
    EXPECT_EQ(line->setLayer(layerInSite()), eOk);
    // ByLayer gets no prefixed copy in the host, so the line has to end up with the host's own
    // ByLayer. That is why the fifth name in each result of getWhatStays is plain ByLayer.
    EXPECT_EQ(line->setLinetype(block("Site")->xrefDatabase()->getLinetypeByLayerId()), eOk);
    lineId = line->objectId();
    database->setCLAYER(layerInSite());
    database->setCELTYPE(text->linetypeId());
    // The lock comes last, so that the changes made by the tests have to reach entities on a
    // locked layer.
    layer(L"Site|Walls")->setIsLocked(true);
  }
  // Turns the references set by useAllKinds into one string: layer and linetype of the text,
  // TEXTSTYLE, layer and linetype of the line, CLAYER, CELTYPE. Each name is followed by a space.
  // A null id gives "-", and an id whose object cannot be opened gives "erased", so a dangling
  // reference shows up in the comparison.
  std::string used() const {
    expectNoLooseIds();
    const KvDbTextPtr text = textId.safeOpenObject();
    const KvDbEntityPtr line = lineId.safeOpenObject();
    std::string names;
    for (const KvDbObjectId& id : {text->layerId(), text->linetypeId(), database->getTEXTSTYLE(), line->layerId(),
                                   line->linetypeId(), database->getCLAYER(), database->getCELTYPE()})
      names += (id.isNull()                ? "-"
                : id.openObject().isNull() ? "erased"
                                           : KvDbSymUtil::getSymbolName(id).toUtf8()) +
               " ";
    return names;
  }
  KvDbObjectId textId, lineId;
};

// Each case pairs a change of the xref with the string that used() must give afterwards. Unloading
// keeps the dependent records and so the names; detaching sends the references to 0, Continuous
// and Standard; binding renames the records, and the references follow them.
TEST_F(XrefUsers, getWhatStays) {
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { KvDbXRefMan::unload(block("Site")); },
       "Site|Walls Site|Spare Site|Standard Site|Walls ByLayer Site|Walls Site|Spare "},
      {[&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); }, "0 Continuous Standard 0 ByLayer 0 Continuous "},
      {[&] {
         // An empty drawing has no Walls and no Spare but does have a text style Standard. After
         // the reload the layer and linetype references fall back to 0 and Continuous, while
         // TEXTSTYLE stays at Site|Standard.
         const KvDbDatabasePtr bare = services.createDatabase();
         write("Bare", bare);
         block("Site")->setPathName(L"Bare.dwg");
         reload("Site");
       },
       "0 Continuous Site|Standard 0 ByLayer 0 Continuous "},
      {[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); },
       "Site$0$Walls Site$0$Spare Site$0$Standard Site$0$Walls ByLayer Site$0$Walls Site$0$Spare "},
      {[&] {
         // Binding with true drops the prefix, and names are compared without regard to case.
         // Walls from the xref therefore merges into the WALLS that the host already has, whereas
         // Spare, which the host lacks, arrives under its plain name.
         addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"WALLS");
         EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk);
       },
       "WALLS Spare Standard WALLS ByLayer WALLS Spare "}};
  useAllKinds();
  const std::string before = used();
  for (const auto& [change, after] : cases) {
    // Each case has an undo record of its own. The undo at the end of the loop brings back the
    // attached and loaded Site from which the next case starts.
    database->startUndoRecord();
    change();
    EXPECT_EQ(used(), after);
    expectUndoneAndRedone(std::vector<std::string>{before, after}, [&] { return used(); });
    database->undo();
  }
}

// The current dimension style belongs to the xref and the host has none left that it could fall
// back to. Detaching must still leave DIMSTYLE at a style of the host that exists.
TEST_F(XrefUsers, getAnOwnDimensionStyleEvenIfTheXrefHasAllOthers) {
  const KvDbObjectId standard = database->getDimStyleStandardId();
  // DIMSTYLE is moved to the style of the xref first, so that the style erased next is not the
  // current one.
  database->setDIMSTYLE(KvDbSymUtil::getDimStyleId(L"Site|Standard", database));
  EXPECT_EQ(openAs(standard)->erase(), eOk);
  for (const KvChar* name : {L"Standard", L"Own"}) {
    database->startUndoRecord();
    // The first round adds nothing, and Standard must be there again after the detach. The second
    // round adds Own, which must then be taken instead. The comparison goes through KvString
    // because two KvChar pointers would be compared by address.
    if (name == KvString(L"Own")) addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), name);
    EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk);
    EXPECT_EQ(database->getDIMSTYLE(), KvDbSymUtil::getDimStyleId(name, database));
    // Checked in addition to the name, because an equal id could still lead to an erased record.
    EXPECT_FALSE(database->getDIMSTYLE().isErased());
    expectSound(database);
    database->undo();
  }
}

TEST_F(XrefUsers, areFoundAlsoWhenTheyHaveChangedSinceTheLastSearch) {
  const KvDbObjectId closed = append<KvDbLine>()->objectId();
  // This line stays open until the end of the test, so its change has to be found in an object
  // that has not been closed. The other one is reopened, changed and closed again.
  const KvDbLinePtr open = append<KvDbLine>();
  // Loading searches the host for users of the xref. Both lines get their linetype only after
  // this, so a result remembered from here would miss them.
  reload("Site");
  EXPECT_EQ(openAs<KvDbEntity>(closed)->setLinetype(L"Site|Spare"), eOk);
  EXPECT_EQ(open->setLinetype(L"Site|Spare"), eOk);
  KvDbXRefMan::unload(block("Site"));
  expectNoLooseIds();
}

// The line itself does not change after the search here; the layer it refers to does. Whoever
// remembers which objects use an xref must therefore also notice changes of the layers.
TEST_F(XrefUsers, areFoundAlsoWhenTheirLayerHasBecomeDependentSinceTheLastSearch) {
  database->setVISRETAIN(false);
  const KvDbObjectId line = append<KvDbLine>()->objectId();
  for (const bool isSwapped : {false, true}) {
    database->startUndoRecord();
    if (isSwapped) {
      // In this round the line is on a layer of the host while the search runs. Swapping the ids
      // afterwards puts the record Site|Walls behind the id that the line already holds.
      const KvDbObjectId own = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Own");
      EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(own), eOk);
      (void)throughFile(database, {}); // searches
      layer(L"Own")->swapIdWith(layer(L"Site|Walls")->objectId());
    } else {
      EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(L"Site|Walls"), eOk);
      // A separate record, so that the undo below takes back just the renaming. The search sees a
      // layer named Walls, without a bar, and the undo then makes it dependent again without
      // touching the line.
      database->startUndoRecord();
      layer(L"Site|Walls")->setName(L"Walls");
      (void)throughFile(database, {});
      database->undo();
    }
    // Makes sure that both ways have led to the same state, a line on a layer of the xref, before
    // the detach is tried.
    EXPECT_EQ(openAs<KvDbEntity>(line)->layer(), L"Site|Walls");
    database->startUndoRecord();
    EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk);
    EXPECT_EQ(openAs<KvDbEntity>(line)->layer(), L"0") << isSwapped;
    EXPECT_FALSE(openAs<KvDbEntity>(line)->layerId().isErased()) << isSwapped;
    database->undo();
  }
}

// An entity can't refer to a visual style of the loaded drawing. If its own drawing has a style of
// the same name, that one is taken; otherwise the call fails.
TEST_F(XrefUsers, getOnlyVisualStylesOfTheirOwnDrawing) {
  const auto stylesOf = [](const KvDbDatabase* drawing) {
    return KvDbDictionaryPtr(drawing->getVisualStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite));
  };
  const KvDbDictionaryPtr theirs = stylesOf(block("Site")->xrefDatabase()), own = stylesOf(database);
  const KvDbLinePtr line = append<KvDbLine>();
  const KvDbObjectId style = theirs->setAt(L"Glass", KvDbVisualStyle::createObject());
  // At this point the host has no Glass, so there is nothing to replace the foreign style with.
  EXPECT_EQ(line->setVisualStyle(style, KvDbEntity::kFullVisualStyle), eDifferentDatabase);
  const KvDbObjectId namesake = own->setAt(L"Glass", KvDbVisualStyle::createObject());
  EXPECT_EQ(line->setVisualStyle(style, KvDbEntity::kFullVisualStyle), eOk);
  EXPECT_EQ(line->visualStyleId(KvDbEntity::kFullVisualStyle), namesake);
}

// The xref is loaded within the undo record, so undoing removes both the loaded drawing and the
// line that got a layer id from it. The erased line can still be opened and must not hold an id of
// a drawing that no longer exists.
TEST_F(XrefUsers, thatUndoHasTakenBackKeepNoIdOfADrawingThatIsGone) {
  KvDbXRefMan::unload(block("Site"));
  database->startUndoRecord();
  EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk);
  KvDbLinePtr line = KvDbLine::createObject();
  line->setDatabaseDefaults(database);
  EXPECT_EQ(line->setLayer(layerInSite()), eOk);
  const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  // Releasing the pointer closes the new line, which completes its addition to the drawing. It is
  // then opened again under its id.
  line.release();
  line = id.safeOpenObject(); // otherwise it would be erased permanently
  database->undo();
  // Undo records can keep an unloaded drawing alive. Only when they are dropped does it matter
  // whether the line still depends on it.
  database->clearUndo();
  EXPECT_FALSE(database->hasUndo());
  // The append has been undone, so the line is erased and opens only with the last argument set to
  // true.
  EXPECT_EQ(KvDbEntityPtr(id.safeOpenObject(KvDb::kForRead, true))->layerId().originalDatabase(), database.get());
}

// Writes the host with and without retained settings of the xref, as DWG and as DXF, and reads it
// back. With VISRETAIN off the file may lack dependent records, yet nothing that is read may point
// to an erased one.
TEST_F(XrefUsers, doNotSpoilFiles) {
  useAllKinds();
  for (const bool retains : {true, false})
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
      database->setVISRETAIN(retains);
      const KvDbDatabasePtr read = throughFile(database, {type});
      // Handles survive the trip through a file, object ids don't, so the entities are looked up
      // by handle in the drawing that was read.
      const KvDbEntityPtr line = read->getKvDbObjectId(lineId.getHandle()).safeOpenObject();
      const KvDbTextPtr text = read->getKvDbObjectId(textId.getHandle()).safeOpenObject();
      int n = 0;
      for (const KvDbObjectId& id : {line->layerId(), line->linetypeId(), text->layerId(), text->linetypeId(),
                                     read->getTEXTSTYLE(), read->getCLAYER(), read->getCELTYPE()}) {
        ++n;
        EXPECT_FALSE(id.isErased()) << retains << type << " #" << n;
      }
      // The drawing needs its file name before loadAll, since relative paths of xrefs are resolved
      // from the place of the drawing.
      read->setFilename(pathOf("plan"));
      EXPECT_EQ(KvDbXRefMan::loadAll(read), eOk);
      if (retains) {
        EXPECT_EQ(line->layer(), L"Site|Walls");
      }
    }
}

// A and B are copies of one site, so their linetypes use the same shape file. Detaching A must not
// take away the record that B|Dashed needs.
TEST_F(XrefUsers, aFileOfShapesStaysForAnotherReference) {
  const KvDbDatabasePtr site = newSite();
  addShapeToDashed(site);
  for (const char* name : {"A", "B"}) {
    write(name, site);
    attachAndLoad(name);
  }
  EXPECT_EQ(KvDbXRefMan::detach(block("A")), eOk);
  // The list is built completely before the loop starts, so the DWG and the DXF are both written
  // after the detach.
  for (const KvDbDatabasePtr& plan : {database, throughFile(database, {}), throughFile(database, {KvDb::kDxf})}) {
    const auto dashed = openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"B|Dashed", plan));
    EXPECT_EQ(openAs<KvDbTextStyleTableRecord>(dashed->shapeStyleAt(0))->fileName(), L"signs.shx");
  }
}

// The drawing and its xref each have a record for the file.
TEST_F(XrefUsers, aFileOfShapesCanBeInTheDrawingTwice) {
  const KvDbDatabasePtr site = newSite();
  addShapeToDashed(site);
  write("A", site);
  addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  addShapeToDashed(database);
  // Follows a linetype to the text style record of its first dash, which is where the name of the
  // shape file is stored.
  const auto shapesOf = [](const KvDbDatabasePtr& plan, const KvChar* linetype) {
    const auto dashed = openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(linetype, plan));
    return openAs<KvDbTextStyleTableRecord>(dashed->shapeStyleAt(0));
  };
  // While the host's record has another file name, loading A cannot share it and makes a record
  // for signs.shx. Setting the name back afterwards leaves two records for one file, one of the
  // host and one dependent.
  shapesOf(database, L"Dashed")->setFileName(L"others.shx");
  attachAndLoad("A");
  shapesOf(database, L"Dashed")->setFileName(L"signs.shx");
  services.warnings.clear();
  KvDbDatabasePtr plan = database;
  // Each round reads what the round before has written, so an error in one format would be carried
  // into the next. DXF comes twice in a row to cover a drawing that was itself read from DXF.
  for (const KvDbWriteOptions& file :
       std::initializer_list<KvDbWriteOptions>{{KvDb::kDxf, KvDb::vAC15}, {KvDb::kDwg}, {KvDb::kDxf}, {KvDb::kDxf}}) {
    plan = throughFile(plan, file);
    const auto own = shapesOf(plan, L"Dashed"), ofXref = shapesOf(plan, L"A|Dashed");
    EXPECT_EQ(own->fileName(), L"signs.shx");
    EXPECT_EQ(ofXref->fileName(), L"signs.shx");
    EXPECT_TRUE(ofXref->isDependent() && !own->isDependent());
  }
  EXPECT_TRUE(services.warnings.empty());
  // Two records are accepted because one of them is dependent. Adding the shapes to the drawing
  // once more is still refused.
  EXPECT_THROW(addShapeToDashed(plan), KvError_DuplicateRecordName);
}

// Fence is a linetype of the host but uses the shape record that came with A. The record must go
// into the file for the sake of Fence even where A|Dashed is left out.
TEST_F(XrefUsers, aFileOfShapesStaysForALinetypeOfTheDrawing) {
  const KvDbDatabasePtr site = newSite();
  addShapeToDashed(site);
  write("A", site);
  attachAndLoad("A");
  const KvDbObjectId shapes =
      openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"A|Dashed", database))->shapeStyleAt(0);
  const auto fence = add<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Fence");
  // The dash has to exist before index 0 can be given a shape.
  fence->setNumDashes(1);
  fence->setShapeStyleAt(0, shapes);
  fence->setShapeNumberAt(0, 7);
  database->setVISRETAIN(false); // the file then lacks the linetype of the xref
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type});
    const auto linetype = openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"Fence", read));
    EXPECT_FALSE(linetype->shapeStyleAt(0).isErased()) << type;
  }
}

// The ids come from the loaded drawing, and the text goes once into the host and once into the
// loaded drawing itself. Layer and linetype are set before the text has an owner, the text style
// after it, so both orders are covered.
TEST_F(XrefUsers, newObjectsTakeTheIdsOfAnEntityInTheXref) {
  const KvDbDatabasePtr site(block("Site")->xrefDatabase());
  for (const KvDbDatabasePtr& drawing : {database, site}) {
    const KvDbTextPtr text = KvDbText::createObject();
    EXPECT_EQ(text->setLayer(layerInSite()), eOk);
    EXPECT_EQ(text->setLinetype(site->getLinetypeByLayerId()), eOk);
    openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(text);
    text->setTextStyle(site->getTextStyleStandardId());
    EXPECT_EQ(text->layer(), L"Site|Walls");
  }
}

// Programs give a new object the layer of an entity that the user has picked.
TEST_F(XrefUsers, newObjectsKeepTheIdsOfAnEntityInTheXrefInOtherDrawings) {
  // The smart pointer keeps the loaded drawing for the whole test.
  const KvDbDatabasePtr site(block("Site")->xrefDatabase());
  const KvDbEntityPtr picked = block("Site")->newIterator()->entity();
  // The ways differ in when the text gets to know the host: when it is added, when it receives an
  // id of the host after those of Site, or through setDatabaseDefaults after data with a handle of
  // Site were attached.
  const std::function<KvDbEntityPtr()> ways[] = {
      [&]() -> KvDbEntityPtr {
        const KvDbTextPtr text = KvDbText::createObject();
        EXPECT_EQ(text->setLayer(picked->layerId()), eOk);
        EXPECT_EQ(text->setLinetype(KvDbSymUtil::getLinetypeId(L"Site|Spare", site)), eOk);
        text->setTextStyle(KvDbSymUtil::getTextStyleId(L"Site|Standard", site));
        return text;
      },
      [&]() -> KvDbEntityPtr { // it belongs to the host drawing before it is added there
        const KvDbTextPtr text = KvDbText::createObject();
        EXPECT_EQ(text->setLayer(picked->layerId()), eOk);
        text->setTextStyle(KvDbSymUtil::getTextStyleId(L"Site|Standard", site));
        EXPECT_EQ(text->setLinetype(KvDbSymUtil::getLinetypeId(L"Site|Spare", database)), eOk);
        return text;
      },
      [&]() -> KvDbEntityPtr {
        const KvDbTextPtr text = KvDbText::createObject();
        EXPECT_EQ(text->setLayer(picked->layerId()), eOk);
        text->setTextStyle(KvDbSymUtil::getTextStyleId(L"Site|Standard", site));
        site->newRegApp(L"HOST");
        const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"HOST"));
        data->setNext(KvResBuf::newRb(1005));
        // This is the handle that the layer has in Site itself, not that of its copy in the host.
        // The check below expects the data to lead to the host's layer once the text has been
        // added.
        data->next()->setHandle(KvDbSymUtil::getLayerId(L"Site|Walls", site.get()).getNonForwardedHandle());
        text->setXData(data);
        text->setDatabaseDefaults(database);
        EXPECT_EQ(text->setLinetype(L"Site|Spare"), eOk);
        return text;
      }};
  for (const auto& way : ways) {
    const KvDbTextPtr text = way();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(text);
    for (const KvDbObjectId& id : {text->layerId(), text->linetypeId(), text->textStyle()})
      EXPECT_EQ(id.originalDatabase(), database.get()) << &way - ways;
    if (text->hasXData(L"HOST")) {
      EXPECT_EQ(text->xData(L"HOST")->last()->getObjectId(database), text->layerId());
    }
    // The text is copied into a new drawing, and this in turn as a block into another. Ids differ
    // there, so the copies are compared by name; the prefixed names must survive both steps.
    const KvDbDatabasePtr part = database->wblock({text->objectId()}, {}), other = services.createDatabase();
    other->insert(L"Part", part);
    const KvDbObjectId inserted = KvDbSymUtil::getBlockId(L"Part", other);
    for (const KvDbObjectId& owner : {part->getModelSpaceId(), inserted}) {
      const KvDbTextPtr copy = openAs<KvDbBlockTableRecord>(owner)->newIterator()->entity();
      EXPECT_EQ(copy->layer(), L"Site|Walls") << &way - ways;
      EXPECT_EQ(copy->linetype(), L"Site|Spare") << &way - ways;
      EXPECT_EQ(KvDbSymUtil::getSymbolName(copy->textStyle()), L"Site|Standard") << &way - ways;
    }
  }
}

TEST_F(XrefUsers, takeAllPropertiesOfAnEntityInTheXref) {
  // The entity is opened through its id because its linetype is changed in the loop, so it must be
  // writable.
  const KvDbEntityPtr inXref = openAs<KvDbEntity>(block("Site")->newIterator()->objectId()), own = append<KvDbLine>();
  for (const KvChar* linetype : {L"ByLayer", L"Site|Spare"}) {
    EXPECT_EQ(inXref->setLinetype(linetype), eOk);
    own->setPropertiesFrom(inXref);
    for (const KvDbObjectId& id : {own->layerId(), own->linetypeId()})
      EXPECT_EQ(id.originalDatabase(), database.get()) << KvString(linetype).toUtf8();
    EXPECT_EQ(own->layer(), L"Site|Walls");
    EXPECT_EQ(own->linetype(), KvString(linetype));
  }
}

// Handles in extended data mean something only within one drawing. When a copy moves to the host,
// the handle of the layer is translated to the host's record, and the handle of the line, which
// has no counterpart there, becomes null.
TEST_F(XrefUsers, copiesOfEntitiesInTheXrefKeepWhatTheirDataReferTo) {
  const KvDbDatabasePtr site = newSite();
  const KvDbEntityPtr line =
      openAs<KvDbEntity>(openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->objectId());
  site->newRegApp(L"HOST");
  const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"HOST"));
  data->last()->setNext(KvResBuf::newRb(1005, line->layerId()));
  data->last()->setNext(KvResBuf::newRb(1005, line->objectId())); // the host drawing cannot refer to it
  line->setXData(data);
  // Writing under the same name replaces the file of the xref, so the reload brings in the line
  // with its data.
  write("Site", site);
  reload("Site");
  const KvDbEntityPtr copy = block("Site")->newIterator()->entity()->clone();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(copy);
  const KvResBufPtr kept = copy->xData(L"HOST");
  EXPECT_EQ(kept->next()->getObjectId(database), layer(L"Site|Walls")->objectId());
  EXPECT_TRUE(kept->last()->getHandle().isNull());
}

// The line stores the name of its arrow block as text and not as an id. The lookup has to add the
// prefix that the block bears at the time: Arrow leads to Site|Arrow while loaded and to
// Site$0$Arrow once bound.
TEST_F(XrefUsers, inTheXrefFindTheirArrowsByName) {
  const KvDbDatabasePtr site = newSite();
  addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"Arrow");
  const KvDbEntityPtr line = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->entity();
  EXPECT_EQ(line->upgradeOpen(), eOk);
  setDimVar(line, 5, KvResBuf::newRb(1000, KvString(L"Arrow")));
  write("Site", site);
  reload("Site");
  const KvDbEntityPtr shown = block("Site")->newIterator()->entity();
  EXPECT_EQ(KvDbSymUtil::getSymbolName(kvdbGetDimblk({}, shown)), L"Site|Arrow");
  EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk);
  const KvDbEntityPtr bound = block("Site")->newIterator()->entity();
  EXPECT_EQ(KvDbSymUtil::getSymbolName(kvdbGetDimblk({}, bound)), L"Site$0$Arrow");
}

// A block inside an xref disappears with it. Dimension settings, block references and result
// buffers of the host therefore reject its id, each with its own error.
TEST_F(XrefUsers, areRefusedWhereNothingWouldKeepTheReference) {
  const KvDbObjectId door = block("Site|Door")->objectId();
  EXPECT_THROW(database->setDimblk(door), KvError_InvalidSysvarValue);
  EXPECT_THROW(kvdbSetDimblk(append<KvDbLine>(), door), KvError_InvalidSysvarValue);
  EXPECT_LE(asserted("Invalid Execution"), 1);
  const KvDbBlockReferencePtr insert = KvDbBlockReference::createObject();
  EXPECT_EQ(insert->setLayer(layerInSite()), eOk);
  insert->setBlockTableRecord(door);
  // Setting the block reports nothing; the error comes when the reference is added to the model
  // space.
  EXPECT_EQ(errorCodeOf([&] { openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(insert); }),
            eDifferentDatabase);
  for (const int code : {330, 340, 1005})
    EXPECT_EQ(errorCodeOf([&] { KvResBuf::newRb(code, door); }), eDifferentDatabase) << code;
  const KvDbObjectId spare = KvDbSymUtil::getLinetypeId(L"Site|Spare", database);
  // A layer of the host must not depend on a linetype of the xref. The dependent layer below may,
  // since both go away together.
  EXPECT_EQ(errorCodeOf([&] { layer(L"0")->setLinetypeObjectId(spare); }), eInvalidInput);
  layer(L"Site|Walls")->setLinetypeObjectId(spare);
}

// Settings copied from the loaded drawing carry its ids. Adding the record to a table of the host
// has to replace them by ids of the host, even if the xref is unloaded between the two steps.
TEST_F(XrefUsers, canBeNewRecordsWithSettingsOfTheXref) {
  const KvDbObjectId text = KvDbSymUtil::getTextStyleId(L"Site|Standard", database);
  const auto addStyle = [&](const KvChar* name, const std::function<void()>& meanwhile) {
    const KvDbDimStyleTableRecordPtr style = KvDbDimStyleTableRecord::createObject();
    style->setName(name);
    // From here on the style holds ids of the loaded drawing, while it is not yet in any table.
    // What meanwhile does happens in just this state.
    block("Site")->xrefDatabase()->getDimstyleData(style);
    meanwhile();
    openAs<KvDbSymbolTable>(database->getDimStyleTableId())->add(style);
    return style;
  };
  const KvDbDimStyleTableRecordPtr style = addStyle(L"A", [] {});
  EXPECT_EQ(KvDbObjectId(style->dimtxsty()).originalDatabase(), database.get());
  EXPECT_EQ(KvDbObjectId(style->dimtxsty()), text);
  database->startUndoRecord(); // undo keeps the unloaded drawing
  addStyle(L"B", [&] { KvDbXRefMan::unload(block("Site")); });
  EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk);

  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(L"Axes");
  layer->setLinetypeObjectId(block("Site")->xrefDatabase()->getLinetypeContinuousId());
  openAs<KvDbSymbolTable>(database->getLayerTableId())->add(layer);
  // Continuous is not copied under a prefix, so the foreign id is replaced by the host's own
  // record.
  EXPECT_EQ(layer->linetypeObjectId(), database->getLinetypeContinuousId());
  expectSound(database);
}

TEST_F(XrefUsers, anXrefIsRemovedBeforeItsBlockIsReplaced) {
  const KvDbObjectId other = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Other");
  // Makes a fresh record for each call, because a record can be added or handed over only once.
  const auto newPlain = [] {
    const KvDbBlockTableRecordPtr plain = KvDbBlockTableRecord::createObject();
    plain->setName(L"Site");
    return plain;
  };
  // The block of the xref can be erased, exchanged from either side, handed over, overwritten or
  // replaced by cloning. In each case the layers and blocks that came with Site must go too, and
  // undo must bring them back.
  const std::function<void()> ways[] = {[&] { EXPECT_EQ(block("Site")->erase(), eOk); },
                                        [&] { block("Site")->swapIdWith(other); },
                                        [&] { block("Other")->swapIdWith(block("Site")->objectId()); },
                                        [&] { block("Site")->handOverTo(newPlain()); },
                                        [&] { block("Site")->copyFrom(block("Other")); },
                                        [&] {
                                          const KvDbDatabasePtr source = services.createDatabase();
                                          const KvDbObjectId id =
                                              openAs<KvDbSymbolTable>(source->getBlockTableId())->add(newPlain());
                                          source->wblockCloneObjects({id}, database->getBlockTableId(),
                                                                     *KvDbIdMapping::createObject(), KvDb::kDrcReplace);
                                        }};
  for (const bool usesDifferences : {false, true})
    for (const auto& way : ways) {
      SCOPED_TRACE(testing::Message() << &way - ways << usesDifferences);
      kvdbSetDiffUndoEnabled(usesDifferences);
      expectStepsUndone({way});
      EXPECT_FALSE(blocks().contains("Site|Door"));
      EXPECT_EQ(layers(), Names{});
      database->undo();
      EXPECT_EQ(shownBy(block("Site")), "Site|Walls Site|Door ");
      // The same change is repeated with the xref unloaded, when only the host's records are left
      // to remove. The next way needs it loaded, hence the load at the end.
      KvDbXRefMan::unload(block("Site"));
      expectStepsUndone({way});
      EXPECT_EQ(layers(), Names{});
      database->undo();
      EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk);
    }
  // The setting is made by a free function and not on the drawing, so it is put back for the tests
  // that follow.
  kvdbSetDiffUndoEnabled(false);
  events.vetoes = true;
  EXPECT_EQ(block("Site")->erase(), eVetoed);
}

// Replacing the block of an xref reads the rest of the drawing, while the other copies still refer to their originals.
TEST_F(XrefUsers, blocksPastedOverAnXrefLeaveTheirOriginalsAlone) {
  write("plan", database);
  database = services.readFile(pathOf("plan"), false, true);
  EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk);
  const KvDbDatabasePtr source = services.createDatabase();
  KvDbObjectIdArray pasted;
  // Door comes before Site, so its copy is already under way when Site replaces the xref and has
  // the rest of the drawing read.
  for (const KvChar* name : {L"Door", L"Site"})
    pasted.append(insert(addRecord<KvDbBlockTableRecord>(source->getBlockTableId(), name)));
  source->wblockCloneObjects(pasted, database->getModelSpaceId(), *KvDbIdMapping::createObject(), KvDb::kDrcReplace);
  expectSound(database);
  // The host goes first. If an original still referred to one of the copies, checking the source
  // would now come upon it.
  database.release();
  expectSound(source);
}

// Whether a record is dependent must not be passed on to its copies. Copying, cloning and
// wblockCloneObjects each leave a layer that the reload does not touch.
TEST_F(XrefUsers, copiesOfARecordBelongToTheHost) {
  const KvDbObjectId mine = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Mine");
  openAs<KvDbLayerTableRecord>(mine)->copyFrom(layer(L"Site|Walls"));
  // The copy goes the other way here, and Site|Walls must remain a layer of the xref. The names
  // stay with their records in both directions, as the list after the reload shows.
  layer(L"Site|Walls")->copyFrom(layer(L"Mine"));
  const KvDbLayerTableRecordPtr clone = layer(L"Site|Walls")->clone();
  clone->setName(L"New");
  openAs<KvDbSymbolTable>(database->getLayerTableId())->add(clone);
  const KvDbIdMappingPtr pairs = KvDbIdMapping::createObject();
  database->wblockCloneObjects({layer(L"Site|Walls")->objectId()}, database->getLayerTableId(), *pairs,
                               KvDb::kDrcMangleName);
  reload("Site");
  EXPECT_EQ(layers(), (Names{"$0$Site$0$Walls", "Mine", "New", "Site|Walls"}));
  // Without the prefix the layer counts as one of the host. The reload leaves Renamed alone and
  // adds a new Site|Walls.
  layer(L"Site|Walls")->setName(L"Renamed");
  reload("Site");
  EXPECT_EQ(layers(), (Names{"$0$Site$0$Walls", "Mine", "New", "Renamed", "Site|Walls"}));
  expectSound(database);
}

} // namespace
