// Graphics views without a device: the camera, the place on the device, and what they draw.
#include "../dbroot/StubTest.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "Gs/KvGsViewImpl.h"
#include "KvError.h"
#include "KvRxDynamicLinker.h"
#include "Sketch.h"
#include <limits>

namespace {

// Gathers everything the view draws as polylines. The points of all lines run together in one
// list, so only `numLines` tells how many there were.
struct Picture : KvGiGeometrySimplifier {
  void polylineOut(KvInt32 count, const KvGePoint3d* line) override {
    ++numLines;
    points.insert(points.end(), line, line + count);
  }
  int numLines = 0;
  std::vector<KvGePoint3d> points;
};

struct View : Graphics {
  void SetUp() override {
    Graphics::SetUp();
    // The module has to be loaded before the view is created by name, since it registers the
    // class. Both need the runtime that the base `SetUp` starts.
    kvrxDynamicLinker()->loadModule(L"QX_Gs.dll", false);
    view = KvSmartPtr<KvGsViewImpl>(kvrxCreateObject(L"KvGsViewImpl"));
    view->init(nullptr, nullptr, false);
  }
  void TearDown() override {
    // The view is released while its module and the runtime are still there; the member's own
    // destructor would run only after they are shut down.
    view = nullptr;
    Graphics::TearDown();
  }
  void show(Drawer how) {
    shown.drawer = std::move(how);
    view->add(&shown, nullptr);
  }
  Sketch shown;
  KvGsViewImplPtr view;
};

// Five corners, with the first repeated to close the outline. One is raised to z = 6, so tilted
// and perspective cameras see depth as well.
const KvGePoint3d house[] = {{3, 4, 0}, {13, 4, 0}, {13, 9, 0}, {8, 12, 6}, {3, 9, 0}, {3, 4, 0}};
const Drawer drawHouse = [](auto&, auto& g) { g.polyline(6, house); };

} // namespace

TEST_F(View, fitsWhatItShowsIntoItsRectangle) {
  show(drawHouse);
  const struct {
    const char* name;
    KvGeVector3d direction, up;
    KvGsView::Projection projection;
  } cameras[] = {
      {"plan", {0, 0, 1}, {0, 1, 0}, KvGsView::kParallel},
      {"twisted", {0, 0, 5}, {1, 2, 0}, KvGsView::kParallel},
      {"tilted", {1, -1, 1}, {0, 0, 1}, KvGsView::kParallel},
      {"from below", {0, 0, -1}, {0, 1, 0}, KvGsView::kParallel},
      {"perspective", {30, -20, 50}, {0, 0, 1}, KvGsView::kPerspective},
  };
  // The second and third rectangles have their minimum above their maximum in one direction, which
  // mirrors the picture. Device coordinates often run downwards, so this must work like the plain
  // case.
  const KvGsDCRect rectangles[] = {{0, 0, 800, 600}, {0, 600, 800, 0}, {900, 50, 100, 550}};
  for (const auto& c : cameras)
    for (const KvGsDCRect& rectangle : rectangles) {
      view->setViewport(rectangle);
      // The target is away from the middle of the house and the field is too small for it, so the
      // zoom has to move the camera as well as widen the field.
      view->setView(KvGePoint3d(7, 7, 7) + c.direction, {7, 7, 7}, c.up, 4, 3, c.projection);
      const KvAbstractViewPEPtr camera(view);
      KvGeBoundBlock3d extents;
      ASSERT_TRUE(view->viewExtents(extents));
      const KvGeMatrix3d toEye = camera->worldToEye(view);
      EXPECT_TRUE(toEye == view->viewingMatrix()) << c.name;
      for (const KvGePoint3d& point : house) {
        // The extents are in eye coordinates, so the points must be taken there before they are
        // compared.
        const KvGePoint3d seen = toEye * point;
        EXPECT_TRUE(KvGeExtents3d(extents.minPoint(), extents.maxPoint()).contains(seen)) << c.name;
      }
      ASSERT_TRUE(camera->zoomExtents(view, &extents, 1.5)) << c.name;
      const KvGeVector3d size = (extents.maxPoint() - extents.minPoint()) * 1.5;
      // The absolute value is needed for mirrored rectangles, whose width or height is negative.
      const double ratio = std::abs(double(rectangle.max.x - rectangle.min.x) / (rectangle.max.y - rectangle.min.y));
      // The field takes the shape of the rectangle and still holds both sides. In the plan the
      // house is 10 by 8, or 15 by 12 with the factor 1.5. At 800 by 600 the height needs a width
      // of 12 * 4 / 3 = 16, which is more than 15, so the field becomes 16 by 12.
      EXPECT_NEAR(view->fieldWidth(), std::max(size.x, size.y * ratio), 1e-9) << c.name;
      EXPECT_NEAR(view->fieldHeight(), view->fieldWidth() / ratio, 1e-9) << c.name;

      const KvGePoint3d middle = view->worldToDeviceMatrix() * view->target();
      EXPECT_NEAR(middle.x, (rectangle.min.x + rectangle.max.x) / 2.0, 1e-9) << c.name;
      EXPECT_NEAR(middle.y, (rectangle.min.y + rectangle.max.y) / 2.0, 1e-9) << c.name;
      Picture picture;
      view->drawTo(picture);
      // The same number of points means that nothing was clipped, so each can be compared with its
      // original by index.
      ASSERT_EQ(picture.points.size(), std::size(house)) << c.name;
      for (size_t i = 0; i < std::size(house); ++i) {
        const KvGePoint3d& point = picture.points[i];
        EXPECT_TRUE(view->pointInView({point.x, point.y})) << c.name << ' ' << point.x << ' ' << point.y;
        EXPECT_TRUE(point.isEqualTo(view->worldToDeviceMatrix() * house[i], KvGeTol(1e-9))) << c.name;
      }
    }
}

