/*
 * Binds attached drawings into the host, either a whole reference with KvDbXRefMan::bind or chosen
 * records with KvDbXRefManExt::bindRecords, and checks which names, ids and links result. The
 * fixture writes the drawing Site and attaches it; tests that need other content write it again
 * and reload. Results are compared as short texts from picture, shownBy and the recorded events.
 * Many steps run through expectStepsUndone, and several tests finish by saving the host and
 * reading it back, to show that it no longer depends on the reference.
 */
#include "DbDictionary.h"
#include "DbDimStyleTable.h"
#include "DbSortentsTable.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "TestXrefs.h"

namespace {

struct Binding : TestXrefs {
  Binding() {
    write("Site", newSite());
    attachAndLoad("Site");
    // Forgets the events of attaching and loading, so that the tests see only those of binding.
    events.heard.clear();
  }
  // Bound objects must not need the drawing of the xref any more.
  void expectStandsAlone() {
    const std::string bound = picture();
    database->clearUndo();
    // The drawing read from the file takes the place of the old one, so the second picture cannot
    // draw on anything left in memory. Ids taken before this line must not be used after it.
    database = throughFile(database, {});
    EXPECT_EQ(picture(), bound);
  }
};

TEST_F(Binding, givesNumberedNames) {
  // The host already has the first name that the layer would get, so the layer moves on to
  // Site$1$Walls. The number is chosen for each record separately: the other records still get 0.
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Site$0$Walls");
  // The colour tells the bound layer from the host's own, which stays at 7.
  layer(L"Site|Walls")->setColorIndex(5);
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }});
  EXPECT_EQ(events.heard, "start1 b0 clone b2 b3 xlate cloned b4 end ");
  EXPECT_EQ(picture(), "Site$0$Walls:7 Site$1$Walls:5 Site$0$Dashed Site$0$Spare Site$0$Standard Site$0$Standard "
                       "Site0{Site$1$Walls Site$0$Door } Site$0$Door0{Site$1$Walls } ");
  EXPECT_FALSE(layer(L"Site$1$Walls")->isDependent());
  // The block is now an ordinary one, so it has no path left that could be loaded.
  EXPECT_EQ(block("Site")->pathName(), L"");
  EXPECT_TRUE(openAs<KvDbDictionary>(database->getMLStyleDictionaryId(false))->has(L"Site$0$Standard"));
  expectStandsAlone();
}

TEST_F(Binding, asInsertedLetsTheHostsRecordsServe) {
  const KvDbObjectId dashed = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  // This block is empty and stays so. The reference's Door has content, but under the same name
  // the host's record is used, hence "Door0{}" in the picture.
  addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk); }});
  EXPECT_EQ(picture(), "Walls:1 Dashed Spare Door0{} Site0{Walls Door } ");
  // The layer comes from the reference but has to use the host's linetype, so links to replaced
  // records are redirected.
  EXPECT_EQ(layer(L"Walls")->linetypeObjectId(), dashed);
  expectStandsAlone();
}

TEST_F(Binding, unloadingABoundBlockErasesNothing) {
  EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk);
  const std::string bound = picture();
  // The block is no longer a reference, so there is nothing to unload. Treating it as one would
  // erase content that exists nowhere else.
  KvDbXRefMan::unload(block("Site"));
  EXPECT_EQ(picture(), bound);
}

TEST_F(Binding, asInsertedLeadsToTheDataOfTheHostsRecords) {
  const auto addPrice = [](const KvDbDatabasePtr& drawing) {
    return openAs(KvDbSymUtil::getLayerId(drawing, L"Walls"))->createXrecord(L"Price")->objectId();
  };
  const KvDbDatabasePtr site = newSite();
  const KvDbObjectId line = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->objectId();
  // The line refers to data that hangs on a layer, not to the layer itself. When the host's layer
  // is used instead, the link has to change over to the record with the same key there.
  EXPECT_EQ(openAs(line)->createXrecord(L"Link")->setFromRbChain(KvResBuf::newRb(340, addPrice(site))), eOk);
  write("Site", site);
  reload("Site");
  // This is the record that the link must lead to after binding; the one from the reference has no
  // place in the host.
  const KvDbObjectId price = addPrice(database);
  EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk);
  const KvDbObjectPtr bound = block("Site")->newIterator()->entity();
  // Link exists already at this point, so createXrecord is used here to get it and not to make a
  // new one.
  EXPECT_EQ(bound->createXrecord(L"Link")->rbChain()->getObjectId(database), price);
}

