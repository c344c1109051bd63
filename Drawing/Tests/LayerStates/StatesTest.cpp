/*
 * Tests what the layer state manager does with the states of one drawing: saving, comparing,
 * restoring, renaming, deleting, importing and editing them. The LayerStates fixture supplies the
 * drawing and turns layers and state names into text, which the tests compare before and after a
 * call. Tests of undo open an undo record before each piece of work, collect one text after it,
 * and hand the list to expectUndoneAndRedone(). Reactors log the notifications, refuse a change or
 * release the drawing in the middle of a call. The remaining tests look at viewports, managers
 * without a drawing, files, copies and records with unusual contents.
 */
#include "TestLayerStates.h"
#include "DbViewTable.h"
#include "DbViewport.h"
#include "Files.h"
#include "DbBlockTableRecord.h"
#include <functional>

namespace {

// Writes the notifications into one string, so that a single comparison checks their names, number
// and order. For a renaming, "renaming" and "not renamed" carry the old name and "renamed" the new
// one.
struct Events : KvStaticRxObject<KvDbLayerStateManagerReactor> {
  std::string heard;
  // The parentheses make a std::string first; adding two plain character pointers would not
  // compile.
  void note(const char* event, const KvString& name) { heard += event + (" " + name.toUtf8() + "; "); }
  void layerStateCreated(const KvString& name, const KvDbObjectId&) override { note("created", name); }
  void layerStateCompareFailed(const KvString& name, const KvDbObjectId&) override { note("differs", name); }
  void layerStateToBeRestored(const KvString& name, const KvDbObjectId&) override { note("restoring", name); }
  void layerStateRestored(const KvString& name, const KvDbObjectId&) override { note("restored", name); }
  void abortLayerStateRestore(const KvString& name, const KvDbObjectId&) override { note("not restored", name); }
  void layerStateToBeDeleted(const KvString& name, const KvDbObjectId&) override { note("deleting", name); }
  void layerStateDeleted(const KvString& name) override { note("deleted", name); }
  void layerStateToBeRenamed(const KvString& name, const KvString&) override { note("renaming", name); }
  void layerStateRenamed(const KvString&, const KvString& name) override { note("renamed", name); }
  void abortLayerStateRename(const KvString& name, const KvString&) override { note("not renamed", name); }
};

TEST_F(LayerStates, switchBetweenTwoStatesWithUndo) {
  std::vector<std::string> steps{layers() + names()};
  // The record is opened before the work, so that each text in steps belongs to one undo step.
  // steps[0] is the state before the first.
  const auto step = [&](auto work) {
    database->startUndoRecord();
    work();
    steps.push_back(layers() + names());
  };
  step([&] { EXPECT_EQ(states->saveLayerState(L"Furniture", Manager::kMaskAll), eOk); });
  // Names of states are found regardless of case.
  EXPECT_TRUE(states->compareLayerStateToDb(L"furniture"));
  step([&] {
    open(walls)->setColor(KvCmColor(KvCmEntityColor::kForeground));
    open(pipes)->setIsOff(true);
    open(pipes)->setLinetypeObjectId(linetype(L"Dashed"));
    open(zero)->setColorIndex(3);
    database->setCLAYER(walls);
  });
  EXPECT_FALSE(states->compareLayerStateToDb(L"Furniture"));
  step([&] { EXPECT_EQ(states->saveLayerState(L"Pipes", Manager::kMaskAll), eOk); });
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Furniture"), eOk); });
  // steps[1] was noted right after Furniture was saved. Only its layer part is compared, since the
  // names behind it now include Pipes as well.
  EXPECT_EQ(layers(), steps[1].substr(0, layers().size()));
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Pipes"), eOk); });
  EXPECT_TRUE(states->compareLayerStateToDb(L"Pipes"));
  // The transaction makes one undo step of both changes. The deletion has to come first, because a
  // renaming to a name in use is refused.
  step([&] {
    database->startTransaction();
    EXPECT_EQ(states->deleteLayerState(L"Furniture"), eOk);
    EXPECT_EQ(states->renameLayerState(L"Pipes", L"Furniture"), eOk);
    database->endTransaction();
  });
  step([&] { EXPECT_EQ(states->renameLayerState(L"Furniture", L"Water"), eOk); });
  EXPECT_EQ(names(), "Water ");
  expectUndoneAndRedone(steps, [&] { return layers() + names(); });
}

TEST_F(LayerStates, namedViewsFollowTheirState) {
  const KvDbObjectId night = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Roof by night"),
                     plan = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Plan");
  EXPECT_EQ(states->saveLayerState(L"Night", Manager::kMaskAll), eOk);
  // The view refers to the state in another case and must still follow it. The second view names a
  // state that does not exist, and keeps that name throughout.
  openAs<KvDbViewTableRecord>(night)->setLayerState(L"night");
  openAs<KvDbViewTableRecord>(plan)->setLayerState(L"Another");
  const auto shown = [&] {
    return openAs<KvDbViewTableRecord>(night, KvDb::kForRead)->getLayerState().toUtf8() + ", " +
           openAs<KvDbViewTableRecord>(plan, KvDb::kForRead)->getLayerState().toUtf8() + ", " + names();
  };
  std::vector<std::string> steps{shown()};
  database->startUndoRecord();
  EXPECT_EQ(states->renameLayerState(L"Night", L"Dark"), eOk);
  steps.push_back(shown());
  EXPECT_EQ(steps.back(), "Dark, Another, Dark ");
  // No new undo record is opened for the import, so it is undone together with the renaming.
  const KvDbDatabasePtr other = services.createDatabase();
  KvDbLayerState::save(other, L"Dark", Manager::kMaskAll);
  // The import replaces the state of the same name, and the view must not lose its reference by
  // that.
  EXPECT_EQ(states->importLayerStateFromDb(L"Dark", other), eOk);
  EXPECT_EQ(shown(), steps.back()) << "replaced";
  database->startUndoRecord();
  EXPECT_EQ(states->deleteLayerState(L"Dark"), eOk);
  steps.push_back(shown());
  // The view's reference is emptied along with the deleted state, and no state name is left at the
  // end.
  EXPECT_EQ(steps.back(), ", Another, ");
  expectUndoneAndRedone(steps, shown);
}

TEST_F(LayerStates, reactorsAreNotifiedAndRefusalsReturned) {
  Events events;
  EXPECT_TRUE(states->addReactor(&events));
  // The same reactor is not added twice, otherwise each event would be heard double.
  EXPECT_FALSE(states->addReactor(&events));
  // An empty name and one that begins with an asterisk are refused before a notification is sent.
  for (const KvChar* name : {L"", L"*Night"}) EXPECT_EQ(states->saveLayerState(name, Manager::kMaskAll), eInvalidInput);
  EXPECT_EQ(states->restoreLayerState(L"A"), eKeyNotFound);
  EXPECT_EQ(states->saveLayerState(L"A", Manager::kMaskAll), eOk);
  // Hidden states are left out when getLayerStateNames() gets false, as is done below.
  EXPECT_EQ(states->saveLayerState(L"B", Manager::kMaskHidden), eOk);
  // The first name is taken by B, regardless of case, and the second is not allowed. Both attempts
  // are announced and then reported as aborted, which gives two pairs of events for A.
  for (const KvChar* name : {L"b", L"*A"}) EXPECT_EQ(states->renameLayerState(L"A", name), eKeyNotFound);
  EXPECT_EQ(states->restoreLayerState(L"A"), eOk);
  // Makes the drawing differ from A, so that the comparison sends "differs A".
  open(walls)->setIsLocked(true);
  EXPECT_FALSE(states->compareLayerStateToDb(L"A"));
  EXPECT_EQ(states->deleteLayerState(L"A"), eOk);
  EXPECT_EQ(
      events.heard,
      "created A; created B; renaming A; not renamed A; renaming A; not renamed A; restoring A; restored A; differs A; "
      "deleting A; deleted A; ");
  KvArray<KvString> visible;
  // A is deleted and B is hidden, so the call succeeds with an empty list.
  EXPECT_EQ(states->getLayerStateNames(visible, false), eOk);
  EXPECT_TRUE(visible.isEmpty());
  EXPECT_TRUE(states->removeReactor(&events));
}

TEST_F(LayerStates, aFailedRestoreChangesNothing) {
  // Throws as soon as the object it watches is opened for a change, which stops the restore
  // halfway.
  struct Refusing : KvStaticRxObject<KvDbObjectReactor> {
    void openedForModify(const KvDbObject*) override { throw KvError(eVetoed); }
  } refusing;
  Events events;
  EXPECT_EQ(states->saveLayerState(L"A", Manager::kMaskAll), eOk);
  // Both layers now differ from the state, so the restore has to touch both. Whatever it has done
  // to Walls must be taken back when Pipes refuses.
  open(walls)->setColorIndex(2);
  open(pipes)->setColorIndex(2);
  const std::string before = layers();
  open(pipes, KvDb::kForRead)->addReactor(&refusing);
  states->addReactor(&events);
  EXPECT_EQ(states->restoreLayerState(L"A"), eVetoed);
  EXPECT_EQ(layers(), before);
  EXPECT_EQ(events.heard, "restoring A; not restored A; ");
  // Opened for reading, since opening for writing would call the reactor and throw. Both reactors
  // are local and have to be removed before they go out of scope, as the drawing lives longer.
  open(pipes, KvDb::kForRead)->removeReactor(&refusing);
  states->removeReactor(&events);
}

TEST_F(LayerStates, aViewportGetsItsOwnLook) {
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
  viewport->freezeLayersInViewport({walls});
  // With the viewport's id the colour becomes an override there, and the layer's own colour stays.
  open(pipes)->setColor(
      [] {
        KvCmColor color;
        color.setRGB(1, 2, 3);
        return color;
      }(),
      id);
  // The pointer still holds the viewport open for writing; this ends that before others open it.
  viewport->downgradeOpen();
  EXPECT_EQ(states->saveLayerState(L"Here", Manager::kMaskAll, id), eOk);
  EXPECT_TRUE(states->layerStateHasViewportData(L"Here"));
  EXPECT_TRUE(states->compareLayerStateToDb(L"Here", id));
  // Takes away both things that the state has saved for the viewport, the frozen layer and the
  // colour, so that the next comparison must fail.
  openAs<KvDbViewport>(id)->thawAllLayersInViewport();
  open(pipes)->removeViewportOverrides(id);
  const std::string everywhere = layers();
  EXPECT_FALSE(states->compareLayerStateToDb(L"Here", id));
  // The saved look goes into overrides of this viewport, which is why layers() gives the same text
  // as before.
  EXPECT_EQ(states->restoreLayerState(L"Here", id, Manager::kRestoreAsViewportOverrides), eOk);
  EXPECT_TRUE(states->compareLayerStateToDb(L"Here", id));
  EXPECT_TRUE(openAs<KvDbViewport>(id)->isLayerFrozenInViewport(walls));
  EXPECT_EQ(layers(), everywhere);
  // The id must be that of a viewport; a layer's id is refused.
  EXPECT_EQ(states->saveLayerState(L"X", Manager::kMaskAll, walls), eNotThatKindOfClass);
}

TEST_F(LayerStates, aManagerWithoutDrawingRefuses) {
  const KvDbLayerStateManagerPtr unbound = KvDbLayerStateManager::createObject();
  KvDbDatabasePtr gone = services.createDatabase();
  // This pointer keeps the manager alive after its drawing is gone. The other manager never had a
  // drawing.
  const KvDbLayerStateManagerPtr orphan(gone->getLayerStateManager());
  // With A saved first, the refusals below come from the lost drawing and not from a state that
  // never was.
  EXPECT_EQ(orphan->saveLayerState(L"A", Manager::kMaskAll), eOk);
  gone.release();
  // The codes differ by method: some report the missing drawing, others only that the state cannot
  // be found. Callers may tell them apart, so each is fixed here.
  for (const KvDbLayerStateManagerPtr& manager : {unbound, orphan}) {
    EXPECT_EQ(manager->getDatabase(), nullptr);
    EXPECT_TRUE(manager->layerStatesDictionaryId(true).isNull());
    EXPECT_FALSE(manager->hasLayerState(L"A") || manager->isDependentLayerState(L"A"));
    EXPECT_FALSE(manager->compareLayerStateToDb(L"A"));
    EXPECT_THROW(manager->layerStateHasViewportData(L"A"), KvError);
    EXPECT_EQ(manager->restoreLayerState(L"A"), eNoDatabase);
    EXPECT_EQ(manager->renameLayerState(L"A", L"B"), eNoDatabase);
    EXPECT_EQ(manager->importLayerStateFromDb(L"A", database), eNoDatabase);
    EXPECT_EQ(manager->setLayerStateMask(L"A", Manager::kMaskAll), eKeyNotFound);
    EXPECT_EQ(manager->exportLayerState(L"A", nullptr), eKeyNotFound);
    EXPECT_EQ(manager->removeLayerStateLayers(L"A", {L"0"}), eUnknownState);
    // Layer 0 belongs to the fixture's drawing, which is not the manager's, as that has none.
    EXPECT_EQ(manager->addLayerStateLayers(L"A", {zero}), eDifferentDatabase);
    KvArray<KvString> found;
    EXPECT_EQ(manager->getLayerStateNames(found), eNotInitialized);
    EXPECT_EQ(manager->getLayerStateLayers(found, L"A", true), eKeyNotFound);
  }
  // This static function throws where the manager's methods return a code.
  EXPECT_EQ(errorCodeOf([] { KvDbLayerState::save(nullptr, L"A", Manager::kMaskAll); }), eNoDatabase);
}

TEST_F(LayerStates, aReactorMayReleaseTheDrawing) {
  // Holds the only reference to the drawing, so that its release in a notification destroys the
  // drawing while the manager is still at work.
  struct Releasing : KvStaticRxObject<KvDbLayerStateManagerReactor> {
    KvDbDatabasePtr drawing;
    void layerStateCreated(const KvString&, const KvDbObjectId&) override { drawing.release(); }
    void layerStateCompareFailed(const KvString&, const KvDbObjectId&) override { drawing.release(); }
    void layerStateToBeRestored(const KvString&, const KvDbObjectId&) override { drawing.release(); }
    void layerStateToBeDeleted(const KvString&, const KvDbObjectId&) override { drawing.release(); }
    void layerStateToBeRenamed(const KvString&, const KvString&) override { drawing.release(); }
  } releasing;
  // Each entry leads to one of the notifications above. The comparison is with a missing state, so
  // false is the expected answer and is turned into eOk.
  const std::function<KvResult(Manager*)> ways[] = {
      [](Manager* manager) { return manager->saveLayerState(L"B", Manager::kMaskAll); },
      [](Manager* manager) { return manager->compareLayerStateToDb(L"B") ? eKeyNotFound : eOk; },
      [](Manager* manager) { return manager->restoreLayerState(L"A"); },
      [](Manager* manager) { return manager->deleteLayerState(L"A"); },
      [](Manager* manager) { return manager->renameLayerState(L"A", L"B"); }};
  for (const auto& way : ways) {
    releasing.drawing = services.createDatabase();
    Manager* const manager = releasing.drawing->getLayerStateManager();
    // A is saved before the reactor is added, or its creation would already release the drawing.
    EXPECT_EQ(manager->saveLayerState(L"A", Manager::kMaskAll), eOk);
    manager->addReactor(&releasing);
    // The manager must not be used after this call, as nothing here keeps it alive. The difference
    // of the pointers is the index of the entry that failed.
    EXPECT_EQ(way(manager), eOk) << &way - ways;
    EXPECT_TRUE(releasing.drawing.isNull());
  }
}

TEST_F(LayerStates, aCopyOfTheWholeDrawingHasThemToo) {
  open(pipes)->setLinetypeObjectId(linetype(L"Dashed"));
  const std::string furnished = layers();
  EXPECT_EQ(states->saveLayerState(L"Furniture", Manager::kMaskAll), eOk);
  // From here on only the saved state refers to Dashed for this layer, so the copy has to bring
  // the linetype along for the state's sake.
  open(pipes)->setLinetypeObjectId(database->getLinetypeContinuousId());
  open(walls)->setColorIndex(2);
  useLayers();
  const KvDbDatabasePtr copy = database->wblock();
  EXPECT_EQ(copy->getLayerStateManager()->restoreLayerState(L"Furniture"), eOk);
  EXPECT_EQ(describe(copy), furnished);
}

TEST_F(LayerStates, aLongDescriptionComesBackFromFiles) {
  const KvString description(L'x', 3000);
  EXPECT_EQ(states->saveLayerState(L"Furniture", Manager::kMaskAll), eOk);
  EXPECT_EQ(states->setLayerStateDescription(L"Furniture", description), eOk);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    // Declared within the loop, so that the text from the first file cannot stand in for a failed
    // reading of the second.
    KvString read;
    EXPECT_EQ(throughFile(database, {type})->getLayerStateManager()->getLayerStateDescription(L"Furniture", read), eOk);
    EXPECT_EQ(read, description);
  }
}

