// Extents, transformations and exploding of entities.
#include "Ge/KvGePlane.h"
#include "Gi/KvGiFastExtCalc.h"
#include "ResBuf.h"
#include "TestShapes.h"
#include <random>

namespace {

using Matrix = KvGeMatrix3d;

// The extents of the graphics of the entity, transformed by the matrix.
KvGeExtents3d boxUnder(const KvDbEntity* entity, const Matrix& matrix) {
  // Transforms the drawn output and leaves the entity alone, which gives an expected box that does
  // not rely on transformBy. The matrix has to be set before drawing.
  KvStaticRxObject<KvGiFastExtCalc> calculator;
  calculator.setOutputTransform(matrix);
  calculator.draw(entity);
  KvGeExtents3d box;
  calculator.getExtents(box);
  return box;
}

} // namespace

TEST_F(KvTestHost, hasLinesOnceTheModuleIsLoaded) {
  // This must run before the module is loaded, since creating a line is expected to fail only
  // until then.
  EXPECT_THROW(KvDbLine::createObject(), KvError);
  kvdbEntitiesModule();
  EXPECT_EQ(KvDbLine::createObject()->isA()->myParent(), KvDbEntity::desc());
  EXPECT_EQ(KvDbAttribute::desc()->myParent(), KvDbText::desc());
}

TEST_F(Shapes, haveTheirBoxesAndThickness) {
  database->setTHICKNESS(0);
  for (const auto& [entity, box] : samples()) EXPECT_TRUE(sameBox(boxOf(entity), box)) << nameOf(entity);
  database->setTHICKNESS(-2);
  // Takes copies, because the box is changed here. Thickness -2 stretches it downwards along z: a
  // flat box at z 3 then reaches from 1 to 3.
  for (auto [entity, box] : samples()) {
    box.expandBy({0, 0, -2});
    EXPECT_TRUE(sameBox(boxOf(entity), box)) << nameOf(entity);
  }
}

TEST_F(Shapes, lookAfterAnyUniformMoveAsTheyDidUnderIt) {
  // The fixed seed repeats the same moves in every run, so a failing round can be reproduced.
  std::mt19937 random(7);
  const auto number = [&] { return std::uniform_real_distribution(-3.0, 3.0)(random); };
  const auto vector = [&] { return KvGeVector3d{number(), number(), number()}; };
  database->setTHICKNESS(2);
  for (const auto& [entity, box] : samples()) {
    for (int round = 0; round < 12; ++round) {
      Matrix move = Matrix::rotation(round, vector());
      // Odd rounds double the size, even rounds halve it and invert through a random point. Every
      // third round mirrors as well, so both orientations occur.
      move *= Matrix::scaling(round % 2 ? 2 : -0.5, vector().asPoint());
      if (round % 3 == 0) move *= Matrix::mirroring(KvGePlane({}, vector()));
      // Has to be taken before transformBy changes the entity. The moves pile up over the rounds,
      // so later ones start from tilted and scaled shapes.
      const KvGeExtents3d expected = boxUnder(entity, move);
      ASSERT_EQ(entity->transformBy(move), eOk);
      ASSERT_TRUE(sameBox(boxOf(entity), expected)) << nameOf(entity) << " in round " << round;
    }
  }
}

