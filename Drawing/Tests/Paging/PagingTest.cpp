// Objects that leave memory and come back.
#include "ByThreads.h"
#include "DbDatabaseAccess.h"
#include "DbIdMapping.h"
#include "DbLayerTable.h"
#include "DbObjectName.h"
#include "DbRoot/KvHandleTree.h"
#include "DrawingWithEverything.h"
#include "PagesInMemory.h"
#include "Paging/DbPager.h"
#include "RealDrawings.h"
#include "TestObject.h"
#include "UnreliableDisk.h"
#include "XRefMan.h"
#include <set>

namespace {

// Any bit of the mask counts, so an object written to a page and one merely dropped because its
// file still has it are both out.
bool isOut(const KvDbObjectId& id) { return id->flags(kResolverMask) != 0; }
// An empty result means that everything valid has left, and a failed comparison prints what
// stayed. The id is tested for validity first, because isOut dereferences it.
std::string objectsIn(KvDbDatabase* drawing) { // those that are still in memory
  std::string names;
  for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); id.isValid() && !isOut(id))
      names += kvDbGetObjectIdName(id).toUtf8() + " " + id.objectClass()->name().toUtf8() + "; ";
  return names;
}
// Callbacks use this during saving. It walks the whole handle tree, so they call it at each
// hundredth event and not at each one.
int numObjectsIn(KvDbDatabase* drawing) {
  int count = 0;
  for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); id.isValid() && !isOut(id)) ++count;
  return count;
}
// Opens everything, which makes it a candidate. Some files have remains of objects that cannot be read.
void openAll(KvDbDatabase* drawing) {
  // The try block is the body of the loop, so an object that throws is skipped and the walk goes
  // on. The opened object is held by a temporary pointer and closed at the end of the statement,
  // and closing is what makes it a candidate. The second argument lets erased objects be opened
  // too.
  for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next()) try {
      KvDbObjectId(it.getCurrentObjectId()).openObject(KvDb::kForRead, true);
    } catch (const KvError&) {
    }
}

class Paging : public KvTestHost {
protected:
  // The controller has to be in place before a test makes its first drawing. By default objects
  // can leave in both ways: through a page, or by being dropped and read again from their file.
  explicit Paging(int type = KvDb::kPage | KvDb::kUnload) { services.pages = PagesInMemory::create(type); }

  // Line i ends at (i, 1, 0), so the x of its end point tells later which line it was. Start
  // points keep x = 0 until a test changes them.
  static std::string lineFile(KvDbHostAppServices& host, int lines, KvDb::DwgVersion version = KvDb::vAC32) {
    const KvDbDatabasePtr drawing = host.createDatabase();
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    for (int i = 0; i < lines; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setDatabaseDefaults(drawing);
      line->setEndPoint({double(i), 1, 0});
      model->appendKvDbEntity(line);
    }
    return fileOf(drawing, {KvDb::kDwg, version});
  }
  // The ids come in the order of the block: in a drawing from lineFile, index i is the line that
  // ends at x = i.
  static std::vector<KvDbObjectId> linesOf(KvDbDatabase* drawing) {
    std::vector<KvDbObjectId> ids;
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
    for (const KvDbObjectId& id : model->ids()) ids.push_back(id);
    return ids;
  }

  // Tests replace services.pages to change how objects leave. With nullptr a new drawing has no
  // paging, and its pageObjects returns false.
  KvStaticRxObject<WithPages<HostServices>> services;
};

// --- nothing is lost

TEST_F(Paging, aReplacedBlockHasItsEntitiesAgainAfterUndo) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  // The argument says whether recording is disabled, so false turns it on, which the undo below
  // needs.
  drawing->disableUndoRecording(false);
  KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject(),
                          successor = KvDbBlockTableRecord::createObject();
  block->setName(L"Door");
  successor->setName(L"Gate");
  KvDbLinePtr line = KvDbLine::createObject();
  const KvDbObjectId id = KvDbSymbolTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block),
                     lineId = block->appendKvDbEntity(line);
  drawing->startUndoRecord();
  block->handOverTo(successor);
  // Open objects cannot leave memory. Without these releases the passes would skip the block and
  // the line, and undo would be tested on objects that had stayed in.
  block.release(), successor.release(), line.release();
  drawing->pageObjects();
  drawing->undo();
  // Sends out what undo has restored, so the owner checked next has to survive leaving memory as
  // well.
  drawing->pageObjects();
  EXPECT_EQ(lineId.safeOpenObject()->ownerId(), id);
  const KvDbDatabasePtr read = throughFile(drawing, {});
  EXPECT_EQ(read->getKvDbObjectId(lineId.getHandle())->ownerId(), read->getKvDbObjectId(id.getHandle()));
}

