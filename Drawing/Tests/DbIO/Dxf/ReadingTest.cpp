// Files as other programs and people write them, sound and damaged.
#include "Database/DbDatabaseState.h"
#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbAnnotationScale.h"
#include "DbDictionary.h"
#include "DbDimStyleTable.h"
#include "DbFilerController.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbNames.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSortentsTable.h"
#include "DbSun.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "SameDrawings.h"
#include "TestDxf.h"

namespace {
// Both strings are whole groups that end with a bar, so they can be joined in any order. The line
// runs from (1, 2) to (3, 4), the circle has radius 1. Neither has a handle, an owner or a
// subclass marker, which leaves those to the reader.
const std::string kLine = "0 LINE|8 0|10 1|20 2|11 3|21 4|", kCircle = "0 CIRCLE|8 0|10 0|20 0|40 1|";
// Whatever is passed as more must again be whole groups with their closing bar, since it is put
// straight behind the version.
std::string header(const std::string& version, const std::string& more = "") {
  return section("HEADER", "9 $ACADVER|1 " + version + "|" + more);
}
std::string table(const std::string& name, const std::string& records) {
  return "0 TABLE|2 " + name + "|" + records + "0 ENDTAB|";
}
} // namespace

// The one line tests several liberties at once: blanks around values, a comment between two
// groups, a colour written as +1.0 that must become the integer 1, and an exponent. The coordinate
// 1.#INF is no usable number and must become 0, hence the end point (3, 0, 0).
TEST_F(DxfFiles, needNothingButEntitiesAndTakeAnyLineEndsAndComments) {
  const std::string groups = "999 made by hand|" + section("UNKNOWN", "0 WHAT|") +
                             section("ENTITIES", "0 LINE |999 0|8 Walls|62  +1.0|10 1|11 3e0|20  2 |21 1.#INF|") +
                             "0 EOF|";
  // The same groups come with the default line ends, with line feeds, with carriage returns, and
  // with a UTF-8 byte order mark in front and a Ctrl-Z behind. Neither of these additions may be
  // taken for part of a group.
  for (const std::string& text :
       {dxf(groups), dxf(groups, "\n"), dxf(groups, "\r"), "\xEF\xBB\xBF" + dxf(groups, "\n") + "\x1A"}) {
    const KvDbDatabasePtr drawing = read(text);
    const KvDbLinePtr line = entitiesOf(drawing->getModelSpaceId()).at(0);
    EXPECT_EQ(line->startPoint(), KvGePoint3d(1, 2, 0));
    EXPECT_EQ(line->endPoint(), KvGePoint3d(3, 0, 0));
    EXPECT_EQ(line->layer(), L"Walls");
    EXPECT_EQ(line->colorIndex(), 1);
    EXPECT_EQ(drawing->getCLAYER(), drawing->getLayerZeroId());
    // The file has neither a header nor tables, so the current styles and the active viewport have
    // to come from the defaults of a new database, and must not be erased when reading ends.
    EXPECT_FALSE(drawing->getDIMSTYLE().isErased() || drawing->getCMLSTYLE().isErased() ||
                 drawing->activeViewportId().isNull());
  }
}

TEST_F(DxfFiles, ofTheOldestVersionHavePolylinesAndAttributesWithoutHandles) {
  // The file combines what a reader has to resolve late or leniently: a header that names a layer
  // before its table, an unknown variable whose value must be skipped with it, two layers called
  // AXES, and a block OUTER that inserts _DOT before that block is defined. Group 67 sends the
  // point to paper space, so it is not among the entities of the model.
  const KvDbDatabasePtr drawing = read(dxf(
      header("AC1009", "9 $CLAYER|8 AXES|9 $NOBODYKNOWS|70 1|9 $DIMBLK|1 DOT|") +
      section("TABLES", table("LAYER", "0 LAYER|2 0|70 0|62 3|6 CONTINUOUS|0 LAYER|2 AXES|70 0|62 1|6 CONTINUOUS|"
                                       "0 LAYER|2 AXES|70 0|62 5|6 CONTINUOUS|")) +
      section("BLOCKS", "0 BLOCK|2 OUTER|70 0|0 INSERT|2 _DOT|0 ENDBLK|0 BLOCK|2 _DOT|70 0|" + kCircle + "0 ENDBLK|") +
      section("ENTITIES", "0 POLYLINE|66 1|70 1|0 VERTEX|10 1|20 2|0 VERTEX|10 3|20 4|42 1|0 SEQEND|"
                          "0 INSERT|66 1|2 OUTER|0 ATTRIB|1 D1|2 NUMBER|40 1|0 SEQEND|0 POINT|67 1|") +
      "0 EOF|"));
  const auto model = entitiesOf(drawing->getModelSpaceId());
  ASSERT_EQ(kindsIn(drawing->getModelSpaceId()), "POLYLINE INSERT");
  EXPECT_EQ(kindsIn(drawing->getPaperSpaceId()), "POINT");
  const KvDbObjectIteratorPtr vertices = KvDb2dPolylinePtr(model[0])->vertexIterator();
  // The iterator starts at the first vertex, which has no bulge; the second one carries group 42.
  vertices->step();
  EXPECT_EQ(KvDb2dVertexPtr(vertices->entity())->bulge(), 1);
  EXPECT_EQ(KvDbAttributePtr(KvDbBlockReferencePtr(model[1])->attributeIterator()->entity())->textString(), L"D1");
  KvDbObjectIdArray references; // the inner block came behind its use
  // With false the indirect references count too: one is the insert of _DOT within OUTER, the
  // other the insert of OUTER in model space, which makes two. The name DOT in $DIMBLK must also
  // have led to the block _DOT.
  openAs<KvDbBlockTableRecord>(drawing->dimblk())->getBlockReferenceIds(references, false);
  EXPECT_EQ(references.size(), 2u);
  // Of two records with one name the later one wins: AXES comes first with colour 1, then with
  // colour 5, and the header's current layer has to be the record with 5.
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(drawing->getCLAYER())->colorIndex(), 5);
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(drawing->getLayerZeroId())->colorIndex(), 3);
  // Counting through the handle tree instead of the layer table also finds a record that no table
  // lists. Three LAYER groups must leave two objects, 0 and AXES, so the replaced AXES may not
  // linger under a handle of its own.
  int numLayers = 0;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    numLayers += KvDbLayerTableRecord::cast(KvDbObjectId(it.getCurrentObjectId()).openObject()).isNull() ? 0 : 1;
  EXPECT_EQ(numLayers, 2);
}

TEST_F(DxfFiles, mayHaveSectionsAndTablesInAnyOrderAndAWrongSeed) {
  const std::string record = "|100 AcDbSymbolTableRecord|100 AcDb", head = "100 AcDbSymbolTable|";
  // Every section stands before something it depends on. The entity names a layer that is defined
  // later, the layer a linetype that follows it, both use an application registered last, and the
  // code page needed to decode the names is in the header at the very end. The seed 1 is lower
  // than handles in use, so it cannot be trusted for new objects.
  const KvDbDatabasePtr drawing = read(dxf(
      section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 MINE|350 D|0 XRECORD|5 D|100 AcDbXrecord|340 2|") +
      section("ENTITIES",
              "0 LINE|5 1|100 AcDbEntity|8 \xCA\xF0 \\U+00E4|100 AcDbLine|100 Newer|70 1|1001 OWN|1070 3|") +
      section("TABLES", table("LAYER", head + "0 LAYER|5 10" + record +
                                           "LayerTableRecord|2 \xCA\xF0 \\U+00E4|70 0|62 1|6 Dots|1001 OWN|1070 1|") +
                            table("LTYPE", head + "0 LTYPE|5 11" + record + "LinetypeTableRecord|2 Dots|70 0|") +
                            table("APPID", head + "0 APPID|5 12" + record + "RegAppTableRecord|2 OWN|70 0|")) +
      header("AC1015", "9 $HANDSEED|5 1|9 $DWGCODEPAGE|3 ansi_1251|9 $MEASUREMENT|70 1|") + "0 EOF|"));
  const KvDbEntityPtr line = entitiesOf(drawing->getModelSpaceId()).at(0);
  EXPECT_EQ(line->handle(), 1u);
  // In code page 1251 the bytes CA and F0 are U+041A and U+0440, while the escape \U+00E4 stands
  // for its character in any code page. Decoding the name before the header is known would give
  // other letters.
  EXPECT_EQ(line->layer(), L"\u041A\u0440 \u00E4");
  // These groups stand behind the section Newer, which the line does not know. Skipping that
  // section must not swallow the extended data after it.
  EXPECT_TRUE(line->hasXData(L"OWN"));
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(line->layerId())->linetypeObjectId().getHandle(), 0x11u);
  EXPECT_EQ(KvDbSymUtil::getRegAppId(L"OWN", drawing).getHandle(), 0x12u);
  // The record names no owner by group 330; it gets one from the entry MINE of the dictionary that
  // lists it.
  EXPECT_EQ(drawing->getKvDbObjectId(0xD)->ownerId(), drawing->getNamedObjectsDictionaryId());
  EXPECT_TRUE(drawing->getKvDbObjectId(2).isErased()); // named but not there: no default object has taken it
  // A text size of 2.5 shows that $MEASUREMENT 1 selected the metric defaults, although it is read
  // after the entities.
  EXPECT_EQ(drawing->getTEXTSIZE(), 2.5);
  EXPECT_EQ(asserted("atExtendedData"), 1); // of the part "Newer"
  EXPECT_EQ(warnings(), "");
}

