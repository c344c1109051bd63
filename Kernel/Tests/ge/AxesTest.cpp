// The axes of a plane, calculated from its normal, and geometry stored relative to them.
#include "Ge/KvGePlane.h"
#include "RandomGeometry.h"
#include <cstring>
#include <gtest/gtest.h>

namespace {
// The axes that planeToWorld and perpVector derive from a normal are compared with fixed values,
// and then used to build rotations and view twists. The fixed values are compared byte by byte,
// which also tells 0 from -0, so a zero with the wrong sign fails. The other tests take random
// normals and allow for rounding.
bool haveSameBits(const KvGeVector3d& a, const KvGeVector3d& b) { return std::memcmp(&a, &b, sizeof a) == 0; }
} // namespace

// Other programs store entities relative to these axes: a difference of one bit near the limit would move them.
TEST(PlaneAxes, areThoseOfTheFileFormatsBitForBit) {
  // kLimit is 1/64, kBelow the next smaller double, and kSteep the root of 1 - 1/4096, which
  // completes either of them to a unit normal.
  constexpr double kLimit = 0x1p-6, kBelow = 0x1.fffffffffffffp-7, kSteep = 0x1.ffefffbffdfffp-1;
  const struct {
    KvGeVector3d normal, x, y;
  } cases[] = {
      {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}},
      {{0, 0, -1}, {-1, 0, 0}, {0, 1, 0}},
      {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
      {{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}},
      {{-3, 4, 0}, {-0.8, -0.6, 0}, {0, 0, 1}},
      {{kLimit, 0, kSteep}, {0, 1, 0}, {-kSteep, 0, kLimit}},
      {{kLimit, 0, -kSteep}, {0, 1, 0}, {kSteep, 0, kLimit}},
      {{-kLimit, 0, kSteep}, {0, -1, 0}, {kSteep, 0, kLimit}},
      {{-kLimit, 0, -kSteep}, {0, -1, 0}, {-kSteep, 0, kLimit}},
      {{0, kLimit, kSteep}, {-1, 0, 0}, {0, -kSteep, kLimit}},
      {{0, kLimit, -kSteep}, {-1, 0, 0}, {0, kSteep, kLimit}},
      {{0, -kLimit, kSteep}, {1, 0, 0}, {0, kSteep, kLimit}},
      {{0, -kLimit, -kSteep}, {1, 0, 0}, {0, -kSteep, kLimit}},
      {{kBelow, 0, kSteep}, {kSteep, 0, -kBelow}, {0, 1, 0}},
      {{kBelow, 0, -kSteep}, {-kSteep, 0, -kBelow}, {0, 1, 0}},
      {{-kBelow, 0, kSteep}, {kSteep, 0, kBelow}, {0, 1, 0}},
      {{-kBelow, 0, -kSteep}, {-kSteep, 0, kBelow}, {0, 1, 0}},
      {{0, kBelow, kSteep}, {1, 0, 0}, {0, kSteep, -kBelow}},
      {{0, kBelow, -kSteep}, {-1, 0, 0}, {0, kSteep, kBelow}},
      {{0, -kBelow, kSteep}, {1, 0, 0}, {0, kSteep, kBelow}},
      {{0, -kBelow, -kSteep}, {-1, 0, 0}, {0, kSteep, -kBelow}},
      // The limit applies to the unit normal.
      {{kLimit, 0, 1}, {0x1.fff000bff6009p-1, 0, -0x1.fff000bff6009p-7}, {0, 1, 0}},
  };
  for (const auto& c : cases) {
    // If x and y of the unit normal are both below 1/64 in size, the x axis is the world's Y cross
    // the normal, otherwise Z cross the normal. At exactly {kLimit, 0, kSteep} the second rule
    // gives {0, 1, 0}. With kBelow the first gives {kSteep, 0, -kBelow}.
    const KvGeMatrix3d axes = KvGeMatrix3d::planeToWorld(c.normal);
    // perpVector and the matrix must give the same bits, since callers measure angles from one and
    // build transforms with the other.
    EXPECT_TRUE(haveSameBits(c.normal.perpVector(), c.x)) << &c - cases;
    EXPECT_TRUE(haveSameBits(axes.getCsXAxis(), c.x)) << &c - cases;
    EXPECT_TRUE(haveSameBits(axes.getCsYAxis(), c.y)) << &c - cases;
  }
}

TEST(PlaneAxes, formARotationWhateverTheLengthOfTheNormal) {
  RandomGeometry random;
  // The squares of 1e-200 and 1e200 leave the range of double, so a length calculated from plain
  // squares would be 0 or infinite.
  for (const double size : {1e-200, 1e-12, 1.0, 1e200}) {
    for (int i = 0; i < 200; ++i) {
      const KvGeVector3d normal = random.vector(size);
      const KvGeMatrix3d toWorld = KvGeMatrix3d::planeToWorld(normal);
      EXPECT_TRUE(toWorld.isUniScaledOrtho());
      // A determinant of 1, not -1, shows that the axes are right-handed.
      EXPECT_NEAR(toWorld.det(), 1, 1e-14);
      EXPECT_EQ(toWorld * KvGeVector3d::kZAxis, normal.normal(KvGeContext::gZeroTol));
      EXPECT_EQ(toWorld * KvGeMatrix3d::worldToPlane(normal), KvGeMatrix3d::kIdentity);
    }
  }
  EXPECT_EQ(KvGeMatrix3d::planeToWorld(KvGeVector3d::kIdentity), KvGeMatrix3d::kIdentity);
  const KvGePlane plane({1, 2, 3}, {1, 1, 1});
  // Given a plane instead of a normal, the matrix also moves the origin to the plane's point, and
  // worldToPlane moves it back.
  EXPECT_EQ(KvGeMatrix3d::planeToWorld(plane) * KvGePoint3d::kOrigin, KvGePoint3d(1, 2, 3));
  EXPECT_EQ(KvGeMatrix3d::worldToPlane(plane) * KvGePoint3d(1, 2, 3), KvGePoint3d::kOrigin);
}

TEST(ViewTwist, comesBackFromTheUpVector) {
  RandomGeometry random;
  KvGeVector3d directions[] = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {1, 1, 1}, random.vector(), random.vector(1e5)};
  for (const KvGeVector3d& direction : directions) {
    // Twists beyond pi show that the angle runs over the whole circle and is not folded back at
    // pi.
    for (const double twist : {0.0, 1e-6, 1.0, std::numbers::pi, 4.0, random.angle()}) {
      const KvGeVector3d up = KvGeMatrix3d::planeToWorld(direction).getCsYAxis().rotateBy(-twist, direction);
      // The up vector cross the direction is the x axis of the turned view. The up vector was
      // turned by -twist, so the angle from there to perpVector, counted around the direction, is
      // +twist.
      EXPECT_NEAR(up.crossProduct(direction).angleTo(direction.perpVector(), direction), twist, 1e-9);
    }
  }
}

TEST(ViewTwist, ofTheOwnPlanViewRunsAgainstTheTurnOfTheUcs) {
  const double turn = std::numbers::pi / 6;
  const KvGeVector3d z = KvGeVector3d::kZAxis, x = KvGeVector3d(KvGeVector3d::kXAxis).rotateBy(turn, z);
  // For the world's Z, perpVector is the world's X. Getting there from an axis turned by 30
  // degrees takes another 330 degrees, not -30.
  EXPECT_NEAR(x.angleTo(z.perpVector(), z), 2 * std::numbers::pi - turn, 1e-14);
}
