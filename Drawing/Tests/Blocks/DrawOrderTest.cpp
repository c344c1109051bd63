/*
 * Tests how the draw order of a block is changed, stored and read back. The fixture fills the
 * model block with five entities, whose order the tests change through the block's sort table and
 * then compare with ids picked by number. The table pairs entities with sort handles, and an
 * entity without a stored pair sorts by its own handle. Later tests take the order through renamed
 * dictionary entries, swaps, copies and moves of entities, undo, filers and several threads at
 * once.
 */
#include "DbNames.h"
#include "Blocks/DbSortentsTableImpl.h"
#include "RoundTrip.h"
#include "TestBlocks.h"
#include <thread>

namespace {

class DrawOrder : public Blocks {
protected:
  // Makes the table if the block has none yet, whereas getSortentsTable(false) returns null then.
  // Each call asks the block again, so a table that was replaced in the dictionary is noticed.
  KvDbSortentsTablePtr order() { return block(model)->getSortentsTable(); }
  Ids pick(std::initializer_list<int> numbers) const {
    Ids picked;
    for (const int n : numbers) picked.push_back(e[static_cast<size_t>(n)]);
    return picked;
  }
  size_t numFiled() { return implOf<KvDbSortentsTableImpl>(order())->storedPairs().size(); }
  const Ids e = fill(model, 5);
};

} // namespace

// The places own the sort handles and the entities move between them. With 2 at the bottom, 2
// sorts by the handle of 0, 0 by that of 1 and 1 by that of 2. Entities 3 and 4 still sort by
// their own handles, so three pairs are stored instead of five.
TEST_F(DrawOrder, placesKeepTheirSortHandlesAndOnlyWhatMovedIsFiled) {
  EXPECT_TRUE(block(model)->getSortentsTable(false).isNull());
  order()->moveToBottom({e[2]});
  EXPECT_EQ(drawn(model), pick({2, 0, 1, 3, 4}));
  EXPECT_EQ(all(block(model)->ids(false, true, true)), pick({4, 3, 1, 0, 2}));
  KvDbHandle handle;
  order()->getSortHandle(e[0], handle);
  EXPECT_EQ(handle, e[1].getHandle());
  EXPECT_TRUE(order()->firstEntityIsDrawnBeforeSecond(e[2], e[0]));
  EXPECT_EQ(numFiled(), 3u);
  // Sorted in place: 4, 0, 2 comes back as 2, 0, 4.
  KvDbObjectIdArray some{e[4], e[0], e[2]};
  order()->getRelativeDrawOrder(some);
  EXPECT_EQ(all(some), pick({2, 0, 4}));
}

TEST_F(DrawOrder, isRefusedBeforeAnythingChanges) {
  const KvDbObjectId foreign = append(paper);
  const KvDbSortentsTablePtr table = order();
  table->moveToTop({e[0]});
  // Several lists begin with a valid entity and fail on a later one, so a change that checked as
  // it went along would leave a half-made order behind. The same entity under two handles is a
  // duplicate key; two entities under the same handle are invalid input.
  const std::pair<std::function<void()>, KvResult> cases[] = {
      {[&] { table->moveToTop({}); }, eInvalidInput},
      {[&] {
         table->moveToTop({e[1], foreign});
       },
       eInvalidInput},
      {[&] {
         table->moveToBottom({e[3], e[3]});
       },
       eInvalidInput},
      {[&] { table->moveAbove({e[1]}, foreign); }, eInvalidInput},
      {[&] { table->swapOrder(e[1], foreign); }, eInvalidInput},
      {[&] {
         table->setRelativeDrawOrder({e[2], foreign});
       },
       eKeyNotFound},
      {[&] {
         table->setRelativeDrawOrder({e[2], e[1], e[2]});
       },
       eInvalidInput},
      {[&] {
         table->setAbsoluteDrawOrder({{1, e[1]}, {2, e[1]}});
       },
       eDuplicateKey},
      {[&] {
         table->setAbsoluteDrawOrder({{1, e[1]}, {1, e[2]}});
       },
       eInvalidInput},
      {[&] {
         table->setAbsoluteDrawOrder({{1, foreign}});
       },
       eInvalidInput}};
  for (const auto& [change, refusal] : cases) {
    EXPECT_EQ(errorCodeOf(change), refusal);
    // Still the order made by moveToTop above, after each refusal.
    EXPECT_EQ(drawn(model), pick({1, 2, 3, 4, 0}));
  }
}

