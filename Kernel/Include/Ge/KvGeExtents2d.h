// KvGeExtents2d: a box along the axes of the plane.
#pragma once

#include "KvGeExtents.h"
#include "KvGePoint2d.h"

class KvGeExtents2d : public KvGeExtents<KvGePoint2d, KvGeVector2d, 2> {
public:
  using KvGeExtents::KvGeExtents;
};