// In group 70 of a block, 4 marks an external reference and 8 an overlaid one. The contents of
// such a block are normally not kept with the drawing, so believing the flag for model space would
// lose its entities, at the latest when the drawing is saved again.
TEST_F(DxfFiles, keepAModelSpaceThatIsMarkedAsAnXref) {
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  for (const std::string flag : {"4", "8"}) {
    std::string text = fileOf(database, {KvDb::kDxf});
    const std::string place = "AcDbBlockBegin\r\n  2\r\n*Model_Space\r\n 70\r\n";
    // The search text ends just before the value of group 70, so exactly its first character is
    // overwritten and the rest of the file stays as it was.
    text.replace(text.find(place) + place.size(), 1, flag);
    EXPECT_EQ(entitiesOf(throughFile(read(text), {})->getModelSpaceId()).size(), 1u);
  }
}

TEST_F(DxfFiles, haveTheUnitsThatTheyStateAndNoOthers) {
  // An empty version leaves $ACADVER out altogether, which is a case of its own beside the named
  // versions.
  const auto file = [](const std::string& version, const std::string& variables, const std::string& more = "") {
    const std::string head = version.empty() ? section("HEADER", variables) : header(version, variables);
    return dxf(head + section("ENTITIES", kLine) + more + "0 EOF|");
  };
  const std::string units = "9 $INSUNITS|70 5|", metric = "9 $MEASUREMENT|70 1|";
  // Units count when they are stated, whatever the version says about itself: 5 gives centimetres.
  // Without $INSUNITS the result has to be no units, even if the drawing is metric, because a
  // guess would scale the drawing when it is inserted elsewhere.
  for (const char* version : {"", "AC1009", "AC1012", "AC1014", "AC1015", "AC1032"}) {
    EXPECT_EQ(read(file(version, units))->getINSUNITS(), KvDb::kUnitsCentimeters) << version;
    for (const std::string& variables : {std::string(), metric}) {
      const KvDbDatabasePtr drawing = read(file(version, variables));
      EXPECT_EQ(drawing->getINSUNITS(), KvDb::kUnitsNone) << version;
      // Saving must not turn the absent units into a default, so the result is checked again after
      // a round through both formats.
      for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
        EXPECT_EQ(throughFile(drawing, {type, KvDb::vAC15})->getINSUNITS(), KvDb::kUnitsNone) << version;
    }
  }
  // A file of an older version can carry the units in a record below ACDBHEADERROUNDTRIPXREC
  // instead of the header. Here the dictionary C leads to D, D to E, and group 90 of E holds 5, so
  // centimetres are expected although $INSUNITS is absent.
  const std::string record = section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 ACDBHEADERROUNDTRIPXREC|350 D|"
                                                "0 DICTIONARY|5 D|330 C|100 AcDbDictionary|3 INSUNITS|350 E|"
                                                "0 XRECORD|5 E|330 D|100 AcDbXrecord|90 5|");
  EXPECT_EQ(read(file("AC1014", metric, record))->getINSUNITS(), KvDb::kUnitsCentimeters);
}

TEST_F(DxfFiles, haveTheTimeOfASunInMilliseconds) {
  const KvDbDatabasePtr drawing =
      read(dxf(header("AC1021") +
               section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 MINE|350 D|"
                                  "0 SUN|5 D|330 C|100 AcDbSun|90 1|290 1|91 2456558|92 54000000|292 0|") +
               "0 EOF|"));
  // 54000000 milliseconds are 15 hours of 3600 seconds. Taking the group for seconds would give a
  // time far outside a day.
  EXPECT_EQ(openAs<KvDbSun>(drawing->getKvDbObjectId(0xD))->dateTime().msecsPastMidnight(), 15u * 3600 * 1000);
  EXPECT_NE(fileOf(drawing, {KvDb::kDxf}).find("\r\n 92\r\n54000000\r\n"), std::string::npos);
}

// The version promises subclass markers, yet the tables, the block and the insert have none, so
// groups must be assigned by their codes alone. The solid has the marker of the entity but not its
// own, and names the owner 99, which does not exist; it still has to arrive in model space.
TEST_F(DxfFiles, mayLackSubclassMarksInAnyVersion) {
  const KvDbDatabasePtr drawing = read(
      dxf(header("AC1021") +
          section("TABLES",
                  table("LTYPE", "0 LTYPE|2 Dots|70 0|") + table("LAYER", "0 LAYER|2 W\xC3\xA4nde|70 0|62 3|6 Dots|")) +
          section("BLOCKS", "0 BLOCK|2 Door|70 0|" + kCircle + "0 ENDBLK|") +
          section("ENTITIES", "0 INSERT|8 W\xC3\xA4nde|2 Door|0 SOLID|330 99|100 AcDbEntity|8 0|10 1.25|") + "0 EOF|"));
  const KvDbBlockReferencePtr door = entitiesOf(drawing->getModelSpaceId()).at(0);
  EXPECT_EQ(kindsIn(door->blockTableRecord()), "CIRCLE");
  // From AC1021 on, text is UTF-8, so the bytes C3 A4 are one letter.
  EXPECT_EQ(door->layer(), L"W\u00E4nde");
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(door->layerId())->colorIndex(), 3);
  const std::string again = fileOf(drawing, {KvDb::kDxf});
  // The coordinate came directly behind the layer. In the new file the marker AcDbTrace stands
  // between them, which shows that 1.25 was read as data of the solid and not as a group of the
  // general entity.
  EXPECT_NE(again.find("  8\r\n0\r\n100\r\nAcDbTrace\r\n 10\r\n1.25\r\n"), again.npos);
  EXPECT_EQ(warnings(), "");
}

TEST_F(DxfFiles, mayHaveLayerAndColorOfAnUnreadEntityBehindItsLastMarker) {
  // Both entities put general properties behind their last marker, where their own data are
  // expected. The codes mean different things there: 48 is a linetype scale for the ellipse but a
  // column width for the text, so the kind has to decide which groups are taken out.
  const std::string ellipse = "0 ELLIPSE|100 AcDbEntity|100 AcDbEllipse|8 Pond|62 3|370 30|48 2.5|40 0.5|",
                    note = "0 MTEXT|100 AcDbEntity|100 AcDbMText|62 3|48 2.5|420 255|";
  const KvDbDatabasePtr drawing = read(dxf(header("AC1021") + section("ENTITIES", ellipse + note) + "0 EOF|"));
  const KvDbEntityPtr pond = entitiesOf(drawing->getModelSpaceId()).at(0);
  EXPECT_EQ(pond->layer(), L"Pond");
  EXPECT_EQ(pond->colorIndex(), 3);
  EXPECT_EQ(pond->lineWeight(), 30);
  // The colour is changed before saving. If group 62 had also stayed among the kept data, the file
  // would hold an old and a new colour.
  EXPECT_EQ(openAs<KvDbEntity>(pond->objectId())->setColorIndex(4), eOk);
  const std::string again = fileOf(drawing, {KvDb::kDxf, KvDb::vAC21});
  // Group 40 follows the marker directly and the next record follows it, so layer, colour, line
  // weight and scale have left the data of the ellipse.
  EXPECT_NE(again.find("100\r\nAcDbEllipse\r\n 40\r\n0.5\r\n  0\r\n"), again.npos);
  // the width of its columns and the colour of its background
  EXPECT_NE(again.find("100\r\nAcDbMText\r\n 48\r\n2.5\r\n420\r\n255\r\n"), again.npos);
}

