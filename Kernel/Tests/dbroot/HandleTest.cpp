// Handles as text, auxiliary data of stubs, and the tree that finds stubs by handle.
#include "DbRoot/KvHandleTree.h"
#include "StubTest.h"
#include <gtest/gtest.h>
#include <random>
#include <thread>

// Handles are read from text and printed back, values are hung on a single stub, and KvHandleTree
// is filled, walked, destroyed and shared between threads. The tree tests hand the tree a
// TestFactory made with new and do not delete it, and some keep the pointer to change the
// factory's behaviour while the tree is in use. Random input comes from generators with constant
// seeds, so a failure comes back on the next run. Expected results come from simple models kept
// beside the object: plain variables, a std::map or a string of events.
TEST(Handle, isReadWholeOrNotAtAll) {
  const struct {
    const KvChar* text;
    KvUInt64 value;
  } cases[] = {{L"1F", 0x1F},
               {L"  1f\t", 0x1F},
               {L"FFFFFFFFFFFFFFFF", ~KvUInt64(0)},
               {L"00000000000000000001F", 0x1F},
               {L"1FFFFFFFFFFFFFFFF", 0},
               {L"", 0},
               {L" ", 0},
               {L"1G", 0},
               {L"0x1F", 0},
               {L"1 F", 0},
               {L"-1", 0}};
  // Blanks around the digits and leading zeros do no harm, but a value beyond 64 bits, a prefix, a
  // sign or an inner space turns the whole text into 0. Unreadable text therefore gives the same
  // handle as no handle.
  for (const auto& c : cases) EXPECT_EQ(KvDbHandle(KvString(c.text)), c.value) << KvString(c.text).toUtf8();
  EXPECT_EQ(KvDbHandle(0x1ABCDEF0).ascii(), L"1ABCDEF0");
  EXPECT_EQ(KvDbHandle(~KvUInt64(0)).ascii(), L"FFFFFFFFFFFFFFFF");
  EXPECT_EQ(KvDbHandle().ascii(), L"0");
}

// Sets and removes up to three values in every order, compared with three plain variables.
TEST(AuxiliaryData, keepsEachValueWhateverComesAndGoes) {
  const KvUInt32 ids[] = {kIndexUpdateData, kRedirectionData, kPagingData};
  int targets[12];
  std::mt19937 random(1);
  TestStub stub(nullptr, 1);
  // This flag is set before the loop so that each step can check that storing data leaves it
  // alone.
  stub.setFlags(kErased, kErased);
  void* expected[3] = {};
  for (int step = 0; step < 2000; ++step) {
    const unsigned i = random() % 3;
    if (random() % 2) {
      // There are just twelve addresses, so a value is often set over another, and two ids may
      // share a target. What the targets hold is not read.
      stub.setData(ids[i], expected[i] = &targets[random() % 12]);
    } else {
      // With true as second argument, getData also removes the value it returns. When none is set,
      // the answer is null.
      EXPECT_EQ(stub.getData(ids[i], true), expected[i]);
      expected[i] = nullptr;
    }
    int present = 0;
    for (int k = 0; k < 3; ++k) {
      ASSERT_EQ(stub.getData(ids[k]), expected[k]) << step;
      present += expected[k] != nullptr;
    }
    // The bit must be set for exactly one value, and clear again for none, two or three.
    ASSERT_EQ(stub.flags(TestStub::kControlBit) != 0, present == 1) << "a single value needs no list";
    ASSERT_EQ(stub.flags(kErased), KvUInt32(kErased));
  }
}

TEST(HandleTree, agreesWithAnOrderedMap) {
  std::mt19937_64 random(2);
  for (int round = 0; round < 20; ++round) {
    KvHandleTree tree(new TestFactory);
    std::map<KvUInt64, KvDbStub*> expected;
    // The last start has the top bit set, so a signed comparison of handles would sort it first
    // instead of last.
    const KvUInt64 starts[] = {1, 5000, random() >> 20, random() >> 1, KvUInt64(1) << 63};
    for (int i = 0; i < 3000; ++i) {
      // The first ten rounds draw from narrow ranges, about 600 handles out of 2000 for each
      // start, which brings many duplicates. Later rounds are sparse.
      const KvUInt64 handle = starts[random() % 5] + random() % (round < 10 ? 2000 : 200000);
      KvDbStub* stub = tree.createObjectId(nullptr, handle);
      ASSERT_EQ(stub->handle(), handle);
      // emplace keeps the entry of a known handle, so the second request must return the first
      // stub.
      ASSERT_EQ(expected.emplace(handle, stub).first->second, stub) << "a known handle answers its stub";
    }
    EXPECT_EQ(tree.numObjects(), expected.size());
    for (const auto& [handle, stub] : expected) {
      ASSERT_EQ(tree.getObjectId(handle), stub);
      // The neighbour must be found exactly when the map has it, which also probes the gaps.
      ASSERT_EQ(tree.getObjectId(handle + 1) != nullptr, expected.count(handle + 1) == 1);
    }
    KvHandleTreeIterator it(tree);
    for (const auto& [handle, stub] : expected) {
      ASSERT_EQ(it.getCurrentObjectId(), stub);
      it.next();
    }
    EXPECT_TRUE(it.done());
  }
}

