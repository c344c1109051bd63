// Random changes of three blocks, compared with plain vectors after each step.
#include "DbUndoFiler.h"
#include "TestBlocks.h"
#include <algorithm>
#include "UndoSteps.h"
#include <random>
#include <set>

namespace {

// The expected state, with one list and one draw order for each block. It is a plain value, so a
// copy serves as the snapshot to return to on undo or abort.
struct Plan {
  Ids listed[3], drawn[3]; // including erased entities
  std::set<KvDbObjectId> erased;
};

// Makes each change twice, in the database and in the plan now, which must agree after every step.
// The random numbers depend only on the test parameter, so a failing seed can be run again.
class RandomBlocks : public Blocks, public testing::WithParamInterface<unsigned> {
protected:
  // From 0 to n - 1; n must not be 0.
  size_t below(size_t n) { return m_random() % n; }
  Ids living(Ids ids) const {
    std::erase_if(ids, [&](const KvDbObjectId& id) { return now.erased.contains(id); });
    return ids;
  }
  // Between 1 and most of the ids, in random order; an empty list stays empty.
  Ids someOf(Ids ids, size_t most) {
    std::shuffle(ids.begin(), ids.end(), m_random);
    ids.resize(std::min(ids.size(), 1 + below(most)));
    return ids;
  }
  static bool has(const Ids& ids, const KvDbObjectId& id) { return std::find(ids.begin(), ids.end(), id) != ids.end(); }
  static void drop(Ids& from, const Ids& ids) {
    std::erase_if(from, [&](const KvDbObjectId& id) { return has(ids, id); });
  }
  // Includes erased entities. While the block has no table, they are sorted by handle here, which
  // is the order a new table starts from.
  Ids fullOrder(size_t b) {
    if (!block(blocks[b])->getSortentsTable(false).isNull()) return all(block(blocks[b])->ids(true, false, true));
    Ids ids = all(block(blocks[b])->ids(true, false));
    std::sort(ids.begin(), ids.end(), [](auto& x, auto& y) { return x.getHandle() < y.getHandle(); });
    return ids;
  }

  void addOne(size_t b) {
    const Ids after = someOf(living(now.listed[b]), 1);
    Ids& list = now.listed[b];
    KvDbObjectId id;
    if (after.empty() || below(3) != 0) {
      list.push_back(id = append(blocks[b]));
    } else {
      // insertAt is called on the implementation, so the list is written for undo first, as it was
      // before the insertion.
      BlockImpl::writeEntityListUndo(block(blocks[b]));
      id = implOf<BlockImpl>(block(blocks[b]))->insertAt(openAs<Wire>(after[0]), Wire::createObject());
      list.insert(std::find(list.begin(), list.end(), after[0]) + 1, id);
    }
    // A new entity has the highest handle, so it is drawn last even when it was inserted in the
    // middle of the list.
    now.drawn[b].push_back(id);
  }

  // The draw order of the moved entities depends on their handles; the others must keep their order.
  void moveInto(size_t b) {
    Ids others;
    for (const size_t from : {(b + 1) % 3, (b + 2) % 3})
      for (const KvDbObjectId& id : living(now.listed[from])) others.push_back(id);
    // One or two entities in three of four cases, otherwise up to 14.
    const Ids moved = someOf(others, below(4) ? 2 : 14);
    ASSERT_EQ(block(blocks[b])->assumeOwnershipOf(array(moved)), eOk);
    for (size_t i = 0; i < 3; ++i) {
      drop(now.listed[i], moved);
      drop(now.drawn[i], moved);
    }
    now.listed[b].insert(now.listed[b].end(), moved.begin(), moved.end());
    // Only the entities that stayed are checked against the plan. The places of the moved ones are
    // then taken over from the database, and later steps must preserve them.
    Ids stayed = fullOrder(b);
    drop(stayed, moved);
    ASSERT_EQ(stayed, now.drawn[b]);
    now.drawn[b] = fullOrder(b);
  }