TEST_F(DrawOrder, isExactAmongEntitiesThatShareASortHandle) {
  // Entities 2, 4 and 0 now all sort by the handle of 2. They are expected as 2, 4, 0, not as
  // their own handles would have it, which is 0, 2, 4.
  for (const int n : {4, 0}) implOf<KvDbSortentsTableImpl>(order())->setSortHandle(e[2].getHandle(), e[size_t(n)]);
  EXPECT_EQ(drawn(model), pick({1, 2, 4, 0, 3}));
  order()->swapOrder(e[4], e[3]);
  EXPECT_EQ(drawn(model), pick({1, 2, 3, 0, 4}));
  // This makes 1, 3, 0, 2, 4. The order isn't read before the append, so the shared handles must
  // already have been told apart in what is stored.
  order()->moveAbove({e[2]}, e[0]);
  const KvDbObjectId later = append(model); // the whole order must be rebuilt from the stored sort handles
  EXPECT_EQ(drawn(model), (Ids{e[1], e[3], e[0], e[2], e[4], later}));
}

TEST_F(DrawOrder, setAsAWholeLeavesTheOthersTheirOwnHandles) {
  order()->moveToTop({e[0]});
  // Only 3 and 4 are given handles here, and what moveToTop stored for the others is dropped: 4
  // sorts by 1, 3 by 2, and then 0, 1 and 2 follow by their own, larger handles. The pairs come
  // back sorted by handle, which puts 3 at index 1.
  order()->setAbsoluteDrawOrder({{2, e[3]}, {1, e[4]}});
  KvDbHandlePairArray pairs;
  order()->getAbsoluteDrawOrder(pairs);
  EXPECT_EQ(pairs[1], std::pair(KvDbHandle(2), e[3]));
  EXPECT_EQ(drawn(model), pick({4, 3, 0, 1, 2}));
}

TEST_F(DrawOrder, aWalkKeepsTheOrderItBeganWithAndLeavesTheTableClosed) {
  order()->moveToTop({e[0]});
  const KvDbObjectId tableId = order()->objectId();
  const KvDbObjectIteratorPtr it = block(model, KvDb::kForRead)->newIterator(true, true, true);
  // Making a sorted iterator reads the table but must not leave it open for writing.
  EXPECT_FALSE(tableId.openObject()->isWriteEnabled());
  Ids met;
  for (; !it->done(); it->step()) {
    met.push_back(it->objectId());
    // Reorders the block, and once also lengthens it, under the running iterator.
    order()->moveToBottom({it->objectId()});
    if (met.size() == 1) append(model);
  }
  EXPECT_EQ(met, pick({1, 2, 3, 4, 0}));
  // start() takes up the current order. The loop sent 1, 2, 3, 4, 0 to the bottom one after the
  // other, so 0, the last of them, is now the lowest.
  it->start();
  EXPECT_EQ(it->objectId(), e[0]);
}

TEST_F(DrawOrder, isTheOneThatHasTheNameNow) {
  order()->moveToTop({e[0]});
  EXPECT_EQ(drawn(model), pick({1, 2, 3, 4, 0}));
  const KvDbDictionaryPtr dictionary = openAs<KvDbDictionary>(block(model)->extensionDictionary());
  // The block finds its table by this name in the extension dictionary. Under another name the
  // table still exists but no longer counts.
  dictionary->setName(ACAD_SORTENTS, L"Old");
  EXPECT_EQ(drawn(model), e);
  dictionary->setAt(ACAD_SORTENTS, KvDbPlaceHolder::createObject());
  EXPECT_TRUE(block(model)->getSortentsTable(false).isNull());
  // An object of another class under the name is treated as no table, and order() puts a new one
  // in its place. Entity 0 isn't on top again, so nothing of the renamed table is used.
  order()->moveToBottom({e[4]});
  EXPECT_EQ(drawn(model), pick({4, 0, 1, 2, 3}));
}

TEST_F(DrawOrder, goesWithTheEntitiesWhenBlocksAreSwapped) {
  const KvDbObjectId door = addBlock(L"Door"), room = addBlock(L"Room");
  const Ids leaves = fill(door, 3), walls = fill(room, 4);
  block(door)->getSortentsTable()->moveToTop({leaves[0]});
  for (const bool swapsDictionaries : {false, true}) {
    for (const bool hasTwoOrders : {false, true}) {
      const Ids first = drawn(door), second = drawn(room);
      database->startUndoRecord();
      block(door)->swapIdWith(room, true, swapsDictionaries);
      const std::pair swapped(drawn(door), drawn(room));
      EXPECT_EQ(swapped, std::pair(second, first)) << swapsDictionaries << hasTwoOrders;
      database->undo();
      EXPECT_EQ(std::pair(drawn(door), drawn(room)), std::pair(first, second)) << swapsDictionaries << hasTwoOrders;
      database->redo();
      EXPECT_EQ(std::pair(drawn(door), drawn(room)), swapped) << swapsDictionaries << hasTwoOrders;
      database->startUndoRecord();
      // Gives the door an order after its entities were exchanged, so from the second pass on both
      // blocks have a table. The move gets an undo record apart from the swap.
      block(door)->getSortentsTable()->moveToBottom({drawn(door).back()});
    }
  }
}

