// Planes, lines and segments.
#include "Ge/KvGeLine2d.h"
#include "Ge/KvGeLine3d.h"
#include "Ge/KvGeLineSeg2d.h"
#include "Ge/KvGePlane.h"
#include "RandomGeometry.h"
#include <gtest/gtest.h>

// Planes are moved and cut by lines, and segments are cut by lines that have no ends. Whether a
// cut exists is the return value, and the point arrives in the last argument. A line built from a
// point and a vector takes the vector as direction, while two points are both on the line, so two
// equal points give a line without direction, which has to be refused.
TEST(Planes, keepTheirPointsUnderAnyTransform) {
  RandomGeometry random;
  for (int i = 0; i < 100; ++i) {
    KvGeMatrix3d matrix = random.rotation() * KvGeMatrix3d::scaling({1, 5, i % 2 ? 1.0 : -1.0});
    // Under a shear, a normal transformed like an ordinary vector would no longer be perpendicular
    // to its plane.
    matrix[0][1] += 0.7; // sheared
    const KvGePlane plane(random.point(10), random.vector());
    // Removing the part along the normal leaves an offset within the plane.
    const KvGePoint3d inPlane = plane.pointOnPlane() + random.vector(10).orthoProject(plane.normal());
    KvGePlane moved(plane);
    moved.transformBy(matrix);
    EXPECT_NEAR(moved.signedDistanceTo(matrix * inPlane), 0, 1e-10);
    // The side the normal points to must stay positive, also for the matrices that mirror.
    EXPECT_GT(moved.signedDistanceTo(matrix * (inPlane + plane.normal())), 0);
  }
}

TEST(Planes, areCutByLinesThatCrossThem) {
  const KvGePlane plane({0, 0, 2}, {0, 0, -1});
  KvGePoint3d at(9, 9, 9);
  EXPECT_FALSE(plane.intersectWith(KvGeLine3d({0, 0, 0}, KvGeVector3d(1, 1, 0)), at));
  EXPECT_FALSE(plane.intersectWith(KvGeLine3d({0, 0, 2}, KvGeVector3d(1, 1, 0)), at));
  EXPECT_FALSE(plane.intersectWith(KvGeLine3d({0, 0, 0}, KvGePoint3d(0, 0, 0)), at));
  // A parallel line, one within the plane and one without direction must leave the result as it
  // was.
  EXPECT_EQ(at, KvGePoint3d(9, 9, 9));
  EXPECT_TRUE(plane.intersectWith(KvGeLine3d({0, 0, 0}, KvGePoint3d(-1, 0, -1)), at));
  // The line runs away from the plane, but has no ends: -2 times its direction gives {2, 0, 2}.
  EXPECT_EQ(at, KvGePoint3d(2, 0, 2));
}

TEST(Segments, meetLinesUpToTheToleranceBeyondTheirEnds) {
  const KvGeLine2d yAxis({0, 0}, KvGeVector2d(0, 3)), none({0, 0}, KvGePoint2d(0, 0));
  const struct {
    KvGePoint2d start, end;
    bool meets;
    KvGePoint2d at;
  } cases[] = {{{-1, 1}, {1, 3}, true, {0, 2}}, {{0.25, 1}, {5, 1}, true, {0, 1}}, {{0.5, 1}, {5, 1}, false, {}},
               {{0, 1}, {0, 2}, false, {}},     {{0, 7}, {0, 7}, true, {0, 7}},    {{1, 7}, {1, 7}, false, {}}};
  for (const auto& c : cases) {
    KvGePoint2d at;
    // With a tolerance of 0.25, a segment starting 0.25 beside the axis meets it, and one starting
    // at 0.5 does not. A segment along the axis has no single point, but one of zero length on it
    // does.
    EXPECT_EQ(KvGeLineSeg2d(c.start, c.end).intersectWith(yAxis, at, KvGeTol(0.25, 1e-10)), c.meets) << &c - cases;
    EXPECT_EQ(at, c.at) << &c - cases;
    EXPECT_FALSE(KvGeLineSeg2d(c.start, c.end).intersectWith(none, at));
  }
  // Beyond its end, the segment is measured from {2, 0}, which is 3 and 4 away.
  EXPECT_EQ(KvGeLineSeg2d({0, 0}, {2, 0}).distanceTo({5, 4}), 5);
  EXPECT_EQ(none.distanceTo({3, 4}), 5);
  KvGeLine2d across;
  // The perpendicular through {4, 5} is the line y = 5.
  yAxis.getPerpLine({4, 5}, across);
  EXPECT_EQ(across.distanceTo({-7, 6}), 1);
}
