// Texts and attributes: their position and what they show.
#include "DbBlockTableRecord.h"
#include "DbTextStyleTableRecord.h"
#include "Files.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiContext.h"
#include "TestShapes.h"

namespace {

using Texts = Shapes;

// Draws a drawable as soon as it is constructed and keeps what came out: the strings in shown and
// the points of their strokes in points. An optional matrix is applied to the output, so a test
// can compare a transformed drawing with a transformed object.
struct Strokes : KvGiGeometrySink {
  explicit Strokes(const KvGiDrawable* drawable, const KvGeMatrix3d& matrix = {}) {
    // Target and matrix must be set before draw, which fills both results during the call.
    vectorizer.setDestGeometry(*this);
    vectorizer.setOutputTransform(matrix);
    vectorizer.draw(drawable);
  }
  void textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion, const KvGiTextStyle& style,
                const KvChar* text, int length, KvUInt32 flags) override {
    // The length is not used here, so the string has to end with a zero.
    shown += text;
    // Handing the text back to the context breaks it into strokes, which arrive in polylineProc;
    // without this call, points would get nothing from a text.
    vectorizer.context()->drawText(*this, transform, extrusion, style, text, length, flags);
  }
  void polylineProc(Points line, const KvGeVector3d&, KvInt32) override {
    points.insert(points.end(), line.begin(), line.end());
  }
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
  std::vector<KvGePoint3d> points;
  KvString shown;
};

} // namespace

TEST_F(Texts, standAtTheirAlignmentPoint) {
  using namespace KvDb;
  const struct {
    TextHorzMode horizontal;
    TextVertMode vertical;
    KvGePoint2d position, upperRight;
  } cases[] = {{kTextLeft, kTextBase, {1, 2}, {11, 8}},         {kTextCenter, kTextBase, {16, 2}, {26, 8}},
               {kTextRight, kTextTop, {11, -4}, {21, 2}},       {kTextLeft, kTextBottom, {21, 4}, {31, 10}},
               {kTextLeft, kTextVertMiddle, {21, -1}, {31, 5}}, {kTextMiddle, kTextBase, {16, -1}, {26, 5}},
               {kTextAligned, kTextBase, {1, 2}, {21, 14}},     {kTextFit, kTextBase, {1, 2}, {21, 8}}};
  for (const auto& c : cases) {
    const KvDbTextPtr title = text();
    title->setAlignmentPoint({21, 2, 3});
    title->setHorizontalMode(c.horizontal);
    title->setVerticalMode(c.vertical);
    EXPECT_TRUE(title->position() == KvGePoint3d(c.position, 3)) << c.horizontal << c.vertical;
    EXPECT_TRUE(sameBox(boxOf(title), {{c.position, 3}, {c.upperRight, 3}})) << c.horizontal << c.vertical;
  }
}

TEST_F(Texts, areStoredWhereTheyAreDrawnEvenIfTheirFontIsMissing) {
  openAs<KvDbTextStyleTableRecord>(database->getTextStyleStandardId())->setFont(L"Missing Sans", false, false, 0, 0);
  const KvDbAttributeDefinitionPtr definition = tagged<KvDbAttributeDefinition>();
  const KvDbAttributePtr attribute = KvDbAttribute::createObject();
  attribute->setAttributeFromBlock(definition, {});
  // The attribute takes over the definition's values under an identity matrix, so all three kinds
  // go through the same modes.
  for (const KvDbTextPtr& title : {text(), KvDbTextPtr(definition), KvDbTextPtr(attribute)})
    for (const KvDb::TextHorzMode mode :
         {KvDb::kTextCenter, KvDb::kTextRight, KvDb::kTextAligned, KvDb::kTextMiddle, KvDb::kTextFit}) {
      // The previous mode has moved the position, which aligned and fit need as their starting
      // point.
      title->setPosition({1, 2, 3});
      title->setAlignmentPoint({21, 2, 3});
      title->setHorizontalMode(mode);
      const KvGeExtents3d drawn = boxOf(title);
      title->setHorizontalMode(KvDb::kTextLeft); // is drawn at its stored place
      EXPECT_TRUE(sameBox(boxOf(title), drawn)) << nameOf(title) << mode;
    }
}