// Files of these versions have no group for the version of the data.
TEST_F(DxfFiles, mayHaveScalesAsProxiesWithoutAVersion) {
  // Class number 500 is the first one given to the CLASS records, here the single record
  // AcDbScale. Group 93 counts bits: 41 of them need six bytes, the twelve hexadecimal digits of
  // group 310, and the last seven bits are filling.
  const std::string scaleNamedOneToSeven = "100 AcDbProxyObject|90 499|91 500|93 41|310 903313A37580|";
  for (const char* version : {"AC1012", "AC1014"}) {
    const KvDbDatabasePtr drawing =
        read(dxf(header(version) + section("CLASSES", "0 CLASS|1 SCALE|2 AcDbScale|3 Scales|90 0|280 0|281 0|") +
                 section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 ACAD_SCALELIST|350 D|"
                                    "0 DICTIONARY|5 D|330 C|100 AcDbDictionary|3 A0|350 E|"
                                    "0 ACAD_PROXY_OBJECT|5 E|330 D|" +
                                        scaleNamedOneToSeven) +
                 "0 EOF|"));
    // The name can come from nowhere but the proxy's data, so they were decoded as a scale and
    // that scale became the current one. The proxy must do so without a warning.
    EXPECT_EQ(drawing->cannoscale()->getName(), L"1:7") << version;
    EXPECT_EQ(warnings(), "");
  }
}

TEST_F(DxfFiles, mayHaveObjectsWithoutHeaderAndMarkers) {
  // Neither $ACADVER nor a subclass marker tells the reader what to expect of the dictionary.
  const KvDbDatabasePtr drawing =
      read(dxf(section("ENTITIES", kLine) + section("OBJECTS", "0 DICTIONARY|5 C|") + "0 EOF|"));
  EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "LINE");
  // The first dictionary takes the place of the default one for named objects, together with its
  // handle C; a second root beside it would leave the file's own entries unreachable.
  EXPECT_EQ(drawing->getNamedObjectsDictionaryId().getHandle(), 0xCu);
}

TEST_F(DxfFiles, mayHaveANameInPlaceOfAHandle) {
  // Dimension styles have their handle in group 105. Group 340 should be the handle of a text
  // style, but holds a name in lower case. It has to find the style Standard regardless of case,
  // and a warning has to quote what was there.
  const KvDbDatabasePtr drawing =
      read(dxf(section("TABLES", table("DIMSTYLE", "0 DIMSTYLE|105 20|100 AcDbSymbolTableRecord|"
                                                   "100 AcDbDimStyleTableRecord|2 Site|70 0|340 standard|")) +
               "0 EOF|"));
  EXPECT_EQ(openAs<KvDbDimStyleTableRecord>(KvDbSymUtil::getDimStyleId(L"Site", drawing))->dimtxsty(),
            KvDbSymUtil::textStyleStandardId(drawing));
  EXPECT_NE(warnings().find("standard"), std::string::npos);
}

// Handles normally stand before the first marker. The line is read by its class, the ellipse is
// kept as raw groups, and those are two ways in which a late group 5 must be recognised.
TEST_F(DxfFiles, mayHaveHandlesBehindSubclassMarks) {
  const KvDbDatabasePtr drawing = read(dxf(
      section("ENTITIES", "0 LINE|100 AcDbEntity|100 AcDbLine|5 A1|0 ELLIPSE|100 AcDbEntity|100 AcDbEllipse|5 A2|") +
      "0 EOF|"));
  EXPECT_EQ(entitiesOf(drawing->getModelSpaceId()).at(0)->handle(), 0xA1u);
  EXPECT_EQ(entitiesOf(drawing->getModelSpaceId()).at(1)->handle(), 0xA2u);
  const std::string again = fileOf(drawing, {KvDb::kDxf});
  // The first and the last place are the same, so the handle is written once. Left among the raw
  // groups of the ellipse, it would appear a second time behind the marker and make the file claim
  // the handle twice.
  EXPECT_EQ(again.find("  5\r\nA2\r\n"), again.rfind("  5\r\nA2\r\n"));
}

// Unknown kinds have to survive two rounds through a file. They differ in what they offer as a
// class name: a marker of their own, no marker at all, one marker shared by two kinds, and a
// marker that belongs to a built-in class.
TEST_F(DxfFiles, keepRecordsThatNoClassDescribes) {
  const std::string pipe = "0 PIPE|100 AcDbEntity|8 Water|100 Plumbing|40 2.5|";
  const std::string sameMark = "0 VALVE|100 AcDbEntity|100 Pump|0 PUMP|100 AcDbEntity|100 Pump|";
  const std::string text =
      dxf(header("AC1018") + section("ENTITIES", pipe + "0 3DLINE|8 Old|10 7.5|" + pipe + sameMark + kLine) +
          section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 MINE|350 D|"
                             "0 PRICES|5 D|330 C|100 AcDbXrecord|1 dear|") +
          "0 EOF|");
  const KvDbDatabasePtr drawing = read(text);
  // Asking for the warnings also empties them, which lets the later check see just those of the
  // second reading. The five lines are for PIPE, 3DLINE, VALVE, PUMP and PRICES; the second PIPE
  // adds none.
  const std::string told = warnings();
  EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 5) << told;
  const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDxf});
  const std::string again = fileOf(back, {KvDb::kDxf});
  // A kind without its own marker gets its record name as one, as 3DLINE shows. PRICES is also
  // entered in the classes under its own name, because AcDbXrecord already denotes another class.
  for (const char* groups :
       {"  8 Water|100 Plumbing| 40 2.5|", "  8 Old|100 3DLINE| 10 7.5|", "100 AcDbXrecord|  1 dear|",
        "  0 CLASS|  1 PIPE|  2 Plumbing|", "  0 CLASS|  1 PRICES|  2 PRICES|"}) {
    std::string lines;
    std::istringstream all(groups);
    // The codes in the table are three characters wide, so the blank at index 3 is the one between
    // code and value: "  8 Water" becomes a line with the code and a line with Water. Blanks
    // within a value would stay.
    for (std::string group; std::getline(all, group, '|');) lines += group.replace(3, 1, "\r\n") + "\r\n";
    EXPECT_NE(again.find(lines), again.npos) << groups;
  }
  // The file written in between has a CLASS record for these kinds, so reading it is no longer a
  // reason to warn.
  EXPECT_EQ(warnings(), "");
  // Two pipes, the 3DLINE, VALVE, PUMP and the line make six. An entity without a known class must
  // still allow being opened for writing and erased.
  ASSERT_EQ(entitiesOf(back->getModelSpaceId()).size(), 6u);
  EXPECT_EQ(openAs(entitiesOf(back->getModelSpaceId())[0]->objectId())->erase(), eOk);
  KvDbAuditInfo audit;
  EXPECT_EQ(entitiesOf(services.recoverFile(streamOf(text).get(), &audit)->getModelSpaceId()).size(), 6u);
  // A recovery counts the same five kinds as errors instead of warning of them, and loses no
  // entity over it.
  EXPECT_EQ(audit.numErrors(), 5);
}

TEST_F(DxfFiles, tellOnceOfEachNameThatCannotBeHad) {
  // The layer 1/2, the linetype Dashes and the style Gothic are each named by two entities, so a
  // warning per use would give seven lines together with Dots, not the expected four. CONTINUOUS
  // on the layer B is found in spite of its case and gives none.
  const std::string entities =
      "0 LINE|8 1/2|6 Dashes|0 TEXT|8 1/2|6 Dashes|7 Gothic|1 A|40 1|0 TEXT|7 Gothic|1 B|40 1|";
  const KvDbDatabasePtr drawing =
      read(dxf(section("TABLES", table("LAYER", "0 LAYER|2 A|70 0|62 1|6 Dots|0 LAYER|2 B|70 0|62 1|6 CONTINUOUS|")) +
               section("ENTITIES", entities) + "0 EOF|"));
  const std::string told = warnings();
  for (const char* name : {"Dots", "Dashes", "Gothic", "Layer 1/2 - Set to 1_2"}) EXPECT_NE(told.find(name), told.npos);
  EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 4) << told;
  const KvDbTextPtr text = entitiesOf(drawing->getModelSpaceId()).at(1);
  EXPECT_EQ(text->layer(), L"1_2");
  // Both entities must end on one layer. If the corrected name were not looked up again, the
  // second use could create another layer.
  EXPECT_EQ(text->layerId(), entitiesOf(drawing->getModelSpaceId())[0]->layerId());
  EXPECT_EQ(text->linetypeId(), drawing->getLinetypeByLayerId());
  EXPECT_EQ(text->textStyle(), KvDbSymUtil::textStyleStandardId(drawing));
}

