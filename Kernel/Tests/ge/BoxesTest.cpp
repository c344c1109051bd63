// Extents and bounding blocks.
#include "Ge/KvGeBoundBlock3d.h"
#include "Ge/KvGeExtents2d.h"
#include "RandomGeometry.h"
#include <gtest/gtest.h>

namespace {
// Boxes along the axes and blocks with free directions are grown, transformed and compared with
// corners worked out by hand. Extents start in an inverted empty state that operations must leave
// alone until the first point arrives. A KvGeBoundBlock3d either acts as a box, which is wrapped
// anew after a transform, or keeps its three edge vectors. setToBox changes between the two.
constexpr double kQuarter = std::numbers::pi / 2;

// The type of the box is left open because extents and blocks both offer minPoint and maxPoint.
void expectBox(const KvGePoint3d& min, const KvGePoint3d& max, const auto& box) {
  EXPECT_EQ(box.minPoint(), min);
  EXPECT_EQ(box.maxPoint(), max);
}
} // namespace

TEST(Extents, startEmptyAndGrow) {
  KvGeExtents3d box;
  box.expandBy({1, 1, 1});
  box.transformBy(KvGeMatrix3d::scaling(2));
  box.addExt(KvGeExtents3d());
  EXPECT_FALSE(box.isValidExtents());
  // Scaling by 2 must not touch the corners of an empty box, or they would be 2e20 here.
  expectBox({1e20, 1e20, 1e20}, {-1e20, -1e20, -1e20}, box);
  // This point lies beyond the empty corner. Taking the plain minimum would keep 1e20, so the
  // first point has to replace both corners.
  box.addPoint({3e20, 0, 0});
  expectBox({3e20, 0, 0}, {3e20, 0, 0}, box);

  box.set({0, 0, 0}, {1, 1, 1});
  // The result encloses the box and its shifted copy: x grows upwards to 2, y downwards to -2, and
  // z stays.
  box.expandBy({1, -2, 0});
  expectBox({0, -2, 0}, {2, 1, 1}, box);
  EXPECT_EQ(box.center(), KvGePoint3d(1, -0.5, 0.5));
}

TEST(Extents, touchWithinTheTolerance) {
  const KvGeExtents2d box({0, 0}, {2, 2});
  // A shared corner counts as touching, and so does a gap of 0.5 with a tolerance of 0.5.
  EXPECT_FALSE(box.isDisjoint({{2, 2}, {3, 3}}) || box.isDisjoint({{2.5, 0}, {3, 1}}, 0.5));
  EXPECT_TRUE(box.isDisjoint({{2.5, 0}, {3, 1}}) && box.isDisjoint({{0, -2}, {1, -1}}));
  EXPECT_TRUE(box.contains({2, 1}) && box.contains({{0, 0}, {2, 1}}) && !box.contains({{1, 1}, {3, 2}}));
  EXPECT_FALSE(box.contains(KvGePoint2d(NAN, 1)));
}

TEST(Extents, encloseTheirTransformedCornersTightly) {
  RandomGeometry random;
  for (int i = 0; i < 100; ++i) {
    // The negative factor swaps the lower and upper ends, so they must be sorted again.
    KvGeMatrix3d matrix = random.rotation() * KvGeMatrix3d::scaling({1, -3, 0.1});
    // The divisor is 1 + z / 100000, which stays positive for z from -3 to 6. The corners
    // therefore still bound the image.
    if (i % 2) matrix[3][2] = 1e-5; // a perspective in which everything is in front of the eye
    KvGeExtents3d box({-1, -2, -3}, {4, 5, 6}), corners;
    for (const double x : {-1, 4})
      for (const double y : {-2, 5})
        for (const double z : {-3, 6}) corners.addPoint(matrix * KvGePoint3d(x, y, z));
    box.transformBy(matrix);
    EXPECT_TRUE(box.minPoint().isEqualTo(corners.minPoint(), 1e-9));
    EXPECT_TRUE(box.maxPoint().isEqualTo(corners.maxPoint(), 1e-9));
  }
}

