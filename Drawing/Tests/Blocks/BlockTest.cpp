/*
 * Exercises block table records through a small drawing that each test gets from its fixture:
 * naming, ownership of entities, markers, references and the walk over model and paper space. A
 * typical test fills a block, starts an undo record, changes something and then compares the id
 * lists after the change, after undo and after redo. Refused calls get the same attention, since
 * they must leave names, lists and the undo history as they were. Some tests reach into the
 * implementation objects to create states that the public calls do not produce, and a few measure
 * how the running time grows.
 */
#include "DbBlockIterator.h"
#include "DbDimUtil.h"
#include "DbDynamicBlockPE.h"
#include "DbEntitySequence.h"
#include "DbLayout.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbSymUtl.h"
#include "Files.h"
#include "KvGuid.h"
#include "ResBuf.h"
#include "TestBlocks.h"
#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbDatabaseReactor.h"
#include "DbEntitiesModule.h"
#include "DbRoot/KvAuditInfo.h"
#include "Growth.h"
#include <algorithm>
#include <random>
#include <ctime>

KV_CONS_DEFINE_MEMBERS(Wire, KvDbEntity, KvDbNewObject<Wire>);
KV_CONS_DEFINE_MEMBERS(Cable, KvDbEntity, KvDbNewObject<Cable>);

// --- the table

TEST_F(Blocks, aNewDrawingHasBothSpacesWithTheirMarkersAheadOfAllBlocks) {
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"*MODEL_space", database), model);
  EXPECT_EQ(nameOf(paper), L"*Paper_Space");
  EXPECT_FALSE(block(paper)->isAnonymous());
  EXPECT_FALSE(implOf<BlockImpl>(block(model))->m_BlockEndId.isErased());
  EXPECT_EQ(block(model)->openBlockBegin()->ownerId(), model);
  const auto backwards = [&] {
    Ids ids;
    // Passing false starts the iterator at the last record, and step(false) then moves towards the
    // first. The new block therefore leads this list and ends the forward one.
    for (auto it = table()->newIterator(false); !it->done(); it->step(false)) ids.push_back(it->getRecordId());
    return ids;
  };
  EXPECT_EQ(backwards(), (Ids{secondSheet, paper, model}));
  const KvDbObjectId door = addBlock(L"Door");
  EXPECT_EQ(backwards(), (Ids{door, secondSheet, paper, model}));
  EXPECT_EQ(all(table()->ids()), (Ids{model, paper, secondSheet, door}));
}

TEST_F(Blocks, filledOutsideADrawingBringTheirEntitiesAlong) {
  const KvDbBlockTableRecordPtr door = newBlock(L"Door");
  const WirePtr leaf = Wire::createObject(), swing = Wire::createObject(), spare = Wire::createObject();
  // leaf comes twice but is listed once. The returned ids are null because the entities belong to
  // no drawing yet.
  for (const WirePtr& wire : {leaf, spare, swing, leaf}) EXPECT_TRUE(door->appendKvDbEntity(wire).isNull());
  EXPECT_TRUE(kvdbRemoveNDBROEntity(door, spare));
  EXPECT_FALSE(kvdbRemoveNDBROEntity(door, spare));
  EXPECT_EQ(door->newIterator(false)->entity().get(), swing.get());
  // A block has no markers until it joins a table.
  EXPECT_TRUE(door->openBlockBegin().isNull());

  const KvDbObjectId id = table()->add(door);
  EXPECT_EQ(listed(id), (Ids{leaf->objectId(), swing->objectId()}));
  // Handles are given out in list order right after the block's own: with the block at h, leaf
  // gets h+1 and swing h+2. The removed spare and the markers must not come in between.
  EXPECT_EQ(KvUInt64(swing->handle()), KvUInt64(door->handle()) + 2);
  EXPECT_EQ(swing->blockId(), id);
  EXPECT_FALSE(spare->isDBRO());
}

TEST_F(Blocks, thatAreRefusedByTheTableStayAsTheyWere) {
  addBlock(L"Door");
  // Names are compared without regard to case, so "DOOR" collides with the "Door" already in the
  // table.
  const KvDbBlockTableRecordPtr rival = newBlock(L"DOOR"), thief = newBlock(L"*U");
  const WirePtr wire = Wire::createObject(), stolen = Wire::createObject();
  rival->appendKvDbEntity(wire);
  EXPECT_EQ(errorCodeOf([&] { thief->appendKvDbEntity(wire); }), eWrongOwner);
  thief->appendKvDbEntity(stolen);
  // A refused add must not use up handles, so the next free one is noted beforehand and compared
  // afterwards.
  const KvDbHandle seed = database->handseed();
  EXPECT_THROW(table()->add(rival), KvError_DuplicateRecordName);
  EXPECT_EQ(database->handseed(), seed);
  EXPECT_FALSE(wire->isDBRO());

  EXPECT_EQ(errorCodeOf([&] { block(model)->appendKvDbEntity(stolen); }), eWrongOwner);
  // The entity now belongs to model space while thief still lists it. Adding thief has to notice
  // this before anything becomes resident, which is why its name is still "*U" without a number.
  database->addKvDbObject(stolen, model);
  EXPECT_EQ(errorCodeOf([&] { table()->add(thief); }), eWrongOwner);
  EXPECT_FALSE(thief->isDBRO());
  EXPECT_EQ(thief->getName(), L"*U");
  EXPECT_EQ(errorCodeOf([&] { table()->add(nullptr); }), eInvalidInput);
  EXPECT_THROW(table()->add(KvDbLayerTableRecord::createObject()), KvError_NotThatKindOfClass);
}

// --- names

TEST_F(Blocks, anonymousOnesGetNumbersOfTheirOwn) {
  // The number counts on across base names: the blocks get 1 and 2, and the sheet then gets 3
  // rather than starting anew.
  const KvDbObjectId first = addBlock(L"*U"), second = addBlock(L"*U"), sheet = addBlock(L"*Paper_Space");
  EXPECT_EQ(nameOf(first), L"*U1");
  EXPECT_EQ(table()->getAt(L"*u2"), second);
  EXPECT_TRUE(block(second)->isAnonymous());
  EXPECT_EQ(nameOf(sheet), L"*Paper_Space3");
  EXPECT_FALSE(block(sheet)->isAnonymous());

  // Read from a file, with the next free number.
  const KvDbBlockTableRecordPtr read = KvDbBlockTableRecord::createObject();
  implOf<BlockImpl>(read)->setNameFromDXF(L"*U5", KvDb::vAC32);
  table()->add(read);
  EXPECT_EQ(read->getName(), L"*U5");
  // A number that came with a name moves the count on. After "*U5" the next block gets 6, although
  // only four blocks were added before it.
  EXPECT_EQ(nameOf(addBlock(L"*U")), L"*U6");
}

