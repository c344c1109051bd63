// A room of a site is edited in the plan that has the site attached.
#include "DbDatabaseReactor.h"
#include "DbObjectReactor.h"
#include "DbSortentsTable.h"
#include "TestEdits.h"
#include "XRef/TestXrefs.h"

namespace {

// Each test starts with a plan that has the drawing Site attached and loaded. Tests check entities
// of the xref out into the plan's model space, change the copies or either drawing, and check in,
// give up, undo or abort. Two databases take part, each with an undo history of its own, so most
// expectations look at both.
class XrefEdit : public TestXrefs {
protected:
  // Attaching gets an undo record of its own, so that undoing an edit later does not reach it. The
  // reference is read as the first entity of model space, which requires that nothing was placed
  // there before.
  XrefEdit() {
    const KvDbDatabasePtr written = newSite();
    write("Site", written);
    database->startUndoRecord();
    attachAndLoad("Site");
    site = block("Site")->xrefDatabase();
    reference = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->newIterator()->objectId();
    for (const KvDbObjectId& id : block("Site")->ids()) room.append(id);
  }
  // Finds the copy through the id map of the open edit, so a check-out must have succeeded before.
  // The result is null if the original did not come along.
  KvDbObjectId copyOf(const KvDbObjectId& original) const {
    KvDbIdPair pair(original);
    return openAs<KvDbLongTransaction>(edit, KvDb::kForRead)->activeIdMap()->lookup(pair) ? pair.value()
                                                                                          : KvDbObjectId();
  }

  // Hands over a duplicate of the room, because a check-out can alter the list it is given. The
  // room thus keeps naming the originals, and edit receives the new long transaction each time.
  KvResult checkOut() {
    KvDbObjectIdArray ids = room;
    return edits->checkOut(edit, ids, database->getModelSpaceId(), *refused, reference);
  }
  // Merging the xref again can give its records other positions in the tables.
  static bool isChangedByMerging(const DrawingImage::Difference& each) {
    // The search matches entries of the tables themselves, such as a name with "LayerTable(", but
    // not those of records, where "TableRecord(" follows. Changed records are therefore still
    // reported as differences.
    return each.name == "$HANDSEED" || each.name.find("Table(") != std::string::npos;
  }

  // The x of the first line serves as a marker for the state of the site: 10 in the new drawing,
  // and afterwards the number last given to changeSite().
  double end() const { return openAs<KvDbLine>(room[0], KvDb::kForRead)->endPoint().x; }
  // Each call is one undo step of the site alone. The plan gets no record of it.
  void changeSite(double x) const {
    site->startUndoRecord();
    openAs<KvDbLine>(room[0])->setEndPoint({x, 0, 0});
  }
  // Aborts a transaction of the plan and one inside it, which contain an edit and other changes of the site.
  void expectAbortsToCoverTheXref() {
    // This change is older than the transactions, so the aborts have to stop at it: x goes from 10
    // to 1 here, to 2 and 3 inside, and must come back to 1.
    changeSite(1);
    const DrawingImage before(database), siteBefore(site);
    database->startTransaction();
    EXPECT_EQ(checkOut(), eOk);
    changeSite(2);
    EXPECT_EQ(openAs(room[1])->erase(), eOk);
    database->startTransaction();
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    changeSite(3);
    database->abortTransaction();
    // The inner abort takes back the 3 and the check-in, but not the 2 from the outer transaction.
    // The edit is open again, which is why it can be checked in a second time.
    EXPECT_EQ(end(), 2);
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    // Writing the file comes between the edit and the outer abort, which must reach the earlier
    // state of the site all the same.
    site->writeFile(pathOf("Site"));
    database->abortTransaction();
    EXPECT_TRUE(sameButForTraces(before, DrawingImage(database), isChangedByMerging));
    EXPECT_TRUE(sameButForTraces(siteBefore, DrawingImage(site), isChangedByMerging));
    EXPECT_FALSE(site->hasRedo()); // it would be half of an edit
    // The history from before the transactions must have survived them: one undo leads from 1 to
    // 10, and one redo back to 1.
    site->undo();
    EXPECT_EQ(end(), 10);
    site->redo();
    EXPECT_EQ(end(), 1);
  }

