/*
 * Checks how visual styles hold their traits, apart from any file. Traits are set by index or
 * through the face, edge and display views, and both paths must end in the same values while
 * differing in how they treat modifiers and operations. The tests run on the plain style, the data
 * container and the database object, which refuse bad input in different ways. Further tests cover
 * the configuration that comes with a type, the default styles of a drawing, undo, and the style
 * handed to the graphics side, also from several threads.
 */
#include "TestVisuals.h"
#include "Visuals/GiVisualStyleDataContainer.h"
#include <map>
#include <thread>

namespace {
using Styles = TestVisuals;
using Style = KvGiVisualStyle;

// Both kinds implement the same interface, so a test can loop over them and expect equal behavior.
// Every call makes new objects, and the data container is at index 1.
std::vector<KvSmartPtr<Style>> freeStyles() {
  return {KvDbVisualStyle::createVisualStyle(), KvRxObjectImpl<KvGiVisualStyleDataContainer>::createObject()};
}

std::string differencesFromNew(const Style& style) { // as "trait=value", for the first 28 traits
  std::string text;
  // The integer and the double are added because a variant gives 0 for the one it does not hold,
  // so one format serves both: "1=1 ", "4=0.5 ".
  for (int i = 0; i <= kDisplayShadowType; ++i)
    if (const KvSmartPtr<KvGiVariant> value = style.trait(Property(i));
        value->value() != Style::defaultValue(Property(i)))
      text += KvString().format(L"%d=%g ", i, value->asInt() + value->asDouble()).toUtf8();
  return text;
}

// Stands in for the graphics side and catches the style that setAttributes() hands over. The smart
// pointer keeps it alive after the taker, which lives on the stack, is gone.
struct StyleTaker : KvGiVisualStyleTraits {
  void setVisualStyle(Style* given) override { style = given; }
  KvSmartPtr<Style> style;
};
KvSmartPtr<Style> drawn(const KvDbVisualStyle* style) {
  KvStaticRxObject<StyleTaker> taker;
  style->setAttributes(&taker);
  return taker.style;
}
} // namespace

TEST_F(Styles, TraitsTakeOnlyValuesOfTheirType) {
  for (const KvSmartPtr<Style>& style : freeStyles()) {
    EXPECT_EQ(style->type(), Style::kCustom);
    EXPECT_EQ(style->trait(kStrokeTextureFile)->asString(), L"strokes_ogs.tif");
    EXPECT_EQ(style->operation(kProperty51), 0);
    // A refused value must leave the operation alone too: after three failed calls with 9 it is
    // still the initial 1.
    EXPECT_FALSE(style->setTrait(kEdgeWidth, 2.5, Operation(9)));
    EXPECT_FALSE(style->setTrait(kEdgeWidth, KvCmColor(), Operation(9)));
    EXPECT_FALSE(style->setTrait(kEdgeWidth, static_cast<const KvGiVariant*>(nullptr), Operation(9)));
    EXPECT_EQ(style->operation(kEdgeWidth), 1);
    EXPECT_TRUE(style->setTrait(kEdgeWidth, 3, Operation(7)));
    // This overload changes the operation and leaves the value, so the trait reads 3 with
    // operation 8 afterwards.
    EXPECT_TRUE(style->setTrait(kEdgeWidth, Operation(8)));
    Operation operation{};
    EXPECT_EQ(style->trait(kEdgeWidth, &operation)->asInt(), 3);
    EXPECT_EQ(operation, 8);
    EXPECT_EQ(style->edgeStyle().edgeModifiers(), 8u) << "a trait switches no modifier on";
    // These are the indexes just outside the range at either end. Setters return false,
    // operation() gives -1, and trait() leaves its output argument as it was, here 8.
    for (const Property none : {Property(-1), kPropertyCount}) {
      EXPECT_FALSE(style->setTrait(none, 1) || style->setTrait(none, Operation(1)) || style->traitFlag(none, 1));
      EXPECT_EQ(style->operation(none), -1);
      style->trait(none, &operation);
      EXPECT_EQ(operation, 8);
    }
  }
  // The two kinds differ here: one returns a variant of undefined type, the other a null pointer,
  // so callers must be ready for both.
  EXPECT_EQ(freeStyles()[0]->trait(kPropertyCount)->type(), KvGiVariant::kUndefined);
  EXPECT_TRUE(freeStyles()[1]->trait(kPropertyCount).isNull());
}