TEST_F(Blocks, areRenamedToAndFromAnonymousAndUndoFindsThemAgain) {
  addBlock(L"Door");
  // "Door" is added first, so this block has the number 2 even though it is the first anonymous
  // one. The number stays with the block: renamed to "Window" and then to "*D" it becomes "*D2".
  const KvDbObjectId id = addBlock(L"*U");
  database->startUndoRecord();
  EXPECT_THROW(block(id)->setName(L"door"), KvError_DuplicateRecordName);
  // A caller may ask for a base name such as "*U" but not choose the number. This refusal, like
  // the one before it, leaves the old name in force.
  EXPECT_EQ(errorCodeOf([&] { block(id)->setName(L"*U7"); }), eBlockNotFound);
  EXPECT_TRUE(block(id)->isAnonymous());
  block(id)->setName(L"Window");
  EXPECT_FALSE(block(id)->isAnonymous());
  database->startUndoRecord();
  block(id)->setName(L"*D");
  EXPECT_EQ(table()->getAt(L"*D2"), id);
  // Each undo must also correct the lookup by name, not just the name in the record. The last
  // check makes sure that "Window" no longer leads anywhere.
  database->undo();
  EXPECT_EQ(table()->getAt(L"Window"), id);
  database->undo();
  EXPECT_EQ(table()->getAt(L"*U2"), id);
  EXPECT_EQ(implOf<BlockImpl>(block(id))->baseName(), L"*U");
  EXPECT_FALSE(table()->has(L"Window"));
}

// splitName takes the name in its first argument and leaves the base there, while the full name
// goes to the second. Digits are cut off only behind the known starred bases, so "Door7" keeps its
// 7. A lone "*" becomes "*U" and is reported as unusual, and "*ABC" counts as usual for vAC12 but
// not for vAC32.
TEST_F(Blocks, namesOfFilesAreSplitIntoBaseAndNumber) {
  const struct {
    const KvChar *name, *base, *whole;
    KvDb::DwgVersion version;
    bool isUsual;
  } cases[] = {{L"Door7", L"Door7", L"Door7", KvDb::vAC32, true},
               {L"*U17", L"*U", L"*U17", KvDb::vAC32, true},
               {L"*PAPER_SPACE3", L"*PAPER_SPACE", L"*PAPER_SPACE3", KvDb::vAC32, true},
               {L"*", L"*U", L"*U", KvDb::vAC32, false},
               {L"*ABC", L"*ABC", L"*ABC", KvDb::vAC32, false},
               {L"*ABC", L"*ABC", L"*ABC", KvDb::vAC12, true}};
  for (const auto& each : cases) {
    KvString base = each.name, whole;
    EXPECT_EQ(BlockImpl::splitName(base, whole, each.version), each.isUsual);
    EXPECT_EQ(base, each.base);
    EXPECT_EQ(whole, each.whole);
  }
}

TEST_F(Blocks, anotherSheetBecomesThePaperSpace) {
  const KvDbObjectId door = addBlock(L"Door"), sheet = addBlock(L"*Paper_Space");
  // The two sheets trade both names and places in the table. The new sheet moves up to the second
  // place, and the former paper space goes to the end, where the new one was. A second call with
  // the same block is refused.
  kvdbSetPaperSpaceBlock(table(), sheet);
  EXPECT_EQ(database->getPaperSpaceId(), sheet);
  EXPECT_EQ(nameOf(sheet), L"*Paper_Space");
  EXPECT_EQ(table()->getAt(L"*Paper_Space2"), paper);
  EXPECT_EQ(all(table()->ids()), (Ids{model, sheet, secondSheet, door, paper}));
  EXPECT_EQ(errorCodeOf([&] { kvdbSetPaperSpaceBlock(table(), sheet); }), eNotAvailable);
}

TEST_F(Blocks, areTheArrowsOfDimensions) {
  // Arrow blocks carry a leading underscore in the table that findArrowId adds and arrowName takes
  // off again. The name "." stands for no block and gives a null id.
  const KvDbObjectId dot = addBlock(L"_Dot");
  EXPECT_EQ(KvDmUtil::findArrowId(L"Dot", database), dot);
  EXPECT_TRUE(KvDmUtil::findArrowId(L".", database).isNull());
  EXPECT_EQ(KvDmUtil::arrowName(dot), L"Dot");
  database->setDimblk(dot);
  EXPECT_EQ(database->dimblk(), dot);
  // walls is the id of a layer, not of a block, so the variable refuses it.
  EXPECT_THROW(database->setDimblk(walls), KvError);
  asserted("Invalid Execution.");
}

// --- entities

TEST_F(Blocks, aRefusedAppendLeavesNothingForUndo) {
  const KvDbObjectId foreign = append(paper);
  const KvDbDatabasePtr other = services.createDatabase();
  const WirePtr stranger = Wire::createObject();
  other->addKvDbObject(stranger);
  const Ids ids = fill(model, 2);
  // The step is opened before the refusals so that anything they record would show up in hasUndo()
  // at the end.
  database->startUndoRecord();
  const auto refusal = [&](KvDbEntity* entity) { return errorCodeOf([&] { block(model)->appendKvDbEntity(entity); }); };
  EXPECT_EQ(refusal(nullptr), eNullObject);
  EXPECT_EQ(refusal(KvDbSequenceEnd::createObject()), eWrongObjectType);
  EXPECT_EQ(refusal(openAs<KvDbEntity>(foreign)), eWrongOwner);
  EXPECT_EQ(refusal(stranger), eDifferentDatabase);
  // A block outside a drawing cannot take an entity that is already resident, since it has no
  // drawing to share with it.
  EXPECT_EQ(errorCodeOf([&] { newBlock(L"Free")->appendKvDbEntity(stranger); }), eAlreadyInDb);
  // Appending an entity to the block that already owns it is no error. It returns the existing id
  // and changes neither the order nor the undo history.
  EXPECT_EQ(block(model)->appendKvDbEntity(openAs<KvDbEntity>(ids[0])), ids[0]);
  EXPECT_EQ(listed(model), ids);
  EXPECT_FALSE(database->hasUndo());
}