TEST_F(Binding, keepsTheDrawOrderAndGoesOnWithNestedOnes) {
  const KvDbDatabasePtr outer = newSite();
  attach(outer, "Site");
  // No drawing with this name is written, so this reference cannot be found. Binding goes on with
  // the others and leaves one warning.
  attach(outer, "Gone");
  {
    const auto model = openAs<KvDbBlockTableRecord>(outer->getModelSpaceId());
    // The line was the first entity and would be drawn below the references. The order set here is
    // kept in a table of its own, which must be bound along with the block.
    model->getSortentsTable()->moveToTop({model->newIterator()->objectId()});
  }
  write("Outer", outer);
  attachAndLoad("Outer");
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Outer")), eOk); }});
  EXPECT_EQ(shownBy(block("Outer")), "Outer$0$Walls Outer$0$Door Site Gone ");
  // Read from the end and in draw order, the first entity must be the line that was moved to the
  // top.
  EXPECT_TRUE(block("Outer")->newIterator(false, true, true)->entity()->isKindOf(KvDbLine::desc()));
  EXPECT_FALSE(block("Site")->isFromExternalReference());
  ASSERT_EQ(services.warnings.size(), 1u);
  EXPECT_EQ(services.warnings[0].second, L"Reference Gone not found");
}

TEST_F(Binding, bindsAnXrefOnceThatSeveralOthersContain) {
  const KvDbDatabasePtr outer = services.createDatabase();
  // Both wings contain Site, so it is reached by two paths and must not be bound a second time.
  for (const std::string name : {"East", "West"}) {
    const KvDbDatabasePtr wing = newSite();
    attach(wing, "Site");
    write(name, wing);
    attach(outer, name);
  }
  write("Outer", outer);
  attach(database, "Outer");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(KvDbXRefMan::bind(block("Outer")), eOk);
  // The bar separates a reference from its record in names that still depend on it, so none may be
  // left.
  EXPECT_EQ(picture().find('|'), std::string::npos);
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(Binding, aFailureLeavesTheReferenceAsItWas) {
  const std::string before = picture();
  // The exception comes from within an event, in the middle of the work. It must end as an error
  // code of bind, and what was done so far must be taken back.
  events.raise = [] { throw KvError(eInvalidInput); };
  events.untilThrow = 4;
  EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eInvalidInput);
  EXPECT_EQ(events.heard, "start1 b0 clone b2 b3 b5 b6 noClone aborted ");
  EXPECT_EQ(picture(), before);
  // An exception of the standard library has to be turned into an error code as well.
  events.raise = [] { throw std::bad_alloc(); };
  events.untilThrow = 3;
  EXPECT_EQ(KvDbXRefManExt::bindRecords({block("Site|Door")->objectId()}, database), eOutOfMemory);
  EXPECT_EQ(picture(), before);
}

TEST_F(Binding, aLayerAloneOutlastsReloadingAndDetaching) {
  const KvDbObjectId walls = layer(L"Site|Walls")->objectId();
  // One unsuitable id makes the whole call fail, and the good one beside it is not bound either:
  // layer 0 belongs to no reference, and a table is not a record.
  EXPECT_EQ(KvDbXRefManExt::bindRecords({walls, database->getLayerZeroId()}, database), eViewInXref);
  EXPECT_EQ(KvDbXRefManExt::bindRecords({walls, database->getLayerTableId()}, database), eInvalidInput);
  // After the layer is bound, a reload must attach the line to it again instead of bringing in
  // Site|Walls anew. Detaching then removes the rest of the reference but not this layer or the
  // linetype it uses.
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefManExt::bindRecords({walls}, database), eOk); },
                     [&] {
                       reload("Site");
                       EXPECT_EQ(shownBy(block("Site")), "Site$0$Walls Site|Door ");
                     },
                     [&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); }});
  EXPECT_EQ(picture(), "Site$0$Walls:1 Site$0$Dashed ");
  // The dependent record itself was turned into the bound one, so ids that pointed to it remain
  // valid.
  EXPECT_EQ(layer(L"Site$0$Walls")->objectId(), walls);
}

