// A block that is placed several times is edited where one of its references stands.
#include "DbDwgClassMap.h"
#include "DbNames.h"
#include "DbObjectOverrule.h"
#include "DbObjectReactor.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseLongTransactionPE.h"
#include "DbSortentsTable.h"
#include "DbSymUtl.h"
#include "Files.h"
#include "Growth.h"
#include "PagesInMemory.h"
#include "TestEdits.h"

namespace {

// Entities of a block are checked out as copies into a space, changed there, and checked in again
// or given up. The fixture prepares a door block with a line and an attribute definition, and ten
// references to it. The tests start an edit with checkOut() or expectCheckedOut(), reach the
// copies through copyOf() and openCopy(), and end it with checkIn() or abortLongTransaction(),
// mostly through the shared member edit. Images of the drawing taken before or during an edit
// serve as the expectation after undo, failure or giving up. The recorder events logs the
// notifications and can also throw, veto or change the selection.
class Edit : public TestEdits {
protected:
  Edit() {
    line = entitiesOf(door)[0];
    addDefinition(L"NUMBER");
    definition = entitiesOf(door)[1];
    // Reference i stands at x = 100 * i, so positions from 0 to 900 tell the references apart even
    // in a copy of the drawing.
    for (int i = 0; i < 10; ++i) placed.push_back(place(door, {100.0 * i, 0, 0})->objectId());
    // Keeps the preparation out of the undo record of the test, so that an undo does not take the
    // references away.
    database->startUndoRecord();
  }
  static KvGePoint3d endOf(const KvDbObjectId& id) { return openAs<KvDbLine>(id, KvDb::kForRead)->endPoint(); }
  // The order of the result matters: tests compare it after entities have been moved to the top or
  // bottom.
  static std::vector<KvDbObjectId> drawnIn(const KvDbObjectId& block) {
    std::vector<KvDbObjectId> ids;
    for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->ids(true, true, true))
      ids.push_back(id);
    return ids;
  }

  KvDbObjectId line, definition;
  Ids placed;
};

TEST_F(Edit, allReferencesShowTheEditedDoor) {
  std::vector<DrawingImage> states{DrawingImage(database)};
  // Each step gets an undo record of its own and adds the image of its result, so states[i] is the
  // drawing after i steps.
  const auto step = [&](const std::function<void()>& work) {
    database->startUndoRecord();
    work();
    states.emplace_back(database);
  };
  KvDbObjectId added;
  step([&] { expectCheckedOut(entitiesOf(door), placed[3]); });
  // The original stays in its block and is merely hidden while its copy is edited.
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kInvisible);
  EXPECT_EQ(openAs<KvDbEntity>(placed[3])->layer(), L"0-RefEdit0");
  step([&] {
    openCopy<KvDbLine>(line)->setEndPoint({12, 5, 0});
    // Drawn straight into the space, without a call of addToWorkSet(); the edit has to notice it
    // by itself.
    added = addLine(space(), {10, 0, 0}, {11, 0, 0});
  });
  EXPECT_TRUE(current()->workSetHas(added));
  step([&] { EXPECT_EQ(checkIn(), eOk); });
  EXPECT_EQ(events.heard, "out isOut in isIn ");
  const KvDbObjectIdArray content = entitiesOf(door);
  EXPECT_EQ(content.size(), 3u);
  // The originals keep their ids and places and take over the content of their copies, while the
  // new line is put at the end.
  EXPECT_EQ(content[0], line);
  EXPECT_EQ(content[1], definition);
  EXPECT_EQ(endOf(line), KvGePoint3d(12, 5, 0));
  // The end point comes back unchanged although the reference stands at x = 300: a check-in does
  // not convert coordinates.
  EXPECT_EQ(endOf(content[2]), KvGePoint3d(11, 0, 0));
  // Neither the copies nor the added line remain in the space, just the ten references.
  EXPECT_EQ(entitiesOf(space()).size(), placed.size());
  EXPECT_EQ(openAs<KvDbEntity>(placed[3])->layer(), L"0");
  EXPECT_FALSE(KvDbSymUtil::getLayerId(L"0-RefEdit0", database.get()).isValid());
  EXPECT_TRUE(edits->currentLongTransaction(database).isNull());
  // With four states the loop compares 2, 1 and 0; the last state is where the undoing starts.
  for (size_t i = states.size() - 1; i-- > 0;) {
    database->undo();
    EXPECT_TRUE(sameDrawings(states[i], DrawingImage(database))) << "undone to " << i;
  }
  for (size_t i = 1; i < states.size(); ++i) {
    database->redo();
    EXPECT_TRUE(sameDrawings(states[i], DrawingImage(database))) << "redone to " << i;
  }
}