TEST(Extents, ofUnlimitedDepthStayFreeOfNaN) {
  KvGeExtents3d box({0, 0, -1e300}, {1, 2, 1e300});
  // The depth overflows to infinity. Multiplying that by the zeros of the matrix would give NaN,
  // also in x and y.
  box.transformBy(KvGeMatrix3d::translation({5, 0, 0}) * KvGeMatrix3d::scaling({2, 1, 1e10}));
  EXPECT_EQ(box.minPoint().x, 5);
  EXPECT_EQ(box.maxPoint().x, 7);
  EXPECT_EQ(box.minPoint().z, -INFINITY);
  EXPECT_EQ(box.maxPoint().z, INFINITY);
}

TEST(BoundBlock, turnsOnlyWhenItIsNoBox) {
  const KvGeMatrix3d eighth = KvGeMatrix3d::rotation(kQuarter / 2, KvGeVector3d::kZAxis);
  KvGeBoundBlock3d box({1, 1, 5}, {0, 0, 0}), shape(box);
  shape.setToBox(false);
  // The box is wrapped after each turn by 45 degrees, so its width goes from 1 to 1.41 and then 2.
  // The shape keeps its edges and ends as the same square, turned by 90 degrees.
  for (int i = 0; i < 2; ++i) box.transformBy(eighth), shape.transformBy(eighth);
  expectBox({-1.5, -0.5, 0}, {0.5, 1.5, 5}, box);
  expectBox({-1, 0, 0}, {0, 1, 5}, shape);

  KvGePoint3d base;
  KvGeVector3d x, y, z;
  shape.get(base, x, y, z);
  EXPECT_EQ(x, KvGeVector3d::kYAxis);
  EXPECT_EQ(y, -KvGeVector3d::kXAxis);
  // Back as a box, the block starts at its lowest corner and its edges follow the world axes.
  shape.setToBox(true).get(base, x, y, z);
  EXPECT_EQ(base, KvGePoint3d(-1, 0, 0));
  EXPECT_EQ(x, KvGeVector3d::kXAxis);
  // Scaling about {1, 2, 5} takes x from -1 to 1 + 2 * (-2) = -3.
  expectBox({-3, -2, -5}, {-1, 0, 5}, shape.scaleBy(2, {1, 2, 5}));
}

TEST(BoundBlock, growsAlongItsDirections) {
  KvGeBoundBlock3d block;
  KvGePoint3d base;
  KvGeVector3d x, y, z;
  // The point is -1 times the first edge, -1 times the second and 0.5 times the third. The first
  // two edges double and the base moves to {0, -2, 0}, while the third already covers it.
  block.set({0, 0, 0}, {1, 1, 0}, {-1, 1, 0}, {0, 0, 1}).extend({0, -2, 0.5});
  block.get(base, x, y, z);
  EXPECT_EQ(base, KvGePoint3d(0, -2, 0));
  EXPECT_EQ(x, KvGeVector3d(2, 2, 0));
  EXPECT_EQ(y, KvGeVector3d(-2, 2, 0));
  EXPECT_EQ(z, KvGeVector3d::kZAxis);

  // A flat block has no third edge along which it could grow.
  block.set({0, 0, 0}, {1, 1, 0}, {-1, 1, 0}, {0, 0, 0}).extend({0, 0, 3});
  EXPECT_FALSE(block.isBox());
  expectBox({-1, 0, 0}, {1, 2, 3}, block);

  KvGeBoundBlock3d fresh;
  // An empty block must stay empty through a transform.
  EXPECT_TRUE(fresh.setToBox(false).transformBy(KvGeMatrix3d::scaling(2)).isEmpty());
  fresh.extend({1, 2, 3});
  // The first point ends the empty state but keeps the choice made with setToBox.
  EXPECT_FALSE(fresh.isEmpty() || fresh.isBox());
  expectBox({1, 2, 3}, {1, 2, 3}, fresh);
}
