/*
 * Implements scale factors and 4x4 transformation matrices, whose columns 0 to 2 hold the images
 * of the axes and column 3 the translation. The setTo methods work out where the origin and the
 * three axes go and build on setCoordSystem(), which also resets the last row. Axes splits a
 * matrix into unit directions and lengths for the orthogonality tests and for removing scale. Both
 * inverse() methods and isSingular() share one elimination routine that works on a copy, so a
 * failed inversion leaves the matrix as it was.
 */
#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePlane.h"
#include "KvError.h"
#include <algorithm>
#include <type_traits>
#include <utility>

// isEqualTo() walks through the entries as one run of 16 doubles, which needs a layout without
// padding.
static_assert(std::is_trivially_copyable_v<KvGeMatrix3d> && sizeof(KvGeMatrix3d) == 16 * sizeof(double));
static_assert(std::is_trivially_copyable_v<KvGeScale3d>);

namespace {
struct Axes { // the directions and lengths of the axes of a matrix; a zero axis has a zero direction
  KvGeVector3d direction[3];
  double length[3];

  explicit Axes(const KvGeMatrix3d& m) : direction{m.getCsXAxis(), m.getCsYAxis(), m.getCsZAxis()} {
    for (int i = 0; i < 3; ++i) length[i] = direction[i].normalizeGetLength();
  }
  double longest() const { return std::max({length[0], length[1], length[2]}); }
  // The triple product is negative if the axes form a left-handed system.
  bool isMirrored() const { return direction[0].crossProduct(direction[1]).dotProduct(direction[2]) < 0; }
  // Compares the cosines between neighbouring axes with the tolerance, so the lengths have no
  // influence. A zero axis fails, as it has no direction.
  bool arePerpendicular(double tol) const {
    for (int i = 0; i < 3; ++i)
      if (!(length[i] > 1e-300) || !(std::fabs(direction[i].dotProduct(direction[(i + 1) % 3])) <= tol)) return false;
    return true;
  }
};

bool areEqual(double a, double b, double tol) { return std::fabs(a - b) <= tol; }

double det3(const KvGeVector3d& x, const KvGeVector3d& y, const KvGeVector3d& z) {
  return x.crossProduct(y).dotProduct(z);
}
} // namespace

// --- scale

bool KvGeScale3d::isProportional(const KvGeTol& tol) const {
  const double x = std::fabs(sx), y = std::fabs(sy), z = std::fabs(sz), t = tol.equalVector();
  return areEqual(x, y, t) && areEqual(y, z, t) && areEqual(z, x, t);
}

bool KvGeScale3d::isEqualTo(const KvGeScale3d& s, const KvGeTol& tol) const {
  const double t = tol.equalVector();
  return areEqual(sx, s.sx, t) && areEqual(sy, s.sy, t) && areEqual(sz, s.sz, t);
}

// Splits the matrix into unit axes, which stay in it, and the returned lengths. Scaling the unit
// axes by these lengths gives the old axes again.
KvGeScale3d KvGeScale3d::removeScale(KvGeMatrix3d& matrix, bool negateX) {
  Axes axes(matrix);
  if (axes.isMirrored()) {
    // Turning one or three axes round changes the handedness; two would not. Direction and length
    // change sign together, so their product stays. Scale (2,3,-4) with negateX gives (-2,3,4),
    // and the matrix keeps a half turn about Y.
    for (int i = 0; i < (negateX ? 1 : 3); ++i) {
      axes.direction[i] = -axes.direction[i];
      axes.length[i] = -axes.length[i];
    }
  }
  for (double& length : axes.length)
    if (std::fabs(length) <= 1e-300) length = 0;
  // Apart from the origin everything is rebuilt, so the last row becomes that of an affine matrix.
  matrix.setCoordSystem(matrix.getCsOrigin(), axes.direction[0], axes.direction[1], axes.direction[2]);
  return {axes.length[0], axes.length[1], axes.length[2]};
}

// --- products and inversion

KvGeMatrix3d KvGeMatrix3d::operator*(const KvGeMatrix3d& right) const {
  KvGeMatrix3d product;
  const int rows = isAffine() && right.isAffine() ? 3 : 4; // the last row of affine matrices stays exact
  for (int r = 0; r < rows; ++r)
    for (int c = 0; c < 4; ++c)
      product[r][c] =
          entry[r][0] * right[0][c] + entry[r][1] * right[1][c] + entry[r][2] * right[2][c] + entry[r][3] * right[3][c];
  return product;
}

