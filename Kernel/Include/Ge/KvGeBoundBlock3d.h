// KvGeBoundBlock3d: a block that encloses geometry. It is either a box parallel to the axes, or a parallelepiped that
// is rotated and sheared by transforms.
#pragma once

#include "KvGeExtents3d.h"

class KvGeBoundBlock3d {
public:
  KvGeBoundBlock3d() = default; // an empty box
  KvGeBoundBlock3d(const KvGePoint3d& p1, const KvGePoint3d& p2) { set(p1, p2); }
  KvGeBoundBlock3d& set(const KvGePoint3d& p1, const KvGePoint3d& p2); // the box between two opposite corners
  KvGeBoundBlock3d& set(const KvGePoint3d& base, const KvGeVector3d& dir1, const KvGeVector3d& dir2,
                        const KvGeVector3d& dir3); // a parallelepiped

  // For a box, returns its minimum corner and its edges along X, Y and Z, which are zero where it is flat.
  void get(KvGePoint3d& base, KvGeVector3d& dir1, KvGeVector3d& dir2, KvGeVector3d& dir3) const;
  KvGePoint3d minPoint() const { return m_box.minPoint(); }
  KvGePoint3d maxPoint() const { return m_box.maxPoint(); }
  KvGePoint3d center() const { return m_box.center(); }
  bool isEmpty() const { return !m_box.isValidExtents(); }

  bool isBox() const { return m_isBox; }
  // true: changes to the box around the block; false: to a parallelepiped of the same shape.
  KvGeBoundBlock3d& setToBox(bool box);

  // A parallelepiped grows along its own edges. A flat one takes the shape of the box around itself and the point, but
  // stays a parallelepiped.
  KvGeBoundBlock3d& extend(const KvGePoint3d& p);
  KvGeBoundBlock3d& transformBy(const KvGeMatrix3d& matrix);
  KvGeBoundBlock3d& scaleBy(double factor, const KvGePoint3d& center);

private:
  void setShapeFromBox();
  bool extendAlongDirections(const KvGePoint3d& p);

  KvGeExtents3d m_box; // always the box around the block
  KvGePoint3d m_base;  // the shape of a parallelepiped
  KvGeVector3d m_dir[3];
  bool m_isBox = true;
};
