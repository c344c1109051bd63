/*
 * Implements lengths, rotations, projections, angles and direction tests for 3D vectors, and
 * rotation for points. Normalising and the length calculation take care of extreme magnitudes, so
 * that very short or long vectors keep a direction. The angle methods build on each other: the
 * unsigned angle comes first, a reference vector then extends it to a full turn, and the angle on
 * a plane is measured from perpVector() of its normal. The 2D methods lift their vectors to z = 0
 * and reuse the 3D code.
 */
#include "Ge/KvGeVector3d.h"
#include "Ge/KvGePlane.h"
#include <algorithm>
#include <numbers>
#include <type_traits>

static_assert(std::is_trivially_copyable_v<KvGePoint2d> && std::is_trivially_copyable_v<KvGeVector2d>);
static_assert(std::is_trivially_copyable_v<KvGePoint3d> && std::is_trivially_copyable_v<KvGeVector3d>);
static_assert(sizeof(KvGePoint2d) == 16 && sizeof(KvGePoint3d) == 24);

namespace {
constexpr double kTwoPi = 2 * std::numbers::pi;

// An almost full turn is 0: angles are stored, and compared with 0 to recognise a plan view.
double lessThanFullTurn(double angle) { return kTwoPi - angle <= 1e-10 ? 0 : angle; }

double largestOf(double x, double y, double z) { return std::max({std::fabs(x), std::fabs(y), std::fabs(z)}); }

// Every vector has a direction, however short it is, except the zero vector.
KvGeVector3d unit(const KvGeVector3d& v) { return v.normal(KvGeContext::gZeroTol); }
bool isZero(const KvGeVector3d& v) { return v.isZeroLength(KvGeContext::gZeroTol); }
} // namespace

double KvGe::lengthOfExtreme(double x, double y, double z) {
  // Tested first, because std::max can pass over a NaN: for (3, NaN, 1) it gives 3.
  if (std::isnan(x) || std::isnan(y) || std::isnan(z)) return NAN;
  const double largest = largestOf(x, y, z);
  // Dividing by zero or by infinity would give NaN below.
  if (largest == 0 || std::isinf(largest)) return largest;
  // Keeps the squares in range. For (3e200, 4e200, 0) they would overflow; divided by 4e200 the
  // length is 1.25, and the result 5e200.
  x /= largest, y /= largest, z /= largest;
  return largest * std::sqrt(x * x + y * y + z * z);
}

double KvGeVector3d::normalizeGetLength(double tol) {
  const double oldLength = length();
  // Returns without changing the vector if it is too short or its length is NaN. The test for 0
  // prevents a division by zero even with a negative tolerance.
  if (!(oldLength > tol) || oldLength == 0) return oldLength;
  double divisor = oldLength;
  if (oldLength < 1e-140 || oldLength > 1e140) { // scaling by a power of two causes no rounding errors
    // Brings the largest component to a magnitude from 1 up to 2, so that the squares no longer
    // overflow or underflow. The caller still gets the length from before.
    const int exponent = std::ilogb(largestOf(x, y, z));
    set(std::scalbn(x, -exponent), std::scalbn(y, -exponent), std::scalbn(z, -exponent));
    divisor = length();
  }
  *this /= divisor;
  return oldLength;
}

KvGeVector3d& KvGeVector3d::rotateBy(double angle, const KvGeVector3d& axis) {
  if (angle == 0 || isZero(axis)) return *this;
  const KvGeVector3d k = unit(axis);
  const double cosine = std::cos(angle);
  // Rodrigues' formula: the part along the axis stays, the rest turns counterclockwise as seen
  // from the tip of the axis. X turned by a quarter about Z gives Y.
  return *this = *this * cosine + k.crossProduct(*this) * std::sin(angle) + k * (k.dotProduct(*this) * (1 - cosine));
}

KvGeVector3d KvGeVector3d::orthoProject(const KvGeVector3d& planeNormal) const {
  const KvGeVector3d n = unit(planeNormal);
  return *this - n * dotProduct(n);
}

KvGeVector3d KvGeVector3d::perpVector() const {
  // The arbitrary axis rule: close to Z the cross product with Z gets too short to be reliable, so
  // Y is used instead. Normal Z gives X, and normal X gives Y. Changing the limit would turn the
  // axes of planes whose normals lie near Z, since setToPlaneToWorld() takes its X axis from here.
  constexpr double kNearZ = 1.0 / 64;
  if (isZero(*this)) return kXAxis;
  const KvGeVector3d n = unit(*this);
  // The cross products (0,1,0) x n and (0,0,1) x n, written out so that no component becomes a negative zero.
  const bool nearZ = std::fabs(n.x) < kNearZ && std::fabs(n.y) < kNearZ;
  const KvGeVector3d x = nearZ ? KvGeVector3d(n.z, 0, 0 - n.x) : KvGeVector3d(0 - n.y, 0 + n.x, 0);
  return unit(x);
}

