// KvGeExtents: the common template of KvGeExtents2d and KvGeExtents3d, a box parallel to the axes. An empty box has the
// minimum 1e20 and the maximum -1e20; files store these values, too.
#pragma once

#include "KvGeTol.h"

class KvGeMatrix3d;

template<class Point, class Vector, unsigned N> class KvGeExtents {
public:
  constexpr KvGeExtents() {
    for (unsigned i = 0; i < N; ++i) m_min[i] = 1e20, m_max[i] = -1e20;
  }
  constexpr KvGeExtents(const Point& min, const Point& max) : m_min(min), m_max(max) {} // stored as given
  constexpr void set(const Point& min, const Point& max) { *this = KvGeExtents(min, max); }

  constexpr const Point& minPoint() const { return m_min; }
  constexpr const Point& maxPoint() const { return m_max; }
  constexpr Point center() const { return m_min * 0.5 + (m_max * 0.5).asVector(); }
  constexpr bool isValidExtents() const { // not empty; a single point is valid
    for (unsigned i = 0; i < N; ++i)
      if (!(m_min[i] <= m_max[i])) return false;
    return true;
  }

  // --- growing
  constexpr void addPoint(const Point& p) {
    if (!isValidExtents()) return set(p, p);
    for (unsigned i = 0; i < N; ++i) {
      if (p[i] < m_min[i]) m_min[i] = p[i];
      if (p[i] > m_max[i]) m_max[i] = p[i];
    }
  }
  template<class Points> constexpr void addPoints(const Points& points) {
    for (const Point& p : points) addPoint(p);
  }
  constexpr void addExt(const KvGeExtents& box) { // an empty box adds nothing
    if (!box.isValidExtents()) return;
    addPoint(box.m_min);
    addPoint(box.m_max);
  }
  // Adds the box moved by v. An empty box stays empty, also when it is transformed.
  constexpr void expandBy(const Vector& v) { addExt(KvGeExtents(m_min + v, m_max + v)); }
  void transformBy(const KvGeMatrix3d& matrix); // the smallest box around the transformed box

  // --- tests; touching boxes are not disjoint
  constexpr bool contains(const Point& p, const KvGeTol& tol = KvGeContext::gTol) const {
    for (unsigned i = 0; i < N; ++i)
      if (!(m_min[i] - tol.equalPoint() <= p[i] && p[i] <= m_max[i] + tol.equalPoint())) return false;
    return true;
  }
  constexpr bool contains(const KvGeExtents& box, const KvGeTol& tol = KvGeContext::gTol) const {
    return contains(box.m_min, tol) && contains(box.m_max, tol);
  }
  constexpr bool isDisjoint(const KvGeExtents& box, const KvGeTol& tol = KvGeContext::gTol) const {
    for (unsigned i = 0; i < N; ++i)
      if (box.m_min[i] - tol.equalPoint() > m_max[i] || m_min[i] > box.m_max[i] + tol.equalPoint()) return true;
    return false;
  }

private:
  Point m_min, m_max;
};
