/*
 * Checks how page setups and layouts hold, derive and pass on their plot settings. A test brings
 * an object into a state through its own setters, through KvDbSetPlotSettingsPE, which writes
 * single values, or through the validator, which also looks up papers, devices and style sheets,
 * and then reads the state back from the object. Copying, undo and filing are judged by comparing
 * whole objects with sameObjects, or by asking which database an id belongs to. Office and
 * ColorSheets supply a device, its papers and a style sheet loader; tests that create an Office
 * refresh the validator's lists before they use it.
 */
#include "DbIdMapping.h"
#include "DbPlaceHolder.h"
#include "DbProxyObject.h"
#include "DbVisualStyle.h"
#include "Files.h"
#include "Dictionaries/RoundTripRecord.h"
#include "KvRxDynamicLinker.h"
#include "PsPlotStyleServices.h"
#include "SaveAndLoad.h"
#include "TestLayouts.h"
#include "Unchecked.h"
#include "Variables/DbDrawingSettings.h"

namespace {

// Every comparison with NaN except != is false, so a range check such as "x < 0" lets it through.
// The setters have to reject it explicitly, which the tests below verify.
constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();
// Puts the two output parameters into one value, so that a single EXPECT_EQ compares width and
// height and prints both on failure.
std::pair<double, double> paperOf(const Page* setup) {
  std::pair<double, double> size;
  setup->getPlotPaperSize(size.first, size.second);
  return size;
}

// --- page setups

TEST_F(Layouts, aPageSetupGetsItsExtensionDictionaryBackFromAnotherOwner) {
  const KvDbObjectId id = edit(second)->objectId();
  openAs(id)->createExtensionDictionary();
  const KvDbObjectId dictionary = openAs(id)->extensionDictionary();
  // Damages the link on purpose: the page setup still names this dictionary, but the dictionary
  // now claims that the layer owns it. Composing the setup for DWG has to restore the owner from
  // the setup's side.
  openAs(dictionary)->setOwnerId(database->getLayerZeroId());
  ways::compose({id}, {Via::kDwg, KvDb::vAC32});
  EXPECT_EQ(openAs(dictionary)->ownerId(), id);
}

TEST_F(Layouts, aPageSetupKnowsItsPaperInUnitsOfPaperSpace) {
  // All rows use paper of 297 x 210 with margins left 5, bottom 10, right 20 and top 15. The
  // minimum is the negated margin pair, the maximum the paper size minus that pair: 297 - 5 = 292
  // and 210 - 10 = 200. Turned by 90 degrees the paper is 210 x 297, and top and left take the
  // places of left and bottom: 210 - 15 = 195, 297 - 5 = 292. At 270 degrees the scale 1:2 doubles
  // everything, so 210 - 10 = 200 becomes 400. A zero denominator counts as 1:1.
  const struct {
    Page::PlotRotation rotation;
    Page::PlotPaperUnits units;
    double numerator, denominator;
    KvGePoint2d min, max;
  } cases[] = {{Page::k0degrees, Page::kMillimeters, 1, 1, {-5, -10}, {292, 200}},
               {Page::k90degrees, Page::kMillimeters, 1, 1, {-15, -5}, {195, 292}},
               {Page::k180degrees, Page::kMillimeters, 1, 1, {-20, -15}, {277, 195}},
               {Page::k270degrees, Page::kMillimeters, 1, 2, {-20, -40}, {400, 554}},
               {Page::k0degrees, Page::kInches, 1, 1, {-5 / 25.4, -10 / 25.4}, {292 / 25.4, 200 / 25.4}},
               {Page::k0degrees, Page::kMillimeters, 3, 0, {-5, -10}, {292, 200}}};
  const KvDbLayoutPtr sheet = edit(second);
  const auto raw = KvDbSetPlotSettingsPE::cast(sheet);
  // Clears the switches that the layout brought along, so that the table alone decides the result.
  EXPECT_EQ(raw->setPlotLayoutFlags(sheet, 0), eOk);
  EXPECT_EQ(raw->setPlotPaperSize(sheet, 297, 210), eOk);
  EXPECT_EQ(raw->setMargins(sheet, 5, 10, 20, 15), eOk);
  for (const auto& each : cases) {
    EXPECT_EQ(raw->setPlotRotation(sheet, each.rotation), eOk);
    EXPECT_EQ(raw->setPlotPaperUnits(sheet, each.units), eOk);
    EXPECT_EQ(raw->setPrintScale(sheet, each.numerator, each.denominator), eOk);
    KvGeExtents2d drawn;
    KvDbLayoutImpl::getLayoutPaperExtents(sheet, drawn);
    // Two separate functions compute this rectangle, and both have to agree with the table. The
    // pointer difference in the message is the index of the failing row.
    for (const KvGeExtents2d& paper : {Page::paperSpaceLayoutSize(sheet), drawn})
      EXPECT_TRUE(paper.minPoint().isEqualTo(each.min) && paper.maxPoint().isEqualTo(each.max)) << &each - cases;
  }
  // The model layout has no sheet, which is reported as invalid extents and not as an empty
  // rectangle at the origin.
  EXPECT_FALSE(Page::paperSpaceLayoutSize(look(model)).isValidExtents());
  // The first margin, 1, would be acceptable by itself. That the left margin is still 5 at the end
  // shows that the arguments are checked before the first one is stored.
  EXPECT_EQ(raw->setMargins(sheet, 1, kNoNumber, 1, 1), eInvalidInput);
  EXPECT_EQ(raw->setMediaName(nullptr, L"A4"), eNullPointer);
  EXPECT_EQ(sheet->getLeftMargin(), 5);
}

// Follows one setup through a chain of shading changes. Each step starts from what the previous
// one left, so the order matters.
TEST_F(Layouts, shadingNeedsItsObjectAndItsLevel) {
  const KvDbPlotSettingsPtr setup = addSetup();
  EXPECT_TRUE(setup->plotWireframe());
  // A visual style needs an object to refer to; the type alone is refused. The next call passes
  // the same type with an id and succeeds.
  EXPECT_EQ(setup->setShadePlot(Page::kVisualStyle), eInvalidInput);
  EXPECT_EQ(setup->setShadePlot(Page::kVisualStyle, styleNamed(L"Wireframe")), eOk);
  // The answer depends on the style that is referred to and not just on the type: kVisualStyle
  // with "Wireframe" still plots as wireframe, with "Realistic" as raster.
  EXPECT_TRUE(setup->plotWireframe());
  EXPECT_EQ(setup->setShadePlot(Page::kVisualStyle, styleNamed(L"Realistic")), eOk);
  EXPECT_TRUE(setup->plotAsRaster());
  // Hidden plotting has no use for an object. The call succeeds all the same, but the id is
  // dropped, so no stale reference stays behind.
  EXPECT_EQ(setup->setShadePlot(Page::kHidden, styleNamed(L"Realistic")), eOk);
  EXPECT_TRUE(setup->shadePlotId().isNull());
  EXPECT_EQ(setup->setShadePlot(Page::kRenderPreset, view), eWrongClass);
  // A view is no render preset, and the normal call has just said so. Storing it unchecked
  // imitates a damaged drawing, for which the setup has to fall back to wireframe.
  storeUnchecked(setup, [&](Page& damaged) { EXPECT_EQ(damaged.setShadePlot(Page::kRenderPreset, view), eOk); });
  EXPECT_TRUE(setup->plotWireframe());
  // A resolution of one's own is accepted only at level kCustom. The error tells the two cases
  // apart: eNotImplemented for the wrong level, eInvalidInput for a number that is too small once
  // the level is right.
  EXPECT_EQ(errorCodeOf([&] { setup->setShadePlotCustomDPI(300); }), eNotImplemented);
  setup->setShadePlotResLevel(Page::kCustom);
  EXPECT_EQ(errorCodeOf([&] { setup->setShadePlotCustomDPI(99); }), eInvalidInput);
}

TEST_F(Layouts, aPresetThatIsKeptUnreadPlotsAsRaster) {
  const KvDbPlotSettingsPtr setup = addSetup();
  // A proxy keeps the data of an object whose class is not available. Unlike the view in the test
  // above, it may be a genuine preset, so the setup accepts it and plots as raster instead of
  // wireframe.
  const KvDbProxyObjectPtr preset = kvObjectToProxy(*addSetup(L"Stands in"), KvDb::vAC32, KvDb::MaintReleaseVer(0));
  EXPECT_EQ(setup->setShadePlot(Page::kRenderPreset, database->addKvDbObject(preset)), eOk);
  EXPECT_TRUE(setup->plotAsRaster());
}

TEST_F(Layouts, aStyleThatOnlyAPageSetupHasIsSaved) {
  // Nothing but the page setup created below refers to this style, so saving has to count that
  // reference as a use.
  const KvDbObjectId style =
      openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->setAt(L"*", KvDbVisualStyle::createObject());
  EXPECT_EQ(addSetup()->setShadePlot(Page::kVisualStyle, style), eOk);
  // Ids belong to one database, so the style is looked up in the loaded drawing by its handle,
  // which a file preserves.
  EXPECT_FALSE(throughFile(database, {})->getKvDbObjectId(style.getHandle()).isErased());
}

// The other drawing has a visual style "Shaded" of its own.
TEST_F(Layouts, copiesInAnotherDrawingArePlottedWithTheSameVisualStyle) {
  const KvDbObjectId styles = database->getVisualStyleDictionaryId(true);
  const KvDbObjectId ours = openAs<KvDbDictionary>(styles)->setAt(L"Ours", KvDbVisualStyle::createObject());
  // "Ours" is missing in the destination and has to be brought along, whereas "Shaded" exists
  // there already and has to be found by name. Each round uses a fresh destination, so the first
  // result cannot help the second.
  for (const KvDbObjectId& style : {ours, styleNamed(L"Shaded")}) {
    const KvDbPlotSettingsPtr setup = addSetup();
    EXPECT_EQ(setup->setShadePlot(Page::kVisualStyle, style), eOk);
    const KvDbObjectId viewport = addViewport(first);
    openAs<KvDbViewport>(viewport)->setShadePlot(KvDbViewport::kVisualStyle, style);
    const KvDbDatabasePtr other = services.createDatabase();
    const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
    copies->setDestDb(other);
    database->wblockCloneObjects({setup->objectId()}, other->getPlotSettingsDictionaryId(true), *copies,
                                 KvDb::kDrcIgnore);
    // The database is compared first, because an id that still points into the source drawing
    // could not be named by the other dictionary. Such an id yields "none", which matches neither
    // expected name.
    const auto nameOf = [&](const KvDbObjectId& copied) {
      const KvDbDictionaryPtr theirs = other->getVisualStyleDictionaryId(false).safeOpenObject();
      return copied.database() == other.get() ? theirs->nameAt(copied).toUtf8() : "none";
    };
    const std::string expected = style == ours ? "Ours" : "Shaded";
    // A pair is made with the original as its key; lookup then fills in the copy as its value.
    KvDbIdPair pair(setup->objectId());
    ASSERT_TRUE(copies->lookup(pair));
    EXPECT_EQ(nameOf(KvDbPlotSettingsPtr(pair.value().safeOpenObject())->shadePlotId()), expected);
    // The same mapping serves a second time, so the style may already be mapped when the viewport
    // arrives. Its reference has to end at a style of the same name either way.
    database->wblockCloneObjects({viewport}, other->getPaperSpaceId(), *copies, KvDb::kDrcIgnore);
    pair = KvDbIdPair(viewport);
    ASSERT_TRUE(copies->lookup(pair));
    EXPECT_EQ(nameOf(KvDbViewportPtr(pair.value().safeOpenObject())->shadePlotId()), expected);

    EXPECT_EQ(edit(first)->setShadePlot(Page::kVisualStyle, style), eOk);
    // Copying the whole drawing takes another path than copying single objects, so the layout's
    // reference is checked for it separately.
    const KvDbDatabasePtr whole = database->wblock();
    EXPECT_EQ(look(whole->findLayoutNamed(L"Layout1"))->shadePlotId().database(), whole.get());
  }
}

// These belong to other modules, and can be of any class.
TEST_F(Layouts, copiesInAnotherDrawingKeepTheirBackgroundsAndRenderPresets) {
  const KvDbDictionaryPtr named = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
  const KvDbObjectId scenery = named->setAt(L"ACAD_BACKGROUND", KvDbDictionary::createObject());
  // A placeholder is neither a background nor a preset, which shows that copying does not depend
  // on the class of the object referred to.
  const KvDbObjectId sky = openAs<KvDbDictionary>(scenery)->setAt(L"Sky", KvDbPlaceHolder::createObject());
  // Two viewports are needed because idsIn looks at one reference per object: the first refers to
  // the object as its background, the second as its render preset.
  const KvDbObjectId viewport = addViewport(first), rendered = addViewport(first);
  const KvDbObjectId view = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"North");
  const KvDbPlotSettingsPtr setup = addSetup();
  openAs<KvDbViewport>(viewport)->setBackground(sky);
  openAs<KvDbViewport>(rendered)->setShadePlot(KvDbViewport::kRenderPreset, sky);
  openAs<KvDbViewTableRecord>(view)->setBackground(sky);
  EXPECT_EQ(setup->setShadePlot(Page::kRenderPreset, sky), eOk);