TEST_F(Styles, ViewsSwitchModifiersOnButNeverOff) {
  for (const KvSmartPtr<Style>& style : freeStyles()) {
    style->setTrait(kEdgeModifiers, 0, Operation(5));
    style->edgeStyle().setOpacityLevel(0.5, true);
    // Passing false stores 0.7 but does not clear the modifier that the call before switched on.
    // With the wiggle modifier added, the bits are 0x80 | 0x100 = 0x180.
    style->edgeStyle().setOpacityLevel(0.7, false);
    style->edgeStyle().setWiggleAmount(KvGiEdgeStyle::kWiggleHigh, true);
    EXPECT_EQ(style->trait(kEdgeOpacityLevel)->asDouble(), 0.7);
    EXPECT_EQ(style->trait(kEdgeWiggleAmount)->asInt(), 3);
    EXPECT_EQ(style->trait(kEdgeModifiers)->asInt(), 0x180);
    // setTraitFlag() is the way to clear a modifier. It refuses traits that are not flags, such as
    // the edge width, and like the views it keeps operation 5.
    EXPECT_TRUE(style->setTraitFlag(kEdgeModifiers, 0x80, false));
    EXPECT_FALSE(style->traitFlag(kEdgeModifiers, 0x80) || style->setTraitFlag(kEdgeWidth, 2, true));
    EXPECT_EQ(style->operation(kEdgeModifiers), 5);

    // Passing true also switches the color mode to 3, the mode that uses this color.
    style->faceStyle().setMonoColor(KvCmColor(), true);
    EXPECT_EQ(style->trait(kFaceColorMode)->asInt(), 3);
    // monoColor() gives access to the stored color itself, so changes to it reach the trait
    // without another set call.
    style->faceStyle().monoColor().setRGB(10, 20, 30);
    style->faceStyle().monoColor().setGreen(21);
    EXPECT_EQ(style->trait(kFaceMonoColor)->asColor(), KvCmEntityColor(10, 21, 30));
  }
}

TEST_F(Styles, ViewsAreCopiedWholeBetweenKindsOfStyles) {
  const KvDbVisualStylePtr odd = addOddStyle(), copy = KvDbVisualStyle::createObject();
  const KvSmartPtr<Style> between = freeStyles()[1];
  // The operation differs from the default to show what a copied view does to it: the container
  // goes back to 1, whereas the database object below keeps its 5.
  between->setTrait(kEdgeWidth, Operation(5));
  between->setFaceStyle(odd->faceStyle());
  between->setEdgeStyle(odd->edgeStyle());
  between->setDisplayStyle(odd->displayStyle());
  EXPECT_EQ(between->operation(kEdgeWidth), 1);
  copy->setTrait(kEdgeWidth, 1, Operation(5));
  copy->setFaceStyle(between->faceStyle());
  copy->setEdgeStyle(between->edgeStyle());
  copy->setDisplayStyle(between->displayStyle());
  // Views carry the first 28 traits and trait 53. The remaining ones stay at the defaults of the
  // new copy, and the odd style has no default values, so they must differ.
  for (int i = 0; i < kPropertyCount; ++i)
    EXPECT_EQ(copy->trait(Property(i))->value() == odd->trait(Property(i))->value(), i < 28 || i == 53) << i;
  Operation kept{};
  copy->trait(kEdgeWidth, &kept);
  EXPECT_EQ(kept, 5);
}