// The references of the block are edited themselves: what they own and what refers to them stays in place.
TEST_F(Edit, attributesReactorsAndDictionariesKeepTheirIds) {
  const KvDbObjectId room = addBlock(L"Room");
  const KvDbBlockReferencePtr inside = place(door, {5, 0, 0}, room);
  const KvDbObjectId reference = inside->objectId(), attribute = attributesOf(inside)[0]->objectId(),
                     watched = addLine(room, {}, {1, 1, 0});
  inside->createExtensionDictionary();
  const KvDbObjectId dictionary = inside->extensionDictionary();
  inside->addPersistentReactor(watched);                              // inside the block
  openAs(watched)->addPersistentReactor(database->getLayerTableId()); // outside
  const DrawingImage before(database);
  // Taken before the edit, to show later that the door is still used by the same references.
  const Ids users = usersOf(door);
  database->startUndoRecord();
  expectCheckedOut(entitiesOf(room), placed[0]);
  // The attribute was not in the list of entities, but it is copied along with the reference that
  // owns it.
  EXPECT_NE(copyOf(attribute), attribute);
  openCopy<KvDbAttribute>(attribute)->setTextString(L"12");
  const DrawingImage edited(database);
  // Aborting the transaction has to bring back the running edit, copies included, or the second
  // check-in below could not succeed.
  database->startTransaction();
  EXPECT_EQ(checkIn(), eOk);
  database->abortTransaction();
  EXPECT_TRUE(isAsIn(edited));
  EXPECT_EQ(checkIn(), eOk);
  EXPECT_EQ(attributesOf(openAs<KvDbBlockReference>(reference))[0]->textString(), L"12");
  // Once the text is set back, nothing else may differ from the drawing before the edit, neither
  // ids nor reactors nor dictionaries.
  openAs<KvDbAttribute>(attribute)->setTextString(L"HH");
  EXPECT_TRUE(isAsIn(before));
  EXPECT_EQ(openAs(reference)->extensionDictionary(), dictionary);
  // The order of the users may change, their ids may not.
  EXPECT_TRUE(std::ranges::is_permutation(usersOf(door), users));
  // Takes back everything since the undo record above, from the check-out to the change of the
  // text; the reference must not end up with two attributes or none.
  database->undo();
  EXPECT_EQ(attributesOf(openAs<KvDbBlockReference>(reference)).size(), 1u);
}

TEST_F(Edit, attributesCanGoToAnotherReference) {
  const KvDbObjectId room = addBlock(L"Room");
  KvDbObjectId references[2], attributes[2];
  for (int i = 0; i < 2; ++i) {
    const KvDbBlockReferencePtr inside = place(door, {}, room);
    references[i] = inside->objectId();
    attributes[i] = attributesOf(inside)[0]->objectId();
  }
  // The first round moves attribute 1 to reference 0, which then has two while reference 1 has
  // none. The second moves attribute 0 to reference 1, so that each has one again, but swapped.
  for (const int to : {0, 1}) { // both attributes
    expectCheckedOut(entitiesOf(room), placed[0]);
    const auto attribute = openCopy<KvDbAttribute>(attributes[1 - to]);
    // Both the attribute and its new owner are copies here; the check-in has to translate this
    // ownership to the originals.
    attribute->setOwnerId(copyOf(references[to]));
    openCopy<KvDbBlockReference>(references[to])->appendAttribute(attribute);
    EXPECT_EQ(checkIn(), eOk);
    EXPECT_EQ(attributes[1 - to]->ownerId(), references[to]);
    EXPECT_EQ(attributesOf(openAs<KvDbBlockReference>(references[to])).size(), to == 0 ? 2u : 1u);
    EXPECT_EQ(attributesOf(openAs<KvDbBlockReference>(references[1 - to])).size(), to == 0 ? 0u : 1u);
  }
}

TEST_F(Edit, linksThatAreMadeMeanwhileLeadToTheEditedBlock) {
  const KvDbObjectId second = addLine(door, {}, {1, 1, 0}), third = addLine(door, {}, {2, 2, 0});
  // Made before the check-out and between originals, so it must come through the check-in
  // unchanged.
  link(third, line);
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvDbObjectId added = addLine(space(), {}, {3, 3, 0});
  // The three links form a ring through two copies and a new line, so no order of replacing them
  // has all targets ready beforehand.
  link(copyOf(line), copyOf(second));
  link(copyOf(second), added);
  link(added, copyOf(line));
  EXPECT_EQ(checkIn(), eOk);
  // The id is read from the link, because the line that arrives in the door need not have the id
  // of the one that was drawn.
  const KvDbObjectId addition = linkOf(second);
  EXPECT_EQ(linkOf(line), second);
  EXPECT_EQ(linkOf(third), line);
  EXPECT_EQ(addition->ownerId(), door);
  EXPECT_EQ(linkOf(addition), line);
}

