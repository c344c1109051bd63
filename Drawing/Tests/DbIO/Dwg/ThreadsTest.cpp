// Drawings that several threads read.
#include "ByThreads.h"
#include "DbFilerController.h"
#include "DbMTLoadReactor.h"
#include "DbRoot/KvHandleTree.h"
#include "Database/DbDatabaseState.h"
#include "DrawingWithEverything.h"
#include "DwgFiles.h"
#include "RealDrawings.h"

namespace {

// Loads DWG files with several threads and checks that the drawing equals the one a plain read
// gives. Two tests swap the constructor of xrecords for one whose objects throw in multi-threaded
// mode, which shows whether threads were used at all and what a failed load leaves behind. The
// last two start from a partially read drawing, break off loadDrawingMT through a reactor and call
// it again to finish. These four tests make the bytes of their file before they make loading fail.
struct DwgThreads : DwgFiles {};

TEST_F(DwgThreads, loadEveryVersionAsOneThreadDoes) {
  const KvDbDatabasePtr everything = drawingWithEverything(services);
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    EXPECT_TRUE(loadsAlikeByThreads(services, file(version)));
    EXPECT_TRUE(loadsAlikeByThreads(services, fileOf(everything, {KvDb::kDwg, version})));
  }
}

TEST_F(RealDrawings, areEqualAfterALoadByThreads) {
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    EXPECT_TRUE(loadsAlikeByThreads(services, drawing.bytes()));
  }
}

// While one lives, several threads cannot read xrecords.
struct BrokenXrecords {
  // Throws only if the filer's controller is in multi-threaded mode. Otherwise just the fields of
  // the base class are read, and the xrecord's own data stays unread.
  struct Broken : KvDbObject {
    KvResult dwgInFields(KvDbDwgFiler* filer) override {
      if (filer->controller() && filer->controller()->isMTMode()) throw std::bad_alloc();
      return KvDbObject::dwgInFields(filer);
    }
  };
  // The constructor belongs to the class and not to a drawing, so the swap lasts until the
  // destructor puts the usual one back.
  BrokenXrecords() {
    KvDbXrecord::desc()->setConstructor([]() -> KvRxObjectPtr { return KvDbNewObject<Broken>::createObject().get(); });
  }
  ~BrokenXrecords() { KvDbXrecord::desc()->setConstructor(KvDbXrecord::pseudoConstructor); }
};

// A mebibyte of zeros packs into very little, so the unpacked data far outgrows the file. As a
// broken xrecord throws under threads, a read without an exception shows that they were not used,
// although eight were allowed.
TEST_F(DwgThreads, areNotUsedIfEachWouldUnpackFarMoreThanTheFile) {
  const KvDbXrecordPtr record = KvDbXrecord::createObject();
  KvBinaryData zeros;
  zeros.resize(1 << 20, 0);
  const KvResBufPtr list = KvResBuf::newRb(310);
  list->setBinaryChunk(zeros);
  EXPECT_EQ(record->setFromRbChain(list), eOk);
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"Zeros", record);
  const std::string bytes = file();
  const BrokenXrecords broken;
  const UseThreads eight(8);
  EXPECT_NO_THROW(read(bytes));
}

TEST_F(DwgThreads, leaveNothingPinnedWhenOneThrows) {
  const std::string bytes = file();
  // Declared outside the block below, so that the drawing can still be examined after the failed
  // load.
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  {
    const BrokenXrecords broken;
    const UseThreads eight(8);
    EXPECT_THROW(drawing->readFile(streamOf(bytes).get()), std::bad_alloc);
  }
  EXPECT_EQ(drawing->multiThreadedMode(), KvDb::kSTMode);
  int pinned = 0;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    pinned += it.getCurrentObjectId()->flags(kHoldsReference) != 0;
  EXPECT_EQ(pinned, 0);
}

TEST_F(DwgThreads, mayContinueWhatOthersHaveBegun) {
  struct Interruption : KvMTLoadReactor {
    // Ends the load at the first block reference reported. The second load then has to carry on
    // from whatever the first one got done.
    void insertDetected(KvDbObjectId) override { throw KvError(eVetoed); }
  } interruption;
  const std::string bytes = file();
  const DrawingImage whole(read(bytes));
  const KvDbDatabasePtr drawing = readPartially(bytes);
  KvDbFilerController* loader = KvDbFilerController::of(drawing);
  loader->setUseMTEngine(1);
  EXPECT_THROW(loader->loadDrawingMT(nullptr, &interruption), KvError);
  loader->loadDrawingMT(openAs<KvDbBlockTableRecord>(in(drawing, door))->newIterator(), nullptr);
  EXPECT_TRUE(sameDrawings(whole, DrawingImage(drawing)));
}

TEST_F(DwgThreads, tellAReactorOfBlockReferencesAndStopWhenItAsks) {
  struct Reactor : KvMTLoadReactor {
    bool shouldInterrupt() override { return stops; }
    void insertDetected(KvDbObjectId id) override { inserts.push_back(id); }
    KvMutex* accessMutex() override { return &mutex; }
    KvMutex mutex;
    std::vector<KvDbObjectId> inserts;
    bool stops = false;
  } reactor;
  const std::string bytes = file();
  const DrawingImage whole(read(bytes));
  const KvDbDatabasePtr drawing = readPartially(bytes);
  KvDbFilerController* loader = KvDbFilerController::of(drawing);
  loader->setUseMTEngine(4);
  reactor.stops = true;
  EXPECT_THROW(loader->loadDrawingMT(nullptr, &reactor), KvError);
  reactor.stops = false;
  loader->loadDrawingMT(nullptr, &reactor);
  // The list is not cleared between the two loads, so both together may report the block reference
  // just once.
  EXPECT_EQ(reactor.inserts, std::vector{in(drawing, entrance)});
  EXPECT_TRUE(sameDrawings(whole, DrawingImage(drawing)));
  // Nothing more can come from the file after this, so the second comparison needs the objects to
  // be in memory.
  drawing->closeInput();
  EXPECT_TRUE(sameDrawings(whole, DrawingImage(drawing)));
}

} // namespace