TEST_F(LayerStates, editingKeepsWhatOtherProgramsHaveStored) {
  EXPECT_EQ(states->saveLayerState(L"Old", Manager::kMaskAll), eOk);
  // without description; the name and the id of one layer follow each other, and one value is unknown
  const KvResBufPtr items = KvResBuf::newRb(91, KvInt32(Manager::kMaskAll));
  // Appends to the end of the chain. The first layer has the name "0" but the id of Walls, and the
  // id counts: colour 5 goes to Walls below while layer 0 keeps 7.
  for (const KvResBufPtr& item :
       {KvResBuf::newRb(8, L"0"), KvResBuf::newRb(330, walls), KvResBuf::newRb(62, KvInt16(5)),
        KvResBuf::newRb(8, L"Pipes"), KvResBuf::newRb(62, KvInt16(256)), KvResBuf::newRb(48, 1.5)})
    items->last()->setNext(item);
  // Something that another program might attach to the record; it has to survive the later saving
  // under the same name.
  openAs<KvDbXrecord>(record(L"Old"))->createExtensionDictionary();
  EXPECT_EQ(openAs<KvDbXrecord>(record(L"Old"))->setFromRbChain(items), eOk);

  const std::string before = layers();
  KvString text;
  // The chain has no description yet, which is an error on reading, but setting one adds it.
  EXPECT_EQ(states->getLayerStateDescription(L"Old", text), eInvalidResBuf);
  EXPECT_EQ(states->setLayerStateDescription(L"Old", L"as built"), eOk);
  EXPECT_EQ(states->getLayerStateDescription(L"Old", text), eOk);
  EXPECT_EQ(text, L"as built");
  open(pipes)->setColorIndex(4);
  EXPECT_EQ(states->restoreLayerState(L"Old"), eOk);
  EXPECT_EQ(open(walls)->colorIndex(), 5);
  EXPECT_EQ(open(pipes)->colorIndex(), 4); // "by layer" is no colour for a layer
  EXPECT_EQ(open(zero)->colorIndex(), 7);

  KvArray<KvString> listed;
  EXPECT_EQ(states->getLayerStateLayers(listed, L"Old"), eOk);
  EXPECT_EQ(listed, (KvArray<KvString>{L"Walls", L"Pipes"}));
  // Walls is listed already and must not appear twice; only layer 0 is new.
  EXPECT_EQ(states->addLayerStateLayers(L"Old", {zero, walls}), eOk);
  const KvDbDatabasePtr other = services.createDatabase();
  EXPECT_EQ(states->addLayerStateLayers(L"Old", {zero, other->getLayerZeroId()}), eDifferentDatabase);
  // The name given is that of the layer, although the record knows it by id beside another name.
  EXPECT_EQ(states->removeLayerStateLayers(L"Old", {L"Walls"}), eOk);
  EXPECT_EQ(states->getLayerStateLayers(listed, L"Old"), eOk);
  EXPECT_EQ(listed, (KvArray<KvString>{L"Pipes", L"0"}));
  const KvDbXrecordPtr edited = openAs<KvDbXrecord>(record(L"Old"));
  std::string codes;
  for (const KvDbXrecordIterator& item : *edited) codes += std::to_string(item.curRestype()) + " ";
  // The mask and the new description come first. Then follows Pipes with 8, 62 and the unknown 48
  // as they were, and last the added layer 0, written by id from 330 on. The three items of Walls
  // are gone.
  EXPECT_EQ(codes, "91 301 8 62 48 330 90 62 370 331 1 440 ");
  EXPECT_EQ(states->saveLayerState(L"Old", Manager::kMaskAll), eOk);
  // The record is filled anew and not replaced, so its extension dictionary remains.
  EXPECT_FALSE(openAs<KvDbXrecord>(record(L"Old"))->extensionDictionary().isErased());
}

