// Shapes reduced to lines and filled polygons, and cut at clip boundaries.
#include "Ge/KvGeEllipArc3d.h"
#include "Ge/KvGeLineSeg2d.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "Gi/KvGiPolyline.h"
#include "Gi/KvGiTextStyle.h"
#include "Sketch.h"
#include <numbers>
#include <random>

namespace {

constexpr double kPi = std::numbers::pi;
constexpr KvGeVector3d kZ = KvGeVector3d::kZAxis;
using Points2d = std::vector<KvGePoint2d>;

struct Output {
  using Points = std::vector<KvGePoint3d>;
  // Adds up the distances between neighbouring points. A line of a single point adds nothing, so a
  // dot has a length of 0.
  double length() const {
    double sum = 0;
    for (const Points& line : lines)
      for (size_t i = 1; i < line.size(); ++i) sum += line[i - 1].distanceTo(line[i]);
    return sum;
  }
  // Splits a polygon into triangles that fan out from its first corner, and adds their cross
  // products as vectors. Triangles that turn backwards are subtracted, so concave outlines come
  // out right in whatever plane they lie. For the square below, two products of 100 give 200, and
  // half of that is its area. The length is taken per polygon, so separate polygons add up however
  // they are turned.
  double area() const {
    double sum = 0;
    for (const Points& polygon : polygons) {
      KvGeVector3d twice;
      for (size_t i = 2; i < polygon.size(); ++i)
        twice += (polygon[i - 1] - polygon[0]).crossProduct(polygon[i] - polygon[0]);
      sum += twice.length() / 2;
    }
    return sum;
  }
  std::vector<Points> lines, polygons;
};

// Receives the results of the simplifier and copies them, with outlines and filled areas kept
// apart, so that a test can also tell which of the two a shape became.
struct Recorder : KvGiGeometrySimplifier, Output {
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override { lines.emplace_back(points, points + count); }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
    polygons.emplace_back(points, points + count);
  }
};

struct Simplifier : Graphics {
  // Draws a shape through a vectorizer whose output ends in a recorder. The guard pushes the
  // transform before the shape is drawn and takes it back afterwards. The sketch refers to the
  // arguments of this call, so it is drawn before returning.
  Output record(const Drawer& how, const KvGeMatrix3d& transform = {}, KvGiContext* context = nullptr) {
    Recorder recorder;
    KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
    vectorizer.setContext(context);
    vectorizer.setDestGeometry(recorder);
    recorder.setDrawContext(&vectorizer);
    const Sketch sketch([&](KvGiWorldDraw& draw, KvGiWorldGeometry& geometry) {
      const KvGiModelTransformGuard guard(geometry, transform);
      how(draw, geometry);
    });
    vectorizer.draw(&sketch);
    // Only the Output part is returned, as a copy of the recorded points without the simplifier.
    return recorder;
  }
};

template<class Boundary> KvArray<KvGePoint2d> arrayOf(const Boundary& points) {
  KvArray<KvGePoint2d> array;
  for (const KvGePoint2d& point : points) array.push_back(point);
  return array;
}

// Counts the edges that a ray from the point towards greater x would cross; an odd number means
// inside. This is the same rule by which the boundary that crosses itself has its area below. Two
// points stand for the opposite corners of a rectangle and are completed to four first. For the
// rectangle from (2, 8) to (7, 3), the ray from (5, 5) meets the edge at x = 7 but not the one at
// x = 2, so the point is inside.
bool isIn(Points2d outline, const KvGePoint3d& point) {
  if (outline.size() == 2)
    outline = {outline[0], {outline[0].x, outline[1].y}, outline[1], {outline[1].x, outline[0].y}};
  bool isInside = false;
  for (size_t i = 0; i < outline.size(); ++i) {
    const KvGePoint2d a = outline[i], b = outline[(i + 1) % outline.size()];
    // One end has to be above the point and the other not. This counts a corner shared by two
    // edges once when the outline passes through it, and skips level edges, for which the division
    // would be by zero.
    if ((a.y > point.y) != (b.y > point.y) && point.x < a.x + (point.y - a.y) * (b.x - a.x) / (b.y - a.y))
      isInside = !isInside;
  }
  return isInside;
}

Drawer filled(Drawer how) {
  return [=](KvGiWorldDraw& draw, KvGiWorldGeometry& geometry) {
    // The fill type has to be set before the shape is drawn.
    draw.subEntityTraits().setFillType(kFillAlways);
    how(draw, geometry);
  };
}

