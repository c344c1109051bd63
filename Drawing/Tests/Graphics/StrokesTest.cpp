// What the lines of a drawing look like: layer, colour, width and dashes.
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbLinetypeTableRecord.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbSetPlotSettingsPE.h"
#include "DbSymUtl.h"
#include "DbViewport.h"
#include "DrawnLines.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "KvRxDynamicLinker.h"
#include "PsPlotStyleServices.h"
#include "TestReferences.h"
#include "Variables/DbDrawingSettings.h"
#include "Windows/OpenWindow.h"
#include "XRef/TestXrefs.h"

namespace {

class Strokes : public References {
protected:
  Strokes() {
    context.setDatabase(database, false);
    // Scales the dashes below: 3 and -1.5 are expected as [6 -3] in the strokes.
    database->setLTSCALE(2);
    const auto dashed = add<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
    dashed->setNumDashes(2);
    dashed->setDashLengthAt(0, 3);
    // Negative lengths are gaps, positive ones are dashes.
    dashed->setDashLengthAt(1, -1.5);
    const auto walls = add<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
    walls->setColorIndex(1);
    // Lineweights count hundredths of a millimetre, so this is 0.50 mm. Roof has no weight of its
    // own and is expected with the default of 25.
    walls->setLineWeight(KvDb::LineWeight(50));
    walls->setLinetypeObjectId(dashed->objectId());
    add<KvDbLayerTableRecord>(database->getLayerTableId(), L"Roof")->setColorIndex(5);
  }
  template<class Record> static KvSmartPtr<Record> add(const KvDbObjectId& table, const KvChar* name) {
    return openAs<Record>(addRecord<Record>(table, name));
  }
  KvDbLayerTableRecordPtr layer(const KvChar* name) {
    return openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(name, database));
  }
  // Leaves colour, weight and linetype as a new line has them, so what strokeOf() shows comes from
  // the layer unless the test sets more.
  KvDbLinePtr lineOn(const KvChar* layer) {
    const KvDbLinePtr line = openAs<KvDbLine>(addLine(database->getModelSpaceId(), {}, {1, 0, 0}));
    EXPECT_EQ(line->setLayer(layer), eOk);
    return line;
  }
  // Returns a text for any other number of lines as well, so that a failed test shows it instead
  // of reading a missing element.
  std::string strokeOf(const KvDbEntity* entity) {
    DrawnLines lines(context);
    lines.draw(entity);
    return lines.all.size() == 1 ? describe(lines.all[0].stroke) : "not one line";
  }

  KvStaticRxObject<KvGiContextForDbDatabase> context;
};

// The defaults take everything from the layer: colour 256 means ByLayer, and 0 means ByBlock. A
// case names just what differs, so {L"Walls"} changes the layer alone.
struct Look {
  const KvChar* layer = L"0";
  KvUInt16 color = 256;
  int weight = KvDb::kLineWeightByLayer;
  const KvChar* linetype = L"ByLayer";

  // Sets all four properties, because the same entities are used for one case after another and
  // must keep nothing of the previous one.
  void applyTo(KvDbEntity* entity) const {
    EXPECT_EQ(entity->setLayer(layer), eOk);
    EXPECT_EQ(entity->setColorIndex(color), eOk);
    EXPECT_EQ(entity->setLineWeight(KvDb::LineWeight(weight)), eOk);
    EXPECT_EQ(entity->setLinetype(linetype), eOk);
  }
};

