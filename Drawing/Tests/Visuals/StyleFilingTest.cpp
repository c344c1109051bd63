/*
 * Sends visual styles through the save, copy, undo, DWG and DXF routes and compares what comes
 * back with what went in. Most tests begin with a style whose traits differ from the defaults,
 * pass it through a route, and compare values and operations with the strings built by the helpers
 * below. Others feed hand-made groups or records to the readers, to pin down how far a damaged
 * list is still used. The conversion tests look at what a save to an older version leaves on the
 * object: a record, extended data or an erased style.
 */
#include "DbBlockTableRecord.h"
#include "DbLine.h"
#include "DbViewTable.h"
#include "DbViewportTable.h"
#include "Files.h"
#include "TestVisuals.h"

namespace {
using StyleFiling = TestVisuals;
constexpr KvChar kRecord[] = L"ACAD_XREC_ROUNDTRIP";

// the traits that have changed, and the number of changed operations
std::string lost(const KvDbVisualStyle* before, const KvDbVisualStyle* after) {
  // The result is the index of each changed trait with a space after it, a slash, and the count of
  // changed operations. "/0" therefore means that nothing was lost, and "26 /0" that trait 26
  // alone changed its value.
  std::string traits;
  int operations = 0;
  for (int i = 0; i < kPropertyCount; ++i) {
    Operation was{}, is{};
    // Both calls also fill in the operations through their second argument, so this comparison has
    // to come before the one of was and is.
    if (before->trait(Property(i), &was)->value() != after->trait(Property(i), &is)->value())
      traits += std::to_string(i) + " ";
    operations += was != is;
  }
  return traits + "/" + std::to_string(operations);
}

// Lists traits 28 to 57 in the format of lost(), trailing space included, so that the two strings
// can be compared directly.
std::string laterTraits() {
  std::string all;
  for (int i = 28; i < kPropertyCount; ++i) all += std::to_string(i) + " ";
  return all;
}

Operation operationOf(const KvDbVisualStyle* style, Property property) {
  Operation operation{};
  style->trait(property, &operation);
  return operation;
}
} // namespace

TEST_F(StyleFiling, ComesBackFromEveryFiler) {
  const KvDbVisualStylePtr style = addOddStyle();
  // Equality of the objects and equality of the traits are checked on two separate round trips,
  // and the second names the traits that differ.
  for (const Way& way : kAllWays) {
    EXPECT_TRUE(sameObjects(style, roundTrip(style, way))) << way;
    EXPECT_EQ(lost(style, roundTrip(style, way)), "/0") << way;
  }
}

TEST_F(StyleFiling, UndoAndCopiesKeepWhatOnlyOldFilesHave) {
  const KvDbVisualStylePtr style = addOddStyle();
  const KvSmartPtr<KvGiEdgeStyle> edges = KvDbVisualStyle::createEdgeStyle();
  // The flag is the opposite of what a new edge style has, so a route that dropped it would bring
  // back the default and fail.
  const auto apply = KvGiEdgeStyle::EdgeStyleApply(!edges->edgeStyleApply());
  edges->setEdgeStyleApply(apply);
  style->setEdgeStyle(*edges);
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage})
    EXPECT_EQ(roundTrip(style, {via})->edgeStyle().edgeStyleApply(), apply);
}

