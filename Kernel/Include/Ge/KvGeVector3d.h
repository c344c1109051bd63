// KvGeVector3d: a vector in space. Angles are in radians, counter-clockwise if the axis points at the observer.
#pragma once

#include "KvGeVector2d.h"

class KvGeMatrix3d;
class KvGePlane;
class KvGePoint3d;

class KvGeVector3d {
public:
  double x = 0, y = 0, z = 0;

  static const KvGeVector3d kIdentity; // the zero vector
  static const KvGeVector3d kXAxis, kYAxis, kZAxis;

  constexpr KvGeVector3d() = default;
  constexpr KvGeVector3d(double xx, double yy, double zz) : x(xx), y(yy), z(zz) {}
  constexpr KvGeVector3d(const KvGeVector2d& v, double zz) : x(v.x), y(v.y), z(zz) {}
  constexpr KvGeVector3d& set(double xx, double yy, double zz) { return *this = KvGeVector3d(xx, yy, zz); }
  constexpr double operator[](unsigned i) const { return i == 0 ? x : i == 1 ? y : z; }
  constexpr double& operator[](unsigned i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr KvGePoint3d asPoint() const;
  constexpr KvGeVector2d convert2d() const { return {x, y}; } // drops z

  // --- algebra
  constexpr KvGeVector3d operator-() const { return {-x, -y, -z}; }
  constexpr KvGeVector3d operator+(const KvGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
  constexpr KvGeVector3d operator-(const KvGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
  constexpr KvGeVector3d operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  constexpr KvGeVector3d operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }
  constexpr KvGeVector3d& operator+=(const KvGeVector3d& v) { return *this = *this + v; }
  constexpr KvGeVector3d& operator-=(const KvGeVector3d& v) { return *this = *this - v; }
  constexpr KvGeVector3d& operator*=(double factor) { return *this = *this * factor; }
  constexpr KvGeVector3d& operator/=(double divisor) { return *this = *this / divisor; }
  constexpr double dotProduct(const KvGeVector3d& v) const { return x * v.x + y * v.y + z * v.z; }
  constexpr KvGeVector3d crossProduct(const KvGeVector3d& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }

  // --- length; a vector that is zero within the tolerance is not changed
  double length() const { return KvGe::lengthOf(x, y, z); }
  constexpr double lengthSqrd() const { return dotProduct(*this); }
  KvGeVector3d normal(const KvGeTol& tol = KvGeContext::gTol) const { return KvGeVector3d(*this).normalize(tol); }
  KvGeVector3d& normalize(const KvGeTol& tol = KvGeContext::gTol) {
    normalizeGetLength(tol.equalVector());
    return *this;
  }
  double normalizeGetLength(double tol = 1e-300); // returns the old length

  // --- rotating and projecting; a zero axis or normal changes nothing
  KvGeVector3d& rotateBy(double angle, const KvGeVector3d& axis);
  inline KvGeVector3d& transformBy(const KvGeMatrix3d& matrix); // without the translation; see KvGeMatrix3d.h
  KvGeVector3d orthoProject(const KvGeVector3d& planeNormal) const;
  // Returns the X axis, of unit length, of the plane with this normal. Files store planar entities relative to it, so
  // all code must use this function for it. A zero vector returns the X axis.
  KvGeVector3d perpVector() const;

  // --- angles; 0 for a zero vector
  double angleTo(const KvGeVector3d& other) const;                          // 0 <= a <= pi
  double angleTo(const KvGeVector3d& other, const KvGeVector3d& ref) const; // rotation about ref, 0 <= a < 2 pi
  double angleOnPlane(const KvGePlane& plane) const; // of the projection, from the plane's X axis, 0 <= a < 2 pi

  // --- tests; a zero vector is neither parallel nor perpendicular nor codirectional to anything, and a NaN makes
  // every test false
  bool isZeroLength(const KvGeTol& tol = KvGeContext::gTol) const { return length() <= tol.equalVector(); }
  bool isUnitLength(const KvGeTol& tol = KvGeContext::gTol) const;
  bool isEqualTo(const KvGeVector3d& v, const KvGeTol& tol = KvGeContext::gTol) const {
    return (*this - v).isZeroLength(tol);
  }
  bool isParallelTo(const KvGeVector3d& v, const KvGeTol& tol = KvGeContext::gTol) const {
    return isCodirectionalTo(v, tol) || isCodirectionalTo(-v, tol);
  }
  // `why` receives which of the two vectors is zero, or kOk.
  bool isParallelTo(const KvGeVector3d& v, const KvGeTol& tol, KvGe::ErrorCondition& why) const;
  bool isCodirectionalTo(const KvGeVector3d& v, const KvGeTol& tol = KvGeContext::gTol) const;
  bool isPerpendicularTo(const KvGeVector3d& v, const KvGeTol& tol = KvGeContext::gTol) const;
  bool operator==(const KvGeVector3d& v) const { return isEqualTo(v); }
};

inline constexpr KvGeVector3d KvGeVector3d::kIdentity{0, 0, 0};
inline constexpr KvGeVector3d KvGeVector3d::kXAxis{1, 0, 0};
inline constexpr KvGeVector3d KvGeVector3d::kYAxis{0, 1, 0};
inline constexpr KvGeVector3d KvGeVector3d::kZAxis{0, 0, 1};

#include "KvGePoint3d.h"