TEST_F(Strokes, followLayersAndBlocksTwoBlocksDeep) {
  constexpr Look kPlain, kByBlock{L"0", 0, KvDb::kLineWeightByBlock, L"ByBlock"};
  // `line` is in Leaf, `inner` inserts Leaf in Frame, and `outer` inserts Frame. Layer 0 takes the
  // layer of the insertion around it, and ByBlock takes that insertion's property. In the fifth
  // case both rules pass through `inner` to `outer`: Roof, colour 2, weight 70, dashed. In the
  // fourth, the colour 3 and weight 70 of `inner` do not matter, since the line asks its layer. In
  // the ninth, nothing is left around `outer` to ask, which gives white, 25 and no dashes in spite
  // of Walls.
  const struct {
    Look line, inner, outer;
    const char* expected;
  } cases[] = {
      {kPlain, kPlain, {L"Walls"}, "Walls #FF0000 50 [6 -3]"},
      {kPlain, {L"Roof"}, {L"Walls"}, "Roof #0000FF 25"},
      {{L"Walls"}, {L"Roof"}, {L"Roof", 3}, "Walls #FF0000 50 [6 -3]"},
      {kPlain, {L"Roof", 3, 70}, kPlain, "Roof #0000FF 25"},
      {kByBlock, kByBlock, {L"Roof", 2, 70, L"Dashed"}, "Roof #FFFF00 70 [6 -3]"},
      {kByBlock, {L"Walls"}, {L"Roof", 2, 70}, "Walls #FF0000 50 [6 -3]"},
      {kByBlock, kPlain, {L"Walls", 2}, "Walls #FF0000 50 [6 -3]"},
      {{L"Roof", 0}, kByBlock, {L"Walls", 4}, "Roof #00FFFF 25"},
      {kByBlock, kByBlock, {L"Walls", 0, KvDb::kLineWeightByBlock, L"ByBlock"}, "Walls #FFFFFF 25"},
      {{L"Defpoints", 30, 5, L"Dashed"}, kPlain, {L"Walls"}, "Defpoints #FF7F00 5 [6 -3]"},
  };
  // Has to exist before the last case puts the line on it, or setLayer() would fail.
  add<KvDbLayerTableRecord>(database->getLayerTableId(), L"Defpoints");
  const KvDbObjectId leaf = addBlock(L"Leaf"), frame = addBlock(L"Frame");
  const KvDbEntityPtr line = openAs<KvDbEntity>(addLine(leaf, {}, {1, 0, 0}));
  const KvDbEntityPtr inner = place(leaf, {}, frame), outer = place(frame);
  for (const auto& each : cases) {
    each.line.applyTo(line);
    each.inner.applyTo(inner);
    each.outer.applyTo(outer);
    // The difference of the addresses is the index of the case, which works because `each` is a
    // reference into the array.
    EXPECT_EQ(strokeOf(outer), each.expected) << "case " << &each - cases;
  }
}

TEST_F(Strokes, ofOneViewportWhereTheLayerHasItsOwnColour) {
  const KvDbBlockTableRecordPtr sheet = openAs<KvDbBlockTableRecord>(database->getPaperSpaceId());
  const KvDbObjectId viewport = sheet->appendKvDbEntity(KvDbViewport::createObject()),
                     other = sheet->appendKvDbEntity(KvDbViewport::createObject());
  // The colour for all viewports without one of their own. The next call with a viewport id must
  // not change it for the other viewport.
  layer(L"Roof")->setColorIndex(5);
  KvCmColor green;
  green.setColorIndex(3);
  layer(L"Roof")->setColor(green, viewport);
  const KvDbLinePtr line = lineOn(L"Roof");
  const KvGiViewport camera;
  // The first pair fixes the type of the list, so the second can be written in plain braces.
  for (const auto& [id, expected] : {std::pair(viewport, 0x00FF00u), {other, 0x0000FFu}}) {
    DrawnLines lines(context);
    // The id has to be known before drawing, since the colour of the layer is looked up for this
    // viewport.
    lines.vectorizer.setView(camera, id);
    lines.draw(line);
    EXPECT_EQ(lines.all.at(0).stroke.color, expected);
  }
}

TEST_F(Strokes, ofColour7ContrastWithTheBackground) {
  const KvDbLinePtr line = lineOn(L"0");
  EXPECT_EQ(strokeOf(line), "0 #FFFFFF 25");
  // Colour 7 is white on a dark background and black on a light one. The same context is used
  // again, so the new background must have its effect without a reload.
  context.setPaletteBackground(0xF0FFFF);
  EXPECT_EQ(strokeOf(line), "0 #000000 25");
}

// Colour 1, and the name "Grey", are plotted in colour 8 with the second lineweight of the table.
struct PlotStyles : KvPsPlotStyleServices {
  struct Table : KvPsPlotStyleTable {
    bool isColorDependent() const override { return isByColor; }
    // The index counts from 0, so index 0 is colour 1. Other colours have no style and keep their
    // own look.
    std::optional<KvPsPlotStyleData> plotStyleAt(int index) const override {
      return index == 0 ? grey() : std::nullopt;
    }
    std::optional<KvPsPlotStyleData> plotStyleAt(const KvString& name) const override {
      return name == L"Grey" ? grey() : std::nullopt;
    }
    // The weight 2 in grey() counts from 1 and so means index 1 here: 0.35 mm, expected as 35. A
    // wrong index would give 9 and be noticed.
    double lineweightAt(int index) const override { return index == 1 ? 0.35 : 9; }
    static std::optional<KvPsPlotStyleData> grey() {
      KvPsPlotStyleData style;
      style.color.emplace(KvUInt8(128), KvUInt8(128), KvUInt8(128));
      style.lineWeight = 2;
      return style;
    }
  };
  void initModule() override {}
  void uninitModule() override {}
  // The stream is not read, so any file that can be opened will do as a style sheet.
  KvSmartPtr<KvPsPlotStyleTable> loadPlotStyleTable(KvStreamBuf*) override {
    return KvRxObjectImpl<Table, KvPsPlotStyleTable>::createObject();
  }
  // Static because the library creates the tables, out of reach of the tests. It has to be set
  // before a table is loaded and used.
  static inline bool isByColor;
};
// The library finds the plot style services by this module name, so the class above takes their
// place in this program.
KV_REGISTER_STATIC_MODULE("PlotStyleServices", PlotStyles);

