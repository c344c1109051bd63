// Each plot is measured on the device: how long and how wide its lines are, and where they begin.
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "DbViewportTable.h"
#include "Gi/KvAbstractViewPE.h"
#include "OpenWindow.h"
#include "TestLayouts.h"
#include <cmath>

namespace {

// 127 dots per inch divided by 25.4 mm per inch give the 5 dots per mm below.
constexpr int kDpi = 127;
constexpr double kDots = 5; // for each mm

struct Measured { // in dots
  KvGePoint2d start, end;
  double width = 0;
  bool isInside = false; // in the rectangle of its view
};

// Numbers of an SVG attribute that follows `name` after the place `from`.
std::vector<double> numbersAfter(const std::string& picture, const std::string& name, size_t from) {
  std::vector<double> numbers;
  // The name has to occur after the given place, and it includes the opening quote, so the value
  // runs to the next quote.
  size_t at = picture.find(name, from) + name.size();
  for (const size_t end = picture.find('"', at); at < end;) {
    // Skips path commands and separators: M0,5 L10,5Z gives 0, 5, 10 and 5.
    const size_t next = picture.find_first_not_of("MLZ, ", at);
    if (next >= end) break;
    size_t length = 0;
    numbers.push_back(std::stod(picture.substr(next, end - next), &length));
    at = next + length;
  }
  return numbers;
}

std::vector<Measured> linesIn(const std::string& picture) {
  std::vector<Measured> lines;
  // Moves one character on after each match, so that the same line is not found again.
  for (size_t at = 0; (at = picture.find("<polyline ", at)) != std::string::npos; ++at) {
    const std::vector<double> points = numbersAfter(picture, " points=\"", at),
                              outline = numbersAfter(picture, " d=\"", picture.rfind("<clipPath", at));
    // Numbers 0 and 1 are the first corner of the outline, 4 and 5 the opposite one. Which of them
    // is smaller depends on the direction in which the outline runs, hence minmax.
    const auto [left, right] = std::minmax(outline[0], outline[4]);
    const auto [top, bottom] = std::minmax(outline[1], outline[5]);
    bool isInside = true;
    // Checks the two end points, not the width of the stroke, and allows 0.02 dots for rounded
    // numbers.
    for (size_t i = 0; i < 4; i += 2)
      isInside = isInside && points[i] >= left - 0.02 && points[i] <= right + 0.02 && points[i + 1] >= top - 0.02 &&
                 points[i + 1] <= bottom + 0.02;
    lines.push_back({{points[0], 2100 - points[1]}, // the device has 2100 dots, and y points up
                     {points[2], 2100 - points[3]},
                     numbersAfter(picture, " stroke-width=\"", at)[0],
                     isInside});
  }
  return lines;
}

struct Case {
  KvDb::MeasurementValue measurement;
  bool isModel;
  KvGePoint2d paper; // its size in mm
  Page::PlotType area;
  Page::StdScaleType scale;
  Page::PlotRotation rotation;
  double height; // of the area on paper, in mm
  bool isNew;    // a new page setup, or one that has been reset
};

std::ostream& operator<<(std::ostream& out, const Case& c) {
  return out << (c.measurement == KvDb::kMetric ? "metric " : "imperial ") << (c.isModel ? "model" : "sheet") << ", "
             << c.paper.x << " x " << c.paper.y << ", area " << c.area << ", scale " << c.scale << ", rotation "
             << c.rotation << ", height " << c.height << (c.isNew ? ", new" : ", reset");
}

class PlotSizes : public Layouts {
protected:
  PlotSizes() { kvdbEntitiesModule(); }
  // The weight is in hundredths of a mm: 50 is 0.5 mm.
  static KvDbObjectId addLine(const KvDbObjectId& block, const KvGePoint3d& start, const KvGePoint3d& end, int weight) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint(start);
    line->setEndPoint(end);
    kvThrowIfFailed(line->setLineWeight(KvDb::LineWeight(weight)));
    return openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(line);
  }
  static std::vector<Measured> plot(const KvDbObjectId& layout) {
    const OpenWindow open(layout, OpenWindow::kPlot);
    KvGsDCRect clip;
    // Applies the page setup at the resolution of these tests and then updates the window
    // directly, since OpenWindow::update() would apply it at 254 dots per inch.
    KvDbBaseDatabasePE::cast(layout.database())->applyLayoutSettings(clip, open.window, layout.database(), 0, kDpi);
    open.window->update();
    return linesIn(open.device->picture());
  }
  void setUp(const KvDbPlotSettingsPtr& setup, const Case& c, double width, double height) {
    EXPECT_EQ(validator->setClosestMediaName(setup, c.paper.x, c.paper.y, Page::kMillimeters, false), eOk);
    const bool isPlain = c.area == Page::kLayout && c.scale == Page::k1_1 && c.rotation == Page::k0degrees;
    // The early return leaves the setup untouched, so these cases check the defaults themselves.
    if (c.isNew && isPlain) return; // a new page setup has these values
    // The window area and the name of the view are set before the plot type that relies on them.
    EXPECT_EQ(validator->setPlotWindowArea(setup, 0, 0, width, height), eOk);
    if (c.area == Page::kView) {
      EXPECT_EQ(validator->setPlotViewName(setup, L"Area"), eOk);
    }
    if (c.area == Page::kLayout && !c.isNew) { // the layout itself is never centred
      EXPECT_EQ(validator->setPlotCentered(setup, true), eOk);
    }
    EXPECT_EQ(validator->setPlotType(setup, c.area), eOk);
    EXPECT_EQ(validator->setStdScaleType(setup, c.scale), eOk);
    EXPECT_EQ(validator->setUseStandardScale(setup, true), eOk);
    EXPECT_EQ(validator->setPlotRotation(setup, c.rotation), eOk);
  }
  void check(const Case& c);
};