  KvDbDatabasePtr site;
  // The long transaction in edit is replaced by each successful check-out. A null reference means
  // that the originals are not edited through an xref.
  KvDbObjectId reference, edit;
  KvDbObjectIdArray room;
  // Every check-out and check-in needs a map to fill. The tests share this one and look only at
  // the results of the calls.
  const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
};

// Only the plan gets undo records here, and only the plan is told to undo and redo. The site has
// to follow by itself. The recorded states are 0 before the edit, 1 after check-out, 2 after the
// changes and 3 after check-in.
TEST_F(XrefEdit, bothDrawingsAreUndoneAndRedoneTogether) {
  std::vector<std::pair<DrawingImage, DrawingImage>> states;
  const auto look = [&] { states.emplace_back(DrawingImage(database), DrawingImage(site)); };
  const auto step = [&](const std::function<void()>& work) {
    database->startUndoRecord();
    work();
    look();
  };
  look();
  const auto reactor = KvRxObjectImpl<KvDbObjectReactor>::createObject();
  // The reactor is attached to an original, not to a copy. It has to be there exactly once after
  // each undo and redo, neither lost nor doubled when the original is restored.
  openAs(room[0], KvDb::kForRead)->addReactor(reactor);
  const std::string shownBefore = shownBy(block("Site"));
  const Names blocksBefore = blocks();
  step([&] { EXPECT_EQ(checkOut(), eOk); });
  const KvDbObjectId line = room[0];
  EXPECT_EQ(openAs<KvDbLongTransaction>(edit)->type(), KvDbLongTransaction::kFromXref);
  // While the copies are shown in the plan, the originals are hidden in the site, and the xref
  // cannot be unloaded because the check-in still needs it.
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kInvisible);
  EXPECT_EQ(errorCodeOf([&] { KvDbXRefMan::unload(block("Site")); }), eLongTransactionActive);
  step([&] {
    openAs<KvDbLine>(copyOf(line))->setEndPoint({7, 7, 0});
    // This line has no original. It is drawn in the plan during the edit, on a layer that the site
    // does not have, and must reach the site together with that layer.
    const KvDbLinePtr added = KvDbLine::createObject();
    added->setEndPoint({1, 2, 0});
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(added);
    EXPECT_EQ(added->setLayer(addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Furniture")), eOk);
  });
  step([&] { EXPECT_EQ(edits->checkIn(edit, *refused), eOk); });
  EXPECT_EQ(openAs<KvDbLine>(line)->endPoint(), KvGePoint3d(7, 7, 0));
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kVisible);
  // The new line now belongs to the xref, and its layer appears in the plan under the name of the
  // xref. The plan keeps its own layer Furniture, while its model space shows just the reference
  // again.
  EXPECT_EQ(shownBy(block("Site")), shownBefore + "Site|Furniture ");
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())), "Site ");
  EXPECT_EQ(layers(), (Names{"Furniture", "Site|Furniture", "Site|Walls"}));
  EXPECT_EQ(blocks(), blocksBefore);
  expectNoLooseIds();
  const auto expectState = [&](size_t i) {
    EXPECT_TRUE(sameDrawings(states[i].first, DrawingImage(database))) << i;
    EXPECT_TRUE(sameDrawings(states[i].second, DrawingImage(site))) << i;
    EXPECT_EQ(openAs(line, KvDb::kForRead)->getTransientReactors().size(), 1u) << i;
  };
  // With four states, i takes the values 2, 1 and 0, since the last state is the present one. The
  // loop below then redoes to 1, 2 and 3.
  for (size_t i = states.size() - 1; i-- > 0;) {
    database->undo();
    expectState(i);
  }
  for (size_t i = 1; i < states.size(); ++i) {
    database->redo();
    expectState(i);
  }
}

// Each undone step calls the reactor, which makes a complete new edit and so adds new changes to
// the history that is being undone. undoBack() must take back just the three steps that were there
// when it began, and hence call the reactor three times.
TEST_F(XrefEdit, undoBackOfTheXrefEndsAlsoIfAReactorEditsItAfterEachStep) {
  struct Editor : KvStaticRxObject<KvDbDatabaseReactor> {
    std::function<void()> edit;
    int calls = 0;
    void undoEnded(const KvDbDatabase*, bool) override {
      if (++calls < 9) edit(); // otherwise a failure never ends
    }
  } editor;
  editor.edit = [&] {
    // Changes the site directly as well, with a different value in each call.
    site->setUSERR1(editor.calls);
    EXPECT_EQ(checkOut(), eOk);
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  };
  for (const double x : {1, 2, 3}) changeSite(x);
  site->addReactor(&editor);
  site->undoBack();
  // The reactor is a local object, so it has to be detached before it goes out of scope.
  site->removeReactor(&editor);
  EXPECT_EQ(editor.calls, 3);
  EXPECT_EQ(end(), 10);
}

