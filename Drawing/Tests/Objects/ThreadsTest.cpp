// A drawing used by several threads: objects are opened, pinned and released while others do the same.
#include "Database/DbDatabaseState.h"
#include "TestObject.h"
#include <random>
#include <thread>

namespace {

// Four threads run the same work on one drawing of 200 objects, after the drawing has been
// switched to a mode for rendering or loading. In these modes an id may hold a reference of its
// own to an object that a thread opened, which pins it. Leaving the mode has to give the pins
// back, and expectAllClosed() checks that just one reference to each object is left and that none
// is still open.
class ThreadsOfADrawing : public Drawing {
protected:
  static constexpr int kThreads = 4, kObjects = 200;
  template<class Work> static void inThreads(Work work) {
    // The start call comes before the first thread exists and the stop call after the last one is
    // joined, both with the same count.
    kvThreadsStart(kThreads);
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
    kvThreadsStop(kThreads);
  }
  void expectAllClosed() const {
    for (const KvDbObjectId& id : ids) {
      EXPECT_FALSE(id->flags(kHoldsReference));
      EXPECT_EQ(id->getObjectPtr()->numRefs(), 1);
      EXPECT_FALSE(static_cast<Part*>(id->getObjectPtr())->isReadEnabled());
    }
  }
  KvDbDatabaseState* record() const { return KvDbDatabaseState::getImpl(database); }
  std::vector<KvDbObjectId> ids;
};

} // namespace

TEST_F(ThreadsOfADrawing, readThreadsPinWhatTheyOpenWhileItIsRendered) {
  for (int i = 0; i < kObjects; ++i) ids.push_back(add(i));
  database->setMultiThreadedMode(KvDb::kMTRendering);
  // The mode is counted: entered twice, it has to be left twice, as the checks after the threads
  // show.
  database->setMultiThreadedMode(KvDb::kMTRendering);
  inThreads([&](int thread) {
    // Seeding with the thread's number gives each thread its own sequence, the same in every run.
    std::mt19937 random(thread);
    for (int i = 0; i < 5000; ++i) {
      const int n = static_cast<int>(random() % kObjects);
      // With 5000 rounds this makes 100 openings for write in each thread.
      const bool write = i % 50 == 0; // takes the pin away
      const PartPtr part = open(ids[n], write ? KvDb::kForWrite : KvDb::kForRead);
      // No thread changes a number, so object n has to answer n however the openings overlap.
      if (part->number() != n) ADD_FAILURE() << n;
    }
  });
  EXPECT_EQ(open(ids[0]).get(), ids[0]->getObjectPtr());
  EXPECT_TRUE(ids[0]->flags(kHoldsReference));
  database->setMultiThreadedMode(KvDb::kSTMode);
  EXPECT_EQ(database->multiThreadedMode(), KvDb::kMTRendering) << "somebody else still renders";
  database->setMultiThreadedMode(KvDb::kSTMode);
  EXPECT_EQ(database->multiThreadedMode(), KvDb::kSTMode);
  expectAllClosed();
  EXPECT_EQ(errorCodeOf([&] { database->setMultiThreadedMode(static_cast<KvDb::MultiThreadedMode>(3)); }),
            eInvalidInput);
}

TEST_F(ThreadsOfADrawing, reactorsComeAndGoWhileOneThreadWrites) {
  for (int i = 0; i < kObjects; ++i) ids.push_back(add(i));
  // One reactor for each thread, so no two threads register the same one. Thread 0 does all the
  // writing and leaves its own unused.
  KvStaticRxObject<KvDbDatabaseReactor> reactors[kThreads];
  database->setMultiThreadedMode(KvDb::kMTRendering);
  inThreads([&](int thread) {
    for (int i = 0; i < 1000; ++i) {
      if (thread == 0) {
        open(ids[i % kObjects], KvDb::kForWrite)->setNumber(i);
      } else {
        database->addReactor(&reactors[thread]);
        database->removeReactor(&reactors[thread]);
      }
    }
  });
  database->setMultiThreadedMode(KvDb::kSTMode);
  expectAllClosed();
}

// Each thread reads its share of the objects from a file and looks at those of the others meanwhile.
TEST_F(ThreadsOfADrawing, loadingThreadsSeeObjectsWhenTheyHaveCome) {
  const KvDbObjectPtr resolver = Part::createObject(); // stands for the objects in the file
  database->setMultiThreadedMode(KvDb::kMTLoading);
  for (int i = 0; i < kObjects; ++i) {
    ids.push_back(database->getKvDbObjectId(static_cast<KvUInt64>(i + 1), true));
    ids[i]->setObject(resolver);
    ids[i]->setFlags(kObjectLeftOnDisk, kObjectLeftOnDisk);
  }
  record()->setMTLoading(true);
  inThreads([&](int thread) {
    for (int i = 0; i < kObjects; ++i) {
      // Each object is loaded by exactly one thread; thread 1 takes 1, 5, 9 and so on.
      if (i % kThreads == thread) {
        // One call sets the loading flag and clears the one for objects on disk, so that no other
        // thread can find the id with neither of them.
        ids[i]->setFlags(kObjectLoading, kObjectLoading | kObjectLeftOnDisk);
        ids[i]->setObject(nullptr);
        const PartPtr part = Part::createObject();
        part->setNumber(i);
        ids[i]->bindObject(part);
        KvDbSystemInternals::getImpl(part)->setOpenMode(KvDb::kNotOpen);
        // This has to come last: once the flag is gone, other threads may open the object, so it
        // must be bound, numbered and marked as not open by then.
        ids[i]->setFlags(0, kObjectLoading);
      }
      KvDbObjectPtr object;
      // While an object is still on its way, openObject() answers eWrongType and the thread tries
      // again. This cannot lock up: all threads go through the ids in the same order, so whoever
      // loads the lowest awaited id is not waiting itself.
      KvResult opened;
      while ((opened = ids[i].openObject(object)) == eWrongType) std::this_thread::yield();
      if (opened != eOk || PartPtr(object)->number() != i) ADD_FAILURE() << i << ": " << opened;
    }
  });
  EXPECT_TRUE(ids[0]->flags(kHoldsReference));
  // Ending the loading gives back the pins, although the drawing's mode changes only at the end of
  // the test.
  record()->setMTLoading(false);
  expectAllClosed();
  open(ids[0], KvDb::kForWrite)->setNumber(9);
  EXPECT_FALSE(static_cast<Part*>(ids[0]->getObjectPtr())->isWriteEnabled());
  database->setMultiThreadedMode(KvDb::kSTMode);
}

TEST_F(ThreadsOfADrawing, theDrawingMayGoWhileItIsUsedByThreads) {
  const KvDbObjectId id = add(1), other = add(2);
  database->setMultiThreadedMode(KvDb::kMTRendering);
  const PartPtr part = open(id);
  open(other).release();
  database.release();
  // The pin went with the drawing, and the test's own reference is the one that keeps the part
  // alive.
  EXPECT_EQ(part->numRefs(), 1);
  EXPECT_EQ(part->number(), 1);
}
