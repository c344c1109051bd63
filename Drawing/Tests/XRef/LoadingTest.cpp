/*
 * Checks how referenced drawings are loaded, reloaded, unloaded and detached, and what the host
 * shows after each step. The tests write small drawings to a folder, attach them to the host
 * database by name and load them, which merges their layers, linetypes and blocks into the host's
 * tables under prefixed names. Results are compared as lists of names, as a text picture of the
 * host and as a log of reactor events. A file must be written before the load that reads it, but
 * not before it is attached. Steps that change the host are often also undone and redone.
 */
#include "DbDatabaseReactor.h"
#include "DbSecurity.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbUndoFiler.h"
#include "DbViewport.h"
#include "DbXrefGraph.h"
#include "Ge/KvGeExtents3d.h"
#include "TestXrefs.h"
#include "Unchecked.h"
#include "Variables/DbDrawingSettings.h"
#include "XRef/DbDrawingXrefs.h"
#include <fstream>
#include <thread>

namespace {

struct Loading : TestXrefs {
  Loading() { write("Site", newSite()); }
  // The reference is attached but not loaded, so the named file need not exist yet. Drawings that
  // refer to each other in a ring can be made this way.
  KvDbDatabasePtr siteShowing(const std::string& name, bool overlaid = false) {
    const KvDbDatabasePtr site = newSite();
    attach(site, name, overlaid);
    return site;
  }
};

TEST_F(Loading, showsTheDrawingUnderItsNames) {
  const KvDbDatabasePtr site = newSite();
  site->setINSBASE({1, 2, 3});
  site->newRegApp(L"SURVEY");
  site->getLayerDefpointsId(true);
  insert(addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"*U"));
  write("Site", site);
  const KvDbObjectId id = attachAndLoad("Site");
  // The log fixes the order: the reference is announced before cloning, ids are translated before
  // cloning is reported as finished, and "attached" comes before the end.
  EXPECT_EQ(events.heard, "start0 a0 r0 a2 r2 attach clone xlate a3 r3 cloned other attached a4 r4 end ");
  // Defpoints is shared with the host and gets no prefix; Walls belongs to the reference and gets
  // one.
  EXPECT_EQ(layers(), (Names{"Defpoints", "Site|Walls"}));
  EXPECT_EQ(linetypes(), (Names{"Site|Dashed", "Site|Spare"}));
  EXPECT_EQ(blocks(), (Names{"Site", "Site|Door"}));
  EXPECT_TRUE(shownBy(block("Site")).starts_with("Site|Walls Site|Door *U|REF"));
  EXPECT_EQ(block("Site")->origin(), KvGePoint3d(1, 2, 3));
  EXPECT_EQ(block("Site")->xrefDatabase()->xrefBlockId(), id);
  EXPECT_TRUE(layer(L"Site|Walls")->isResolved());
  EXPECT_EQ(KvDbXRefManExt::getSymbolTableRecordXrefBlockId(layer(L"Site|Walls")), id);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(layer(L"Site|Walls")->linetypeObjectId()), L"Site|Dashed");
  EXPECT_FALSE(KvDbSymUtil::getRegAppId(L"SURVEY", database).isNull());
  EXPECT_FALSE(database->hasUndo());
  KvGeExtents3d extents;
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->getGeomExtents(extents), eOk);
  // The base point set above is taken off each point, so what lies flat at z 0 ends up at z -3.
  EXPECT_EQ(extents.maxPoint(), KvGePoint3d(9, 3, -3));
}