TEST_F(Paging, aDrawingWithEverythingIsEqualAfterAllWasOutAndBack) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const DrawingImage before(drawing);
  // The second turn writes objects that were themselves read from pages, so a loss caused by
  // coming back shows too.
  for (int turn = 0; turn < 2; ++turn) {
    openAll(drawing);
    EXPECT_TRUE(drawing->pageObjects() && drawing->pageObjects()); // writing a page may open another object
    EXPECT_EQ(objectsIn(drawing), "");
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
  }
  services.pages = nullptr;
  EXPECT_TRUE(haveSameRecords(fileOf(drawingWithEverything(services), {KvDb::kDwg}), fileOf(drawing, {KvDb::kDwg})));
}

TEST_F(RealDrawings, areEqualAfterAllObjectsWereOutAndBack) {
  // A second host reads the same bytes with paging while the host of the fixture reads them
  // without, so that a difference points to paging.
  KvStaticRxObject<WithPages<HostServices>> paged;
  paged.pages = PagesInMemory::create(KvDb::kPage | KvDb::kUnload);
  for (const RealDrawing& file : all(".dwg"))
    for (const bool partial : {false, true}) {
      SCOPED_TRACE(file.name + (partial ? ", partially opened" : ""));
      const KvDbDatabasePtr untouched = services.readFile(streamOf(file.bytes()).get(), false, partial);
      const KvDbDatabasePtr drawing = paged.readFile(streamOf(file.bytes()).get(), false, partial);
      openAll(untouched);
      openAll(drawing);
      drawing->pageObjects();
      drawing->pageObjects();
      EXPECT_EQ(objectsIn(drawing), "");
      EXPECT_TRUE(haveSameRecords(untouched, drawing));
    }
}

TEST_F(RealDrawings, areSavedAlikeIfObjectsAreOnlyUnloaded) {
  KvStaticRxObject<WithPages<HostServices>> paged;
  paged.pages = PagesInMemory::create(KvDb::kUnload);
  for (const RealDrawing& file : all(".dwg")) {
    SCOPED_TRACE(file.name);
    const KvDbDatabasePtr untouched = services.readFile(streamOf(file.bytes()).get(), false, true);
    const KvDbDatabasePtr drawing = paged.readFile(streamOf(file.bytes()).get(), false, true);
    // The bytes are thrown away. Saving is done for its effect on the drawings: it reads their
    // objects and, in the paged one, may drop them again. The comparison follows afterwards.
    for (const KvDbDatabasePtr& each : {untouched, drawing}) fileOf(each, {KvDb::kDwg});
    EXPECT_TRUE(haveSameRecords(untouched, drawing));
  }
}

TEST_F(Paging, whatFilesDoNotContainIsBackToo) {
  services.stepsKept = 10;
  const KvDbDatabasePtr drawing = services.createDatabase();
  const auto allOut = [&] {
    openAll(drawing);
    EXPECT_TRUE(drawing->pageObjects() && drawing->pageObjects()); // writing a page may open another object
    EXPECT_EQ(objectsIn(drawing), "");
  };
  // whether a layer is in use
  const KvDbObjectId unused = drawing->getLayerDefpointsId(true);
  KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject())->generateUsageData();
  allOut();
  EXPECT_FALSE(KvDbLayerTableRecordPtr(unused.safeOpenObject())->isInUse());

  // the text in the place of a missing xref
  const KvDbObjectId xref = KvDbXRefManExt::addNewXRefDefBlock(drawing, L"gone.dwg", L"Gone")->objectId();
  EXPECT_EQ(KvDbXRefMan::load(drawing, L"Gone"), eFileNotFound);
  allOut();
  EXPECT_FALSE(KvDbBlockTableRecordPtr(xref.safeOpenObject())->newIterator()->done());

  // which names are taken
  KvDbLayerTableRecordPtr roof = KvDbLayerTableRecord::createObject();
  roof->setName(L"Roof");
  const KvDbObjectId roofId = KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(roof);
  // roof is still open and stays in memory, while the table that knows its name can leave.
  drawing->pageObjects();
  // The source has another name. The table must still find Roof under the same id after it came
  // back and after this copy.
  roof->copyFrom(unused.safeOpenObject());
  EXPECT_EQ(KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject())->getAt(L"Roof"), roofId);
  roof.release();

  // that undo can bring back the name of a record
  drawing->startUndoRecord();
  // Renaming frees the old name, so the next request for that layer makes a second one. Undo then
  // has to erase the second and give the name back to the first, although everything was out in
  // between.
  KvDbLayerTableRecordPtr(unused.safeOpenObject(KvDb::kForWrite))->setName(L"Points");
  allOut();
  const KvDbObjectId second = drawing->getLayerDefpointsId(true);
  drawing->undo();
  EXPECT_TRUE(second.isErased());
  EXPECT_EQ(drawing->getLayerDefpointsId(), unused);
}