  // Finds the one reference that was set on the original. A viewport without a background answers
  // with its shade plot id, which covers the second viewport; whatever is neither viewport nor
  // view is taken as a page setup.
  const auto idsIn = [](const KvDbObjectPtr& copy) {
    if (const auto it = KvDbViewport::cast(copy); !it.isNull())
      return it->background().isNull() ? it->shadePlotId() : it->background();
    if (const auto it = KvDbViewTableRecord::cast(copy); !it.isNull()) return it->background();
    return KvDbPlotSettingsPtr(copy)->shadePlotId();
  };
  for (const KvDbObjectId& original : {viewport, rendered, view, setup->objectId()}) {
    const KvDbDatabasePtr other = services.createDatabase();
    // Each class is cloned into the container it belongs to: a view into the view table, a page
    // setup into its dictionary, and viewports into paper space.
    const KvDbObjectId owner = original == view                ? other->getViewTableId()
                               : original == setup->objectId() ? other->getPlotSettingsDictionaryId(true)
                                                               : other->getPaperSpaceId();
    const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
    copies->setDestDb(other);
    database->wblockCloneObjects({original}, owner, *copies, KvDb::kDrcIgnore);
    KvDbIdPair pair(original);
    ASSERT_TRUE(copies->lookup(pair));
    const KvDbObjectId copied = idsIn(pair.value().safeOpenObject());
    SCOPED_TRACE(original.objectClass()->name().toUtf8());
    ASSERT_EQ(copied.database(), other.get());
    // It is not enough that a copy exists. It must have a dictionary as its owner, carry the same
    // name there, and that dictionary must be the one listed as ACAD_BACKGROUND in the
    // destination.
    const KvDbDictionaryPtr theirs = KvDbDictionary::cast(copied->ownerId().openObject());
    ASSERT_FALSE(theirs.isNull());
    EXPECT_EQ(theirs->nameAt(copied), L"Sky");
    EXPECT_EQ(KvDbDictionaryPtr(other->getNamedObjectsDictionaryId().safeOpenObject())->getAt(L"ACAD_BACKGROUND"),
              theirs->objectId());
  }
}