TEST_F(XrefEdit, givingUpAndFailingLeaveBothDrawingsAsTheyWere) {
  const DrawingImage before(database), siteBefore(site);
  const auto expectUnchanged = [&](const std::string& when) {
    EXPECT_TRUE(sameButForTraces(before, DrawingImage(database), isChangedByMerging)) << when;
    EXPECT_TRUE(sameButForTraces(siteBefore, DrawingImage(site), isChangedByMerging)) << when;
  };
  KvStaticRxObject<EditEvents> reactor;
  edits->addReactor(&reactor);
  // The reactor throws at one event early and one late in the check-out. In both cases the
  // check-out reports the error as its result and leaves neither copies nor hidden originals.
  for (const char* event : {"out", "isOut"}) {
    reactor.throwsAt = event;
    EXPECT_EQ(checkOut(), eWriteFailed);
    expectUnchanged(event);
  }
  // Resets the event at which the reactor throws, so that the following check-out can succeed.
  EXPECT_EQ(std::exchange(reactor.throwsAt, {}), "isOut");
  EXPECT_EQ(checkOut(), eOk);
  openAs<KvDbLine>(copyOf(room[0]))->setEndPoint({7, 7, 0});
  // A failed check-in leaves the edit open: the second attempt and the final giving up work on the
  // same long transaction.
  for (const char* event : {"in", "isIn"}) {
    reactor.throwsAt = event;
    EXPECT_EQ(edits->checkIn(edit, *refused), eWriteFailed);
  }
  edits->removeReactor(&reactor);
  // Giving up also discards the changed end point of the copy, so the site must equal its first
  // image.
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  expectUnchanged("given up");
}

TEST_F(XrefEdit, whatCameWithTheCopiesStaysIfSomethingElseUsesIt) {
  const KvDbObjectId own = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Own");
  database->setCLAYER(own);
  const Names linetypesBefore = namesIn(site->getLinetypeTableId());
  // The unused pass comes first and ends with $0$Walls erased, so the second pass can expect the
  // same name for its copy of the layer.
  for (const bool isUsed : {false, true}) {
    EXPECT_EQ(checkOut(), eOk);
    const KvDbObjectId copied = openAs<KvDbEntity>(copyOf(room[0]))->layerId();
    EXPECT_EQ(KvDbSymUtil::getSymbolName(copied), L"$0$Walls");
    // Being the current layer does not count as a use: check-in makes the former layer current
    // again. Only the reference that is put on the copied layer in the second pass keeps it.
    database->setCLAYER(copied);
    if (isUsed) {
      EXPECT_EQ(openAs<KvDbEntity>(reference)->setLayer(copied), eOk);
    }
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    EXPECT_EQ(database->getCLAYER(), own);
    EXPECT_EQ(copied.isErased(), !isUsed);
    EXPECT_EQ(linetypes().contains("$0$Dashed"), isUsed); // the layer needs it
    // The copied linetype must not travel back to the site as an additional one.
    EXPECT_EQ(namesIn(site->getLinetypeTableId()), linetypesBefore);
  }
}

TEST_F(XrefEdit, layersOfOtherXrefsReturnOnlyIfTheEditedOneHasThem) {
  write("Deep", newSite());
  const KvDbDatabasePtr middle = services.createDatabase();
  middle->setFilename(pathOf("Middle"));
  attach(middle, "Deep");
  EXPECT_EQ(KvDbXRefMan::load(middle, L"Deep"), eOk);
  const auto addLineOn = [](const KvDbDatabase* drawing, const KvChar* name) {
    const KvDbLinePtr line = KvDbLine::createObject();
    openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(line);
    EXPECT_EQ(line->setLayer(name), eOk);
  };
  addLineOn(middle, L"Deep|Walls");
  write("Middle", middle);
  attach(database, "Middle");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // The plan now knows the xref inside Middle as Cellar, and the next attachment takes the name
  // Deep. Comparing names would therefore lead to the wrong xref.
  block("Deep")->setName(L"Cellar");
  attach(database, "Deep", false, "Site");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  room.clear();
  for (const KvDbObjectId& id : block("Middle")->ids()) room.append(id);
  EXPECT_EQ(checkOut(), eOk);
  // The first three names are the references of the plan. The last two are the copies from Middle:
  // its reference and its line, both with the names that the plan uses.
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())),
            "Site Middle Deep Cellar Cellar|Walls ");
  // Middle has no xref Site, so this layer cannot return as a dependent one. The line arrives on
  // the layer Walls of Middle itself, which the plan shows as Middle|Walls.
  addLineOn(database, L"Site|Walls");
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  EXPECT_EQ(shownBy(block("Middle")), "Cellar Cellar|Walls Middle|Walls ");
  // Seen from Middle the xref is still called Deep. The new name in the plan must not get into its
  // file, nor may a second xref block appear there.
  const KvDbDatabasePtr saved = throughFile(block("Middle")->xrefDatabase(), {});
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(saved->getModelSpaceId())), "Deep Deep|Walls Walls ");
  EXPECT_EQ(namesIn(saved->getBlockTableId()), Names{"Deep"});
}

