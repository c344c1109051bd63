// The extents of shapes, with transforms and clip boundaries.
#include "Ge/KvGeEllipArc3d.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiPolyline.h"
#include "Sketch.h"
#include <numbers>

namespace {

using Extents = Graphics;
using Matrix = KvGeMatrix3d;
constexpr double kPi = std::numbers::pi, kRoot = std::numbers::sqrt2 / 2;
constexpr KvGeVector3d kZ = KvGeVector3d::kZAxis;
const KvGePoint3d diagonal[] = {{0, 0, 0}, {10, 10, 10}};

// The drawer captures copies, as it is called after the arguments are gone. The elevation of 1
// appears as z = 1 in the boxes below, and as -1 for the reversed normal. A vertex holds its
// point, its bulge and the widths at the start and end of its segment. A bulge of 1 is a half
// circle, so the wide one over 10 units has a radius of 5 and, with half its width of 2, reaches
// down to y = -6.
Drawer plineOf(std::vector<KvGiPolyline::Vertex> vertices, bool isClosed = false, KvGeVector3d normal = kZ) {
  return [=](auto&, auto& g) { g.pline({vertices, isClosed, normal, 1}); };
}

} // namespace

TEST_F(Extents, ofShapesAreExact) {
  static const KvGePoint3d line[] = {{}, {3, 0, 0}};
  const struct {
    const char* name;
    Drawer draw;
    KvGeExtents3d box;
  } cases[] = {
      {"arc over an axis",
       [](auto&, auto& g) {
         // The arc runs from 45 to 135 degrees. Its ends are at a height of 0.707, but it passes
         // the Y axis, where it reaches 1.
         g.circularArc({}, 1, kZ, {1, 1, 0}, kPi / 2);
       },
       {{-kRoot, kRoot, 0}, {kRoot, 1, 0}}},
      {"sector, clockwise",
       [](auto&, auto& g) {
         // A sector includes its centre, so x begins at 0 and not at the ends of the arc.
         g.circularArc({}, 1, kZ, {1, 1, 0}, -kPi / 2, kArcSector);
       },
       {{0, -kRoot, 0}, {1, kRoot, 0}}},
      {"arc through points",
       [](auto&, auto& g) {
         g.circularArc({1, 0, 0}, {0, -1, 0}, {-1, 0, 0});
       },
       {{-1, -1, 0}, {1, 0, 0}}},
      {"circle through points on a line",
       [](auto&, auto& g) {
         g.circle({0, 0, 0}, {3, 0, 0}, KvGePoint3d(2, 0, 0));
       },
       {{}, {3, 0, 0}}},
      {"line beside texts without letters",
       [](auto&, auto& g) {
         g.polyline(2, line);
         // If these counted, the box would begin at x = -99.
         for (const KvChar* text : {L"", L"  "}) g.text({-99, 0, 0}, kZ, {1, 0, 0}, 1, 1, 0, text);
       },
       {{}, {3, 0, 0}}},
      {"tilted circle",
       [](auto&, auto& g) { g.circle({}, 1, KvGeVector3d(0, 1, 1)); },
       {{-1, -kRoot, -kRoot}, {1, kRoot, kRoot}}},
      {"thick circle under nested transforms",
       [](auto& d, auto& g) {
         d.subEntityTraits().setThickness(-2);
         // The transform pushed last applies first: x from -1 to 1 is doubled and then moved to 3
         // to 7. The thickness of -2 is scaled as well and ends at z = -6.
         g.pushModelTransform(Matrix::translation({5, 0, 0}));
         g.pushModelTransform(Matrix::scaling(KvGeScale3d(2, 1, 3)));
         g.circle({}, 1, kZ);
       },
       {{3, -1, -6}, {7, 1, 0}}},
      {"no thickness without a normal, no transform for the world",
       [](auto& d, auto& g) {
         d.subEntityTraits().setThickness(5);
         g.polyline(2, diagonal);
         g.pushModelTransform(Matrix::scaling(3));
         // Scaled by 3, this line would reach 30.
         g.worldLine(diagonal);
       },
       {{}, {10, 10, 10}}},
      {"wide bulge", plineOf({{{0, 0}, 1, 2, 2}, {{10, 0}}}), {{-1, -6, 1}, {11, 0, 1}}},
      {"closing bulge, clockwise", plineOf({{{0, 0}}, {{10, 0}, -1}}, true), {{0, -5, 1}, {10, 0, 1}}},
      {"arrow seen from below", plineOf({{{0, 0}, 0, 0, 4}, {{10, 0}}}, false, -kZ), {{-10, -2, -1}, {0, 2, -1}}},
      {"one vertex", plineOf({{{2, 3}}}, true), {{2, 3, 1}, {2, 3, 1}}},
      {"mesh", [](auto&, auto& g) { g.mesh(1, 2, diagonal); }, {{}, {10, 10, 10}}},
      {"stated", [](auto&, auto& g) { g.setExtents(diagonal); }, {{}, {10, 10, 10}}},
      {"what does not count",
       [](auto& d, auto& g) {
         g.xline(diagonal[0], diagonal[1]);
         g.ray(diagonal[0], diagonal[1]);
         g.polyline(-1, nullptr);
         g.pline({});
         // The trait stays set for what follows, so the polygon that it hides comes last.
         d.subEntityTraits().setSelectionGeom(true);
         g.polygon(2, diagonal);
       },
       {}},
  };
  for (const auto& c : cases) EXPECT_TRUE(isBox(measure(Sketch(c.draw)), c.box)) << c.name;
}

TEST_F(Extents, endAtAClipWhereItWasPushed) {
  KvGiClipBoundary clip;
  clip.points.push_back({-5, 1});
  clip.points.push_back({2, 3});
  clip.drawBoundary = true;
  const KvGiAbstractClipBoundary* other = nullptr;
  // The clip and the other boundary are captured by reference, so each measurement below sees
  // their current values.
  const Sketch clipped([&](auto&, auto& g) {
    const KvGePoint3d outside(20, 2, 2);
    g.polyline(1, &outside);
    g.pushModelTransform(Matrix::scaling(2));
    g.pushClipBoundary(&clip, other);
    // The clip was pushed while the scale was in force and keeps it: y from 1 to 3 becomes 2 to 6,
    // although the line is drawn unscaled.
    g.popModelTransform();
    g.polyline(2, diagonal);
  });
  // The box of the line is cut, not the line itself, which would enter the clip at x = 2 and z =
  // 2. The point at x = 20 was drawn before the clip and stays whole.
  EXPECT_TRUE(isBox(measure(clipped), {{0, 2, 0}, {20, 6, 10}}));
  clip.frontClipping = true;
  clip.frontDistance = 4;
  EXPECT_TRUE(isBox(measure(clipped), {{0, 2, 0}, {20, 6, 8}}));
  clip.toClipSpace = Matrix::translation({0, 100, 0});
  EXPECT_TRUE(isBox(measure(clipped), {{20, 2, 2}, {20, 2, 2}})) << "all is cut away";
  const KvGiInvertedClipBoundary inverted;
  other = &inverted;
  EXPECT_TRUE(isBox(measure(clipped), {{}, {20, 10, 10}}));
  other = nullptr;
  // A scale of 0 cannot be inverted, so there is no way back from the space of this clip.
  clip.toClipSpace = Matrix::scaling(0);
  EXPECT_TRUE(isBox(measure(clipped), {{}, {20, 10, 10}})) << "a damaged clip cuts nothing";
}
