// Circular and elliptical arcs.
#include "Ge/KvGeCircArc3d.h"
#include "Ge/KvGeEllipArc3d.h"
#include "Ge/KvGeLine3d.h"
#include "RandomGeometry.h"
#include <gtest/gtest.h>

namespace {
// Elliptical arcs are sampled, boxed and compared with the circular arcs they are made from.
// Points come from evalPoint, which takes an angle between startAng and endAng. The sampling tests
// check both the distance from the curve and the number of points, and the others compare with
// random points or dense samples.
constexpr double kPi = std::numbers::pi;
}

TEST(Arcs, areSampledWithinTheDeviation) {
  KvGeMatrix3d sheared = KvGeMatrix3d::scaling({3, 1, 1});
  // The shear turns the circles into ellipses with other axes than the given ones.
  sheared[0][1] = 2;
  const KvGeCircArc3d circle, quarter({1, 2, 3}, {0, 0, 1}, {1, 0, 0}, 10, 0, kPi / 2);
  for (const KvGeCircArc3d& arc : {circle, quarter}) {
    const KvGeEllipArc3d curve = KvGeEllipArc3d(arc).transformBy(sheared);
    for (const double deviation : {1.0, 0.01, 0.0005}) {
      KvArray<KvGePoint3d> points;
      curve.getSamplePoints(deviation, points);
      // The samples are evenly spaced in the angle, and n points leave n - 1 steps.
      const double step = (curve.endAng() - curve.startAng()) / (points.length() - 1);
      for (KvUInt32 i = 1; i < points.length(); ++i) {
        // An ellipse is a stretched circle, so it is farthest from a chord at the middle angle.
        // One check for each chord is enough.
        const KvGePoint3d top = curve.evalPoint(curve.startAng() + step * (i - 0.5));
        EXPECT_LE(KvGeLine3d(points.getAt(i - 1), points.getAt(i)).distanceTo(top), deviation);
      }
      EXPECT_EQ(points.getAt(0), curve.evalPoint(curve.startAng()));
      EXPECT_EQ(points.last(), curve.evalPoint(curve.endAng()));
    }
  }
}

TEST(Arcs, haveASaneNumberOfSamples) {
  const struct {
    double endAng, deviation;
    // A huge deviation still gives 9 points for a full turn and 2 for a short arc, and a tiny one
    // stops at 1024. Zero, negative and NaN deviations give 20 to 30 points.
    KvUInt32 least, most;
  } cases[] = {{2 * kPi, 1e9, 9, 9}, {0.01, 1e9, 2, 2},      {2 * kPi, 1e-30, 1024, 1024},
               {2 * kPi, 0, 20, 30}, {2 * kPi, -1, 20, 30},  {2 * kPi, NAN, 20, 30},
               {NAN, 1, 2, 1024},    {1e300, 1, 1024, 1024}, {0, 1e-30, 2, 2}};
  for (const auto& c : cases) {
    KvArray<KvGePoint3d> points;
    KvGeEllipArc3d({0, 0, 0}, {5, 0, 0}, {0, 4, 0}, 0, c.endAng).getSamplePoints(c.deviation, points);
    EXPECT_GE(points.length(), c.least) << &c - cases;
    EXPECT_LE(points.length(), c.most) << &c - cases;
  }
}

TEST(Arcs, throughThreePointsRunThroughTheMiddle) {
  RandomGeometry random;
  for (int i = 0; i < 100; ++i) {
    const KvGePoint3d start = random.point(10), middle = random.point(10), end = random.point(10);
    KvGeCircArc3d arc;
    ASSERT_TRUE(arc.set(start, middle, end));
    const KvGeEllipArc3d curve(arc);
    const double angle = arc.refVec().angleTo(middle - arc.center(), arc.normal());
    EXPECT_TRUE(curve.evalPoint(0).isEqualTo(start, 1e-8) && curve.evalPoint(arc.endAng()).isEqualTo(end, 1e-8));
    // The middle point must come before the end angle. Otherwise the arc would be the other part
    // of the circle.
    EXPECT_TRUE(angle < arc.endAng() && curve.evalPoint(angle).isEqualTo(middle, 1e-8));
  }
  KvGeCircArc3d arc;
  // Points on one line, or equal ends, define no circle.
  EXPECT_FALSE(arc.set({0, 0, 0}, {1, 1, 0}, {3, 3, 0}) || arc.set({0, 0, 0}, {1, 1, 0}, {0, 0, 0}));
  EXPECT_FALSE(arc.set({0, 0, 0}, {1, NAN, 0}, {3, 0, 0}));
}

TEST(Arcs, knowTheirExactBox) {
  RandomGeometry random;
  for (int i = 0; i < 100; ++i) {
    // The span may be negative or more than a full turn, so the arc can run backwards or pass an
    // extreme twice.
    const double start = random.number(-7, 7), span = random.number(-7, 7);
    const KvGeEllipArc3d arc(random.point(10), random.vector(5), random.vector(5), start, start + span);
    KvGeExtents3d dense;
    for (int k = 0; k <= 10000; ++k) dense.addPoint(arc.evalPoint(start + span * k / 10000));
    EXPECT_TRUE(arc.extents().contains(dense, 1e-12));
    // Samples are at most 0.0007 apart, so they miss an extreme by about 6e-8 of the size, far
    // less than this tolerance.
    EXPECT_TRUE(dense.contains(arc.extents(), 1e-5));
  }
  EXPECT_EQ(KvGeEllipArc3d().extents().minPoint(), KvGePoint3d(-1, -1, 0));
}