TEST_F(Binding, aBlockTakesItsLayersAlongOnce) {
  // The layer is listed and is also used inside the block, so it comes up twice. A second binding
  // would show as Site$1$Walls.
  const KvDbObjectIdArray ids{layer(L"Site|Walls")->objectId(), block("Site|Door")->objectId()};
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefManExt::bindRecords(ids, database), eOk); }});
  EXPECT_EQ(events.heard, "clone b7 b3 b8 b3 xlate cloned ");
  EXPECT_EQ(layers(), Names{"Site$0$Walls"});
  EXPECT_EQ(shownBy(block("Site")), "Site$0$Walls Site$0$Door ");
  // Binding the rest must find the block that is already bound. A second copy would appear in the
  // list of blocks with another number.
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }});
  EXPECT_EQ(blocks(), (Names{"Site", "Site$0$Door"}));
  expectStandsAlone();
}

TEST_F(Binding, bindsALinetypeOfAnotherReferenceOnce) {
  write("Plans", newSite());
  attachAndLoad("Plans");
  const KvDbObjectId dashed = KvDbSymUtil::getLinetypeId(L"Plans|Dashed", database);
  // The layer of one reference now depends on a linetype of another, which has to be bound early
  // so that Site can stand alone.
  layer(L"Site|Walls")->setLinetypeObjectId(dashed);
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }, [&] { reload("Plans"); },
                     [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Plans")), eOk); }});
  // Reloading and binding Plans has not produced a second Dashed: the linetype bound with Site is
  // used by both layers, still under the id it had at the start.
  EXPECT_EQ(linetypes(), (Names{"Plans$0$Dashed", "Plans$0$Spare", "Site$0$Dashed", "Site$0$Spare"}));
  for (const KvChar* name : {L"Site$0$Walls", L"Plans$0$Walls"}) EXPECT_EQ(layer(name)->linetypeObjectId(), dashed);
  expectStandsAlone();
}

TEST_F(Binding, bringsADimensionStyleWhoseCopyHasBeenErasedWithItsArrowhead) {
  const KvDbDatabasePtr site = newSite();
  const KvDbObjectId arrow = addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"Arrow");
  // The arrowhead has a line of its own, so the test can tell a full copy of the block from an
  // empty one.
  openAs<KvDbBlockTableRecord>(arrow)->appendKvDbEntity(KvDbLine::createObject());
  add<KvDbDimStyleTableRecord>(site->getDimStyleTableId(), L"Dims")->setDimblk(arrow);
  insert(arrow);
  write("Site", site);
  reload("Site");
  for (const bool asInserted : {false, true}) {
    // The erasures and the binding form one step, which undo takes back at the end of the round,
    // so the second way of binding starts from the same state.
    database->startUndoRecord();
    // The copies in the host are erased, so binding has to fetch both the style and its arrowhead
    // from the reference again.
    EXPECT_EQ(openAs(KvDbSymUtil::getDimStyleId(L"Site|Dims", database))->erase(), eOk);
    EXPECT_EQ(block("Site|Arrow")->erase(), eOk);
    EXPECT_EQ(KvDbXRefMan::bind(block("Site"), asInserted), eOk);
    const KvString prefix(asInserted ? L"" : L"Site$0$");
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
      const KvDbDatabasePtr read = throughFile(database, {type});
      const KvDbObjectId copy = KvDbSymUtil::getBlockId(prefix + L"Arrow", read);
      EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(copy)), "0 ") << type;
      // The style must point to the block found by name in the same drawing. A link to the erased
      // copy would not survive the file.
      EXPECT_EQ(openAs<KvDbDimStyleTableRecord>(KvDbSymUtil::getDimStyleId(prefix + L"Dims", read))->dimblk(), copy);
    }
    database->undo();
  }
}