// The corners run round the square. Read as a mesh of 2 by 2 points, the rows are therefore two
// sides and the columns the two diagonals, which gives 20 + 20 * sqrt(2).
const KvGePoint3d square[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
const Drawer drawSquare = [](auto&, auto& g) { g.polygon(4, square); };

} // namespace

TEST_F(Simplifier, reducesShapesUnderTurnedAndMirroredTransforms) {
  // The widths belong to the last vertex, where no segment starts as the polyline is open, so the
  // result is still a plain line.
  const KvGiPolyline::Vertex door[] = {{{0, 0}}, {{10, 0}, 1}, {{0, 0}, 0, 2, 2}};
  const KvGiPolyline::Vertex arch[] = {{{0, 0}}, {{10, 0}, 1}, {{0, 0}}};
  // The bulge is too large to calculate a radius from, so the segment is drawn straight, with a
  // length of 10.
  const KvGiPolyline::Vertex endless[] = {{{0, 0}, 1e308}, {{10, 0}}};
  const KvGiPolyline::Vertex arrow[] = {{{0, 0}, 0, 0, 4}, {{10, 0}}};
  // Two half circles of radius 5 and width 2 have an area of 2 * pi * 5 * 2 = 20 * pi.
  const KvGiPolyline::Vertex ring[] = {{{-5, 0}, 1, 2, 2}, {{5, 0}, 1, 2, 2}};
  // The negative count marks a hole with the four corners that follow.
  const KvInt32 frame[] = {4, 0, 1, 2, 3, -4, 4, 5, 6, 7};
  std::vector<KvGePoint3d> corners(std::begin(square), std::end(square));
  // The corners of the hole go from 1 to 3 and run in the same direction as the outer ones. The
  // filled frame becomes a single polygon, and area() adds loops that turn the same way, so it
  // finds 100 + 4 = 104 rather than 96. The outlines together measure 40 + 8 = 48.
  for (const KvGePoint3d& corner : square) corners.emplace_back(corner.x / 5 + 1, corner.y / 5 + 1, 0);
  const struct {
    const char* name;
    Drawer draw;
    size_t numLines, numPolygons;
    double length, area;
  } cases[] = {
      {"circle",
       [](auto&, auto& g) {
         g.circle({5, 0, 0}, 10, kZ);
       },
       1, 0, 20 * kPi, 0},
      {"half an ellipse",
       [](auto&, auto& g) {
         g.ellipArc({{}, {20, 0, 0}, {0, 10, 0}, 0, kPi});
       },
       1, 0, 48.442, 0},
      {"sector",
       [](auto&, auto& g) {
         // Two radii of 10 and a quarter of the circle, 10 * pi / 2.
         g.circularArc({}, 10, kZ, {1, 0, 0}, -kPi / 2, kArcSector);
       },
       1, 0, 20 + 5 * kPi, 0},
      {"filled chord", filled([](auto&, auto& g) {
         g.circularArc({}, 10, kZ, {1, 0, 0}, kPi, kArcChord);
       }),
       0, 1, 0, 50 * kPi},
      {"thick line",
       [](auto& d, auto& g) {
         d.subEntityTraits().setThickness(3);
         // Drawn out along the normal, the line of 10 becomes the outline of a wall: 2 * 10 + 2 *
         // 3 = 26.
         g.polyline(2, square, &kZ);
       },
       4, 0, 26, 0},
      {"thick arch", // with edges only at its two corners
       [=](auto& d, auto& g) {
         d.subEntityTraits().setThickness(3);
         // The polyline is open but ends where it starts, and that corner gets one edge and not
         // two. Two outlines and two edges make the 4 lines.
         g.pline({arch, false, kZ});
       },
       4, 0, 2 * (10 + 5 * kPi) + 6, 0},
      {"thick circle",
       [](auto& d, auto& g) {
         d.subEntityTraits().setThickness(3);
         // A circle has no corners, so there are two outlines and no edges between them.
         g.circle({}, 10, kZ);
       },
       2, 0, 40 * kPi, 0},
      {"thick sector",
       [](auto& d, auto& g) {
         d.subEntityTraits().setThickness(3);
         // The centre and the two ends of the arc are corners, which adds three edges of 3 to the
         // two outlines.
         g.circularArc({}, 10, kZ, {1, 0, 0}, kPi / 2, kArcSector);
       },
       5, 0, 2 * (20 + 5 * kPi) + 9, 0},
      {"polygon", drawSquare, 1, 0, 40, 0},
      {"filled polygon", filled(drawSquare), 0, 1, 0, 100},
      {"polyline with a bulge",
       [&](auto&, auto& g) {
         g.pline({{door, 3}, false, kZ, 0});
       },
       1, 0, 10 + 5 * kPi, 0},
      {"bulge without a finite radius",
       [&](auto&, auto& g) {
         g.pline({endless, false, kZ, 0});
       },
       1, 0, 10, 0},
      {"wide ring",
       [&](auto&, auto& g) {
         g.pline({ring, true, kZ, 0});
       },
       0, 2, 0, 20 * kPi},
      {"arrow from below",
       [&](auto&, auto& g) {
         // A triangle with a base of 4 and a length of 10.
         g.pline({arrow, false, -kZ, 1});
       },
       0, 1, 0, 20},
      {"mesh", [](auto&, auto& g) { g.mesh(2, 2, square); }, 4, 0, 20 + 20 * std::sqrt(2), 0},
      {"frame", [&](auto&, auto& g) { g.shell(8, corners.data(), 10, frame); }, 2, 0, 48, 0},
      {"filled frame", filled([&](auto&, auto& g) { g.shell(8, corners.data(), 10, frame); }), 0, 1, 0, 104},
      {"a dot", [](auto&, auto& g) { g.polyline(1, square); }, 1, 0, 0, 0},
  };
  // The negative factor mirrors the shapes, and the scale of 2 is the same in size along the three
  // axes, so circles remain circles.
  const KvGeMatrix3d turned = KvGeMatrix3d::translation({100, -30, 7}) * KvGeMatrix3d::rotation(1, {1, 2, 3}) *
                              KvGeMatrix3d::scaling(KvGeScale3d(-2, 2, 2));
  for (const auto& c : cases) {
    const Output plain = record(c.draw), moved = record(c.draw, turned);
    EXPECT_EQ(plain.lines.size(), c.numLines) << c.name;
    EXPECT_EQ(plain.polygons.size(), c.numPolygons) << c.name;
    // The tolerance is a hundredth of the expected value, as curves become chords. Where 0 is
    // expected, nothing but exactly 0 will do.
    EXPECT_NEAR(plain.length(), c.length, 0.01 * c.length) << c.name;
    EXPECT_NEAR(plain.area(), c.area, 0.01 * c.area) << c.name;
    // Both results have to match point by point, so a curve must be divided in the same way
    // whether or not it is moved, enlarged and mirrored.
    for (const auto part : {&Output::lines, &Output::polygons})
      for (size_t i = 0; i < (plain.*part).size(); ++i)
        for (size_t k = 0; k < (plain.*part)[i].size(); ++k)
          EXPECT_TRUE((turned * (plain.*part)[i][k]).isEqualTo((moved.*part)[i][k], KvGeTol(1e-9))) << c.name;
  }
}

