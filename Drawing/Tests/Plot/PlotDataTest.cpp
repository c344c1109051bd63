// Properties that only viewports of layouts have, plot data, and the calculations of the validator.
#include "DbAbstractPlotData.h"
#include "DbAnnotationScale.h"
#include "DbPlotSettingsValidator.h"
#include "DbScale.h"
#include "TestCameras.h"

namespace {

using PageSetup = KvDbPlotSettings;
using PlotData = KvDbAbstractPlotDataPtr;

TEST_F(Cameras, aWindowShowsAtLeastTheFieldAndTheOverallViewportIsIt) {
  const KvDbViewportPtr window = addWindow(), overall = overallViewport();
  for (const KvGeVector2d& field : {KvGeVector2d(100, 10), {100, 0}, {0, 50}, {10, 50}}) {
    // Reset, so that the 50 must come from this turn. The window is 4 by 2, so a field 100 wide
    // needs a view height of 100 / 2 = 50, while for 10 by 50 the height decides. The larger need
    // wins, and the size on paper stays.
    window->setViewHeight(1);
    Data(window)->setView(window, {}, kZ, kY, field.x, field.y, false);
    EXPECT_EQ(std::tuple(window->viewHeight(), window->width()), std::tuple(50., 4.));
  }
  // A field without any size cannot be shown. The direction checked next is still the old one, so
  // it was not stored before the exception.
  EXPECT_THROW(Data(window)->setView(window, {}, kX, kZ, 0, 0, false), KvError);
  EXPECT_EQ(window->viewDirection(), kZ);

  // The overall viewport takes the field as its own size, 30 by 20. Its target stays at the
  // origin, and the place goes into the view centre instead. The offset {1, 1} does not show in
  // the result.
  Data(overall)->setView(overall, {7, 8, 0}, kZ, kY, 30, 20, false, {1, 1});
  EXPECT_EQ(std::tuple(overall->viewTarget(), overall->viewCenter(), overall->width(), overall->height()),
            std::tuple(KvGePoint3d(), KvGePoint2d(7, 8), 30., 20.));
  overall->setUcsPerViewport(false);
  database->setPELEVATION(3);
  EXPECT_EQ(Data(overall)->elevation(overall), 3);
}

TEST_F(Cameras, aWindowIsScaledToFitWhatIsNotFrozenInIt) {
  addHouse();
  KvArray<KvDbStub*> frozen;
  frozen.append(addLayer(L"Garden"));
  // This line reaches 900 units out and would make the house tiny if the fit included it. Its
  // layer is frozen in the window, so it must not count.
  addLine({-900, 0, 0}, {0, 900, 0}, frozen[0]);
  const KvDbViewportPtr window = addWindow(), copy = addWindow();
  Data(window)->setFrozenLayers(window, frozen);
  window->setStandardScale(KvDbViewport::kScaleToFit);
  expectHouseFills(window);
  Data(copy)->setView(copy, window);
  EXPECT_TRUE(copy->isLayerFrozenInViewport(frozen[0]));
  EXPECT_EQ(KvDbObjectId(Data(copy)->annotationScale(copy)), kvdbFindScale(database, L"1:1"));
}

TEST_F(Cameras, aWindowThatFollowsShowsEverythingInThePlanOfTheNewSystem) {
  addHouse();
  database->setCurrentLayout(L"Layout1");
  const KvDbObjectId active = addWindow()->objectId(), follower = addWindow()->objectId();
  openAs<KvDbViewport>(active)->setOn();
  openAs<KvDbViewport>(follower)->setUcsFollowModeOn();
  layoutOf(database->getPaperSpaceId())->setActiveViewportId(active);
  // The axes are perpendicular, since 3 - 1 - 2 = 0. Setting them on the active window must turn
  // the follower too, so that y points up in its view.
  const KvGeVector3d x = KvGeVector3d(3, 1, -1).normal(), y = KvGeVector3d(1, -1, 2).normal();
  openAs<KvDbViewport>(active)->setUcs({1, 2, 3}, x, y);
  const KvDbObjectPtr view = follower.safeOpenObject();
  expectHouseFills(view);
  EXPECT_TRUE(near(Data(view)->upVector(view), y));
}

TEST_F(Cameras, aWindowTakesTheViewThatItIsLinkedTo) {
  const KvDbViewportPtr window = addWindow();
  EXPECT_EQ(window->syncModelView(), eNoLinkedView);
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  fillCamera(view);
  view->setUcs(KvDb::kLeftView);
  view->setBrightness(5);
  KvDbXrefObjectId link;
  link.setLocalId(view->objectId());
  window->setModelView(link);
  EXPECT_EQ(window->syncModelView(), eOk);
  EXPECT_TRUE(near(Data(window)->target(window), Data(view)->target(view)));
  EXPECT_TRUE(Data(window)->orthoUcs(window) == KvDb::kLeftView && window->brightness() == 5);
  // The link stays but leads nowhere, which is reported differently from having no link.
  EXPECT_EQ(view->erase(), eOk);
  EXPECT_EQ(window->syncModelView(), eLinkedViewUnresolved);
}

TEST_F(Cameras, aSheetIsPlottedWithTheWindowsWhoseBordersAreHidden) {
  addHouse(); // in model space, so not part of the layout's extents
  const KvDbViewportPtr overall = overallViewport();
  // Windows are 4 wide, so this one ends at x = 12, the hidden one that is on at 22, and the one
  // that is off at 32. What is seen ends at 12. What is plotted ends at 22, because a window that
  // is on counts even with a hidden border, and one that is off does not.
  addWindow({10, 10, 0})->setOn();
  for (const bool isOn : {true, false}) {
    const KvDbViewportPtr hidden = addWindow({isOn ? 20. : 30., 10, 0});
    EXPECT_EQ(hidden->setVisibility(KvDb::kInvisible), eOk);
    isOn ? hidden->setOn() : hidden->setOff();
  }
  const Data data(overall);
  const auto rightEdge = [&](const KvGeBoundBlock3d& block) {
    return (data->eyeToWorld(overall) * block.maxPoint()).x;
  };
  KvGeBoundBlock3d seen, plotted, frames;
  EXPECT_TRUE(data->viewExtents(overall, seen) && data->plotExtents(overall, plotted));
  EXPECT_EQ(rightEdge(seen), 12);
  EXPECT_EQ(rightEdge(plotted), 22);
  // The matrix moves the result by 100: the windows span x from 8 to 22, which becomes 108 to 122.
  const KvGeMatrix3d shift = KvGeMatrix3d::translation({100, 0, 0});
  EXPECT_TRUE(data->plotExtents(overall, frames, true, false, &shift));
  EXPECT_EQ(std::pair(frames.minPoint().x, frames.maxPoint().x), std::pair(108., 122.));
  const KvDbViewportPtr window = addWindow();
  EXPECT_FALSE(data->plotExtents(window, frames, true, false));
}

// --- plot data

TEST_F(Cameras, eachViewNamesWhoKnowsHowItIsPlotted) {
  const auto plotterOf = [](const KvDbObjectPtr& view) { return KvDbObjectPtr(Data(view)->plotDataObject(view)); };
  const KvDbViewportPtr window = addWindow();
  EXPECT_EQ(plotterOf(window), window);
  EXPECT_EQ(plotterOf(overallViewport()), layoutOf(database->getPaperSpaceId()));
  EXPECT_EQ(plotterOf(tile()), layoutOf(database->getModelSpaceId()));
  EXPECT_TRUE(plotterOf(openAs(addView())).isNull() && plotterOf(KvDbViewport::createObject()).isNull());
}

TEST_F(Cameras, everyStandardScaleIsTheSameOnAViewport) {
  const KvDbViewportPtr window = addWindow();
  const KvDbPlotSettingsPtr setup = PageSetup::createObject();
  // Relies on the enumeration having consecutive values between these two names.
  for (int type = PageSetup::k1_128in_1ft; type <= PageSetup::k1and1_2in_1ft; ++type) {
    PlotData(setup)->setStandardScale(setup, PageSetup::StdScaleType(type));
    const double scale = PlotData(setup)->customScale(setup);
    PlotData(window)->setProps(window, setup);
    EXPECT_NEAR(window->customScale() / scale, 1, 1e-9) << type;
    // Overwrites the scale, so that the value checked below must come from the viewport.
    PlotData(setup)->setCustomScale(setup, 7);
    PlotData(setup)->setProps(setup, window);
    EXPECT_NEAR(PlotData(setup)->customScale(setup) / scale, 1, 1e-9) << type;
    // 1000:1 comes back as a custom scale of the same value, the others as standard scales.
    EXPECT_EQ(setup->useStandardScale(), type != PageSetup::k1000_1) << type;
  }
  EXPECT_THROW(PlotData(setup)->setCustomScale(setup, HUGE_VAL), KvError);
}

TEST_F(Cameras, plotDataGoFromAViewportToAPageSetupAndBack) {
  const KvDbViewportPtr window = addWindow();
  const KvDbLayoutPtr sheet = layoutOf(database->getPaperSpaceId());
  const KvDbObjectId style = openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->getAt(L"Hidden");
  window->setPlotStyleSheet(L"thin.ctb");
  window->setShadePlot(KvDbViewport::kVisualStyle, style);
  window->removeHiddenLines();
  // Transparency and lineweights set through a window end up in the layout of its sheet, and the
  // setup gets them from the window again.
  PlotData(window)->setPlotTransparency(window, true);
  PlotData(window)->setPlotLineweights(window, false);
  EXPECT_TRUE(sheet->plotTransparency() && !sheet->printLineweights());

  const KvDbPlotSettingsPtr setup = PageSetup::createObject();
  setup->addToPlotSettingsDict(database);
  PlotData(setup)->setProps(setup, window);
  EXPECT_TRUE(setup->getCurrentStyleSheet() == L"thin.ctb" && setup->plotTransparency() && !setup->printLineweights());
  for (const bool isModel : {false, true}) {
    // The type decides what becomes of the shading. A model setup hands over the visual style; a
    // layout setup gives kAsDisplayed and removes hidden lines instead. The id of the style goes
    // along in both cases.
    setup->setModelType(isModel);
    const KvDbViewportPtr other = addWindow();
    PlotData(other)->setProps(other, setup);
    EXPECT_EQ(other->shadePlot(), isModel ? KvDbViewport::kVisualStyle : KvDbViewport::kAsDisplayed);
    EXPECT_EQ(other->hiddenLinesRemoved(), !isModel);
    EXPECT_TRUE(other->shadePlotId() == style && other->plotStyleSheet() == L"thin.ctb");
  }
  // With the style erased, the transfer falls back to kAsDisplayed. Asking for kVisualStyle
  // directly, without a style, throws instead.
  EXPECT_EQ(openAs(style)->erase(), eOk);
  PlotData(setup)->setProps(setup, window);
  EXPECT_EQ(setup->shadePlot(), PageSetup::kAsDisplayed);
  window->setShadePlot(KvDbViewport::kWireframe);
  EXPECT_EQ(window->shadePlot(), KvDbViewport::kWireframe);
  EXPECT_THROW(PlotData(setup)->setShadePlot(setup, PageSetup::kVisualStyle), KvError);
  EXPECT_THROW(PlotData(setup)->setProps(setup, tile()), KvError_NotThatKindOfClass);
}

// --- measuring

class Measuring : public Cameras {
protected:
  void fitOnA4(PageSetup* setup, PageSetup::PlotType type) { // the printable area is 195 by 257
    // These return the same error as the last call if nothing can be measured.
    (void)validator->setCanonicalMediaName(setup, L"ISO_A4_(210.00_x_297.00_MM)");
    (void)validator->setPlotPaperUnits(setup, PageSetup::kMillimeters);
    (void)validator->setPlotRotation(setup, PageSetup::k0degrees);
    (void)validator->setPlotType(setup, type);
    (void)validator->setPlotCentered(setup, true);
    // Comes last, so result tells whether the area could be measured with the other settings in
    // place.
    result = validator->setStdScaleType(setup, PageSetup::kScaleToFit);
  }
  KvDbPlotSettingsPtr newSetup(bool isModel) {
    const KvDbPlotSettingsPtr setup = PageSetup::createObject();
    setup->setModelType(isModel);
    setup->addToPlotSettingsDict(database);
    return setup;
  }
  // The scale is in paper units for each drawing unit, but the origin is in millimetres even if
  // the paper units are inches.
  static void expectPlaced(const PageSetup* setup, double scale, double x, double y) {
    double factor = 0;
    KvGePoint3d origin;
    setup->getStdScale(factor);
    setup->getPlotOrigin(origin.x, origin.y);
    EXPECT_NEAR(factor, scale, 1e-9);
    EXPECT_TRUE(near(origin, KvGePoint3d(x, y, 0)));
  }