TEST_F(Strokes, ofAPlotFollowItsPlotStyles) {
  const KvDbLayoutPtr layout = openAs<KvDbLayout>(database->currentLayoutId());
  // The layout must ask for plot styles, or its style sheet would have no effect on the plot.
  layout->setPlotPlotStyles(true);
  const auto access = KvDbBaseDatabasePE::cast(database);
  for (const bool isByColor : {true, false}) {
    PlotStyles::isByColor = isByColor;
    // The mode of the drawing must agree with the kind of table: colour-dependent or with named
    // styles.
    KvDbDrawingSettings::of(database).setPSTYLEMODE(isByColor);
    // New lines for each mode, since the styled one gets a colour in the first round and a style
    // name in the second.
    const KvDbLinePtr styled = lineOn(L"Roof"), plain = lineOn(L"Roof");
    EXPECT_EQ(isByColor ? styled->setColorIndex(1) : styled->setPlotStyleName(L"Grey"), eOk);
    context.setPlotGeneration(true);
    // Tries a sheet that cannot be found first. No table is then in use with colours, while named
    // styles keep their type.
    EXPECT_EQ(KvDbSetPlotSettingsPE::cast(layout)->setStyleSheet(layout, L"missing.ctb"), eOk);
    access->loadPlotstyleTableForActiveLayout(&context, database);
    EXPECT_EQ(context.plotStyleType(), isByColor ? KvGiContext::kNoPlotStyles : KvGiContext::kPlotStylesByName);
    // The path of the running test program, a file that exists wherever the test runs.
    const std::string anyFile = testing::internal::GetArgvs().front();
    EXPECT_EQ(KvDbSetPlotSettingsPE::cast(layout)->setStyleSheet(layout, KvString::fromUtf8(anyFile.c_str())), eOk);
    access->loadPlotstyleTableForActiveLayout(&context, database);
    // 128 is hexadecimal 80 in all three parts. The plain line has colour 5, which has no style in
    // the table, and stays blue.
    EXPECT_EQ(strokeOf(styled), "Roof #808080 35");
    EXPECT_EQ(strokeOf(plain), "Roof #0000FF 25");
    // Without plot generation the loaded table must be ignored. The line with colour 1 is then
    // red, and the one with a named style has the blue of its layer again.
    context.setPlotGeneration(false);
    EXPECT_EQ(strokeOf(styled), isByColor ? "Roof #FF0000 25" : "Roof #0000FF 25") << "on the screen";
  }
}

TEST_F(Strokes, ofAPlotFollowThePlotStylesOfItsOwnLayout) {
  PlotStyles::isByColor = true;
  KvDbDrawingSettings::of(database).setPSTYLEMODE(true);
  const KvDbObjectId model = database->findLayoutNamed(L"Model"), sheet = database->findLayoutNamed(L"Layout1");
  const KvDbLayoutPtr styled = openAs<KvDbLayout>(sheet);
  // Just the sheet gets plot styles and a style sheet, so the model has to come out without them.
  styled->setPlotPlotStyles(true);
  const std::string anyFile = testing::internal::GetArgvs().front();
  EXPECT_EQ(KvDbSetPlotSettingsPE::cast(styled)->setStyleSheet(styled, KvString::fromUtf8(anyFile.c_str())), eOk);
  // Goes through all four pairs of current and plotted layout. The plotted one has to decide, even
  // though the function called below speaks of the active layout.
  for (const KvDbObjectId& current : {model, sheet})
    for (const KvDbObjectId& shown : {model, sheet}) {
      database->setCurrentLayout(current);
      const OpenWindow plot(shown, OpenWindow::kPlot);
      KvDbBaseDatabasePE::cast(database)->loadPlotstyleTableForActiveLayout(plot.context, database);
      EXPECT_EQ(plot.context->plotStyleType() != KvGiContext::kNoPlotStyles, shown == sheet) << (current == sheet);
    }
}