TEST_F(Simplifier, sharesTheEndPointsOfSegmentsExactly) {
  const KvGiPolyline::Vertex vertices[] = {{{0.1, 0.7}, 0.3}, {{10.3, 0.1}, -0.9}, {{7.7, 8.1}}};
  // The uneven coordinates, the slanted normal and the rotation make rounding errors likely. The
  // first and last points can then agree to the last bit only if the same calculated point is used
  // for both.
  const Output closed = record(
      [&](auto&, auto& g) {
        g.pline({vertices, true, {1, 2, 3}, 0.3});
      },
      KvGeMatrix3d::rotation(0.3, {3, 2, 1}));
  ASSERT_EQ(closed.lines.size(), 1u);
  EXPECT_EQ(closed.lines[0].front().distanceTo(closed.lines[0].back()), 0);

  const Output cut = record([&](auto&, auto& g) { // inside, from the middle of the first edge
    KvGiClipBoundary half;
    // Two points make a rectangle, here from x = 5 to beyond the square.
    half.points = arrayOf(Points2d{{5, -5}, {20, 20}});
    g.pushClipBoundary(&half);
    g.polyline(4, square);
    g.popClipBoundary();
    g.polyline(2, square);
  });
  ASSERT_EQ(cut.lines.size(), 2u);
  // The piece runs from (5, 0) over two corners to (5, 10). The corners inside the clip must be
  // passed on unchanged, and not be recalculated from the cut. The piece measures 5 + 10 + 5, and
  // the edge drawn after the pop adds 10.
  EXPECT_EQ(cut.lines[0].size(), 4u);
  EXPECT_EQ(cut.lines[0][1].distanceTo(square[1]) + cut.lines[0][2].distanceTo(square[2]), 0);
  EXPECT_EQ(cut.length(), 30);
}