double KvGeVector3d::angleTo(const KvGeVector3d& other) const {
  if (isZero(*this) || isZero(other)) return 0;
  const KvGeVector3d a = unit(*this), b = unit(other);
  // The arc tangent stays precise near 0 and pi, where an arc cosine loses digits. The result lies
  // between 0 and pi.
  return std::atan2(a.crossProduct(b).length(), a.dotProduct(b));
}

double KvGeVector3d::angleTo(const KvGeVector3d& other, const KvGeVector3d& ref) const {
  const double angle = angleTo(other);
  // A cross product against ref means that the turn goes the other way round. From X to -Y with
  // ref Z, the angle pi/2 becomes 3/2 pi.
  return unit(*this).crossProduct(unit(other)).dotProduct(ref) < 0 ? lessThanFullTurn(kTwoPi - angle) : angle;
}

double KvGeVector3d::angleOnPlane(const KvGePlane& plane) const {
  // Normalised first, so that the rounding errors of a long perpendicular vector are not taken for a direction in the
  // plane.
  const KvGeVector3d projection = unit(*this).orthoProject(plane.normal());
  // A vector perpendicular to the plane has no direction in it and gives 0.
  return projection.isZeroLength() ? 0 : plane.normal().perpVector().angleTo(projection, plane.normal());
}

bool KvGeVector3d::isUnitLength(const KvGeTol& tol) const { return std::fabs(length() - 1) <= tol.equalVector(); }

bool KvGeVector3d::isCodirectionalTo(const KvGeVector3d& v, const KvGeTol& tol) const {
  return !isZeroLength(tol) && !v.isZeroLength(tol) && normal(tol).isEqualTo(v.normal(tol), tol);
}

bool KvGeVector3d::isParallelTo(const KvGeVector3d& v, const KvGeTol& tol, KvGe::ErrorCondition& why) const {
  // Reports just the zero vectors; kOk does not mean that the vectors are parallel, which is what
  // the return value tells.
  why = isZeroLength(tol) ? KvGe::kZeroThis : v.isZeroLength(tol) ? KvGe::kZeroArgument : KvGe::kOk;
  return isParallelTo(v, tol);
}

bool KvGeVector3d::isPerpendicularTo(const KvGeVector3d& v, const KvGeTol& tol) const {
  return !isZeroLength(tol) && !v.isZeroLength(tol) &&
         std::fabs(normal(tol).dotProduct(v.normal(tol))) <= tol.equalVector();
}

KvGePoint3d& KvGePoint3d::rotateBy(double angle, const KvGeVector3d& axis, const KvGePoint3d& base) {
  if (angle == 0 || isZero(axis)) return *this;
  return *this = base + (*this - base).rotateBy(angle, axis);
}

// --- KvGeVector2d follows the same rules, with z = 0

KvGeVector2d& KvGeVector2d::normalize(const KvGeTol& tol) {
  normalizeGetLength(tol.equalVector());
  return *this;
}
double KvGeVector2d::normalizeGetLength(double tol) {
  KvGeVector3d v(*this, 0);
  const double oldLength = v.normalizeGetLength(tol);
  *this = v.convert2d();
  return oldLength;
}
KvGeVector2d& KvGeVector2d::rotateBy(double angle) {
  return *this = KvGeVector3d(*this, 0).rotateBy(angle, KvGeVector3d::kZAxis).convert2d();
}
double KvGeVector2d::angle() const {
  // Measured counterclockwise from X as an angle from 0 to below a full turn, unlike angleTo(),
  // which is signed.
  return KvGeVector3d::kXAxis.angleTo(KvGeVector3d(*this, 0), KvGeVector3d::kZAxis);
}
double KvGeVector2d::angleTo(const KvGeVector2d& other) const {
  const KvGeVector3d a(*this, 0), b(other, 0);
  const double angle = a.angleTo(b);
  // Clockwise turns are negative: from X to -Y is -pi/2. Opposite vectors keep +pi, even if
  // rounding makes the cross product slightly negative.
  return unit(a).crossProduct(unit(b)).z < 0 && angle < std::numbers::pi ? -angle : angle;
}
bool KvGeVector2d::isUnitLength(const KvGeTol& tol) const { return KvGeVector3d(*this, 0).isUnitLength(tol); }
bool KvGeVector2d::isParallelTo(const KvGeVector2d& v, const KvGeTol& tol) const {
  return KvGeVector3d(*this, 0).isParallelTo(KvGeVector3d(v, 0), tol);
}
bool KvGeVector2d::isCodirectionalTo(const KvGeVector2d& v, const KvGeTol& tol) const {
  return KvGeVector3d(*this, 0).isCodirectionalTo(KvGeVector3d(v, 0), tol);
}
bool KvGeVector2d::isPerpendicularTo(const KvGeVector2d& v, const KvGeTol& tol) const {
  return KvGeVector3d(*this, 0).isPerpendicularTo(KvGeVector3d(v, 0), tol);
}