TEST_F(XrefEdit, whatCameForAnXrefThatIsNotLoadedIsErased) {
  write("Deep", newSite());
  const KvDbDatabasePtr middle = services.createDatabase();
  middle->setFilename(pathOf("Middle"));
  attach(middle, "Deep", true);
  EXPECT_EQ(KvDbXRefMan::load(middle, L"Deep"), eOk);
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(middle->getModelSpaceId())->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(L"Deep|Walls"), eOk);
  write("Middle", middle);
  attachAndLoad("Middle");
  // The plan attaches Deep itself but does not load it. The copies from Middle bring Deep|Walls
  // along nevertheless, and giving up must remove that layer and its linetype.
  attach(database, "Deep");
  const Names layersBefore = layers(), linetypesBefore = linetypes();
  room.clear();
  for (const KvDbObjectId& id : block("Middle")->ids()) room.append(id);
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_TRUE(layers().contains("Deep|Walls"));
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_EQ(layers(), layersBefore);
  EXPECT_EQ(linetypes(), linetypesBefore);
}

TEST_F(XrefEdit, linksStayWhetherTheirTargetsAreEditedOrNot) {
  KvDbObjectId lines[4];
  for (KvDbObjectId& line : lines)
    line = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  const auto& [first, second, third, last] = lines;
  // The links form a ring: first to second, second to third, third to last, last to first.
  // Whichever lines are edited, some links lead out of the selection and some into it.
  for (int i = 0; i < 4; ++i) link(lines[i], lines[(i + 1) % 4]);
  const auto isMerged = [](const DrawingImage::Difference& each) { // the xref uses the application of the plan
    return isChangedByMerging(each) || each.name.starts_with("AcDbRegAppTableRecord(");
  };
  // The last line stays in the site. The link of the third one to it and its own link to the first
  // have to survive the exchange with the copies.
  room = {first, second, third};
  database->startUndoRecord();
  for (int i = 0; i < 2; ++i) { // the second time, the copies have other handles
    const DrawingImage before(site);
    EXPECT_EQ(checkOut(), eOk);
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    EXPECT_TRUE(sameButForTraces(before, DrawingImage(site), isMerged));
  }
  room = {first, second};
  EXPECT_EQ(checkOut(), eOk);
  // Removing a link in the copy must reach the original, while the link of the second line, whose
  // target was not checked out, stays.
  link(copyOf(first), KvDbObjectId()); // the user removes it
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  EXPECT_TRUE(linkOf(first).isNull());
  EXPECT_EQ(linkOf(second), third);
  room = {third};
  EXPECT_EQ(checkOut(), eOk);
  // The target disappears from the site while the third line is being edited, so check-in has
  // nothing to link to and leaves the link null.
  EXPECT_EQ(openAs(last)->erase(), eOk);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  EXPECT_TRUE(linkOf(third).isNull());
}

TEST_F(XrefEdit, whatOnlyCameAlongKeepsItsPlaceInTheDrawOrder) {
  const auto model = openAs<KvDbBlockTableRecord>(site->getModelSpaceId());
  KvDbObjectIdArray lines;
  for (int i = 0; i < 4; ++i) lines.append(model->appendKvDbEntity(KvDbLine::createObject()));
  link(lines[2], lines[0], 340); // brings it along
  model->getSortentsTable()->moveToTop({lines[1]});
  const auto order = [&] {
    std::vector<KvDbObjectId> ids;
    for (const KvDbObjectId& id : model->ids(true, true, true)) ids.push_back(id);
    return ids;
  };
  const std::vector<KvDbObjectId> before = order();
  room = {lines[1], lines[2], lines[3]};
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_FALSE(copyOf(lines[0]).isNull());
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  EXPECT_EQ(order(), before);
}

// The history of the site holds the change to 1, the check-out and the change to 2. The site takes
// back the last itself, the plan then takes back the check-out, and the change to 1 has to remain.
TEST_F(XrefEdit, undoTakesBackOneStepOfTheXref) {
  site->startUndoRecord();
  openAs<KvDbLine>(room[0])->setEndPoint({1, 1, 0});
  database->startUndoRecord();
  EXPECT_EQ(checkOut(), eOk);
  site->startUndoRecord();
  openAs<KvDbLine>(room[0])->setEndPoint({2, 2, 0});
  site->undo();
  database->undo();
  EXPECT_EQ(openAs<KvDbLine>(room[0])->endPoint(), KvGePoint3d(1, 1, 0));
  EXPECT_EQ(openAs<KvDbEntity>(room[0])->visibility(), KvDb::kVisible);
}

