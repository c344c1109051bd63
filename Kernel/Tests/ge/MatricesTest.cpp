// Inversion, decomposition and the basic transforms.
#include "Ge/KvGePlane.h"
#include "KvError.h"
#include "RandomGeometry.h"
#include <gtest/gtest.h>
#include <limits>

namespace {
// Matrices are inverted, split into rotation and scale, classified and applied to a point. The
// helper is true just for a KvError with eInvalidInput: no exception or another code gives false,
// and an exception of another type passes through. Most checks build a matrix from known parts,
// take it apart and compare, because the parts need not come back with the signs they were given.
bool throwsInvalidInput(auto&& operation) {
  try {
    operation();
  } catch (const KvError& error) {
    return error.code() == eInvalidInput;
  }
  return false;
}
} // namespace

TEST(Matrices, invertAtAnyScale) {
  RandomGeometry random;
  for (const double scale : {1e-90, 1e-9, 1.0, 1e9, 1e90}) {
    for (int i = 0; i < 100; ++i) {
      // The determinant is -6 times the cube of the scale, so it runs from about 1e-270 to 1e270.
      // A fixed limit for it would refuse good matrices.
      KvGeMatrix3d m = random.rotation() * KvGeMatrix3d::scaling({scale, -2 * scale, 3 * scale}) * random.rotation();
      m.setTranslation(random.vector(scale));
      EXPECT_TRUE((m.inverse() * m).isEqualTo(KvGeMatrix3d::kIdentity, 1e-12));
      EXPECT_TRUE(m.inverse().isAffine());
    }
  }
  KvGeMatrix3d projective = random.rotation();
  // An entry in the last row makes the matrix a perspective, which the shortcut for affine
  // matrices could not invert.
  projective[3][2] = 0.25;
  EXPECT_TRUE((projective.inverse() * projective).isEqualTo(KvGeMatrix3d::kIdentity, 1e-9));
  EXPECT_NEAR(projective.inverse().det() * projective.det(), 1, 1e-9);
}

TEST(Matrices, withoutAnInverseAreRefused) {
  const KvGePoint3d o;
  const KvGeVector3d x(1, 2, 3), y(4, 5, 6), z(7, 8, 10);
  // flat has two equal columns. small is regular, but its determinant is 1e-15.
  const KvGeMatrix3d flat = KvGeMatrix3d().setCoordSystem(o, x, x, z), small = KvGeMatrix3d::scaling(1e-5);
  KvGeMatrix3d damaged;
  damaged[1][1] = std::numeric_limits<double>::quiet_NaN();
  EXPECT_TRUE(throwsInvalidInput([&] { flat.inverse(); }));
  EXPECT_TRUE(throwsInvalidInput([&] { damaged.inverse(); }));
  // small is refused because of the tolerance passed here. The test above inverts even smaller
  // scales without one.
  EXPECT_TRUE(throwsInvalidInput([&] { small.inverse(KvGeContext::gTol); }));
  // The third source axis is the sum of the other two, so they span no space.
  EXPECT_TRUE(throwsInvalidInput([&] { KvGeMatrix3d().setToAlignCoordSys(o, x, y, x + y, o, x, y, z); }));
  EXPECT_TRUE(damaged.isSingular() && small.isSingular() && !small.isSingular(1e-300));

  KvGeMatrix3d plane; // its determinant is 3e-17
  plane.setCoordSystem(o, {0.6, 0, -0.6}, {-0.7, 0.9, 0}, {-0.6, -0.6, 0});
  // The third row becomes a combination of the other two, so all image points lie in one plane.
  for (const unsigned column : {0, 1, 2}) plane[2][column] = -plane[0][column] + 0.7 * plane[1][column];
  EXPECT_NE(plane.det(), 0);
  // Rounding leaves a determinant far above 1e-300, so the check has to weigh it against the size
  // of the entries too.
  EXPECT_TRUE(plane.isSingular(1e-300));
}

TEST(Matrices, giveTheirScaleBackForEverySignPattern) {
  RandomGeometry random;
  for (int signs = 0; signs < 8; ++signs) {
    // Each bit of signs negates one axis: 5 gives -2, 3, -4.
    const KvGeScale3d given(signs & 1 ? -2 : 2, signs & 2 ? -3 : 3, signs & 4 ? -4 : 4);
    const KvGeMatrix3d whole = random.rotation() * KvGeMatrix3d::scaling(given);
    const double sign = given.sx * given.sy * given.sz < 0 ? -1 : 1;
    for (const bool negateX : {false, true}) {
      KvGeMatrix3d rest = whole;
      const KvGeScale3d scale = KvGeScale3d::removeScale(rest, negateX);
      const double others = negateX ? 1 : sign;
      // The matrix shows whether it mirrors, but not which axes were negated. With signs = 5 the
      // two cancel and 2, 3, 4 comes back. With signs = 1 the result is -2, -3, -4, or -2, 3, 4
      // with negateX.
      EXPECT_EQ(scale, KvGeScale3d(2 * sign, 3 * others, 4 * others));
      EXPECT_TRUE(rest.isUniScaledOrtho());
      // The mirroring must go into the scale, so what remains is a pure rotation.
      EXPECT_NEAR(rest.det(), 1, 1e-14);
      EXPECT_TRUE((rest * KvGeMatrix3d::scaling(scale)).isEqualTo(whole, 1e-12));
    }
  }
  KvGeMatrix3d flat = KvGeMatrix3d::scaling({5, 0, -1});
  // With a zero factor the determinant is 0 and shows no mirroring, so -1 comes back as 1.
  EXPECT_EQ(KvGeScale3d::removeScale(flat), KvGeScale3d(5, 0, 1));
}