TEST_F(Edit, transientReactorsWatchTheOriginalThroughoutUndoAndRedo) {
  const auto reactor = KvRxObjectImpl<KvDbObjectReactor>::createObject();
  openAs(line)->addReactor(reactor);
  // Exactly one reactor is expected, so a registration that is lost fails the test just as one
  // that is doubled.
  const auto expectWatched = [&](const char* when) {
    const auto found = openAs(line, KvDb::kForRead)->getTransientReactors();
    EXPECT_TRUE(found.size() == 1 && found[0] == reactor) << when;
  };
  expectCheckedOut(entitiesOf(door), placed[0]);
  // Lets the check-in fail at its last notification, when the originals have already been dealt
  // with and must be restored together with their reactors.
  events.throwsAt = "isIn";
  EXPECT_EQ(checkIn(), eWriteFailed);
  expectWatched("after a failure");
  events.throwsAt.clear();
  // Limits the undo below to the check-in; the edit itself goes on after it.
  database->startUndoRecord();
  EXPECT_EQ(checkIn(), eOk);
  expectWatched("after the check-in");
  database->undo();
  expectWatched("undone");
  database->redo();
  expectWatched("redone");
}

TEST_F(Edit, givingUpLeavesTheDrawingAsItWas) {
  const KvDbObjectId doors = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Doors");
  EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(doors), eOk);
  openAs<KvDbBlockTableRecord>(space())->getSortentsTable()->moveToTop({placed[0]});
  // Within the door the line is now drawn after the definition, the reverse of the order in which
  // they were created.
  openAs<KvDbBlockTableRecord>(door)->getSortentsTable()->moveToTop({line});
  // An edit hides the originals itself, so giving up must not simply make them visible: this one
  // was invisible before.
  EXPECT_EQ(openAs<KvDbEntity>(definition)->setVisibility(KvDb::kInvisible), eOk);
  const std::vector<KvDbObjectId> drawn = drawnIn(space());
  const DrawingImage before(database);
  expectCheckedOut(entitiesOf(door), placed[3]);
  std::vector<KvDbObjectId> during = drawnIn(space());
  // Of the twelve entities drawn, the ten references come first, then the two copies.
  EXPECT_EQ(during[during.size() - 2], copyOf(definition)); // in the order of the originals
  EXPECT_EQ(during.back(), copyOf(line));
  // Cuts off the copies; the order of the references must not have changed.
  during.resize(drawn.size());
  EXPECT_EQ(during, drawn);
  // This and the next two changes touch the draw order, the space and a copy, and giving up has to
  // take back all of them.
  openAs<KvDbBlockTableRecord>(space())->getSortentsTable()->moveToBottom({copyOf(line)});
  addLine(space(), {}, {1, 0, 0});
  EXPECT_EQ(openCopy<KvDbEntity>(definition)->erase(), eOk);
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_EQ(events.heard, "out isOut aborted ");
  EXPECT_TRUE(isAsIn(before));
}

TEST_F(Edit, whatIsErasedOrRemovedLeavesTheBlock) {
  const KvDbObjectId third = addLine(door, {}, {3, 0, 0}), fourth = addLine(door, {}, {4, 0, 0});
  expectCheckedOut(entitiesOf(door));
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kVisible); // without a reference nothing is hidden
  // The ids are kept now, since the copies are to be examined after the edit has ended.
  const KvDbObjectId removed = copyOf(third), returned = copyOf(fourth);
  EXPECT_EQ(openCopy<KvDbEntity>(line)->erase(), eOk);
  for (const KvDbObjectId& id : {removed, returned}) EXPECT_EQ(current()->removeFromWorkSet(id), eOk);
  EXPECT_FALSE(current()->workSetHas(returned));
  // With true, entities that were removed from the set are found as well.
  EXPECT_TRUE(current()->workSetHas(returned, true));
  EXPECT_EQ(current()->addToWorkSet(returned), eOk);
  EXPECT_EQ(checkIn(), eOk);
  // The line is gone because its copy was erased, the third because its copy was removed; the
  // fourth is back in the set in time.
  EXPECT_EQ(entitiesOf(door), (KvDbObjectIdArray{definition, fourth}));
  // A removed copy stays in the space as an ordinary entity, whereas one that is checked in is
  // erased there.
  EXPECT_FALSE(removed.isErased());
  EXPECT_TRUE(returned.isErased());
}

// Users make a new block of some copies.
TEST_F(Edit, copiesCanMoveToAnotherBlock) {
  const KvDbObjectId leaf = addBlock(L"Leaf");
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvDbObjectId moved = copyOf(line);
  // The copy leaves the space for another block while it still belongs to the edit.
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(leaf)->assumeOwnershipOf({moved}), eOk);
  // The new reference joins the edit and so arrives in the door, in place of the line.
  place(leaf);
  EXPECT_EQ(checkIn(), eOk);
  // The check-in leaves the moved copy alone: it keeps its id and is not put back into the door.
  EXPECT_EQ(entitiesOf(leaf), KvDbObjectIdArray{moved});
  const KvDbObjectIdArray content = entitiesOf(door);
  ASSERT_EQ(content.size(), 2u);
  EXPECT_EQ(content[0], definition);
  EXPECT_EQ(openAs<KvDbBlockReference>(content[1])->blockTableRecord(), leaf);
}