TEST_F(StyleFiling, OlderFilesLoseOnlyTrueColorsAndTheFractionOfBrightness) {
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC24, KvDb::vAC27}) {
      const Way way{via, version};
      // These traits are lost even with the round trip record. For DWG at vAC15 the text is "6 9
      // 10 15 20 26 ": five true colors, and the brightness, where 26.75 comes back as 26.
      const std::string always = std::string(version <= KvDb::vAC15 ? "6 9 10 15 20 " : "") +
                                 (via == Via::kDwg && version <= KvDb::vAC21 ? "26 " : "");
      // Without the record, vAC24 keeps the first 28 traits with their operations but loses the 30
      // later ones, hence "/30". Older versions have no place for any operation, so all 58 change.
      // Versions after vAC24 hold everything themselves.
      const std::string withoutRecord =
          version > KvDb::vAC24 ? "/0" : laterTraits() + (version == KvDb::vAC24 ? "/30" : "/58");
      for (const bool keeps : {true, false}) {
        services.setSAVEROUNDTRIP(keeps);
        const KvDbVisualStylePtr style = addOddStyle(), loaded = saveAndLoad(style, way);
        EXPECT_EQ(lost(style, loaded), always + (keeps ? "/0" : withoutRecord)) << way;
        EXPECT_EQ(loaded->description(), L"odd");
        EXPECT_TRUE(loaded->type() == KvGiVisualStyle::kSketchy && loaded->isInternalUseOnly());
        // What was attached to carry the extra data must be taken off again on loading.
        EXPECT_TRUE(loaded->extensionDictionary().isNull() && !loaded->hasXData()) << way;
      }
    }
}

TEST_F(StyleFiling, AChangedDefaultStyleComesBack) {
  const auto wireframe = [](const KvDbDatabase* drawing) {
    return openAs<KvDbVisualStyle>(
        openAs<KvDbDictionary>(drawing->getVisualStyleDictionaryId(false))->getAt(L"2dWireframe"));
  };
  // Both traits lie beyond the first 28, so vAC18 and vAC24 have no fields of their own for them
  // and they must travel in the record.
  constexpr Property kChanged[] = {kDrawAs2dWireframe, kProperty30};
  const KvDbVisualStylePtr style = wireframe(database);
  for (const Property property : kChanged) style->setTrait(property, !style->trait(property)->asBoolean());
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32}) {
      const KvDbVisualStylePtr read = wireframe(throughFile(database, {type, version}));
      for (const Property property : kChanged)
        EXPECT_EQ(read->trait(property)->asBoolean(), style->trait(property)->asBoolean()) << type << " " << version;
    }
}

TEST_F(StyleFiling, FieldsLieAsTheFormatsHaveThem) {
  const KvDbVisualStylePtr style = addOddStyle();
  KvStaticRxObject<RecordingDwgFiler> dwg;
  dwg.tape.version = KvDb::vAC21;
  style->dwgOutFields(&dwg);
  // Gives the text of an odd color: rgb(6) holds 0xC2060203, whose low three bytes are the red 6,
  // green 2 and blue 3 set by addOddStyle().
  const auto rgb = [](int red) { return "0 " + std::to_string(KvInt32(0xC2000203 | KvUInt32(red) << 16)) + " 0 "; };
  // An integer trait i was set to 100 + i and a double to i + 0.75, so the text shows the order of
  // the fields. Trait 3 (103) follows color 6, trait 12 (112) comes near the end, and 26.75 is cut
  // to 26.
  EXPECT_EQ(dwg.tape.text().substr(dwg.tape.text().find("odd")),
            "odd 24 100 101 102 4.750000 5.750000 " + rgb(6) + "103 107 108 " + rgb(9) + rgb(10) +
                "111 13.750000 114 " + rgb(15) + "16.750000 117 118 119 " + rgb(20) +
                "121 122 123 1 0 112 125 26 127 0.000000 1");

  const KvDbVisualStylePtr plain = KvDbVisualStyle::createObject();
  // Group 91 carries the low 16 bits with their sign: 0x18000 leaves 0x8000, which reads as
  // -32768.
  plain->setTrait(kEdgeStyles, 0x18000);
  EXPECT_EQ(groupsOf(plain, KvDb::vAC21), "100:AcDbVisualStyle 2: 70:10 71:2 72:2 73:0 90:0 40:0.600000 41:30.000000 "
                                          "62:5 63:7 421:16777215 74:1 91:-32768 64:7 "
                                          "65:257 75:1 175:1 42:1.000000 92:8 66:7 43:1.000000 76:1 77:6 78:2 67:7 "
                                          "79:5 170:0 171:0 290:0 174:0 93:1 44:0.000000 "
                                          "173:0 291:0 45:0.000000");
  // vAC24 puts a 176 group with the operation after each value, while vAC27 starts a list with its
  // length, 58, and writes the first value with code 90 in place of 71.
  EXPECT_TRUE(
      groupsOf(plain, KvDb::vAC24).starts_with("100:AcDbVisualStyle 2: 70:10 177:2 291:0 71:2 176:1 72:2 176:1"));
  EXPECT_TRUE(groupsOf(plain, KvDb::vAC27).starts_with("100:AcDbVisualStyle 2: 70:10 177:3 291:0 70:58 90:2 176:1"));
}