// Undoing the edit in the host drawing would otherwise take back whatever is the newest change of the xref.
TEST_F(XrefEdit, undoIsRefusedWhileTheXrefHasOtherChanges) {
  const auto line = [this] { return openAs<KvDbLine>(room[0]); };
  // Takes the step as a member pointer, so that undo and redo go through the same checks. A
  // refusal must come before anything is changed in either drawing.
  const auto expectRefused = [&](void (KvDbDatabase::*step)()) {
    const DrawingImage before(database), siteBefore(site);
    EXPECT_EQ(errorCodeOf([&] { (database->*step)(); }), eNotApplicable);
    EXPECT_TRUE(sameButForTraces(before, DrawingImage(database), isChangedByMerging));
    EXPECT_TRUE(sameDrawings(siteBefore, DrawingImage(site)));
  };
  const KvGePoint3d original = line()->endPoint(), edited(7, 7, 0);
  EXPECT_EQ(checkOut(), eOk);
  openAs<KvDbLine>(copyOf(room[0]))->setEndPoint(edited);
  // Check-out is outside this record. The undo below therefore takes back the check-in alone, and
  // the edit is open again.
  database->startUndoRecord();
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  site->writeFile(pathOf("Site"));

  changeSite(1);
  expectRefused(&KvDbDatabase::undo);
  site->undo();
  // An open transaction of the site is an obstacle too, even if it contains no change.
  site->startTransaction();
  expectRefused(&KvDbDatabase::undo);
  site->abortTransaction();
  database->undo();
  EXPECT_FALSE(edit.isErased());
  database->redo();
  EXPECT_EQ(line()->endPoint(), edited);
  database->undo();
  // After the undo, a new change of the site stands where the check-in would have to be redone.
  // Once it is undone, the original end point is back.
  changeSite(2);
  expectRefused(&KvDbDatabase::redo);
  site->undo();
  EXPECT_EQ(line()->endPoint(), original);
}

TEST_F(XrefEdit, abortsAlsoTakeBackOtherChangesOfTheXref) {
  expectAbortsToCoverTheXref();
  database->startTransaction();
  EXPECT_EQ(checkOut(), eOk);
  site->undo(); // the application has shown the originals itself
  database->abortTransaction();
  // A redo left in the site would hide the originals again, although the edit no longer exists.
  EXPECT_FALSE(site->hasRedo());
}

TEST_F(XrefEdit, abortsTakeBackNothingOlderAndTheWholeEditOrNothing) {
  // The application has switched off undo recording of the site, before the check-out and during
  // it. The abort must show the originals again all the same, but keep the unrecorded change to 1,
  // which is older than the transaction.
  site->blockUndoRecording(true);
  changeSite(1);
  database->startTransaction();
  EXPECT_EQ(checkOut(), eOk);
  site->blockUndoRecording(false);
  // This transaction of the site is still open when the plan aborts, and ending it afterwards must
  // work.
  site->startTransaction();
  changeSite(2);
  database->abortTransaction();
  site->endTransaction();
  EXPECT_EQ(end(), 1);
  EXPECT_EQ(openAs<KvDbEntity>(room[0])->visibility(), KvDb::kVisible);

  database->startTransaction();
  EXPECT_EQ(checkOut(), eOk);
  // Clearing the history discards what the abort would need to take back the check-out. The abort
  // then fails as a whole instead of taking back only the changes to 3 and 4, which remain
  // separate steps of the site.
  site->clearUndo();
  changeSite(3);
  changeSite(4);
  EXPECT_EQ(errorCodeOf([&] { database->abortTransaction(); }), eNothingToUndo);
  EXPECT_EQ(end(), 4);
  site->undo();
  EXPECT_EQ(end(), 3);
}

// Applications without an undo controller can undo the last step, which may be a whole edit.
class XrefEditWithOneStep : public XrefEdit {
protected:
  // The base class has already made a plan under the other setting, so a new one is created once
  // stepsKept is set. Reference, site and room belong to the former plan and all have to be read
  // again.
  XrefEditWithOneStep() {
    services.stepsKept = 0;
    database = services.createDatabase();
    database->setFilename(pathOf("plan"));
    reference = insert(attachAndLoad("Site"));
    site = block("Site")->xrefDatabase();
    room.clear();
    for (const KvDbObjectId& id : block("Site")->ids()) room.append(id);
  }
  void expectRoom(const KvGePoint3d& end) const {
    EXPECT_EQ(openAs<KvDbLine>(room[0], KvDb::kForRead)->endPoint(), end);
    EXPECT_EQ(openAs<KvDbEntity>(room[0], KvDb::kForRead)->visibility(), KvDb::kVisible);
  }
  // The second round shows that a redo leaves a step that can be undone again.
  void expectUndoneAndRedone(const KvGePoint3d& before, const KvGePoint3d& after) const {
    for (int i = 0; i < 2; ++i) {
      database->undo();
      expectRoom(before);
      database->redo();
      expectRoom(after);
    }
  }
};

