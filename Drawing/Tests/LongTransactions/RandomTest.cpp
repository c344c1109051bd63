// Random edits of a block with linked entities, compared with a simple model. Before each operation succeeds, it is
// taken back by the application once, and fails once at one of its events.
#include "FromEnvironment.h"
#include "Cloning/TestCopies.h"
#include "DbSortentsTable.h"
#include "TestEdits.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <random>

// Each seed builds a small block of Knots beside a Model that mirrors it, then puts the block
// through up to three edits. An edit checks some entities out into the model space, changes the
// copies and m_edited side by side, and checks them in or gives them up. finishModel or
// giveUpModel must have brought the expected state up to date before expectModel compares it with
// the drawing. Undo and redo are then checked against the images in m_states.
KV_CONS_DEFINE_MEMBERS(Knot, KvDbEntity, KvDbNewObject<Knot>);

namespace {

// An entity of the block. It owns others, its parts. Links refer to other nodes, by number.
struct Part {
  int value = 0;
  KvDbObjectId id; // null until it is in the block
};
struct Node {
  int value = 0, layer = 0;
  bool isVisible = true;
  std::vector<Part> parts;
  std::vector<std::pair<KvDb::ReferenceType, int>> links;
  KvDbObjectId id; // null if it is not in the drawing any more
};

// The state of the block, and of its copies during an edit.
struct Model {
  // Only grows within a run: an entity that leaves keeps its place with a null id, since removing
  // it would shift the numbers that links, listed and drawn hold.
  std::vector<Node> nodes;
  std::vector<int> listed, drawn; // the nodes in the block
};

class RandomEdits : public Copies {
protected:
  // The manager keeps the reactor beyond this constructor, so the destructor has to take it off
  // before events, a member, is destroyed.
  RandomEdits() { edits->addReactor(&events); }
  ~RandomEdits() override { edits->removeReactor(&events); }

  // Gives 0 to n - 1, so n must be above zero. The result depends on the seed and on the draws
  // before it: one call more or less changes the rest of a run.
  int below(int n) { return static_cast<int>(m_random() % static_cast<unsigned>(n)); }
  template<class T> static void replace(std::vector<T>& list, const T& former, const T& present) {
    std::ranges::replace(list, former, present);
  }

  // --- the drawing

  static KvString layerName(int n) { return KvString().format(L"Layer%d", n); }

  // Writes random values to both sides but leaves the ids in node null. run() fills them in at
  // once; for an entity added during an edit they stay null until finishModel, which knows a new
  // entity by that.
  KvDbObjectId addNode(const KvDbObjectId& block, Node& node) {
    node.value = below(1000);
    node.layer = below(3);
    const KvDbObjectId id = addKnot(block, node.value);
    node.parts = {{below(1000), {}}};
    addKnot(id, node.parts[0].value);
    EXPECT_EQ(openAs<Knot>(id)->setLayer(layerName(node.layer)), eOk);
    return id;
  }
  void addLink(Node& node, const KvDbObjectId& id, int target, const KvDbObjectId& targetId) {
    node.links.emplace_back(KvDb::ReferenceType(below(2)), target);
    openAs<Knot>(id)->link(node.links.back().first, targetId);
  }

  // A knot keeps its parts and its other links in one list, told apart by their kind. Their order
  // is kept, so part i here is parts[i] of the node.
  static Ids partsOf(const Knot* knot) {
    Ids ids;
    for (const KvDbTypedId& each : knot->links)
      if (each.kind == KvDb::kHardOwnershipRef) ids.push_back(each.id);
    return ids;
  }

