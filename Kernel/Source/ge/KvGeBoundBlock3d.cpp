/*
 * Holds a bounding volume in one of two forms: a box parallel to the world axes, or a
 * parallelepiped spanned by three edge vectors from a base point. Both forms keep m_box current,
 * whereas m_base and m_dir count only while m_isBox is false and may be stale otherwise. Growing
 * or transforming a skew block ends in set() or setShapeFromBox(), which bring the two
 * descriptions back in line.
 */
#include "Ge/KvGeBoundBlock3d.h"
#include "Ge/KvGeMatrix3d.h"
#include <algorithm>
#include <type_traits>

static_assert(std::is_trivially_copyable_v<KvGeBoundBlock3d>);

KvGeBoundBlock3d& KvGeBoundBlock3d::set(const KvGePoint3d& p1, const KvGePoint3d& p2) {
  m_isBox = true;
  m_box.set({std::min(p1.x, p2.x), std::min(p1.y, p2.y), std::min(p1.z, p2.z)},
            {std::max(p1.x, p2.x), std::max(p1.y, p2.y), std::max(p1.z, p2.z)});
  return *this;
}

KvGeBoundBlock3d& KvGeBoundBlock3d::set(const KvGePoint3d& base, const KvGeVector3d& dir1, const KvGeVector3d& dir2,
                                        const KvGeVector3d& dir3) {
  m_isBox = false;
  m_base = base;
  m_dir[0] = dir1;
  m_dir[1] = dir2;
  m_dir[2] = dir3;
  m_box.set(base, base);
  for (const KvGeVector3d& dir : m_dir) m_box.expandBy(dir);
  return *this;
}

void KvGeBoundBlock3d::get(KvGePoint3d& base, KvGeVector3d& dir1, KvGeVector3d& dir2, KvGeVector3d& dir3) const {
  // The edges of a box are derived on a copy, since a const method must not touch the stale
  // members.
  KvGeBoundBlock3d shape(*this);
  if (m_isBox) shape.setShapeFromBox();
  base = shape.m_base;
  dir1 = shape.m_dir[0];
  dir2 = shape.m_dir[1];
  dir3 = shape.m_dir[2];
}

void KvGeBoundBlock3d::setShapeFromBox() {
  const KvGeVector3d size = maxPoint() - minPoint();
  m_base = minPoint();
  m_dir[0].set(size.x, 0, 0);
  m_dir[1].set(0, size.y, 0);
  m_dir[2].set(0, 0, size.z);
}

KvGeBoundBlock3d& KvGeBoundBlock3d::setToBox(bool box) {
  // Edges are needed only when leaving the box form. In the other direction m_box already encloses
  // the skew shape, whose edges are then ignored.
  if (m_isBox && !box) setShapeFromBox();
  m_isBox = box;
  return *this;
}

KvGeBoundBlock3d& KvGeBoundBlock3d::extend(const KvGePoint3d& p) {
  // If the point cannot be expressed along the edges, m_box grows instead and the block takes over
  // its axis-parallel edges, losing the skew.
  if (!m_isBox && extendAlongDirections(p)) return *this;
  m_box.addPoint(p);
  if (!m_isBox) setShapeFromBox();
  return *this;
}

bool KvGeBoundBlock3d::extendAlongDirections(const KvGePoint3d& p) {
  if (isEmpty()) return false;
  KvGeVector3d unit[3];
  for (int i = 0; i < 3; ++i) {
    if (m_dir[i].isZeroLength()) return false;
    unit[i] = m_dir[i].normal();
  }
  const KvGeMatrix3d axes = KvGeMatrix3d().setCoordSystem(m_base, unit[0], unit[1], unit[2]);
  if (axes.isSingular()) return false;
  const KvGeVector3d along = (axes.inverse() * p).asVector();
  KvGePoint3d base = m_base;
  KvGeVector3d dir[3];
  for (int i = 0; i < 3; ++i) {
    // With an edge of length 10, a point at -2 moves the base back by 2 and gives length 12; a
    // point at 13 keeps the base and gives length 13.
    const double low = std::min(along[i], 0.0), high = std::max(along[i], m_dir[i].length());
    base += unit[i] * low;
    dir[i] = unit[i] * (high - low);
  }
  set(base, dir[0], dir[1], dir[2]);
  return true;
}

KvGeBoundBlock3d& KvGeBoundBlock3d::transformBy(const KvGeMatrix3d& matrix) {
  if (isEmpty()) return *this;
  if (!m_isBox) return set(matrix * m_base, matrix * m_dir[0], matrix * m_dir[1], matrix * m_dir[2]);
  m_box.transformBy(matrix);
  return *this;
}

KvGeBoundBlock3d& KvGeBoundBlock3d::scaleBy(double factor, const KvGePoint3d& center) {
  return transformBy(KvGeMatrix3d::scaling(factor, center));
}