// Group 1003 names a layer, and in these records it stands before the layer Walls has been read.
// The name must therefore be kept until the tables are complete; dropping or replacing it at once
// would change the chain.
TEST_F(DxfFiles, mayNameALayerInTheExtendedDataOfARecordBeforeIt) {
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
  database->newRegApp(L"Other");
  const KvResBufPtr xData = KvResBuf::newRb(1001, L"ACAD");
  KvResBufPtr last = xData->setNext(KvResBuf::newRb(1003, L"0"))->setNext(KvResBuf::newRb(1003, L"Walls"));
  for (int i = 0; i < 40; ++i) // more than setXData accepts, but not more than a file can contain
    last = last->setNext(KvResBuf::newRb(1000, KvString(L'x', 250)));
  // The same six objects are picked from either database, so a chain is written to one and looked
  // for in its counterpart after the reading. They include the tables themselves, not just their
  // records, and layer 0, which comes before Walls in the same table.
  const auto records = [](const KvDbDatabase* drawing) {
    return std::vector{drawing->getLinetypeContinuousId(), drawing->getLayerZeroId(),
                       drawing->getTextStyleStandardId(),  KvDbSymUtil::getRegAppId(L"Other", drawing),
                       drawing->getLinetypeTableId(),      drawing->getLayerTableId()};
  };
  for (const KvDbObjectId& id : records(database))
    implOf<KvDbObjectImpl>(openAs(id))->setXData(xData, false, 0xFFFF, false, true);
  const KvDbDatabasePtr back = throughFile(database, {KvDb::kDxf});
  for (const KvDbObjectId& id : records(back))
    EXPECT_TRUE(kvdbCompareRbChains(openAs(id)->xData(L"ACAD"), xData)) << id.objectClass()->name().toUtf8();
}

// The table of applications and its record First both carry data of Second, which is registered
// after them. Data whose application is not known yet has to wait, since it could not be attached
// by name.
TEST_F(DxfFiles, mayNameAnApplicationInTheExtendedDataOfARecordBeforeIt) {
  const KvChar* const kApps[] = {L"First", L"Second"};
  for (const KvChar* app : kApps) database->newRegApp(app);
  // A new chain is built at each call, so the expected data in the comparison below share nothing
  // with those given to the objects.
  const auto dataFor = [](const KvChar* app) {
    const KvResBufPtr data = KvResBuf::newRb(1001, app);
    data->setNext(KvResBuf::newRb(1000, L"noted"));
    return data;
  };
  const auto objects = [](const KvDbDatabase* drawing) {
    return std::vector{drawing->getRegAppTableId(), KvDbSymUtil::getRegAppId(L"First", drawing)};
  };
  for (const KvDbObjectId& id : objects(database))
    for (const KvChar* app : kApps) openAs(id)->setXData(dataFor(app));
  const KvDbDatabasePtr back = throughFile(database, {KvDb::kDxf});
  for (const KvDbObjectId& id : objects(back))
    for (const KvChar* app : kApps) EXPECT_TRUE(kvdbCompareRbChains(openAs(id)->xData(app), dataFor(app)));
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(DxfFiles, mayHaveTheCoordinatesOfPointsInAnyOrder) {
  // The second order begins with a z and mixes the start and the end point. A reader that takes x
  // as the start of a point and expects y and z behind it would lose the 3 and misplace the 6.
  for (const std::string groups : {"10 1|20 2|11 4|21 5|30 3|31 6|", "30 3|20 2|10 1|31 6|11 4|21 5|"}) {
    const KvDbDatabasePtr drawing = read(dxf(section("ENTITIES", "0 LINE|" + groups + kLine) + "0 EOF|"));
    const auto lines = entitiesOf(drawing->getModelSpaceId());
    EXPECT_EQ(KvDbLinePtr(lines.at(0))->startPoint(), KvGePoint3d(1, 2, 3)) << groups;
    EXPECT_EQ(KvDbLinePtr(lines.at(0))->endPoint(), KvGePoint3d(4, 5, 6)) << groups;
    // The following line has no z. It must get 0 and not the 3 left over from the line before.
    EXPECT_EQ(KvDbLinePtr(lines.at(1))->startPoint(), KvGePoint3d(1, 2, 0)) << groups;
  }
}

TEST_F(DxfFiles, keepAnEntityOnPaperWhoseOwnerTheyLack) {
  // No object has the handle 1B, so the owner cannot decide where the line belongs. Group 67 with
  // the value 1 then has to, or the line would land in model space.
  const KvDbDatabasePtr drawing =
      read(dxf(section("ENTITIES", "0 LINE|5 A0|330 1B|100 AcDbEntity|67 1|100 AcDbLine|") + "0 EOF|"));
  EXPECT_EQ(kindsIn(drawing->getPaperSpaceId()), "LINE");
}

// An insert whose name has no block is not dropped: a block of that name is created and a warning
// names it. It must be a proper record of the table, so the name is looked for again after a round
// through a file.
TEST_F(DxfFiles, getTheBlocksThatTheirReferencesMiss) {
  const KvDbDatabasePtr drawing =
      read(dxf(section("ENTITIES", "0 INSERT|100 AcDbEntity|100 AcDbBlockReference|2 Gone|") + "0 EOF|"));
  EXPECT_NE(warnings().find("Gone"), std::string::npos);
  EXPECT_FALSE(KvDbSymUtil::getBlockId(L"Gone", throughFile(drawing, {KvDb::kDxf})).isNull());
}

TEST_F(DxfFiles, mayHaveBlanksBesideNames) {
  // Blanks stand before or behind names at the place of use, while the definitions have none.
  // Comparing the names as written would invent new layers and blocks or fall back to default
  // linetypes.
  const KvDbDatabasePtr drawing = read(
      dxf(header("AC1015") +
          section("TABLES", table("LTYPE", "0 LTYPE|2 Dots|70 0|") + table("LAYER", "0 LAYER|2 Walls|70 0|6 Dots |")) +
          section("BLOCKS", "0 BLOCK|2 Door|70 0|" + kCircle + "0 ENDBLK|") +
          section("ENTITIES", "0 INSERT|8 Walls |6  Dots|2 Door |0 INSERT|2  Door|0 INSERT|2  1/2 |") + "0 EOF|"));
  const auto references = entitiesOf(drawing->getModelSpaceId());
  // The first name has a blank behind it and the second one before it; both have to reach the
  // defined Door with its circle, not an empty block made for a missing name.
  for (const KvDbBlockReferencePtr reference : {references.at(0), references.at(1)})
    EXPECT_EQ(kindsIn(reference->blockTableRecord()), "CIRCLE");
  EXPECT_EQ(references[0]->layer(), L"Walls");
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(references[0]->layerId())->linetypeObjectId(), references[0]->linetypeId());
  EXPECT_EQ(references[0]->linetype(), L"Dots");
  // The blanks go before invalid characters are replaced, so only the slash becomes an underscore.
  EXPECT_EQ(KvDbSymUtil::getSymbolName(KvDbBlockReferencePtr(references.at(2))->blockTableRecord()), L"1_2");
}

TEST_F(DxfFiles, ofTheOldestVersionMayUseAHandleTwice) {
  // Within one polyline the first vertex repeats the handle of the polyline, and the second
  // polyline then repeats 90 and 91 again. In AC1009 this costs no entity, and four clashes give a
  // single warning. Without a version in the header the same clash makes an ordinary reading fail,
  // as the table of damaged files below shows.
  const std::string polyline = "0 POLYLINE|5 90|66 1|0 VERTEX|5 90|10 1|0 VERTEX|5 91|10 2|0 SEQEND|";
  const KvDbDatabasePtr drawing = read(dxf(header("AC1009") + section("ENTITIES", polyline + polyline) + "0 EOF|"));
  EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "POLYLINE POLYLINE");
  const std::string told = warnings();
  EXPECT_NE(told.find("90 is used twice"), told.npos);
  EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 1) << told;
}

