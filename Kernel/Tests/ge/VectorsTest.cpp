// Lengths, comparisons and angles of points and vectors.
#include "Ge/KvGePlane.h"
#include "RandomGeometry.h"
#include <gtest/gtest.h>
#include <limits>

namespace {
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kPi = std::numbers::pi;
const KvGeVector3d X = KvGeVector3d::kXAxis, Y = KvGeVector3d::kYAxis, Z = KvGeVector3d::kZAxis;
} // namespace

TEST(Vectors, keepLengthAndDirectionAtAnySize) {
  // The squares of 1e-200 underflow to zero and those of 1e300 overflow, so the root of a plain
  // sum of squares would fail at these sizes. The factors give a length of 7, as 4 + 9 + 36 = 49.
  for (const double size : {1e-299, 1e-200, 1e-5, 1.0, 1e160, 1e300}) {
    KvGeVector3d v(2 * size, -3 * size, 6 * size);
    EXPECT_DOUBLE_EQ(v.length(), 7 * size);
    EXPECT_DOUBLE_EQ(v.normalizeGetLength(), 7 * size);
    EXPECT_TRUE(v.isEqualTo({2.0 / 7, -3.0 / 7, 6.0 / 7}, 1e-15));
  }
  const KvGeVector3d tiny(1e-11, 0, 0);
  // A length of 1e-11 is below the default tolerance, so the vector comes back unchanged. The
  // finer gZeroTol lets it become a unit vector.
  EXPECT_EQ(tiny.normal().x, 1e-11);
  EXPECT_EQ(tiny.normal(KvGeContext::gZeroTol).x, 1);
  EXPECT_EQ(KvGeVector2d(3e200, 4e200).normal(), KvGeVector2d(0.6, 0.8));
}

TEST(Vectors, compareWithinAnInclusiveTolerance) {
  EXPECT_TRUE(KvGePoint3d(1, 0, 0).isEqualTo({1.25, 0, 0}, 0.25));
  // The distance counts, not the single coordinates: 0.25 and 0.1 are both within the tolerance,
  // but together they make about 0.27.
  EXPECT_FALSE(KvGePoint3d(1, 0, 0).isEqualTo({1.25, 0.1, 0}, 0.25));
  // Points go by the first value of the tolerance and vectors by the second: a difference of 1 is
  // above 0.5 but below 9.
  EXPECT_FALSE(KvGePoint3d(1, 0, 0).isEqualTo({2, 0, 0}, KvGeTol(0.5, 9)));
  EXPECT_TRUE(KvGeVector3d(1, 0, 0).isEqualTo({2, 0, 0}, KvGeTol(0.5, 9)));
  EXPECT_EQ(KvGePoint2d(5, 5), KvGePoint2d(5 + 5e-11, 5));
  EXPECT_NE(KvGePoint2d(5, 5), KvGePoint2d(5 + 5e-10, 5));
}

TEST(Vectors, withoutLengthHaveNoDirection) {
  const KvGeVector3d zero(1e-11, 0, 0);
  KvGe::ErrorCondition why;
  EXPECT_FALSE(zero.isParallelTo(X) || zero.isCodirectionalTo(X) || zero.isPerpendicularTo(Y) || X.isParallelTo(zero));
  EXPECT_FALSE(zero.isParallelTo(X, KvGeContext::gTol, why));
  EXPECT_EQ(why, KvGe::kZeroThis);
  EXPECT_FALSE(X.isParallelTo(zero, KvGeContext::gTol, why));
  EXPECT_EQ(why, KvGe::kZeroArgument);
  EXPECT_TRUE(X.isParallelTo(X * -5, KvGeContext::gTol, why));
  EXPECT_EQ(why, KvGe::kOk);
  // Without a direction the angle is 0, and a turn about such an axis changes nothing.
  EXPECT_EQ(KvGeVector3d::kIdentity.angleTo(-X), 0);
  EXPECT_EQ(KvGeVector3d(X).rotateBy(1, KvGeVector3d::kIdentity), X);
}

