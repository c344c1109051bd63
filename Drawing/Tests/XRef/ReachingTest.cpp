// Access to a loaded xref from outside: stored ids, linked views, the scale of the host drawing, overrides of layers
// and the list of files.
#include "DbBlockIterator.h"
#include "DbDictionary.h"
#include "DbIndexFilterManager.h"
#include "DbLayerFilter.h"
#include "DbScale.h"
#include "DbSpatialFilter.h"
#include "DbStubFactory.h"
#include "DbTextStyleTableRecord.h"
#include "DbPlaceHolder.h"
#include "DbUCSTable.h"
#include "DbViewTable.h"
#include "DbViewport.h"
#include "DbXRefLayerPropertyOverride.h"
#include "DbXrefObjectId.h"
#include "Files/FileDependencyList.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiLinetypeTraits.h"
#include "TestXrefs.h"

namespace {

// Fixture around a host drawing, database, that the tests let refer to files they write
// themselves. The tests hold ids of three kinds: pairs of block and handle that survive a reload,
// ids of the host's own records, and ids that belong to the drawing of the reference and die with
// it.
class Reaching : public TestXrefs {
protected:
  // A second call only rewrites the file, since the block exists by then. The returned id names
  // the block in the host and the handle in the file, so an id from an earlier call still fits
  // only because the same steps give the view the same handle again.
  KvDbXrefObjectId attachSiteWithView(double lens) { // without loading it
    const KvDbDatabasePtr site = newSite();
    const KvDbObjectId view = addRecord<KvDbViewTableRecord>(site->getViewTableId(), L"North");
    openAs<KvDbViewTableRecord>(view)->setLensLength(lens);
    write("Site", site);
    KvDbXrefObjectId id;
    id.setXrefId(block("Site").isNull() ? attach(database, "Site") : block("Site")->objectId(), view.getHandle());
    return id;
  }
};

TEST_F(Reaching, anIdLoadsItsReferenceOnlyIfNobodyHasDecidedOtherwise) {
  const KvDbXrefObjectId view = attachSiteWithView(7);
  // The id itself is not spoilt by a refused load: it gives null during the veto, and the same id
  // loads the file once the veto is lifted.
  events.vetoes = true;
  EXPECT_TRUE(view.resolveObjectId().isNull());
  events.vetoes = false;
  EXPECT_EQ(KvDbSymUtil::getSymbolName(view.resolveObjectId()), L"North");
  // An explicit unload is a decision of the user. Resolving the id must respect it, so it gives
  // null and the status stays kXrfUnloaded.
  KvDbXRefMan::unload(block("Site"));
  EXPECT_TRUE(view.resolveObjectId().isNull());
  EXPECT_EQ(block("Site")->xrefStatus(), KvDb::kXrfUnloaded);

  attach(database, "Lost");
  EXPECT_EQ(kvdbEnsureXrefLoaded(block("Lost")), eFileNotFound);
  // Events of the failed attempt are dropped here, so that the empty list at the end proves that
  // the second call does not try the missing file again.
  events.heard.clear();
  EXPECT_EQ(kvdbEnsureXrefLoaded(block("Lost")), eOk);
  // Model space is no reference, so there is nothing to load and the call succeeds without an
  // event.
  EXPECT_EQ(kvdbEnsureXrefLoaded(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())), eOk);
  EXPECT_EQ(events.heard, "");
}

