// A block that is placed several times is edited where one of its references stands.
#include "TestEdits.h"

#include "DbSymUtl.h"

namespace {

class Edit : public TestEdits {
protected:
  Edit() {
    line = entitiesOf(door)[0];
    addDefinition(L"NUMBER");
    definition = entitiesOf(door)[1];
    for (int i = 0; i < 10; ++i) placed.push_back(place(door, {100.0 * i, 0, 0})->objectId());
  }
  static KvGePoint3d endOf(const KvDbObjectId& id) { return openAs<KvDbLine>(id, KvDb::kForRead)->endPoint(); }

  KvDbObjectId line, definition;
  Ids placed;
};

TEST_F(Edit, allReferencesShowTheEditedDoor) {
  database->startUndoRecord();
  std::vector<DrawingImage> states{DrawingImage(database)};
  const auto step = [&](const std::function<void()>& work) {
    database->startUndoRecord();
    work();
    states.emplace_back(database);
  };
  KvDbObjectId added;
  step([&] { expectCheckedOut(entitiesOf(door), placed[3]); });
  EXPECT_EQ(openAs<KvDbEntity>(line)->visibility(), KvDb::kInvisible);
  EXPECT_EQ(openAs<KvDbEntity>(placed[3])->layer(), L"0-RefEdit0");
  step([&] {
    openCopy<KvDbLine>(line)->setEndPoint({12, 5, 0});
    added = addLine(space(), {10, 0, 0}, {11, 0, 0});
  });
  EXPECT_TRUE(current()->workSetHas(added));
  step([&] { EXPECT_EQ(checkIn(), eOk); });
  EXPECT_EQ(events.heard, "out isOut in isIn ");
  const KvDbObjectIdArray content = entitiesOf(door);
  EXPECT_EQ(content.size(), 3u);
  EXPECT_EQ(content[0], line);
  EXPECT_EQ(content[1], definition);
  EXPECT_EQ(endOf(line), KvGePoint3d(12, 5, 0));
  EXPECT_EQ(endOf(content[2]), KvGePoint3d(11, 0, 0));
  EXPECT_EQ(entitiesOf(space()).size(), placed.size());
  EXPECT_EQ(openAs<KvDbEntity>(placed[3])->layer(), L"0");
  EXPECT_FALSE(KvDbSymUtil::getLayerId(L"0-RefEdit0", database.get()).isValid());
  EXPECT_TRUE(edits->currentLongTransaction(database).isNull());
  for (size_t i = states.size() - 1; i-- > 0;) {
    database->undo();
    EXPECT_TRUE(sameDrawings(states[i], DrawingImage(database))) << "undone to " << i;
  }
  for (size_t i = 1; i < states.size(); ++i) {
    database->redo();
    EXPECT_TRUE(sameDrawings(states[i], DrawingImage(database))) << "redone to " << i;
  }
}

} // namespace