TEST_F(Blocks, aReactorThatRefusesFindsNothingHalfDone) {
  const Ids ids = fill(model, 2);
  // Throws when the guarded object is about to be modified, which interrupts an operation at a
  // chosen point.
  struct : KvStaticRxObject<KvDbDatabaseReactor> {
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) override {
      if (object->objectId() == guarded) throw KvError(eNotApplicable);
    }
    KvDbObjectId guarded;
  } guard;
  database->addReactor(&guard);
  database->startUndoRecord();
  // The second of two entities refuses, so an implementation that moved them one at a time would
  // already have moved the first. Guarding the block itself afterwards stops an append in the same
  // way.
  guard.guarded = ids[1];
  EXPECT_EQ(errorCodeOf([&] { (void)block(paper)->assumeOwnershipOf(array(ids)); }), eNotApplicable);
  guard.guarded = model;
  EXPECT_EQ(errorCodeOf([&] { append(model); }), eNotApplicable);
  // The guard is a local object and must be detached before it goes out of scope.
  database->removeReactor(&guard);
  EXPECT_EQ(listed(model), ids);
  EXPECT_TRUE(listed(paper).empty());
  EXPECT_FALSE(database->hasUndo()); // an empty step would take the place of the user's last one
}

TEST_F(Blocks, knowOfAttributeDefinitionsAndTakeNoAttributes) {
  kvdbEntitiesModule();
  const KvDbObjectId door = addBlock(L"Door");
  EXPECT_EQ(errorCodeOf([&] { block(door)->appendKvDbEntity(KvDbAttribute::createObject()); }), eWrongObjectType);
  database->startUndoRecord();
  // The definition passes through model space into the other block within one step. Both blocks
  // report definitions afterwards, so the one it has left keeps its answer until undo.
  EXPECT_EQ(block(door)->assumeOwnershipOf({block(model)->appendKvDbEntity(KvDbAttributeDefinition::createObject())}),
            eOk);
  for (const bool isDone : {true, false, true}) {
    for (const KvDbObjectId& id : {model, door}) EXPECT_EQ(block(id)->hasAttributeDefinitions(), isDone);
    // The rounds check the state and then change it: done and undo, undone and redo, done again
    // and undo.
    isDone && database->hasUndo() ? database->undo() : database->redo();
  }
}

TEST_F(Blocks, undoAddsNoPartsToAnEntityThatWasMovedBeforeItWasWhole) {
  kvdbEntitiesModule();
  database->startUndoRecord();
  {
    const KvDb2dPolylinePtr polyline = KvDb2dPolyline::createObject(); // gets its sequence end when it is closed
    // The move happens while the polyline is still open. Its sequence end is made at the closing
    // brace, after the entity has already changed its block.
    EXPECT_EQ(block(paper)->assumeOwnershipOf({block(model)->appendKvDbEntity(polyline)}), eOk);
  }
  // Noted once the polyline is closed and complete. If undo or redo closed it as an incomplete
  // entity, another sequence end would take a handle and this value would move on.
  const KvDbHandle next = database->handseed();
  database->undo();
  database->redo();
  EXPECT_EQ(database->handseed(), next);
  KvDbAuditInfo audit;
  database->auditDatabase(&audit);
  EXPECT_EQ(audit.numErrors(), 0);
}

TEST_F(Blocks, entitiesAndReferencesLeaveOneByOneInLinearTime) {
  EXPECT_TRUE(isNotQuadratic(8000, [&](int n) {
    const KvDbBlockTableRecordPtr from = block(addBlock(L"*U")), to = block(addBlock(L"*U"));
    database->startUndoRecord();
    // The entity ids double as reference ids, since only the cost of adding and removing them
    // matters here.
    for (const KvDbObjectId& id : fill(from->objectId(), n)) BlockImpl::addReferenceId(to, id);
    // The walk runs over the very list that loses its entities. Each one leaves from the front,
    // which would cost quadratic time if the rest were shifted or searched again for each of them.
    for (const KvDbObjectId& id : from->ids()) {
      EXPECT_EQ(to->assumeOwnershipOf({id}), eOk);
      BlockImpl::removeReferenceId(to, id);
    }
    database->undo();
  }));
}

TEST_F(Blocks, referencesLeaveInAnyOrderAndLastEntitiesAgainAndAgainInLinearTime) {
  EXPECT_TRUE(isNotQuadratic(16000, [&](int n) {
    const KvDbBlockTableRecordPtr shown = block(addBlock(L"*U"));
    Ids ids = fill(model, n);
    for (const KvDbObjectId& id : ids) BlockImpl::addReferenceId(shown, id);
    // The fixed seed makes the order random but the same in each run. Removal then hits places all
    // over the list, so neither end can be favoured.
    std::shuffle(ids.begin(), ids.end(), std::mt19937(35));
    // The loop after this one erases the last entity n times. The erased ones pile up at the end
    // of the list, and finding the last living one must not walk over them anew each time.
    for (const KvDbObjectId& id : ids) BlockImpl::removeReferenceId(shown, id);
    while (n-- > 0) EXPECT_EQ(openAs(kvdbEntLast(database))->erase(), eOk);
  }));
}

TEST_F(Blocks, appendsAreRedoneAboutAsFastAsTheyAreUndone) {
  database->startUndoRecord();
  const Ids ids = fill(model, 20000);
  const std::clock_t start = std::clock();
  database->undo();
  const std::clock_t undone = std::clock();
  database->redo();
  // The limit is relative to the undo just measured, so it does not depend on the speed of the
  // machine: if undo takes 50 ticks, redo has to stay below 200. std::clock counts processor time,
  // which keeps waiting out of the result.
  EXPECT_LT(std::clock() - undone, 4 * (undone - start));
  database->undo(); // the list now uses a lookup table instead of searching
  database->redo();
  // The entity is already in the list, so this must find it there and add nothing. It checks that
  // the lookup still agrees with the list after two rounds of undo and redo.
  block(model)->appendKvDbEntity(openAs<KvDbEntity>(ids.front()));
  EXPECT_EQ(listed(model), ids);
}

TEST_F(Blocks, takeAnEntityWithoutOwnerAndGiveItBackWithUndo) {
  const KvDbObjectId id = add()->objectId();
  database->startUndoRecord();
  // The entity is handed over opened for reading only, and the append still has to set its owner
  // in a way that undo can take back to null.
  block(model)->appendKvDbEntity(openAs<KvDbEntity>(id, KvDb::kForRead));
  database->undo();
  EXPECT_TRUE(listed(model).empty());
  EXPECT_TRUE(openAs(id)->ownerId().isNull());
  database->redo();
  EXPECT_EQ(listed(model), Ids{id});
  EXPECT_EQ(openAs(id)->ownerId(), model);
}

