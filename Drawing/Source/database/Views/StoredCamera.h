// KvStoredCamera: a camera as drawings store it, and as those who look through it want it.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePoint2d.h"

struct KvStoredCamera {
  static KvStoredCamera of(const KvGePoint3d& middle, const KvGeVector3d& direction, const KvGeVector3d& upVector,
                           const KvGeVector2d& offset);
  KvGeVector3d upVector() const;
  KvGePoint3d middle() const;      // of the view, in the world
  KvGeMatrix3d eyeToWorld() const; // from there

  KvGePoint3d target;
  KvGePoint2d center; // of the view, from the target
  KvGeVector3d direction;
  double twist;
};