double KvGeMatrix3d::det() const {
  const KvGeVector3d x = column(0), y = column(1), z = column(2), t = column(3);
  const double affine = det3(x, y, z);
  if (isAffine()) return affine;
  // Expansion along the last row. Each 3x3 determinant leaves out the column of its factor, and
  // the signs alternate.
  return entry[3][3] * affine - entry[3][2] * det3(x, y, t) + entry[3][1] * det3(x, z, t) - entry[3][0] * det3(y, z, t);
}

// Gaussian elimination with row exchange. A matrix without an inverse is recognised by its pivots, not by the
// determinant, which is tiny for any small scale.
static bool invert(KvGeMatrix3d rest, KvGeMatrix3d& result) {
  // The caller must pass the identity as result: each row operation is applied to both matrices,
  // so that when rest has become the identity, result holds the inverse.
  for (int c = 0; c < 4; ++c) {
    // The largest remaining entry of the column becomes the pivot, which keeps rounding errors
    // small and avoids a zero pivot where another row can serve.
    int best = c;
    for (int r = c + 1; r < 4; ++r)
      if (std::fabs(rest[r][c]) > std::fabs(rest[best][c])) best = r;
    std::swap(rest.entry[c], rest.entry[best]);
    std::swap(result.entry[c], result.entry[best]);
    const double pivot = rest[c][c];
    if (pivot == 0 || !std::isfinite(pivot)) return false;
    for (int i = 0; i < 4; ++i) rest[c][i] /= pivot, result[c][i] /= pivot;
    for (int r = 0; r < 4; ++r) {
      // A copy is needed, because the loop below sets rest[r][c] to 0 before the row is finished.
      const double factor = rest[r][c];
      if (r == c || factor == 0) continue;
      for (int i = 0; i < 4; ++i) rest[r][i] -= factor * rest[c][i], result[r][i] -= factor * result[c][i];
    }
  }
  return true;
}

KvGeMatrix3d KvGeMatrix3d::inverse() const {
  KvGeMatrix3d result;
  if (!::invert(*this, result)) throw KvError(eInvalidInput);
  return result;
}

// By rounding, the determinant of a matrix without an inverse may differ from 0.
bool KvGeMatrix3d::isSingular(const KvGeTol& tol) const {
  KvGeMatrix3d unused;
  // The determinant depends on scale: a uniform scale of 0.001 gives 1e-9, which a tolerance of
  // 1e-8 calls singular although inverse() without a tolerance still succeeds. The negated
  // comparison makes NaN singular.
  return !(std::fabs(det()) > tol.equalPoint()) || !::invert(*this, unused);
}

KvGeMatrix3d KvGeMatrix3d::inverse(const KvGeTol& tol) const {
  if (isSingular(tol)) throw KvError(eInvalidInput);
  return inverse();
}

// --- tests

bool KvGeMatrix3d::isEqualTo(const KvGeMatrix3d& m, const KvGeTol& tol) const {
  return std::equal(&entry[0][0], &entry[0][0] + 16, &m.entry[0][0],
                    [&](double a, double b) { return areEqual(a, b, tol.equalVector()); });
}

bool KvGeMatrix3d::isScaledOrtho(const KvGeTol& tol) const { return Axes(*this).arePerpendicular(tol.equalVector()); }

// The lengths are compared relative to the longest axis, so the overall size does not matter: 1000
// and 999.9 differ by 1e-4. Mirrored matrices pass as well.
bool KvGeMatrix3d::isUniScaledOrtho(const KvGeTol& tol) const {
  const Axes axes(*this);
  const double longest = axes.longest();
  return axes.arePerpendicular(tol.equalVector()) && std::all_of(axes.length, axes.length + 3, [&](double length) {
           return longest - length <= tol.equalVector() * longest;
         });
}

double KvGeMatrix3d::scale() const { return Axes(*this).longest(); }

// --- coordinate systems

KvGeMatrix3d& KvGeMatrix3d::setColumn(unsigned col, const KvGeVector3d& v) {
  // Writes three rows only; the entry in the last row keeps its value.
  for (unsigned row = 0; row < 3; ++row) entry[row][col] = v[row];
  return *this;
}

KvGeMatrix3d& KvGeMatrix3d::setCoordSystem(const KvGePoint3d& origin, const KvGeVector3d& x, const KvGeVector3d& y,
                                           const KvGeVector3d& z) {
  return setToIdentity().setColumn(0, x).setColumn(1, y).setColumn(2, z).setColumn(3, origin.asVector());
}

void KvGeMatrix3d::getCoordSystem(KvGePoint3d& origin, KvGeVector3d& x, KvGeVector3d& y, KvGeVector3d& z) const {
  origin = getCsOrigin();
  x = getCsXAxis();
  y = getCsYAxis();
  z = getCsZAxis();
}