TEST_F(Paging, unfinishedCopiesStayInMemory) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId layer = drawing->getLayerZeroId();
  const KvDbIdMappingPtr ids = KvDbIdMapping::createObject();
  // The last argument defers the translation of references, so the copy is unfinished when the
  // pass runs. The source layer may leave, the copy may not, and aborting must then still be able
  // to remove it.
  drawing->deepCloneObjects({layer}, drawing->getLayerTableId(), *ids, true);
  KvDbIdPair copy(layer);
  ASSERT_TRUE(ids->lookup(copy));
  drawing->pageObjects();
  EXPECT_TRUE(isOut(layer) && !isOut(copy.value()));
  drawing->abortDeepClone(*ids);
  EXPECT_FALSE(copy.value().isValid());
}

// --- what applications see

struct PartialPaging : Paging {
  // Objects stay in the stream until they are opened, so the drawing goes on reading from it after
  // this function has returned.
  KvDbDatabasePtr openPartially(int lines) {
    return services.readFile(streamOf(lineFile(services, lines)).get(), false, true);
  }
};

// An application walks through a drawing, changes some lines, and saves it, with a tenth of it in memory.
TEST_F(PartialPaging, aWalkAndSavingNeedOnlyAPartOfTheMemory) {
  constexpr int kLines = 5000;
  const KvSmartPtr<KvMemoryStream> file = streamOf(lineFile(services, kLines));
  KvDbDatabasePtr drawing = services.readFile(file.get(), false, true);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  ASSERT_EQ(lines.size(), size_t(kLines));
  // A running count is kept instead of walking the tree: each opened line adds one, each object
  // that the controller lets go subtracts one. A pass stops when 250 are left. At i = 300 the
  // count is 301 and falls to 250; at i = 400 it is back at 350, its peak, which is below the
  // limit of 500.
  int numIn = 0, most = 0;
  services.pages->answer = [&](const KvDbObjectId&) { return numIn > kLines / 20 ? --numIn, eOk : eStopPaging; };
  for (int i = 0; i < kLines / 2; ++i) {
    const KvDbLinePtr line = lines[size_t(i)].safeOpenObject(i % 7 ? KvDb::kForRead : KvDb::kForWrite);
    if (i % 7 == 0) line->setStartPoint({-1, double(i), 0});
    most = std::max(most, ++numIn);
    if (i % 100 == 0) drawing->pageObjects();
  }
  EXPECT_LT(most, kLines / 10);
  EXPECT_TRUE(lines[0]->flags(kObjectPageOnDisk) && lines[1].objectLeftOnDisk());

  services.pages->answer = nullptr;
  drawing->pageObjects();
  // Returning true lets the page be stored. The lambda is mutable because written has to keep its
  // value from call to call.
  services.pages->onWrite = [&, written = 0]() mutable {
    if (++written % 100 == 0) most = std::max(most, numObjectsIn(drawing));
    return true;
  };
  // This overwrites the stream from which lines that are out may still have to be read.
  drawing->save(file.get());
  const std::string older = fileOf(drawing, {KvDb::kDwg, KvDb::vAC15}), text = fileOf(drawing, {KvDb::kDxf});
  EXPECT_LT(most, kLines / 10);
  EXPECT_GT(services.pages->nextKey, kLines);
  services.pages = nullptr;
  file->rewind();
  for (const KvSmartPtr<KvMemoryStream>& saved : {file, streamOf(older), streamOf(text)}) {
    drawing = services.readFile(saved.get());
    int i = 0;
    for (const KvDbObjectId& id : linesOf(drawing)) {
      const KvDbLinePtr line = id.safeOpenObject();
      ASSERT_TRUE(line->endPoint().x == i && line->startPoint().x == (i % 7 || i >= kLines / 2 ? 0 : -1)) << i;
      ++i;
    }
    EXPECT_EQ(i, kLines);
  }
}