TEST_F(Blocks, areWalkedBothWaysWithAndWithoutErasedEntities) {
  const Ids ids = fill(model, 4);
  database->startUndoRecord();
  EXPECT_EQ(openAs(ids[1])->erase(), eOk);
  // The first flag chooses the direction, the second whether erased entities are skipped. Without
  // ids[1] the backward walk gives 3, 2, 0, while the forward walk with erased ones gives all
  // four.
  EXPECT_EQ(all(block(model)->ids(false)), (Ids{ids[3], ids[2], ids[0]}));
  EXPECT_EQ(all(block(model)->ids(true, false)), ids);

  const KvDbObjectIteratorPtr it = block(model)->newIterator();
  // seek reaches an erased entity even though this iterator skips them, but entity() is then null.
  // Stepping from there goes to the living neighbours, ids[0] backwards and ids[2] forwards, and
  // the clone moves on its own.
  EXPECT_TRUE(it->seek(ids[1]));
  EXPECT_TRUE(it->entity().isNull());
  const KvDbObjectIteratorPtr twin = it->clone();
  twin->step(false);
  it->step();
  EXPECT_EQ((Ids{twin->objectId(), it->objectId()}), (Ids{ids[0], ids[2]}));
  Ids rest;
  for (KvDbObjectIteratorAdapter place(it), end; place != end; ++place) rest.push_back(*place);
  EXPECT_EQ(rest, (Ids{ids[2], ids[3]}));
  // A failed seek does not return to the former place but leaves the iterator at its end.
  EXPECT_FALSE(twin->seek(paper));
  EXPECT_TRUE(twin->done());

  const KvDbBlockIteratorPtr plain = KvDbBlockIterator::newBlockIterator(block(model));
  plain->start();
  // nextId() advances the iterator, so the calls must run in the order written. The braces
  // guarantee this, whereas arguments in parentheses would not. The call after the last entity
  // gives a null id.
  EXPECT_EQ((Ids{plain->currentId(), plain->nextId(), plain->nextId(), plain->nextId()}),
            (Ids{ids[0], ids[2], ids[3], {}}));
}

TEST_F(Blocks, aWalkGoesOnWhileItsListChangesAndEndsWithTheDrawing) {
  const Ids ids = fill(model, 5);
  Ids met;
  for (const KvDbObjectId& id : block(model)->ids()) {
    met.push_back(id);
    // Takes away the current entity, one already met and one still ahead. The walk must go on with
    // ids[2] and never meet ids[3].
    if (id == ids[1]) kvThrowIfFailed(block(paper)->assumeOwnershipOf({ids[0], ids[1], ids[3]}));
    // A null position means the front of the list, which the walk has already passed, so the new
    // wire is not met.
    if (id == ids[2]) implOf<BlockImpl>(block(model))->insertAt(nullptr, Wire::createObject());
  }
  EXPECT_EQ(met, (Ids{ids[0], ids[1], ids[2], ids[4]}));

  const KvDbBlockTableRecordPtr kept = block(model);
  kept->getSortentsTable();
  const KvDbObjectIteratorPtr plain = kept->newIterator(), sorted = kept->newIterator(true, true, true);
  // The record and its iterators are still held here after the drawing is let go. They must come
  // to an end instead of reaching for objects of the drawing, and the same goes for an iterator
  // made afterwards.
  database.release();
  for (const KvDbObjectIteratorPtr& it : {plain, sorted, kept->newIterator()}) {
    it->step();
    it->start();
    EXPECT_TRUE(it->done());
  }
}

TEST_F(Blocks, entitiesMoveAllOrNone) {
  const Ids ids = fill(model, 3);
  const KvDbDatabasePtr other = services.createDatabase();
  const struct {
    KvDbObjectId id;
    KvResult refusal;
  } cases[] = {{walls, eNotAnEntity},
               {{}, eNotAnEntity},
               {append(other->getModelSpaceId()), eDifferentDatabase},
               {block(model)->openBlockEnd()->objectId(), eWrongObjectType},
               {add()->objectId(), eOwnerNotBlock}};
  // Each call puts a valid entity ahead of the bad one. All ids have to be checked before the
  // first one moves, or ids[0] would end up in paper space.
  for (const auto& each : cases) EXPECT_EQ(block(paper)->assumeOwnershipOf({ids[0], each.id}), each.refusal);
  EXPECT_EQ(newBlock(L"Free")->assumeOwnershipOf({ids[0]}), eNotResident);
  EXPECT_EQ(listed(model), ids);
  // The new block takes the order of the array, not that of the old block, and the repeated ids[2]
  // counts once.
  EXPECT_EQ(block(paper)->assumeOwnershipOf({ids[2], ids[0], ids[2]}), eOk);
  EXPECT_EQ(listed(paper), (Ids{ids[2], ids[0]}));
}

TEST_F(Blocks, anEntityThatLeftItsListWhenItWasErasedReturnsToItsPlace) {
  const Ids ids = fill(model, 3);
  database->startUndoRecord();
  // Builds by hand a state in which the erased entity has also left its list, which erase() does
  // not do: erased entities stay in their block's list. Undo must put it back between its
  // neighbours instead of at the end.
  KvDbObjectImpl::wrEraseUndoHistory(ids[1], model, true);
  implOf<KvDbObjectImpl>(openAs(ids[1]))->setErased(true);
  implOf<BlockImpl>(block(model))->remove(ids[1]);
  database->undo();
  EXPECT_EQ(listed(model), ids);
}

TEST_F(Blocks, markersStayWhenTheStepInWhichTheyWereMadeIsUndone) {
  KvDbBlockTableRecordPtr door = newBlock(L"Door");
  const KvDbObjectId id = table()->add(door);
  database->startUndoRecord();
  door->setComments(L"oak");
  // The record has been open since it was created and closes only here, inside the step. The
  // marker is looked up after that, so its id is the one undo has to leave alone while it takes
  // back the comment.
  door.release();
  const KvDbObjectId begin = block(id)->openBlockBegin()->objectId();
  database->undo();
  EXPECT_EQ(block(id)->comments(), L"");
  EXPECT_EQ(block(id)->openBlockBegin()->objectId(), begin);
}