TEST_F(Edit, originalsThatCannotBeReplacedStay) {
  // Refuses to clone, so that the check-in gets no replacement for the line.
  struct NoCopies : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvDbObjectPtr deepClone(const KvDbObject*, KvDbIdMapping&, KvDbObject*, bool) override { return nullptr; }
  } overrule;
  const DrawingImage before(database);
  expectCheckedOut(entitiesOf(door), placed[0]);
  // Added after the check-out, which needs clones itself to make the copies.
  KvRxOverrule::addOverrule(KvDbLine::desc(), &overrule, KvRx::kObjectOverrule);
  KvRxOverrule::s_bIsOverruling = true;
  EXPECT_EQ(checkIn(), eOk);
  // The switch is static and the overrule a local object, so both have to be withdrawn before the
  // test ends.
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(KvDbLine::desc(), &overrule, KvRx::kObjectOverrule);
  // The check-in succeeds all the same; the line that could not be replaced stays as it was and is
  // visible again.
  EXPECT_TRUE(isAsIn(before));
}

TEST_F(Edit, reactorsCannotEndTheEditOfWhichTheyAreNotified) {
  // Tries to end the edit from within each of three notifications, in both ways, and collects the
  // results.
  struct Ender : KvStaticRxObject<KvApLongTransactionReactor> {
    void end(const KvDbLongTransaction& transaction) {
      const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
      results.insert(kvapLongTransactionManager()->checkIn(transaction.objectId(), *refused));
      results.insert(kvapLongTransactionManager()->abortLongTransaction(transaction.objectId()));
    }
    void endCheckOut(KvDbLongTransaction& transaction) override { end(transaction); }
    void beginCheckIn(KvDbLongTransaction& transaction) override { end(transaction); }
    void abortLongTransaction(KvDbLongTransaction& transaction) override { end(transaction); }
    std::set<KvResult> results;
  } ender;
  edits->addReactor(&ender);
  // The first edit covers the notifications of check-out and check-in, the second that of giving
  // up.
  expectCheckedOut(entitiesOf(door), placed[0]);
  EXPECT_EQ(checkIn(), eOk);
  expectCheckedOut(entitiesOf(door), placed[0]);
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  edits->removeReactor(&ender);
  // A set with one element shows that all the attempts were refused for the same reason.
  EXPECT_EQ(ender.results, std::set<KvResult>{eNotApplicable});
  EXPECT_EQ(entitiesOf(door), (KvDbObjectIdArray{line, definition}));
}

TEST_F(Edit, aFailureAtAnyPointLeavesTheEditAsItWas) {
  const DrawingImage before(database);
  // A failed check-out still fills in edit, but the transaction it names is erased and the drawing
  // is as before.
  for (const char* event : {"out", "isOut"}) {
    events.throwsAt = event;
    EXPECT_EQ(checkOut(entitiesOf(door), placed[0]), eWriteFailed);
    EXPECT_TRUE(edit.isErased());
    EXPECT_TRUE(isAsIn(before)) << event;
  }
  events.throwsAt.clear();
  events.vetoes = true;
  EXPECT_EQ(checkOut(entitiesOf(door), placed[0]), eVetoed);
  // Three attempts are heard: a throw at "out", a throw at "isOut" and the veto. Each is followed
  // by "aborted", so reactors can drop what they have begun. The exchange also empties the log.
  EXPECT_EQ(std::exchange(events.heard, ""), "out aborted out isOut aborted out aborted ");
  events.vetoes = false;
  expectCheckedOut(entitiesOf(door), placed[0]);
  openCopy<KvDbLine>(line)->setEndPoint({12, 5, 0});
  const DrawingImage during(database);
  // Unlike a failed check-out, a failed check-in does not end the edit: the changed copy remains
  // and still leads to its original.
  for (const char* event : {"in", "isIn"}) {
    events.throwsAt = event;
    EXPECT_EQ(checkIn(), eWriteFailed);
    EXPECT_TRUE(isAsIn(during)) << event;
    EXPECT_EQ(current()->originObject(copyOf(line)), line);
  }
  events.throwsAt = "aborted";                                // is ignored
  const KvDbObjectId added = addLine(space(), {}, {1, 0, 0}); // still joins the edit
  EXPECT_TRUE(current()->workSetHas(added));
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_TRUE(isAsIn(before));
}

