// Plots: page setups place what is plotted on the paper.
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsViewImpl.h"
#include "OpenWindow.h"
#include "TestLayouts.h"

namespace {

// One inch has 25.4 mm, so the 254 dpi that place() asks for give 254 / 25.4 = 10 pixels. If one
// of the two numbers changes, the other has to follow.
constexpr double kPixels = 10; // for each mm, at 254 dpi

// The tests of places write a page setup into a layout, open a plot window on it and let place()
// fit the view to the paper. After that, the view's matrix leads from the drawing to pixels of the
// paper, and the tests compare them with places worked out by hand. A layout keeps its settings
// from one setup to the next, so a loop over setups has to write each value that another setup may
// have changed.
class Plots : public Layouts {
protected:
  Plots() { kvdbEntitiesModule(); }
  static void addLine(const KvDbObjectId& block, const KvGePoint3d& start, const KvGePoint3d& end) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint(start);
    line->setEndPoint(end);
    openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(line);
  }
  // Returns the printable area in pixels, which the call writes to clip. It also changes the view
  // of the window, so a caller that needs only the view's matrix can drop the result.
  KvGsDCRect place(const KvGsLayoutHelperPtr& window) {
    KvGsDCRect clip;
    access->applyLayoutSettings(clip, window, database, 0, 254);
    return clip;
  }
  // Initialised after the base class, whose database it needs.
  const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(database);
};

// A row holds the settings of a layout and the place where the wall must then lie. The places are
// worked out by hand from the margins and the scale, so a new row needs its own sums.
struct PageSetup {
  const char* name;
  Page::PlotRotation rotation;
  Page::PlotPaperUnits units;
  Page::PlotType type;
  // The printable area is 270 x 165 mm. kFitted takes the smaller of 270 / 10000 and 165 / 5000,
  // which is 0.027 mm for each unit, and begins at the lower left: (10 + 27, 5 + 54) = (37, 59).
  // kCentred stays at 1:50 and halves the free space, (270 - 200) / 2 = 35 and (165 - 100) / 2 =
  // 32.5, which gives (10 + 35 + 20, 5 + 32.5 + 40) = (65, 77.5).
  enum { kAt50, kFitted, kCentred } scale;
  // In mm even if the paper units are inches, and along the axes of the unrotated paper: at 90
  // degrees, {7, 3} moves the wall 3 mm to the right and 7 mm up.
  KvGePoint2d origin;
  KvGePoint2d start, end; // of the wall on the paper, in mm
};