// Colour 5 is given in the host, then the file changes from colour 1 to 3. With VISRETAIN on, the
// reloaded layer still has 5; with it off, the file wins and gives 3.
TEST_F(Loading, visretainDecidesWhoseLayersWin) {
  for (const bool retains : {true, false}) {
    // One round runs with differential undo and the other without, so the same steps are undone in
    // both modes.
    kvdbSetDiffUndoEnabled(retains);
    const std::string name = retains ? "Kept" : "Fresh";
    const KvString walls = wide(name + "|Walls");
    const KvDbDatabasePtr first = newSite(1);
    addRecord<KvDbLayerTableRecord>(first->getLayerTableId(), L"Old");
    write(name, first);
    // Each step builds on the one before: the layer can be coloured only once loading has made it,
    // and the reload needs the unloaded reference.
    expectStepsUndone({[&] { database->setVISRETAIN(retains); }, [&] { attachAndLoad(name); },
                       [&] { layer(walls.c_str())->setColorIndex(5); },
                       [&] {
                         KvDbXRefMan::unload(block(name));
                         EXPECT_EQ(layers().contains(name + "|Walls"), retains);
                       },
                       [&] {
                         write(name, newSite(3));
                         EXPECT_EQ(KvDbXRefMan::load(block(name)), eOk);
                         EXPECT_EQ(layer(walls.c_str())->colorIndex(), retains ? 5 : 3);
                         // The second file has no layer Old, so it goes even when the host keeps
                         // its layer settings.
                         EXPECT_FALSE(layers().contains(name + "|Old"));
                       },
                       [&] { EXPECT_EQ(KvDbXRefMan::detach(block(name)), eOk); }});
    EXPECT_EQ(picture(), "");
  }
}

TEST_F(Loading, theFilesLayerTakesThePlaceOfOneMadeByHand) {
  database->setVISRETAIN(false);
  // The layer is made by hand before the file is read. Its id is kept to show that the file's
  // layer, with colour 1, appears under that same id and not beside it.
  const KvDbObjectId id = attach(database, "Site"),
                     walls = KvDbXRefManExt::addNewXRefDependentLayer(id, L"Walls")->objectId();
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk); }});
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(walls)->colorIndex(), 1);
}

TEST_F(Loading, readsAnUnchangedFileOnceWhileThereIsAHistory) {
  // An open undo record gives the history something to hold the loaded drawing by.
  database->startUndoRecord();
  attachAndLoad("Site");
  const KvDbDatabasePtr first(block("Site")->xrefDatabase());
  reload("Site");
  EXPECT_EQ(block("Site")->xrefDatabase(), first.get());
  KvDbXRefMan::unloadAll(database);
  // With the reference unloaded, the history still holds the drawing. Clearing it must give up
  // exactly one count, or the drawing would leak or be freed too early.
  const long held = first->numRefs();
  database->clearUndo();
  EXPECT_EQ(first->numRefs(), held - 1);
}

TEST_F(Loading, aMissingFileIsNamedAndADamagedOneLeavesAMark) {
  attach(database, "Gone");
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::loadAll(database), eFileNotFound); }});
  EXPECT_EQ(events.heard, "start0 a0 r0 a4 r4 aborted ");
  EXPECT_EQ(services.warnings.back().second, L"Gone: File not found: Gone.dwg");
  EXPECT_EQ(block("Gone")->xrefStatus(), KvDb::kXrfFileNotFound);
  // A reference whose file is not found shows a text with its path in place of the drawing;
  // unloading takes the text away again.
  EXPECT_EQ(KvDbTextPtr(block("Gone")->newIterator()->entity())->textString(), L"Xref Gone.dwg");
  expectStepsUndone({[&] { KvDbXRefMan::unload(block("Gone")); }});
  EXPECT_TRUE(block("Gone")->newIterator()->done());
  EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eFileNotFound);
  std::ofstream(folder / "Gone.dwg") << "no drawing";
  EXPECT_NE(KvDbXRefMan::loadAll(database), eOk);
  write("Gone", newSite());
  // The damaged file left the reference unresolved. The default call succeeds without trying it
  // again, although the file is good by now; passing false loads it.
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(block("Gone")->xrefStatus(), KvDb::kXrfUnresolved);
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk); }});
  EXPECT_EQ(shownBy(block("Gone")), "Gone|Walls Gone|Door ");
}

TEST_F(Loading, loadingAllLeavesNothingUnloadedThatItDoesNotReach) {
  attachAndLoad("Site");
  KvDbXRefManExt::addNewXRefDefBlock(database, L"Site.dwg", L"Spare"); // not inserted
  // Spare is unloaded in the first step. The second step is there only to be undone, which leaves
  // something to redo while Spare stays unloaded.
  startChangedStep(database);
  KvDbXRefMan::unload(block("Spare"));
  startChangedStep(database);
  database->undo();
  EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk);
  EXPECT_TRUE(database->hasRedo() && block("Spare")->isUnloaded()); // a change would end redo
  KvDbXRefMan::unloadAll(database);
  // The veto makes the load throw, yet neither reference is still marked as unloaded: the marks go
  // before the refusal and do not come back.
  events.vetoes = true;
  EXPECT_THROW((void)KvDbXRefMan::loadAll(database, false), KvError);
  EXPECT_FALSE(block("Site")->isUnloaded() || block("Spare")->isUnloaded());
}