TEST_F(Simplifier, joinsWideSegmentsAtTheirCorners) {
  const struct {
    const char* name;
    KvGePoint2d end;
    double startWidth; // of the second segment
    bool isJoined;
  } cases[] = {{"a right angle", {10, 10}, 2, true},
               {"an obtuse angle", {20, 5}, 2, true},
               {"a sharp angle", {0, 1}, 2, false},
               {"another width", {10, 10}, 3, false},
               {"too short for its width", {10, 0.5}, 2, false}};
  for (const auto& c : cases) {
    // The first segment is the same in all cases, 10 long and 2 wide. The cases vary the
    // direction, length and starting width of the second.
    const KvGiPolyline::Vertex bend[] = {{{0, 0}, 0, 2, 2}, {{10, 0}, 0, c.startWidth, 2}, {c.end}};
    const Output output = record([&](auto&, auto& g) { g.pline({bend, false, kZ, 0}); });
    ASSERT_EQ(output.polygons.size(), 2u);
    const auto &first = output.polygons[0], &second = output.polygons[1];
    // Joined segments share both corners where they meet. Otherwise the first one keeps its square
    // end, which has a corner at (10, 1), half a width beside the line.
    EXPECT_EQ(first[1].isEqualTo(second[0]) && first[2].isEqualTo(second[3]), c.isJoined) << c.name;
    EXPECT_EQ(first[1].isEqualTo({10, 1, 0}), !c.isJoined) << c.name;
  }
}

// Allows the same distance between a curve and its chords everywhere, whatever the type of curve.
struct HalfAPixel : KvGiDeviation {
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return 0.5; }
} halfAPixel;

TEST_F(Simplifier, drawsVeryLargeCurvesExactlyWhereTheyAreSeen) {
  constexpr double kRadius = 1e8;
  Recorder recorder;
  recorder.setDeviation(&halfAPixel);
  // Sets the place and the distance within which the accuracy matters, here around the top of the
  // circle.
  recorder.setReach({0, kRadius, 0}, 1000);
  recorder.ellipArcProc({{}, {kRadius, 0, 0}, {0, kRadius, 0}}, kArcOpen, {});
  ASSERT_EQ(recorder.lines.size(), 1u);
  const Output::Points& circle = recorder.lines[0];
  // Half a unit of deviation at this radius allows steps of about 2e-4 radians, which would be
  // over 31,000 chords for the whole circle. The limit holds only if the circle is divided finely
  // near the reach and coarsely elsewhere.
  EXPECT_LT(circle.size(), 5000u);
  double top = 0; // where the line crosses the Y axis
  // The circle runs counterclockwise, so at the top it goes from positive to negative x. The
  // height is interpolated on that chord: from (3, 10) to (-1, 6) it would be 10 - 4 * 3 / 4 = 7.
  for (size_t i = 1; i < circle.size(); ++i)
    if (const KvGePoint3d& a = circle[i - 1], &b = circle[i]; a.y > 0 && a.x >= 0 && b.x < 0)
      top = a.y + (b.y - a.y) * a.x / (a.x - b.x);
  // The half unit of deviation plus a little for rounding.
  EXPECT_NEAR(top, kRadius, 0.501);
}

TEST_F(Simplifier, givesOutlinesOfWideArcsEdgesAtTheirEnds) {
  struct WithoutFill : KvStaticRxObject<KvGiContext> {
    // With fill mode off, the wide arc is drawn by its outline and not as an area.
    bool fillMode() const override { return false; }
  } withoutFill;
  const KvGiPolyline::Vertex half[] = {{{5, 0}, 1, 2, 2}, {{-5, 0}}};
  const Output thick = record(
      [&](auto& d, auto& g) {
        d.subEntityTraits().setThickness(3);
        g.pline({half, false, kZ});
      },
      {}, &withoutFill);
  // The outline appears at the bottom and at the top of the thickness, and four edges join its
  // corners, two at each end of the arc.
  EXPECT_EQ(thick.lines.size(), 2u + 4u);
}