TEST_F(Blocks, erasedMarkersAreReplaced) {
  const KvDbObjectId id = addBlock(L"Door");
  for (const KvDbObjectPtr& marker : {KvDbObjectPtr(block(id)->openBlockBegin(KvDb::kForWrite)),
                                      KvDbObjectPtr(block(id)->openBlockEnd(KvDb::kForWrite))})
    EXPECT_EQ(marker->erase(), eOk);
  // Saving is what supplies new markers for the erased ones. Both formats must then read back a
  // file that has the block, and the block in memory must have living markers as well.
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    EXPECT_FALSE(KvDbSymUtil::getBlockId(L"Door", throughFile(database, {type})).isNull());
  EXPECT_FALSE(block(id)->openBlockBegin()->isErased() || block(id)->openBlockEnd()->isErased());
}

TEST_F(Blocks, keepTheirMarkersWhenOtherEntitiesWantTheIds) {
  const KvDbObjectId id = addBlock(L"Door"), entity = fill(id, 1)[0], begin = block(id)->openBlockBegin()->objectId();
  // Markers and ordinary entities may not trade places, whichever side starts the exchange.
  // Replacing the marker by a copy of an entity is refused too.
  EXPECT_EQ(errorCodeOf([&] { openAs(begin)->swapIdWith(entity); }), eWrongClass);
  EXPECT_EQ(errorCodeOf([&] { openAs(entity)->swapIdWith(begin); }), eWrongClass);
  EXPECT_EQ(errorCodeOf([&] { openAs(begin)->handOverTo(KvDbObjectPtr(openAs(entity)->clone())); }), eWrongClass);
}

TEST_F(Blocks, copiesHaveEntitiesAndMarkersOfTheirOwn) {
  const KvDbObjectId door = addBlock(L"*U");
  const Ids ids = fill(door, 2);
  // The colour goes to the second entity alone, so finding it on the second copy proves that both
  // properties and order were carried over.
  EXPECT_EQ(openAs<Wire>(ids[1])->setColorIndex(3), eOk);
  // The clone of an anonymous block is not a duplicate: it gets a number of its own when it joins
  // the table. Its entities and markers are new objects owned by the copy, and the list of the
  // source does not change.
  const KvDbObjectId copy = table()->add(KvDbBlockTableRecordPtr(block(door)->clone()));
  EXPECT_EQ(nameOf(copy), L"*U2");
  ASSERT_EQ(listed(copy).size(), 2u);
  EXPECT_EQ(openAs<Wire>(listed(copy)[1])->colorIndex(), 3);
  EXPECT_EQ(openAs(listed(copy)[1])->ownerId(), copy);
  EXPECT_EQ(block(copy)->openBlockBegin()->ownerId(), copy);
  EXPECT_EQ(listed(door), ids);
}

TEST_F(Blocks, takeThePiecesOfAnExplodedEntityAllOrNone) {
  const CablePtr cable = Cable::createObject();
  block(model)->appendKvDbEntity(cable);
  // The application name has to be registered before extended data can refer to it. In the chain,
  // 1001 holds that name and 1000 a string that belongs to it.
  database->newRegApp(L"PLAN");
  const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"PLAN"));
  data->setNext(KvResBuf::newRb(1000, KvString(L"kitchen")));
  cable->setXData(data);
  cable->pieces = {Wire::createObject().get(), KvDbSequenceEnd::createObject().get()};
  KvDbObjectIdArray ids;
  // The good wire comes before the piece that is refused. Neither a sequence end nor an object
  // that is no entity may leave that wire behind in paper space.
  EXPECT_EQ(errorCodeOf([&] { (void)cable->explodeToBlock(block(paper), &ids); }), eWrongObjectType);
  cable->pieces[1] = KvDbPlaceHolder::createObject().get();
  EXPECT_THROW((void)cable->explodeToBlock(block(paper), &ids), KvError_NotThatKindOfClass);
  EXPECT_TRUE(listed(paper).empty());
  cable->pieces[1] = Wire::createObject().get();
  EXPECT_EQ(cable->explodeToBlock(block(paper), &ids), eOk);
  ASSERT_EQ(ids.size(), 2u);
  EXPECT_EQ(listed(paper), all(ids));
  // The pieces inherit the extended data of the entity they came from.
  EXPECT_TRUE(openAs(ids[1])->hasXData(L"PLAN"));
}

// --- entities owned by an entity

TEST_F(Blocks, subEntitiesTakeThePropertiesOfTheirOwnerAndTellItOfChanges) {
  const KvDbObjectId id = addCable(model, 2);
  const Ids wires = all(KvDbIdCollectionView(openAs<Cable>(id)->wires()->newIterator(), true, true));
  const KvDbObjectId end = openAs<Cable>(id)->wires()->getSeqEndId();
  database->startUndoRecord();
  EXPECT_EQ(openAs(wires[0])->erase(), eOk);
  EXPECT_EQ(openAs<Cable>(id)->setColorIndex(5), eOk);
  EXPECT_EQ(openAs<Cable>(id)->setLayer(walls, false), eOk);
  // Colour reaches the sub-entities, the erased one and the sequence end included. The layer does
  // not, because false was passed to setLayer, so they stay on "0".
  for (const KvDbObjectId& each : {wires[0], wires[1], end}) {
    const KvDbEntityPtr entity = each.safeOpenObject(KvDb::kForRead, true);
    EXPECT_EQ(entity->colorIndex(), 5);
    EXPECT_EQ(entity->layer(), L"0");
    EXPECT_EQ(entity->blockId(), model);
  }
  EXPECT_EQ(openAs(end)->erase(), eCannotBeErased);

  struct : KvStaticRxObject<KvDbObjectReactor> {
    void subObjModified(const KvDbObject*, const KvDbObject* subObject) override { heard.push_back(subObject->id()); }
    Ids heard;
  } reactor;
  openAs(id)->addReactor(&reactor);
  EXPECT_EQ(openAs<Wire>(wires[1])->setColorIndex(1), eOk);
  {
    const auto wire = openAs<Wire>(wires[1]);
    EXPECT_EQ(wire->setColorIndex(2), eOk);
    // The colour was changed in the former step but the wire closes in this one. The owner must
    // still hear of it exactly once, which together with the change above makes two entries.
    database->startUndoRecord(); // the wire closes in the next step
  }
  openAs(id)->removeReactor(&reactor);
  EXPECT_EQ(reactor.heard, (Ids{wires[1], wires[1]}));

  database->startUndoRecord();
  const KvDbObjectId later = addCable(model, 1);
  database->undo(); // also erases the sequence end, which refuses erase()
  database->redo();
  EXPECT_FALSE(openAs<Cable>(later)->wires()->openSequenceEnd(KvDb::kForRead).isNull());
}