TEST_F(Loading, aLayerThatNamesADictionaryLeavesNoHalfMadeCopy) {
  const KvDbDatabasePtr site = newSite();
  const auto walls = openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"Walls", site.get()));
  // The material id is made to point at a dictionary, so the layer's copy meets an object of the
  // wrong kind while it is being cloned. No ids may be left without an object after the unload.
  storeUnchecked(walls, [&](KvDbLayerTableRecord& it) { it.setMaterialId(site->getScaleListDictionaryId(true)); });
  write("Site", site);
  attachAndLoad("Site");
  KvDbXRefMan::unload(block("Site"));
  expectNoLooseIds();
}

TEST_F(Loading, aFailureLeavesNothingAlsoWithoutUndo) {
  write("Outer", siteShowing("Site"));
  // A plain block in the host already has the name that the nested reference needs, so loading
  // Outer fails when it is partly done.
  addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Site");
  attach(database, "Outer");
  // With recording off, the failed load cannot be taken back through the undo history. The picture
  // and the transaction count show that it is still rolled back in full.
  database->disableUndoRecording(true);
  const std::string before = picture();
  EXPECT_EQ(KvDbXRefMan::load(block("Outer")), eDuplicateRecordName);
  EXPECT_EQ(events.heard, "start0 a0 r0 a2 r2 attach clone noClone noAttach a4 r4 aborted ");
  EXPECT_EQ(picture(), before);
  EXPECT_EQ(database->numActiveTransactions(), 0);
}

TEST_F(Loading, refusals) {
  attachAndLoad("Site");
  attach(database, "Other");
  const KvDbObjectId plain = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Plain");
  const std::string before = picture();
  // Runs load, detach, bind and unload against the same obstacle and expects one code from all
  // four, with the host unchanged.
  const auto expectRefused = [&](KvResult code) {
    // A refusal may be returned or thrown; both become a code here. Unload returns nothing, so its
    // call below supplies eOk for the case that it does not throw.
    const auto outcome = [](const std::function<KvResult()>& act) {
      try {
        return act();
      } catch (const KvError& error) {
        return error.code();
      }
    };
    EXPECT_EQ(outcome([&] { return KvDbXRefMan::load(block("Other")); }), code);
    EXPECT_EQ(outcome([&] { return KvDbXRefMan::detach(block("Site")); }), code);
    EXPECT_EQ(outcome([&] { return KvDbXRefMan::bind(block("Site")); }), code);
    EXPECT_EQ(outcome([&] { return KvDbXRefMan::unload(block("Site")), eOk; }), code);
    EXPECT_EQ(picture(), before);
  };
  events.vetoes = true;
  expectRefused(eVetoed);
  events.vetoes = false;
  KvDbDrawingSettings::of(database).setTRACEMODE(2);
  expectRefused(eTraceMode);
  KvDbDrawingSettings::of(database).setTRACEMODE(0);
  database->startUndoRecord();
  // The long transaction is written into the open undo record, so the undo below ends it.
  kvdbWriteLongTransactionUndo(database, plain);
  expectRefused(eLongTransactionActive);
  database->undo();
  // The missing file is reported only when the load gets as far as looking for it, which shows
  // that the earlier obstacles are gone.
  EXPECT_EQ(KvDbXRefMan::load(block("Other")), eFileNotFound);
  EXPECT_EQ(KvDbXRefMan::load(block("Plain")), eNotXref);
  EXPECT_EQ(KvDbXRefMan::detach(block("Plain")), eNotXref);
}