// The area has a line of 0.5 mm along its lower edge, and one of 2 mm along the upper one.
void PlotSizes::check(const Case& c) {
  SCOPED_TRACE(testing::Message() << c);
  // Every case has a drawing of its own, so no setting carries over to the next.
  const KvDbDatabasePtr drawing = services.createDatabase(true, c.measurement);
  const KvDbObjectId id = drawing->findLayoutNamed(c.isModel ? L"Model" : L"Layout1");
  drawing->setCurrentLayout(id);
  // Millimetres in one drawing unit, which is an inch in imperial drawings.
  const double unit = c.measurement == KvDb::kMetric ? 1 : 25.4;
  const double scale = c.scale == Page::k1_50 ? 0.02 : c.scale == Page::k2_1 ? 2 : 1;
  // Chosen so that the area is 100 mm wide on paper. At 1:50 in inches that is 100 / 25.4 / 0.02,
  // about 196.85 units; at 2:1 in metric it is 50. A fitted plot is calculated with 1 here, and
  // its size on paper follows from the sheet.
  const double width = 100 / unit / scale, height = c.height / unit / scale;
  const KvDbObjectId block = look(id)->getBlockTableRecordId();
  addLine(block, {0, 0, 0}, {width, 0, 0}, 50);
  addLine(block, {0, height, 0}, {width, height, 0}, 200);
  // Limits, named view, plot window and the lines themselves all describe the same rectangle, so
  // the same result is expected from each of these areas.
  drawing->setLIMMIN({0, 0});
  drawing->setLIMMAX({width, height});
  const auto view = openAs<KvDbViewTableRecord>(addRecord<KvDbViewTableRecord>(drawing->getViewTableId(), L"Area"));
  view->setCenterPoint({width / 2, height / 2});
  view->setWidth(width);
  view->setHeight(height);
  {
    // The layout is closed at the end of this block, before the plot reads it.
    const KvDbLayoutPtr layout = edit(id);
    if (c.isNew) {
      // A new page setup is filled in on its own and then copied to the layout, while the other
      // branch resets the layout and changes it in place.
      const KvDbPlotSettingsPtr setup = Page::createObject();
      setup->setPlotSettingsName(L"New");
      setup->setModelType(c.isModel);
      setup->addToPlotSettingsDict(drawing);
      setUp(setup, c, width, height);
      layout->copyFrom(setup);
    } else {
      EXPECT_EQ(validator->setDefaultPlotConfig(layout), eOk);
      setUp(layout, c, width, height);
    }
  }
  const std::vector<Measured> lines = plot(id);
  ASSERT_EQ(lines.size(), 2u);
  // Widths do not follow the plot scale here: 2.5 and 10 dots, at 1:50 as well as at 2:1.
  EXPECT_NEAR(lines[0].width, 0.5 * kDots, 0.02);
  EXPECT_NEAR(lines[1].width, 2 * kDots, 0.02);

  const KvDbLayoutPtr layout = look(id);
  const KvPlotValues& values = *reading<KvDbPlotSettingsImpl>(layout);
  // If the plot lies sideways, the margins turn with the sheet. The two corners below then enclose
  // the printable area in mm as it lies on the device.
  const KvPlotPaper paper = values.isSideways() ? values.m_paper.turned(Page::k90degrees) : values.m_paper;
  const KvGePoint2d min(paper.left, paper.bottom), max(paper.width - paper.right, paper.height - paper.top);
  const double length = (lines[0].end - lines[0].start).length() / kDots;
  // What the display shows depends on the current view and not on the area, so only the length at
  // a fixed scale can be predicted.
  if (c.area == Page::kDisplay) {
    if (c.scale != Page::kScaleToFit) {
      EXPECT_NEAR(length, 100, 0.01);
    }
    return;
  }
  const bool isFitted = c.scale == Page::kScaleToFit;
  // The area is 100 mm wide for c.height mm of height, and the tighter direction decides. If 280 x
  // 200 mm are printable and the height is 60.7, the height would allow 329 mm, so the line is 280
  // mm long.
  const double fitted = std::min(max.x - min.x, (max.y - min.y) * 100 / c.height);
  const bool isInWholeDots = isFitted || c.area == Page::kLayout;
  // A fitted length may differ by 1 mm, that of a layout by 0.1 mm, which is half a dot, and all
  // others by 0.01 mm.
  EXPECT_NEAR(length, isFitted ? fitted : 100, isFitted ? 1 : isInWholeDots ? 0.1 : 0.01);
  // After a turn by 180 or 270 degrees the origin of the area lies at the upper right corner of
  // the printable area.
  const bool isReversed = c.rotation == Page::k180degrees || c.rotation == Page::k270degrees;
  const KvGePoint2d corner = isReversed ? max : min;
  EXPECT_LT((lines[0].start - corner * kDots).length(), isInWholeDots ? 2 : 0.03);
  EXPECT_TRUE(lines[0].isInside && (lines[1].isInside || c.area == Page::kLayout));
}

