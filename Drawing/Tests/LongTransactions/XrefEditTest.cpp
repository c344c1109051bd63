// A room of a site is edited in the plan that has the site attached.
#include "ApLongTransactions.h"
#include "DbAttribute.h"
#include "SameDrawings.h"
#include "XRef/TestXrefs.h"

namespace {

class XrefEdit : public TestXrefs {
protected:
  XrefEdit() {
    const KvDbDatabasePtr written = newSite();
    write("Site", written);
    database->startUndoRecord();
    attachAndLoad("Site");
    site = block("Site")->xrefDatabase();
    reference = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->newIterator()->objectId();
    for (const KvDbObjectId& id : block("Site")->ids()) room.append(id);
  }
  KvDbObjectId copyOf(const KvDbObjectId& original) const {
    KvDbIdPair pair(original);
    return openAs<KvDbLongTransaction>(edit, KvDb::kForRead)->activeIdMap()->lookup(pair) ? pair.value()
                                                                                          : KvDbObjectId();
  }

  KvDbDatabasePtr site;
  KvDbObjectId reference, edit;
  KvDbObjectIdArray room;
  const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
};

TEST_F(XrefEdit, bothDrawingsAreUndoneAndRedoneTogether) {
  std::vector<std::pair<DrawingImage, DrawingImage>> states;
  const auto look = [&] { states.emplace_back(DrawingImage(database), DrawingImage(site)); };
  const auto step = [&](const std::function<void()>& work) {
    database->startUndoRecord();
    work();
    look();
  };
  look();
  const std::string shownBefore = shownBy(block("Site"));
  const Names blocksBefore = blocks();
  step([&] {
    KvDbObjectIdArray ids = room;
    EXPECT_EQ(edits->checkOut(edit, ids, database->getModelSpaceId(), *refused, reference), eOk);
  });
  const KvDbObjectId line = room[0];
  EXPECT_EQ(openAs<KvDbLongTransaction>(edit)->type(), KvDbLongTransaction::kFromXref);
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kInvisible);
  EXPECT_EQ(errorCodeOf([&] { KvDbXRefMan::unload(block("Site")); }), eLongTransactionActive);
  step([&] {
    openAs<KvDbLine>(copyOf(line))->setEndPoint({7, 7, 0});
    const KvDbLinePtr added = KvDbLine::createObject();
    added->setEndPoint({1, 2, 0});
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(added);
    EXPECT_EQ(added->setLayer(addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Furniture")), eOk);
  });
  step([&] { EXPECT_EQ(edits->checkIn(edit, *refused), eOk); });
  EXPECT_EQ(openAs<KvDbLine>(line)->endPoint(), KvGePoint3d(7, 7, 0));
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kVisible);
  EXPECT_EQ(shownBy(block("Site")), shownBefore + "Site|Furniture ");
  EXPECT_EQ(shownBy(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())), "Site ");
  EXPECT_EQ(layers(), (Names{"Furniture", "Site|Furniture", "Site|Walls"}));
  EXPECT_EQ(blocks(), blocksBefore);
  expectNoLooseIds();
  const auto expectState = [&](size_t i) {
    EXPECT_TRUE(sameDrawings(states[i].first, DrawingImage(database))) << i;
    EXPECT_TRUE(sameDrawings(states[i].second, DrawingImage(site))) << i;
  };
  for (size_t i = states.size() - 1; i-- > 0;) {
    database->undo();
    expectState(i);
  }
  for (size_t i = 1; i < states.size(); ++i) {
    database->redo();
    expectState(i);
  }
}

} // namespace