TEST_F(Simplifier, drawsBothEdgesOfWideArcsExactly) {
  const struct {
    const char* name;
    // With a radius of 1000 and a width of 2000, the inner edge shrinks to the centre. With a
    // width of 1e12, both edges are far beyond the reach, and what counts is that the number of
    // points stays small.
    double radius, startWidth, endWidth, reach;
  } cases[] = {{"very large", 1e8, 100, 100, 1000},
               {"as wide as a disk", 1000, 2000, 2000, 1e6},
               {"wider and wider", 1000, 10, 1500, 1e6},
               {"absurdly wide", 1, 1e12, 1e12, 1000}};
  for (const auto& c : cases) {
    Recorder recorder;
    recorder.setDeviation(&halfAPixel);
    recorder.setReach({0, c.radius, 0}, c.reach);
    // A bulge of 1 leads in a half circle from (radius, 0) over the top to (-radius, 0), so its
    // centre is the origin and the reach lies around its highest point.
    const KvGiPolyline::Vertex half[] = {{{c.radius, 0}, 1, c.startWidth, c.endWidth}, {{-c.radius, 0}}};
    recorder.plineProc({half, false, kZ, 0}, {}, 0, 1, {});
    ASSERT_EQ(recorder.polygons.size(), 1u);
    const Output::Points& outline = recorder.polygons[0];
    EXPECT_LT(outline.size(), 10000u) << c.name;
    // Both edges have the same number of points. With 10 points, the chords 0 to 3 follow the
    // outer edge, chord 4 crosses over at the end, and the chords 5 to 8 come back along the inner
    // edge.
    const size_t numChords = outline.size() / 2 - 1; // along the outer edge, then back along the inner one
    double farthest = 0;
    for (size_t i = 0; i + 1 < outline.size(); ++i) {
      const KvGeLineSeg2d chord(outline[i].convert2d(), outline[i + 1].convert2d());
      // The chord across the end is no part of a curve, and chords beyond the reach may be coarse.
      if (i == numChords || chord.distanceTo({0, c.radius}) > c.reach) continue;
      const KvGePoint3d middle = outline[i] + (outline[i + 1] - outline[i]) / 2;
      // The part of the half turn that is done at the middle of the chord, from 0 to 1. The width
      // changes evenly with it: from 10 to 1500 it is 755 at the top, so with a radius of 1000 the
      // edges are at 1377.5 and 622.5.
      const double part = std::atan2(middle.y, middle.x) / kPi, side = i < numChords ? 1 : -1;
      const double edge = c.radius + side * (c.startWidth + (c.endWidth - c.startWidth) * part) / 2;
      // Between its ends a chord is farthest from its curve at about the middle, so this one point
      // per chord is enough.
      farthest = std::max(farthest, std::abs(edge - middle.asVector().length()));
    }
    EXPECT_LT(farthest, 0.501) << c.name;
  }
}