TEST_F(PlotSizes, areThoseOfThePageSetup) {
  // Of the 768 combinations, 128 have an area that does not exist in that space, and 16 would fit
  // a layout to the paper, which leaves 624.
  for (const KvDb::MeasurementValue measurement : {KvDb::kMetric, KvDb::kEnglish})
    for (const bool isModel : {false, true})
      for (const KvGePoint2d& paper : {KvGePoint2d(297, 210), KvGePoint2d(17 * 25.4, 11 * 25.4)})
        for (const Page::PlotType area :
             {Page::kDisplay, Page::kExtents, Page::kLimits, Page::kView, Page::kWindow, Page::kLayout})
          for (const Page::StdScaleType scale : {Page::kScaleToFit, Page::k1_1, Page::k1_50, Page::k2_1})
            for (const Page::PlotRotation rotation :
                 {Page::k0degrees, Page::k90degrees, Page::k180degrees, Page::k270degrees}) {
              if (area == (isModel ? Page::kLayout : Page::kLimits)) continue; // does not exist there
              if (area == Page::kLayout && scale == Page::kScaleToFit) continue;
              // A flat area is lower than the half widths of its lines together, 0.25 + 1 = 1.25
              // mm, so the strokes overlap and the margins cannot be hidden by spare room.
              const bool isFlat = scale != Page::kScaleToFit && rotation != Page::k90degrees;
              // Only the cases at 2:1 use a page setup that has been reset.
              check({measurement, isModel, paper, area, scale, rotation, isFlat ? 1.13 : 60.7, scale != Page::k2_1});
            }
}

