// The axes that a plane gets from its normal. Files of other programs are stored relative to them, so every bit counts.
#include "Ge/KvGeMatrix3d.h"
#include <gtest/gtest.h>

TEST(PlaneAxes, ofTheWorldDirections) {
  const struct {
    KvGeVector3d normal, xAxis;
  } cases[] = {{{0, 0, 1}, {1, 0, 0}}, {{0, 0, -1}, {-1, 0, 0}}, {{1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {-1, 0, 0}}};
  for (const auto& c : cases) EXPECT_EQ(c.normal.perpVector(), c.xAxis);
  EXPECT_EQ(KvGeMatrix3d::planeToWorld(KvGeVector3d::kZAxis), KvGeMatrix3d::kIdentity);
}
