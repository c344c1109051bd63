// Taking apart what a viewport shows.
#include "Changes.h"
#include "DbBlockReference.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbPolyline.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiDeviation.h"
#include "Gs/KvGsViewImpl.h"
#include "Layouts/DbLayoutImpl.h"
#include "TestViewports.h"

namespace {

// Explodes a viewport and checks the pieces, which lie on paper and not in the model. The fixture
// draws two long crossing lines in model space and adds a viewport that shows them at 1:50;
// explode then returns the border, if there is one, followed by the lines cut to size. The tests
// vary the clipping, the view and the owner of the viewport between calls. Exactly serves the
// outline test, where a fixed deviation decides how finely a curve is divided.
struct Exactly : KvGiDeviation {
  explicit Exactly(double most) : m_most(most) {}
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return m_most; }
  double m_most;
};

class Pieces : public Viewports {
protected:
  Pieces() {                      // a cross of two lines over the whole model, the second one dashed and red
    database->setTILEMODE(false); // the layout gets its overall viewport
    viewport = addViewport();
    const KvDbObjectId dashed = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
    openAs<KvDbLinetypeTableRecord>(dashed)->setNumDashes(2);
    // A positive length is a dash and a negative one a gap, so 3 drawn units are followed by 1
    // empty one.
    openAs<KvDbLinetypeTableRecord>(dashed)->setDashLengthAt(0, 3);
    openAs<KvDbLinetypeTableRecord>(dashed)->setDashLengthAt(1, -1);
    for (const KvGeVector3d& direction : {kX, kY}) {
      const KvDbLinePtr line = KvDbLine::createObject();
      // At 1:50 this reaches 200 units on paper, far beyond the viewport, so the ends of a piece
      // can only come from clipping.
      line->setStartPoint(KvGePoint3d() - direction * 10000);
      line->setEndPoint(KvGePoint3d() + direction * 10000);
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
      kvThrowIfFailed(line->setLayer(direction == kX ? walls : doors));
      // The line along x keeps its default colour and linetype, to be told from the other one.
      if (direction == kX) continue;
      kvThrowIfFailed(line->setColorIndex(1));
      kvThrowIfFailed(line->setLinetype(dashed));
    }
  }
  std::vector<KvDbEntityPtr> explode() {
    KvArray<KvRxObjectPtr> pieces;
    EXPECT_EQ(look(viewport)->explodeGeometry(pieces), eOk);
    std::vector<KvDbEntityPtr> entities;
    for (const KvRxObjectPtr& piece : std::as_const(pieces)) entities.push_back(piece);
    return entities;
  }
  // explode reads this member, so a test can point it at another viewport.
  KvDbObjectId viewport;
};

} // namespace

TEST_F(Pieces, areClippedByTheRectangleWithinItsBorder) {
  // Objects made from now on would take this thickness, yet the pieces must have that of the
  // model's lines, 0.
  database->setTHICKNESS(3);
  const std::vector<KvDbEntityPtr> pieces = explode();
  ASSERT_EQ(pieces.size(), 3u);
  EXPECT_EQ(KvDbPolylinePtr(pieces[0])->numVertices(), 4u);
  const KvDbLinePtr across(pieces[1]), up(pieces[2]);
  EXPECT_TRUE(across->startPoint().isEqualTo({-2, 0, 0}) && across->endPoint().isEqualTo({2, 0, 0}));
  EXPECT_TRUE(up->startPoint().isEqualTo({0, -1, 0}) && up->endPoint().isEqualTo({0, 1, 0}));
  EXPECT_EQ(across->thickness(), 0);
  EXPECT_EQ(across->layerId(), walls);
  EXPECT_EQ(up->colorIndex(), 1);
  EXPECT_EQ(up->linetype(), L"Dashed");
  EXPECT_EQ(up->linetypeScale(), 1) << "the dashes are as long as in a window";
  EXPECT_EQ(across->linetype(), L"Continuous");

  KvArray<KvRxObjectPtr> lines;
  EXPECT_EQ(look(viewport)->explodeGeometry(lines, {KvDbLine::desc()}), eOk);
  EXPECT_EQ(lines.size(), 2u) << "without the border";

  openAs<KvDbLayout>(database->currentLayoutId())->setPSLTSCALE(false);
  // Without paper space linetype scaling the dashes shrink with the model, 1 / 50 = 0.02.
  EXPECT_NEAR(explode()[2]->linetypeScale(), 0.02, 1e-12) << "the model is shown at 1:50";
  edit(viewport)->freezeLayersInViewport(idsOf({walls}));
  // The line on walls is gone, which leaves the border and the other line; switched off, the
  // viewport yields just its border.
  EXPECT_EQ(explode().size(), 2u);
  edit(viewport)->setOff();
  EXPECT_EQ(explode().size(), 1u);
}

