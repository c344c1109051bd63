// KvGeLine3d: an unbounded line in space.
#pragma once

#include "KvGeLine.h"
#include "KvGePoint3d.h"

class KvGeLine3d : public KvGeLine<KvGePoint3d, KvGeVector3d> {
public:
  using KvGeLine::KvGeLine;
  KvGeLine3d& transformBy(const KvGeMatrix3d& matrix);
};