// A wall of 5 m in a drawing of 10 m x 5 m. The paper has 300 x 200 mm, with margins of 10 and 20 mm at the left and
// the right, and of 5 and 30 mm at the bottom and the top.
TEST_F(Plots, placeAWall) {
  // At 1:50, the wall starts 1000 / 50 = 20 mm and 2000 / 50 = 40 mm from the corner of the
  // plotted area. Unrotated, the margins of 10 and 5 make that (30, 45). At 90 degrees, the top
  // margin lies at the left and the left one at the bottom: (30 + 20, 10 + 40). At 180 degrees,
  // the wall runs backwards from (300 - 20 - 20, 200 - 30 - 40) = (260, 130). At 270 degrees, the
  // page is 200 mm wide: (200 - 5 - 20, 300 - 20 - 40) = (175, 240).
  const PageSetup setups[] = {
      {"plain", Page::k0degrees, Page::kMillimeters, Page::kWindow, PageSetup::kAt50, {}, {30, 45}, {130, 45}},
      {"inches", Page::k0degrees, Page::kInches, Page::kWindow, PageSetup::kAt50, {}, {30, 45}, {130, 45}},
      {"90", Page::k90degrees, Page::kMillimeters, Page::kWindow, PageSetup::kAt50, {}, {50, 50}, {150, 50}},
      {"180", Page::k180degrees, Page::kMillimeters, Page::kWindow, PageSetup::kAt50, {}, {260, 130}, {160, 130}},
      {"270", Page::k270degrees, Page::kMillimeters, Page::kWindow, PageSetup::kAt50, {}, {175, 240}, {75, 240}},
      {"origin", Page::k0degrees, Page::kMillimeters, Page::kWindow, PageSetup::kAt50, {7, 3}, {37, 48}, {137, 48}},
      {"90, origin", Page::k90degrees, Page::kInches, Page::kWindow, PageSetup::kAt50, {7, 3}, {53, 57}, {153, 57}},
      {"fitted", Page::k0degrees, Page::kMillimeters, Page::kWindow, PageSetup::kFitted, {}, {37, 59}, {172, 59}},
      {"centred", Page::k0degrees, Page::kInches, Page::kWindow, PageSetup::kCentred, {}, {65, 77.5}, {165, 77.5}},
      {"180, centred",
       Page::k180degrees,
       Page::kMillimeters,
       Page::kWindow,
       PageSetup::kCentred,
       {},
       {225, 97.5},
       {125, 97.5}},
      {"extents", Page::k0degrees, Page::kMillimeters, Page::kExtents, PageSetup::kAt50, {}, {30, 45}, {130, 45}},
      {"limits", Page::k0degrees, Page::kMillimeters, Page::kLimits, PageSetup::kAt50, {}, {30, 45}, {130, 45}},
  };
  const KvGePoint3d start(1000, 2000, 0), end(6000, 2000, 0), corner(10000, 5000, 0);
  addLine(database->getModelSpaceId(), start, end);
  // The diagonal stretches the extents to the same 10000 x 5000 as the plot window and the limits,
  // so the three plot types must give the same places.
  addLine(database->getModelSpaceId(), {}, corner);
  database->setLIMMIN({0, 0});
  database->setLIMMAX({10000, 5000});
  for (const PageSetup& setup : setups) {
    SCOPED_TRACE(setup.name);
    const KvDbLayoutPtr layout = edit(model);
    const KvSmartPtr<KvDbSetPlotSettingsPE> raw = KvDbSetPlotSettingsPE::cast(layout);
    // The print scale counts in paper units: 1 inch for 50 * 25.4 = 1270 units is the same scale
    // as 1 mm for 50.
    const double unit = setup.units == Page::kInches ? 25.4 : 1;
    // The braces run the setters from left to right, and all of them before the first check. The
    // scale type is kScaleToFit in every row, yet the rows with kAt50 expect 1:50: the flags
    // decide about fitting, not the type.
    for (const KvResult result :
         {raw->setPlotPaperSize(layout, 300, 200), raw->setMargins(layout, 10, 5, 20, 30),
          raw->setPlotRotation(layout, setup.rotation), raw->setPlotPaperUnits(layout, setup.units),
          raw->setPlotType(layout, setup.type), raw->setPlotWindowArea(layout, 0, 0, 10000, 5000),
          raw->setOrigin(layout, setup.origin), raw->setPrintScale(layout, 1, 50 * unit),
          raw->setScaleType(layout, Page::kScaleToFit),
          raw->setPlotLayoutFlags(layout, setup.scale == PageSetup::kFitted    ? 16
                                          : setup.scale == PageSetup::kCentred ? 4
                                                                               : 0)})
      ASSERT_EQ(result, eOk);
    const OpenWindow plot(model, OpenWindow::kPlot);
    place(plot.window);
    // Has to be read after place(), which sets up the view for the paper.
    const KvGeMatrix3d toDevice = plot.window->activeView()->worldToDeviceMatrix();
    // The tolerance of 0.15 mm is 1.5 pixels, which leaves room for rounding.
    const auto expectAt = [&](const KvGePoint3d& point, const KvGePoint2d& expected) {
      const KvGePoint3d at = toDevice * point;
      EXPECT_NEAR(at.x / kPixels, expected.x, 0.15);
      EXPECT_NEAR(at.y / kPixels, expected.y, 0.15);
    };
    expectAt(start, setup.start);
    expectAt(end, setup.end);
  }
}

