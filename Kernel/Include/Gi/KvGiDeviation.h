// KvGiDeviation: how exactly curves are drawn.
#pragma once

#include "KvGiCommonDraw.h"

class KvGiDeviation {
public:
  virtual ~KvGiDeviation() = default;
  // Returns how far a chord may be from its curve at this point. 0 means that it is not specified.
  virtual double deviation(KvGiDeviationType type, const KvGePoint3d& at) const = 0;
};