TEST_F(XrefEditWithOneStep, aStepOfTheHostCoversAllEditsThatItContains) {
  const KvGePoint3d original = openAs<KvDbLine>(room[0])->endPoint(), edited(7, 7, 0);
  database->startUndoRecord();
  // Edits that are given up surround the one that is checked in, all in one step of the plan. One
  // undo must therefore pass over all three and arrive at the original.
  for (const bool isGivenUp : {true, false, true}) {
    EXPECT_EQ(checkOut(), eOk);
    openAs<KvDbLine>(copyOf(room[0]))->setEndPoint(edited);
    EXPECT_EQ(isGivenUp ? edits->abortLongTransaction(edit) : edits->checkIn(edit, *refused), eOk);
  }
  expectRoom(edited);
  expectUndoneAndRedone(original, edited);
  database->startUndoRecord(); // replaces the former step
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  database->undo();
  expectRoom(edited);
  // The site must not offer its part of the edit separately after the plan has undone it.
  EXPECT_FALSE(site->hasUndo());
  database->redo();
  site->startUndoRecord();
  openAs<KvDbLine>(room[0])->setEndPoint({1, 0, 0});
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNotApplicable);
  site->undo();
  expectRoom(edited);
  EXPECT_EQ(errorCodeOf([&] { site->undo(); }), eNothingToUndo); // not half of an edit
}

// Then check-out and check-in are two steps.
TEST_F(XrefEditWithOneStep, onlyTheCheckInIsUndoneIfTheApplicationStartsNoSteps) {
  database->startTransaction();
  database->setUSERI1(1);
  database->endTransaction();
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  // Just one step is kept, and that is the check-in. The check-out can no longer be undone, so the
  // edit stays open and the next undo finds nothing.
  database->undo();
  EXPECT_FALSE(edit.isErased());
  EXPECT_FALSE(site->hasUndo());
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNothingToUndo);
}

TEST_F(XrefEditWithOneStep, aTransactionOfTheHostCoversAWholeEdit) {
  const KvGePoint3d original = openAs<KvDbLine>(room[0])->endPoint(), edited(7, 7, 0);
  for (const bool isAborted : {true, false}) {
    database->startTransaction();
    EXPECT_EQ(checkOut(), eOk);
    openAs<KvDbLine>(copyOf(room[0]))->setEndPoint(edited);
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    isAborted ? database->abortTransaction() : database->endTransaction();
    expectRoom(isAborted ? original : edited);
  }
  expectUndoneAndRedone(original, edited);
  for (const double x : {1, 2, 3}) { // later changes of the xref itself
    site->startUndoRecord();
    openAs<KvDbLine>(room[0])->setEndPoint({x, 0, 0});
  }
  site->undo();
  expectRoom({2, 0, 0});
  // The site keeps one step as well: undoing leads from 3 to 2, and the changes before it are out
  // of reach.
  EXPECT_FALSE(site->hasUndo());
}

TEST_F(XrefEditWithOneStep, abortsAlsoTakeBackOtherChangesOfTheXref) { expectAbortsToCoverTheXref(); }

