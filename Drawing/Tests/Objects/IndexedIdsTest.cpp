// Compared with a plain vector.
#include "Growth.h"
#include "Objects/IndexedIds.h"
#include "TestDrawing.h"
#include <algorithm>
#include <random>

TEST_F(TestDrawing, aListOfIdsKeepsItsOrderHoweverLongItIs) {
  std::vector<KvDbObjectId> all, expected;
  // There are just 39 ids for thousands of steps, so the same id is often in the list several
  // times.
  for (KvUInt64 handle = 1; handle < 40; ++handle) all.push_back(database->getKvDbObjectId(handle, true));
  KvIndexedIds ids;
  std::mt19937 random(35);
  for (int step = 0; step < 5000 && !HasFailure(); ++step) {
    const KvDbObjectId& id = all[random() % all.size()];
    // Phases of 500 steps alternate: about 6 of 8 steps append in steps 0 to 499, and about 2 of 8
    // in steps 500 to 999. The list thus grows long and shrinks again.
    const bool grows = step / 500 % 2 == 0;
    if (random() % 8 < (grows ? 6u : 2u)) {
      ids.append(id);
      expected.push_back(id);
    } else {
      const auto last = std::find(expected.rbegin(), expected.rend(), id);
      // Of several equal ids the last one goes. A reverse iterator's base is one place further on,
      // hence the std::next.
      if (last != expected.rend()) expected.erase(std::next(last).base());
      ids.remove(id);
    }
    const KvDbObjectIdArray now = ids.ids();
    EXPECT_TRUE(std::equal(now.begin(), now.end(), expected.begin(), expected.end()));
    EXPECT_EQ(ids.contains(id), std::find(expected.begin(), expected.end(), id) != expected.end());
    EXPECT_EQ(ids.isEmpty(), expected.empty());
  }
}

TEST_F(TestDrawing, idsLeaveALongListInLinearTime) {
  EXPECT_TRUE(isNotQuadratic(80000, [&](int n) {
    KvIndexedIds ids;
    for (int i = 1; i <= n; ++i) ids.append(database->getKvDbObjectId(KvUInt64(i), true));
    for (int i = 1; i <= n; ++i) {
      // Each id removed stands at the front and returns at the end, so the list keeps n ids.
      // Searching or shifting all of them every time would take quadratic time.
      ids.remove(database->getKvDbObjectId(KvUInt64(i)));
      ids.append(database->getKvDbObjectId(KvUInt64(i)));
    }
  }));
}