TEST_F(DrawOrder, isThatOfCopiesOfTheBlock) {
  const KvDbObjectId door = addBlock(L"Door"), room = addBlock(L"Room");
  const Ids leaves = fill(door, 3);
  // The copies have other ids, so colors 1, 2, 3 identify the wires. With the first on top, they
  // are drawn as 2, 3, 1.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(openAs<Wire>(leaves[size_t(i)])->setColorIndex(KvUInt16(i + 1)), eOk);
  fill(room, 2);
  // The room gets an order of its own, which copyFrom must replace.
  block(room)->getSortentsTable()->moveToTop({listed(room)[0]});
  block(door)->getSortentsTable()->moveToTop({leaves[0]});
  const KvDbBlockTableRecordPtr copy = block(door)->clone();
  copy->setName(L"Gate");
  block(room)->copyFrom(block(door));
  for (const KvDbObjectId& id : {table()->add(copy), room}) {
    std::vector<int> colors;
    for (const KvDbObjectId& wire : drawn(id)) colors.push_back(openAs<Wire>(wire)->colorIndex());
    EXPECT_EQ(colors, (std::vector<int>{2, 3, 1}));
  }
}

TEST_F(DrawOrder, goesWithEntitiesThatMoveToAnotherBlock) {
  order()->setRelativeDrawOrder({e[3], e[0], e[1]}); // drawn as 3, 0, 2, 1, 4
  const KvDbObjectId door = addBlock(L"Door"), room = addBlock(L"Room");
  const Ids leaves = fill(door, 2), walls = fill(room, 2);
  block(room)->getSortentsTable()->moveToTop({walls[0]});
  for (const bool hasOrder : {false, true}) {
    const KvDbObjectId target = hasOrder ? room : door;
    const Ids before = drawn(target);
    database->startUndoRecord();
    // The new block lists the entities as they were passed, 1, 0, 3, but draws them as they were
    // drawn before, 3, 0, 1. In the room they come before the walls, because their sort handles
    // are older; in the door, which had no table, they come after the leaves.
    EXPECT_EQ(block(target)->assumeOwnershipOf(array(pick({1, 0, 3}))), eOk);
    const Ids listedNow = listed(target), drawnNow = drawn(target);
    EXPECT_EQ(Ids(listedNow.begin() + 2, listedNow.end()), pick({1, 0, 3}));
    EXPECT_EQ(drawnNow,
              hasOrder ? (Ids{e[3], e[0], e[1], walls[1], walls[0]}) : (Ids{leaves[0], leaves[1], e[3], e[0], e[1]}));
    database->undo();
    EXPECT_EQ(drawn(target), before);
    EXPECT_EQ(drawn(model), pick({3, 0, 2, 1, 4}));
    database->redo();
    EXPECT_EQ(drawn(target), drawnNow);
    // Returns the entities to the model, where the next pass takes them from.
    database->undo();
  }
}

TEST_F(DrawOrder, comesBackFromEveryFiler) {
  order()->setRelativeDrawOrder({e[3], e[0], e[1]});
  for (const Way& way : kAllWays) {
    KvDbObjectIdArray ids;
    roundTrip(order(), way)->getFullDrawOrder(ids);
    EXPECT_EQ(all(ids), pick({3, 0, 2, 1, 4})) << way;
  }
}

TEST_F(DrawOrder, isMadeOnceForAllThreads) {
  order()->moveToTop({e[0]});
  // The append after the last reordering makes the sorted order out of date, so the threads below
  // all ask for it while it has yet to be rebuilt.
  const KvDbObjectId tableId = order()->objectId(), last = append(model);
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(4);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      EXPECT_TRUE(KvDbSortentsTablePtr(tableId.openObject())->firstEntityIsDrawnBeforeSecond(e[4], e[0]));
      EXPECT_EQ(drawn(model), (Ids{e[1], e[2], e[3], e[4], e[0], last}));
    });
  // Destroying a jthread joins it. This must come before the thread support is stopped and the
  // database returns to single-threaded mode.
  threads.clear();
  kvThreadsStop(4);
  database->setMultiThreadedMode(KvDb::kSTMode);
}
