// KvGeExtents2d: a rectangle parallel to the axes.
#pragma once

#include "KvGeExtents.h"
#include "KvGePoint2d.h"

class KvGeExtents2d : public KvGeExtents<KvGePoint2d, KvGeVector2d, 2> {
public:
  using KvGeExtents::KvGeExtents;
};
