// KvGePoint2d: a point in the plane. operator== compares within KvGeContext::gTol.
#pragma once

#include "KvGeVector2d.h"

class KvGePoint2d {
public:
  double x = 0, y = 0;

  static const KvGePoint2d kOrigin;

  constexpr KvGePoint2d() = default;
  constexpr KvGePoint2d(double xx, double yy) : x(xx), y(yy) {}
  constexpr KvGePoint2d& set(double xx, double yy) { return *this = KvGePoint2d(xx, yy); }
  constexpr double operator[](unsigned i) const { return i == 0 ? x : y; }
  constexpr double& operator[](unsigned i) { return i == 0 ? x : y; }
  constexpr KvGeVector2d asVector() const { return {x, y}; }

  constexpr KvGeVector2d operator-(const KvGePoint2d& p) const { return {x - p.x, y - p.y}; }
  constexpr KvGePoint2d operator+(const KvGeVector2d& v) const { return {x + v.x, y + v.y}; }
  constexpr KvGePoint2d operator-(const KvGeVector2d& v) const { return {x - v.x, y - v.y}; }
  constexpr KvGePoint2d operator*(double factor) const { return {x * factor, y * factor}; }
  constexpr KvGePoint2d& operator+=(const KvGeVector2d& v) { return *this = *this + v; }
  constexpr KvGePoint2d& operator-=(const KvGeVector2d& v) { return *this = *this - v; }

  double distanceTo(const KvGePoint2d& p) const { return (*this - p).length(); }
  constexpr double distanceSqrdTo(const KvGePoint2d& p) const { return (*this - p).lengthSqrd(); }
  bool isEqualTo(const KvGePoint2d& p, const KvGeTol& tol = KvGeContext::gTol) const {
    return distanceTo(p) <= tol.equalPoint();
  }
  bool operator==(const KvGePoint2d& p) const { return isEqualTo(p); }
};

inline constexpr KvGePoint2d KvGePoint2d::kOrigin{0, 0};
constexpr KvGePoint2d KvGeVector2d::asPoint() const { return {x, y}; }