// With a height of 0 or nearly 0, only the width can decide the scale: 280 mm between the margins
// for 100 units. In y, the line must come to the middle of the paper instead of its lower edge.
TEST_F(Plots, giveRoomToALineOfAlmostNoHeight) {
  {
    const KvDbLayoutPtr layout = edit(model);
    const KvSmartPtr<KvDbSetPlotSettingsPE> raw = KvDbSetPlotSettingsPE::cast(layout);
    for (const KvResult result :
         {raw->setPlotPaperSize(layout, 300, 200), raw->setMargins(layout, 10, 10, 10, 10),
          raw->setPlotRotation(layout, Page::k0degrees), raw->setPlotPaperUnits(layout, Page::kMillimeters),
          raw->setPlotType(layout, Page::kExtents), raw->setScaleType(layout, Page::kScaleToFit),
          raw->setPlotLayoutFlags(layout, 16)})
      ASSERT_EQ(result, eOk);
  }
  for (const double height : {0.0, 0.01}) { // of all lines
    addLine(database->getModelSpaceId(), {}, {100, height, 0});
    const OpenWindow plot(model, OpenWindow::kPlot);
    // Margins of 10 mm leave 10 to 290 mm and 10 to 190 mm. The middle in y is (100 + 1900) / 2 =
    // 1000 pixels.
    EXPECT_EQ(place(plot.window), KvGsDCRect(100, 100, 2900, 1900));
    const KvGePoint3d end = plot.window->activeView()->worldToDeviceMatrix() * KvGePoint3d(100, 0, 0);
    EXPECT_NEAR(end.x, 2900, 1);
    EXPECT_NEAR(end.y, 1000, 1);
  }
  const KvDbLayoutPtr layout = edit(model); // at a fixed scale, it begins at the lower left corner
  const KvSmartPtr<KvDbSetPlotSettingsPE> raw = KvDbSetPlotSettingsPE::cast(layout);
  // The scale type is still kScaleToFit, so the flags have to be cleared too before 1:2 counts.
  // 100 units are then 50 mm or 500 pixels, and the line ends at 100 + 500 = 600.
  ASSERT_EQ(raw->setPrintScale(layout, 1, 2), eOk);
  ASSERT_EQ(raw->setPlotLayoutFlags(layout, 0), eOk);
  const OpenWindow plot(model, OpenWindow::kPlot);
  place(plot.window);
  const KvGePoint3d end = plot.window->activeView()->worldToDeviceMatrix() * KvGePoint3d(100, 0, 0);
  EXPECT_NEAR(end.x, 600, 2);
  EXPECT_NEAR(end.y, 100, 2);
}

// On new A4 paper in landscape, the printable part begins 20 mm from the left and 7.5 mm from the bottom.
TEST_F(Plots, placeAPaper) {
  database->setCurrentLayout(first);
  const KvDbObjectId viewport = addViewport(first, {100, 100, 0}); // 40 x 20 mm
  for (const KvDbObjectId& current : {first, model}) {             // the window decides, not the current layout
    database->setCurrentLayout(current);
    const OpenWindow plot(first, OpenWindow::kPlot);
    // A4 has 297 x 210 mm, and the same margins apply at the right and the top: 297 - 20 = 277 and
    // 210 - 7.5 = 202.5.
    EXPECT_EQ(place(plot.window), KvGsDCRect(200, 75, 2770, 2025));
    KvGsDCRect shown;
    // The viewport spans (80, 90) to (120, 110) on the sheet. The margins move that by (20, 7.5)
    // to (100, 97.5) and (140, 117.5) mm.
    openAs<KvDbViewport>(viewport, KvDb::kForRead)->gsView()->getViewport(shown);
    EXPECT_EQ(shown, KvGsDCRect(1000, 975, 1400, 1175));
  }
  const OpenWindow plot(first, OpenWindow::kPlot);
  KvGsDCRect clip;
  // 277 mm would be about 4.7e10 pixels at this resolution, so the corner has to stop at the
  // largest 32-bit value instead of wrapping round.
  access->applyLayoutSettings(clip, plot.window, database, 0, ~0u); // beyond 32 bits
  EXPECT_EQ(clip.max.x, INT32_MAX);
  EXPECT_EQ(errorCodeOf([&] { access->applyLayoutSettings(clip, nullptr, database, 0, 254); }), eNullObjectId);
  EXPECT_EQ(errorCodeOf([&] { access->applyLayoutSettings(clip, plot.device, database, 0, 254); }),
            eNotThatKindOfClass);
}

TEST_F(Plots, shadeAsThePageSetupSays) {
  // Where the style is null, the plot must have the style of the screen window. That holds for
  // kRenderPreset too.
  const struct {
    Page::ShadePlotType type;
    const KvChar* style; // null: as displayed
    KvDb::RenderMode mode;
  } cases[] = {{Page::kAsDisplayed, nullptr, KvDb::k2DOptimized},
               {Page::kWireframe, L"Wireframe", KvDb::kWireframe},
               {Page::kHidden, L"Hidden", KvDb::kHiddenLine},
               {Page::kRendered, L"Gouraud", KvDb::kGouraudShaded},
               {Page::kVisualStyle, L"Realistic", KvDb::kGouraudShadedWithWireframe},
               {Page::kRenderPreset, nullptr, KvDb::k2DOptimized}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const KvDbObjectId style = c.style ? styleNamed(c.style) : KvDbObjectId();
    ASSERT_EQ(edit(model)->setShadePlot(c.type, style), eOk);
    // Written in each case, since the layout would otherwise keep the value of the case before.
    edit(model)->setPlotTransparency(c.type == Page::kHidden);
    // Both are open at once, which shows that the page setup reaches the plot and leaves the
    // screen as it was.
    const OpenWindow plot(model, OpenWindow::kPlot), screen(model);
    const KvGsViewImplPtr view(plot.window->activeView());
    EXPECT_EQ(view->mode(), c.mode);
    EXPECT_EQ(view->visualStyle(),
              c.style ? static_cast<KvDbStub*>(style) : screen.window->activeView()->visualStyle());
    EXPECT_EQ(view->plotTransparency(), c.type == Page::kHidden);
    EXPECT_EQ(screen.window->activeView()->mode(), KvDb::k2DOptimized);
  }
}

