// Random graphs of references, copied by each operation while reactors throw, and compared with a simple model.
#include "TestCopies.h"

#include <iterator>
#include <numeric>
#include <random>

namespace {

// The order matters: run takes the operations up to kExplode as copies within one drawing and
// those from kWblockAll on as ones that make a new drawing.
enum Operation {
  kDeep,
  kExplode,
  kObjects,
  kWblockInto,
  kInsertBlock,
  kInsertMoved,
  kWblockAll,
  kWblockSome,
  kOperations
};

// Entities by number. The first ones are in model space, and each later one is owned by an earlier one.
struct Web {
  static constexpr int kTop = 7, kAll = 16;
  struct Node {
    int owner = -1, layer = 0;
    std::vector<std::pair<KvDb::ReferenceType, int>> links;
  };
  std::vector<Node> nodes{kAll};

  // Walks the links from the chosen entities. Within a drawing both kinds of ownership are
  // followed; into another one, hard ownership, hard pointers and the owner of each copied entity.
  // An entity already in the set is skipped, which ends rings.
  std::set<int> copiedWith(const std::vector<int>& chosen, bool isWithin) const {
    std::set<int> copied;
    for (std::vector<int> waiting = chosen; !waiting.empty();) {
      const int n = waiting.back();
      waiting.pop_back();
      if (!copied.insert(n).second) continue;
      if (!isWithin && nodes[n].owner >= 0) waiting.push_back(nodes[n].owner);
      for (const auto& [kind, to] : nodes[n].links)
        if (kind == KvDb::kHardOwnershipRef || kind == (isWithin ? KvDb::kSoftOwnershipRef : KvDb::kHardPointerRef))
          waiting.push_back(to);
    }
    return copied;
  }
};

class RandomCopies : public Copies {
protected:
  int below(int n) { return static_cast<int>(m_random() % static_cast<unsigned>(n)); }

  void weave(KvDbDatabase* drawing, const KvDbObjectId& block) {
    m_web = {};
    m_originals.clear();
    for (int n = 0; n < Web::kAll; ++n) {
      Web::Node& node = m_web.nodes[n];
      // Relies on the order of the enumeration: the two kinds of ownership are neighbours, and the
      // two pointers used below have the values 0 and 1.
      const auto owned = KvDb::ReferenceType(KvDb::kSoftOwnershipRef + below(2));
      // below(n) makes the owner an earlier entity, so it already exists and ownership has no
      // rings. The nine entities from 7 on are owned.
      if (n >= Web::kTop) m_web.nodes[node.owner = below(n)].links.emplace_back(owned, n);
      m_originals.push_back(addKnot(node.owner < 0 ? block : m_originals[node.owner], n, owned));
      const KvString name = layerName(node.layer = below(4));
      if (KvDbSymUtil::getLayerId(name, drawing).isNull()) addLayer(drawing, name, 1);
      EXPECT_EQ(openAs<Knot>(m_originals[n])->setLayer(name), eOk);
    }
    // Pointers follow after the ownership links in both the web and the knots, as expectCopies
    // compares links by position.
    for (int i = below(20); i > 0; --i) {
      const int from = below(Web::kAll), to = below(Web::kAll);
      const auto kind = KvDb::ReferenceType(below(2));
      m_web.nodes[from].links.emplace_back(kind, to);
      openAs<Knot>(m_originals[from])->link(kind, m_originals[to]);
    }
  }
  static KvString layerName(int n) { return KvString().format(L"Layer%d", n); }

  // Returns the block that contains the copies.
  KvDbObjectId copy(Operation operation, const KvDbObjectIdArray& ids, const KvDbObjectId& target) {
    const auto rule = below(2) ? KvDb::kDrcIgnore : KvDb::kDrcReplace;
    switch (operation) {
    case kDeep: database->deepCloneObjects(ids, target, *idMap); return target;
    case kExplode:
      // Explode reports failure by its result; turned into an exception, it looks to failOnce like
      // the other operations.
      if (const KvResult failed =
              look<KvDbBlockReference>(m_reference)->explodeToBlock(openAs<KvDbBlockTableRecord>(target)))
        throw KvError(failed);
      return target;
    case kObjects: source->wblockCloneObjects(ids, target, *idMap, rule); return target;
    case kWblockInto: source->wblock(database, ids, {}, rule); return model();
    case kInsertBlock: return database->insert(L"Target", source);
    case kInsertMoved: database->insert(KvGeMatrix3d::translation({1, 0, 0}), source); return model();
    case kWblockAll: return (m_pMade = source->wblock())->getModelSpaceId();
    default: return (m_pMade = source->wblock(ids, {}))->getModelSpaceId();
    }
  }