TEST_F(Pieces, lieWithinTheClipEntityAndChangeNothing) {
  edit(viewport)->setNonRectClipEntityId(addCircle({1, 0.5, 0}, 5));
  // Leaves a step that can be redone. A change recorded while exploding would discard it, which
  // the check of hasRedo would show.
  database->startUndoRecord();
  addCircle({}, 1);
  database->undo();
  Changes changes;
  const KvDbObjectId layout = database->currentLayoutId();
  database->addReactor(&changes);
  const std::vector<KvDbEntityPtr> pieces = explode();
  database->removeReactor(&changes);
  EXPECT_EQ(changes.count, 0);
  EXPECT_EQ(database->currentLayoutId(), layout);
  EXPECT_TRUE(database->hasRedo());

  // A viewport with a clip entity adds no border of its own, so only the two lines come out.
  ASSERT_EQ(pieces.size(), 2u);
  for (const KvDbEntityPtr& piece : pieces) {
    const KvDbLinePtr line(piece);
    for (const KvGePoint3d& end : {line->startPoint(), line->endPoint()})
      EXPECT_LE(end.distanceTo({1, 0.5, 0}), 5 + 1e-9);
    // The lines pass 0.5 and 1 from the centre, so their chords are about 9.95 and 9.8 long; a
    // piece cut short by the old rectangle would be at most 4.
    EXPECT_GT(line->startPoint().distanceTo(line->endPoint()), 5);
  }
}

TEST_F(Pieces, areSeenInPerspectiveAndBetweenTheClipPlanes) {
  for (const double height : {50, 0, -100}) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint({-20, 10, height});
    line->setEndPoint({20, 10, height});
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  }
  edit(viewport)->setViewDirection({0, 0, 100});
  edit(viewport)->setPerspectiveOn();
  const auto lengths = [this] {
    std::vector<double> lengths;
    for (const KvDbEntityPtr& piece : explode())
      if (const KvDbLinePtr line = KvDbLine::cast(piece); !line.isNull() && line->startPoint().y > 0)
        lengths.push_back(std::round(line->startPoint().distanceTo(line->endPoint()) * 1e6) / 1e6);
    return lengths;
  };
  // The eye is 100 above the target, so the lines are 50, 100 and 200 away. At 100 the 40 units
  // measure 40 / 50 = 0.8; half the distance doubles that and twice the distance halves it.
  EXPECT_EQ(lengths(), (std::vector<double>{1.6, 0.8, 0.4}));
  edit(viewport)->setBackClipOn();
  // The plane lies 50 below the target, so only the line at -100 is cut off.
  edit(viewport)->setBackClipDistance(-50);
  EXPECT_EQ(lengths(), (std::vector<double>{1.6, 0.8}));
}