  KvDbPlotSettingsValidator* validator = services.plotSettingsValidator();
  KvResult result = eOk;
};

TEST_F(Measuring, theDisplayIsFittedAndCenteredHoweverThePaperLies) {
  // The display is 100 by 50 around (10, 5). Its width limits the scale, 195 / 100 = 1.95; it is
  // then 97.5 high, which leaves (257 - 97.5) / 2 = 79.75 on either side.
  Data(tile())->setView(tile(), {}, kZ, kY, 100, 50, false, {10, 5});
  const KvDbPlotSettingsPtr setup = newSetup(true);
  fitOnA4(setup, PageSetup::kDisplay);
  expectPlaced(setup, 1.95, 0, 79.75);
  // This is the negated lower left corner of the area, which lies at (10 - 50, 5 - 25) = (-40,
  // -20).
  EXPECT_EQ(setup->getPaperImageOrigin(), KvGePoint2d(40, 20));
  EXPECT_EQ(validator->setPlotPaperUnits(setup, PageSetup::kInches), eOk);
  expectPlaced(setup, 1.95 / 25.4, 0, 79.75);
  EXPECT_EQ(validator->setPlotPaperUnits(setup, PageSetup::kMillimeters), eOk);
  EXPECT_EQ(validator->setPlotRotation(setup, PageSetup::k90degrees), eOk);
  // After the rotation the 100 units lie along the 257, so the scale is 2.57. The other side takes
  // 50 * 2.57 = 128.5 of the 195, which leaves 33.25 on either side.
  expectPlaced(setup, 2.57, 33.25, 0);
  EXPECT_EQ(validator->setStdScaleType(setup, PageSetup::k1_2), eOk);
  expectPlaced(setup, 0.5, (195 - 25) / 2., (257 - 50) / 2.);
}

TEST_F(Measuring, eachPlotTypeHasItsArea) {
  addHouse(); // 80 by 90 seen from above, 80 by 35 seen from the front
  const KvDbObjectId view = addView(L"Detail");
  openAs<View>(view)->setWidth(39);
  openAs<View>(view)->setHeight(10);
  const KvDbPlotSettingsPtr setup = newSetup(true);
  EXPECT_EQ(validator->setPlotViewName(setup, L"Detail"), eOk);
  // The corners may come in either order: x goes from 65 back to 0, and the area is still 65 by
  // 10.
  EXPECT_EQ(validator->setPlotWindowArea(setup, 65, 0, 0, 10), eOk);
  // Seen from the front, the flat limits have no height, so the extents of the house are used. The
  // doubled kZ shows that the length of the direction does not matter.
  const struct {
    PageSetup::PlotType type;
    KvGeVector3d direction;
    double width, height;
  } cases[] = {{PageSetup::kExtents, kZ, 80, 90},
               {PageSetup::kLimits, kZ * 2, 12, 9},
               {PageSetup::kLimits, -kY, 80, 35},
               {PageSetup::kWindow, kZ, 65, 10},
               {PageSetup::kView, kZ, 39, 10}};
  for (const auto& [type, direction, width, height] : cases) {
    SCOPED_TRACE(type);
    tile()->setViewDirection(direction);
    fitOnA4(setup, type);
    EXPECT_EQ(result, eOk);
    // The width limits the scale in each case. For 39 by 10 it is 195 / 39 = 5, and the height of
    // 50 leaves 103.5 on either side.
    expectPlaced(setup, 195 / width, 0, (257 - height * 195 / width) / 2);
  }
  EXPECT_EQ(openAs(view)->erase(), eOk);
  // The named view is gone, so nothing can be measured. The call returns an error, and the
  // placement from the last case stays.
  EXPECT_NE(validator->setPlotCentered(setup, true), eOk);
  expectPlaced(setup, 5, 0, 103.5);
  Data(tile())->setView(tile(), {}, kZ, kY, 100, 50, false, {10, 5}); // panned
  // Neither corner follows the pan. The window goes from (65, 3) to (2, 10), so its lower left
  // corner is (2, 3), and the origin is its negative.
  for (const auto& [type, corner] :
       {std::pair(PageSetup::kWindow, KvGePoint2d(-2, -3)), {PageSetup::kLimits, {0, 0}}}) {
    EXPECT_EQ(validator->setPlotType(setup, type), eOk);
    EXPECT_EQ(validator->setPlotWindowArea(setup, 65, 3, 2, 10), eOk);
    EXPECT_EQ(setup->getPaperImageOrigin(), corner);
  }
}

TEST_F(Measuring, aSheetIsMeasuredThroughItsOwnViewport) {
  const KvDbPlotSettingsPtr setup = newSetup(false);
  fitOnA4(setup, PageSetup::kDisplay);
  EXPECT_EQ(result, eNullObjectId); // the layout has never been current, so it has no viewport
  fitOnA4(setup, PageSetup::kExtents);
  expectPlaced(setup, 195 / 12., 0, (257 - 195 * 0.75) / 2); // an empty layout has only its limits, 12 by 9
  EXPECT_EQ(validator->setPlotWindowArea(setup, 1, 1, 40, 11), eOk);
  fitOnA4(setup, PageSetup::kWindow);
  expectPlaced(setup, 5, 0, 103.5);
  // The overall viewport must not count as content of its own sheet: the extents remain the limits
  // of 12 by 9.
  overallViewport();
  EXPECT_EQ(validator->setPlotType(setup, PageSetup::kExtents), eOk);
  expectPlaced(setup, 195 / 12., 0, (257 - 195 * 0.75) / 2);
  // A window of 4 by 2 replaces the limits. The scale is 195 / 4, and the height of 97.5 leaves
  // 79.75 on either side.
  addWindow();
  fitOnA4(setup, PageSetup::kExtents);
  expectPlaced(setup, 195 / 4., 0, (257 - 195 / 2.) / 2);
}

TEST_F(Measuring, whatIsNotFiniteIsNotStored) {
  const KvDbPlotSettingsPtr setup = newSetup(true);
  EXPECT_EQ(validator->setPlotWindowArea(setup, 0, 0, 39, 10), eOk);
  fitOnA4(setup, PageSetup::kWindow);
  // Both ends are finite, but the width of 3.4e308 is more than a double can hold and becomes
  // infinite. The call is refused, and the setup keeps the scale and origin of the earlier window.
  EXPECT_EQ(validator->setPlotWindowArea(setup, -1.7e308, 0, 1.7e308, 10), eInvalidInput);
  expectPlaced(setup, 5, 0, 103.5);
}

} // namespace