TEST_F(Layouts, undoBringsErasedPageSetupsBackThoughOthersWereAskedFor) {
  const KvDbObjectId setups = addSetup()->ownerId();
  database->startUndoRecord();
  EXPECT_EQ(openAs(setups)->erase(), eOk);
  // With the old dictionary erased, asking with true creates another one within the same undo
  // record. Undo therefore has to take back both steps, and an id remembered from this call must
  // not survive it.
  const KvDbObjectId made = database->getPlotSettingsDictionaryId(true);
  database->undo();
  EXPECT_EQ(database->getPlotSettingsDictionaryId(true), setups);
  database->redo();
  EXPECT_EQ(database->getPlotSettingsDictionaryId(true), made);
}

// Copies settings in three directions: from a page setup to a layout, back to a second setup, and
// into another drawing.
TEST_F(Layouts, aLayoutTakesOverAPageSetupAndNothingElse) {
  const KvDbPlotSettingsPtr setup = addSetup();
  fillSetup(setup);
  const KvDbLayoutPtr sheet = edit(second);
  // Given a value that differs from the setup's, so that the copy is seen to overwrite it. The
  // extension dictionary created next belongs to the layout itself and has to stay.
  sheet->setAnnoAllVisible(true);
  sheet->createExtensionDictionary();
  sheet->copyFrom(setup);
  EXPECT_EQ(sheet->getLayoutName(), L"Layout2");
  EXPECT_FALSE(sheet->extensionDictionary().isNull() || sheet->annoAllVisible());
  const KvDbPlotSettingsPtr back = addSetup(L"Back");
  // Going through the layout and back must lose nothing, so the second setup has to equal the
  // first.
  back->copyFrom(sheet);
  EXPECT_TRUE(sameObjects(setup, back));
  EXPECT_EQ(errorCodeOf([&] { back->copyFrom(database); }), eWrongType);
  // Whether a layout is the model's is part of what it is and not of how it is plotted. The model
  // type bit therefore must not come along, even though it sits among the plot flags.
  sheet->copyFrom(look(model));
  EXPECT_EQ(implOf<KvDbPlotSettingsImpl>(sheet)->m_plotLayoutFlags & KvPlotValues::kModelType, 0);

  const KvDbDatabasePtr other = services.createDatabase();
  const KvDbLayoutPtr abroad = edit(other->findLayoutNamed(L"Layout1"));
  // Ids of the source drawing would be meaningless here. The style is exchanged for one of the
  // destination, and the name of the plotted view is left empty, while plain switches such as
  // transparency are taken over.
  abroad->copyFrom(setup);
  EXPECT_TRUE(abroad->plotTransparency());
  EXPECT_EQ(abroad->shadePlotId().database(), other.get());
  EXPECT_EQ(abroad->getPlotViewName(), L"");
}