// The extension dictionary and the draw order of a removed block. New lines have their handles.
TEST_F(DxfFiles, mayContainLeftoversWhoseHandlesAreTaken) {
  // Lines own the handles A1 to A3, and then a dictionary claims A2 and a draw order A3. The sound
  // root C comes behind these leftovers. The parameter owner is the group that the leftover
  // dictionary gives as its owner, and groupsOfOwner is inserted into the line A1, so that this
  // line can claim the dictionary in return.
  const auto file = [](const std::string& version, const std::string& owner, const std::string& groupsOfOwner = "") {
    const std::string line = "100 AcDbEntity|8 0|100 AcDbLine|10 1|11 2|", dictionary = "100 AcDbDictionary|";
    const std::string lines = "0 LINE|5 A1|" + groupsOfOwner + line + "0 LINE|5 A2|" + line + "0 LINE|5 A3|" + line;
    const std::string sound = "0 DICTIONARY|5 C|" + dictionary + "3 MINE|350 D|0 DICTIONARY|5 D|330 C|" + dictionary;
    const std::string left = "0 DICTIONARY|5 A2|" + owner + dictionary +
                             "3 ACAD_SORTENTS|360 A3|0 SORTENTSTABLE|5 A3|" +
                             "102 {ACAD_REACTORS|330 A2|102 }|330 A2|100 AcDbSortentsTable|330 A1|";
    return dxf(header(version) + section("ENTITIES", lines) + section("OBJECTS", left + sound) + "0 EOF|");
  };
  for (const char* version : {"AC1012", "AC1014", "AC1015", "AC1018", "AC1032"}) {
    SCOPED_TRACE(version);
    // A1 is a line that does not name A2 as its extension dictionary, so nobody misses the
    // leftover and it can be dropped. The one warning covers the draw order as well, which is
    // reachable through that dictionary alone.
    const KvDbDatabasePtr drawing = read(file(version, "330 A1|"));
    const std::string told = warnings();
    EXPECT_NE(told.find("A2 is used twice"), told.npos);
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 1) << told;
    // The root must be the dictionary C although the leftover comes first among the objects.
    EXPECT_TRUE(KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject())->has(L"MINE"));
    KvDbAuditInfo audit;
    drawing->audit(&audit);
    EXPECT_EQ(audit.numErrors(), 0);
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
      EXPECT_EQ(kindsIn(throughFile(drawing, {type})->getModelSpaceId()), "LINE LINE LINE");
    EXPECT_EQ(warnings(), "");
  }
  // In these cases the dictionary may matter to somebody: the line claims it, the root owns it,
  // its owner does not exist, or it names none. Dropping it might lose data, so an ordinary
  // reading has to fail instead of warning.
  for (const auto& [owner, groupsOfOwner] :
       {std::pair("330 A1|", "102 {ACAD_XDICTIONARY|360 A2|102 }|"), {"330 C|", ""}, {"330 FF|", ""}, {"", ""}})
    try {
      read(file("AC1015", owner, groupsOfOwner));
      ADD_FAILURE() << owner << groupsOfOwner;
    } catch (const KvError& error) {
      EXPECT_NE(std::string(error.what()).find("A2 is used twice"), std::string::npos) << error.what();
    }
  KvDbAuditInfo audit;
  services.recoverFile(streamOf(file("AC1015", "330 A1|")).get(), &audit);
  // A recovery is stricter in its report than a reading and must count at least two errors for
  // this file, even though the leftovers are harmless.
  EXPECT_GE(audit.numErrors(), 2);
}

TEST_F(DxfFiles, loseOnlyAnUnreadableValueOfExtendedDataInARecovery) {
  KvDbAuditInfo audit;
  const KvDbDatabasePtr drawing = services.recoverFile(
      streamOf(dxf(header("AC1015") + section("TABLES", table("APPID", "0 APPID|2 OWN|70 0|")) +
                   section("ENTITIES", kLine + "1001 OWN|1070 1|1040 1,5|1010 x|1020 2|1030 3|1070 2|") + "0 EOF|"))
          .get(),
      &audit);
  EXPECT_EQ(audit.numErrors(), 2);
  KvResBufPtr data = entitiesOf(drawing->getModelSpaceId()).at(0)->xData(L"OWN");
  // The chain begins with the application's name, so next() is taken before the first comparison.
  // The values 1 and 2 must then be neighbours, with nothing left between them of the lost number
  // or point.
  for (const KvInt16 expected : {1, 2}) EXPECT_EQ((data = data->next())->getInt16(), expected);
}

TEST_F(DxfFiles, giveDictionariesNoEntryWithoutAnObject) {
  const KvDbDatabasePtr drawing =
      read(dxf(section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 MINE|350 D|3 GONE|350 E|"
                                  "0 DICTIONARY|5 D|330 C|100 AcDbDictionary|3 LOST|350 F|") +
               "0 EOF|"));
  const KvDbDictionaryPtr root = drawing->getNamedObjectsDictionaryId().safeOpenObject();
  EXPECT_TRUE(root->has(L"MINE"));
  EXPECT_FALSE(root->has(L"GONE"));
  const KvDbDictionaryPtr mine = root->getAt(L"MINE", KvDb::kForRead);
  EXPECT_EQ(mine->numEntries(), 0u);
  // Asking for the removed key has to give a null object and not an id that leads nowhere.
  EXPECT_TRUE(mine->getAt(L"LOST").isNull());
}

// The head of the second block does so.
TEST_F(DxfFiles, areNotDamagedByAnObjectThatErasesItself) {
  const KvDbDatabasePtr drawing =
      read(dxf(section("BLOCKS", "0 BLOCK|2 A|" + kLine + "0 ENDBLK|0 BLOCK|2 A|" + kCircle + "0 ENDBLK|") +
               section("ENTITIES", kCircle) + "0 EOF|"));
  EXPECT_EQ(kindsIn(KvDbSymUtil::getBlockId(L"A", drawing)), "LINE");
  EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "CIRCLE");
  EXPECT_NE(warnings().find("Removed"), std::string::npos);
}