TEST_F(StyleFiling, MissingOperationCostsNothingElse) {
  const KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
  // Value 76 has no operation after it. The 176 group must go to the value just before it, 77, and
  // not be used up by 76.
  EXPECT_EQ(readGroups(style, KvDb::vAC24, {{177, 2}, {76, 9}, {77, 8}, {176, -1}}), eOk);
  EXPECT_EQ(style->edgeStyle().edgeWidth(), 9);
  EXPECT_EQ(style->edgeStyle().overhangAmount(), 8);
  EXPECT_EQ(operationOf(style, kEdgeOverhangAmount), -1);

  // The list announces two traits. The first, 5, lacks its operation, yet the second must still
  // get 6, and the group after the list must be read as the description.
  EXPECT_EQ(
      readGroups(style, KvDb::vAC27, {{177, 3}, {70, 2}, {90, 5}, {90, 6}, {176, 4}, {2, KvString(L"after the list")}}),
      eOk);
  EXPECT_EQ(style->faceStyle().lightingQuality(), 6);
  EXPECT_EQ(operationOf(style, kFaceLightingModel), 1);
  EXPECT_EQ(style->description(), L"after the list");
  asserted("Invalid Execution.");
}

TEST_F(StyleFiling, ListWithoutASoundCountStaysWithinTheTraits) {
  const KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
  // With 58 traits, a count of 0 is too small and 59 is one too many; both stop the reading with
  // an error.
  for (const int count : {0, 59})
    EXPECT_EQ(errorCodeOf([&] {
                (void)readGroups(style, KvDb::vAC27, {{177, 3}, {70, count}});
              }),
              eDwgObjectImproperlyRead);
  Items items = {{177, 3}};
  // There is no count here and 100 pairs follow. The first 58 land in traits 0 to 57, so trait 57
  // gets operation 57, and the other 42 must not overwrite the type or other members.
  for (int i = 0; i < 100; ++i) items.insert(items.end(), {{90, 7}, {176, i}});
  EXPECT_EQ(readGroups(style, KvDb::vAC27, items), eOk);
  EXPECT_EQ(operationOf(style, kProperty57), 57);
  EXPECT_EQ(style->type(), KvGiVisualStyle::kCustom);
  EXPECT_EQ(asserted("nIndex < numProps"), 100);
  asserted("");
}

TEST_F(StyleFiling, ConversionMarksAndKeepsByVersion) {
  const KvDbVisualStylePtr style = addOddStyle();
  const auto firstKey = [&] { return recordOf(style, kRecord)->rbChain()->getString(); };
  ways::convert({style->objectId()}, {Via::kDwg, KvDb::vAC24});
  EXPECT_EQ(firstKey(), L"RTVSPost2010Prop28");
  EXPECT_FALSE(style->hasXData());
  // The second conversion must replace the record and not add to it: the size checked below is
  // that of one set, 121 keys with a value each, or 242 items.
  for (int twice = 0; twice < 2; ++twice) ways::convert({style->objectId()}, {Via::kDwg, KvDb::vAC18});
  EXPECT_EQ(firstKey(), L"RTVSPropertyOp0");
  EXPECT_EQ(codesIn(style, kRecord).size(), 2u * (58 + 30 + 30 + 3));
  EXPECT_EQ(style->xData()->next()->getString(), L"AcDbSavedByObjectVersion");
  // The extended data ends after three items, so the repeated conversion has not lengthened it
  // either.
  EXPECT_TRUE(style->xData()->next()->next()->next().isNull());

  services.setSAVEROUNDTRIP(false);
  const KvDbObjectId wireframe = styles()->getAt(L"2dWireframe");
  // The record is off and this trait is a later one, so it has to be worked out from what the
  // vAC21 file does hold.
  EXPECT_TRUE(saveAndLoad(openAs<KvDbVisualStyle>(wireframe), {Via::kDwg, KvDb::vAC21})
                  ->trait(kDrawAs2dWireframe)
                  ->asBoolean());
  ways::convert({wireframe}, {Via::kDwg, KvDb::vAC14});
  EXPECT_TRUE(wireframe.isErased());
}