TEST_F(Edit, refusals) {
  const KvDbObjectId foreign = addLine(space(), {}, {1, 0, 0});
  const DrawingImage before(database);
  KvDbObjectIdArray ids = entitiesOf(door);
  // The null id stands for the space, so there is no place for the copies.
  EXPECT_EQ(edits->checkOut(edit, ids, {}, *refused), eInvalidInput);
  EXPECT_EQ(checkOut({}), eInvalidInput);
  // A null id alone selects nothing, though a null id may stand between others, as
  // chosenEntitiesCanStayWhereTheyAre shows.
  EXPECT_EQ(checkOut({KvDbObjectId()}), eInvalidInput);
  EXPECT_EQ(checkOut({line, foreign}), eInvalidOwner);
  // The temporary database lives until the end of this statement, long enough for its model space
  // id to be used.
  EXPECT_EQ(checkOut({line}, services.createDatabase()->getModelSpaceId()), eDifferentDatabase);
  // An attribute is owned by its reference and not by a block, so it cannot be checked out by
  // itself.
  EXPECT_EQ(checkOut({attributesOf(openAs<KvDbBlockReference>(placed[0]))[0]->objectId()}), eInvalidOwner);
  EXPECT_THROW((void)checkOut({door}), KvError_NotThatKindOfClass);
  // A reactor may change the selection, hence the owners have to be checked after the notification
  // and not just before it.
  events.choose = [&](KvDbObjectIdArray& ids) { ids.append(foreign); };
  EXPECT_EQ(checkOut({line}), eInvalidOwner);
  events.choose = [](KvDbObjectIdArray&) {};
  // A transaction object that lies in the database but was never begun by a check-out.
  const KvDbObjectId fromFile = database->addKvDbObject(KvDbLongTransaction::createObject());
  // No edit is running here, so not one of these ids may be accepted; which error is returned does
  // not matter.
  for (const KvDbObjectId& none : {KvDbObjectId(), edit, fromFile, door}) {
    EXPECT_NE(edits->checkIn(none, *refused), eOk);
    EXPECT_NE(edits->abortLongTransaction(none), eOk);
  }
  EXPECT_TRUE(isAsIn(before));
}

TEST_F(Edit, entitiesOfFilteredClassesAreNamed) {
  EXPECT_EQ(edits->addClassFilter(nullptr), eNullObject);
  // The class of all entities is refused as a filter.
  EXPECT_EQ(edits->addClassFilter(KvDbEntity::desc()), eWrongType);
  // Proxies are filtered without having been added.
  EXPECT_TRUE(edits->isFiltered(kvdbDwgClassMapDesc(kProxyEntityClass)));
  EXPECT_FALSE(edits->isFiltered(KvDbLine::desc()));
  const KvDbObjectId room = addBlock(L"Room"), wall = addLine(room, {}, {1, 0, 0}),
                     grid = place<KvDbMInsertBlock>(door, {}, room)->objectId();
  EXPECT_EQ(edits->addClassFilter(KvDbBlockReference::desc()), eOk); // applies to derived classes too
  EXPECT_EQ(checkOut(entitiesOf(room)), eFilteredClass);
  // A lookup fills in the value of the pair. The map names just the entities that stood in the
  // way, with a null id as their counterpart.
  KvDbIdPair ofWall(wall), ofGrid(grid);
  EXPECT_FALSE(refused->lookup(ofWall));
  EXPECT_TRUE(refused->lookup(ofGrid) && ofGrid.value().isNull());
  // The wall alone can be checked out, so the refusal was due to the grid.
  EXPECT_EQ(checkOut({wall}), eOk);
}

TEST_F(Edit, aBlockIsNotPutIntoItself) {
  const KvDbObjectId house = addBlock(L"House");
  // The house contains the door, so a house within the door would close a circle by a detour.
  place(door, {}, house);
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvDbBlockReferencePtr direct = place(door), indirect = place(house), harmless = place(addBlock(L"Empty"));
  // Both would make the door contain itself, the one at once and the other through the house.
  for (const KvDbBlockReferencePtr& each : {direct, indirect})
    EXPECT_EQ(current()->addToWorkSet(each->objectId()), eBlockConflict);
  EXPECT_EQ(current()->addToWorkSet(harmless->objectId()), eOk);
  // The set was in order when the reference joined it, but its block is exchanged afterwards, so
  // the check-in has to look for circles again.
  harmless->setBlockTableRecord(house);
  EXPECT_EQ(checkIn(), eBlockConflict);
  // The refused check-in has left the edit running; with a harmless block it can be repeated.
  harmless->setBlockTableRecord(addBlock(L"Other"));
  EXPECT_EQ(checkIn(), eOk);
  // What was not let into the set stays in the space when the edit ends.
  EXPECT_FALSE(direct->isErased());
  EXPECT_EQ(entitiesOf(door).size(), 3u);
}

