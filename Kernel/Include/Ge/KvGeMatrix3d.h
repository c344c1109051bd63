// KvGeMatrix3d: a transformation matrix. Points are column vectors: p' = M * p, A * B applies B first, and column 3 is
// the translation. Files store the entries row by row.
#pragma once

#include "KvGePoint3d.h"
#include "KvGeScale3d.h"

class KvGeMatrix3d {
public:
  double entry[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

  static const KvGeMatrix3d kIdentity;

  constexpr const double* operator[](unsigned row) const { return entry[row]; }
  constexpr double* operator[](unsigned row) { return entry[row]; }
  constexpr double operator()(unsigned row, unsigned col) const { return entry[row][col]; }
  constexpr double& operator()(unsigned row, unsigned col) { return entry[row][col]; }
  constexpr KvGeMatrix3d& setToIdentity() { return *this = KvGeMatrix3d(); }

  // --- products
  KvGeMatrix3d operator*(const KvGeMatrix3d& right) const;
  KvGeMatrix3d& operator*=(const KvGeMatrix3d& right) { return *this = *this * right; }
  KvGeMatrix3d& postMultBy(const KvGeMatrix3d& right) { return *this = *this * right; }
  KvGePoint3d operator*(const KvGePoint3d& p) const { // a projective matrix divides by w, unless w is 0
    const KvGePoint3d q = (*this * p.asVector()).asPoint() + translation();
    if (isAffine()) [[likely]]
      return q;
    const double w = entry[3][0] * p.x + entry[3][1] * p.y + entry[3][2] * p.z + entry[3][3];
    return w == 0 ? q : KvGePoint3d(q.x / w, q.y / w, q.z / w);
  }
  constexpr KvGeVector3d operator*(const KvGeVector3d& v) const { // without the translation
    return {entry[0][0] * v.x + entry[0][1] * v.y + entry[0][2] * v.z,
            entry[1][0] * v.x + entry[1][1] * v.y + entry[1][2] * v.z,
            entry[2][0] * v.x + entry[2][1] * v.y + entry[2][2] * v.z};
  }

  // --- inversion. Throws eInvalidInput if the matrix has no inverse, but not because its scale is very small.
  double det() const;
  // True if the determinant is within equalPoint of 0 or NaN, or if inverse() would throw.
  bool isSingular(const KvGeTol& tol = KvGeContext::gTol) const;
  KvGeMatrix3d inverse() const;
  KvGeMatrix3d inverse(const KvGeTol& tol) const; // also throws if isSingular(tol)
  KvGeMatrix3d& invert() { return *this = inverse(); }

  // --- tests
  constexpr bool isAffine() const { // the last row is 0, 0, 0, 1
    return entry[3][0] == 0 && entry[3][1] == 0 && entry[3][2] == 0 && entry[3][3] == 1;
  }
  bool isEqualTo(const KvGeMatrix3d& m, const KvGeTol& tol = KvGeContext::gTol) const;
  bool operator==(const KvGeMatrix3d& m) const { return isEqualTo(m); }
  bool isScaledOrtho(const KvGeTol& tol = KvGeContext::gTol) const;    // perpendicular axes; may be mirrored
  bool isUniScaledOrtho(const KvGeTol& tol = KvGeContext::gTol) const; // and of equal length
  double scale() const;                                                // length of the longest axis

  // --- coordinate systems. The axes are stored and returned unchanged, even if they are scaled or skewed.
  KvGeMatrix3d& setCoordSystem(const KvGePoint3d& origin, const KvGeVector3d& x, const KvGeVector3d& y,
                               const KvGeVector3d& z);
  void getCoordSystem(KvGePoint3d& origin, KvGeVector3d& x, KvGeVector3d& y, KvGeVector3d& z) const;
  constexpr KvGePoint3d getCsOrigin() const { return translation().asPoint(); }
  constexpr KvGeVector3d getCsXAxis() const { return column(0); }
  constexpr KvGeVector3d getCsYAxis() const { return column(1); }
  constexpr KvGeVector3d getCsZAxis() const { return column(2); }
  // Maps fromOrigin to toOrigin and each "from" axis to its "to" axis. Throws eInvalidInput if the "from" axes lie in a
  // plane.
  KvGeMatrix3d& setToAlignCoordSys(const KvGePoint3d& fromOrigin, const KvGeVector3d& fromX, const KvGeVector3d& fromY,
                                   const KvGeVector3d& fromZ, const KvGePoint3d& toOrigin, const KvGeVector3d& toX,
                                   const KvGeVector3d& toY, const KvGeVector3d& toZ);
  KvGeMatrix3d& setTranslation(const KvGeVector3d& v) { return setColumn(3, v); } // changes nothing else
  constexpr KvGeVector3d translation() const { return column(3); }

  // --- basic transforms. Each of these functions replaces the whole matrix, and has a static counterpart that returns
  // a new one.
  KvGeMatrix3d& setToTranslation(const KvGeVector3d& v) { return setToIdentity().setTranslation(v); }
  KvGeMatrix3d& setToRotation(double angle, const KvGeVector3d& axis, const KvGePoint3d& center = KvGePoint3d::kOrigin);
  KvGeMatrix3d& setToScaling(const KvGeScale3d& factors, const KvGePoint3d& center = KvGePoint3d::kOrigin);
  KvGeMatrix3d& setToScaling(double factor, const KvGePoint3d& center = KvGePoint3d::kOrigin) {
    return setToScaling(KvGeScale3d(factor, factor, factor), center);
  }
  KvGeMatrix3d& setToMirroring(const KvGePoint3d& center) { return setToScaling(-1, center); }
  KvGeMatrix3d& setToMirroring(const KvGePlane& plane);
  // Transforms between world coordinates and the object coordinates (OCS) of a plane, whose X axis is the perpVector()
  // of the normal. The normal may have any length; a zero vector gives the identity.
  KvGeMatrix3d& setToPlaneToWorld(const KvGeVector3d& normal);
  KvGeMatrix3d& setToPlaneToWorld(const KvGePlane& plane); // with the plane's point as origin
  KvGeMatrix3d& setToWorldToPlane(const KvGeVector3d& normal);
  KvGeMatrix3d& setToWorldToPlane(const KvGePlane& plane);

  static KvGeMatrix3d translation(const KvGeVector3d& v) { return KvGeMatrix3d().setToTranslation(v); }
  static KvGeMatrix3d rotation(double angle, const KvGeVector3d& axis,
                               const KvGePoint3d& center = KvGePoint3d::kOrigin) {
    return KvGeMatrix3d().setToRotation(angle, axis, center);
  }
  static KvGeMatrix3d scaling(double factor, const KvGePoint3d& center = KvGePoint3d::kOrigin) {
    return KvGeMatrix3d().setToScaling(factor, center);
  }
  static KvGeMatrix3d scaling(const KvGeScale3d& factors, const KvGePoint3d& center = KvGePoint3d::kOrigin) {
    return KvGeMatrix3d().setToScaling(factors, center);
  }
  static KvGeMatrix3d mirroring(const KvGePoint3d& center) { return KvGeMatrix3d().setToMirroring(center); }
  static KvGeMatrix3d mirroring(const KvGePlane& plane) { return KvGeMatrix3d().setToMirroring(plane); }
  static KvGeMatrix3d planeToWorld(const KvGeVector3d& normal) { return KvGeMatrix3d().setToPlaneToWorld(normal); }
  static KvGeMatrix3d planeToWorld(const KvGePlane& plane) { return KvGeMatrix3d().setToPlaneToWorld(plane); }
  static KvGeMatrix3d worldToPlane(const KvGeVector3d& normal) { return KvGeMatrix3d().setToWorldToPlane(normal); }
  static KvGeMatrix3d worldToPlane(const KvGePlane& plane) { return KvGeMatrix3d().setToWorldToPlane(plane); }

  void validateZero(double tol); // entries within tol of 0 become 0

private:
  constexpr KvGeVector3d column(unsigned col) const { return {entry[0][col], entry[1][col], entry[2][col]}; }
  KvGeMatrix3d& setColumn(unsigned col, const KvGeVector3d& v);
};

inline constexpr KvGeMatrix3d KvGeMatrix3d::kIdentity{};
inline KvGePoint3d& KvGePoint3d::transformBy(const KvGeMatrix3d& matrix) { return *this = matrix * *this; }
inline KvGeVector3d& KvGeVector3d::transformBy(const KvGeMatrix3d& matrix) { return *this = matrix * *this; }