TEST(HandleTree, theNextHandleIsFreeWhateverADamagedFileBrought) {
  KvHandleTree tree(new TestFactory);
  EXPECT_EQ(tree.nextHandle(), 1u);
  EXPECT_EQ(tree.createObjectId(nullptr, 0), nullptr);
  tree.createObjectId(nullptr, 0x20);
  // The successor of the largest handle would wrap around to 0, so it must not move the next
  // handle, which still follows 0x20.
  tree.createObjectId(nullptr, ~KvUInt64(0));
  EXPECT_EQ(tree.nextHandle(), 0x21u);
  const KvUInt64 topBit = KvUInt64(1) << 63;
  // Counting on from topBit - 1 would give topBit first, and then topBit + 1, which is already
  // taken here.
  tree.createObjectId(nullptr, topBit + 1);
  tree.createObjectId(nullptr, topBit - 1);
  for (int i = 0; i < 3; ++i) {
    const KvDbHandle next = tree.nextHandle();
    EXPECT_EQ(tree.getObjectId(next), nullptr);
    // Registering the handle forces the next round to find another one.
    tree.createObjectId(nullptr, next);
  }
}

TEST(HandleTree, aFactoryWithoutStubsRegistersNothing) {
  TestFactory* factory = new TestFactory;
  KvHandleTree tree(factory);
  factory->empty = true;
  // A creation that fails must leave no trace in the count or in a walk, and the same handle must
  // work later.
  for (KvUInt64 handle : {KvUInt64(5), ~KvUInt64(0)}) EXPECT_EQ(tree.createObjectId(nullptr, handle), nullptr);
  EXPECT_EQ(tree.numObjects(), 0u);
  EXPECT_TRUE(KvHandleTreeIterator(tree).done());
  factory->empty = false;
  EXPECT_NE(tree.createObjectId(nullptr, 5), nullptr);
}

TEST(HandleTree, aWalkMeetsStubsMadeAheadOfIt) {
  KvHandleTree tree(new TestFactory);
  tree.createObjectId(nullptr, 10);
  std::vector<KvUInt64> seen;
  for (KvHandleTreeIterator it(tree); !it.done(); it.next()) {
    const KvUInt64 handle = it.getCurrentObjectId()->handle();
    seen.push_back(handle);
    if (handle < 1000000) {
      // At 10 this adds 9, behind the walk and so not met, and the next line adds 100, which is.
      // The limit ends the chain at 1000000.
      tree.createObjectId(nullptr, handle - 1);
      tree.createObjectId(nullptr, handle * 10);
    }
  }
  EXPECT_EQ(seen, (std::vector<KvUInt64>{10, 100, 1000, 10000, 100000, 1000000}));
}

TEST(HandleTree, allStubsLetGoBeforeTheFirstIsFreed) {
  std::string heard;
  {
    TestFactory* factory = new TestFactory;
    KvHandleTree tree(factory);
    // This runs while the tree is being destroyed. freeStub calls it before it deletes the stub,
    // so the handle can still be read.
    factory->heard = [&](const char* what, KvDbStub* stub) {
      heard += what + std::to_string(stub->handle()) + " ";
      EXPECT_EQ(tree.getObjectId(2) != nullptr, true);
    };
    for (KvUInt64 handle : {3, 1, 2}) tree.createObjectId(nullptr, handle);
  }
  // Both passes go by handle, not by the order of creation, which was 3, 1, 2.
  EXPECT_EQ(heard, "release1 release2 release3 free1 free2 free3 ");
}

TEST(HandleTree, threadsThatMeetTheSameReferencesGetTheSameStubs) {
  constexpr int kThreads = 4, kHandles = 20000;
  KvHandleTree tree(new TestFactory);
  std::vector<std::vector<KvDbStub*>> found(kThreads, std::vector<KvDbStub*>(kHandles));
  kvThreadsStart(kThreads);
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; i < kHandles; ++i) {
        // Odd threads count up from 1 and even ones down from 20000, so they meet on the way.
        // Handle 0 is left out because it gets no stub.
        const int handle = (t % 2 ? i : kHandles - 1 - i) + 1;
        // Each thread writes to its own row, so the rows need no lock.
        found[t][handle - 1] = tree.createObjectId(nullptr, KvUInt64(handle));
        // The stub may not exist yet, above all for a thread that counts down, so null is accepted
        // here.
        if (KvDbStub* other = tree.getObjectId(KvUInt64(i / 2 + 1))) other->setFlags(kOwnedMark, kOwnedMark);
      }
    });
  for (std::thread& thread : threads) thread.join();
  kvThreadsStop(kThreads);
  EXPECT_EQ(tree.numObjects(), KvUInt64(kHandles));
  for (int t = 1; t < kThreads; ++t) EXPECT_EQ(found[t], found[0]);
}