// Only dictionaries are merged.
TEST_F(Binding, keepsNamedObjectsBesideThoseOfTheHost) {
  // Makes Root either a record directly or a dictionary with the record Style in it, and returns
  // the id of the record in both cases, so that the line can link to it.
  const auto addRoot = [](const KvDbDatabase* drawing, bool asDictionary, const KvChar* text) {
    KvDbDictionaryPtr dictionary = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId());
    if (asDictionary) dictionary = openAs<KvDbDictionary>(dictionary->setAt(L"Root", KvDbDictionary::createObject()));
    const KvDbXrecordPtr data = KvDbXrecord::createObject();
    const KvDbObjectId id = dictionary->setAt(asDictionary ? L"Style" : L"Root", data);
    EXPECT_EQ(data->setFromRbChain(KvResBuf::newRb(1, text)), eOk);
    return id;
  };
  // Follows the link of the line to its record, then climbs from owner to owner up to the root
  // dictionary, putting each name in front. A result like "/Root/Site$0$Style: xref" tells both
  // the place and whose text was reached.
  const auto found = [](KvDbDatabase* drawing) { // by the line in the bound block
    const auto bound = openAs<KvDbBlockTableRecord>(KvDbSymUtil::getBlockId(L"Site", drawing));
    const KvResBufPtr link = bound->newIterator()->entity()->createXrecord(L"Link")->rbChain();
    const KvDbXrecordPtr data = link->getObjectId(drawing).safeOpenObject();
    KvString place = L": " + data->rbChain()->getString();
    for (KvDbObjectId id = data->objectId(); id != drawing->getNamedObjectsDictionaryId(); id = id->ownerId())
      place = L"/" + openAs<KvDbDictionary>(id->ownerId())->nameAt(id) + place;
    return place.toUtf8();
  };
  // If both sides have a dictionary, the two become one Root and only the entry gets a prefix. If
  // either side has a plain record there, the whole Root of the reference is kept beside the
  // host's under a new name. Bound as inserted, the host's record is used and the link leads to
  // its text.
  const std::tuple<bool, bool, bool, std::string> cases[] = {
      // whether the host and the xref have dictionaries, and whether it is bound as inserted
      {false, false, false, "/Site$0$Root: xref"},
      {true, false, false, "/Site$0$Root: xref"},
      {false, true, false, "/Site$0$Root/Style: xref"},
      {true, true, false, "/Root/Site$0$Style: xref"},
      {false, false, true, "/Root: host"}};
  for (const auto& [hostHasDictionary, xrefHasDictionary, asInserted, expected] : cases) {
    SCOPED_TRACE(expected);
    const KvDbDatabasePtr site = newSite();
    const KvDbObjectPtr line = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->entity();
    const KvDbObjectId root = addRoot(site, xrefHasDictionary, L"xref");
    EXPECT_EQ(openAs(line->objectId())->createXrecord(L"Link")->setFromRbChain(KvResBuf::newRb(340, root)), eOk);
    write("Site", site);
    reload("Site");
    // The host's Root is added inside the step that is undone below, so each case starts with a
    // host without one.
    database->startUndoRecord();
    addRoot(database, hostHasDictionary, L"host");
    EXPECT_EQ(KvDbXRefMan::bind(block("Site"), asInserted), eOk);
    EXPECT_EQ(found(database), expected);
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
      EXPECT_EQ(found(throughFile(database, {type})), expected);
    database->undo();
  }
}

TEST_F(Binding, keepsNamedObjectsThatLayersNeedToo) {
  const KvDbDatabasePtr site = newSite();
  const KvDbXrecordPtr root = KvDbXrecord::createObject();
  // Root owns the second record, which is in no dictionary. The line links to the owned record and
  // the layer to its owner, so the same pair is needed from two sides.
  const KvDbObjectId rootId = openAs<KvDbDictionary>(site->getNamedObjectsDictionaryId())->setAt(L"Root", root),
                     style = site->addKvDbObject(KvDbXrecord::createObject(), rootId),
                     line = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->objectId();
  EXPECT_EQ(root->setFromRbChain(KvResBuf::newRb(360, style)), eOk);
  for (const auto& [from, to] : {std::pair(line, style), {KvDbSymUtil::getLayerId(site, L"Walls"), rootId}})
    EXPECT_EQ(openAs(from)->createXrecord(L"Link")->setFromRbChain(KvResBuf::newRb(340, to)), eOk);
  write("Site", site);
  reload("Site"); // copies it with the layer
  reload("Site"); // the host drawing has it now
  const KvDbDatabasePtr loaded(block("Site")->xrefDatabase());
  // Copying for the layer must not take Root away from the loaded drawing: its dictionary still
  // has to lead to a record of its own.
  EXPECT_EQ(openAs<KvDbDictionary>(loaded->getNamedObjectsDictionaryId())->getAt(L"Root", KvDb::kForRead)->database(),
            loaded);
  EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk);
  const KvResBufPtr link = block("Site")->newIterator()->entity()->createXrecord(L"Link")->rbChain();
  // The link leads to the owned record, whose owner must be the Root that binding entered in the
  // host's dictionary. A separate copy made for the layer would have no name there.
  const KvDbObjectId bound = link->getObjectId(database)->ownerId();
  EXPECT_EQ(openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->nameAt(bound), L"Site$0$Root");
  expectSound(database);
}

} // namespace