TEST_F(Loading, nestedOnesComeAlongButForOverlaysAndRings) {
  const KvDbDatabasePtr outer = newSite();
  // Outer brings three references: Inner is followed, Site is left out as an overlay of a nested
  // drawing, and Home leads back to the host. Their paths start from the folder of Outer, so
  // "../plan" is the host's own file.
  attach(outer, "Inner", false, "Inner");
  attach(outer, "Site", true);
  attach(outer, "Home", false, "../plan");
  write("sub/Outer", outer);
  // Inner refers to Outer again, which closes a second ring.
  write("sub/Inner", siteShowing("Outer"));
  write("plan", newSite());
  attach(database, "Outer", false, "sub/Outer");
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk); }});
  EXPECT_EQ(blocks(), (Names{"Inner", "Inner|Door", "Outer", "Outer|Door"}));
  // The path was "Inner" as seen from Outer; in the host it is given as seen from the host's
  // folder.
  EXPECT_EQ(block("Inner")->pathName(), L"sub\\Inner.dwg");
  ASSERT_EQ(services.warnings.size(), 2u);
  EXPECT_EQ(services.warnings[0].second, L"Circular reference from current drawing to Home");
  EXPECT_EQ(services.warnings[1].second, L"Circular reference from Inner to Outer");

  KvDbXrefGraph graph;
  KvDbXrefGraph::getFrom(database, graph);
  EXPECT_EQ(graph.hostDwg()->name(), L"plan");
  EXPECT_FALSE(graph.xrefNode(KvString(L"Outer"))->isNested());
  EXPECT_TRUE(graph.xrefNode(block("Inner")->xrefDatabase())->isNested());
  EXPECT_EQ(graph.xrefNode(block("Outer")->objectId())->out(0), graph.xrefNode(2));
  // The rings were cut during loading, so the graph built from the host has none.
  EXPECT_FALSE(graph.findCycles());
  // A nested reference cannot be detached alone; it goes together with Outer, as the two runs of
  // d2 d3 d4 below show.
  EXPECT_EQ(KvDbXRefMan::detach(block("Inner")), eNestedXref);

  events.heard.clear();
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::detach(block("Outer")), eOk); }});
  EXPECT_EQ(events.heard, "start2 d0 d0 d2 d3 d4 d2 d3 d4 end ");
  // The detached reference comes back. Its file is then replaced by one without Inner, so the
  // reload has to drop the nested blocks and layers.
  database->undo();
  write("sub/Outer", newSite());
  expectStepsUndone({[&] { reload("Outer"); }});
  EXPECT_EQ(blocks(), (Names{"Outer", "Outer|Door"}));
  EXPECT_EQ(layers(), Names{"Outer|Walls"});
}

TEST_F(Loading, aReferenceIsListedOnceAlsoIfOneInAnXrefHasItsHandle) {
  for (const bool isPlan : {false, true}) { // the same handles in both
    const KvDbDatabasePtr drawing = siteShowing("Site");
    // Attaching places the reference once and this places it again, so each of the two files holds
    // two.
    insert(KvDbSymUtil::getBlockId(L"Site", drawing));
    if (isPlan) attach(drawing, "Outer");
    write(isPlan ? "plan" : "Outer", drawing);
  }
  database = services.readFile(pathOf("plan"), false, true);
  KvDbObjectIdArray before, after;
  block("Site")->getBlockReferenceIds(before);
  ASSERT_EQ(before.size(), 2u);
  (void)before[0].openObject();
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  database->closeInput();
  block("Site")->getBlockReferenceIds(after);
  // Two come from the plan and two from Outer. Were they told apart by handle alone, those from
  // Outer would be taken for the plan's own and be missing.
  EXPECT_EQ(after.size(), 4u);
  expectSound(database);
}

TEST_F(Loading, aRingOfFilesIsCutWhateverItsBlocksAreCalled) {
  const KvDbDatabasePtr outer = siteShowing("Inner"), inner = newSite();
  // The block names Itself and Back differ from the file's name, and this path takes a detour. The
  // rings can be found only by comparing the files that the paths lead to.
  attach(outer, "Itself", false, "sub/../Outer");
  attach(inner, "Back", false, "Outer");
  write("Outer", outer);
  write("Inner", inner);
  attach(database, "Outer");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(layers(), (Names{"Inner|Walls", "Outer|Walls"}));
  EXPECT_EQ(services.warnings.size(), 2u);
}

TEST_F(Loading, aRenamedReferenceSharesNothingWithItsNamesake) {
  attachAndLoad("Site");
  // The same file is then attached again under the old name. Detaching the renamed one must not
  // take away any records of the new one.
  block("Site")->setName(L"Former");
  attachAndLoad("Site");
  EXPECT_EQ(KvDbXRefMan::detach(block("Former")), eOk);
  EXPECT_EQ(shownBy(block("Site")), "Site|Walls Site|Door ");
  expectNoLooseIds();
}