// Variants of dynamic blocks are anonymous blocks, which several references can show.
TEST_F(XrefEdit, aVariantChangesOnlyForTheReferencesThatWereEdited) {
  const KvDbObjectId stranger = room[0];
  const auto newBlock = [&](const KvChar* name) {
    return addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), name);
  };
  const auto place = [](const KvDbObjectId& shown, const KvDbObjectId& in) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(shown);
    return openAs<KvDbBlockTableRecord>(in)->appendKvDbEntity(reference);
  };
  const auto firstIn = [](const KvDbObjectId& block) {
    return openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->newIterator()->objectId();
  };
  const auto shown = [](const KvDbObjectId& reference) {
    return openAs<KvDbBlockReference>(reference, KvDb::kForRead)->blockTableRecord();
  };
  const KvGePoint3d edited(7, 7, 0);
  // The order matters, because isShared below compares with kEdited: the cases after it have a
  // reference that is not edited and must keep showing the old content.
  enum Other { kNone, kEdited, kInSpace, kInBlock, kOfOuterVariant };
  for (const Other other : {kNone, kEdited, kInSpace, kInBlock, kOfOuterVariant}) {
    // The edited reference shows outer, outer contains a reference to variant, and variant
    // contains the line. The change is thus two blocks deep.
    const KvDbObjectId outer = newBlock(L"*U"), variant = newBlock(L"*U"), space = site->getModelSpaceId();
    const KvDbObjectId line = openAs<KvDbBlockTableRecord>(variant)->appendKvDbEntity(KvDbLine::createObject());
    place(variant, outer);
    link(line, stranger);
    room = {place(outer, space)};
    if (other == kEdited) room.append(place(variant, space));
    if (other == kInSpace || other == kInBlock) place(variant, other == kInBlock ? newBlock(L"Gate") : space);
    if (other == kOfOuterVariant) place(outer, space);
    EXPECT_EQ(checkOut(), eOk);
    openAs<KvDbLine>(copyOf(line))->setEndPoint(edited);
    const DrawingImage before(site);
    database->startUndoRecord();
    EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    const bool isShared = other > kEdited;
    // Follows the edited reference down to the block that holds the line now. It is a new block if
    // others share the variant, otherwise the same one with changed content.
    const KvDbObjectId now = shown(firstIn(shown(room[0])));
    EXPECT_EQ(now != variant, isShared) << other;
    EXPECT_EQ(linkOf(firstIn(now)), stranger) << other;
    EXPECT_EQ(openAs<KvDbLine>(firstIn(now), KvDb::kForRead)->endPoint(), edited) << other;
    EXPECT_EQ(openAs<KvDbLine>(line, KvDb::kForRead)->endPoint(), isShared ? KvGePoint3d() : edited) << other;
    // The outer block is replaced only if another reference shows it. In the other cases its
    // nested reference can be changed in place.
    EXPECT_EQ(shown(room[0]) != outer, other == kOfOuterVariant) << other;
    const DrawingImage after(site);
    database->undo();
    EXPECT_TRUE(sameDrawings(before, DrawingImage(site))) << other;
    database->redo();
    EXPECT_TRUE(sameDrawings(after, DrawingImage(site))) << other;
    expectSound(site);
  }
}

TEST_F(XrefEdit, variantsKeepTheirDrawOrderUnlessTheUserChangesIt) {
  const KvDbObjectId variant = addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"*U");
  const auto order = [](const KvDbObjectId& of) { return openAs<KvDbBlockTableRecord>(of)->getSortentsTable(); };
  std::vector<KvDbObjectId> lines;
  for (int i = 0; i < 4; ++i)
    lines.push_back(openAs<KvDbBlockTableRecord>(variant)->appendKvDbEntity(KvDbLine::createObject()));
  order(variant)->moveToBottom({lines[2]});
  // Describes the order by positions in lines. An entity that is not among them gives 4 and makes
  // the comparison fail.
  const auto expectOrder = [&](const std::vector<long>& expected) {
    std::vector<long> found;
    for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(variant)->ids(true, true, true))
      found.push_back(std::ranges::find(lines, id) - lines.begin());
    EXPECT_EQ(found, expected);
  };
  room = {insert(variant)};
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  expectOrder({2, 0, 1, 3});
  EXPECT_EQ(checkOut(), eOk);
  order(copyOf(variant))->moveToTop({copyOf(lines[0])});
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  expectOrder({2, 1, 3, 0});
  expectSound(site);
}

// Users make a new block of some copies, and explode it in a later edit.
TEST_F(XrefEdit, copiesCanMoveIntoABlockAndOutOfIt) {
  const auto move = [](const KvDbObjectId& id, const KvDbObjectId& to) {
    EXPECT_EQ(openAs<KvDbBlockTableRecord>(to)->assumeOwnershipOf({id}), eOk);
  };
  const auto contentOf = [](const KvDbObjectId& block) {
    std::vector<KvDbObjectId> ids;
    for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->ids(true, true, true))
      ids.push_back(id);
    return ids;
  };
  const KvDbObjectId line = room[0], door = room[1], plan = database->getModelSpaceId();
  EXPECT_EQ(checkOut(), eOk);
  const KvDbObjectId made = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*U");
  move(copyOf(line), made);
  insert(made);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  // The copy has left the edited space for a block, so its original goes too. The site gets a
  // reference to a new block that contains the line instead.
  EXPECT_TRUE(line.isErased());
  std::vector<KvDbObjectId> content = contentOf(site->getModelSpaceId());
  ASSERT_EQ(content.size(), 2u);
  EXPECT_EQ(content[0], door);
  const KvDbObjectId leaf = openAs<KvDbBlockReference>(content[1])->blockTableRecord();
  ASSERT_EQ(contentOf(leaf).size(), 1u);
  EXPECT_EQ(openAs<KvDbLine>(contentOf(leaf)[0])->endPoint(), KvGePoint3d(10, 5, 0));
  expectSound(site);

  room = {door, content[1]};
  EXPECT_EQ(checkOut(), eOk);
  const KvDbObjectId exploded = copyOf(contentOf(leaf)[0]);
  move(exploded, plan);
  // The exploded line is placed below the door, which must also be the order in the site: the line
  // first, the door second.
  openAs<KvDbBlockTableRecord>(plan)->getSortentsTable()->moveBelow({exploded}, copyOf(door));
  EXPECT_EQ(openAs(copyOf(content[1]))->erase(), eOk);
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  content = contentOf(site->getModelSpaceId());
  ASSERT_EQ(content.size(), 2u);
  EXPECT_EQ(openAs<KvDbLine>(content[0])->endPoint(), KvGePoint3d(10, 5, 0));
  EXPECT_EQ(content[1], door);
  expectSound(site);
}