TEST_F(Layouts, pageSetupsComeBackFromEveryFilerAndVersion) {
  const KvDbPlotSettingsPtr setup = addSetup();
  fillSetup(setup);
  for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(setup, roundTrip(setup, way))) << way;
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21}) {
      // A copy is sent through the file, so that the original remains untouched for the
      // comparison.
      const KvDbPlotSettingsPtr loaded = saveAndLoad(roundTrip(setup, {Via::kCopy}), {via, version});
      EXPECT_TRUE(sameObjects(setup, loaded)) << Way{via, version};
      // Reading an older version must not leave an extension dictionary that the setup did not
      // have before it was saved.
      EXPECT_TRUE(loaded->extensionDictionary().isNull());
    }
  // Checked by number as well, since a value missing on both sides would still satisfy a
  // comparison of objects.
  EXPECT_EQ(roundTrip(setup, {Via::kDwg, KvDb::vAC15})->shadePlotCustomDPI(), 300);

  // Adds a foreign record next to the setup's own round trip data. After loading, the record
  // SHADEPLOT has been consumed, but the foreign one must still be there for whoever wrote it.
  KvRoundTripWriter others(setup);
  others.group(L"SOMEBODYS", 70, 3);
  others.append();
  KvRoundTripReader in(saveAndLoad(setup, {Via::kDwg, KvDb::vAC15}));
  EXPECT_TRUE(in.key(L"SOMEBODYS"));
  EXPECT_FALSE(in.key(L"SHADEPLOT"));
}