  void expectModel() {
    const auto idsOf = [this](const std::vector<int>& numbers) {
      Ids ids;
      for (const int n : numbers) ids.push_back(m_model.nodes[n].id);
      return ids;
    };
    EXPECT_EQ(entitiesOf(m_home), idsOf(m_model.listed));
    EXPECT_EQ(entitiesOf(m_home, true), idsOf(m_model.drawn));
    for (const int n : m_model.listed) {
      const Node& node = m_model.nodes[n];
      const KnotPtr knot = look<Knot>(node.id);
      EXPECT_EQ(knot->number, node.value) << n;
      EXPECT_EQ(knot->layer(), layerName(node.layer)) << n;
      EXPECT_EQ(knot->visibility() == KvDb::kVisible, node.isVisible) << n;
      // Ends the method on differing counts, because the loop below reads both lists by the same
      // index.
      ASSERT_EQ(partsOf(knot).size(), node.parts.size()) << n;
      for (size_t i = 0; i < node.parts.size(); ++i) {
        EXPECT_EQ(partsOf(knot)[i], node.parts[i].id) << n << " part " << i;
        EXPECT_EQ(look<Knot>(node.parts[i].id)->number, node.parts[i].value) << n << " part " << i;
        EXPECT_EQ(node.parts[i].id->ownerId(), node.id) << n << " part " << i;
      }
      std::vector<KvDbTypedId> links = knot->links;
      std::erase_if(links, [](const KvDbTypedId& each) { return each.kind == KvDb::kHardOwnershipRef; });
      ASSERT_EQ(links.size(), node.links.size()) << n;
      for (size_t i = 0; i < node.links.size(); ++i) {
        // The model drops the id of an entity that is gone, so a link to it can only be expected
        // to lead to something erased, not to a certain object.
        const KvDbObjectId found = links[i].id, expected = m_model.nodes[node.links[i].second].id;
        EXPECT_TRUE(expected.isErased() ? found.isErased() : found == expected) << n << " link " << i;
      }
    }
    EXPECT_EQ(entitiesOf(model()), m_space);
    EXPECT_TRUE(isSelfContained(database));
  }

  // --- the edit: `m_edited` is the model as it will be after the check-in

  struct Copy {
    KvDbObjectId id;
    bool isErased = false, isRemoved = false;
  };

  // One draw of 0 to 8 picks the change, where 8 is the default case, a new place in the draw
  // order. An erased copy takes no further changes, but a removed one still does.
  void change(int n) {
    Node& node = m_edited.nodes[n];
    Copy& copy = m_copies.at(n);
    if (copy.isErased) return;
    const KnotPtr knot = openAs<Knot>(copy.id);
    const auto transaction = openAs<KvDbLongTransaction>(m_edit);
    switch (below(9)) {
    case 0:
      // The field is written directly and not through a setter, so the knot has to note its old
      // state for undo first.
      knot->assertWriteEnabled();
      knot->number = node.value = below(1000);
      break;
    case 1:
      if (node.parts.empty()) break;
      openAs<Knot>(partsOf(knot)[0])->assertWriteEnabled();
      openAs<Knot>(partsOf(knot)[0])->number = node.parts[0].value = below(1000);
      break;
    case 2: EXPECT_EQ(knot->setLayer(layerName(node.layer = below(3))), eOk); break;
    case 3:
      node.isVisible = !node.isVisible;
      EXPECT_EQ(knot->setVisibility(node.isVisible ? KvDb::kVisible : KvDb::kInvisible), eOk);
      break;
    case 4:
      EXPECT_EQ(knot->erase(), eOk);
      // m_edited keeps the node for now. finishModel drops it, as an erased copy does not return.
      copy.isErased = true;
      break;
    case 5:
      EXPECT_EQ(transaction->removeFromWorkSet(copy.id), eOk);
      setRemoved(n, true);
      break;
    case 6:
      EXPECT_EQ(transaction->addToWorkSet(copy.id), eOk);
      setRemoved(n, false);
      break;
    case 7: givePart(n, std::next(m_copies.begin(), below(static_cast<int>(m_copies.size())))->first); break;
    default: {
      // The end of m_drawnCopies is the top. In {4, 1, 3}, moving 1 to the top gives {4, 3, 1},
      // and to the bottom {1, 4, 3}.
      const bool toTop = below(2);
      const KvDbSortentsTablePtr order = openAs<KvDbBlockTableRecord>(model())->getSortentsTable();
      toTop ? order->moveToTop({copy.id}) : order->moveToBottom({copy.id});
      std::erase(m_drawnCopies, n);
      m_drawnCopies.insert(toTop ? m_drawnCopies.end() : m_drawnCopies.begin(), n);
    }
    }
  }