TEST_F(Shapes, keepTheirSideWhenMirrored) {
  const KvDbArcPtr mirrored = arc();
  EXPECT_EQ(mirrored->transformBy(Matrix::mirroring(KvGePlane::kYZPlane)), eOk);
  EXPECT_TRUE(mirrored->normal() == KvGeVector3d::kZAxis);
  EXPECT_TRUE(mirrored->center() == KvGePoint3d(-1, 2, 3));
  // Mirroring in x turns an angle t into pi - t and swaps the ends. The old end pi/6 becomes the
  // start 5/6 pi, and the old start 3/2 pi becomes -pi/2, which is 3/2 pi again.
  EXPECT_NEAR(mirrored->startAngle(), kPi * 5 / 6, 1e-12);
  EXPECT_NEAR(mirrored->endAngle(), kPi * 1.5, 1e-12);

  // Turned by 1, both ends lie at the same direction. If the angles were merely reduced to one
  // turn, the arc would shrink to nothing, but the box must still be that of the full circle of
  // radius 2.
  mirrored->setStartAngle(0);
  mirrored->setEndAngle(2 * kPi);
  EXPECT_EQ(mirrored->transformBy(Matrix::rotation(1, KvGeVector3d::kZAxis, mirrored->center())), eOk);
  EXPECT_TRUE(sameBox(boxOf(mirrored), {{-3, 0, 3}, {1, 4, 3}})) << "a whole turn stays one";
}

TEST_F(Shapes, thatCannotBeDistortedAnswerTheNearestCopy) {
  const Matrix stretch = Matrix::rotation(kPi / 2, {1, 0, 0}) * Matrix::scaling(KvGeScale3d(-3, 1, 2));
  // The first matrix scales x and y alike, so shapes lying in that plane keep their form. The
  // second one flattens y to nothing, which only lines and points can follow.
  const Matrix flat = Matrix::scaling(KvGeScale3d(2, 2, 1)), collapse = Matrix::scaling(KvGeScale3d(1, 0, 1));
  database->setTHICKNESS(1);
  database->setCELWEIGHT(KvDb::LineWeight(50));
  database->newRegApp(L"SURVEY");
  const KvResBufPtr data = KvResBuf::newRb(1001, L"SURVEY");
  // Group 1011 holds a point that moves with the entity. Under stretch, (1, 1, 1) is scaled to
  // (-3, 1, 2) and then turned about x to (-3, -2, 1).
  data->setNext(KvResBuf::newRb(1011, KvGePoint3d(1, 1, 1)));
  for (const auto& [entity, box] : samples()) {
    SCOPED_TRACE(nameOf(entity));
    entity->setXData(data);
    const bool takesAll = entity->isKindOf(KvDbLine::desc()) || entity->isKindOf(KvDbPoint::desc());
    KvDbEntityPtr copy;
    ASSERT_EQ(entity->getTransformedCopy(stretch, copy), eOk);
    // Lines, points and texts keep their class; the other samples are answered with a polyline.
    EXPECT_EQ(copy->isA(), takesAll || entity->isKindOf(KvDbText::desc()) ? entity->isA() : KvDbPolyline::desc());
    EXPECT_TRUE(sameBox(boxOf(copy), boxUnder(entity, stretch), 0.012));
    EXPECT_EQ(copy->lineWeight(), 50);
    ASSERT_FALSE(copy->xData(L"SURVEY").isNull());
    EXPECT_EQ(copy->xData(L"SURVEY")->next()->getPoint3d(), stretch * KvGePoint3d(1, 1, 1));
    ASSERT_EQ(entity->getTransformedCopy(flat, copy), eOk);
    EXPECT_TRUE(sameBox(boxOf(copy), boxUnder(entity, flat)));
    EXPECT_EQ(entity->getTransformedCopy(collapse, copy), takesAll ? eOk : eNotUniform);
    // The pointer still holds the copy from the call before, so a failing call has to clear it.
    EXPECT_EQ(copy.isNull(), !takesAll);

    const KvGeExtents3d before = boxOf(entity);
    // Even lines and points refuse a matrix with NAN. The box is compared after both calls, so a
    // refused transformation must leave the entity as it was.
    EXPECT_EQ(entity->transformBy(Matrix::translation({NAN, 0, 0})), eNotUniform);
    EXPECT_EQ(entity->transformBy(stretch), takesAll ? eOk : eNotUniform);
    EXPECT_EQ(bool(sameBox(boxOf(entity), before)), !takesAll);
  }
  KvDbEntityPtr copy;
  EXPECT_EQ(circle()->getTransformedCopy(flat, copy), eOk);
  EXPECT_EQ(copy->isA(), KvDbCircle::desc());
}