TEST_F(Layouts, aPageSetupHasTheGroupsOfTheFormat) {
  // The setup is not in any database; writing its DXF groups has to work without one.
  const KvDbPlotSettingsPtr setup = Page::createObject();
  fillSetup(setup);
  KvStaticRxObject<RecordingDxfFiler> file;
  file.tape.version = KvDb::vAC18;
  setup->dxfOutFields(&file);
  KvString text = KvString::fromUtf8(file.tape.text());
  // Numbers are recorded with six decimals; cutting them off turns "40:1.000000" into "40:1". The
  // ascending values make a swapped pair of fields visible in the text.
  text.replace(L".000000", L"");
  EXPECT_EQ(
      text.toUtf8(),
      "100:AcDbPlotSettings 1:Full 2:Plotter.pc3 4:Roll 6:Entrance 40:1 41:2 42:3 43:4 44:5 45:6 46:7 47:8 48:9 49:10 "
      "140:11 141:12 142:13 143:14 70:8523 72:2 73:3 74:3 7:Gray.ctb 75:26 76:4 77:5 78:1200 147:15 148:16 149:17");
}

// --- the validator

TEST_F(Layouts, withoutDevicesAWindowIsPlottedOnTheNearestCommonPaper) {
  const KvDbPlotSettingsPtr setup = addSetup(L"Detail");
  setup->setModelType(true);
  EXPECT_EQ(validator->setClosestMediaName(setup, 297, 210, Page::kMillimeters, false), eOk);
  // Plotting a window requires a window, so the same call fails here and succeeds once an area has
  // been set.
  EXPECT_EQ(validator->setPlotType(setup, Page::kWindow), eInvalidInput);
  // The corners are given crosswise and sorted for each axis: from (10, 0) and (0, 20) the upper
  // right corner becomes (10, 20).
  EXPECT_EQ(validator->setPlotWindowArea(setup, 10, 0, 0, 20), eOk);
  EXPECT_EQ(validator->setPlotType(setup, Page::kWindow), eOk);
  // 0.02 is 1/50, so the number is recognized as the standard scale k1_50.
  EXPECT_EQ(validator->setStdScale(setup, 0.02), eOk);

  // Looked up as "detail" although it was added as "Detail": names in the dictionary ignore case.
  const KvDbPlotSettingsPtr found =
      openAs<KvDbDictionary>(database->getPlotSettingsDictionaryId(false))->getAt(L"detail", KvDb::kForRead);
  EXPECT_EQ(found->getCanonicalMediaName(), L"ISO_A4_(297.00_x_210.00_MM)");
  EXPECT_EQ(found->plotRotation(), Page::k0degrees);
  EXPECT_EQ(found->stdScaleType(), Page::k1_50);
  EXPECT_EQ(found->getPlotCfgName(), L"None");
  EXPECT_EQ(reading<KvDbPlotSettingsImpl>(found)->m_windowUpperRight, KvGePoint2d(10, 20));
}