TEST_F(Plots, zoomToWhatIsAskedFor) {
  addLine(database->getModelSpaceId(), {0, 0, 0}, {400, 100, 0});
  OpenWindow open(model);
  // The extents go in by value and the call writes the zoomed ones back into the copy, from which
  // the width is taken. Each call also checks that the line, from 0 to 400, has its middle at the
  // target.
  const auto widthOf = [&](KvUInt32 flags, KvGeBoundBlock3d extents = {}) {
    access->zoomToExtents(KvGsDCRect(0, 100, 400, 0), open.window, database, extents, flags);
    EXPECT_NEAR(open.window->activeView()->target().x, 200, 1e-6);
    return extents.maxPoint().x - extents.minPoint().x;
  };
  using Access = KvDbBaseDatabasePE;
  // By default, a margin of 2 % comes on top: 400 * 1.02 = 408.
  EXPECT_NEAR(widthOf(0), 408, 1e-6);
  EXPECT_NEAR(widthOf(Access::kTightMargin), 400.2, 0.2);
  // Moves the camera away from the line, so that the next zoom cannot succeed just by keeping the
  // view.
  open.window->activeView()->setView({9, 9, 1}, {9, 9, 0}, {0, 1, 0}, 5, 5, KvGsView::kParallel);
  EXPECT_NEAR(widthOf(Access::kDrawnExtents), 408, 1e-6);
  const KvDbObjectPtr tile = look(model)->activeViewportId().safeOpenObject();
  const KvGePoint3d origin = KvAbstractViewPEPtr(tile)->target(tile);
  // Given extents count from the target of the tile, hence the subtraction. They get no margin, so
  // the field is exactly 400 wide.
  EXPECT_NEAR(widthOf(Access::kGivenExtents, {{-origin.x, 0, 0}, {400 - origin.x, 9, 0}}), 400, 1e-6);
  EXPECT_NEAR(open.window->activeView()->fieldWidth(), 400, 1e-6);
}

TEST_F(Plots, listTheNamedViewsOfALayout) {
  // The local name hides the id in the fixture, so the id needs this->.
  const auto view = openAs<KvDbViewTableRecord>(this->view);
  view->setTarget({5, 5, 7});
  view->setWidth(10);
  view->setHeight(4);
  KvArray<KvString> names;
  KvArray<KvGePoint3d> corners;
  access->putNamedViewInfo(database, model, names, corners);
  ASSERT_EQ(names.size(), 1u);
  EXPECT_EQ(names[0], L"Entrance");
  // Each name has two corners, first the upper right and then the lower left: (5 + 10 / 2, 5 + 4 /
  // 2) and (5 - 5, 5 - 2). The height of the target is dropped.
  EXPECT_EQ(corners[0], KvGePoint3d(10, 7, 0));
  EXPECT_EQ(corners[1], KvGePoint3d(0, 3, 0));
  // The call appends to the arrays, so a size that stays at 1 means that a sheet does not list
  // this view.
  access->putNamedViewInfo(database, first, names, corners);
  EXPECT_EQ(names.size(), 1u);

  const OpenWindow open(model);
  access->putNamedViewInfo(database, model, names, corners, open.window);
  EXPECT_EQ(names.size(), 1u); // it does not belong to a layout
  view->setLayout(model);
  access->putNamedViewInfo(database, model, names, corners, open.window);
  ASSERT_EQ(names.size(), 2u);
  // The second entry begins at corners[2]. With a window, the corners are in its pixels.
  EXPECT_EQ(corners[2], open.window->activeView()->worldToDeviceMatrix() * KvGePoint3d(10, 7, 0));
  // Seen from the side, the view is not listed for the window, and nothing is appended.
  view->setViewDirection(KvGeVector3d::kXAxis);
  access->putNamedViewInfo(database, model, names, corners, open.window);
  EXPECT_EQ(names.size(), 2u);
}

} // namespace