  void reorder(size_t b) {
    Ids& order = now.drawn[b];
    const Ids ids = someOf(living(order), 3), target = someOf(order, 1);
    if (ids.empty()) return;
    const KvDbSortentsTablePtr table = block(blocks[b])->getSortentsTable();
    const auto placeOf = [&](const KvDbObjectId& id) { return std::find(order.begin(), order.end(), id); };
    // Brings the chosen ids together at place, with both groups in their old order. For 0 1 2 3 4,
    // ids 1 and 4 and the place before 3, the front becomes 0 2 1 and the rest 4 3, which gives 0
    // 2 1 4 3.
    const auto gatherAt = [&](Ids::iterator place) {
      std::stable_partition(order.begin(), place, [&](auto& id) { return !has(ids, id); });
      std::stable_partition(place, order.end(), [&](auto& id) { return has(ids, id); });
    };
    switch (below(6)) {
    case 0: table->moveToTop(array(ids)); return gatherAt(order.end());
    case 1: table->moveToBottom(array(ids)); return gatherAt(order.begin());
    case 2: table->moveAbove(array(ids), target[0]); return gatherAt(placeOf(target[0]) + 1);
    case 3: table->moveBelow(array(ids), target[0]); return gatherAt(placeOf(target[0]));
    case 4:
      // The target may be one of the ids; swapping an entity with itself is left out, and
      // iter_swap then changes nothing.
      if (ids[0] != target[0]) table->swapOrder(ids[0], target[0]);
      return std::iter_swap(placeOf(ids[0]), placeOf(target[0]));
    default:
      // The chosen entities share out the places they already hold, in the order of ids. The loop
      // below does the same to the plan.
      table->setRelativeDrawOrder(array(ids));
      auto next = ids.begin();
      for (KvDbObjectId& id : order)
        if (has(ids, id)) id = *next++;
    }
  }

  void change() {
    const size_t b = below(3);
    const Ids one = someOf(now.listed[b], 1);
    // An empty block can only be added to.
    switch (one.empty() ? 0 : below(9)) {
    case 0:
    case 1: return addOne(b);
    case 2:
      // Erases a living entity and brings back an erased one; insert tells which it was.
      if (!now.erased.insert(one[0]).second) now.erased.erase(one[0]);
      return expectOk(one[0].safeOpenObject(KvDb::kForWrite, true)->erase(now.erased.contains(one[0])));
    case 3:
    case 4: return moveInto(b);
    case 5: // adds undo images between the partial undo records
      block(blocks[b])->setOrigin({double(below(9)), 0, 0});
      EXPECT_EQ(KvDbEntityPtr(one[0].safeOpenObject(KvDb::kForWrite, true))->transformBy(KvGeMatrix3d::scaling(-1.0)),
                eOk);
      return;
    default: return reorder(b);
    }
  }
  static void expectOk(KvResult result) { ASSERT_EQ(result, eOk); }

  // Makes one to four steps. About a quarter of them are transactions with steps of their own,
  // nested at most two deep.
  void work(int depth) {
    for (size_t n = 1 + below(4); n > 0 && !HasFailure(); --n) {
      if (depth == 2 || below(4) != 0) {
        change();
      } else {
        const Plan before = now;
        database->startTransaction();
        work(depth + 1);
        const bool aborts = below(2);
        aborts ? database->abortTransaction() : database->endTransaction();
        // An abort must undo all that was done inside, including inner transactions that were
        // ended.
        if (aborts) now = before;
      }
      compare();
    }
  }

  void compare() {
    for (size_t b = 0; b < 3; ++b) {
      ASSERT_EQ(all(block(blocks[b])->ids(true, false)), now.listed[b]);
      ASSERT_EQ(listed(blocks[b]), living(now.listed[b]));
      ASSERT_EQ(fullOrder(b), now.drawn[b]);
      for (const KvDbObjectId& id : now.listed[b]) ASSERT_EQ(id->ownerId(), blocks[b]);
    }
  }

  const KvDbObjectId blocks[3] = {model, paper, addBlock(L"Door")};
  Plan now;

private:
  std::mt19937 m_random{GetParam()};
};

} // namespace

TEST_P(RandomBlocks, agreeWithPlainVectors) {
  kvdbSetDiffUndoEnabled(GetParam() % 2);
  std::vector<Plan> done, undone;
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const size_t choice = below(10);
    if (choice < 3 && !done.empty()) {
      database->undo();
      // The plan before the step becomes the current one, and the plan it replaces is kept for
      // redo.
      undone.push_back(std::exchange(now, done.back()));
      done.pop_back();
    } else if (choice < 6 && !undone.empty()) {
      database->redo();
      done.push_back(std::exchange(now, undone.back()));
      undone.pop_back();
    } else {
      startChangedStep(database);
      // Stored before the work, since undo returns to this state. A new step also ends the chance
      // to redo, so undone is emptied.
      done.push_back(now);
      undone.clear();
      work(0);
    }
    compare();
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomBlocks, testing::Range(0u, 6u));