// Reading its begin marker from the file names a block.
TEST_F(PartialPaging, blocksKeepNamesThatTheirFileDoesNotHave) {
  // Without pages the renamed block is a changed object and has to stay, but its unchanged begin
  // marker can be dropped and read again, and that brings along the name from the file.
  services.pages->type = KvDb::kUnload;
  for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC32}) {
    const KvDbDatabasePtr original = services.createDatabase();
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(L"*U");
    KvDbBlockTablePtr(original->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
    const std::string file = fileOf(original, {KvDb::kDwg, version});
    const KvDbDatabasePtr drawing = services.readFile(streamOf(file).get(), false, true);
    const KvDbObjectId id = drawing->getKvDbObjectId(block->objectId().getHandle());
    KvDbBlockTableRecordPtr(id.safeOpenObject(KvDb::kForWrite))->setName(L"Door");
    openAll(drawing);
    drawing->pageObjects();
    // Reads the marker once more, now that the block has its new name. If the name from the file
    // were applied again, Door would be lost.
    openAll(drawing);
    EXPECT_EQ(KvDbBlockTableRecordPtr(id.safeOpenObject())->getName(), L"Door") << version;
  }
}

// The application has no pages, and overwrites the file from which the objects come.
TEST_F(PartialPaging, savingNeedsOnlyAPartOfTheMemoryAlsoWithoutPages) {
  constexpr int kLines = 3000;
  services.pages->type = KvDb::kUnload;
  const KvSmartPtr<KvMemoryStream> file = streamOf(lineFile(services, kLines));
  const KvDbDatabasePtr drawing = services.readFile(file.get(), false, true);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  int most = 0;
  // Each assignment to answer copies this lambda, and asked starts at 0 in each copy. most is
  // captured by reference, so it keeps the peak of the whole test.
  const auto count = [&, asked = 0](const KvDbObjectId&) mutable {
    if (++asked % 100 == 0) most = std::max(most, numObjectsIn(drawing));
    return eOk;
  };
  // Opening each line forces whatever is out to be read. The first lines, as many as changed says,
  // must start at x = -1 and the rest at 0.
  const auto check = [](const std::vector<KvDbObjectId>& ids, int changed) {
    for (int i = 0; i < kLines; ++i) {
      const KvDbLinePtr line = ids[size_t(i)].safeOpenObject();
      ASSERT_TRUE(line->endPoint().x == i && line->startPoint().x == (i < changed ? -1 : 0)) << i;
    }
  };
  services.pages->answer = count;
  check(linesOf(services.readFile(streamOf(fileOf(drawing, {KvDb::kDwg, KvDb::vAC15})).get())), 0);
  for (int i = 0; i < 3; ++i) {
    KvDbLinePtr(lines[size_t(i)].safeOpenObject(KvDb::kForWrite))->setStartPoint({-1, 0, 0});
    services.pages->answer = count;
    drawing->save(file.get());
    services.pages->answer = nullptr;
    // pageObjects has not run since the save, so it must have been saving itself that let this
    // unchanged line go.
    EXPECT_TRUE(isOut(lines[kLines / 2]));
    drawing->pageObjects(); // what has changed is not in the first file
    check(lines, i + 1);
    drawing->pageObjects();
    file->rewind();
    check(linesOf(services.readFile(file.get())), i + 1);
  }
  EXPECT_LT(most, kLines / 5);
  // Switching to this mode has to bring back everything that was out.
  drawing->setMultiThreadedMode(KvDb::kMTRendering);
  EXPECT_EQ(std::ranges::count_if(lines, isOut), 0);
}