TEST_F(Edit, addingManyReferencesIsNotQuadratic) {
  int numBlocks = 0;
  EXPECT_TRUE(isNotQuadratic(4000, [&](int n) {
    // The measured function may run several times in the same drawing, so the counter keeps the
    // names apart.
    const auto newBlock = [&] { return addBlock(KvString().format(L"Block%d", ++numBlocks)); };
    const KvDbObjectId gate = newBlock(), bar = addLine(gate, {}, {1, 0, 0}), window = newBlock();
    // References to the edited block itself, which a naive search for circles might visit again
    // for each addition below.
    for (int i = 0; i < n; ++i) place(gate);
    expectCheckedOut({bar});
    // Each of these is added during the edit, and the cost of one must not grow with the number of
    // references there already.
    for (int i = 0; i < n; ++i) place(window);
    EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  }));
}

TEST_F(Edit, onlyTheTemporaryLayerGoes) {
  services.setHonourLockedLayer(true);
  const KvDbObjectId walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
  EXPECT_EQ(openAs<KvDbEntity>(placed[0])->setLayer(walls), eOk);
  // Occupies the name that the temporary layer would get first, so the edit has to take the next
  // number.
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls-RefEdit0");
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvDbObjectId temporary = KvDbSymUtil::getLayerId(L"Walls-RefEdit1", database.get());
  EXPECT_EQ(openAs<KvDbEntity>(placed[0], KvDb::kForRead)->layerId(), temporary);
  KvDbObjectPtr locked;
  // The temporary layer is locked, which keeps the reference from being changed during the edit.
  EXPECT_EQ(placed[0].openObject(locked, KvDb::kForWrite), eOnLockedLayer);
  // Another entity and the current layer are put on the temporary layer as well. When it is
  // erased, both have to move to the layer of the reference, or they would point to an erased one.
  EXPECT_EQ(openAs<KvDbEntity>(placed[1])->setLayer(temporary), eOk);
  database->setCLAYER(temporary);
  EXPECT_EQ(checkIn(), eOk);
  EXPECT_TRUE(temporary.isErased());
  EXPECT_EQ(database->getCLAYER(), walls);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(openAs<KvDbEntity>(placed[i])->layerId(), walls);
}

TEST_F(Edit, theReferenceGetsItsLayerBackIfTheTemporaryOneIsErased) {
  const KvDbObjectId walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
  EXPECT_EQ(openAs<KvDbEntity>(placed[0])->setLayer(walls), eOk);
  expectCheckedOut(entitiesOf(door), placed[0]);
  // The temporary layer goes before the check-in, so the old layer cannot be found by way of it.
  EXPECT_EQ(openAs(openAs<KvDbEntity>(placed[0], KvDb::kForRead)->layerId())->erase(), eOk);
  EXPECT_EQ(checkIn(), eOk);
  EXPECT_EQ(openAs<KvDbEntity>(placed[0])->layerId(), walls);
}

// A second edit begins while the first one goes on, in the same space. They end in any order.
TEST_F(Edit, editsCanOverlap) {
  openAs<KvDbBlockTableRecord>(space())->getSortentsTable()->moveToTop({placed[0]});
  const KvDbObjectId window = addBlock(L"Window"), pane = addLine(window, {}, {1, 0, 0});
  const DrawingImage before(database);
  // First the later edit ends before the earlier one, then the other way round.
  for (const bool endsFirstOneFirst : {false, true}) {
    expectCheckedOut(entitiesOf(door), placed[0]);
    const KvDbObjectId first = edit;
    // A check-out that is vetoed must not take the place of the running edit as the current one.
    events.vetoes = true;
    EXPECT_EQ(checkOut({pane}), eVetoed);
    events.vetoes = false;
    EXPECT_EQ(edits->currentLongTransaction(database), first);
    expectCheckedOut({pane});
    const KvDbObjectId second = edit, added = addLine(space(), {}, {2, 0, 0});
    EXPECT_EQ(edits->currentLongTransaction(database), second);
    // A new entity joins just the current edit; true makes sure that it is not among the removed
    // ones of the first either.
    EXPECT_FALSE(openAs<KvDbLongTransaction>(first)->workSetHas(added, true));
    EXPECT_EQ(edits->abortLongTransaction(endsFirstOneFirst ? first : second), eOk);
    // If the current edit ends, the earlier one becomes current again; if the earlier one ends,
    // the current one stays.
    EXPECT_EQ(edits->currentLongTransaction(database), endsFirstOneFirst ? second : first);
    EXPECT_EQ(edits->abortLongTransaction(endsFirstOneFirst ? second : first), eOk);
    EXPECT_TRUE(edits->currentLongTransaction(database).isNull());
    EXPECT_TRUE(isAsIn(before));
  }
}