TEST_F(DxfFiles, giveNoDictionaryWhatAnotherOwns) {
  const KvDbDatabasePtr drawing =
      read(dxf(section("ENTITIES", "0 LINE|5 A|") +
               section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 ACAD_GROUP|350 A|") + "0 EOF|"));
  EXPECT_NE(warnings().find("ACAD_GROUP"), std::string::npos);
  // The key must lead to a dictionary again, and the line must not have been taken from model
  // space or erased to get there.
  EXPECT_EQ(drawing->getGroupDictionaryId(false).objectClass(), KvDbDictionary::desc());
  EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "LINE");
}

TEST_F(DxfFiles, leaveADrawingThatIsReadyForWork) {
  const KvDbDatabasePtr drawing = throughFile(database, {KvDb::kDxf});
  // Reading fills the database through the same setters that record changes later. If undo were
  // recording during it, the user's first undo would take back parts of the file.
  EXPECT_FALSE(drawing->hasUndo());
  drawing->startUndoRecord();
  drawing->setLIMMAX({5, 6});
  // The limits are also stored in the current layout, so the layout must already be linked with
  // the database, and undoing has to restore both sides from one record.
  EXPECT_EQ(openAs<KvDbLayout>(drawing->currentLayoutId(), KvDb::kForRead)->getLIMMAX(), KvGePoint2d(5, 6));
  drawing->undo();
  EXPECT_EQ(drawing->getLIMMAX(), database->getLIMMAX());
  // A database that already has contents refuses a second file, because the handles of the two
  // would collide.
  EXPECT_EQ(errorCodeOf([&] { drawing->readFile(streamOf(fileOf(database, {KvDb::kDxf})).get()); }), eNotApplicable);
}

TEST_F(DxfFiles, tellTheirHeaderAlone) {
  // The entity is of an unknown kind and would cause a warning or more if it were read. Loading
  // the header must deliver the variables and the version without depending on what follows.
  const auto stream =
      streamOf(dxf(header("AC1018", "9 $LTSCALE|40 3|") + section("ENTITIES", "0 NOBODYKNOWS|") + "0 EOF|"));
  const KvDbDatabasePtr drawing =
      KvDbFilerController::createFilerController(stream.get(), false)->loadDbHeader(&services);
  EXPECT_EQ(drawing->getLTSCALE(), 3);
  EXPECT_EQ(drawing->originalFileVersion(), KvDb::vAC18);
}

TEST_F(DxfFiles, warnOfBulkDataUnlessItIsOnlyPreviews) {
  // A column has a name, a type, a length in bytes and the bytes themselves: length 2 belongs to
  // the four digits FFFF.
  const auto column = [](const std::string& name) { return "2 " + name + "|280 15|94 2|310 FFFF|"; };
  // The schema mentions ASM_Data without containing any such data. Looking for that name alone
  // would therefore warn in the first case too; it is the record with such a column that counts.
  const std::string schema = "0 ACDSSCHEMA|90 0|1 Anything|2 ASM_Data|280 10|",
                    preview = "0 ACDSRECORD|90 1|2 AcDbDs::ID|280 10|320 1F|" + column("Thumbnail_Data"),
                    shape = "0 ACDSRECORD|90 2|2 AcDbDs::ID|280 10|320 2F|" + column("ASM_Data");
  for (const auto& [records, isTold] : {std::pair(schema + preview, false), {schema + preview + shape, true}}) {
    read(dxf(section("ENTITIES", kLine) + section("ACDSDATA", records) + "0 EOF|"));
    EXPECT_EQ(warnings().find("bulk data") != std::string::npos, isTold);
  }
}

TEST_F(DxfFiles, thatAreDamagedFailOrAreRecovered) {
  const auto entities = [](const std::string& groups) { return section("ENTITIES", groups) + "0 EOF|"; };
  const std::string dictionary = "|100 AcDbDictionary|";
  const struct {
    // The error is a part of the message, enough to show that the reading failed for the intended
    // reason. The cases also fix how much is lost: a bad group 70 in a polyline costs it with its
    // vertices, a bad group in a vertex costs that vertex alone. An empty string in recovered
    // means an empty model space, unlike null, which means that the recovery itself fails.
    std::string groups, error;
    const char* recovered; // what model space has then; null: nothing is
  } cases[] = {
      {"", "is empty", nullptr},
      {"Dear Sir|", "neither", nullptr},
      {header("AC1099") + entities(kLine), "AC1099", nullptr},
      {entities("0 LINE|ten 1|" + kCircle), "line 7: a group code", "CIRCLE"},
      {entities("0 LINE|10 1,5|" + kCircle), "line 8: the value of group 10", "CIRCLE"},
      {entities("0 LINE|8|10 1.5|20 0|" + kCircle), "a group code", "CIRCLE"},
      {entities("0 LINE|5 XY|" + kCircle), "no handle", "CIRCLE"},
      {entities("0 TEXT|1 " + std::string((1 << 20) + 1, 'x') + "|" + kCircle), "too long", "CIRCLE"},
      {entities("0 NO NAME?|8 0|" + kCircle), "line 5: objects of the kind NO NAME?", "CIRCLE"},
      {entities("0 LINE|5 10000000000000000|" + kCircle), "no handle", "CIRCLE"},
      {entities("0 LINE|5 A|0 CIRCLE|5 A|"), "A is used twice", "LINE CIRCLE"},
      {entities("0 VERTEX|" + kCircle), "does not belong", "CIRCLE"},
      {entities("0 INSERT|" + kCircle), "Block not found", "CIRCLE"},
      {entities("0 LAYER|2 A|" + kCircle), "does not belong", "CIRCLE"},
      {entities("0 POLYLINE|70 x|0 VERTEX|0 VERTEX|0 SEQEND|" + kCircle), "group 70", "CIRCLE"},
      {entities("0 POLYLINE|0 VERTEX|10 x|0 VERTEX|0 SEQEND|" + kCircle), "group 10", "POLYLINE CIRCLE"},
      {section("ENTITIES", kLine), "EOF is missing", "LINE"},
      {"0 SECTION|2 ENTITIES|" + kLine + "0 EOF|", "ENTITIES is not closed", "LINE"},
      {"0 SECTION|2 ENTITIES|" + kLine + "0|", "ends within the section ENTITIES", "LINE"},
      {section("HEADER", "9 $LTSCALE|40 x|9 $LUNITS|70 1|") + entities(kLine), "group 40", "LINE"},
      {section("TABLES", "0 TABLE|2 LAYER|0 LAYER|2 A|70 0|62 1|") + entities(kLine), "LAYER is not closed", "LINE"},
      {section("TABLES", table("LAYER", kCircle)) + entities(kLine), "does not belong", "LINE"},
      {section("BLOCKS", "0 BLOCK|2 A|" + kCircle) + entities("0 INSERT|2 A|"), "ENDBLK is missing", "INSERT"},
      {section("ENTIXIES", kLine) + "0 EOF|", "ENTIXIES is unknown", "LINE"},
      {section("TABLEX", table("LAYER", "0 LAYER|2 A|70 0|62 1|")) + entities(kLine), "TABLEX is unknown", "LINE"},
      {section("TABLES", table("LAYEX", "0 LAYER|2 A|70 0|62 1|")) + entities(kLine), "table of a record", "LINE"},
      {section("OBJECTX", "0 DICTIONARY|5 C" + dictionary) + entities(kLine), "OBJECTX is unknown", "LINE"},
      {"X SECTION|2 ENTITIES|" + kLine + "0 ENDSEC|0 EOF|", "neither", "LINE"},
      {"10 1|20 2|" + kLine + kCircle + "0 ENDSEC|0 EOF|", "neither", "LINE CIRCLE"},
      {entities(kLine + "0 CIRCLE|1 " + std::string(4096, 0) + "|" + kCircle), "is blank", "LINE CIRCLE"},
      {section("OBJECTS", "0 DICTIONARY|5 C" + dictionary + "0 DICTIONARY|5 D|330 E" + dictionary +
                              "0 DICTIONARY|5 E|330 D" + dictionary) +
           entities(""),
       "owner", ""}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.error);
    const std::string text = dxf(each.groups);
    // An ordinary reading has to refuse the file. Reaching the line behind read is the failure,
    // since the text alone would not show which case went through.
    try {
      read(text);
      ADD_FAILURE() << "it was read";
    } catch (const KvError& error) {
      EXPECT_NE(std::string(error.what()).find(each.error), std::string::npos) << error.what();
    }
    KvDbAuditInfo audit;
    if (!each.recovered) {
      // There is nothing to save here: no content, no DXF, or a version that is not known.
      EXPECT_THROW(services.recoverFile(streamOf(text).get(), &audit), KvError);
      continue;
    }
    const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get(), &audit);
    EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), each.recovered);
    // One damage must count as one error with one fix. A higher number would mean that the reader
    // lost its place and took sound groups behind the damage for further errors.
    EXPECT_EQ(std::pair(audit.numErrors(), audit.numFixes()), std::pair(1, 1));
    // The rescued drawing must also be sound enough to be written and then read in the ordinary
    // way, which tolerates none of these errors.
    EXPECT_EQ(kindsIn(throughFile(drawing, {KvDb::kDxf})->getModelSpaceId()), each.recovered);
  }
  // The zero is added as a character, because a string made from a literal ends before the first
  // one. The text must be refused with an error and not be taken for groups.
  EXPECT_THROW(read(std::string("Any one Binary DXF\r\n\x1A") + '\0'), KvError);
}

// The end of the blocks and the beginning of the entities are lost, and then also the beginning of the blocks.
TEST_F(DxfFiles, giveEachEntityToItsOwnerInARecovery) {
  const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  // The defaults are set before the entity is appended, so that it has valid styles and a layer of
  // this database when it is written.
  const auto add = [&](const KvDbObjectId& block, KvDbEntity* entity) {
    entity->setDatabaseDefaults(database);
    openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(entity);
  };
  // The block gets a line and then a text, model space the reverse. Entities given to the wrong
  // owner, or in the wrong order, therefore change at least one of the two expected lists.
  add(door, KvDbLine::createObject());
  add(door, KvDbText::createObject());
  add(database->getModelSpaceId(), KvDbText::createObject());
  add(database->getModelSpaceId(), KvDbLine::createObject());
  const std::string sound = fileOf(database, {KvDb::kDxf});
  // Cuts from the last occurrence of first that precedes last up to the end of last. The text is
  // passed by value, so the sound file stays usable.
  const auto without = [](std::string text, const std::string& first, const std::string& last) {
    const size_t begin = text.rfind(first, text.find(last));
    return text.erase(begin, text.find(last) + last.size() - begin);
  };
  // The first cut runs from the last ENDBLK to the name of the entities section, so model space
  // follows the contents of a block without a border. The second also removes everything from the
  // last ENDTAB to the name BLOCKS. Only the owners named in the entities still tell them apart.
  const std::string oneGap = without(sound, "  0\r\nENDBLK", "  2\r\nENTITIES\r\n"),
                    twoGaps = without(oneGap, "  0\r\nENDTAB", "  2\r\nBLOCKS\r\n");
  for (const std::string& text : {oneGap, twoGaps}) {
    const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
    // The block is looked up by its handle, which is what the entities name as their owner.
    EXPECT_EQ(kindsIn(drawing->getKvDbObjectId(door.getHandle())), "LINE TEXT");
    EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "TEXT LINE");
  }
}

