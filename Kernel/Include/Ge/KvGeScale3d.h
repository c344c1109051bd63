// KvGeScale3d: scale factors along X, Y and Z.
#pragma once

#include "KvGeTol.h"

class KvGeMatrix3d;

class KvGeScale3d {
public:
  double sx = 1, sy = 1, sz = 1;

  static const KvGeScale3d kIdentity; // 1, 1, 1

  constexpr KvGeScale3d() = default;
  constexpr KvGeScale3d(double x, double y, double z) : sx(x), sy(y), sz(z) {}
  constexpr KvGeScale3d& set(double x, double y, double z) { return *this = KvGeScale3d(x, y, z); }
  constexpr KvGeScale3d operator*(double factor) const { return {sx * factor, sy * factor, sz * factor}; }
  constexpr KvGeScale3d inverse() const { return {1 / sx, 1 / sy, 1 / sz}; } // infinite for a zero factor

  bool isProportional(const KvGeTol& tol = KvGeContext::gTol) const; // equal factors, whatever their signs
  bool isEqualTo(const KvGeScale3d& s, const KvGeTol& tol = KvGeContext::gTol) const;
  bool operator==(const KvGeScale3d& s) const { return isEqualTo(s); }

  // Removes the scale from the matrix and returns it, so that a rotation and the translation remain. A mirrored matrix
  // gives three negative factors, or with `negateX` only a negative X factor. An axis of length zero is not changed and
  // gives 0.
  static KvGeScale3d removeScale(KvGeMatrix3d& matrix, bool negateX = false);
};

inline constexpr KvGeScale3d KvGeScale3d::kIdentity{1, 1, 1};