// The stored scale of a page setup that is scaled to fit is that of an earlier time.
TEST_F(PlotSizes, includeLineweightsThatArePrintedAndScaled) {
  for (const KvDbObjectId& id : {model, first}) {
    database->setCurrentLayout(id);
    addLine(look(id)->getBlockTableRecordId(), {0, 0, 0}, {100, 50, 0}, 200);
    {
      const KvDbLayoutPtr layout = edit(id);
      EXPECT_EQ(validator->setCanonicalMediaName(layout, L"ISO_A4_(297.00_x_210.00_MM)"), eOk);
      EXPECT_EQ(validator->setPlotType(layout, Page::kExtents), eOk);
      EXPECT_EQ(validator->setStdScaleType(layout, Page::kScaleToFit), eOk);
    }
    // Added after the scale to fit was set, and ten times as long as the first line, so the scale
    // stored with the page setup no longer fits.
    addLine(look(id)->getBlockTableRecordId(), {0, 0, 0}, {1000, 500, 0}, 200);
    for (const bool prints : {true, false})
      for (const bool scales : {true, false}) {
        edit(id)->setPrintLineweights(prints);
        edit(id)->setScaleLineweights(scales);
        const std::vector<Measured> lines = plot(id);
        ASSERT_EQ(lines.size(), 2u);
        // Millimetres on paper for each drawing unit, measured on the long line. On a sheet of 297
        // mm it has to stay below 0.3, while the short line alone would allow nearly ten times as
        // much.
        const double scale = (lines[1].end.x - lines[1].start.x) / 1000 / kDots;
        EXPECT_LT(scale, 0.3);
        // At a scale of 0.28, a scaled weight of 2 mm becomes 0.56 mm or 2.8 dots. Unscaled it
        // stays at 10 dots, and unprinted it falls to the 0.7 dots of the thinnest line.
        const double width = !prints ? 0 : scales ? 2 * scale : 2;
        EXPECT_NEAR(lines[1].width, std::max(width * kDots, 0.7), 0.02); // the device has no thinner lines
      }
  }
}

// Without a plot, the scale of the page setup applies.
TEST_F(PlotSizes, endWithTheNextZoom) {
  database->setCurrentLayout(first);
  addLine(database->getPaperSpaceId(), {0, 0, 0}, {1000, 500, 0}, 200);
  EXPECT_EQ(validator->setPlotType(edit(first), Page::kExtents), eOk);
  EXPECT_EQ(validator->setStdScaleType(edit(first), Page::kScaleToFit), eOk);
  addLine(database->getPaperSpaceId(), {0, 0, 0}, {5000, 500, 0}, 200); // changes the scale of the plot
  const auto access = KvDbBaseDatabasePE::cast(database);
  // Both windows start alike, but the page setup is applied only to the second. After the same
  // zoom nothing of the plot may be left in its picture.
  const OpenWindow zoomed(first, OpenWindow::kPlot), plotted(first, OpenWindow::kPlot);
  KvGsDCRect clip;
  access->applyLayoutSettings(clip, plotted.window, database, 0, kDpi);
  for (const OpenWindow* open : {&zoomed, &plotted}) {
    KvGeBoundBlock3d extents;
    access->zoomToExtents({0, 0, 2970, 2100}, open->window, database, extents);
    open->window->update();
  }
  EXPECT_EQ(plotted.device->picture(), zoomed.device->picture());
}

TEST_F(PlotSizes, ofModelSpaceDoNotDependOnItsTiles) {
  addLine(database->getModelSpaceId(), {0, 0, 0}, {100, 50, 0}, 50);
  const KvDbViewportTableRecordPtr right = KvDbViewportTableRecord::createObject();
  // A second record of this name divides model space into two tiles.
  right->setName(L"*Active");
  openAs<KvDbSymbolTable>(database->getViewportTableId())->add(right);
  // A plot that drew both tiles would contain the line twice.
  EXPECT_EQ(plot(model).size(), 1u);
  EXPECT_EQ(OpenWindow(model).window->numViews(), 2);
  // The plot must not depend on which tile is active either.
  openAs<KvDbViewportTable>(database->getViewportTableId())->SetActiveViewport(right->objectId());
  EXPECT_EQ(plot(model).size(), 1u);
}

TEST_F(PlotSizes, showTransparencyOnlyIfItIsPlotted) {
  database->setCurrentLayout(first);
  const KvDbObjectId line = addLine(database->getPaperSpaceId(), {0, 0, 0}, {100, 50, 0}, 50);
  KvCmTransparency half;
  // 128 of 255 is about half opaque.
  half.setAlpha(128);
  EXPECT_EQ(openAs<KvDbEntity>(line)->setTransparency(half), eOk);
  // The viewport added in the second round gives the sheet another view, which must not change the
  // outcome.
  for (const bool hasViewport : {false, true}) {
    if (hasViewport) addViewport(first);
    for (const bool isPlotted : {false, true}) {
      edit(first)->setPlotTransparency(isPlotted);
      // The window is opened after the setting has changed, so each round plots with its own
      // value.
      OpenWindow open(first, OpenWindow::kPlot);
      open.update();
      EXPECT_EQ(open.device->picture().find("opacity") != std::string::npos, isPlotted) << hasViewport;
    }
  }
}

} // namespace