// What is inside and what is outside a boundary is together the whole, and lines are cut where areas are.
TEST_F(Simplifier, cutsByAllKindsOfBoundaries) {
  // The areas follow from the coordinates. The hook is a square of 64 without a corner of 25. The
  // bridged ring is 100 without a hole of 2 by 4, and its bridge, 0.00001 wide and 4 long, is less
  // than the tolerance of the areas. The bow tie consists of two triangles of 25 that meet at (5,
  // 5).
  const Points2d rectangle{{2, 8}, {7, 3}}, triangle{{1, 1}, {9, 2}, {3, 9}},
      hook{{1, 1}, {9, 1}, {9, 9}, {6, 9}, {6, 4}, {1, 4}},
      bridged{{0, 0}, {10, 0}, {10, 5},      {6, 5},        {6, 3},   {4, 3},
              {4, 7}, {6, 7},  {6, 5.00001}, {10, 5.00001}, {10, 10}, {0, 10}},
      bowTie{{0, 0}, {10, 10}, {10, 0}, {0, 10}};
  const struct {
    const char* name;
    Points2d outline;
    double area;
  } cases[] = {{"rectangle", rectangle, 25},
               {"triangle", triangle, 31},
               {"hook", hook, 39},
               {"ring with a bridge", bridged, 92},
               {"crossing itself", bowTie, 50}};
  // Moves, turns and mirrors without changing sizes, so lengths and areas can be compared with the
  // unplaced values.
  const KvGeMatrix3d placed = KvGeMatrix3d::translation({5, 6, 7}) * KvGeMatrix3d::rotation(2, {1, 1, 0}) *
                              KvGeMatrix3d::scaling(KvGeScale3d(-1, 1, 1));
  // The fixed seed gives the same scribble on each run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anywhere(0, 10);
  std::vector<KvGePoint3d> scribble;
  for (int i = 0; i < 200; ++i) scribble.emplace_back(anywhere(random), anywhere(random), 0);

  for (const auto& c : cases) {
    KvGiClipBoundary boundary;
    boundary.points = arrayOf(c.outline);
    KvGiInvertedClipBoundary inverted;
    inverted.points = boundary.points;
    const KvGiAbstractClipBoundary* other = nullptr;
    // Pushes the boundary under the transform, so its points are in the coordinates of the shapes.
    // It reads the other boundary through a reference at the time of drawing: after the assignment
    // below, the same calls yield what is outside.
    const auto drawClipped = [&](Drawer how) {
      return record(filled([&, how](auto& d, auto& g) {
                      g.pushClipBoundary(&boundary, other);
                      how(d, g);
                      g.popClipBoundary();
                    }),
                    placed);
    };
    const Drawer scribbling = [&](auto&, auto& g) { g.polyline(200, scribble.data()); };
    const Output areaInside = drawClipped(drawSquare), inside = drawClipped(scribbling);
    other = &inverted;
    const Output areaOutside = drawClipped(drawSquare), outside = drawClipped(scribbling);
    EXPECT_NEAR(areaInside.area(), c.area, 1e-4) << c.name;
    EXPECT_NEAR(areaOutside.area(), 100 - c.area, 1e-4) << c.name;
    // The cut pieces have to add up to the whole scribble, so nothing is lost or drawn twice at
    // the boundary.
    EXPECT_NEAR(inside.length() + outside.length(), record(scribbling).length(), 1e-6) << c.name;
    // Takes the pieces back to the coordinates of the outline and tests their middles. Their ends
    // can lie on the boundary itself, where rounding would decide the answer.
    for (const Output::Points& line : inside.lines)
      for (size_t i = 1; i < line.size(); ++i)
        EXPECT_TRUE(isIn(c.outline, placed.inverse() * (line[i - 1] + (line[i] - line[i - 1]) / 2))) << c.name;
  }

  KvGiExtendedClipBoundary loops; // a square with a hole
  loops.points = arrayOf(Points2d{{1, 1}, {9, 1}, {9, 9}, {1, 9}, {3, 3}, {7, 7}});
  // The first four points are the square and the last two the opposite corners of the hole, so 64
  // - 16 = 48 remain.
  loops.counts.push_back(4);
  loops.counts.push_back(2);
  const Output holed = record(filled([&](auto& d, auto& g) {
    // This boundary has no points and does not cut anything by itself; the loops passed with it
    // do.
    const KvGiClipBoundary planes;
    g.pushClipBoundary(&planes, &loops);
    drawSquare(d, g);
    const KvGePoint3d line[] = {{0, 5, 0}, {10, 5, 0}};
    g.polyline(2, line);
  }));
  EXPECT_NEAR(holed.area(), 48, 1e-9);
  // The line at y = 5 is left from 1 to 3 and from 7 to 9, on both sides of the hole.
  EXPECT_EQ(holed.lines.size(), 2u);
  EXPECT_NEAR(holed.length(), 4, 1e-9);
}

TEST_F(Simplifier, leavesOutTheUpperPartOfTangledClips) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anywhere(0, 10);
  KvGiClipBoundary boundary;
  // A thousand random points make an outline that crosses itself a great many times, and cutting
  // it up completely could produce a flood of small pieces.
  for (int i = 0; i < 1000; ++i) boundary.points.push_back({anywhere(random), anywhere(random)});
  KvGiInvertedClipBoundary inverted;
  inverted.points = boundary.points;
  const auto drawClipped = [&](const KvGiAbstractClipBoundary* other) {
    return record(filled([&, other](auto& d, auto& g) {
      g.pushClipBoundary(&boundary, other);
      drawSquare(d, g);
    }));
  };
  const Output inside = drawClipped(nullptr), outside = drawClipped(&inverted);
  // Whatever is given up inside the tangle has to appear outside it, so the sum is still the whole
  // square.
  EXPECT_NEAR(inside.area() + outside.area(), 100, 1e-6);
  EXPECT_LT(inside.polygons.size() + outside.polygons.size(), 100'000u);
}