// Blocks of a loaded xref are listed with the ids of its own drawing.
TEST_F(Reaching, idsOfBlocksOpenNothingWhenTheDrawingOfTheirReferenceIsGone) {
  // Each way ends the use of the drawing that was loaded first. The lambdas look up the host
  // through the fixture when they run, because every round replaces it.
  const std::pair<const char*, std::function<void()>> ways[] = {
      {"unloaded", [&] { KvDbXRefMan::unload(block("Site")); }},
      {"reloaded",
       [&] {
         // The file is written anew before the reload, so the block gets the content of another
         // drawing and the id from the first one must not lead into it.
         write("Site", newSite(3));
         reload("Site");
       }},
      {"detached", [&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); }},
      {"bound", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }},
      {"inserted", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk); }},
      {"undone",
       [&] {
         database->undo();
         // The test expects the id to be dead only after the undo data has been cleared as well.
         database->clearUndo();
       }},
  };
  for (const auto& [name, removeSite] : ways) {
    SCOPED_TRACE(name);
    database = services.createDatabase();
    database->setFilename(pathOf("plan"));
    write("Site", newSite());
    // The record has to start before the reference is attached, so that one undo takes back both
    // attaching and loading.
    if (std::string(name) == "undone") database->startUndoRecord();
    attachAndLoad("Site");
    const KvDbObjectId door = KvDbSymUtil::getBlockId(L"Site|Door", database);
    const KvDbHandle handle = door.getHandle();
    // Without this check, an id that was erased from the beginning would pass all that follows.
    ASSERT_FALSE(door.isErased());
    removeSite();
    for (int i = 0; i < 1000; ++i) // they would take the place of the id if it were free
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
    EXPECT_TRUE(door.isErased());
    EXPECT_EQ(door.database(), nullptr);
    // The id stays readable after its drawing has gone: it reports itself as erased, has no
    // database, but still knows its handle.
    EXPECT_EQ(door.getHandle(), handle);
    // The result depends on the flag for erased objects and not on the mode: without it the id is
    // merely erased, with it the caller learns that the object cannot come back.
    for (const KvDb::OpenMode mode : {KvDb::kForRead, KvDb::kForWrite, KvDb::kForNotify}) {
      KvDbObjectPtr object;
      EXPECT_EQ(door.openObject(object, mode), eWasErased);
      EXPECT_EQ(door.openObject(object, mode, true), ePermanentlyErased);
    }
  }
}