TEST_F(Pieces, doNotDependOnTheZoomOfAWindow) {
  edit(viewport)->setNonRectClipEntityId(addCircle({0, 0.5, 0}, 5));
  const auto ends = [this] {
    std::vector<KvGePoint3d> ends;
    for (const KvDbEntityPtr& piece : explode()) ends.push_back(KvDbLinePtr(piece)->endPoint());
    return ends;
  };
  const std::vector<KvGePoint3d> before = ends();
  const KvGsViewImplPtr window = KvGsViewImpl::createObject();
  // A coarse window, 1000 units across 100 pixels. If its resolution decided how the circle is
  // divided, the ends would move.
  window->setView({0, 0, 1}, {}, kY, 1000, 1000, KvGsView::kParallel);
  window->setViewport(KvGsDCRect(0, 0, 100, 100));
  const KvDbObjectId paper = KvDbLayoutPtr(database->currentLayoutId().safeOpenObject())->overallVportId();
  edit(paper)->setGsView(window);
  EXPECT_EQ(ends(), before);
  // Detached again, so that the viewport does not keep the test's view.
  edit(paper)->setGsView(nullptr);
}

TEST_F(Pieces, canBeMadeOfAViewportInAnyBlock) {
  const KvDbBlockTableRecordPtr block =
      openAs<KvDbBlockTableRecord>(addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Detail"));
  const KvDbViewportPtr copy = edit(viewport)->clone();
  // From here explode works on the copy, which lies in a block that is no layout.
  viewport = block->appendKvDbEntity(copy);
  copy->setOn();
  EXPECT_EQ(explode().size(), 3u);
}

TEST_F(Pieces, ofViewportsThatShowNoModelAreRefused) {
  KvArray<KvRxObjectPtr> pieces;
  EXPECT_EQ(Viewport::createObject()->explodeGeometry(pieces), eCannotExplode);
  const KvDbObjectId overall = KvDbLayoutPtr(database->currentLayoutId().safeOpenObject())->overallVportId();
  EXPECT_EQ(look(overall)->explodeGeometry(pieces), eCannotExplode);
  // A refusal must leave the caller's array untouched.
  EXPECT_TRUE(pieces.isEmpty());
}

TEST_F(Pieces, areCutAtTheOutlineOfTheViewport) {
  const auto outline = [&](double deviation) {
    KvArray<KvInt32> counts;
    KvArray<KvGePoint3d> points;
    const Exactly exactly(deviation);
    // A deviation of 0 passes no object at all, so the function has to do without one.
    kvdbGetViewportClipBoundary(look(viewport), counts, points, deviation > 0 ? &exactly : nullptr);
    EXPECT_EQ(counts.size(), 1u);
    EXPECT_EQ(KvUInt32(counts[0]), points.size());
    return std::vector<KvGePoint3d>(points.begin(), points.end());
  };
  // The plain rectangle gives four corners, and the first is not repeated.
  EXPECT_EQ(outline(0), (std::vector<KvGePoint3d>{{-2, -1, 0}, {-2, 1, 0}, {2, 1, 0}, {2, -1, 0}}));

  const KvDbPolylinePtr frame = KvDbPolyline::createObject(); // its width does not count
  for (const KvGePoint2d& point : {KvGePoint2d(0, 0), KvGePoint2d(8, 0), KvGePoint2d(8, 4), KvGePoint2d(0, 4)})
    frame->addVertex(point, 0, 2, 2);
  frame->setClosed(true);
  const KvDbObjectId frameId = append(frame);
  // An invisible frame must still clip.
  kvThrowIfFailed(frame->setVisibility(KvDb::kInvisible));
  edit(viewport)->setNonRectClipEntityId(frameId);
  // Unlike the rectangle, a closed polyline repeats its first point at the end. Its vertices
  // count, not the edges of its width of 2.
  EXPECT_EQ(outline(0), (std::vector<KvGePoint3d>{{0, 0, 0}, {8, 0, 0}, {8, 4, 0}, {0, 4, 0}, {0, 0, 0}}));
  edit(viewport)->setNonRectClipEntityId(addCircle());
  EXPECT_GT(outline(0.001).size(), 2 * outline(0.1).size());
}