TEST(Vectors, failEveryTestWithANaN) {
  for (unsigned i = 0; i < 3; ++i) {
    KvGeVector3d v(0, 0, 0);
    v[i] = kNaN;
    EXPECT_FALSE(v.isZeroLength() || v.isUnitLength() || v == v || v.isParallelTo(X) || v.isPerpendicularTo(X));
    EXPECT_FALSE(v.asPoint() == v.asPoint() || X.isCodirectionalTo(v) || X.isPerpendicularTo(v));
    EXPECT_TRUE(std::isnan(v.normal().length()) && std::isnan(v.perpVector().length()));
  }
}

TEST(Angles, aboutAReferenceCoverTheFullTurn) {
  for (const double degrees : {0, 30, 90, 135, 180, 200, 270, 300}) {
    const double angle = degrees * kPi / 180;
    // The axis is far shorter than the default tolerance and must still give a direction.
    const KvGeVector3d turned = KvGeVector3d(X * 4).rotateBy(angle, Z * 1e-20);
    EXPECT_NEAR(X.angleTo(turned, Z), angle, 1e-14);
    // Seen from the other side, 90 degrees become 270, while 0 and 180 stay as they are.
    EXPECT_NEAR(X.angleTo(turned, -Z), degrees == 0 || degrees == 180 ? angle : 2 * kPi - angle, 1e-14);
    EXPECT_NEAR(X.angleTo(turned), std::min(angle, 2 * kPi - angle), 1e-14);
    EXPECT_NEAR((turned + Z * 1e3).angleOnPlane(KvGePlane::kXYPlane), angle, 1e-12);
    EXPECT_NEAR(turned.convert2d().angle(), angle, 1e-14);
    // In the plane the angle has a sign and runs up to a half turn, so 270 degrees become -90.
    EXPECT_NEAR(KvGeVector2d::kXAxis.angleTo(turned.convert2d()), degrees > 180 ? angle - 2 * kPi : angle, 1e-14);
  }
  // With an almost full turn, a plan view would not be recognised.
  EXPECT_EQ(X.angleTo({1, -1e-11, 0}, Z), 0);
  EXPECT_EQ((X - Y * 1e-11).angleOnPlane(KvGePlane::kXYPlane), 0);
  EXPECT_NEAR(KvGeVector2d::kXAxis.angleTo({1, -1e-11}), -1e-11, 1e-20);
  EXPECT_EQ(KvGeVector2d(-1, 0).angleTo(KvGeVector2d(0, 1)), -kPi / 2);
  // A half turn counts as positive, even where the negative zero could tip it to -pi.
  EXPECT_EQ(KvGeVector2d(-1, 0).angleTo(KvGeVector2d(1, -0.0)), kPi);
}

TEST(Angles, onAPlaneAreZeroForItsNormal) {
  RandomGeometry random;
  for (int i = 0; i < 100; ++i) {
    const KvGePlane plane(random.point(), random.vector());
    // The long normal leaves rounding errors within the plane that grow with its length, and these
    // must not be taken for a direction.
    EXPECT_EQ((plane.normal() * 1e7).angleOnPlane(plane), 0);
  }
}

TEST(Rotation, turnsBackAndKeepsTheDistanceToItsBase) {
  RandomGeometry random;
  for (int i = 0; i < 200; ++i) {
    const KvGePoint3d p = random.point(), base = random.point();
    const KvGeVector3d axis = random.vector(1e-3);
    const double angle = random.angle();
    KvGePoint3d q(p);
    // This turns q itself, so the two checks below start from the turned point, and the last one
    // brings it back to p.
    EXPECT_NEAR(q.rotateBy(angle, axis, base).distanceTo(base), p.distanceTo(base), 1e-10);
    EXPECT_TRUE(q.isEqualTo(KvGeMatrix3d::rotation(angle, axis, base) * p, 1e-9));
    EXPECT_TRUE(q.rotateBy(-angle, axis, base).isEqualTo(p, 1e-9));
  }
}
