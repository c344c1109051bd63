// KvGeTol: the distance up to which two points or two vectors are regarded as equal. All limits are inclusive. This
// header also has the other definitions that the whole layer uses.
#pragma once

#include <cmath>

class KvGeTol {
public:
  constexpr KvGeTol(double both = 1e-10) : m_equalPoint(both), m_equalVector(both) {}
  constexpr KvGeTol(double equalPoint, double equalVector) : m_equalPoint(equalPoint), m_equalVector(equalVector) {}
  constexpr double equalPoint() const { return m_equalPoint; }
  constexpr double equalVector() const { return m_equalVector; }

private:
  double m_equalPoint;
  double m_equalVector;
};

struct KvGeContext {
  static constexpr KvGeTol gTol{1e-10, 1e-10};       // the default tolerance
  static constexpr KvGeTol gZeroTol{1e-300, 1e-300}; // regards only the zero vector as zero
};

namespace KvGe {
enum ErrorCondition : int { kOk = 0, kZeroThis = 1, kZeroArgument = 2 };

// Length of (x, y, z) without overflow or underflow; NaN when a coordinate is.
double lengthOfExtreme(double x, double y, double z);
inline double lengthOf(double x, double y, double z) {
  const double squared = x * x + y * y + z * z;
  if (squared > 1e-280 && squared < 1e280) [[likely]]
    return std::sqrt(squared);
  return lengthOfExtreme(x, y, z);
}
} // namespace KvGe