TEST_F(Blocks, subEntitiesAreInsertedInOrderWithAndWithoutADrawing) {
  for (const bool isResident : {false, true}) {
    const CablePtr cable = isResident ? add<Cable>() : Cable::createObject();
    KvDbEntityPtr w[5];
    for (KvDbEntityPtr& wire : w) wire = Wire::createObject().get();
    cable->wires()->append(w[1]);
    cable->wires()->append(w[4]);
    // Puts the array behind w[1]. The list is then 1, 4 and w[4] in the array is already there, so
    // it keeps its place and the result is 1, 2, 3, 4. The null position below adds w[0] in front
    // of them.
    cable->wires()->insertAt(w[1], KvArray<KvDbEntityPtr>{w[2], w[4], w[3]});
    cable->wires()->insertAt(nullptr, w[0]);
    EXPECT_EQ(errorCodeOf([&] {
                // The wire is acceptable but the cable is not, so neither may be inserted. The
                // walk afterwards would show a stray wire.
                cable->wires()->insertAt(nullptr, {Wire::createObject().get(), add<Cable>().get()});
              }),
              eWrongObjectType);
    std::vector<KvDbEntityPtr> walked;
    for (const KvDbEntityPtr& wire : KvDbEntityCollectionView(cable->wires()->newIterator(), true, true))
      walked.push_back(wire);
    EXPECT_TRUE(std::ranges::equal(walked, w)) << isResident;
  }
}

// --- replacing and swapping objects

TEST_F(Blocks, aHandOverIsUndoneWithAllEntities) {
  const KvDbObjectId id = addBlock(L"*U"), reference = append(model);
  addBlock(L"Door");
  const Ids ids = fill(id, 2);
  BlockImpl::addReferenceId(block(id), reference);
  EXPECT_EQ(errorCodeOf([&] { block(model)->handOverTo(newBlock(L"Other")); }), eReservedSpace);
  EXPECT_THROW(block(id)->handOverTo(newBlock(L"Door")), KvError_DuplicateRecordName);
  // Checks the owner of both markers each time it is called, so the ownership is verified before
  // the exchange, after it and after undo.
  const auto markers = [&] {
    const KvDbObjectId begin = block(id)->openBlockBegin()->objectId(), end = block(id)->openBlockEnd()->objectId();
    EXPECT_TRUE(begin->ownerId() == id && end->ownerId() == id);
    return Ids{begin, end};
  };
  const Ids former = markers();
  database->startUndoRecord();
  // The erasure belongs to the same step as the exchange, so undo has to bring back an entity that
  // was erased before its block was replaced.
  EXPECT_EQ(openAs(ids[0])->erase(), eOk);
  {
    const KvDbBlockTableRecordPtr successor = newBlock(L"*D");
    successor->appendKvDbEntity(Wire::createObject());
    // The successor takes over the id, the markers and the references, and with them the number:
    // "*U1" becomes "*D1". It brings its own entities, and those of the former block are erased.
    block(id)->handOverTo(successor);
  }
  EXPECT_EQ(markers(), former);
  const Ids brought = listed(id);
  EXPECT_EQ(brought.size(), 1u);
  EXPECT_TRUE(ids[1].isErased());
  EXPECT_EQ(table()->getAt(L"*D1"), id);
  EXPECT_TRUE(BlockImpl::hasReferenceIds(block(id)));
  database->undo();
  EXPECT_EQ(markers(), former);
  EXPECT_EQ(table()->getAt(L"*U1"), id);
  EXPECT_EQ(listed(id), ids);
  for (const KvDbObjectId& each : ids) EXPECT_EQ(openAs(each)->ownerId(), id);
  database->redo();
  EXPECT_EQ(listed(id), brought);
  EXPECT_EQ(openAs(brought[0])->ownerId(), id);
}

TEST_F(Blocks, swappingIdsTakesEntitiesAndDrawOrderAlongAndLeavesTheReferences) {
  const KvDbObjectId a = addBlock(L"A"), b = addBlock(L"B"), reference = append(model);
  const Ids ids = fill(a, 3);
  // Moving ids[0] to the top gives the drawing order 1, 2, 0. With ids[2] erased below, 1, 0
  // remains, and undo must restore the full order.
  block(a)->getSortentsTable()->moveToTop({ids[0]});
  BlockImpl::addReferenceId(block(a), reference);
  database->startUndoRecord();
  EXPECT_EQ(openAs(ids[2])->erase(), eOk);
  block(a)->swapIdWith(b);
  EXPECT_EQ(table()->getAt(L"A"), b);
  EXPECT_EQ(drawn(b), (Ids{ids[1], ids[0]}));
  EXPECT_EQ(block(b)->getSortentsTable()->blockId(), b);
  // An erased entity has to change its owner as well, or undoing its erasure would leave it with
  // the wrong block.
  EXPECT_EQ(ids[2]->ownerId(), b);
  // References point at an id, not at the content, so they stay with a although its entities now
  // belong to b.
  EXPECT_TRUE(BlockImpl::hasReferenceIds(block(a)));
  database->undo();
  EXPECT_EQ(drawn(a), (Ids{ids[1], ids[2], ids[0]}));
  EXPECT_TRUE(BlockImpl::hasReferenceIds(block(a)));
  EXPECT_FALSE(BlockImpl::hasReferenceIds(block(b)));
}

// --- references to a block

