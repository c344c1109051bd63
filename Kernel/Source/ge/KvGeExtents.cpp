#include "Ge/KvGeExtents2d.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include <type_traits>

static_assert(std::is_trivially_copyable_v<KvGeExtents2d> && std::is_trivially_copyable_v<KvGeExtents3d>);

namespace {
template<class Extents, class Point, unsigned N> Extents boxOfCorners(const Extents& box, const KvGeMatrix3d& matrix) {
  Extents result;
  for (unsigned corner = 0; corner < 1u << N; ++corner) {
    KvGePoint3d p;
    for (unsigned i = 0; i < N; ++i) p[i] = corner >> i & 1 ? box.maxPoint()[i] : box.minPoint()[i];
    p.transformBy(matrix);
    Point q;
    for (unsigned i = 0; i < N; ++i) q[i] = p[i];
    result.addPoint(q);
  }
  return result;
}
} // namespace

template<class Point, class Vector, unsigned N>
void KvGeExtents<Point, Vector, N>::transformBy(const KvGeMatrix3d& matrix) {
  if (!isValidExtents()) return;
  if (!matrix.isAffine()) {
    *this = boxOfCorners<KvGeExtents, Point, N>(*this, matrix);
    return;
  }
  // Calculates the minimum and maximum row by row. The depth of a view without clip planes is +-1e300, so that products
  // may be infinite: zero entries are skipped, since they would turn these into NaN.
  Point low, high;
  for (unsigned r = 0; r < N; ++r) {
    low[r] = high[r] = matrix(r, 3);
    for (unsigned c = 0; c < N; ++c) {
      const double factor = matrix(r, c);
      if (factor == 0) continue;
      low[r] += factor * (factor > 0 ? m_min[c] : m_max[c]);
      high[r] += factor * (factor > 0 ? m_max[c] : m_min[c]);
    }
  }
  set(low, high);
}

template class KvGeExtents<KvGePoint2d, KvGeVector2d, 2>;
template class KvGeExtents<KvGePoint3d, KvGeVector3d, 3>;
