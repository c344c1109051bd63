// KvGeExtents3d: a box parallel to the axes.
#pragma once

#include "KvGeExtents.h"
#include "KvGePoint3d.h"

class KvGeExtents3d : public KvGeExtents<KvGePoint3d, KvGeVector3d, 3> {
public:
  using KvGeExtents::KvGeExtents;
};