TEST_F(Blocks, knowTheirReferencesAlsoThroughOtherBlocks) {
  const KvDbObjectId screw = addBlock(L"Screw"), hinge = addBlock(L"Hinge");
  const Ids inHinge = fill(hinge, 3), inModel = fill(model, 2);
  const auto references = [&](bool directOnly) {
    KvDbObjectIdArray ids;
    block(screw)->getBlockReferenceIds(ids, directOnly);
    return all(ids);
  };
  for (const KvDbObjectId& id : inHinge) BlockImpl::addReferenceId(block(screw), id);
  // verifyReferenceId adds an id only if it is not known yet, so the repeated inModel[1] does not
  // count twice.
  for (const KvDbObjectId& id : {inModel[1], inModel[0], inModel[1]}) BlockImpl::verifyReferenceId(hinge, id, true);
  database->startUndoRecord();
  block(screw)->setComments(L"with an image before them");
  BlockImpl::removeReferenceIdFrom(screw, inHinge[0]);
  BlockImpl::addReferenceId(block(screw), inModel[0]);
  EXPECT_EQ(openAs(inHinge[2])->erase(), eOk);
  // inHinge[0] was removed and inHinge[2] is erased, which leaves inHinge[1] and inModel[0] as
  // direct references. The hinge adds inModel[0] and inModel[1], so inModel[0] appears twice, once
  // for each way.
  EXPECT_EQ(references(false), (Ids{inHinge[1], inModel[0], inModel[0], inModel[1]}));
  KvDbObjectIdArray erased;
  block(screw)->getErasedBlockReferenceIds(erased);
  EXPECT_EQ(all(erased), Ids{inHinge[2]});
  database->undo();
  EXPECT_EQ(references(true), inHinge);
  database->redo();
  EXPECT_EQ(references(true), (Ids{inHinge[1], inModel[0]}));
}

TEST_F(Blocks, tellTheStatusOfAnExternalReference) {
  const KvDbBlockTableRecordPtr xref = block(addBlock(L"Site"));
  BlockImpl* impl = implOf<BlockImpl>(xref);
  EXPECT_EQ(xref->xrefStatus(), KvDb::kXrfNotAnXref);
  // From here on each change overrides the answer before it: no reference, then a missing file,
  // then a new path that clears this state. An unloaded reference is reported as such even though
  // its drawing is attached.
  impl->setFlag(BlockImpl::kFromXref, true);
  EXPECT_EQ(xref->xrefStatus(), KvDb::kXrfUnreferenced);
  BlockImpl::addReferenceId(xref, append(model));
  impl->setState(BlockImpl::kXrefFileNotFound, true);
  EXPECT_EQ(xref->xrefStatus(), KvDb::kXrfFileNotFound);
  xref->setPathName(L"site.dwg");
  EXPECT_EQ(xref->xrefStatus(), KvDb::kXrfUnresolved);
  impl->m_pXrefDatabase = services.createDatabase();
  const Ids theirs = fill(xref->xrefDatabase()->getModelSpaceId(), 2);
  // With a drawing attached, the block lists the entities of that drawing's model space instead of
  // its own.
  EXPECT_EQ(all(xref->ids()), theirs);
  xref->setIsUnloaded(true);
  EXPECT_EQ(xref->xrefStatus(), KvDb::kXrfUnloaded);
}

TEST_F(Blocks, variantsOfADynamicBlockAreFoundByTheirTag) {
  const KvDbObjectId definition = addBlock(L"Door"), variant = addBlock(L"*U");
  // A second anonymous block without a tag, which the search must pass over.
  addBlock(L"*U");
  EXPECT_FALSE(kvdbIsBlockDynamic(block(definition)));
  block(definition)->createXrecord(ACAD_ENHANCEDBLOCK);
  EXPECT_TRUE(kvdbIsBlockDynamic(block(definition)));
  struct Module : KvStaticRxObject<KvDbDynamicBlockPE> {
    bool isDynamicBlock(const KvDbObject*) const override { return false; }
  } module;
  // A registered extension has the last word over the data in the block. It is attached to the
  // class, not to this drawing, so it must be taken off again before the local object goes away.
  KvDbBlockTableRecord::desc()->addX(KvDbDynamicBlockPE::desc(), &module);
  EXPECT_FALSE(kvdbIsBlockDynamic(block(definition)));
  KvDbBlockTableRecord::desc()->delX(KvDbDynamicBlockPE::desc());
  database->newRegApp(ACDBBLOCKREPBTAG);
  const KvResBufPtr tag = KvResBuf::newRb(1001, KvString(ACDBBLOCKREPBTAG)), handle = KvResBuf::newRb(1005);
  handle->setHandle(definition.getHandle());
  // The tag consists of the application name, the number 1 and the handle of the definition, in
  // this order. The search follows that handle back from the variant.
  tag->setNext(KvResBuf::newRb(1070, KvInt16(1)));
  tag->last()->setNext(handle);
  block(variant)->setXData(tag);
  KvDbObjectIdArray ids;
  kvdbGetAnonymousBlockIds(definition, ids);
  EXPECT_EQ(all(ids), Ids{variant});
}

TEST_F(Blocks, ofLayoutsHaveClassIdsOfTheirOwn) {
  const auto has = [](const KvDbObjectId& id, const KvChar* guid) {
    KvGUID::Bytes bytes;
    return block(id)->getClassID(bytes.data()) == eOk && bytes == KvGUID(guid).bytes();
  };
  // The class id depends on whether a block belongs to a layout, so both spaces are given one if
  // they have none. The plain block "Door" has a third id.
  for (const KvDbObjectId& space : {model, paper})
    if (!block(space)->isLayout()) block(space)->setLayoutId(something<KvDbLayout>());
  EXPECT_TRUE(has(model, L"3DC35EA8-ADA6-48A0-B67E-810EFCE12E69"));
  EXPECT_TRUE(has(paper, L"6E0C5AC6-5729-41AE-B132-1E834CB2B3ED"));
  EXPECT_TRUE(has(addBlock(L"Door"), L"3D9E2E7A-D1D8-4F99-85D0-1B8928442D04"));
}

// --- iteration over both spaces

TEST_F(Blocks, theFirstAndTheLastLivingEntityAreFoundAfterAnyChange) {
  std::mt19937 random(59);
  // Compares two ways to the same answer: a full walk that includes erased entities and picks the
  // living ones, and new iterators that start directly at either end. With nothing alive both ends
  // must be null.
  const auto isFound = [&] {
    Ids living;
    for (const auto it = block(model)->newIterator(true, false); !it->done(); it->step(true, false))
      if (!it->objectId().isErased()) living.push_back(it->objectId());
    const KvDbObjectId first = block(model)->newIterator()->objectId(),
                       last = block(model)->newIterator(false)->objectId();
    return living.empty() ? first.isNull() && last.isNull() : first == living.front() && last == living.back();
  };
  Ids ids = fill(model, 6);
  for (int step = 0; step < 300; ++step) {
    const KvDbObjectPtr entity = ids[random() % ids.size()].openObject(KvDb::kForWrite, true);
    if (entity.isNull()) continue; // undo has removed it
    database->startUndoRecord();
    // Erasing takes five of the eight outcomes, so the block often runs low or empty, while
    // appending, restoring and undoing bring entities back at varying places.
    switch (random() % 8) {
    case 0: ids.push_back(append(model)); break;
    case 1: (void)entity->erase(false); break;
    case 2:
      database->undo();
      database->undo();
      break;
    default: (void)entity->erase();
    }
    ASSERT_TRUE(isFound()) << "step " << step;
  }
}