// All objects may have a say in it.
TEST_F(PartialPaging, choosingTheVersionOfAFileNeedsOnlyAPartOfTheMemory) {
  constexpr int kLines = 3000;
  for (const int type : {KvDb::kUnload | KvDb::kPage, int(KvDb::kUnload)}) {
    services.pages = PagesInMemory::create(type);
    const KvDbDatabasePtr drawing =
        services.readFile(streamOf(lineFile(services, kLines, KvDb::vAC27)).get(), false, true);
    int most = 0;
    services.pages->answer = [&, asked = 0](const KvDbObjectId&) mutable {
      if (++asked % 100 == 0) most = std::max(most, numObjectsIn(drawing));
      return eOk;
    };
    // The input is vAC27 and no version is asked for, so saving has to choose one. The first six
    // characters of a DWG file tell which one it took.
    EXPECT_EQ(fileOf(drawing, {}).substr(0, 6), "AC1032");
    EXPECT_LT(most, kLines / 5);
    EXPECT_LT(numObjectsIn(drawing), kLines / 5);
  }
}

TEST_F(PartialPaging, readingAnObjectAgainCannotCloseTheFile) {
  struct Closing : KvDbLine {
    // Tries to close the input while one of its objects is being read, which must be refused
    // without harm to the object.
    KvResult dwgInFields(KvDbDwgFiler* filer) override {
      database()->closeInput();
      return KvDbLine::dwgInFields(filer);
    }
  };
  services.pages->type = KvDb::kUnload;
  const KvDbDatabasePtr drawing = openPartially(10);
  const KvDbObjectId line = linesOf(drawing)[3];
  // Objects can still be dropped and read again after this call. The line has to be out when it is
  // opened below, or Closing would take no part.
  drawing->closeInput();
  drawing->pageObjects();
  KvDbLine::desc()->setConstructor([]() -> KvRxObjectPtr { return KvDbNewObject<Closing>::createObject().get(); });
  EXPECT_EQ(errorCodeOf([&] { line.safeOpenObject(); }), eNotApplicable);
  // The class description is shared by the whole program, so the constructor is put back before
  // anything else reads a line. The last check then shows that the refused attempt lost nothing.
  KvDbLine::desc()->setConstructor(KvDbLine::pseudoConstructor);
  EXPECT_EQ(KvDbLinePtr(line.safeOpenObject())->endPoint().x, 3);
}

// Another program has changed the file, but nothing has to be read from it.
TEST_F(PartialPaging, aDrawingInMemoryCanBeSavedWithoutItsFile) {
  struct SharedDisk : UnreliableDisk {
    KvUInt64 stamp() const override { return changes; }
    KvUInt64 changes = 0;
  };
  services.pages->type = KvDb::kUnload;
  KvStaticRxObject<SharedDisk> disk;
  disk.content = lineFile(services, 10);
  const KvDbDatabasePtr drawing = services.readFile(&disk, false, true);
  openAll(drawing);
  ++disk.changes;
  const std::string saved = fileOf(drawing, {KvDb::kDwg});
  drawing->pageObjects();
  EXPECT_EQ(KvDbLinePtr(linesOf(drawing)[3].safeOpenObject())->endPoint().x, 3);
  EXPECT_EQ(linesOf(services.readFile(streamOf(saved).get())).size(), 10u);
}

TEST_F(PartialPaging, anObjectThatCannotBeReadIsNotErased) {
  const KvDbDatabasePtr drawing = openPartially(10);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  // A changed line needs a page, so the failure below comes from the pages and not from the file.
  KvDbLinePtr(lines[0].safeOpenObject(KvDb::kForWrite))->setEndPoint({7, 7, 7});
  drawing->pageObjects();
  ASSERT_TRUE(lines[0]->flags(kObjectPageOnDisk));
  services.pages->isOffline = true;
  EXPECT_THROW(lines[0].openObject(), KvError);
  // A failed read must not be mistaken for an erased object. Once the pages answer again, the line
  // returns with its change.
  EXPECT_FALSE(lines[0].isErased());
  services.pages->isOffline = false;
  EXPECT_EQ(KvDbLinePtr(lines[0].safeOpenObject())->endPoint().x, 7);
}

TEST_F(PartialPaging, closingTheFileBringsBackWhatWasUnloaded) {
  const KvDbDatabasePtr drawing = openPartially(10);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  for (const KvDbObjectId& id : lines) id.safeOpenObject();
  drawing->pageObjects();
  ASSERT_TRUE(lines[3].objectLeftOnDisk());
  drawing->closeInput();
  EXPECT_EQ(KvDbLinePtr(lines[3].safeOpenObject())->endPoint().x, 3);
}