KvGeMatrix3d& KvGeMatrix3d::setToAlignCoordSys(const KvGePoint3d& fromOrigin, const KvGeVector3d& fromX,
                                               const KvGeVector3d& fromY, const KvGeVector3d& fromZ,
                                               const KvGePoint3d& toOrigin, const KvGeVector3d& toX,
                                               const KvGeVector3d& toY, const KvGeVector3d& toZ) {
  // Points go into coordinates of the first system and out through the second. The inversion comes
  // first, so that dependent axes throw before this matrix is changed.
  const KvGeMatrix3d worldToFrom = KvGeMatrix3d().setCoordSystem(fromOrigin, fromX, fromY, fromZ).inverse();
  return setCoordSystem(toOrigin, toX, toY, toZ).postMultBy(worldToFrom);
}

// --- basic transforms

KvGeMatrix3d& KvGeMatrix3d::setToRotation(double angle, const KvGeVector3d& axis, const KvGePoint3d& center) {
  // Takes the vector by value, since rotateBy() changes it in place and the axis constants must
  // stay intact.
  const auto turned = [&](KvGeVector3d v) { return v.rotateBy(angle, axis); };
  return setCoordSystem(KvGePoint3d(KvGePoint3d::kOrigin).rotateBy(angle, axis, center), turned(KvGeVector3d::kXAxis),
                        turned(KvGeVector3d::kYAxis), turned(KvGeVector3d::kZAxis));
}

KvGeMatrix3d& KvGeMatrix3d::setToScaling(const KvGeScale3d& s, const KvGePoint3d& center) {
  // Chosen so that the center stays fixed: for center 10 and factor 2 the translation is -10, and
  // 2 * 10 - 10 is 10 again.
  const KvGePoint3d origin(center.x - s.sx * center.x, center.y - s.sy * center.y, center.z - s.sz * center.z);
  return setCoordSystem(origin, {s.sx, 0, 0}, {0, s.sy, 0}, {0, 0, s.sz});
}

KvGeMatrix3d& KvGeMatrix3d::setToMirroring(const KvGePlane& plane) {
  const KvGeVector3d n = plane.normal();
  // Subtracting the part along the unit normal twice reverses it and keeps the part within the
  // plane. The origin moves likewise by twice its distance: for the plane z = 5 it goes to z = 10.
  const auto mirrored = [&](const KvGeVector3d& v) { return v - n * (2 * v.dotProduct(n)); };
  return setCoordSystem(KvGePoint3d::kOrigin - n * (2 * plane.signedDistanceTo(KvGePoint3d::kOrigin)),
                        mirrored(KvGeVector3d::kXAxis), mirrored(KvGeVector3d::kYAxis), mirrored(KvGeVector3d::kZAxis));
}

KvGeMatrix3d& KvGeMatrix3d::setToPlaneToWorld(const KvGeVector3d& normal) {
  if (normal.isZeroLength(KvGeContext::gZeroTol)) return setToIdentity();
  const KvGeVector3d x = normal.perpVector(), z = normal.normal(KvGeContext::gZeroTol);
  setCoordSystem(KvGePoint3d::kOrigin, x, z.crossProduct(x).normal(), z);
  validateZero(0); // removes negative zeros, so that the Z axis gives exactly the identity
  return *this;
}

KvGeMatrix3d& KvGeMatrix3d::setToPlaneToWorld(const KvGePlane& plane) {
  // The translation must be set last, because building the axes resets it.
  return setToPlaneToWorld(plane.normal()).setTranslation(plane.pointOnPlane().asVector());
}

KvGeMatrix3d& KvGeMatrix3d::setToWorldToPlane(const KvGeVector3d& normal) {
  // The axes are perpendicular unit vectors, so exchanging rows and columns gives the inverse
  // without an elimination.
  setToPlaneToWorld(normal);
  for (int r = 0; r < 3; ++r)
    for (int c = 0; c < r; ++c) std::swap(entry[r][c], entry[c][r]);
  return *this;
}

KvGeMatrix3d& KvGeMatrix3d::setToWorldToPlane(const KvGePlane& plane) {
  setToWorldToPlane(plane.normal());
  // At this point the matrix is a pure rotation. The translation takes the rotated plane point to
  // the origin: for normal Z and a point at z = 5 it is (0,0,-5).
  return setTranslation(-(*this * plane.pointOnPlane().asVector()));
}

// A tolerance of 0 still has an effect: it replaces -0.0 by 0. NaN entries stay.
void KvGeMatrix3d::validateZero(double tol) {
  for (auto& row : entry)
    for (double& value : row)
      if (std::fabs(value) <= tol) value = 0;
}