TEST_F(Edit, newEntitiesThatAreStillOpenTakePart) {
  database->startTransaction();
  expectCheckedOut(entitiesOf(door), placed[0]);
  // The pointer keeps the line open beyond the check-in, which has to read it and erase it
  // nonetheless.
  const KvDbLinePtr open = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(space())->appendKvDbEntity(open);
  EXPECT_EQ(checkIn(), eOk);
  database->endTransaction();
  EXPECT_TRUE(open->isErased());
  EXPECT_EQ(entitiesOf(door).size(), 3u);
}

// In a transaction, what was drawn before the check-out is announced during the edit.
TEST_F(Edit, entitiesOfBeforeTheCheckOutStayOutside) {
  const KvDbObjectId window = addBlock(L"Window"), pane = addLine(window, {}, {1, 0, 0});
  // Four cases: the edits are checked in or given up, and the second one ends before or after the
  // transaction does.
  for (const bool isGivenUp : {false, true})
    for (const bool endsWithinTransaction : {false, true}) {
      const auto endEdit = [&] { return isGivenUp ? edits->abortLongTransaction(edit) : checkIn(); };
      database->startTransaction();
      // Drawn within the transaction but before the check-out; it must not join either edit.
      const KvDbObjectId own = addLine(space(), {}, {1, 1, 1});
      expectCheckedOut(entitiesOf(door), placed[0]);
      const KvDbObjectId first = edit, copy = copyOf(line);
      // The copies of the first edit are no older than the transaction either, yet they must not
      // join the second edit.
      expectCheckedOut({pane});
      if (endsWithinTransaction) {
        EXPECT_EQ(endEdit(), eOk);
      }
      database->endTransaction();
      if (!endsWithinTransaction) {
        EXPECT_EQ(endEdit(), eOk);
      }
      // The end of the second edit would have erased the copy, had it been taken for an addition.
      EXPECT_FALSE(copy.isErased());
      // endEdit reads the member edit when giving up, so it has to name the first edit again.
      edit = first;
      EXPECT_EQ(endEdit(), eOk);
      EXPECT_FALSE(own.isErased());
      EXPECT_EQ(entitiesOf(door).size(), 2u);
      EXPECT_EQ(entitiesOf(window).size(), 1u);
    }
}

TEST_F(Edit, entitiesAddedWithoutNotificationsStayOutside) {
  expectCheckedOut(entitiesOf(door), placed[0]);
  // The edit learns of additions by notifications. Without them the line stays an ordinary entity
  // of the space, even after the check-in.
  kvdbSetDbNotificationSuppression(database, true);
  const KvDbObjectId added = addLine(space(), {}, {1, 1, 1});
  kvdbSetDbNotificationSuppression(database, false);
  EXPECT_FALSE(current()->workSetHas(added));
  EXPECT_EQ(checkIn(), eOk);
  EXPECT_FALSE(added.isErased());
  EXPECT_EQ(entitiesOf(door).size(), 2u);
}

TEST_F(Edit, goesOnAfterObjectsHaveLeftMemory) {
  // Declared before the drawing and therefore destroyed after it, as the drawing uses these
  // services.
  KvStaticRxObject<WithPages<HostServices>> paged;
  paged.pages = PagesInMemory::create();
  const KvDbDatabasePtr drawing = paged.createDatabase();
  const KvDbObjectId gate = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Gate"),
                     bar = addLine(gate, {}, {1, 0, 0});
  KvDbObjectIdArray ids{bar};
  // Called directly, because the space belongs to another drawing than that of the fixture.
  EXPECT_EQ(edits->checkOut(edit, ids, drawing->getModelSpaceId(), *refused), eOk);
  openCopy<KvDbLine>(bar)->setEndPoint({2, 0, 0});
  EXPECT_TRUE(drawing->pageObjects());
  // Makes sure that objects were really moved out; otherwise the check-in below would prove
  // nothing.
  EXPECT_FALSE(paged.pages->pages.empty());
  EXPECT_EQ(checkIn(), eOk);
  EXPECT_EQ(endOf(bar), KvGePoint3d(2, 0, 0));
}

TEST_F(Edit, chosenEntitiesCanStayWhereTheyAre) {
  const KvDbObjectId staying = addLine(door, {}, {3, 0, 0});
  // The null id divides the list: the line before it is copied, while the entity after it takes
  // part without a copy.
  expectCheckedOut({line, KvDbObjectId(), staying});
  EXPECT_TRUE(current()->workSetHas(staying));
  // One entity more than the references: the copy of the line.
  EXPECT_EQ(entitiesOf(space()).size(), placed.size() + 1);
  EXPECT_EQ(checkIn(), eOk);
  // What takes part without a copy keeps its id and its place in the block.
  EXPECT_EQ(entitiesOf(door), (KvDbObjectIdArray{line, definition, staying}));
}

