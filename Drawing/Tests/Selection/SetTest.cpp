// Selection sets, compared with plain lists.
#include "FromEnvironment.h"
#include "DbSelectionSet.h"
#include "EdSSetTracker.h"
#include "Selection/KeysInOrder.h"
#include "TestReferences.h"
#include <random>

namespace {

using Part = std::pair<int, int>; // the entity and the index of its part; -1 for the whole entity

// Has no content of its own: the tests tell one method from another by its address.
struct Method : KvStaticRxObject<KvDbSelectionMethod> {};

class Sets : public References {
protected:
  Sets() {
    for (int i = 0; i < kEntities; ++i) ids.push_back(addLine(database->getModelSpaceId(), {}, {1.0 + i, 0, 0}));
  }
  static constexpr int kEntities = 8;
  KvDbSelectionSetPtr newSet() const { return KvDbSelectionSet::createObject(database); }
  // The index is just a key for the set. One test uses 7, although the entity is a plain line.
  KvDbFullSubentPath part(int entity, int index) const {
    return {ids[static_cast<size_t>(entity)], KvDb::kEdgeSubentType, index};
  }
  KvDbObjectIdArray some(std::initializer_list<int> which) const {
    KvDbObjectIdArray some;
    for (const int i : which) some.append(ids[static_cast<size_t>(i)]);
    return some;
  }
  std::vector<KvDbObjectId> ids;
  Method click, window;
};

// What a set contains: for each entity in order, the method of each pick with the parts.
struct PlainSet {
  // An entity has at least one pick, and its picks differ in method. A part occurs once per
  // entity, whatever the method. An empty parts list means that the entity was picked as a whole.
  struct Pick {
    const KvDbSelectionMethod* method;
    std::vector<int> parts;
    bool operator==(const Pick&) const = default;
  };
  using Entity = std::pair<int, std::vector<Pick>>;
  std::vector<Entity> entities;

  Entity* find(int entity) {
    const auto found = std::ranges::find(entities, entity, &Entity::first);
    return found == entities.end() ? nullptr : &*found;
  }
  // A second pick of the whole entity changes nothing, not even the method.
  void append(int entity, const KvDbSelectionMethod* method) {
    if (!find(entity)) entities.push_back({entity, {{method, {}}}});
  }
  void append(int entity, int part, const KvDbSelectionMethod* method) {
    Entity* known = find(entity);
    if (!known) return entities.push_back({entity, {{method, {part}}}});
    // A part keeps the method it first came with: part 2 added by click and then by window stays
    // with click.
    for (const Pick& pick : known->second)
      if (std::ranges::count(pick.parts, part)) return;
    // A whole pick by the same method turns into a pick of parts: click {} plus part 2 by click is
    // click {2}. By window it would be click {} and window {2}.
    for (Pick& pick : known->second)
      if (pick.method == method) return pick.parts.push_back(part);
    known->second.push_back({method, {part}});
  }
  void remove(int entity) {
    std::erase_if(entities, [&](const Entity& known) { return known.first == entity; });
  }
  void remove(int entity, int part) {
    Entity* known = find(entity);
    if (!known) return;
    // The count must be tested first: a whole pick has an empty list from the start and would
    // otherwise be dropped along with the part of another pick.
    std::erase_if(known->second, [&](Pick& pick) { return std::erase(pick.parts, part) > 0 && pick.parts.empty(); });
    if (known->second.empty()) remove(entity);
  }
  // Taken by value, because a set may be appended to itself. The entity goes in before its parts,
  // or a whole pick would be lost.
  void append(PlainSet other) {
    for (const auto& [entity, picks] : other.entities) {
      append(entity, picks[0].method);
      for (const Pick& pick : picks)
        for (const int part : pick.parts) append(entity, part, pick.method);
    }
  }
  void remove(PlainSet other) {
    for (const auto& [entity, picks] : other.entities) {
      for (const Pick& pick : picks)
        for (const int part : pick.parts) remove(entity, part);
      // An entity with no parts left goes too. Taking click {1} from click {0, 1} leaves click
      // {0}; taking a whole pick from that changes nothing.
      const Entity* rest = find(entity);
      if (rest && std::ranges::all_of(rest->second, [](const Pick& pick) { return pick.parts.empty(); }))
        remove(entity);
    }
  }
};

} // namespace