TEST_F(Loading, aRenamedReferenceKeepsTheColoursOfTheHost) {
  // Renaming the block renames its layer to Plot|Walls. The reload must match the layer by that
  // new name, or colour 5 would be lost.
  expectStepsUndone({[&] { attachAndLoad("Site"); }, [&] { layer(L"Site|Walls")->setColorIndex(5); },
                     [&] { block("Site")->setName(L"Plot"); }, [&] { reload("Plot"); }});
  EXPECT_EQ(layers(), Names{"Plot|Walls"});
  EXPECT_EQ(layer(L"Plot|Walls")->colorIndex(), 5);
}

// Renaming the block also renames the records of the xref.
TEST_F(Loading, aReactorCanRefuseTheNewNameOfAReferenceAtEachOfItsRecords) {
  struct Refuser : KvDbDatabaseReactor {
    // At 0 the reactor is idle; set to n, it refuses the nth notice.
    int countdown = 0;
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
      if (countdown > 0 && --countdown == 0) throw KvError(eVetoed);
    }
  };
  KvStaticRxObject<Refuser> reactor;
  attachAndLoad("Site");
  database->addReactor(&reactor);
  // Refuses the first notice, then the second, and so on until the rename gets through. If it
  // gives three notices, the first three tries fail and the fourth leaves the countdown at 1.
  // After each failure the old name must be back everywhere.
  for (int notice = 1;; ++notice) {
    reactor.countdown = notice;
    try {
      block("Site")->setName(L"Plot");
      break;
    } catch (const KvError&) {
      EXPECT_EQ(layers(), Names{"Site|Walls"}) << notice;
      EXPECT_FALSE(database->hasUndo()) << notice;
    }
  }
  EXPECT_GT(reactor.countdown, 0);
  EXPECT_EQ(layers(), Names{"Plot|Walls"});
  // The reactor lives on the stack, so the database has to let go of it before the test ends.
  database->removeReactor(&reactor);
}

TEST_F(Loading, aLayerCopiedUnderItsPlainNameOutlivesTheReference) {
  attachAndLoad("Site");
  const KvDbDatabasePtr other = services.createDatabase();
  // Cloning by plain name drops the prefix, so the copy is found as Walls. It must also lose its
  // mark as dependent, since the other drawing has no reference that it could depend on.
  database->wblockCloneObjects({layer(L"Site|Walls")->objectId()}, other->getLayerTableId(),
                               *KvDbIdMapping::createObject(), KvDb::kDrcPlainName);
  const KvDbLayerTableRecordPtr copy = KvDbSymUtil::getLayerId(L"Walls", other.get()).safeOpenObject();
  EXPECT_FALSE(copy->isDependent());
}

TEST_F(Loading, aSavedPlanComesBackWithItsStateAndColours) {
  write("Outer", siteShowing("Site"));
  attach(database, "Outer");
  attach(database, "Off", false, "Site");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  layer(L"Site|Walls")->setColorIndex(5);
  KvDbXRefMan::unload(block("Off"));
  const std::string before = picture();
  const KvDbDatabasePtr plan = database;
  // Goes through the default format, an older DWG version and DXF. Each round starts from the same
  // plan, which is kept in its own pointer while the database is replaced.
  for (const KvDbWriteOptions& options : {KvDbWriteOptions{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}}) {
    database = throughFile(plan, options);
    database->setFilename(plan->getFilename());
    // Saved files hold the references but not the blocks that came from them, so Outer is empty
    // until it is loaded.
    EXPECT_EQ(blocks(), (Names{"Off", "Outer", "Site"}));
    EXPECT_EQ(shownBy(block("Outer")), "");
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    // The picture includes colour 5, given in the host, and the reference Off, which the default
    // call leaves unloaded.
    EXPECT_EQ(picture(), before) << options.type;
  }
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(Loading, ownNamesAndBack) {
  attachAndLoad("Site");
  KvDbDatabasePtr site(block("Site")->xrefDatabase());
  const std::string merged = picture();
  // The loaded drawing takes its own tables back, so its names lose their prefix and its records
  // leave the host. The second step merges them again.
  expectStepsUndone({[&] {
                       site->restoreOriginalXrefSymbols();
                       EXPECT_EQ(shownBy(block("Site")), "Walls Door ");
                       EXPECT_EQ(namesIn(site->getLinetypeTableId()), (Names{"Dashed", "Spare"}));
                       EXPECT_EQ(blocks(), Names{"Site"});
                     },
                     [&] { site->restoreForwardingXrefSymbols(); }});
  EXPECT_EQ(picture(), merged);
  // The pointer taken above keeps the loaded drawing alive. Without a host it shows its own names
  // again and has no block that stands for it.
  database.release(); // the loaded drawing outlives it
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(site->getModelSpaceId())), "Walls Door ");
  EXPECT_TRUE(site->xrefBlockId().isNull());
}