TEST_F(View, putsAFieldOnPaper) {
  view->setViewport(KvGsDCRect(0, 600, 840, 0));
  // The field and the rectangle differ in shape, and the smaller scale wins: 840 / 314.226 =
  // 2.67324 against 600 / 222.18 = 2.70051. So x = 15 lands at 420 - 113.5 * 2.67324 = 116.59, and
  // y = 60 at 300 + 37.5 * 2.67324 = 400.25, as y runs downwards.
  view->setView({128.5, 97.5, 1}, {128.5, 97.5, 0}, {0, 1, 0}, 314.226, 222.18, KvGsView::kParallel);
  const KvGePoint3d low = view->worldToDeviceMatrix() * KvGePoint3d(15, 60, 0);
  EXPECT_NEAR(low.x, 116.59, 0.01);
  EXPECT_NEAR(low.y, 400.25, 0.01);
  // The allowed deviation is half a pixel, converted to world units by the same scale.
  EXPECT_NEAR(view->deviation(kDeviationOfArcs, {}), 0.5 / 2.67324, 1e-5);
}

TEST_F(View, drawsOnlyWhatIsBeforeTheEyeAndBetweenItsPlanes) {
  show([](auto&, auto& g) {
    const KvGePoint3d through[] = {{1, 0, -100}, {1, 0, 100}}, behind[] = {{1, 0, 20}, {2, 0, 30}};
    g.polyline(2, through);
    g.polyline(2, behind);
    g.circle({0, 0, 10}, 5, KvGeVector3d::kXAxis); // around the eye
    g.xline({0, 1, 0}, KvGePoint3d(1, 1, 0));
  });
  view->setViewport(KvGsDCRect(0, 0, 100, 100));
  view->setView({0, 0, 10}, {}, {0, 1, 0}, 10, 10, KvGsView::kPerspective);
  Picture picture;
  view->drawTo(picture);
  // The line behind the eye vanishes. The line through the eye's plane, the front part of the
  // circle and the endless line remain.
  EXPECT_EQ(picture.numLines, 3);
  // Points close to the plane of the eye would be projected almost to infinity, so lines must be
  // cut a little before it.
  for (const KvGePoint3d& point : picture.points) EXPECT_LT(std::abs(point.x) + std::abs(point.y), 1e6);
  // The far end is 110 from the eye and the target 10, so x = 1 shrinks to 1/11. At 10 pixels per
  // unit that is 10 / 11 to the right of the middle, 50.
  EXPECT_NEAR(picture.points[0].x, 50 + 10 / 11.0, 1e-9);

  view->setView({0, 0, 10}, {}, {0, 1, 0}, 10, 10, KvGsView::kParallel);
  view->setFrontClipOn(true);
  // Distances count from the target towards the eye, so negative ones lie beyond it. Only z from
  // -20 to -5 remains, and the scale of 10 makes that -200 to -50. The circle and the endless line
  // are in front of this slice.
  view->setFrontClipDistance(-5);
  view->setBackClipOn(true);
  view->setBackClipDistance(-20);
  Picture slice;
  view->drawTo(slice);
  ASSERT_EQ(slice.numLines, 1);
  EXPECT_NEAR(slice.points[0].z, -200, 1e-9); // device units
  EXPECT_NEAR(slice.points[1].z, -50, 1e-9);

  view->setBackClipOn(false);
  KvGiClipBoundary part;
  // Two points are opposite corners of a rectangle. It contains the line at x = 1, y = 0, and the
  // boundary's own back plane at -8 now cuts where the view's plane was switched off.
  part.points = {{0.5, -1}, {1.5, 1}};
  part.backClipping = true;
  part.backDistance = -8;
  view->setViewport3dClipping(&part);
  EXPECT_EQ(view->viewport3dClipping()->points, part.points);
  Picture rest;
  view->drawTo(rest);
  ASSERT_EQ(rest.numLines, 1);
  EXPECT_NEAR(rest.points[0].z, -80, 1e-9);
  view->setViewport3dClipping(nullptr);
  EXPECT_EQ(view->viewport3dClipping(), nullptr);
}