TEST_F(Layouts, theNearestPaperIsFoundAsItLiesOrTurned) {
  // The papers are compared both ways round. 162 x 229 is nearest to C5, which is listed as 229 x
  // 162, hence the turn by 90 degrees. With isPrintable set, the wanted size is compared with the
  // printable area, so 8 x 10.5 finds a sheet of 8.5 x 11.
  const struct {
    double width, height;
    Page::PlotPaperUnits units;
    bool isPrintable;
    const KvChar* name;
    Page::PlotRotation rotation;
  } cases[] = {{8.5, 11, Page::kInches, false, L"ANSI_A_(8.50_x_11.00_Inches)", Page::k0degrees},
               {8, 10.5, Page::kInches, true, L"Letter_(8.50_x_11.00_Inches)", Page::k0degrees},
               {162, 229, Page::kMillimeters, false, L"ISO_C5_(229.00_x_162.00_MM)", Page::k90degrees},
               {297, 210, Page::kPixels, false, L"VGA_(480.00_x_640.00_Pixels)", Page::k0degrees}};
  for (const auto& each : cases) {
    const KvDbPlotSettingsPtr setup = Page::createObject();
    EXPECT_EQ(validator->setClosestMediaName(setup, each.width, each.height, each.units, each.isPrintable), eOk);
    EXPECT_EQ(setup->getCanonicalMediaName().toUtf8(), KvString(each.name).toUtf8());
    EXPECT_EQ(setup->plotPaperUnits(), each.units);
    // For pixels the rotation is left open; just the name and the units are part of what is
    // promised.
    if (each.units != Page::kPixels) {
      EXPECT_EQ(setup->plotRotation(), each.rotation);
    }
  }
}

TEST_F(Layouts, theValidatorRefusesWhatMakesNoSenseAndChangesNothing) {
  const KvDbPlotSettingsPtr setup = addSetup();
  // Spaces are accepted where the listed name has underscores.
  EXPECT_EQ(validator->setCanonicalMediaName(setup, L"ISO A3 (420.00 x 297.00 MM)"), eOk);
  const KvDbPlotSettingsPtr before = roundTrip(setup, {Via::kCopy});
  // All calls run before the first check, since the elements of a braced list are evaluated in
  // order. A call that changed something would thus show in the comparison below, whichever it
  // was; the printed index tells which result was unexpected. 0.3 fails because it is no standard
  // scale, and kLimits and kLayout because they do not suit the kind of setup they are given to.
  const KvResult results[] = {validator->setPlotRotation(setup, Page::PlotRotation(4)),
                              validator->setStdScaleType(setup, Page::StdScaleType(35)),
                              validator->setStdScale(setup, 0.3),
                              validator->setStdScale(setup, kNoNumber),
                              validator->setCustomPrintScale(setup, 1, 0),
                              validator->setCustomPrintScale(setup, kNoNumber, 1),
                              validator->setPlotOrigin(setup, 1, kNoNumber),
                              validator->setPlotWindowArea(setup, 0, 0, HUGE_VAL, 1),
                              validator->setPlotType(setup, Page::kLimits),
                              validator->setPlotType(edit(model), Page::kLayout),
                              validator->setPlotPaperUnits(setup, Page::kPixels),
                              validator->setPlotCfgName(setup, L"Plotter"),
                              validator->setCanonicalMediaName(setup, L"Napkin"),
                              validator->setClosestMediaName(setup, kNoNumber, 1, Page::kInches, false),
                              validator->setCurrentStyleSheet(setup, L"Gray.ctb"),
                              validator->setPlotCentered(nullptr, true)};
  for (const KvResult& result : results) EXPECT_EQ(result, eInvalidInput) << &result - results;
  EXPECT_TRUE(sameObjects(before, setup));
  EXPECT_EQ(paperOf(setup), std::pair(420.0, 297.0));
}

