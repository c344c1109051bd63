// Drawing only selected entities, for exports.
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbSelectionSet.h"
#include "DrawnLines.h"
#include "GiContextForDbDatabase.h"
#include "TestReferences.h"

namespace {

class SelectedOnly : public References {
protected:
  // The x coordinates at which the lines of a block begin.
  std::vector<double> drawn(const KvDbObjectId& space) {
    // Made anew for each call, after the test has changed the selection or the current space.
    const auto context = KvDbBaseDatabasePE::cast(database)->createFilteredGiContextForExport(database, selected);
    DrawnLines lines(*context);
    lines.draw(block(space));
    std::vector<double> starts;
    // The tests give the lines different x coordinates, so the first point is enough to tell them
    // apart.
    for (const DrawnLine& line : lines.all) starts.push_back(line.points[0].x);
    return starts;
  }
  // Starts empty. The test appends to it and drawn() passes it on.
  const KvDbSelectionSetPtr selected = KvDbSelectionSet::createObject(database);
};

} // namespace

TEST_F(SelectedOnly, isDrawnInTheCurrentSpace) {
  const KvDbObjectId model = database->getModelSpaceId(), paper = database->getPaperSpaceId();
  addLine(model, {1, 0, 0}, {9, 9, 0});
  const KvDbObjectId second = addLine(model, {2, 0, 0}, {9, 9, 0});
  // The door's own line begins at x = 10, but at 3 when inserted here, so the results tell the
  // block from its insertion.
  const KvDbObjectId inserted = place(door, {3, 0, 0})->objectId();
  addLine(paper, {4, 0, 0}, {9, 9, 0});
  const KvDbObjectId onPaper = addLine(paper, {5, 0, 0}, {9, 9, 0});
  using Starts = std::vector<double>;
  EXPECT_EQ(drawn(model), (Starts{1, 2, 3})) << "an empty selection means everything";
  // One selection holds entities of both spaces. The one on paper must not show up while model
  // space is drawn.
  for (const KvDbObjectId& id : {second, inserted, onPaper}) selected->append(id);
  EXPECT_EQ(drawn(model), (Starts{2, 3}));
  EXPECT_EQ(drawn(door), (Starts{10})) << "another block is complete";
  // Makes paper space the current one, so the selection now filters paper (5 without 4) and no
  // longer the model.
  database->setTILEMODE(false);
  EXPECT_EQ(drawn(database->getPaperSpaceId()), (Starts{5}));
  EXPECT_EQ(drawn(model), (Starts{1, 2, 3})) << "viewports show the whole model";
  // The first argument must be a database. Another object gives null instead of a context.
  EXPECT_TRUE(KvDbBaseDatabasePE::cast(database)->createFilteredGiContextForExport(selected, nullptr).isNull());
}