TEST_F(View, drawsCurvesToHalfAPixel) {
  show([](auto&, auto& g) { g.circle({}, 1, KvGeVector3d::kZAxis); });
  view->setView({0, 0, 9}, {}, {0, 1, 0}, 2, 2, KvGsView::kParallel);
  for (const int size : {10, 100, 2000}) {
    view->setViewport(KvGsDCRect(0, 0, size, size));
    Picture picture;
    view->drawTo(picture);
    const KvGePoint3d middle = picture.points[0] + (picture.points[1] - picture.points[0]) / 2;
    // The circle fills the view, so its radius is half the size. The gap is how far the middle of
    // the first chord lies inside the true circle, in pixels.
    const double gap = size / 2.0 - middle.distanceTo({size / 2.0, size / 2.0, 0});
    EXPECT_LE(gap, 0.5) << size;
    // The lower limit catches circles with far more segments than half a pixel needs. The smallest
    // size is exempt.
    EXPECT_TRUE(gap > 0.1 || size == 10) << size;
  }
}

TEST_F(View, keepsAPlaceInFractionsOrInPixels) {
  view->setViewport(KvGsDCRect(0, 600, 800, 0));
  KvGePoint2d low, high;
  view->getViewport(low, high);
  EXPECT_TRUE(low == KvGePoint2d(0, 0) && high == KvGePoint2d(1, 1));
  // Fractions refer to the whole rectangle, whose y runs from 600 to 0: 0.5 gives 300, and 1.001
  // gives -0.6, which is rounded to -1.
  view->setViewport({0.25, 0.5}, {1, 1.001});
  KvGsDCRect rectangle;
  view->getViewport(rectangle);
  EXPECT_EQ(rectangle, KvGsDCRect(200, 300, 800, -1));
  const double huge = std::numeric_limits<double>::max();
  // Halves are rounded away from zero, and values beyond the integer range stop at its limits
  // instead of overflowing.
  view->setViewport(KvGsDCRectDouble(-0.5, 0.5, huge, -huge));
  view->getViewport(rectangle);
  EXPECT_EQ(rectangle, KvGsDCRect(-1, 1, INT32_MAX, INT32_MIN));

  const int counts[] = {4, 2, -1};
  const KvGsDCPoint points[] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}, {1, 1}, {2, 2}};
  // The second contour has only two points and the third a negative count, so the region is
  // refused. The next call passes the same arrays but uses only the first contour, the square.
  EXPECT_THROW(view->setViewportClipRegion(3, counts, points), KvError);
  view->setViewportClipRegion(1, counts, points);
  EXPECT_TRUE(view->pointInView({5, 5}));
  EXPECT_FALSE(view->pointInView({11, 5}));
  view->removeViewportClipRegion();
  EXPECT_TRUE(view->pointInView({11, -5}));
}

// A persistent drawable is kept by its id, so that it can be changed while the view shows it.
TEST_F(View, opensPersistentDrawablesOnlyToDrawThem) {
  // Counts references instead of managing a lifetime, so the test can see whether the view holds
  // on to the object.
  struct Stored : Sketch {
    using Sketch::Sketch;
    bool isPersistent() const override { return true; }
    KvDbStub* id() const override { return stub; }
    void addRef() override { ++numRefs; }
    void release() override { --numRefs; }
    KvDbStub* stub = nullptr;
    int numRefs = 0;
  };
  struct Drawing : KvStaticRxObject<KvGiContext> {
    // Returning the pointer as a smart pointer adds a reference, which must be gone again once the
    // drawing is finished.
    KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub*) override { return stored; }
    Stored* stored = nullptr;
  };
  TestStub stub(nullptr, {});
  Stored stored(drawHouse);
  stored.stub = &stub;
  Drawing drawing;
  drawing.stored = &stored;
  view->setUserGiContext(&drawing);
  view->add(&stored, nullptr);
  // Adding the same drawable again must not show it twice; one line is expected below.
  view->add(&stored, nullptr);
  EXPECT_EQ(stored.numRefs, 0);
  Picture picture;
  view->drawTo(picture);
  EXPECT_EQ(picture.numLines, 1);
  EXPECT_EQ(stored.numRefs, 0);
  view->erase(&stored);
  KvGeBoundBlock3d extents;
  EXPECT_FALSE(view->viewExtents(extents));
  // The context is a local object and ends before `TearDown` releases the view, so the view must
  // let go of it here.
  view->setUserGiContext(nullptr);
}

TEST_F(View, copiesACameraFromAnotherView) {
  const KvGsViewImplPtr source = KvGsViewImpl::createObject();
  source->setView({1, 2, 30}, {1, 2, 3}, {1, 1, 0}, 5, 6, KvGsView::kPerspective);
  source->setBackClipDistance(-7);
  source->setMode(KvDb::kHiddenLine);
  const KvAbstractViewPEPtr camera(view);
  camera->setView(view, source);
  EXPECT_TRUE(view->position() == source->position() && view->target() == source->target());
  EXPECT_EQ(view->fieldHeight(), 6);
  EXPECT_TRUE(view->isPerspective());
  EXPECT_EQ(view->backClipDistance(), -7);
  EXPECT_EQ(view->mode(), KvDb::kHiddenLine);
  // The source looks straight down with its up vector along (1, 1, 0), 45 degrees from the y axis,
  // so the twist is a quarter of pi.
  EXPECT_NEAR(camera->viewTwist(view), 0.7853981633974483, 1e-12);
}