TEST_F(Layouts, theValidatorForgetsDeviceAndPaperButKeepsSwitchesViewAndShading) {
  const KvDbPlotSettingsPtr setup = addSetup();
  fillSetup(setup);
  // Differs from what a page setup has by default, so that keeping it can be told from resetting
  // it. The same goes for the zoom switch set next.
  setup->setModelType(true);
  EXPECT_EQ(validator->setZoomToPaperOnUpdate(setup, true), eOk);
  EXPECT_EQ(validator->setDefaultPlotConfig(setup), eOk);
  EXPECT_EQ(setup->getPlotCfgName(), L"None");
  EXPECT_TRUE(setup->getCanonicalMediaName().isEmpty() && setup->getCurrentStyleSheet().isEmpty());
  EXPECT_EQ(paperOf(setup), std::pair(0.0, 0.0));
  EXPECT_EQ(setup->plotType(), Page::kDisplay);
  EXPECT_TRUE(setup->plotHidden() && setup->showPlotStyles() && setup->scaleLineweights() && setup->modelType());
  EXPECT_TRUE(reading<KvDbPlotSettingsImpl>(setup)->hasPlotFlag(KvPlotValues::kZoomToPaper));
  EXPECT_EQ(setup->getPlotViewName(), L"Entrance");
  EXPECT_EQ(setup->shadePlotId(), styleNamed(L"Shaded"));

  EXPECT_FALSE(setup->useStandardScale());
  // The default configuration has left a paper size of zero, and scaling to fit needs a sheet to
  // fit on, so a paper is chosen first.
  EXPECT_EQ(validator->setCanonicalMediaName(setup, L"ISO_A4_(210.00_x_297.00_MM)"), eOk);
  EXPECT_EQ(validator->setUseStandardScale(setup, true), eOk);
  // Starts at the one value the check rejects, so a getter that writes nothing fails the test.
  double scale = 1;
  setup->getStdScale(scale);
  EXPECT_TRUE(setup->useStandardScale());
  EXPECT_NE(scale, 1) << "to fit";
}

TEST_F(Layouts, eachSetupKeepsAPaperOfItsOwnSize) {
  KvDbPlotSettingsPtr setups[2];
  // The width is declared in the loop header and rises with each round, giving papers of 100 x 50
  // and 101 x 50.
  for (double width = 100; KvDbPlotSettingsPtr & setup : setups) {
    setup = Page::createObject();
    const auto raw = KvDbSetPlotSettingsPE::cast(setup);
    EXPECT_EQ(raw->setPlotPaperUnits(setup, Page::kMillimeters), eOk);
    EXPECT_EQ(raw->setPlotPaperSize(setup, width++, 50), eOk);
    // This name stands for the size the setup already has, so choosing it must not change that
    // size.
    EXPECT_EQ(validator->setCanonicalMediaName(setup, L"none_user_media"), eOk);
  }
  // The listed papers have the indices 0 to 45, and 46 is the extra entry for a setup with a size
  // of its own. It is asked for after the second setup was handled, so one shared entry would show
  // 101 here.
  EXPECT_EQ(validator->getLocalMediaName(setups[0], 46), L"Previous paper size (100.00 x 50.00 Millimeters)");
  EXPECT_EQ(paperOf(setups[1]), std::pair(101.0, 50.0));
  KvDbPlotSettingsValidator::Names names;
  EXPECT_EQ(validator->canonicalMediaNameList(edit(first), names), eOk);
  EXPECT_EQ(names.size(), 46u);
  // A layout without such a paper has no entry 46 and gets an empty name.
  EXPECT_EQ(validator->getLocalMediaName(edit(first), 46), L"");
}

// Plays a host with one device. It registers itself as the validator's extension on construction
// and withdraws on destruction, so it has to outlive each call that may ask it. Its answers
// contain awkward cases: a paper without data, a default given by its local name, and sizes in
// inches.
struct Office : KvStaticRxObject<KvDbPlotSettingsValidatorPE> {
  Office() { KvDbPlotSettingsValidator::desc()->addX(desc(), this); }
  ~Office() override { KvDbPlotSettingsValidator::desc()->delX(desc()); }
  KvResult getDeviceList(KvArray<KvString>& devices) override { return devices.append(L"Plotter.pc3"), eOk; }
  KvResult getMediaList(const KvString&, KvArray<KvDbPlotMediaInfo>& media, bool) override {
    // "Lost" comes first so that code which simply takes the first paper, or stops at one it
    // cannot measure, is caught.
    for (const KvChar* name : {L"Lost", L"Roll", L"ISO_A3_(420.00_x_297.00_MM)"})
      media.append({name, KvString(L"Our ") + name});
    return eOk;
  }
  // Returns the local name although setups store the canonical one, so the validator has to
  // translate "Our Roll" into "Roll".
  KvResult getDefaultMediaName(const KvString&, KvString& name) override { return name = L"Our Roll", eOk; }
  KvResult getMediaInfo(const KvString&, KvDbPlotMediaInfo& media) override {
    if (media.canonicalName == L"Lost") return eNotAvailable;
    const double width = media.canonicalName == L"Roll" ? 10 : 30;
    // The right side is built completely before it is assigned, so reading the two names from the
    // object being overwritten works.
    media = {media.canonicalName, media.localName, width, 20, 1, 2, 3, 4, Page::kInches};
    return eOk;
  }
  KvResult getPlotStyleSheetList(KvArray<KvString>& sheets, KvDbDatabase*) override {
    return sheets.append(ownSheet()), eOk;
  }
  static KvString ownSheet() { return KvString::fromUtf8(testing::internal::GetArgvs().front()); } // any existing file
};