TEST_F(DxfFiles, withoutEntitiesGiveThoseBetweenBlocksToModelSpaceInARecovery) {
  // The circle stands after ENDBLK and before the next BLOCK, so it is in no block, and it has no
  // owner group to decide the matter. The line within A must not follow it into model space.
  const std::string blocks =
      section("BLOCKS", "0 BLOCK|2 A|" + kLine + "0 ENDBLK|" + kCircle + "0 BLOCK|2 B|0 ENDBLK|");
  const KvDbDatabasePtr drawing = services.recoverFile(streamOf(dxf(blocks + "0 EOF|")).get());
  EXPECT_EQ(kindsIn(KvDbSymUtil::getBlockId(L"A", drawing)), "LINE");
  EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "CIRCLE");
}

TEST_F(DxfFiles, withoutTheirFirstBlockKeepTheirTextsInARecovery) {
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"W\u00E4nde");
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    std::string text = fileOf(database, {KvDb::kDxf, version});
    // Zeros replace the beginning of the header without moving what follows, and $ACADVER is lost
    // with it. The letter is stored by code page in the older version and as UTF-8 in the newer
    // one, so the reader must find out the encoding without being told the version.
    text.replace(0, 4096, 4096, '\0');
    const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
    EXPECT_FALSE(KvDbSymUtil::getLayerId(L"W\u00E4nde", drawing).isNull()) << version;
  }
}

// The first dictionary in the file is that of the named objects, which name it as their owner.
TEST_F(DxfFiles, bringNamedObjectsBackWhenTheirDictionaryIsDamaged) {
  const auto keysOf = [](const KvDbDatabase* drawing) {
    return openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId());
  };
  const KvDbPlotSettingsPtr pageSetup = KvDbPlotSettings::createObject();
  pageSetup->setPlotSettingsName(L"A3");
  // A page setup and a record under a key of its own give the root more than the default entries,
  // so that the comparison would notice if the recovery rebuilt just a standard root.
  openAs<KvDbDictionary>(database->getPlotSettingsDictionaryId(true))->setAt(L"A3", pageSetup);
  keysOf(database)->setAt(L"Order", KvDbXrecord::createObject());
  const std::string file = fileOf(database, {KvDb::kDxf});
  // The comparison is with the file as read undamaged, not with the database it came from, so
  // differences that merely come from saving do not count.
  const KvDbDatabasePtr sound = read(file);
  const auto handleOf = [&](const KvChar* key) { return keysOf(sound)->getAt(key).getHandle().ascii().toUtf8(); };
  const std::string root = sound->getNamedObjectsDictionaryId().getHandle().ascii().toUtf8(),
                    layouts = handleOf(ACAD_LAYOUT);
  // The search starts at the objects section, and begin is the zero of the first dictionary
  // record, the root. The damages below are applied from here on, where their first match is in
  // that record.
  const size_t begin = file.find("0\r\nDICTIONARY", file.find("\r\nOBJECTS"));
  // The pairs damage one group of the root in turn: its kind, handle, owner or marker, and the
  // code, key or handle of an entry. In the last one two keys point to the dictionary of
  // materials, so a valid handle alone does not prove that an entry is right.
  const std::pair<std::string, std::string> cases[] = {
      {"0 DICTIONARY|", "0 DICXXXNARY|"},     {"0 DICTIONARY|", "0|"},
      {"5 " + root + "|", "5 FFF|"},          {"5 " + root + "|", "0 " + root + "|"},
      {"330 0|", "330 " + layouts + "|"},     {"100 AcDbDictionary|", "100 AcDbXXXtionary|"},
      {"3 ACAD_LAYOUT|", "X ACAD_LAYOUT|"},   {"3 ACAD_LAYOUT|", "3 ACXX_LAYOUT|"},
      {"3 ACAD_LAYOUT|", "3 ACAD_LAYOUTX0|"}, {"3 ACAD_LAYOUT|", "9 ACAD_LAYOUT|"},
      {"350 " + layouts + "|", "350 X|"},     {"350 " + layouts + "|", "350 " + handleOf(ACAD_MATERIAL_DICT) + "|"}};
  for (const auto& [groups, damaged] : cases) {
    SCOPED_TRACE(damaged);
    std::string text = file;
    // Just the first match is replaced, because the same groups can occur again in later records.
    text.replace(text.find(dxf(groups), begin), dxf(groups).size(), dxf(damaged));
    KvDbAuditInfo audit;
    EXPECT_TRUE(sameDrawings(sound, services.recoverFile(streamOf(text).get(), &audit)));
    // A repair must also be reported, even where the result equals the sound drawing.
    EXPECT_GT(audit.numErrors(), 0);
    asserted(""); // readers assert on what no writer writes
  }
  std::string text = file; // without it
  // Erases the whole root up to the next dictionary. The search for the end starts one character
  // further on, or it would find the root again.
  text.erase(begin, text.find("0\r\nDICTIONARY", begin + 1) - begin);
  const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
  // Equal handles show that the file's own dictionaries were put back under their keys. Newly
  // created empty ones would have the right keys but other handles.
  for (const KvChar* key : {L"ACAD_LAYOUT", L"ACAD_PLOTSETTINGS", L"ACAD_MATERIAL", L"ACAD_MLINESTYLE"})
    EXPECT_EQ(keysOf(drawing)->getAt(key).getHandle(), keysOf(sound)->getAt(key).getHandle()) << key;

  text = file; // some programs write no reactors
  // The whole group of reactors is cut out, from its opening to its closing 102, until none is
  // left. Without them the layouts no longer name the root as a reactor, so the recovery has less
  // to go by.
  for (size_t at; (at = text.find(dxf("102 {ACAD_REACTORS|"))) != text.npos;)
    text.erase(at, text.find(dxf("102 }|"), at) + dxf("102 }|").size() - at);
  const std::string entry = dxf("3 ACAD_LAYOUT|350 " + layouts + "|");
  for (const char* damaged : {"3 ACAD_LAYOUT|350 X|", "3 ACAD_LAYOUT|X Y|"}) { // the second record is unreadable
    std::string worse = text;
    worse.replace(worse.find(entry), entry.size(), dxf(damaged));
    const KvDbDatabasePtr recovered = services.recoverFile(streamOf(worse).get());
    EXPECT_EQ(keysOf(recovered)->getAt(ACAD_LAYOUT).getHandle(), keysOf(sound)->getAt(ACAD_LAYOUT).getHandle());
  }
}