TEST_F(Shapes, stayWhereTheyAreWhenTheirNormalIsSet) {
  const KvDbCirclePtr round = circle();
  round->setNormal({5, 0, 0});
  // The centre (1, 2, 3) stays and the radius is still 2, so the length 5 of the given normal must
  // not count.
  EXPECT_TRUE(sameBox(boxOf(round), {{1, 0, 1}, {1, 4, 5}}));
  const KvDbTextPtr upright = text();
  upright->setNormal({0, -1, 0});
  EXPECT_TRUE(sameBox(boxOf(upright), {{1, 2, 3}, {11, 2, 9}}));

  KvGePlane plane;
  KvDb::Planarity planarity;
  EXPECT_EQ(line()->getPlane(plane, planarity), eOk);
  // A line lies in many planes, so the answer is kLinear together with one plane that contains it.
  EXPECT_EQ(planarity, KvDb::kLinear);
  EXPECT_NEAR(plane.signedDistanceTo(line()->endPoint()), 0, 1e-12);
}

TEST_F(Shapes, refuseValuesThatMakeNoSense) {
  const KvDbCirclePtr round = circle();
  EXPECT_THROW(round->setNormal({}), KvError);
  EXPECT_THROW(round->setRadius(0), KvError);
  EXPECT_THROW(round->setCenter({0, NAN, 0}), KvError);
  // The refused calls must not have changed anything, not even in part.
  EXPECT_TRUE(sameBox(boxOf(round), boxOf(circle())));
  const KvDbPolylinePtr slot = polyline();
  EXPECT_THROW(slot->addVertex({}, 0, -1), KvError);
  slot->removeVertex(0);
  // Bulges move up with their vertices: the 1 belonged to vertex 1 before. Three vertices remain,
  // which makes 3 the first invalid index.
  EXPECT_EQ(slot->bulgeAt(0), 1);
  EXPECT_THROW(slot->pointAt(3), KvError_InvalidIndex);
  EXPECT_THROW(slot->removeVertex(3), KvError_InvalidIndex);
}

TEST_F(Shapes, polylinesExplodeIntoLinesAndArcs) {
  const KvDbPolylinePtr slot = polyline();
  slot->addVertex({0, 0}); // so the closing segment has no length
  slot->setNormal({0, 0, -1});
  EXPECT_EQ(slot->setColorIndex(3), eOk);
  slot->setThickness(1);
  KvArray<KvRxObjectPtr> pieces;
  ASSERT_EQ(slot->explodeGeometry(pieces), eOk);
  // With the normal pointing down, x is reversed, the elevation 3 becomes z -3 and the thickness
  // of 1 reaches on to -4. The first arc bulges out by 2 to x -12, the second one inwards by 1 to
  // x -1.
  const KvGeExtents3d expected[] = {
      {{-10, 0, -4}, {0, 0, -3}}, {{-12, 0, -4}, {-10, 4, -3}}, {{-10, 4, -4}, {0, 4, -3}}, {{-1, 0, -4}, {0, 4, -3}}};
  ASSERT_EQ(pieces.size(), 4u);
  for (KvUInt32 i = 0; i < 4; ++i) {
    const KvDbEntityPtr piece = pieces[i];
    EXPECT_EQ(piece->isA(), i % 2 ? KvDbArc::desc() : KvDbLine::desc());
    EXPECT_TRUE(sameBox(boxOf(piece), expected[i])) << i;
    EXPECT_EQ(piece->colorIndex(), 3);
    // The pieces belong to no drawing yet; adding them is left to the caller.
    EXPECT_FALSE(piece->isDBRO());
  }
  EXPECT_EQ(line()->explodeGeometry(pieces), eNotImplemented);
  EXPECT_EQ(make<KvDbPolyline>()->explode(pieces), eCannotExplode);
  // Failed calls must leave the array of the caller as it was.
  EXPECT_EQ(pieces.size(), 4u);
}