  void givePart(int from, int to) {
    std::vector<Part>& parts = m_edited.nodes[from].parts;
    if (from == to || parts.empty() || m_copies.at(from).isErased || m_copies.at(to).isErased) return;
    const KnotPtr giver = openAs<Knot>(m_copies.at(from).id), taker = openAs<Knot>(m_copies.at(to).id);
    const KvDbObjectId part = partsOf(giver)[0];
    // Both sides take the first part of the giver and append it to the taker, so positions still
    // agree afterwards.
    taker->link(KvDb::kHardOwnershipRef, part);
    giver->assertWriteEnabled();
    std::erase_if(giver->links, [&](const KvDbTypedId& each) { return each.id == part; });
    openAs<Knot>(part)->setOwnerId(taker->objectId());
    // The Part moves with its id, so one that was in the block before is expected back as the same
    // object under its new owner.
    m_edited.nodes[to].parts.push_back(parts[0]);
    parts.erase(parts.begin());
  }

  // Hard-linked entities leave and come back together.
  void setRemoved(int first, bool removed) {
    // Follows hard links from an entity to its targets, not backwards. Targets already in the
    // wanted state are not queued, which ends cycles: if 2 and 5 link each other, removing 2
    // queues 5, and 5 finds 2 already removed.
    for (std::vector<int> waiting{first}; !waiting.empty();) {
      const int n = waiting.back();
      waiting.pop_back();
      m_copies.at(n).isRemoved = removed;
      if (m_copies.at(n).isErased) continue;
      for (const auto& [kind, to] : m_edited.nodes[n].links)
        if (kind == KvDb::kHardPointerRef && m_copies.contains(to) && m_copies.at(to).isRemoved != removed)
          waiting.push_back(to);
    }
  }

  void addToEdit() {
    const int n = static_cast<int>(m_edited.nodes.size());
    Node node;
    const KvDbObjectId id = addNode(model(), node);
    // Picked before the new node joins m_copies, so it cannot be linked to itself.
    const auto target = std::next(m_copies.begin(), below(static_cast<int>(m_copies.size())));
    if (!target->second.isErased) addLink(node, id, target->first, target->second.id);
    // Node and copy must both be registered before givePart, which looks up the taker in each.
    m_edited.nodes.push_back(node);
    m_copies[n] = {id};
    m_drawnCopies.push_back(n);
    if (below(2)) givePart(m_copies.begin()->first, n); // a part of an entity becomes one of its own
  }

  void finishModel(const std::vector<int>& chosen) {
    Model& after = m_edited;
    std::vector<int> returned;
    // Collected in draw order, on which the last step of this method relies.
    for (const int n : m_drawnCopies)
      if (!m_copies.at(n).isErased && !m_copies.at(n).isRemoved) returned.push_back(n);
    const auto returns = [&](int n) { return std::ranges::find(returned, n) != returned.end(); };
    // Removed copies stay in the space, where the returned entities still find them.
    for (const auto& [n, copy] : m_copies) {
      if (copy.isErased || !copy.isRemoved) continue;
      m_space.push_back(copy.id);
      // The copy becomes a node of its own, as its old number now stands for an entity that has
      // left. With six nodes, removed copy 2 becomes node 6, and a link from returned node 4 to 2
      // then leads to 6. Entities that were not checked out keep their link to 2.
      const int moved = static_cast<int>(after.nodes.size());
      after.nodes.emplace_back().id = copy.id;
      for (const int each : returned)
        for (auto& link : after.nodes[each].links)
          if (link.second == n) link.second = moved;
    }
    const Ids found = entitiesOf(m_home);
    size_t numOriginals = 0;
    for (const int n : chosen)
      if (!returns(n)) {
        after.nodes[n].id = {};
        std::erase(after.listed, n);
        std::erase(after.drawn, n);
      }
    numOriginals = after.listed.size();
    for (const auto& [n, copy] : m_copies)
      if (returns(n) && after.nodes[n].id.isNull()) {
        ASSERT_LT(after.listed.size(), found.size());
        // New entities are expected behind the remaining ones, in the order of their numbers. If
        // five remain, new nodes 6 and 8 get found[5] and found[6].
        after.nodes[n].id = found[after.listed.size()];
        after.listed.push_back(n);
        after.drawn.push_back(n);
      }
    EXPECT_EQ(after.listed.size() - numOriginals, found.size() - numOriginals);
    for (const int n : returned) {
      const Ids parts = partsOf(look<Knot>(after.nodes[n].id));
      // Only parts made during the edit lack an id. The shorter length bounds the loop;
      // expectModel reports a difference in number.
      for (size_t i = 0; i < std::min(parts.size(), after.nodes[n].parts.size()); ++i)
        if (Part& part = after.nodes[n].parts[i]; part.id.isNull()) part.id = parts[i];
    }
    // Returned entities share out the places they hold among themselves, and the others stay put:
    // drawn {0, 1, 2, 3} with returned {3, 1} becomes {0, 3, 2, 1}. Each returned node has one
    // place in drawn, so next does not run past the end.
    auto next = returned.begin();
    for (int& n : after.drawn)
      if (returns(n)) n = *next++;
    m_model = after;
  }

