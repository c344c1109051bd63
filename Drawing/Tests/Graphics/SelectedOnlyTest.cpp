// Drawing only selected entities, for exports.
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvSelectionSet.h"
#include "DrawnLines.h"
#include "GiContextForDbDatabase.h"
#include "TestReferences.h"
#include <set>

namespace {

struct Selected : KvStaticRxObject<KvSelectionSet> {
  const KvRxObject* baseDatabase() const override { return nullptr; }
  KvSmartPtr<KvSelectionSetIterator> newIterator() const override { return {}; }
  KvUInt32 numEntities() const override { return static_cast<KvUInt32>(ids.size()); }
  KvUInt32 subentCount(KvDbStub*) const override { return 0; }
  void append(const KvSelectionSet*) override {}
  void append(KvDbStub* id, const KvDbSelectionMethod*) override { ids.insert(id); }
  void append(const KvDbBaseFullSubentPath&, const KvDbSelectionMethod*) override {}
  void remove(const KvSelectionSet*) override {}
  void remove(KvDbStub* id) override { ids.erase(id); }
  void remove(const KvDbBaseFullSubentPath&) override {}
  bool isMember(KvDbStub* id) const override { return ids.contains(id); }
  bool isMember(const KvDbBaseFullSubentPath&) const override { return false; }
  const KvDbSelectionMethod* method(KvDbStub*) const override { return nullptr; }
  void clear() override { ids.clear(); }
  std::set<KvDbStub*> ids;
};

class SelectedOnly : public References {
protected:
  // The x coordinates at which the lines of a block begin.
  std::vector<double> drawn(const KvDbObjectId& space) {
    const auto context = KvDbBaseDatabasePE::cast(database)->createFilteredGiContextForExport(database, &selected);
    DrawnLines lines(*context);
    lines.draw(block(space));
    std::vector<double> starts;
    for (const DrawnLine& line : lines.all) starts.push_back(line.points[0].x);
    return starts;
  }
  Selected selected;
};

} // namespace

TEST_F(SelectedOnly, isDrawnInTheCurrentSpace) {
  const KvDbObjectId model = database->getModelSpaceId(), paper = database->getPaperSpaceId();
  addLine(model, {1, 0, 0}, {9, 9, 0});
  const KvDbObjectId second = addLine(model, {2, 0, 0}, {9, 9, 0});
  const KvDbObjectId inserted = place(door, {3, 0, 0})->objectId();
  addLine(paper, {4, 0, 0}, {9, 9, 0});
  const KvDbObjectId onPaper = addLine(paper, {5, 0, 0}, {9, 9, 0});
  using Starts = std::vector<double>;
  EXPECT_EQ(drawn(model), (Starts{1, 2, 3})) << "an empty selection means everything";
  for (const KvDbObjectId& id : {second, inserted, onPaper}) selected.append(id, nullptr);
  EXPECT_EQ(drawn(model), (Starts{2, 3}));
  EXPECT_EQ(drawn(door), (Starts{10})) << "another block is complete";
  database->setTILEMODE(false);
  EXPECT_EQ(drawn(database->getPaperSpaceId()), (Starts{5}));
  EXPECT_EQ(drawn(model), (Starts{1, 2, 3})) << "viewports show the whole model";
  EXPECT_TRUE(KvDbBaseDatabasePE::cast(database)->createFilteredGiContextForExport(&selected, nullptr).isNull());
}