TEST_F(Styles, EachTypeHasItsConfiguration) {
  // Maps a type to the traits in which it departs from a new style. Types 10 and 17 to 19 are
  // absent because they are accepted but bring no configuration.
  const std::map<int, std::string> expected = {{0, "1=1 2=1 7=0 "},
                                               {1, "1=1 2=1 "},
                                               {2, "2=1 7=0 "},
                                               {3, "2=1 "},
                                               {4, "0=0 "},
                                               {5, "0=0 "},
                                               {6, "0=1 2=2 7=2 11=2 "},
                                               {7, "0=1 2=1 7=0 "},
                                               {8, "7=0 25=13 "},
                                               {9, "0=3 7=2 8=2 21=3 "},
                                               {11, "26=-50 "},
                                               {12, "26=50 "},
                                               {13, "14=12 17=6 "},
                                               {14, "11=2 "},
                                               {15, ""},
                                               {16, "2=3 "},
                                               {20, ""},
                                               {21, ""},
                                               {22, "14=0 "},
                                               {23, "2=5 "},
                                               {24, "14=11 "},
                                               {25, "3=1 4=0.5 "},
                                               {26, "25=5 "},
                                               {27, "7=0 25=5 "}};
  // The range goes one step past the valid types on both sides; -1 and 28 are refused and the type
  // stays 4.
  for (int type = -1; type <= 28; ++type) {
    const KvSmartPtr<Style> style = KvDbVisualStyle::createVisualStyle();
    style->setType(Style::k2dWireframe);
    // The halo gap is a leftover from before. A type with a configuration must reset it, so 22=9
    // shows up just where nothing was configured.
    style->setTrait(kEdgeHaloGap, 9);
    const bool isType = type >= 0 && type <= 27, isConfigured = expected.contains(type);
    EXPECT_EQ(style->setType(Style::Type(type)), isType);
    EXPECT_EQ(style->type(), isType ? type : 4);
    EXPECT_EQ(differencesFromNew(*style), isConfigured ? expected.at(type) : "0=0 22=9 ") << type;
    // Types 4 and 5 have the same listed differences and are told apart by this trait. Type 10
    // clears it although it leaves the other traits alone.
    EXPECT_EQ(style->trait(kDrawAs2dWireframe)->asBoolean(), type == 4 || (!isConfigured && type != 10)) << type;
  }
}

