// A partner sends his drawing each month. The user erases what he has of the former one, purges, and inserts the new
// one.
#include "DbRoot/KvAuditInfo.h"
#include "Files.h"
#include "Objects/ReferencedIds.h"
#include "Purging.h"
#include "TestCopies.h"
#include <functional>

namespace {

class EachMonth : public Copies {
protected:
  // The lines of this month begin at x = month. The symbol "Door" has variants, of which one is shown, and they all
  // have data that point to the symbol.
  void receive(int month) {
    // A new source each month, so no id from the former drawing can be reused; the only thing
    // linking the months is what has stayed in the target database.
    source = services.createDatabase(true, KvDb::kMetric);
    const KvDbObjectId door = addBlock(source, L"Door"), shown = addBlock(source, L"*U");
    // The hard pointer under 340 goes from every block to Door, even from Door to itself. Whoever
    // copies or purges one of these blocks therefore has to deal with Door too, and Door alone
    // forms a cycle.
    for (const KvDbObjectId& block : {door, shown, addBlock(source, L"*U")}) {
      addLine(block, month);
      EXPECT_EQ(openAs(block)->createXrecord(L"Symbol")->setFromRbChain(KvResBuf::newRb(340, door)), eOk);
    }
    const KvDbObjectId wall = addLine(sourceModel(), month), other = addLine(sourceModel(), month);
    addGroup(L"Walls", {wall, other});
    addGroup(L"*A", {wall, addReference(sourceModel(), shown)});
    // The braces are evaluated from left to right, so a second line is added to Door before its
    // first one is looked up. Door thus ends with two lines at x = month, both in this group.
    addGroup(L"Leaf", {addLine(door, month), entitiesOf(door)[0]});
  }

  void eraseAll(bool usesGraph) const {
    database->startUndoRecord();
    for (const KvDbObjectId& id : entitiesOf(model())) EXPECT_EQ(openAs(id)->erase(), eOk);
    purgeAll(database, usesGraph);
  }

  void expectGroups(KvUInt32 number) const {
    const KvDbDictionaryPtr groups = look<KvDbDictionary>(database->getGroupDictionaryId(true));
    EXPECT_EQ(groups->numEntries(), number);
    // A group and its members must know each other: each hard pointer has to lead to a living
    // object, and that object must carry the group as a persistent reactor. Other kinds of
    // reference are passed over.
    for (const KvDbDictionaryIterator& group : *groups)
      (void)kvdbReferencedIds(group.getObject(), [&](KvDb::ReferenceType kind, const KvDbObjectId& member) {
        if (kind != KvDb::kHardPointerRef) return false;
        EXPECT_FALSE(member.isEffectivelyErased()) << group.name().toUtf8();
        EXPECT_TRUE(look(member)->hasPersistentReactor(group.objectId())) << group.name().toUtf8();
        return false;
      });
    KvDbAuditInfo audit;
    database->auditDatabase(&audit);
    EXPECT_EQ(audit.numErrors(), 0);
  }
  int numObjects() const {
    int count = 0;
    // Erased objects can still be met in the handle tree, so only the living ones are counted.
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next())
      count += !KvDbObjectId(it.getCurrentObjectId()).isEffectivelyErased();
    return count;
  }
  // The reference keeps the new block in use until eraseAll() removes it; only then can the purge
  // take the block.
  void insertAndShow(const KvChar* name) const { addReference(model(), database->insert(name, source)); }
};

} // namespace

TEST_F(EachMonth, theNewDrawingTakesThePlaceOfTheFormerOne) {
  const struct {
    const char* name;
    KvUInt32 numGroups;
    // The lambdas reach database and source through the fixture, so they see the current ones even
    // after the loop has replaced them.
    std::function<void()> insert;
  } kWays[] = {{"in place", 3, [&] { database->insert(KvGeMatrix3d(), source); }},
               {"moved", 3,
                [&] {
                  database->insert(KvGeMatrix3d::translation({0, 1, 0}), source);
                }},
               {"as a block", 3, [&] { insertAndShow(L"Partner"); }},
               {"one symbol", 1, [&] { addReference(model(), database->insert(L"Door", L"Door", source)); }},
               {"twice, with one symbol", 5, [&] {
                  insertAndShow(L"Partner");
                  insertAndShow(L"Again");
                }}};
  for (const auto& [name, numGroups, insert] : kWays) {
    database = services.createDatabase(true, KvDb::kMetric);
    int numFirst = 0;
    for (int month = 1; month <= 12; ++month) {
      SCOPED_TRACE(testing::Message() << name << ", month " << month);
      // Odd months purge with the graph, even months without it. In month 1 there is nothing to
      // erase yet.
      eraseAll(month % 2);
      receive(month);
      expectUndoableCopy(insert);
      expectGroups(numGroups);
      // A Door that survived the purge would keep its old lines, since an insertion leaves an
      // existing block as it is; the x of the lines shows which month they came from.
      EXPECT_EQ(linesOf(KvDbSymUtil::getBlockId(L"Door", database)), std::vector<double>(2, month));
      if (month == 1) numFirst = numObjects();
      // Anything left behind by a former month would raise the count above that of month 1.
      EXPECT_EQ(numObjects(), numFirst);
      // Months 4 and 12 go through DWG and month 8 through DXF, so the following month erases and
      // purges objects that were read from a file.
      if (month % 4 == 0) database = throughFile(database, {month % 8 ? KvDb::kDwg : KvDb::kDxf});
    }
  }
}

// Nothing is erased or purged between the months here. Both blocks are fetched anew under names
// that exist from month 2 on, and still there must be three groups, all with living members.
TEST_F(EachMonth, aBlockThatIsFetchedAgainHasItsGroupsAgain) {
  for (int month = 1; month <= 3; ++month) {
    receive(month);
    expectUndoableCopy([&] {
      database->insert(L"Door", L"Door", source);
      database->insert(L"Partner", source);
    });
    expectGroups(3);
  }
}

// The target's own Door wins over the one in the source: its lines stay at x = 1 in months 2 and
// 3, when the source has them at 2 and 3. Leaf must nevertheless arrive, and not once more with
// each month.
TEST_F(EachMonth, aBlockThatIsThereAlreadyGetsItsGroupOnce) {
  const KvDbObjectId door = addBlock(database, L"Door");
  for (int i = 0; i < 2; ++i) addLine(door, 1);
  for (int month = 1; month <= 3; ++month) {
    receive(month);
    expectUndoableCopy([&] { database->insert(L"Partner", source); });
    expectGroups(3);
    EXPECT_EQ(linesOf(door), std::vector<double>(2, 1));
  }
}