  void expectCopies(const KvDbObjectId& block, const std::vector<int>& chosen, bool isWithin) {
    std::map<int, KvDbObjectId> copies;
    std::vector<int> order;
    Ids found = entitiesOf(block);
    for (const KvDbObjectId& id : found) order.push_back(look<Knot>(id)->number);
    // found grows inside the loop, so it is walked by index. Entities owned by copies are added;
    // one that is met twice fails the test and ends the walk.
    for (size_t i = 0; i < found.size(); ++i) {
      const KnotPtr knot = look<Knot>(found[i]);
      ASSERT_TRUE(copies.emplace(knot->number, found[i]).second) << "copied twice";
      for (const KvDbTypedId& link : knot->links)
        if (link.kind >= KvDb::kSoftOwnershipRef && !link.id.isNull()) found.push_back(link.id);
    }
    order.resize(chosen.size()); // entities that were only copied because others refer to them follow
    EXPECT_EQ(order, chosen);
    std::set<int> numbers;
    for (const auto& [n, id] : copies) {
      numbers.insert(n);
      const KnotPtr knot = look<Knot>(id);
      EXPECT_EQ(knot->layer(), layerName(m_web.nodes[n].layer));
      // A link to something that was not copied keeps its original within one drawing and becomes
      // null in another.
      for (size_t i = 0; const auto& [kind, to] : m_web.nodes[n].links)
        EXPECT_EQ(knot->links.at(i++).id, copies.contains(to) ? copies[to]
                                          : isWithin          ? m_originals[to]
                                                              : KvDbObjectId());
    }
    EXPECT_EQ(numbers, m_web.copiedWith(chosen, isWithin));
  }

  void run(unsigned seed) {
    m_random.seed(seed);
    const auto operation = Operation(seed % kOperations);
    const bool isWithin = operation <= kExplode, isNew = operation >= kWblockAll;
    source = services.createDatabase();
    database = services.createDatabase();
    const KvDbObjectId target = addBlock(database, L"Target"),
                       home = isWithin ? addBlock(database, L"Home") : sourceModel();
    // If the originals are in another drawing, their Layer0 has a different colour, so the copy
    // meets a taken name.
    addLayer(database, layerName(0), 2);
    weave(home.database(), home);
    if (operation == kExplode)
      openAs<KvDbBlockReference>(m_reference = addReference(model(), home))->setPosition({1. * below(2), 0, 0});
    std::vector<int> chosen(Web::kTop);
    std::iota(chosen.begin(), chosen.end(), 0);
    // Entity 3 is always chosen, so the selection is never empty; each of the others has an even
    // chance. The remaining operations take the whole block, hence all seven.
    if (operation == kDeep || operation == kObjects || operation == kWblockInto || operation == kWblockSome)
      std::erase_if(chosen, [this](int n) { return n != 3 && below(2); });
    KvDbObjectIdArray ids;
    for (const int n : chosen) ids.append(m_originals[n]);

    failOnce([&] { copy(operation, ids, target); });
    KvDbObjectId block;
    expectUndoableCopy([&] { block = copy(operation, ids, target); });
    source.release();
    EXPECT_TRUE(isSelfContained(isNew ? m_pMade : database));
    expectCopies(block, chosen, isWithin);
    m_pMade.release();
  }

  // Runs in a transaction of the application, which the copy operation must not end.
  template<class Copy> void failOnce(Copy copy) {
    const DrawingImage before(database);
    database->startTransaction();
    // The first run is a rehearsal: it notes the names of the events and is then aborted. The
    // diary is emptied before it, so that one of these events can be picked as the place to throw.
    diary.taken();
    copy();
    database->abortTransaction();
    std::istringstream heard(diary.taken());
    const std::vector<std::string> events{std::istream_iterator<std::string>(heard), {}};
    const std::string event = diary.throwsAt = events[below(static_cast<int>(events.size()))];
    database->startTransaction();
    EXPECT_EQ(errorCodeOf(copy), eWriteFailed) << event;
    diary.throwsAt.clear();
    ASSERT_EQ(database->numActiveTransactions(), 1) << event;
    // After a failure at an event whose name starts with "end" the transaction is aborted;
    // otherwise it is committed, and the drawing must still be as before, so the failed copy has
    // to take back its own changes.
    event.starts_with("end") ? database->abortTransaction() : database->endTransaction();
    EXPECT_TRUE(sameDrawings(before, DrawingImage(database), isChangedByQueries)) << event;
  }

  std::mt19937 m_random;
  Web m_web;
  Ids m_originals;
  KvDbObjectId m_reference;
  KvDbDatabasePtr m_pMade;
};

TEST_F(RandomCopies, pointToEachOtherAsTheirOriginalsDid) {
  // 36 seeds, four for each of the nine operations. run reseeds the generator, so the number in
  // the trace is enough to repeat a failure.
  for (unsigned seed = 0; seed < 4 * kOperations && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    run(seed);
  }
}

} // namespace