TEST_F(Loading, aViewportFreezesItsLayersByEitherOfTheirIds) {
  attachAndLoad("Site");
  const KvDbLinePtr own = KvDbLine::createObject();
  own->setEndPoint({1, 1, 0});
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(own);
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  viewport->setDatabaseDefaults(database);
  // The viewport is square, so the height of the view follows from the larger side of what is
  // visible.
  viewport->setWidth(1);
  viewport->setHeight(1);
  database->setCurrentLayout(L"Layout1");
  openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
  const KvDbObjectId listed = layer(L"Site|Walls")->objectId();
  const KvDbObjectId used = block("Site")->newIterator()->entity()->layerId();
  // A merged layer has two ids, one in the host's table and one that the entities of the reference
  // use.
  EXPECT_NE(static_cast<KvDbStub*>(listed), static_cast<KvDbStub*>(used));
  const auto toArray = [](const KvDbObjectId& id) { return KvDbObjectIdArray{id}; };
  // Freezes by one id and thaws by the other, then the other way round. While frozen, only the
  // host's line of 1 by 1 counts and the height stays under 2; once thawed, the reference pushes
  // it over 4.
  for (const auto& [frozen, thawed] : {std::pair(listed, used), {used, listed}}) {
    viewport->freezeLayersInViewport(toArray(frozen));
    viewport->zoomExtents();
    EXPECT_LT(viewport->viewHeight(), 2);
    viewport->thawLayersInViewport(toArray(thawed));
    viewport->zoomExtents();
    EXPECT_GT(viewport->viewHeight(), 4);
  }
}

TEST_F(Loading, anExplodedReferenceGivesPiecesWithTheirOwnNames) {
  attachAndLoad("Site");
  const KvDbObjectId placed = insert(block("Site")->objectId());
  expectStepsUndone({[&] { EXPECT_EQ(openAs<KvDbBlockReference>(placed)->explodeToOwnerSpace(), eOk); }});
  // Exploding leaves the reference in place: the two Sites are the attached one and the placed
  // one. The pieces follow with their plain names, while the block keeps the prefixed ones.
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())), "Site Site Walls Door ");
  EXPECT_EQ(shownBy(block("Site")), "Site|Walls Site|Door ");
}

TEST_F(Loading, aStepOfTheReferenceCanGoWithOneOfTheHost) {
  attachAndLoad("Site");
  KvDbDatabase* site = block("Site")->xrefDatabase();
  database->startUndoRecord();
  site->startUndoRecord();
  // Ties the open steps of both drawings together. Only the reference is changed, from 1 to 7, and
  // the tied step has to undo that too.
  kvdbRecordSharedStep(database, site);
  site->setLTSCALE(7);
  expectUndoneAndRedone(std::vector{1.0, 7.0}, [&] { return site->getLTSCALE(); });
}

TEST_F(Loading, twoThreadsGetEachReferenceOnce) {
  KvDbObjectIdArray ids;
  // Three references share one file, so each still needs layers of its own.
  for (const char* name : {"A", "B", "C"}) ids.append(attach(database, name, false, "Site"));
  // The mode is set before the second thread starts, and the thread is joined before the support
  // for threads is stopped.
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(2);
  std::thread other([&] { EXPECT_EQ(KvDbXRefMan::load(ids), eOk); });
  EXPECT_EQ(KvDbXRefMan::load(ids), eOk);
  other.join();
  kvThreadsStop(2);
  // Among the events only "xlate" has an x, so this counts translations: three and not six,
  // although both threads ask for all three references.
  EXPECT_EQ(std::count(events.heard.begin(), events.heard.end(), 'x'), 3);
  const KvDbDatabasePtr first(openAs<KvDbBlockTableRecord>(ids[0], KvDb::kForRead)->xrefDatabase());
  // The loaded drawing takes over the host's threading mode and also follows later changes to it.
  EXPECT_EQ(first->multiThreadedMode(), KvDb::kMTRendering);
  database->setMultiThreadedMode(KvDb::kSTMode);
  EXPECT_EQ(first->multiThreadedMode(), KvDb::kSTMode);
  EXPECT_EQ(layers(), (Names{"A|Walls", "B|Walls", "C|Walls"}));
}

