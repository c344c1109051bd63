// KvStoredCamera: a camera as drawings store it, with functions that return the values needed for drawing.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePoint2d.h"

struct KvStoredCamera {
  static KvStoredCamera of(const KvGePoint3d& middle, const KvGeVector3d& direction, const KvGeVector3d& upVector,
                           const KvGeVector2d& offset);
  KvGeVector3d upVector() const;
  KvGePoint3d middle() const;      // the centre of the view, in world coordinates
  KvGeMatrix3d eyeToWorld() const; // its origin is the centre of the view

  KvGePoint3d target;
  KvGePoint2d center; // the centre of the view, relative to the target
  KvGeVector3d direction;
  double twist;
};