// A block reference is stored as position, normal, rotation and scale, which together give its transform again.
TEST(Matrices, survivePositionNormalRotationAndScale) {
  RandomGeometry random;
  for (int i = 0; i < 200; ++i) {
    const KvGeScale3d factors(random.number(-5, 5), random.number(0.1, 5), random.number(-5, 5));
    const KvGeMatrix3d whole = random.rotation() * KvGeMatrix3d::scaling(factors);
    KvGeMatrix3d rest = whole;
    // A negative z factor also ends up in x, and the turned axes in rest make up for it.
    const KvGeScale3d scale = KvGeScale3d::removeScale(rest, true);
    const KvGeVector3d normal = rest.getCsZAxis();
    // The rotation is counted from the x axis that planeToWorld derives from the same normal, so
    // no axis has to be stored.
    const double rotation = normal.perpVector().angleTo(rest.getCsXAxis(), normal);
    // The rightmost factor acts first: scale, turn within the plane, tilt to the normal, then
    // move.
    const KvGeMatrix3d again = KvGeMatrix3d::translation(whole.translation()) * KvGeMatrix3d::planeToWorld(normal) *
                               KvGeMatrix3d::rotation(rotation, KvGeVector3d::kZAxis) * KvGeMatrix3d::scaling(scale);
    EXPECT_TRUE(again.isEqualTo(whole, 1e-10));
  }
}

TEST(Matrices, tellScaledFromSheared) {
  KvGeMatrix3d sheared;
  sheared[0][1] = 0.001;
  RandomGeometry random;
  const KvGeMatrix3d turned = random.rotation();
  const struct {
    KvGeMatrix3d matrix;
    bool ortho, uniform;
  } cases[] = {{turned, true, true},
               {turned * KvGeMatrix3d::scaling(1e-15), true, true},
               {turned * KvGeMatrix3d::scaling(1e6), true, true},
               {turned * KvGeMatrix3d::scaling({-2, 2, 2}), true, true},
               {turned * KvGeMatrix3d::scaling({2, 2, 2.001}), true, false},
               {KvGeMatrix3d::scaling({1, 0, 1}), false, false},
               {sheared, false, false}};
  for (const auto& c : cases) {
    // Uniform means equal in size, so -2, 2, 2 passes. The factors 1e-15 and 1e6 show that the
    // limits follow the size of the matrix, and a zero factor leaves an axis without direction.
    EXPECT_EQ(c.matrix.isScaledOrtho(), c.ortho) << &c - cases;
    EXPECT_EQ(c.matrix.isUniScaledOrtho(), c.uniform) << &c - cases;
  }
  EXPECT_TRUE(KvGeScale3d(-2, 2, 2).isProportional() && !KvGeScale3d(2, 2, 3).isProportional());
}

TEST(Matrices, moveWhatTheyAreNamedFor) {
  const KvGePoint3d p(1, 2, 3), c(10, 20, 30);
  const KvGeVector3d x(0, 2, 0), y(0, 1, 1), z(3, 0, 0);
  KvGeMatrix3d projective;
  // The divisor becomes z + 1, which is 4 for p, so p goes to {0.25, 0.5, 0.75}.
  projective[3][2] = 1;
  const struct {
    KvGeMatrix3d matrix;
    KvGePoint3d image;
  } cases[] = {
      {KvGeMatrix3d::translation({1, 1, 1}) * KvGeMatrix3d::scaling(2), {3, 5, 7}},
      {KvGeMatrix3d::scaling({2, 1, 0}, c), {-8, 2, 30}},
      {KvGeMatrix3d::rotation(std::numbers::pi / 2, {0, 0, 5}, {1, 0, 0}), {-1, 0, 3}},
      {KvGeMatrix3d::mirroring(c), {19, 38, 57}},
      {KvGeMatrix3d::mirroring(KvGePlane({0, 0, 5}, {0, 0, -2})), {1, 2, 7}},
      {KvGeMatrix3d().setToAlignCoordSys(p, x, y, z, c, z, x, y), c},
      {KvGeMatrix3d().setToAlignCoordSys({1, 0, 3}, x, y, z, c, z, x, y), {13, 20, 30}},
      {projective, {0.25, 0.5, 0.75}},
  };
  // Scaling about c takes x to 10 + 2 * (1 - 10) = -8. In the second alignment, p is {1, 0, 3}
  // plus x, so it goes to c plus z, {13, 20, 30}.
  for (const auto& test : cases) EXPECT_EQ(test.matrix * p, test.image) << &test - cases;
  // A vector has no position, so a translation leaves it as it is.
  EXPECT_EQ(KvGeMatrix3d::translation({1, 1, 1}) * x, x);
}