// Each step makes the same change to a set and to its plain list, then compares that set in full.
// The seed in the trace repeats a failed run.
TEST_F(Sets, agreeWithPlainListsAfterRandomChanges) {
  const auto runs = static_cast<unsigned>(fromEnvironment("KV_SELECTION_RUNS", 30));
  for (unsigned seed = 1; seed <= runs; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // Gives 0 to count - 1. The plain remainder draws the same numbers with each standard library,
    // which uniform_int_distribution does not promise.
    const auto any = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    const KvDbSelectionSetPtr sets[] = {newSet(), newSet()};
    PlainSet plain[2];
    const KvDbSelectionMethod* const methods[] = {nullptr, &click, &window};
    for (int step = 0; step < 200; ++step) {
      const int which = any(2), entity = any(kEntities), index = any(4);
      const KvDbSelectionMethod* method = methods[any(3)];
      const KvDbSelectionSetPtr& set = sets[which];
      const KvDbObjectId id = ids[static_cast<size_t>(entity)];
      const int other = any(5) == 0 ? which : 1 - which;
      switch (any(12)) {
      case 0:
      case 1: set->append(id, method), plain[which].append(entity, method); break;
      case 2:
      case 3:
      case 4:
      case 5: set->append(part(entity, index), method), plain[which].append(entity, index, method); break;
      case 6: set->remove(id), plain[which].remove(entity); break;
      case 7:
      case 8: set->remove(part(entity, index)), plain[which].remove(entity, index); break;
      case 9: set->append(sets[other]), plain[which].append(plain[other]); break;
      case 10: set->remove(sets[other]), plain[which].remove(plain[other]); break;
      default:
        // Clearing happens about once in 120 steps, so that the sets have time to grow.
        if (any(10) == 0) set->clear(), plain[which].entities.clear();
      }

      size_t numPicks = 0;
      const auto it = set->newIterator();
      for (const auto& [known, picks] : plain[which].entities) {
        ASSERT_FALSE(it->done()) << step;
        ASSERT_EQ(KvDbObjectId(it->id()), ids[static_cast<size_t>(known)]) << step;
        EXPECT_EQ(it->method().get(), picks[0].method) << step;
        // Parts are numbered on through the picks: click {0, 2} and window {1} are read as parts
        // 0, 2, 1 at places 0, 1, 2.
        KvUInt32 numParts = 0;
        for (const auto& pick : picks)
          for (const int expected : pick.parts) {
            KvDbFullSubentPath found;
            ASSERT_TRUE(it->getSubentity(numParts++, found)) << step;
            EXPECT_EQ(found, part(known, expected)) << step;
            EXPECT_EQ(set->method(found).get(), pick.method) << step;
          }
        EXPECT_EQ(it->subentCount(), numParts) << step;
        numPicks += picks.size();
        it->next();
      }
      ASSERT_TRUE(it->done()) << step;
      // This counts picks, not parts: an entity with click {0, 2} and window {1} adds two.
      EXPECT_EQ(set->subentCount(nullptr), numPicks) << step;
      EXPECT_EQ(set->numEntities(), plain[which].entities.size()) << step;
      EXPECT_EQ(set->isMember(id), plain[which].find(entity) != nullptr) << step;
    }
  }
}

TEST_F(Sets, canBeChangedDuringAnIteration) {
  const KvDbSelectionSetPtr set = newSet();
  set->append(some({0, 1, 0, 2}), &click);
  EXPECT_EQ(set->objectIdArray(), some({0, 1, 2}));
  const KvDbSelectionSetIteratorPtr it = set->newIterator();
  // The iterator goes on with what the set held when it was made: 1 and 2 are still seen, 5 is
  // not.
  set->remove(some({1, 2}));
  set->append(ids[5]);
  KvDbObjectIdArray seen;
  for (; !it->done(); it->next()) {
    seen.append(it->objectId());
    EXPECT_EQ(it->method().get(), &click);
  }
  EXPECT_EQ(seen, some({0, 1, 2}));
  EXPECT_EQ(set->objectIdArray(), some({0, 5}));
  EXPECT_FALSE(it->next());
  EXPECT_TRUE(it->objectId().isNull());
  EXPECT_TRUE(it->method().isNull());
  EXPECT_EQ(it->subentCount(), 0u);
}

TEST(KeysInOrder, needNoMemoryForRemovedKeys) {
  // A local class cannot use an ordinary local variable. A static one keeps its value, so it is
  // reset for a repeated run.
  static size_t longest;
  longest = 0;
  struct List : std::vector<int> {
    void push_back(int key) {
      std::vector<int>::push_back(key);
      longest = std::max(longest, size());
    }
  };
  KvKeysInOrder<int, int, List> keys;
  for (int i = 0; i < 1000; ++i) {
    keys.add(i, i);
    // At most six keys exist at once, so a list shorter than 20 after 1000 additions shows that
    // the places of removed keys are not kept.
    if (i >= 5) keys.remove(i - 5);
  }
  EXPECT_EQ(keys.inOrder(), (std::vector<int>{995, 996, 997, 998, 999}));
  EXPECT_LT(longest, 20u);
}

TEST_F(Sets, outliveTheirDrawing) {
  const KvDbSelectionSetPtr set = newSet(), other = newSet();
  set->append(some({0, 1, 2}));
  set->append(part(3, 7), &click);
  other->append(set);
  EXPECT_EQ(set->database(), database.get());
  // The ids still serve as keys when the drawing is gone.
  database = nullptr;
  EXPECT_EQ(set->database(), nullptr);
  EXPECT_EQ(set->baseDatabase(), nullptr);
  EXPECT_EQ(set->numEntities(), 4u);
  set->remove(ids[1]);
  set->remove(other);
  EXPECT_EQ(set->numEntities(), 0u);
  other->clear();
  EXPECT_EQ(other->numEntities(), 0u);
  EXPECT_EQ(errorCodeOf([] { (void)KvDbSelectionSet::createObject(nullptr); }), eNoDatabase);
}

TEST_F(Sets, trackersReceiveEveryChangeInOneForm) {
  // An override hides the other overloads of its name, so the using line brings them back. Both
  // overrides return false, which shows that a call through the base arrived there; removing a
  // whole entity is not overridden and gives true.
  struct Tracker : KvStaticRxObject<KvEdSSetTracker> {
    using KvEdSSetTracker::append, KvEdSSetTracker::remove;
    bool append(const KvDbObjectId& id, const KvDbSelectionMethod*) override { return last = id, false; }
    bool remove(const KvDbFullSubentPath& part, const KvDbSelectionMethod*) override {
      return last = part.objectIds()[0], false;
    }
    KvDbObjectId last;
  } tracker;
  KvSSetTracker& base = tracker;
  KvDbStub* const first = ids[0];
  EXPECT_FALSE(base.append(first, nullptr));
  EXPECT_EQ(tracker.last, ids[0]);
  EXPECT_FALSE(base.remove(KvDbBaseFullSubentPath(part(1, 0)), &click));
  EXPECT_EQ(tracker.last, ids[1]);
  EXPECT_TRUE(base.remove(first, nullptr));
  EXPECT_EQ(base.addDrawables(nullptr), 0);
}