TEST_F(Paging, transientReactorsStayAndAreNotifiedOfTheEnd) {
  KvDbDatabasePtr drawing = services.createDatabase();
  const KvSmartPtr<ObjectDiary> diary = ObjectDiary::create();
  const KvDbObjectId id = drawing->getLayerZeroId();
  // The diary is not an object of the drawing and cannot be part of a page, so its connection has
  // to be kept while the layer is out.
  id.safeOpenObject()->addReactor(diary);
  drawing->pageObjects();
  ASSERT_TRUE(isOut(id));
  EXPECT_EQ(diary->taken(), "");
  KvDbLayerTableRecordPtr(id.safeOpenObject(KvDb::kForWrite))->setIsOff(true);
  EXPECT_NE(diary->taken().find("modified"), std::string::npos);
  drawing->pageObjects();
  ASSERT_TRUE(isOut(id));
  drawing.release();
  // The layer is out when the drawing ends, and its reactor must hear of the end all the same. The
  // exact match also shows that the second leaving was not reported.
  EXPECT_EQ(diary->taken(), "goodbye");
}

TEST_F(Paging, theControllerDecidesAndOpenObjectsStay) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId layer = drawing->getLayerZeroId(), model = drawing->getModelSpaceId();
  // This answer ends the pass after one question, yet pageObjects still returns true.
  services.pages->answer = [](const KvDbObjectId&) { return eStopPaging; };
  EXPECT_TRUE(drawing->pageObjects());
  EXPECT_EQ(services.pages->asked.size(), 1u);
  // eNotApplicable keeps the one object that was asked about, and the pass goes on. Model space
  // stays for another reason: it is held open.
  services.pages->answer = [&](const KvDbObjectId& id) { return id == layer ? eNotApplicable : eOk; };
  const KvDbObjectPtr open = model.safeOpenObject();
  drawing->pageObjects();
  EXPECT_FALSE(isOut(layer) || isOut(model));
  services.pages->asked.clear();
  services.pages->answer = nullptr;
  services.pages->onWrite = [] { return false; }; // full: the pass still ends
  openAll(drawing);
  drawing->pageObjects();
  // A set has no duplicates, so equal sizes mean that no object was asked about twice. If one that
  // cannot be written returned to the queue of the same pass, the pass would not end.
  EXPECT_EQ(std::set(services.pages->asked.begin(), services.pages->asked.end()).size(), services.pages->asked.size());
  services.pages->onWrite = nullptr;
  drawing->setMultiThreadedMode(KvDb::kMTRendering);
  drawing->pageObjects();
  EXPECT_EQ(services.pages->pages.size(), 0u);
  drawing->setMultiThreadedMode(KvDb::kSTMode);

  services.pages = nullptr;
  const KvDbDatabasePtr plain = services.createDatabase();
  EXPECT_FALSE(plain->pageObjects() || plain->enqueuePaging(plain->getLayerZeroId()));
  EXPECT_EQ(errorCodeOf([&] { drawing->enqueuePaging(plain->getLayerZeroId()); }), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { drawing->enqueuePaging(KvDbObjectId()); }), eNullObjectId);
}

TEST_F(Paging, savingEndsAlthoughTheControllerBringsObjectsBack) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId needed[] = {drawing->getLayerZeroId(), drawing->getLinetypeContinuousId()};
  drawing->pageObjects();
  // Each question brings both objects back and makes them candidates again. A save that went on
  // until no candidate was left would run forever.
  const auto opensThem = [&](const KvDbObjectId&) {
    for (const KvDbObjectId& id : needed) id.safeOpenObject();
    return eOk;
  };
  services.pages->answer = opensThem;
  EXPECT_FALSE(fileOf(drawing, {KvDb::kDwg}).empty());

  services.pages->answer = nullptr;
  drawing->pageObjects();
  // From here on, opening an object may first make room, for which the controller is asked. It
  // then opens the very same object inside that call, and the outer call must still return it.
  const KvDbPassage passage(drawing, 0);
  drawing->getModelSpaceId().safeOpenObject();
  services.pages->answer = opensThem; // also the object for which it makes room
  EXPECT_FALSE(needed[0].safeOpenObject().isNull());
}

