// A partner sends his drawing each month. The user erases what he has of the former one, purges, and inserts the new
// one.
#include "DbRoot/KvAuditInfo.h"
#include "Files.h"
#include "Objects/ReferencedIds.h"
#include "Purging.h"
#include "RealDrawings.h"
#include "TestCopies.h"
#include <functional>

namespace {

int numObjectsIn(const KvDbDatabase* drawing) {
  int count = 0;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    count += !KvDbObjectId(it.getCurrentObjectId()).isEffectivelyErased();
  return count;
}

class EachMonth : public Copies {
protected:
  // The lines of this month begin at x = month. The symbol "Door" has variants, of which one is shown, and they all
  // have data that point to the symbol.
  void receive(int month) {
    source = services.createDatabase(true, KvDb::kMetric);
    const KvDbObjectId door = addBlock(source, L"Door"), shown = addBlock(source, L"*U");
    for (const KvDbObjectId& block : {door, shown, addBlock(source, L"*U")}) {
      addLine(block, month);
      EXPECT_EQ(openAs(block)->createXrecord(L"Symbol")->setFromRbChain(KvResBuf::newRb(340, door)), eOk);
    }
    const KvDbObjectId wall = addLine(sourceModel(), month), other = addLine(sourceModel(), month);
    addGroup(L"Walls", {wall, other});
    addGroup(L"*A", {wall, addReference(sourceModel(), shown)});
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
    for (const KvDbDictionaryIterator& group : *groups)
      (void)kvdbReferencedIds(group.getObject(), [&](KvDb::ReferenceType kind, const KvDbObjectId& member) {
        EXPECT_TRUE(kind != KvDb::kHardPointerRef || !member.isEffectivelyErased()) << group.name().toUtf8();
        return false;
      });
    KvDbAuditInfo audit;
    database->auditDatabase(&audit);
    EXPECT_EQ(audit.numErrors(), 0);
  }
  void insertAndShow(const KvChar* name) const { addReference(model(), database->insert(name, source)); }
};

} // namespace

TEST_F(EachMonth, theNewDrawingTakesThePlaceOfTheFormerOne) {
  const struct {
    const char* name;
    KvUInt32 numGroups;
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
      eraseAll(month % 2);
      receive(month);
      expectUndoableCopy(insert);
      expectGroups(numGroups);
      EXPECT_EQ(linesOf(KvDbSymUtil::getBlockId(L"Door", database)), std::vector<double>(2, month));
      if (month == 1) numFirst = numObjectsIn(database);
      EXPECT_EQ(numObjectsIn(database), numFirst);
      if (month % 4 == 0) database = throughFile(database, {month % 8 ? KvDb::kDwg : KvDb::kDxf});
    }
  }
}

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

// Applications for buildings keep the defaults of each style as an entry without a name.
TEST_F(EachMonth, entriesWithoutANameComeOnlyWithNewObjects) {
  const auto entriesOf = [](const KvDbDatabase* drawing, const KvChar* name) -> KvDbDictionaryPtr {
    const auto root = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId());
    if (!root->has(name)) root->setAt(name, KvDbDictionary::createObject());
    return openAs<KvDbDictionary>(root->getAt(name));
  };
  const auto pointTo = [](const KvDbXrecordPtr& record, const KvDbObjectId& id) {
    EXPECT_EQ(record->setFromRbChain(KvResBuf::newRb(340, id)), eOk);
    return record;
  };
  const std::function<void()> ways[] = {[&] { database->insert(KvGeMatrix3d(), source); },
                                        [&] {
                                          source->wblockCloneObjects({entitiesOf(sourceModel())[0]}, model(),
                                                                     *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
                                        }};
  for (const auto& way : ways) {
    database = services.createDatabase();
    source = services.createDatabase();
    KvDbObjectId user = addLine(sourceModel(), 1);
    for (const KvUInt32 numStyles : {1u, 2u}) {
      const KvDbObjectId defaults = entriesOf(source, L"Defaults")->setAt(L"*", KvDbXrecord::createObject()),
                         style = entriesOf(source, L"Styles")
                                     ->setAt(KvString().format(L"Style%u", numStyles),
                                             pointTo(KvDbXrecord::createObject(), defaults));
      pointTo(openAs(user)->createXrecord(KvString().format(L"Style%u", numStyles)), style);
      for (int month = 1; month <= 3; ++month) {
        expectUndoableCopy(way);
        const KvDbDictionaryPtr styles = entriesOf(database, L"Styles");
        EXPECT_EQ(styles->numEntries(), numStyles);
        EXPECT_EQ(entriesOf(database, L"Defaults")->numEntries(), numStyles) << &way - ways << ", month " << month;
        for (const KvDbDictionaryIterator& each : *styles)
          EXPECT_EQ(KvDbXrecordPtr(each.getObject())->rbChain()->getObjectId(database)->ownerId(),
                    entriesOf(database, L"Defaults")->objectId());
      }
    }
  }
}

TEST_F(RealDrawings, doNotGrowWhatTheyAreInsertedIntoEachMonth) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension)) {
      SCOPED_TRACE(drawing.name);
      const KvDbDatabasePtr plan = services.createDatabase();
      const KvDbObjectId model = plan->getModelSpaceId();
      const std::string bytes = drawing.bytes();
      std::vector<int> numObjects;
      for (int month = 0; month < 3; ++month) {
        plan->insert(KvGeMatrix3d(), services.readFile(streamOf(bytes).get()));
        numObjects.push_back(numObjectsIn(plan));
        for (const KvDbObjectId& id : KvDbBlockTableRecordPtr(model.safeOpenObject())->ids())
          EXPECT_EQ(KvDbObjectPtr(id.safeOpenObject(KvDb::kForWrite))->erase(), eOk);
        purgeAll(plan);
      }
      EXPECT_EQ(numObjects, std::vector<int>(3, numObjects[0]));
    }
}