// --- without loading

TEST_F(Loading, definitionsAndRecordsByHand) {
  using Ext = KvDbXRefManExt;
  const KvDbObjectId id = Ext::addNewXRefDefBlock(database, L"a.dwg", L"A", false, L"", 0x500)->objectId();
  EXPECT_EQ(id.getHandle(), KvDbHandle(0x500));
  EXPECT_TRUE(services.getPasswordCache()->newIterator()->done()) << "no password was given";
  // Names are compared without regard to case, so "a" finds the existing record A and gives it the
  // new path, the overlay flag and the new spelling.
  EXPECT_EQ(Ext::addNewXRefDefBlock(database, L"Site.dwg", L"a", true)->objectId(), id);
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::load(block("A")), eOk); }});
  // Once the reference is loaded, the same call returns it with its old path.
  EXPECT_EQ(Ext::addNewXRefDefBlock(database, L"b.dwg", L"A")->pathName(), L"Site.dwg");
  database->startUndoRecord();
  KvDbXRefMan::setOverlaid(block("A"), false);
  expectUndoneAndRedone(std::vector{true, false}, [&] { return block("A")->isFromOverlayReference(); });

  const KvDbObjectId plain = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Plain");
  // Refused calls must not use up handles, so the next free one is compared after all of them.
  const KvDbHandle seed = database->handseed();
  EXPECT_EQ(errorCodeOf([&] { Ext::addNewXRefDefBlock(database, L"p.dwg", L"Plain"); }), eDuplicateRecordName);
  struct Refusal : KvStaticRxObject<KvDbObjectReactor> {
    void openedForModify(const KvDbObject*) override { throw KvError(eNotApplicable); }
  } refusal;
  // Makes the block table refuse to be opened for writing, so the call fails after its arguments
  // were accepted.
  openAs(database->getBlockTableId())->addReactor(&refusal);
  EXPECT_EQ(errorCodeOf([&] { Ext::addNewXRefDefBlock(database, L"new.dwg", L"New"); }), eNotApplicable);
  openAs(database->getBlockTableId())->removeReactor(&refusal);
  EXPECT_EQ(errorCodeOf([&] { Ext::addNewXRefDependentLayer(id, L"DEFPOINTS"); }), eReservedLayer);
  EXPECT_EQ(errorCodeOf([&] { Ext::addNewXRefDependentLinetype(id, L"bylayer"); }), eReservedLinetype);
  EXPECT_EQ(errorCodeOf([&] { Ext::addNewXRefDependentLayer(plain, L"Walls"); }), eNotXref);
  EXPECT_EQ(database->handseed(), seed);
  // The prefix follows the spelling given last, "a" and not "A".
  EXPECT_EQ(Ext::addNewXRefDependentLinetype(id, L"Dots")->getName(), L"a|Dots");
  EXPECT_EQ(Ext::addNewXRefDependentTextStyle(id, L"")->getName(), L"SHAPE|REF");

  attach(database, "Used");
  // Only references that are placed nowhere are purged. Used was inserted when it was attached,
  // and Plain stays because it is no reference.
  expectStepsUndone({[&] { Ext::purgeUnreferencedXrefs(database); }});
  EXPECT_EQ(picture(), "Plain0{} Used5{} ");
}

TEST(XrefFileNames, loseDriveFolderAndExtension) {
  const KvString longName(std::wstring(600, L'n').c_str());
  // Only the last extension goes, a drive is cut even without a slash after it, and a dot in a
  // folder name starts no extension. A name of 600 letters must come through whole.
  const std::pair<KvString, KvString> cases[] = {{L"C:\\dwg\\site.plan.dwg", L"site.plan"},
                                                 {L"C:site", L"site"},
                                                 {L"a.b/site", L"site"},
                                                 {L".dwg", L""},
                                                 {longName + L".dwg", longName}};
  for (const auto& [path, name] : cases) EXPECT_EQ(kvFileNameFromPath(path), name);
}

} // namespace