TEST_F(Strokes, ofLettersHaveNoDashesAndThoseOfTrueTypeFontsNoWidth) {
  struct Context : KvStaticRxObject<KvGiContextForDbDatabase> { // all plot styles have dashes and a lineweight
    PStyleType plotStyleType() const override { return type; }
    // The colour is left out, so lines keep the red of their layer. The rest replaces weight 50 by
    // 70 and the dashes [6 -3] by [4 -2].
    void plotStyle(int, KvPsPlotStyleData& data) const override { data = {{}, std::vector<double>{4, -2}, 0.7}; }
    void plotStyle(KvDbStub*, KvPsPlotStyleData& data) const override { plotStyle(1, data); }
    void drawText(KvGiGeometrySink& sink, const KvGeMatrix3d& transform, const KvGeVector3d& extrusion,
                  const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags) const override {
      KvGiContextForDbDatabase::drawText(sink, transform, extrusion, style, text, length, flags);
      // Thrown after the base class has drawn the letters. So the test sees their strokes and also
      // whether the vectorizer restores its state when drawing a text fails.
      throw KvError(eOutOfMemory);
    }
    PStyleType type = kNoPlotStyles;
  } context;
  context.setDatabase(database, false);
  // A font counts as TrueType by its typeface or by the extension of its file, in capitals too,
  // even if it cannot be found.
  const struct {
    const KvChar *typeface, *file;
    bool isTrueType;
  } fonts[] = {{L"", L"missing.shx", false},
               {L"", L"DejaVuSans.ttf", true},
               {L"", L"missing.TTF", true},
               {L"Missing Typeface", L"", true}};
  const struct {
    KvGiContext::PStyleType type;
    const char *line, *letter;
  } plots[] = {{KvGiContext::kNoPlotStyles, "Walls #FF0000 50 [6 -3]", "Walls #FF0000 50"},
               {KvGiContext::kPlotStylesByColor, "Walls #FF0000 70 [4 -2]", "Walls #FF0000 70"},
               {KvGiContext::kPlotStylesByName, "Walls #FF0000 70 [4 -2]", "Walls #FF0000 70"}};
  const KvGePoint3d dot;
  for (const auto& font : fonts)
    for (const auto& plot : plots) {
      SCOPED_TRACE(KvString(font.typeface).toUtf8() + KvString(font.file).toUtf8() + plot.line);
      context.type = plot.type;
      // Plot styles apply in plots alone, so the flag goes with the type.
      context.setPlotGeneration(plot.type != KvGiContext::kNoPlotStyles);
      KvGiTextStyle style;
      style.setFont(font.typeface, false, false, 0, 0);
      style.setFileName(font.file);
      style.setTextSize(1);
      style.loadStyleRec(database);
      DrawnLines lines(context);
      lines.vectorizer.setLayer(layer(L"Walls")->objectId());
      // A dot before the text and one after it show the stroke of ordinary lines. The second must
      // look like the first, although the text ended with an exception.
      lines.vectorizer.polyline(1, &dot);
      // %%u underlines, so the H and its underline are both checked. The length -1 means up to the
      // terminating zero.
      EXPECT_THROW(lines.vectorizer.text({}, {0, 0, 1}, {1, 0, 0}, L"%%uH", -1, false, &style), KvError);
      lines.vectorizer.polyline(1, &dot);
      // Two dots and at least two strokes of the text. Fewer would leave the loop below with
      // little or nothing to check.
      ASSERT_GE(lines.all.size(), 4u);
      EXPECT_EQ(describe(lines.all.front().stroke), plot.line);
      EXPECT_EQ(describe(lines.all.back().stroke), plot.line);
      // Leaves out the first and the last line, which are the dots.
      for (size_t i = 1; i + 1 < lines.all.size(); ++i) {
        EXPECT_EQ(describe(lines.all[i].stroke), font.isTrueType ? "Walls #FF0000 0" : plot.letter);
        EXPECT_EQ(lines.all[i].stroke.linetype, nullptr) << "a device may draw its shapes";
      }
    }
}

TEST_F(TestXrefs, theLinesOfAnXrefFollowItsOwnLayers) {
  // A layer of the same name in the host, but in colour 2. The xref must not take its colour from
  // it.
  add<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls")->setColorIndex(2);
  write("site", newSite());
  const KvDbObjectId site = attach(database, "site");
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  const auto strokes = [&](const KvDbObjectId& drawn) {
    DrawnLines lines(context);
    lines.draw(KvDbObjectPtr(drawn.safeOpenObject()));
    std::string all;
    for (const DrawnLine& line : lines.all) all += describe(line.stroke) + ";";
    return all;
  };
  // The order of these checks matters: the file is loaded by drawing the block itself, so the
  // empty result can be seen before that and not after.
  EXPECT_EQ(strokes(database->getModelSpaceId()), "") << "a reference does not load the file";
  EXPECT_EQ(strokes(site), "site|Walls #FF0000 25;site|Walls #FF0000 25;") << "the block itself does";
  EXPECT_EQ(strokes(database->getModelSpaceId()), "site|Walls #FF0000 25;site|Walls #FF0000 25;");
  // The layer of the xref has a record in the host drawing. Changing that record must show in the
  // next drawing without loading the file again.
  openAs<KvDbLayerTableRecord>(KvDbSymUtil::getLayerId(L"site|Walls", database))->setColorIndex(3);
  EXPECT_EQ(strokes(site), "site|Walls #00FF00 25;site|Walls #00FF00 25;");
}

} // namespace