TEST_F(Edit, aSaveWarnsAndTheFileHasNoEdit) {
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvDbDatabasePtr loaded = throughFile(database, {});
  ASSERT_EQ(services.warnings.size(), 1u);
  // find() returns a negative number if the words are missing.
  EXPECT_GE(services.warnings[0].second.find(L"edit in place"), 0);
  EXPECT_TRUE(edits->currentLongTransaction(loaded).isNull());
}

TEST_F(Edit, filesAndCopiesHaveTheOrderThatIsShown) {
  openAs<KvDbBlockTableRecord>(space())->getSortentsTable()->moveToTop({placed[0]});
  expectCheckedOut(entitiesOf(door), placed[0]);
  // Changes the order during the edit: reference 4 at x = 400 is now drawn first, while reference
  // 0 at x = 0 is still the last.
  openAs<KvDbBlockTableRecord>(space())->getSortentsTable()->moveToBottom({placed[4]});
  // Ids differ between drawings, so the references are recognised by their x, in the order in
  // which they are drawn.
  const auto placesIn = [](const KvDbDatabase* drawing) {
    std::vector<double> places;
    for (const KvDbObjectId& id : drawnIn(drawing->getModelSpaceId()))
      if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(id.openObject()); !reference.isNull())
        places.push_back(reference->position().x);
    return places;
  };
  const std::vector<double> shown = placesIn(database);
  EXPECT_EQ(shown.front(), 400);
  EXPECT_EQ(shown.back(), 0);
  for (const KvDbDatabasePtr& copy :
       {throughFile(database, {}), throughFile(database, {KvDb::kDxf}), database->wblock()}) {
    EXPECT_EQ(placesIn(copy), shown);
    const KvDbObjectId model = copy->getModelSpaceId();
    // The entry that holds the order during an edit must not get into files or copies, which have
    // no edit.
    EXPECT_FALSE(openAs<KvDbDictionary>(openAs(model)->extensionDictionary())->has(ACAD_REFEDIT));
  }
  // Saving and copying must not disturb the order in the drawing that is being edited.
  EXPECT_EQ(placesIn(database), shown);
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_EQ(placesIn(database).back(), 0);

  // An older program has left the order of an edit that never ended.
  openAs<KvDbDictionary>(openAs(space())->extensionDictionary())
      ->setAt(ACAD_REFEDIT, KvDbSortentsTable::createObject());
  const std::vector<double> present = placesIn(database);
  // The check-out finds the leftover entry and must not take it for an order of its own to be
  // restored at the end.
  expectCheckedOut(entitiesOf(door), placed[0]);
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_EQ(placesIn(database), present);
}

TEST_F(Edit, codeThatKnowsNoDatabaseClassesSeesTheEdit) {
  const auto access = KvDbBaseDatabasePE::cast(database);
  // Without a drawing, and likewise without a running edit, the answer is null.
  EXPECT_EQ(access->getCurrentLongTransation(nullptr), nullptr);
  EXPECT_EQ(access->getCurrentLongTransation(database), nullptr);
  expectCheckedOut(entitiesOf(door), placed[0]);
  const KvRxObjectPtr transaction = access->openObject(access->getCurrentLongTransation(database));
  const auto view = KvDbBaseLongTransactionPE::cast(transaction);
  ASSERT_FALSE(view.isNull());
  EXPECT_EQ(view->database(transaction), database.get());
  EXPECT_EQ(view->destinationBlock(transaction), space());
  EXPECT_TRUE(view->workSetHas(transaction, copyOf(line)));
  // The set has the copies as members, not their originals.
  EXPECT_FALSE(view->workSetHas(transaction, line));
  Ids members;
  for (const auto it = view->newWorkSetIterator(transaction, false, false); !it->done(); it->next())
    members.push_back(KvDbObjectPtr(it->object())->objectId());
  EXPECT_EQ(members, (Ids{copyOf(line), copyOf(definition)}));

  // Refused are a null id, what is no entity, and the reference that is being edited.
  EXPECT_EQ(current()->fadeExclusion({}), eNullObjectId);
  EXPECT_EQ(current()->fadeExclusion(door), eNotAnEntity);
  EXPECT_EQ(current()->fadeExclusion(placed[0]), eBlockConflict);
  EXPECT_EQ(current()->fadeExclusion(placed[1]), eOk);
  // The excluded reference keeps its full colour, while its neighbour outside the edit is faded.
  EXPECT_FALSE(view->needsFading(transaction, placed[1]));
  EXPECT_TRUE(view->needsFading(transaction, placed[2]));
}

TEST_F(Edit, endsWithItsDrawing) {
  expectCheckedOut(entitiesOf(door), placed[0]);
  // Holds on to the transaction while its drawing is released, which must end the edit all the
  // same.
  const KvDbLongTransactionPtr kept = current();
  database.release();
  EXPECT_TRUE(edit.isErased());
}

} // namespace
