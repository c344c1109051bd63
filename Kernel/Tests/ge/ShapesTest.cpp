// Volumes that a camera sees.
#include "Ge/KvSiShape.h"
#include <gtest/gtest.h>
#include <numbers>

// Places small boxes in and around pyramids of view and asks the volumes where the boxes lie. For
// each row of the table the answers of contains and intersects are added up, so a box inside
// counts 2, one across a side 1 and one outside 0. The rows hold references to the volumes, so
// moved has to be transformed before the loop runs.
TEST(Volume, isAPyramidThatPlanesCutOff) {
  constexpr double kRight = std::numbers::pi / 2;
  const KvGeVector3d down(0, 0, -1), y(0, 1, 0), x(1, 0, 0);
  const KvSi::Volume open({}, down, y, x, kRight, kRight, false, false, false, 0, false, 0);
  const KvSi::Volume behind({}, down, y, -x, kRight, kRight, false, false, false, 0, false, 0);
  const KvSi::Volume cut({}, down, y, x, kRight, kRight, false, false, true, 5, true, 10);
  // Here 2.0 does not act as an angle: 2 radians would reach only 9 * tan(1), about 14, at a depth
  // of 9, but the box up to x = 16 is inside.
  const KvSi::Volume wide({}, down, y, x, 2.0, kRight, true, false, false, 0, false, 0);
  KvSi::Volume moved(open);
  moved.transformBy(KvGeMatrix3d::translation({0, 0, 20}));
  constexpr int kOutside = 0, kTouching = 1, kInside = 2;
  const struct {
    const KvSi::Volume& volume;
    KvGeExtents3d box;
    int expected;
  } cases[] = {{open, {{-1, -1, -10}, {1, 1, -9}}, kInside},  {open, {{5, -1, -2}, {6, 1, -1}}, kOutside},
               {open, {{-1, -1, 2}, {1, 1, 3}}, kOutside},    {open, {{-1, -1, 1}, {1, 1, 2}}, kTouching},
               {behind, {{-1, -1, 2}, {1, 1, 3}}, kInside},   {behind, {{-1, -1, -10}, {1, 1, -9}}, kOutside},
               {cut, {{-1, -1, -7}, {1, 1, -6}}, kInside},    {cut, {{-1, -1, -12}, {1, 1, -11}}, kOutside},
               {cut, {{-1, -1, -3}, {1, 1, -2}}, kOutside},   {cut, {{-1, -1, -6}, {1, 1, -2}}, kTouching},
               {wide, {{15, -1, -10}, {16, 1, -9}}, kInside}, {wide, {{-1, 12, -10}, {1, 13, -9}}, kOutside},
               {moved, {{-1, -1, 10}, {1, 1, 11}}, kInside}};
  for (const auto& each : cases) {
    const int found = each.volume.contains(each.box, false, {}) + each.volume.intersects(each.box, false, {});
    EXPECT_EQ(found, each.expected) << &each - cases;
    EXPECT_EQ(each.volume.clone()->contains(each.box), each.expected == kInside) << &each - cases;
  }
}