  // New entities that have been removed from the edit stay in the space.
  void giveUpModel() {
    const size_t before = m_space.size();
    // Numbers from the size of m_model.nodes on belong to entities added in this edit, as m_model
    // has not changed since it began.
    for (const auto& [n, copy] : m_copies)
      if (n >= static_cast<int>(m_model.nodes.size()) && copy.isRemoved && !copy.isErased) m_space.push_back(copy.id);
    // The drawing can equal the one before the check-out only if no new entity stayed behind.
    if (m_space.size() == before) expectSame(m_states[0], "given up");
  }

  // --- operations

  void expectSame(const DrawingImage& before, const std::string& when) {
    EXPECT_TRUE(sameButForTraces(before, DrawingImage(database), isChangedByQueries)) << when;
  }

  // The reactors of both kinds log their events in one text.
  std::string takeHeard() { return diary.taken() + " " + std::exchange(events.heard, {}); }

  // Calls the operation up to three times, so it must be repeatable from the same drawing. The run
  // that is taken back also yields the events from which the one that fails is picked. Only the
  // last run adds to m_states.
  template<class Operation> void perform(Operation operation) {
    const DrawingImage before(database);
    // Drops what earlier steps logged, so that only events of this operation can be picked.
    takeHeard();
    database->startTransaction();
    EXPECT_EQ(operation(), eOk);
    database->abortTransaction();
    expectSame(before, "taken back");
    std::istringstream heard(takeHeard());
    std::vector<std::string> all{std::istream_iterator<std::string>(heard), {}};
    std::erase(all, "aborted");
    if (!all.empty()) {
      // The event may come from either reactor, so both get the name and the one that knows it
      // throws.
      diary.throwsAt = events.throwsAt = all[below(static_cast<int>(all.size()))];
      EXPECT_EQ(operation(), eWriteFailed) << events.throwsAt;
      expectSame(before, events.throwsAt);
      diary.throwsAt.clear(), events.throwsAt.clear();
    }
    // Starts the undo step only now, so that one undo takes back just the run that succeeds.
    startChangedStep(database);
    EXPECT_EQ(operation(), eOk);
    m_states.emplace_back(database);
  }