// Without pages, only unchanged objects can leave.
TEST_F(PartialPaging, theControllerIsAskedOnlyForObjectsThatCanLeave) {
  services.pages->type = KvDb::kUnload;
  const KvDbDatabasePtr drawing = openPartially(10);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  for (const KvDbObjectId& id : lines) id.safeOpenObject();
  // The change would need a page. As there are none, 9 of the 10 lines leave, and the controller
  // is not even asked about this one.
  KvDbLinePtr(lines[4].safeOpenObject(KvDb::kForWrite))->setThickness(1);
  drawing->pageObjects();
  const std::vector<KvDbObjectId>& asked = services.pages->asked;
  EXPECT_EQ(std::ranges::count_if(lines, isOut), 9);
  EXPECT_EQ(std::ranges::count(asked, lines[4]), 0);
}

TEST_F(PartialPaging, anOverrideOfTheSaveVersionSurvives) { // no file contains it
  const KvDbDatabasePtr drawing = openPartially(10);
  const std::vector<KvDbObjectId> lines = linesOf(drawing);
  for (const KvDbObjectId& id : lines) id.safeOpenObject();
  // The line is open for reading when it gets the flag. It must leave like its neighbour, so the
  // flag has to be kept apart from what is read again.
  lines[4].safeOpenObject()->setHasSaveVersionOverride(true);
  drawing->pageObjects();
  EXPECT_TRUE(isOut(lines[3]) && isOut(lines[4]));
  EXPECT_TRUE(lines[4].safeOpenObject()->hasSaveVersionOverride());
}

TEST_F(PartialPaging, closingMakesNoCandidatesIfTheApplicationNamesThem) {
  // The request matters for pages but not for unloading: closed lines all stay with kPage, while
  // all 10 are dropped with kUnload.
  for (const int type : {KvDb::kPage | KvDb::kPageOnRequest, KvDb::kUnload | KvDb::kPageOnRequest}) {
    services.pages = PagesInMemory::create(type);
    const KvDbDatabasePtr drawing = openPartially(10);
    const std::vector<KvDbObjectId> lines = linesOf(drawing);
    for (const KvDbObjectId& id : lines) id.safeOpenObject();
    drawing->pageObjects();
    EXPECT_EQ(std::ranges::count_if(lines, isOut), type & KvDb::kUnload ? 10 : 0);
  }
}

// --- objects that fail

class Fragile : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Fragile);
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (failsToRead) throw KvError(L"not now");
    return KvDbObject::dwgInFields(filer);
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    if (failsToWrite) throw KvError(L"not now");
    KvDbObject::dwgOutFields(filer);
  }
  // Static, so they act on each object of the class and keep their value until they are reset.
  static inline bool failsToRead = false, failsToWrite = false;
};
KV_CONS_DEFINE_MEMBERS(Fragile, KvDbObject, KvDbNewObject<Fragile>);

TEST_F(Paging, anObjectThatFailsKeepsItsDataAndDoesNotStopTheOthers) {
  Fragile::rxInit();
  KvDbDatabasePtr drawing = services.createDatabase();
  // Empties the queue, so that the next pass meets the new object first and the layer after it.
  drawing->pageObjects();
  const KvDbObjectId fragile = drawing->addKvDbObject(Fragile::createObject());
  const KvDbObjectId layer = drawing->getLayerZeroId();
  layer.safeOpenObject();
  Fragile::failsToWrite = true;
  // The first pass fails at the new object and ends before it gets to the layer. In the second one
  // the layer leaves before the error comes, so the object that failed must have moved behind it.
  EXPECT_THROW(drawing->pageObjects(), KvError);
  EXPECT_FALSE(isOut(layer));
  EXPECT_THROW(drawing->pageObjects(), KvError);
  EXPECT_TRUE(isOut(layer) && !isOut(fragile));
  Fragile::failsToWrite = false;
  drawing->pageObjects();
  ASSERT_TRUE(isOut(fragile));
  Fragile::failsToRead = true; // after its page has been read, which happens only once
  EXPECT_THROW(fragile.openObject(), KvError);
  Fragile::failsToRead = false;
  // The failed attempt has already fetched the page, so its bytes must have been kept for this
  // one.
  EXPECT_EQ(fragile.safeOpenObject()->isA(), Fragile::desc());
  // The drawing contains an object of the class, so it has to go before the class is unregistered.
  drawing.release();
  Fragile::rxUninit();
}