TEST_F(Simplifier, keepsAClipInItsPlaceWhenTheTransformIsPopped) {
  KvGiClipBoundary clip;
  clip.points = arrayOf(Points2d{{0, 0}, {2, 2}});
  clip.frontClipping = true;
  clip.frontDistance = 1;
  const Output result = record([&](auto&, auto& g) {
    // The scale is in force when the clip is pushed, so the clip covers 0 to 4 in x and y and ends
    // at z = 2. The lines after the pop are unscaled.
    g.pushModelTransform(KvGeMatrix3d::scaling(2));
    g.pushClipBoundary(&clip);
    g.popModelTransform();
    // The line on the edge counts as inside and keeps the 4 units from y = 0 to 4. The upward line
    // keeps 2, and the one at z = 3 is cut away until the clip is popped, when it adds 1.
    const KvGePoint3d along[] = {{4, -10, 0}, {4, 10, 0}}, // on the edge
        upwards[] = {{1, 1, 0}, {1, 1, 10}}, above[] = {{1, 1, 3}, {2, 1, 3}};
    g.polyline(2, along);
    g.polyline(2, upwards);
    g.polyline(2, above);
    g.popClipBoundary();
    g.polyline(2, above);
  });
  EXPECT_EQ(result.lines.size(), 3u);
  EXPECT_NEAR(result.length(), 4 + 2 + 1, 1e-9);
}

TEST_F(Simplifier, drawsUnboundedLinesWithinItsReach) {
  Recorder recorder;
  // The reach is a centre and a distance around it.
  recorder.setReach({100, 0, 0}, 50);
  // The line rises by 4 for each 3 along x, but its ends are at 100 - 50 and 100 + 50 in x. The
  // reach is thus measured in plan; in space, the nearest point would be at about x = 36.
  recorder.xlineProc({0, 1, 0}, {3, 1, 4});
  recorder.rayProc({90, 0, 0}, {91, 0, 0});
  // This ray starts beyond the reach and leads away from it, and the line below has two equal
  // points and so no direction. Neither gives any output.
  recorder.rayProc({200, 0, 0}, {201, 0, 0});
  recorder.xlineProc({1, 1, 1}, {1, 1, 1});
  ASSERT_EQ(recorder.lines.size(), 2u);
  EXPECT_NEAR(recorder.lines[0][0].x, 50, 1e-9);
  EXPECT_NEAR(recorder.lines[0][1].x, 150, 1e-9);
  // A ray is not extended backwards: it begins at its own start, although the reach begins at 50.
  EXPECT_EQ(recorder.lines[1][0].x, 90);
}

TEST(ClipBoundary, acceptsOnlyOutlinesThatDoNotCross) {
  // At coordinates of a million, the bridge of 0.00004 below is still wider than the steps between
  // neighbouring doubles. Its two sides must not be taken for crossing edges.
  const double nan = std::nan(""), far = 1e6;
  const struct {
    const char* name;
    Points2d points;
    bool isValid;
  } cases[] = {
      {"nothing", {}, false},
      {"rectangle", {{0, 0}, {2, 1}}, true},
      {"one point twice", {{1, 1}, {1, 1}}, false},
      {"on one line", {{0, 0}, {1, 1}, {2, 2}}, false},
      {"not a number", {{0, 0}, {1, nan}, {2, 0}}, false},
      {"bow tie", {{0, 0}, {10, 10}, {10, 0}, {0, 9}}, false},
      {"ring with a narrow bridge",
       {{far, far},
        {far + 9, far},
        {far + 9, far + 5},
        {far + 6, far + 5},
        {far + 6, far + 3},
        {far + 3, far + 3},
        {far + 3, far + 6},
        {far + 6, far + 6},
        {far + 6, far + 5.00004},
        {far + 9, far + 5.00004},
        {far + 9, far + 9},
        {far, far + 9}},
       true},
      {"touching edges",
       {{0, 0}, {9, 0}, {9, 5}, {6, 5}, {6, 3}, {3, 3}, {3, 6}, {6, 6}, {6, 5}, {9, 5}, {9, 9}, {0, 9}},
       true},
  };
  for (const auto& c : cases) EXPECT_EQ(KvGiClipBoundary::isValidOutline(c.points), c.isValid) << c.name;
}
