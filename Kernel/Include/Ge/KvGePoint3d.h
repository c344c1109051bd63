// KvGePoint3d: a point in space. operator== compares within KvGeContext::gTol.
#pragma once

#include "KvGeVector3d.h"

class KvGePoint3d {
public:
  double x = 0, y = 0, z = 0;

  static const KvGePoint3d kOrigin;

  constexpr KvGePoint3d() = default;
  constexpr KvGePoint3d(double xx, double yy, double zz) : x(xx), y(yy), z(zz) {}
  constexpr KvGePoint3d(const KvGePoint2d& p, double zz) : x(p.x), y(p.y), z(zz) {}
  constexpr KvGePoint3d& set(double xx, double yy, double zz) { return *this = KvGePoint3d(xx, yy, zz); }
  constexpr double operator[](unsigned i) const { return i == 0 ? x : i == 1 ? y : z; }
  constexpr double& operator[](unsigned i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr KvGeVector3d asVector() const { return {x, y, z}; }
  constexpr KvGePoint2d convert2d() const { return {x, y}; } // drops z

  constexpr KvGeVector3d operator-(const KvGePoint3d& p) const { return {x - p.x, y - p.y, z - p.z}; }
  constexpr KvGePoint3d operator+(const KvGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
  constexpr KvGePoint3d operator-(const KvGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
  constexpr KvGePoint3d operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  constexpr KvGePoint3d& operator+=(const KvGeVector3d& v) { return *this = *this + v; }
  constexpr KvGePoint3d& operator-=(const KvGeVector3d& v) { return *this = *this - v; }

  inline KvGePoint3d& transformBy(const KvGeMatrix3d& matrix); // see KvGeMatrix3d.h
  KvGePoint3d& rotateBy(double angle, const KvGeVector3d& axis, const KvGePoint3d& base = kOrigin);

  double distanceTo(const KvGePoint3d& p) const { return (*this - p).length(); }
  constexpr double distanceSqrdTo(const KvGePoint3d& p) const { return (*this - p).lengthSqrd(); }
  bool isEqualTo(const KvGePoint3d& p, const KvGeTol& tol = KvGeContext::gTol) const {
    return distanceTo(p) <= tol.equalPoint();
  }
  bool operator==(const KvGePoint3d& p) const { return isEqualTo(p); }
};

inline constexpr KvGePoint3d KvGePoint3d::kOrigin{0, 0, 0};
constexpr KvGePoint3d KvGeVector3d::asPoint() const { return {x, y, z}; }