// The host saves the drawing while a text is being measured, at the moment it is asked for a
// substitute font. Position and extents must come out as with a host that doesn't save.
TEST_F(Texts, areMeasuredAlsoIfTheApplicationSavesMeanwhile) {
  struct AutoSave : HostServices {
    KvString getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* drawing) override {
      fileOf(KvDbDatabasePtr(drawing), {KvDb::kDxf});
      return HostServices::getSubstituteFontByChar(font, ch, drawing);
    }
  };
  KvStaticRxObject<AutoSave> saving;
  const auto placesIn = [](KvDbHostAppServices& host, KvDb::TextHorzMode mode) {
    const KvDbDatabasePtr drawing = host.createDatabase();
    const KvDbTextPtr title = KvDbText::createObject();
    openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(title);
    // The escape ends before the first I, which is no hex digit, so the string is one Cyrillic
    // letter and four I.
    title->setTextString(L"\x416IIII");
    title->setHorizontalMode(mode);
    return std::pair(title->position().x, boxOf(title).maxPoint().x);
  };
  // Left checks the measured width through the box; for right the position depends on it too.
  for (const KvDb::TextHorzMode mode : {KvDb::kTextLeft, KvDb::kTextRight})
    EXPECT_EQ(placesIn(saving, mode), placesIn(services, mode));
}

TEST_F(Texts, followADistortionStrokeByStroke) {
  const KvGeMatrix3d turn = KvGeMatrix3d::rotation(0.4, {0, 1, 3});
  // The bits combine independently: 1 and 2 mirror the text, 4 aligns it top right, 8 makes the
  // matrix itself mirror. For example, 13 is a text mirrored in X, aligned top right, under a
  // scale of -2.
  for (int flags = 0; flags < 16; ++flags) {
    const KvDbTextPtr title = text();
    title->setTextString(L"Fp");
    title->setOblique(0.2);
    title->setRotation(0.7);
    title->setMirroredInX(flags & 1);
    title->setMirroredInY(flags & 2);
    title->setAlignmentPoint({7, 7, 3});
    if (flags & 4) title->setVerticalMode(KvDb::kTextTop), title->setHorizontalMode(KvDb::kTextRight);
    // The scaling acts first, along axes the rotated text doesn't follow, so its slant changes as
    // well as its size.
    const KvGeMatrix3d matrix = turn * KvGeMatrix3d::scaling(KvGeScale3d(flags & 8 ? -2 : 2, 0.5, 1));
    // Has to be drawn before distortBy changes the title.
    const Strokes expected(title, matrix);
    ASSERT_EQ(title->distortBy(matrix), eOk);
    EXPECT_TRUE(Strokes(title).points == expected.points) << flags;
  }
}

TEST_F(Texts, takeStyleAndHeightOfTheDrawingUnlessTheyHaveTheirOwn) {
  const KvDbObjectId fixed = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Fixed");
  openAs<KvDbTextStyleTableRecord>(fixed)->setTextSize(9);
  database->setTEXTSIZE(4);
  EXPECT_EQ(make<KvDbText>()->height(), 4);
  database->setTEXTSTYLE(fixed);
  // The style's fixed size 9 takes precedence over TEXTSIZE, which is still 4.
  EXPECT_EQ(make<KvDbText>()->height(), 9);
  EXPECT_EQ(make<KvDbText>()->textStyle(), fixed);

  const KvDbTextPtr own = KvDbText::createObject();
  own->setHeight(1);
  own->setTextStyle(database->getTextStyleStandardId());
  // Defaults fill in what is unset; height and style chosen beforehand survive, although the
  // current style is now Fixed with size 9.
  own->setDatabaseDefaults(database);
  EXPECT_EQ(own->height(), 1);
  EXPECT_EQ(own->textStyle(), database->getTextStyleStandardId());
  // A layer's id is refused because it doesn't belong to a text style.
  EXPECT_THROW(own->setTextStyle(database->getLayerZeroId()), KvError);
}

