// KvGeVector2d: a vector in the plane. The tests follow the same rules as those of KvGeVector3d.
#pragma once

#include "KvGeTol.h"

class KvGePoint2d;

class KvGeVector2d {
public:
  double x = 0, y = 0;

  static const KvGeVector2d kIdentity; // the zero vector
  static const KvGeVector2d kXAxis, kYAxis;

  constexpr KvGeVector2d() = default;
  constexpr KvGeVector2d(double xx, double yy) : x(xx), y(yy) {}
  constexpr KvGeVector2d& set(double xx, double yy) { return *this = KvGeVector2d(xx, yy); }
  constexpr double operator[](unsigned i) const { return i == 0 ? x : y; }
  constexpr double& operator[](unsigned i) { return i == 0 ? x : y; }
  constexpr KvGePoint2d asPoint() const;

  // --- algebra
  constexpr KvGeVector2d operator-() const { return {-x, -y}; }
  constexpr KvGeVector2d operator+(const KvGeVector2d& v) const { return {x + v.x, y + v.y}; }
  constexpr KvGeVector2d operator-(const KvGeVector2d& v) const { return {x - v.x, y - v.y}; }
  constexpr KvGeVector2d operator*(double factor) const { return {x * factor, y * factor}; }
  constexpr KvGeVector2d operator/(double divisor) const { return {x / divisor, y / divisor}; }
  constexpr KvGeVector2d& operator+=(const KvGeVector2d& v) { return *this = *this + v; }
  constexpr KvGeVector2d& operator-=(const KvGeVector2d& v) { return *this = *this - v; }
  constexpr KvGeVector2d& operator*=(double factor) { return *this = *this * factor; }
  constexpr KvGeVector2d& operator/=(double divisor) { return *this = *this / divisor; }
  constexpr double dotProduct(const KvGeVector2d& v) const { return x * v.x + y * v.y; }
  constexpr KvGeVector2d perpVector() const { return {-y, x}; }
  KvGeVector2d& rotateBy(double angle); // counter-clockwise

  // --- length; a vector that is zero within the tolerance is not changed
  double length() const { return KvGe::lengthOf(x, y, 0); }
  constexpr double lengthSqrd() const { return dotProduct(*this); }
  KvGeVector2d normal(const KvGeTol& tol = KvGeContext::gTol) const { return KvGeVector2d(*this).normalize(tol); }
  KvGeVector2d& normalize(const KvGeTol& tol = KvGeContext::gTol);
  double normalizeGetLength(double tol = 1e-300); // returns the old length

  // --- angles; 0 for a zero vector
  double angle() const;                            // from the X axis, 0 <= a < 2 pi
  double angleTo(const KvGeVector2d& other) const; // from this vector to the other, -pi < a <= pi

  // --- tests
  bool isZeroLength(const KvGeTol& tol = KvGeContext::gTol) const { return length() <= tol.equalVector(); }
  bool isUnitLength(const KvGeTol& tol = KvGeContext::gTol) const;
  bool isEqualTo(const KvGeVector2d& v, const KvGeTol& tol = KvGeContext::gTol) const {
    return (*this - v).isZeroLength(tol);
  }
  bool isParallelTo(const KvGeVector2d& v, const KvGeTol& tol = KvGeContext::gTol) const;
  bool isCodirectionalTo(const KvGeVector2d& v, const KvGeTol& tol = KvGeContext::gTol) const;
  bool isPerpendicularTo(const KvGeVector2d& v, const KvGeTol& tol = KvGeContext::gTol) const;
  bool operator==(const KvGeVector2d& v) const { return isEqualTo(v); }
};

inline constexpr KvGeVector2d KvGeVector2d::kIdentity{0, 0};
inline constexpr KvGeVector2d KvGeVector2d::kXAxis{1, 0};
inline constexpr KvGeVector2d KvGeVector2d::kYAxis{0, 1};

#include "KvGePoint2d.h"