// Counts ids through a factory of its own while references with many ids are loaded and unloaded.
// Ids of released drawings are kept for a while, so the expected numbers are neither zero nor the
// sum of all loads.
TEST_F(Reaching, idsOfFormerReferencesTakeLimitedMemory) {
  // Static, because a member function of a local class cannot use automatic variables of the
  // enclosing function.
  static std::atomic<int> s_numIds;
  struct Factory : KvDbStubExtFactory {
    KvDbStub* createStub(KvRxObject* drawing, const KvDbHandle& handle) override {
      // The comparison adds 1 or 0. Ids with a null handle are left out here and in freeStub
      // alike, so the count stays balanced.
      s_numIds += !handle.isNull();
      return KvDbStubExtFactory::createStub(drawing, handle);
    }
    void freeStub(KvDbStub* stub) override {
      // The handle must be read before the base class frees the id.
      s_numIds -= !stub->handle().isNull();
      KvDbStubExtFactory::freeStub(stub);
    }
  };
  const Names names{"A", "B", "C"};
  for (const std::string& name : names) {
    write(name, newSite());
    attach(database, name);
  }
  // Installed after the files are written and attached, so that ids created for these preparations
  // are not counted.
  kvdbSetStubFactoryFunc([]() -> KvDbStubFactory* { return new Factory; });
  const auto loadWithIds = [&](const std::string& name, KvUInt64 count) {
    EXPECT_EQ(KvDbXRefMan::load(block(name)), eOk);
    KvDbDatabase* const reference = block(name)->xrefDatabase();
    // Creates ids without objects, from the first handle that the drawing has not used, until it
    // holds about count ids. With a count of 0 the file is just loaded.
    for (KvUInt64 handle = reference->handseed(); reference->approxNumObjects() < long(count); ++handle)
      (void)reference->getKvDbObjectId(handle, true);
  };
  const auto reloadOften = [&] {
    for (int i = 0; i < 10; ++i) {
      loadWithIds("A", 70'000);
      KvDbXRefMan::unload(block("A"));
    }
  };
  database->setVISRETAIN(true); // unloading erases no layers, which would also remove the reactor
  loadWithIds("A", 0);
  const KvDbObjectId door = KvDbSymUtil::getBlockId(L"A|Door", database);
  KvDbXRefMan::unload(block("A"));
  const auto model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  // An object of the host now names an id whose drawing has already been released. After one more
  // load and unload the reactor must have been dropped, as it would otherwise hold on to that id.
  KvDbEntityPtr(model->newIterator()->entity(KvDb::kForWrite))->addPersistentReactor(door);
  loadWithIds("A", 0);
  KvDbXRefMan::unload(block("A"));
  EXPECT_TRUE(KvDbEntityPtr(model->newIterator()->entity())->getPersistentReactors().isEmpty()) << "not kept for ever";
  reloadOften();
  // Ten rounds created about 700,000 ids, of which those of the last four unloaded drawings
  // remain, 280,000.
  EXPECT_EQ(s_numIds, 4 * 70'000);
  for (const std::string& name : names) loadWithIds(name, 200'000);
  KvDbXRefMan::unloadAll(database);
  // All three drawings together are kept although they exceed the former number; the 280,000 older
  // ids have gone.
  EXPECT_EQ(s_numIds, 3 * 200'000) << "the application may have collected these at once";
  reloadOften();
  // More is kept than after the first ten rounds: the last eight drawings with 560,000 ids, while
  // the 600,000 from before have been freed.
  EXPECT_EQ(s_numIds, 8 * 70'000);
  loadWithIds("A", 800'000);
  KvDbXRefMan::unload(block("A"));
  // One large drawing is kept as a whole and displaces all the older ones.
  EXPECT_EQ(s_numIds, 800'000);
  // The factory function is taken away before the host is released. The count can still reach 0
  // only if the ids go back to the factory that created them.
  kvdbSetStubFactoryFunc(nullptr);
  database.release();
  EXPECT_EQ(s_numIds, 0);
}

TEST_F(Reaching, aViewportFollowsItsViewThroughReloadsAndFiles) {
  const KvDbXrefObjectId view = attachSiteWithView(7);
  const KvDbObjectId id =
      openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  openAs<KvDbViewport>(id)->setModelView(view);
  // Opens the viewport anew for each call, so the lens length is what the synchronisation has
  // stored and not a value from an earlier open.
  const auto synced = [](const KvDbObjectId& viewport) {
    EXPECT_EQ(openAs<KvDbViewport>(viewport)->syncModelView(), eOk);
    return openAs<KvDbViewport>(viewport)->lensLength();
  };
  EXPECT_EQ(synced(id), 7);
  KvDbXRefMan::unload(block("Site"));
  // Synchronising does not load a reference that was unloaded on purpose, but reports the link as
  // unresolved.
  EXPECT_EQ(openAs<KvDbViewport>(id)->syncModelView(), eLinkedViewUnresolved);
  // Only the file changes here. The returned id is not needed, because the viewport keeps its own
  // link to the block and the handle.
  attachSiteWithView(8);
  reload("Site");
  EXPECT_EQ(synced(id), 8);

  write("plan", database);
  // The plan was saved with a lens length of 8 and the file of the reference now says 9. Getting 9
  // shows that the link itself was saved and leads to the current file.
  attachSiteWithView(9);
  const KvDbDatabasePtr read = services.readFile(pathOf("plan"));
  EXPECT_EQ(synced(read->getKvDbObjectId(id.getHandle())), 9);
}

// A viewport of the host drawing must not keep ids of a drawing that is released after unloading.
TEST_F(Reaching, aSyncedViewportNamesNothingOfTheReference) {
  const KvDbDatabasePtr site = newSite();
  const KvDbObjectId own = addRecord<KvDbViewTableRecord>(site->getViewTableId(), L"North");
  const KvDbDictionaryPtr styles = site->getVisualStyleDictionaryId(true).safeOpenObject();
  // The view gets an id of each kind that a viewport could take over by mistake: a visual style, a
  // coordinate system and a background.
  openAs<KvDbViewTableRecord>(own)->setVisualStyle(styles->getAt(L"Realistic"));
  const KvDbObjectId ucs = addRecord<KvDbUCSTableRecord>(site->getUCSTableId(), L"Slope");
  openAs<KvDbUCSTableRecord>(ucs)->setOrigin({1, 2, 3});
  openAs<KvDbViewTableRecord>(own)->setUcs(ucs);
  openAs<KvDbViewTableRecord>(own)->setBackground(site->addKvDbObject(KvDbPlaceHolder::createObject()));
  write("Site", site);
  KvDbXrefObjectId view;
  view.setXrefId(attach(database, "Site"), own.getHandle());
  const KvDbObjectId id =
      openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  openAs<KvDbViewport>(id)->setModelView(view);
  EXPECT_EQ(openAs<KvDbViewport>(id)->syncModelView(), eOk);
  KvDbXRefMan::unload(block("Site"));
  expectNoLooseIds();
  // The style is found by its name in the dictionary of the host, so it does not depend on the
  // released drawing.
  EXPECT_EQ(openAs<KvDbViewport>(id)->visualStyle(),
            openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->getAt(L"Realistic"));
  KvGePoint3d origin;
  KvGeVector3d x, y;
  // The coordinate system arrives as plain numbers, which stay valid without the record they came
  // from.
  openAs<KvDbViewport>(id)->getUcs(origin, x, y);
  EXPECT_EQ(origin, KvGePoint3d(1, 2, 3));
}

TEST_F(Reaching, linetypesFollowTheScaleOfTheHost) {
  write("Site", newSite());
  attachAndLoad("Site");
  // Receives the attributes of a linetype and keeps just the scale; it starts with 1, which is
  // what would remain if the scale of the host were ignored.
  struct Taker : KvStaticRxObject<KvGiLinetypeTraits> {
    void setDashes(const KvGiLinetype::Dashes&) override {}
    void setPatternLength(double) override {}
    double scale() const override { return factor; }
    void setScale(double value) override { factor = value; }
    double factor = 1;
  } taker;
  database->setMSLTSCALE(true);
  // The file of the reference is already written, so only the host has this scale. One unit on
  // paper now stands for 4 units of the drawing, hence the expected factor 4.
  openAs<KvDbScale>(kvdbFindScale(database, L"1:1"))->setDrawingUnits(4);
  KvDbSymUtil::getLinetypeId(L"Site|Spare", database.get()).safeOpenObject()->setAttributes(&taker);
  EXPECT_EQ(taker.factor, 4);
}

TEST_F(Reaching, aReloadBringsWhatTheHostHasNotChanged) {
  using Override = KvXRefLayerPropertyOverride;
  // Writes the file with a chosen colour and state of the layer, so that a later reload can bring
  // values that differ from those of the host.
  const auto writeSite = [&](KvInt16 color, bool isOff) {
    const KvDbDatabasePtr site = newSite(color);
    openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"Walls", site.get()))->setIsOff(isOff);
    write("Site", site);
  };
  writeSite(1, false);
  attachAndLoad("Site");
  EXPECT_FALSE(Override::hasAnyXRefLayerOverrides(database.get()));
  // With recording switched off, the change leaves no note of an override; the check below
  // succeeds only if the layer is compared with the reference.
  Override::disableXRefLayerPropertyOverrideRecording();
  layer(L"Site|Walls")->setDescription(L"ours"); // found by comparison
  Override::enableXRefLayerPropertyOverrideRecording();
  EXPECT_TRUE(Override::hasXRefLayerOverride(layer(L"Site|Walls")->objectId(), Override::kDescription));

  services.setVISRETAINMODE(0x7FF);
  reload("Site");
  layer(L"Site|Walls")->setColorIndex(5);
  KvCmTransparency half;
  half.setAlpha(128);
  EXPECT_EQ(layer(L"Site|Walls")->setTransparency(half), eOk);
  // The file changes in colour, which the host has overridden, and in the off state, which it has
  // not. After the reload the colour is therefore still 5, but the layer is off.
  writeSite(2, true);
  expectStepsUndone({[&] { reload("Site"); }});
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 5);
  EXPECT_EQ(layer(L"Site|Walls")->description(), L"ours");
  EXPECT_EQ(layer(L"Site|Walls")->transparency(), half);
  EXPECT_TRUE(layer(L"Site|Walls")->isOff());
  EXPECT_EQ(KvDbSymUtil::getSymbolName(layer(L"Site|Walls")->linetypeObjectId()), L"Site|Dashed");
  // Without the override the next reload takes the colour from the file, which is 2.
  Override::removeXRefLayerOverride(database.get(), Override::kColor);
  reload("Site");
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 2);
}

TEST_F(Reaching, theListOfFilesFollowsLoadingBindingAndUndo) {
  write("Tree", newSite());
  const KvDbDatabasePtr site = newSite();
  add<KvDbTextStyleTableRecord>(site->getTextStyleTableId(), L"Notes")->setFileName(L"notes.shx");
  attach(site, "Tree");
  write("Site", site);
  const auto needed = [&] {
    Names names;
    for (const KvFileDependencyInfoPtr& file : KvDbDrawingFileList::of(database).fileList().ownEntries())
      if (file->fullFileName.left(3) != L"txt")
        names.insert(file->fullFileName.right(file->feature == kXrefFeature ? 8 : 9).toUtf8());
    return names;
  };
  std::vector<Names> states{needed()};
  // Each change gets its own undo record, so that states holds the start and one entry for each
  // step that can be undone.
  const auto step = [&](const Names& expected, auto change) {
    database->startUndoRecord();
    change();
    EXPECT_EQ(states.emplace_back(needed()), expected);
  };
  step({"Site.dwg", "Tree.dwg"}, [&] { attachAndLoad("Site"); });
  // Binding moves the text style into the host, so its font is listed from now on, while the
  // nested Tree remains a reference.
  step({"Tree.dwg", "notes.shx"}, [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); });
  step({"notes.shx"}, [&] { EXPECT_EQ(KvDbXRefMan::detach(block("Tree")), eOk); });
  expectUndoneAndRedone(states, needed);
}

TEST_F(Reaching, entitiesAreFoundByTheLayersOfTheHostDrawing) {
  const KvDbDatabasePtr site = newSite();
  insert(KvDbSymUtil::getBlockId(L"Door", site)); // the second reference on layer 0
  write("Site", site);
  attachAndLoad("Site");
  // Layers are named as the host knows them. Layer 0 of the reference has no prefix, and its two
  // block references must both be found.
  for (const auto& [name, count, entityClass] :
       {std::tuple(L"Site|Walls", 1, KvDbLine::desc()), std::tuple(L"0", 2, KvDbBlockReference::desc())}) {
    const KvDbLayerFilterPtr layer = KvDbLayerFilter::createObject();
    layer->add(name);
    const KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(block("Site"), layer);
    int found = 0;
    for (it->start(); !it->currentId().isNull(); it->nextId(), ++found)
      EXPECT_EQ(it->currentId().safeOpenObject()->isA(), entityClass);
    EXPECT_EQ(found, count);
  }
}

// Files contain an inverted clip as an outline around everything that is to be shown.
TEST_F(Reaching, invertedClipsLeaveRoomForXrefsThatAreNotLoaded) {
  write("Site", newSite()); // a line to (10, 5)
  const KvDbObjectId siteId = attach(database, "Site"),
                     group = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Group");
  const KvDbBlockReferencePtr nested = KvDbBlockReference::createObject();
  nested->setBlockTableRecord(siteId);
  openAs<KvDbBlockTableRecord>(group)->appendKvDbEntity(nested);
  // The clip is put on a reference to the xref itself and on one to a block that contains it,
  // since the extents have to be found through the nesting too.
  for (const KvDbObjectId& shown : {siteId, group}) {
    const KvDbBlockReferencePtr reference = openAs<KvDbBlockReference>(insert(shown));
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(reference, clip);
    clip->setDefinition({{1, 1}, {2, 2}}, KvGeVector3d::kZAxis);
    clip->setFilterInverted(true);
    KvGiClipBoundary boundary;
    bool isEnabled;
    clip->getDefinition(boundary, isEnabled);
    KvGeExtents2d box;
    box.addPoints(boundary.points);
    // The point lies far outside the clip from (1, 1) to (2, 2). It is in the outline only if the
    // extents of the reference are known without the caller having loaded it.
    EXPECT_TRUE(box.contains(KvGePoint2d(10, 5)));
    KvDbXRefMan::unload(block("Site")); // so far, it has not been loaded yet
  }
}

} // namespace