TEST_F(Texts, haveTheStyleStandardInFilesThatNameNone) {
  // The original record gives up its name to a new one, so looking up the style by name and taking
  // the database's standard id lead to different records.
  openAs<KvDbTextStyleTableRecord>(database->getTextStyleStandardId())->setName(L"Notes");
  const KvDbObjectId standard = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"STANDARD");
  const KvDbTextPtr title = text();
  title->setTextStyle(standard);
  EXPECT_EQ(roundTrip(title, {Via::kDxf})->textStyle(), standard);
}

TEST_F(Texts, attributesAreMadeAfterTheirDefinition) {
  const KvDbAttributeDefinitionPtr definition = tagged<KvDbAttributeDefinition>();
  EXPECT_EQ(definition->setColorIndex(2), eOk);
  definition->setTag(L"A LONG TAG");
  definition->setAlignmentPoint({10, 0, 0});
  definition->setHorizontalMode(KvDb::kTextRight);
  const KvDbAttributePtr attribute = KvDbAttribute::createObject();
  // The right end at 10 puts the definition's start at 0. Scaling comes first, then the shift: the
  // start lands at 100, and the width 10 becomes 20.
  attribute->setAttributeFromBlock(definition, KvGeMatrix3d::translation({100, 0, 0}) *
                                                   KvGeMatrix3d::scaling(KvGeScale3d(2, 1, 1)));
  EXPECT_EQ(attribute->tag(), L"A LONG TAG");
  EXPECT_EQ(attribute->colorIndex(), 2);
  EXPECT_TRUE(attribute->isPreset());
  EXPECT_TRUE(attribute->position() == KvGePoint3d(100, 0, 0));
  EXPECT_TRUE(sameBox(boxOf(attribute), {{100, 0, 0}, {120, 6, 0}}));
  EXPECT_THROW(attribute->setAttributeFromBlock(definition, KvGeMatrix3d::scaling(0)), KvError);
}

TEST_F(Texts, attributesShowWhatTheirPlaceAndTheDrawingSay) {
  const KvDbAttributePtr attribute = tagged<KvDbAttribute>();
  for (const KvInt16 mode : {0, 1, 2}) {
    database->setATTMODE(mode);
    for (const bool isInvisible : {false, true}) {
      attribute->setInvisible(isInvisible);
      // The bool counts as 0 or 1: mode 0 hides both, 1 shows the visible attribute, 2 shows the
      // invisible one too.
      EXPECT_EQ(Strokes(attribute).shown, mode > isInvisible ? L"HH" : L"") << mode << isInvisible;
    }
  }
  // Stands in for a block and for a reference to it by drawing another drawable one level deeper.
  // It doesn't own what it holds.
  struct Holder : KvStaticRxObject<KvDbEntity> {
    bool subWorldDraw(KvGiWorldDraw* draw) const override { return draw->geometry().draw(held), true; }
    const KvGiDrawable* held = nullptr;
  } block, reference;
  const KvDbAttributeDefinitionPtr definition = tagged<KvDbAttributeDefinition>();
  block.held = definition;
  reference.held = &block;
  // Directly in its block a definition shows its tag; one level further down it vanishes, unless
  // it is constant and shows its text.
  EXPECT_EQ(Strokes(&block).shown, L"NE");
  EXPECT_EQ(Strokes(&reference).shown, L"");
  definition->setConstant(true);
  EXPECT_EQ(Strokes(&reference).shown, L"HH");
}
