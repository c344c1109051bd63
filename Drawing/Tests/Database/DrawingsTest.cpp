// Drawings as a whole: their list, what they carry along.
#include "DbCopyFiler.h"
#include "DbDatabaseCollection.h"
#include "Database/DbDatabaseState.h"
#include "Files/DbFileFacts.h"
#include "DbHostAppServices.h"
#include "DbStubFactory.h"
#include "DbTraceStorage.h"
#include "KvRxDictionary.h"
#include "TestObject.h"
#include <fstream>

namespace {

struct Factory : KvDbStubExtFactory { // counts what exists
  // The counts are static because they are read after the factory itself has gone.
  static inline int factories = 0, stubs = 0;
  Factory() { ++factories; }
  ~Factory() override { --factories; }
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override {
    ++stubs;
    return KvDbStubExtFactory::createStub(database, handle);
  }
  void freeStub(KvDbStub* stub) override {
    // A null stub may arrive here and must not lower the count; the comparison subtracts 0 for it
    // and 1 otherwise.
    stubs -= stub != nullptr;
    KvDbStubExtFactory::freeStub(stub);
  }
};

} // namespace

TEST_F(KvTestHost, listsTheDrawingsThatLive) {
  KvStaticRxObject<KvDbHostAppServices> services;
  KvDbDatabaseCollection::rxInit();
  const KvString name = KvDbDatabaseCollection::desc()->name();
  EXPECT_EQ(kvdbDatabaseCollection(), nullptr);
  // The collection is looked up in the system registry under its class name, so without this entry
  // kvdbDatabaseCollection() gives null, as checked before.
  kvrxSysRegistry()->putAt(name, KvDbDatabaseCollection::createObject());
  KvDbDatabaseCollection* drawings = kvdbDatabaseCollection();
  ASSERT_NE(drawings, nullptr);
  EXPECT_TRUE(drawings->newIterator()->done());

  KvDbDatabasePtr first = services.createDatabase(false), second = services.createDatabase(false);
  {
    const auto it = drawings->newIterator();
    // Drawings are listed in the order in which they were made.
    EXPECT_EQ(it->object(), first);
    EXPECT_TRUE(it->next());
    EXPECT_EQ(it->object(), second);
    second.release(); // the iterator keeps it until it has passed
    EXPECT_EQ(drawings->count(), 2);
    // Stepping past the last drawing still returns true; the end shows in done() and in the null
    // object. With this step the iterator drops its hold on `second`, which is why the count falls
    // to 1 below.
    EXPECT_TRUE(it->next() && it->done() && it->object().isNull());
  }
  EXPECT_EQ(drawings->count(), 1);
  const KvRxObjectPtr held = drawings->newIterator()->object();
  first.release();
  EXPECT_EQ(drawings->count(), 1) << "somebody still has it";
  // `held` still has the first drawing, which thus ends after the collection has left the
  // registry, yet before `services`, declared earlier and so destroyed later.
  kvrxSysRegistry()->remove(name);
  KvDbDatabaseCollection::rxUninit();
}

TEST_F(KvTestHost, takesItsStubsFromTheFactoryOfTheApplication) {
  KvStaticRxObject<KvDbHostAppServices> services;
  kvdbSetStubFactoryFunc([]() -> KvDbStubFactory* { return new Factory; });
  KvDbDatabasePtr drawing = services.createDatabase();
  // Reset as soon as the drawing exists, so that later drawings get no Factory. This one goes on
  // with the factory it was given.
  kvdbSetStubFactoryFunc(nullptr);
  EXPECT_GE(Factory::stubs, drawing->approxNumObjects());
  EXPECT_GT(drawing->approxNumObjects(), 50);
  drawing.release();
  // Both counts must return to zero: the drawing gives back its stubs, and after them the factory
  // has to go too.
  EXPECT_EQ(std::pair(Factory::factories, Factory::stubs), std::pair(0, 0));
}

TEST_F(KvTestHost, traceDataTravelsWithADrawing) {
  const KvSmartPtr<KvTraceStorage> storage = KvTraceStorage::createObject();
  EXPECT_TRUE(!storage->isModified() && storage->getTraceStorageData().isEmpty());
  const std::string path = testing::TempDir() + "trace.bin";
  // The stream is a temporary and closes at the end of the statement, so the three bytes are in
  // the file before it is read. The terminating zero of the string is not written.
  std::ofstream(path, std::ios::binary) << "\1\2\3";
  storage->setTraceStorageData(KvString::fromUtf8(path));
  EXPECT_EQ(storage->getTraceStorageData(), (KvBinaryData{1, 2, 3}));
  EXPECT_TRUE(storage->isModified());
  std::remove(path.c_str());
  // The file is gone, so reading it throws, and the three bytes held before stay as they were.
  EXPECT_THROW(storage->setTraceStorageData(KvString::fromUtf8(path)), KvError);
  EXPECT_EQ(storage->getTraceStorageData().size(), 3u);
  // Data that comes in with a drawing replaces what was there and clears the mark of modification,
  // whereas setting an empty path below empties the data and counts as a change.
  storage->onDrawingLoading({9});
  EXPECT_FALSE(storage->isModified());
  storage->setTraceStorageData(KvString());
  EXPECT_TRUE(storage->isModified() && storage->getTraceStorageData().isEmpty());
}

TEST_F(KvTestHost, aDrawingIsNotErased) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  EXPECT_EQ(drawing->erase(), eCannotBeErased);
  EXPECT_TRUE(drawing->isDBRO());
}

TEST_F(KvTestHost, theBlockOfCheckValuesHasItsSizeInEachVersion) {
  struct Filer : KvStaticRxObject<KvDbMemoryCopyFiler> {
    explicit Filer(int number) : version(static_cast<KvDb::DwgVersion>(number)) {}
    KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer*) const override { return version; }
    KvDb::DwgVersion version;
  };
  // The sizes change between neighbours: nothing at 19, 8 bytes from 20 to 23, and 17 at 24 and
  // 33.
  for (const auto& [version, size] : {std::pair{19, 0u}, {20, 8u}, {23, 8u}, {24, 17u}, {33, 17u}}) {
    Filer filer(version);
    KvDbFileFacts::dwgOutChecksum(&filer);
    EXPECT_EQ(filer.tell(), size) << version;
    filer.rewind();
    // Reading must stop exactly where writing did, or whatever follows the block in a file would
    // be read from the wrong place.
    KvDbFileFacts::dwgInChecksum(&filer);
    EXPECT_EQ(filer.tell(), size) << version;
  }
}
