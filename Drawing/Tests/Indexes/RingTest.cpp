// The ring that stands for an inverted clip in files.
#include "DbSpatialFilter.h"
#include "FromEnvironment.h"
#include "Gi/KvGiClipBoundary.h"
#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <numbers>
#include <random>

namespace {

using Outline = KvArray<KvGePoint2d>;

// Shoelace formula: the index wraps, so the last corner joins the first, and the absolute value
// makes the direction of the outline irrelevant. For the corners (2 3), (5 3), (5 7), (2 7) the
// terms are -9 + 20 + 21 - 8 = 24, which gives 12. No points give 0.
double areaOf(const Outline& points) {
  double twice = 0;
  for (KvUInt32 i = 0; i < points.size(); ++i) {
    const KvGePoint2d &a = points.getAt(i), &b = points.getAt((i + 1) % points.size());
    twice += a.x * b.y - b.x * a.y;
  }
  return std::abs(twice) / 2;
}

// Even-odd rule: counts the edges that a ray from p to the right crosses, so it works for either
// direction of the outline.
bool isInside(const Outline& points, const KvGePoint2d& p) {
  bool isInside = false;
  for (KvUInt32 i = 0; i < points.size(); ++i) {
    const KvGePoint2d &a = points.getAt(i), &b = points.getAt((i + 1) % points.size());
    // Comparing both ends with the same strict test counts a corner shared by two edges once, and
    // it drops horizontal edges before the division by b.y - a.y.
    if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (b.x - a.x) * (p.y - a.y) / (b.y - a.y)) isInside = !isInside;
  }
  return isInside;
}

// Random outlines that all draw on one generator, so a seed that failed gives the same outline and
// test points again.
class Outlines {
public:
  explicit Outlines(unsigned seed) : m_random(seed) {}
  double number(double low, double high) { return std::uniform_real_distribution(low, high)(m_random); }
  int pick(int count) { return static_cast<int>(m_random() % static_cast<unsigned>(count)); }

  // In the square from 0 to 10. Some touch its sides.
  Outline next() {
    // One in three for each shape, as the second pick splits the remaining two thirds.
    Outline outline = pick(3) == 0 ? rectangle() : pick(2) == 0 ? star() : comb();
    // Reversing and rotating leave the shape as it is but vary its direction and its first corner,
    // on which the ring must not depend.
    if (pick(2) == 0) std::ranges::reverse(outline);
    const int start = pick(static_cast<int>(outline.size()));
    std::rotate(outline.begin(), outline.begin() + start, outline.end());
    return outline;
  }
  Outline rectangle() {
    // A side lies exactly on the frame in about one case of four. The ranges 0 to 4 and 5 to 10
    // keep left below right and low below high.
    const double left = pick(4) ? number(0, 4) : 0, right = pick(4) ? number(5, 10) : 10;
    const double low = pick(4) ? number(0, 4) : 0, high = pick(4) ? number(5, 10) : 10;
    return {{left, low}, {right, low}, {right, high}, {left, high}};
  }
  Outline star() { // with deep notches
    Outline outline;
    const KvGePoint2d center(number(3, 7), number(3, 7));
    const int count = 3 + pick(20);
    for (int i = 0; i < count; ++i) {
      // The offset stays below 0.9 of a step, so the angles increase strictly. With three corners
      // a gap can reach 1.9 / 3 of a turn, about 228 degrees, and then the center lies outside of
      // the star.
      const double angle = 2 * std::numbers::pi * (i + number(0, 0.9)) / count, radius = number(0.2, 3);
      outline.append(KvGePoint2d(center.x + radius * std::cos(angle), center.y + radius * std::sin(angle)));
    }
    return outline;
  }
  Outline comb() { // with vertical and horizontal edges, and teeth in one of four directions
    Outline outline{{1, 1}};
    const int count = 1 + pick(5), direction = pick(4);
    // Tooth i stands on y = 2 from x = 1.2 + i to 1.7 + i. Its two upper corners get separate
    // heights between 3 and 9, so its top is usually slanted.
    for (int i = 0; i < count; ++i)
      for (const KvGePoint2d& corner : {KvGePoint2d(0.2, 0), {0.2, 5}, {0.7, 5}, {0.7, 0}})
        outline.append(KvGePoint2d(1 + i + corner.x, 2 + (corner.y > 0 ? number(1, 7) : 0)));
    outline.append(KvGePoint2d(8, 1));
    // A quarter turn about (5 5), which stays in the square: (8 1) becomes (9 8), then (2 9), then
    // (1 2).
    for (KvGePoint2d& point : outline)
      for (int turn = 0; turn < direction; ++turn) point.set(10 - point.y, point.x);
    return outline;
  }

private:
  std::mt19937 m_random;
};

} // namespace