TEST_F(Layouts, aHostWithADeviceGetsItsPapers) {
  Office office;
  // The lists may have been filled before this host existed; refreshing makes the validator ask
  // again.
  validator->refreshLists(nullptr);
  KvDbPlotSettingsValidator::Names devices;
  validator->plotDeviceList(devices);
  ASSERT_EQ(devices.size(), 2u);
  KvDbPlotSettingsValidator::Names sheets;
  EXPECT_EQ(validator->plotStyleSheetList(sheets), eOk);
  ASSERT_EQ(sheets.size(), 1u);
  EXPECT_EQ(KvString(sheets[0]), Office::ownSheet());
  validator->refreshLists(nullptr); // as another thread may do; the names remain
  const KvDbPlotSettingsPtr setup = addSetup();
  const KvDbPlotSettingsPtr before = roundTrip(setup, {Via::kCopy});
  // The host's error for this paper is passed on unchanged, and neither device nor paper is
  // stored.
  EXPECT_EQ(validator->setPlotCfgName(setup, devices[1], L"Lost"), eNotAvailable);
  EXPECT_TRUE(sameObjects(before, setup));

  // The device is found regardless of case. As no paper is named, the host's default is used: 10 x
  // 20 inches are stored as 254 x 508 millimeters, and the top margin of 2 inches as 50.8.
  EXPECT_EQ(validator->setPlotCfgName(setup, L"PLOTTER.pc3"), eOk);
  EXPECT_EQ(setup->getCanonicalMediaName(), L"Roll");
  EXPECT_EQ(paperOf(setup), std::pair(254.0, 508.0));
  EXPECT_EQ(setup->getTopMargin(), 50.8);
  // "Roll" exists at the plotter alone, so leaving the device replaces it with the default paper
  // of the common list.
  EXPECT_EQ(validator->setPlotCfgName(setup, L"none"), eOk);
  EXPECT_EQ(setup->getCanonicalMediaName(), L"Letter_(8.50_x_11.00_Inches)");
  EXPECT_EQ(validator->setCanonicalMediaName(setup, L"ISO_A3_(420.00_x_297.00_MM)"), eOk);
  EXPECT_EQ(validator->setPlotCfgName(setup, L"Plotter.pc3"), eOk);
  EXPECT_EQ(setup->getCanonicalMediaName(), L"ISO_A3_(420.00_x_297.00_MM)"); // the paper that the user chose is kept
  validator->refreshLists(nullptr); // the sizes of the papers are not known any more
  // Forces the sizes to be fetched again. 10 x 20 is nearer to 11 x 20 than 30 x 20 is, and
  // "Lost", which cannot be measured, must not end the search.
  EXPECT_EQ(validator->setClosestMediaName(setup, 11, 20, Page::kInches, false), eOk);
  EXPECT_EQ(setup->getCanonicalMediaName(), L"Roll");
}

// Replaces the loader for plot style tables: each stream gives a color dependent table, whatever
// it contains. That is why any existing file can serve as a style sheet.
struct ColorSheets : KvPsPlotStyleServices {
  struct Table : KvPsPlotStyleTable {
    bool isColorDependent() const override { return true; }
  };
  void initModule() override {}
  void uninitModule() override {}
  KvSmartPtr<KvPsPlotStyleTable> loadPlotStyleTable(KvStreamBuf*) override {
    return KvRxObjectImpl<Table, KvPsPlotStyleTable>::createObject();
  }
};
KV_REGISTER_STATIC_MODULE("PlotStyleServices", ColorSheets);

TEST_F(Layouts, aStyleSheetMustBeOfTheDrawingsKind) {
  Office office;
  validator->refreshLists(nullptr);
  const KvDbPlotSettingsPtr setup = addSetup();
  // The refused case has to come first: the setup has no sheet yet, so an empty name afterwards
  // shows that nothing was stored.
  for (const bool byColor : {false, true}) {
    KvDbDrawingSettings::of(database).setPSTYLEMODE(byColor);
    EXPECT_EQ(validator->setCurrentStyleSheet(setup, Office::ownSheet()), byColor ? eOk : eInvalidInput);
    EXPECT_EQ(setup->getCurrentStyleSheet().isEmpty(), !byColor);
  }
  // Removing the sheet is possible without a lookup in the list.
  EXPECT_EQ(validator->setCurrentStyleSheet(setup, L""), eOk);
}

} // namespace