TEST_F(XrefEdit, theLockedLayerHasAValidNameIfTheReferenceIsOnALayerOfAnXref) {
  // A name with a bar is reserved for records that depend on an xref. The layer made for the
  // locked reference belongs to the plan, so the bar has to be replaced.
  EXPECT_EQ(openAs<KvDbEntity>(reference)->setLayer(L"Site|Walls"), eOk);
  EXPECT_EQ(checkOut(), eOk);
  EXPECT_EQ(openAs<KvDbEntity>(reference, KvDb::kForRead)->layer(), L"Site$0$Walls-RefEdit0");
  expectSound(database);
}

TEST_F(XrefEdit, undoLeavesAnXrefAloneThatTheEditHasNotChanged) {
  site->startUndoRecord();
  openAs<KvDbLine>(room[0])->setEndPoint({1, 1, 0});
  database->startUndoRecord();
  KvDbObjectIdArray ids = room;
  // Passes no reference, unlike checkOut(), so the originals are not hidden and the site has no
  // part in this step. Undoing it must not take the latest change of the site instead.
  EXPECT_EQ(edits->checkOut(edit, ids, database->getModelSpaceId(), *refused, KvDbObjectId()), eOk);
  for (int i = 0; i < 2; ++i) {
    database->undo();
    EXPECT_TRUE(edit.isErased());
    EXPECT_EQ(openAs<KvDbLine>(room[0])->endPoint(), KvGePoint3d(1, 1, 0));
    database->redo();
    EXPECT_FALSE(edit.isErased());
  }
}

TEST_F(XrefEdit, reactorsChooseTheEntitiesIfTheListIsEmpty) {
  KvStaticRxObject<EditEvents> reactor;
  edits->addReactor(&reactor);
  KvDbObjectIdArray none;
  // Without a reactor that fills the list, an empty selection is an error.
  EXPECT_EQ(edits->checkOut(edit, none, database->getModelSpaceId(), *refused, reference), eInvalidInput);
  reactor.choose = [this](KvDbObjectIdArray& ids) { ids = room; };
  EXPECT_EQ(edits->checkOut(edit, none, database->getModelSpaceId(), *refused, reference), eOk);
  EXPECT_FALSE(copyOf(room[0]).isErased());
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  edits->removeReactor(&reactor);
}

// The originals are in a drawing that is no xref. It may end before the edit.
TEST_F(XrefEdit, anotherDrawing) {
  KvDbDatabasePtr other = newSite();
  room.clear();
  for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(other->getModelSpaceId())->ids()) room.append(id);
  const KvDbObjectId line = room[0];
  // There is no reference to lock, since the other drawing is not attached to the plan.
  reference.setNull();
  const Names layersBefore = layers(), blocksBefore = blocks();
  EXPECT_EQ(checkOut(), eOk);
  openAs<KvDbLine>(copyOf(line))->setEndPoint({7, 7, 0});
  EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
  EXPECT_EQ(openAs<KvDbLine>(line)->endPoint(), KvGePoint3d(7, 7, 0));
  EXPECT_EQ(checkOut(), eOk);
  // Ends the other drawing during the edit. Its ids must not be opened from here on. Check-in
  // fails, but the edit remains and giving it up still clears the plan.
  other.release();
  EXPECT_EQ(edits->checkIn(edit, *refused), eNoDatabase);
  EXPECT_EQ(edits->abortLongTransaction(edit), eOk);
  EXPECT_EQ(layers(), layersBefore);
  EXPECT_EQ(blocks(), blocksBefore);
}

TEST_F(XrefEdit, savingTheXrefWarnsOfItsHiddenOriginals) {
  EXPECT_EQ(checkOut(), eOk);
  // Drops earlier warnings, so that only those from saving count. There is one for the drawing,
  // not one for each hidden original.
  services.warnings.clear();
  throughFile(site, {});
  EXPECT_EQ(services.warnings.size(), 1u);
}

} // namespace