TEST_F(Paging, aPageThatWasReadInPartIsReadOnWhereItsStreamWasLeft) {
  struct OneFile : PagesInMemory {
    struct File : UnreliableDisk {
      void getBytes(void* buffer, KvUInt32 n) override {
        // Throws when the counter reaches 0. It then stays at 0, so later reads succeed until a
        // test sets it again.
        if (readsLeft && --readsLeft == 0) throw KvError(eNotAvailable);
        UnreliableDisk::getBytes(buffer, n);
      }
      int readsLeft = 0; // until one fails; 0: none will
    };
    bool write(KvInt64& key, KvStreamBuf* page) override {
      // Pages are appended to one file, and the offset at which a page begins is its key.
      key = KvInt64(file.seek(0, KvDb::kSeekFromEnd));
      page->copyDataTo(&file);
      return true;
    }
    // Returns the same stream for each page, so they share one position, and opening another page
    // moves it.
    KvSmartPtr<KvStreamBuf> read(KvInt64 key) override {
      file.seek(key, KvDb::kSeekFromStart);
      return KvSmartPtr<KvStreamBuf>(&file);
    }
    KvStaticRxObject<File> file;
  };
  const KvSmartPtr<OneFile> pages = KvRxObjectImpl<OneFile>::createObject();
  services.pages = pages.get();
  const KvDbDatabasePtr drawing = services.createDatabase();
  std::vector<KvDbObjectId> notes;
  for (const KvChar letter : {L'a', L'b', L'c', L'd'}) {
    const KvDbXrecordPtr note = KvDbXrecord::createObject();
    notes.push_back(drawing->addKvDbObject(note));
    EXPECT_EQ(note->setFromRbChain(KvResBuf::newRb(1, KvString(letter, 3000))), eOk); // several parts
  }
  drawing->pageObjects();
  for (size_t i = 0; i < notes.size(); ++i) { // all have stopped, each at another place
    // Note 0 fails at its first read and note 3 at its fourth. By the second loop the shared
    // stream stands elsewhere, so the place must have been remembered for each note.
    pages->file.readsLeft = int(i) + 1;
    EXPECT_EQ(errorCodeOf([&] { notes[i].openObject(); }), eNotAvailable);
  }
  for (size_t i = 0; i < notes.size(); ++i)
    EXPECT_EQ(KvDbXrecordPtr(notes[i].safeOpenObject())->rbChain()->getString(), KvString(KvChar(L'a' + i), 3000));
}

TEST_F(Paging, aPageWhoseStreamTellsThePlaceInAPackedFileIsReadOnAfterAFailure) {
  struct Packed : PagesInMemory {
    struct Page : UnreliableDisk {
      // Tells a third of the true place, like a position in packed data. It cannot lead back to
      // the right byte, and seek refuses anyway.
      KvUInt64 tell() const override { return UnreliableDisk::tell() / 3; }
      KvUInt64 seek(KvInt64, KvDb::FilerSeekType) override { throw KvError(eNotImplemented); }
      void getBytes(void* buffer, KvUInt32 n) override {
        // Fails once, at the third read. Afterwards the counter is negative and does not come back
        // to 0.
        if (--readsLeft == 0) throw KvError(eNotAvailable);
        UnreliableDisk::getBytes(buffer, n);
      }
      int readsLeft = 3;
    };
    // Makes a new stream with a new counter. Fetching the page again would fail again at the third
    // read, so the second attempt succeeds by going on with the stream it already has.
    KvSmartPtr<KvStreamBuf> read(KvInt64 key) override {
      const KvSmartPtr<Page> page = KvRxObjectImpl<Page>::createObject();
      page->content = pages.at(key);
      return page.get();
    }
  };
  services.pages = KvRxObjectImpl<Packed>::createObject().get();
  const KvDbDatabasePtr drawing = services.createDatabase();
  KvDbXrecordPtr made = KvDbXrecord::createObject();
  const KvDbObjectId note = drawing->addKvDbObject(made);
  EXPECT_EQ(made->setFromRbChain(KvResBuf::newRb(1, KvString(L'a', 3000))), eOk);
  made.release();
  drawing->pageObjects();
  EXPECT_EQ(errorCodeOf([&] { note.openObject(); }), eNotAvailable);
  EXPECT_EQ(KvDbXrecordPtr(note.safeOpenObject())->rbChain()->getString(), KvString(L'a', 3000));
}

} // namespace