TEST(Ring, coversTheFrameOnceTogetherWithTheOutline) {
  const KvGeExtents2d frame({0, 0}, {10, 10});
  const auto count = static_cast<unsigned>(fromEnvironment("KV_RINGS", 2000));
  for (unsigned seed = 0; seed < count && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    Outlines outlines(seed);
    const Outline outline = outlines.next();
    const bool isValid = KvGiClipBoundary::isValidOutline({outline.begin(), outline.end()});
    if (!isValid || areaOf(outline) == 100) continue; // a star around a point outside of it, or the whole frame
    Outline ring;
    ASSERT_TRUE(kvdbComputeInvertedClip(outline, frame, ring));
    EXPECT_TRUE(KvGiClipBoundary::isValidOutline({ring.begin(), ring.end()}));
    // The tolerance leaves room for the area of the slit.
    EXPECT_NEAR(areaOf(ring) + areaOf(outline), 100, 5e-4);
    for (const KvGePoint2d& corner : outline) EXPECT_TRUE(ring.contains(corner));
    for (int i = 0; i < 20; ++i) {
      const KvGePoint2d point(outlines.number(0, 10), outlines.number(0, 10));
      // Moving the point a little takes it off a slit it may have hit, so one of the two tests is
      // enough.
      const KvGePoint2d aside(point.x + 1e-4, point.y + 1e-4); // the slit belongs to neither of them
      EXPECT_TRUE(isInside(ring, point) != isInside(outline, point) ||
                  isInside(ring, aside) != isInside(outline, aside))
          << point.x << ' ' << point.y;
    }
  }
}

TEST(Ring, handlesRectanglesSmallOutlinesAndThoseWithoutArea) {
  const KvGeExtents2d frame({0, 0}, {10, 10});
  Outline ring;
  // Two points are opposite corners of a rectangle: 100 - 3 * 4 = 88.
  ASSERT_TRUE(kvdbComputeInvertedClip({{2, 3}, {5, 7}}, frame, ring));
  EXPECT_NEAR(areaOf(ring), 88, 1e-3);
  ASSERT_TRUE(kvdbComputeInvertedClip({{5, 5}, {5.00001, 5}, {5, 5.00001}}, frame, ring));
  EXPECT_TRUE(KvGiClipBoundary::isValidOutline({ring.begin(), ring.end()}));
  ASSERT_TRUE(kvdbComputeInvertedClip({{-5, 3}, {5, 7}}, frame, ring)); // reaches beyond the frame
  // The ring grows to take in the outline: 15 * 10 from x = -5 to 10, less 10 * 4.
  EXPECT_NEAR(areaOf(ring), 150 - 40, 1e-3);
  // No points, a single one, coinciding ones and a coordinate that is not a number all give no
  // ring.
  for (const Outline& none : {Outline(), {{1, 1}}, {{1, 1}, {1, 1}, {1, 1}}, {{1, 1}, {NAN, 2}, {3, 3}}})
    EXPECT_FALSE(kvdbComputeInvertedClip(none, frame, ring));
}