TEST_F(LayerStates, layersThatTheStateLacksCanBeHidden) {
  const KvDbObjectId late = add(L"Late");
  EXPECT_EQ(open(late)->erase(), eOk);
  // Only Walls is in the group, so the state lists it as on and Pipes as off. Late is erased at
  // this moment and does not get into the state.
  EXPECT_EQ(KvDbLayerState::saveGroup(database, L"Walls only", {walls}, Manager::kMaskOnOff, 0, 1), eOk);
  EXPECT_EQ(open(late)->erase(false), eOk);
  // The option concerns layers that the state lacks: Late is frozen but not turned off, while
  // Pipes is turned off by the state itself.
  EXPECT_EQ(states->restoreLayerState(L"Walls only", KvDbObjectId(), Manager::kRestoreOthersFrozen), eOk);
  EXPECT_FALSE(open(walls)->isOff());
  EXPECT_TRUE(open(pipes)->isOff());
  EXPECT_TRUE(open(late)->isFrozen() && !open(late)->isOff());
  KvArray<KvString> others;
  // With true, the call lists the layers that are missing from the state instead of those in it.
  EXPECT_EQ(states->getLayerStateLayers(others, L"Walls only", true), eOk);
  EXPECT_EQ(others, (KvArray<KvString>{L"Late"}));
}

} // namespace