TEST_F(Blocks, erasingDoesNotChangeTheOrderOfTheSequence) {
  const auto sequence = [&](bool isInterrupted) {
    Ids ids;
    // The limit ends the loop if the sequence ever runs in a circle. The test then fails on the
    // comparison instead of hanging.
    for (KvDbObjectId id = kvdbEntNext({}, database); !id.isNull() && ids.size() < 1000;
         id = kvdbEntNext(id, database)) {
      ids.push_back(id);
      // Asking for the first entity in between must not disturb the iteration, so any position
      // remembered from the last call may serve only as a shortcut.
      if (isInterrupted) kvdbEntNext({}, database);
    }
    return ids;
  };
  std::mt19937 random(59);
  for (int i = 0; i < 200; ++i) append(random() % 2 ? model : paper);
  for (int i = 0; i < 20; ++i) { // moved entities come last in their new space
    const Ids all = sequence(false);
    EXPECT_EQ(block(i % 2 ? model : paper)->assumeOwnershipOf({all[random() % all.size()]}), eOk);
  }
  database->startUndoRecord();
  for (Ids left = sequence(false); left.size() > 30;) {
    // Leaves room for a run of 20: with 40 entities left, from is at most 19 and the run ends at
    // index 38. Starting with 200, nine rounds bring the number down to 20.
    const size_t from = random() % (left.size() - 20);
    for (size_t i = from; i < from + 20; ++i) EXPECT_EQ(left[i].safeOpenObject(KvDb::kForWrite)->erase(), eOk);
    left.erase(left.begin() + static_cast<long>(from), left.begin() + static_cast<long>(from) + 20);
    EXPECT_EQ(sequence(false), left);
    EXPECT_EQ(sequence(true), left);
  }
}

TEST_F(Blocks, theSequenceHasOldEntitiesBySpaceAndNewOnesAsTheyCame) {
  const auto sequence = [&] {
    Ids ids;
    for (KvDbObjectId id = kvdbEntNext({}, database); !id.isNull() && ids.size() < 20; id = kvdbEntNext(id, database))
      ids.push_back(id);
    return ids;
  };
  EXPECT_TRUE(kvdbEntLast(database).isNull());
  const KvDbObjectId m1 = append(model), m2 = append(model), p1 = append(paper), inBlock = append(addBlock(L"Door"));
  // Draws the line between old and new entities. Those present now are listed by space, paper
  // before model, and those appended later follow in the order of their creation across both
  // spaces.
  KvDbDrawingSpaces::of(database).updateEntLastCache(model);
  EXPECT_EQ(kvdbEntLast(database), m2);
  database->startUndoRecord();
  const KvDbObjectId m3 = append(model), cable = addCable(paper, 1), m4 = append(model);
  const KvDbObjectId wire = openAs<Cable>(cable)->wires()->firstSubEntId(),
                     end = openAs<Cable>(cable)->wires()->getSeqEndId();
  // A complex entity is followed by its sub-entities and its sequence end before the next entity
  // comes.
  EXPECT_EQ(sequence(), (Ids{p1, m1, m2, m3, cable, wire, end, m4}));
  EXPECT_TRUE(kvdbEntNext(inBlock, database).isNull());

  for (const KvDbObjectId& id : {cable, m4}) EXPECT_EQ(openAs(id)->erase(), eOk);
  EXPECT_EQ(kvdbEntLast(database), m3);
  EXPECT_EQ(block(model)->assumeOwnershipOf({inBlock}), eOk); // an older entity follows newer ones
  // The cable is erased, yet it still has a successor: the walk goes on from its place and skips
  // m4, which is erased too.
  EXPECT_EQ(kvdbEntNext(cable, database), inBlock);
  EXPECT_EQ(sequence(), (Ids{p1, m1, m2, m3, inBlock}));
  kvdbSetEntLast(m1);
  // Erasing and restoring a layer must not affect the last entity that was set by hand, because a
  // layer is not an entity.
  EXPECT_EQ(openAs(walls)->erase(), eOk);
  EXPECT_EQ(walls.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
  EXPECT_EQ(kvdbEntLast(database), m1);
  database->undo();
  EXPECT_EQ(kvdbEntLast(database), m2);
  EXPECT_EQ(errorCodeOf([] { kvdbSetEntLast({}); }), eNoDatabase);
}

TEST_F(Blocks, theSequenceEndsWhateverAFileLists) {
  const KvDbObjectId door = addBlock(L"Door"), leaf = append(door);
  const KvDbObjectId first = append(model), cable = addCable(model, 1), onSheet = append(paper), last = append(model);
  CableImpl* wires = openAs<Cable>(cable)->wires();
  const KvDbObjectId wire = wires->firstSubEntId();
  // Builds lists that contradict the owners: the cable lists an entity of model space and itself,
  // paper space lists entities of other blocks, and model space lists one of paper space.
  // Following them blindly would lead in circles.
  wires->appendId(first);
  wires->appendId(cable);
  wires->seqEndId() = first;
  for (const KvDbObjectId& stranger : {first, leaf, wire, door}) implOf<BlockImpl>(block(paper))->appendId(stranger);
  implOf<BlockImpl>(block(model))->insertId(0, onSheet);
  for (const KvDbObjectId& stranger : {block(door)->openBlockBegin()->objectId(), first})
    implOf<BlockImpl>(block(door))->appendId(stranger);

  Ids ids;
  for (KvDbObjectId id = kvdbEntNext({}, database); !id.isNull() && ids.size() < 20; id = kvdbEntNext(id, database)) {
    ids.push_back(id);
    kvdbEntNext({}, database); // another iteration in between
  }
  // Each of the five entities is met once, by its real owner, whatever other lists name it. The
  // order is left open, and the limit of 20 ends a walk that repeats itself.
  EXPECT_EQ(ids.size(), 5u);
  EXPECT_TRUE(std::ranges::is_permutation(ids, Ids{first, cable, wire, onSheet, last}));
  EXPECT_TRUE(kvdbEntNext(leaf, database).isNull());
}