  void editOnce() {
    m_states.clear();
    m_states.emplace_back(database);
    KvDbObjectIdArray ids;
    std::vector<int> chosen;
    // Takes about two in three entities. If none is chosen, there is no edit.
    for (const int n : m_model.listed)
      if (below(3)) chosen.push_back(n);
    if (chosen.empty()) return;
    // The order of the check-out should not matter, so it differs from that of the block.
    std::ranges::shuffle(chosen, m_random);
    for (const int n : chosen) ids.append(m_model.nodes[n].id);
    const KvDbObjectId reference = below(2) ? m_reference : KvDbObjectId();
    perform([&] { return edits->checkOut(m_edit, ids, model(), *idMap, reference); });

    m_edited = m_model;
    m_copies.clear();
    m_drawnCopies.clear();
    // Copies are expected to start in the draw order of their originals, not in the shuffled
    // order.
    for (const int n : m_model.drawn)
      if (std::ranges::find(chosen, n) != chosen.end()) m_drawnCopies.push_back(n);
    for (const int n : chosen) {
      KvDbIdPair pair(m_model.nodes[n].id);
      EXPECT_TRUE(look<KvDbLongTransaction>(m_edit)->activeIdMap()->lookup(pair));
      m_copies[n] = {pair.value()};
      // With a reference, the originals are hidden while they are edited; without one they keep
      // their visibility.
      EXPECT_EQ(look<KvDbEntity>(pair.key())->visibility() == KvDb::kVisible,
                m_model.nodes[n].isVisible && reference.isNull());
    }
    // All changes up to the next image form a single undo step.
    startChangedStep(database);
    for (int i = below(12); i > 0; --i)
      below(4) ? change(std::next(m_copies.begin(), below(static_cast<int>(m_copies.size())))->first) : addToEdit();
    m_states.emplace_back(database);

    const bool isGivenUp = below(3) == 0;
    perform([&] { return isGivenUp ? edits->abortLongTransaction(m_edit) : edits->checkIn(m_edit, *idMap); });
    isGivenUp ? giveUpModel() : finishModel(chosen);
    std::ranges::sort(m_space, {}, [](const KvDbObjectId& id) { return KvUInt64{id.getHandle()}; }); // the oldest first
    expectModel();
    // The states are the start, the check-out, the changes and the end of the edit. With these
    // four, i runs 2, 1, 0 here and 1, 2, 3 for redo.
    for (size_t i = m_states.size() - 1; i-- > 0;) {
      database->undo();
      expectSame(m_states[i], "undone to " + std::to_string(i));
    }
    for (size_t i = 1; i < m_states.size(); ++i) {
      database->redo();
      expectSame(m_states[i], "redone to " + std::to_string(i));
    }
    expectModel();
  }

  void run(unsigned seed) {
    m_random.seed(seed);
    database = services.createDatabase();
    database->startUndoRecord();
    m_home = addBlock(database, L"Home");
    for (int i = 0; i < 3; ++i) addLayer(database, layerName(i), 1);
    m_model = {};
    for (int n = 0; n < 6; ++n) {
      Node node;
      node.id = addNode(m_home, node);
      node.parts[0].id = partsOf(look<Knot>(node.id))[0];
      node.isVisible = below(4) != 0;
      EXPECT_EQ(openAs<KvDbEntity>(node.id)->setVisibility(node.isVisible ? KvDb::kVisible : KvDb::kInvisible), eOk);
      m_model.nodes.push_back(node);
      m_model.listed.push_back(n);
    }
    // Up to nine links, which may repeat or lead from an entity to itself.
    for (int i = below(10); i > 0; --i) {
      const int to = below(6);
      Node& from = m_model.nodes[below(6)];
      addLink(from, from.id, to, m_model.nodes[to].id);
    }
    m_model.drawn = m_model.listed;
    m_reference = addReference(model(), m_home);
    m_space = {m_reference, addKnot(model(), 1)};
    if (below(2)) openAs<KvDbBlockTableRecord>(model())->getSortentsTable()->moveToTop({m_reference});
    // Stops at the first failure, as later edits would start from a model that no longer matches.
    for (int i = 0; i < 3 && !HasFailure(); ++i) {
      SCOPED_TRACE("edit " + std::to_string(i));
      editOnce();
    }
  }

  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
  KvStaticRxObject<EditEvents> events;
  std::mt19937 m_random;
  Model m_model, m_edited;
  std::map<int, Copy> m_copies; // by node
  std::vector<int> m_drawnCopies;
  Ids m_space;
  std::vector<DrawingImage> m_states;
  KvDbObjectId m_home, m_reference, m_edit;
};

TEST_F(RandomEdits, leaveWhatTheModelSays) {
  services.stepsKept = 100;
  // Runs seeds 0 to rounds - 1. A higher KV_EDIT_ROUNDS repeats the same first seeds and adds new
  // ones.
  const auto rounds = static_cast<unsigned>(fromEnvironment("KV_EDIT_ROUNDS", 5));
  for (unsigned seed = 0; seed < rounds && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    run(seed);
  }
}

} // namespace