// Extension dictionaries do not have their owner as a reactor, named ones do.
TEST_F(DxfFiles, keepWhatDictionariesContainWhenAHandleIsWrongInARecovery) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbObjectId line = model->appendKvDbEntity(KvDbLine::createObject());
  model->appendKvDbEntity(KvDbLine::createObject());
  // Asking for the draw order creates it in an extension dictionary of model space, which the next
  // lines rely on. It must refer to a line, so that its loss would change the drawing.
  model->getSortentsTable()->moveToTop({line});
  const auto hex = [](const KvDbObjectId& id) { return id.getHandle().ascii().toUtf8(); };
  std::vector<std::string> dictionaries = {hex(model->extensionDictionary()),
                                           hex(database->getLayoutDictionaryId(false))};
  // The owners are an entity, a table record, a table and a dictionary, since each of these refers
  // to its extension dictionary from a different kind of record.
  for (const KvDbObjectId& owner :
       {line, database->getLayerZeroId(), database->getLayerTableId(), database->getLayoutDictionaryId(false)}) {
    const KvDbObjectPtr object = openAs(owner);
    object->createExtensionDictionary();
    openAs<KvDbDictionary>(object->extensionDictionary())->setAt(L"Note", KvDbXrecord::createObject());
    dictionaries.push_back(hex(object->extensionDictionary()));
  }
  const KvDbDictionaryPtr orders = KvDbDictionary::createObject();
  // This dictionary is added last and serves two purposes: it is damaged itself, and its handle is
  // given to the others as one that is in use but met later in the file.
  dictionaries.push_back(
      hex(openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"Orders", orders)));
  orders->setAt(L"First", KvDbXrecord::createObject());
  const std::string file = fileOf(database, {KvDb::kDxf});
  const KvDbDatabasePtr sound = read(file);
  for (const std::string& handle : dictionaries) {
    const std::string own = "5 " + handle + "|";
    // The handle of the dictionary is replaced by a free one, by one of an entity, by one of a
    // later dictionary, or removed; the last case instead breaks the link from an entry back to
    // it. For Orders itself the third pair changes nothing, and the file must simply be read as it
    // is.
    const std::pair<std::string, std::string> cases[] = {
        {own, "5 FFF0|"},
        {own, "5 " + hex(line) + "|"},               // of another object
        {own, "5 " + hex(orders->objectId()) + "|"}, // of a dictionary that is read later
        {own, ""},
        {"102 }|330 " + handle + "|", "102 }|330 FFF0|"}}; // the owner of an entry
    for (const auto& [groups, damaged] : cases) {
      SCOPED_TRACE(groups + " " + damaged);
      std::string text = file;
      // Searching from the objects section avoids a match in the tables or entities before it,
      // where these handles may be mentioned.
      text.replace(text.find(dxf(groups), text.find("\r\nOBJECTS")), dxf(groups).size(), dxf(damaged));
      const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
      EXPECT_TRUE(sameDrawings(sound, drawing));
      KvDbAuditInfo audit;
      drawing->auditDatabase(&audit);
      // Nothing may be left for an audit to repair after the recovery.
      EXPECT_EQ(audit.numErrors(), 0);
    }
  }
}

// A wrong handle can be corrected from the owner, or from the entries that name it. Here one of
// these hints is wrong as well, so the other has to be enough.
TEST_F(DxfFiles, keepWhatADictionaryContainsWhenMoreThanItsHandleIsWrongInARecovery) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbObjectId line = model->appendKvDbEntity(KvDbLine::createObject());
  model->appendKvDbEntity(KvDbLine::createObject());
  model->getSortentsTable()->moveToTop({line});
  const auto dictionary = openAs<KvDbDictionary>(model->extensionDictionary());
  const KvDbObjectId note = dictionary->setAt(L"Note", KvDbXrecord::createObject());
  const KvDbObjectId later =
      openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"Later", KvDbDictionary::createObject());
  const auto hex = [](const KvDbObjectId& id) { return id.getHandle().ascii().toUtf8(); };
  // The part of own behind its first two characters is the handle with the closing bar: "5 1F|"
  // gives "330 1F|".
  const std::string own = "5 " + hex(dictionary->objectId()) + "|", named = "330 " + own.substr(2);
  // The record of the note names the dictionary twice, as a reactor and as its owner. The second
  // case spoils the owner and leaves the reactor as the remaining trace.
  const std::string entry = "5 " + hex(note) + "|102 {ACAD_REACTORS|" + named + "102 }|";
  const std::string file = fileOf(database, {KvDb::kDxf});
  const std::pair<std::string, std::string> cases[] = {
      {own + "330 " + hex(model->objectId()) + "|", own + "330 " + hex(database->getLayerZeroId()) + "|"}, // its owner
      {entry + named, entry + "330 FFF1|"}}; // the owner of an entry
  for (const auto& [groups, damaged] : cases)
    for (const std::string& handle : {std::string("FFF0"), hex(later)}) {
      SCOPED_TRACE(damaged + handle);
      std::string text = file;
      // The order matters: in the first case the pattern contains the original handle, so it would
      // not be found any more if the handle were replaced before it.
      for (const auto& [from, to] : {std::pair(groups, damaged), std::pair(own, "5 " + handle + "|")})
        text.replace(text.find(dxf(from), text.find("\r\nOBJECTS")), dxf(from).size(), dxf(to));
      const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
      const KvDbBlockTableRecordPtr block = drawing->getModelSpaceId().safeOpenObject();
      // With false a lost draw order shows as null. Asking without it, as above, could create a
      // new one and hide the loss.
      EXPECT_FALSE(block->getSortentsTable(false).isNull());
      EXPECT_TRUE(KvDbDictionaryPtr(block->extensionDictionary().safeOpenObject())->has(L"Note"));
    }
}

TEST_F(DxfFiles, keepWhatADictionaryContainsWhenItsOwnerAndThatOfAnEntryAreWrongInARecovery) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbObjectId line = model->appendKvDbEntity(KvDbLine::createObject());
  model->getSortentsTable()->moveToTop({line});
  const std::string file = fileOf(database, {KvDb::kDxf});
  const KvDbDatabasePtr sound = read(file);
  const auto hex = [](const KvDbObjectId& id) { return id.getHandle().ascii().toUtf8(); };
  // Finds the record by its handle and changes the last matching group 330 before the record's
  // first marker. The same handle may already occur among the reactors, and searching backwards
  // from the marker leaves those alone and reaches the owner.
  const auto giveTo = [&](std::string& text, const KvDbObjectId& object, const std::string& owner) {
    const size_t begin = text.find(dxf("5 " + hex(object) + "|"), text.find("\r\nOBJECTS"));
    const std::string right = dxf("330 " + hex(object->ownerId()) + "|");
    text.replace(text.rfind(right, text.find("\r\n100\r\n", begin)), right.size(), dxf("330 " + owner + "|"));
  };
  for (const KvDbObjectId& id : {model->extensionDictionary(), database->getLayoutDictionaryId(false)}) {
    // The entry is the first object that the iterator delivers, so the test does not depend on its
    // key.
    const KvDbObjectId entry = openAs<KvDbDictionary>(id)->newIterator()->objectId();
    // The wrong owners are existing objects: a line, a layer, and the dictionary's own entry,
    // which would make the two own each other in a circle. None of them lists the dictionary, and
    // this has to give the error away.
    for (const KvDbObjectId& wrong : {line, database->getLayerZeroId(), entry}) {
      SCOPED_TRACE(hex(id) + " " + hex(wrong));
      std::string text = file;
      giveTo(text, id, hex(wrong));
      // The entry's owner does not exist, so it cannot confirm the dictionary either. What remains
      // is the link from the true owner down to the dictionary and from there to the entry.
      giveTo(text, entry, "FFF0");
      const KvDbDatabasePtr drawing = services.recoverFile(streamOf(text).get());
      EXPECT_TRUE(sameDrawings(sound, drawing));
      KvDbAuditInfo audit;
      drawing->auditDatabase(&audit);
      EXPECT_EQ(audit.numErrors(), 0);
    }
  }
}

// The block of the table then looks like its owner.
TEST_F(DxfFiles, showEntitiesWhoseDrawOrderHasLostItsMarker) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbObjectId line = model->appendKvDbEntity(KvDbLine::createObject());
  model->getSortentsTable()->moveToTop({line});
  std::string text = fileOf(database, {KvDb::kDxf});
  const std::string marker = dxf("100 AcDbSortentsTable|");
  // The marker is turned into a group of another code but of equal length, so the record stays
  // well formed and just loses the border between the general groups and its own.
  text.replace(text.rfind(marker), marker.size(), dxf("102 AcDbSortentsTable|"));
  // Both ways of reading have to cope, so the ordinary one may not fail on this file.
  for (const KvDbDatabasePtr& drawing : {read(text), services.recoverFile(streamOf(text).get())}) {
    const KvDbSortentsTablePtr table =
        openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->getSortentsTable(false);
    KvDbObjectIdArray order;
    table->getFullDrawOrder(order);
    // A draw order without the line would keep it from being shown. The order must hold the one
    // entity of model space and belong to that block, not to the extension dictionary or to
    // nothing.
    EXPECT_EQ(order.size(), 1u);
    EXPECT_EQ(table->blockId(), drawing->getModelSpaceId());
  }
  asserted(""); // readers assert on what no writer writes
}