TEST_F(StyleFiling, RecordThatCannotBeReadToItsEndStays) {
  const struct {
    const KvChar* key;
    bool stays;
  } cases[] = {{L"RTVSPropertyOp60", false},
               {L"RTVSPost2010PropOp58", true},
               {L"RTVSPost2010Prop99999999999", true},
               {L"RTVSPropertyOp", true}};
  for (const auto& [key, stays] : cases) {
    const KvDbVisualStylePtr style = addOddStyle();
    // The chain reads operation 9 for trait 3, then the key under test with the value 1. The good
    // entry in front must be applied even if the second key stops the reading.
    const KvResBufPtr items = KvResBuf::newRb(102, L"RTVSPropertyOp3");
    for (const KvResBufPtr& item :
         {KvResBuf::newRb(70, KvInt16{9}), KvResBuf::newRb(102, key), KvResBuf::newRb(70, KvInt16{1})})
      items->last()->setNext(item);
    EXPECT_EQ(style->createXrecord(kRecord)->setFromRbChain(items), eOk);
    ways::compose({style->objectId()}, {Via::kDwg, KvDb::vAC21});
    EXPECT_EQ(operationOf(style, kFaceModifiers), 9);
    // A record read to its end is removed together with the extension dictionary; one that stopped
    // the reading stays and raises one assertion.
    EXPECT_EQ(!style->extensionDictionary().isNull(), stays) << KvString(key).toUtf8();
    EXPECT_EQ(asserted("Invalid Execution."), int{stays});
  }
}

TEST_F(StyleFiling, AnonymousCopyIsSavedOnlyWhileSomethingRefersToIt) {
  ways::Ids copies;
  // Copy 3 is kept by its own name. The others are anonymous and depend on a reference: 0 from a
  // viewport, 1 from a view, 4 from DRAGVS, 5 from an entity and 6 from a handle in extended data.
  // Nothing refers to 2, so it alone is erased.
  for (int i = 0; i < 7; ++i)
    copies.push_back(styles()->setAt(i != 3 ? L"*" : L"Named", KvDbVisualStyle::createObject()));
  openAs<KvDbViewportTableRecord>(database->activeViewportId())->setVisualStyle(copies[0]);
  openAs<KvDbViewTableRecord>(addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Roof"))
      ->setVisualStyle(copies[1]);
  database->setDRAGVS(copies[4]);
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  EXPECT_EQ(line->setVisualStyle(copies[5]), eOk);
  const KvResBufPtr xData = KvResBuf::newRb(1001, L"ACAD");
  xData->setNext(KvResBuf::newRb(1005, copies[6]));
  line->setXData(xData);
  ways::convert(copies, {Via::kDwg});
  for (size_t i = 0; i < copies.size(); ++i) EXPECT_EQ(copies[i].isErased(), i == 2) << i;
}

TEST_F(StyleFiling, NewTilesAndLoadedViewsGetADefaultStyle) {
  EXPECT_EQ(styles()->nameAt(openAs<KvDbViewportTableRecord>(database->activeViewportId())->visualStyle()),
            L"2dWireframe");
  const KvDbObjectId view = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Roof");
  // The render mode is what the loader has left to choose a style by; mode 3 leads to "Flat".
  openAs<KvDbViewTableRecord>(view)->setRenderMode(KvDb::RenderMode(3));
  EXPECT_EQ(styles()->erase(), eOk); // as in a file that is older than visual styles
  saveAndLoad(ways::Ids{view}, {Via::kDwg, KvDb::vAC15});
  EXPECT_EQ(styles()->nameAt(openAs<KvDbViewTableRecord>(view)->visualStyle()), L"Flat");
}