TEST_F(Styles, ObjectThrowsWhereATraitIsRefused) {
  const KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
  KvString name;
  // The name comes from the dictionary that owns the style, and this one has not been added to
  // any.
  EXPECT_EQ(errorCodeOf([&] { style->name(name); }), eInvalidOwner);
  EXPECT_EQ(errorCodeOf([&] { style->setTrait(kEdgeWidth, 1.5); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { style->setTrait(kEdgeColor, static_cast<KvCmColor*>(nullptr)); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { style->setTraitFlag(kEdgeWidth, 1, true); }), eInvalidInput);
  // The width is kept in 16 bits: 70000 - 65536 = 4464.
  style->setTrait(kEdgeSilhouetteWidth, 70000);
  EXPECT_EQ(style->trait(kEdgeSilhouetteWidth)->asInt(), 4464);
}

TEST_F(Styles, MissingDefaultsAreAddedAndOthersLeftAlone) {
  EXPECT_EQ(namesIn(styles()->objectId()),
            "Flat,FlatWithEdges,Gouraud,GouraudWithEdges,2dWireframe,Wireframe,Hidden,Basic,Realistic,Conceptual,Dim,"
            "Brighten,Thicken,Linepattern,Facepattern,ColorChange,JitterOff,OverhangOff,EdgeColorOff,Shades of Gray,"
            "Sketchy,X-Ray,Shaded with edges,Shaded");
  styles()->setName(L"Flat", L"x");
  // Names are compared without regard to case, so "FLAT" still counts as the default and no second
  // one is added.
  styles()->setName(L"x", L"FLAT");
  styles()->setName(L"Shades of Gray", L"Shades of Grey");
  EXPECT_EQ(styles()->getAt(L"Hidden", KvDb::kForWrite)->erase(), eOk);
  kvdbVerifyDefVisualStyles(database);
  // Of the 24 defaults, "Hidden" was erased and comes back, and "Shades of Grey" does not count as
  // "Shades of Gray", which is added beside it: 24 - 1 + 2 = 25.
  EXPECT_EQ(styles()->numEntries(), 25u);
  EXPECT_EQ(openAs<KvDbVisualStyle>(styles()->getAt(L"Hidden"))->type(), Style::kHidden);

  EXPECT_EQ(styles()->erase(), eOk);
  EXPECT_EQ(errorCodeOf([&] { database->setDRAGVS(database->getLayerZeroId()); }), eInvalidInput);
  asserted("Invalid Execution.");
  // The dictionary is there again with its 24 defaults even though the assignment above failed.
  EXPECT_EQ(openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(false))->numEntries(), 24u);
}

TEST_F(Styles, HostCopiesADefaultChangesItAndUndoes) {
  const KvDbObjectId shaded = styles()->getAt(L"Shaded");
  const KvDbObjectPtr before = openAs(shaded)->clone();
  database->startUndoRecord();
  const KvDbObjectId mine = styles()->setAt(L"Mine", KvDbObjectPtr(openAs(shaded)->clone()));
  // The second undo record separates the changes from the adding of the copy. The first undo takes
  // back the width and DRAGVS, the second the copy itself, and the two redo calls restore them in
  // turn.
  database->startUndoRecord();
  openAs<KvDbVisualStyle>(mine)->setTrait(kEdgeWidth, 4, Operation(2));
  database->setDRAGVS(mine);
  const auto width = [&] { return openAs<KvDbVisualStyle>(mine, KvDb::kForRead)->edgeStyle().edgeWidth(); };

  database->undo();
  EXPECT_EQ(width(), 1);
  EXPECT_TRUE(database->getDRAGVS().isNull());
  database->undo();
  EXPECT_TRUE(mine.isErased());
  database->redo();
  database->redo();
  EXPECT_EQ(width(), 4);
  EXPECT_EQ(database->getDRAGVS(), mine);
  KvString name;
  openAs<KvDbVisualStyle>(mine)->name(name);
  EXPECT_EQ(name, L"Mine");
  // Changing the copy and undoing it must leave the default it was made from as it was.
  EXPECT_TRUE(sameObjects(before, KvDbObjectPtr(openAs(shaded)->clone())));
}

TEST_F(Styles, GraphicsSideGetsOwnTraitsOrPlainWireframe) {
  KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
  style->setTrait(kEdgeWidth, 4);
  const KvSmartPtr<Style> seen = drawn(style);
  Operation untouched = Operation(9);
  // The graphics side gives the value but does not report an operation, so the argument keeps its
  // 9.
  EXPECT_TRUE(seen->trait(kEdgeSilhouetteColor, &untouched)->asColor().isNone());
  EXPECT_EQ(untouched, 9);

  style->setTrait(kDrawAs2dWireframe, true);
  EXPECT_EQ(drawn(style)->type(), Style::k2dWireframe);
  // The object handed out earlier follows the style: its width of 4 reads as 1 while the style is
  // drawn as plain wireframe, and as 4 again once the flag is off.
  EXPECT_EQ(seen->edgeStyle().edgeWidth(), 1);
  style->setTrait(kDrawAs2dWireframe, false);
  // Setting a trait through the handed-out object writes into the database style.
  drawn(style)->setTrait(kEdgeHaloGap, 2);
  EXPECT_EQ(style->edgeStyle().haloGap(), 2);
  style.release();
  EXPECT_EQ(seen->edgeStyle().edgeWidth(), 4);
}

TEST_F(Styles, ThreadsDrawOneStyleAtOnce) {
  const KvDbVisualStylePtr style = openAs<KvDbVisualStyle>(styles()->getAt(L"2dWireframe"), KvDb::kForRead);
  // The mode is set before the first thread starts and put back after the last has been joined, so
  // it does not change while they draw. The style is opened once, for reading, and shared by all
  // four.
  database->setMultiThreadedMode(KvDb::kMTRendering);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      for (int n = 0; n < 200; ++n) EXPECT_EQ(drawn(style)->faceStyle().lightingModel(), KvGiFaceStyle::kInvisible);
    });
  for (std::thread& thread : threads) thread.join();
  database->setMultiThreadedMode(KvDb::kSTMode);
}
