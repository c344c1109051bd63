// Whole drawings to a file and back.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Db2dPolyline.h"
#include "DbBlockReference.h"
#include "DbDictionaryVar.h"
#include "DbDimStyleTable.h"
#include "DbPolyline.h"
#include "DbSymUtl.h"
#include "DrawingWithEverything.h"
#include "Files/SummaryRecord.h"
#include "Ge/KvGeExtents3d.h"
#include "SameDrawings.h"
#include "TestDxf.h"
#include <numbers>
#include <random>
#include <set>

using Difference = DrawingImage::Difference;

// Tells whether a difference comes from the version and not from a fault of the round trip. Names
// are compared by their beginning, and an empty value stands for any value, so a circle may differ
// in whatever it has up to vAC18, but a layer only in #10 and only up to vAC15.
static bool isBeyond(KvDb::DwgVersion version, const Difference& each) {
  const auto is = [&](const std::string& name, const std::string& value) {
    return each.name.starts_with(name) && (value.empty() || each.value == value);
  };
  // Decided before the version is looked at: #5 is accepted in all of them, any other difference
  // of such data in none.
  if (each.name.find("ContextData") != std::string::npos) return each.value == "#5"; // their format
  if (is("AcDbCircle", "") || is("AcDbViewportTableRecord", "#28") || is("AcDbViewTableRecord", "#22"))
    return version <= KvDb::vAC18; // material, ambient light, visual style
  return (is("AcDbLayerTableRecord", "#10") || is("AcDbVisualStyle", "#22")) && version <= KvDb::vAC15; // true colours
}

TEST_F(DxfFiles, bringANewDrawingBack) {
  EXPECT_TRUE(sameDrawings(database, throughFile(database, {KvDb::kDxf})));
  EXPECT_EQ(warnings(), "");
}

TEST_F(DxfFiles, bringEverythingBackThatTheVersionHolds) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  kvdbStoreSummaryRecord(drawing); // files of AC1015 have it
  for (const KvDb::DwgVersion version : kDxfVersions) {
    if (version == KvDb::vAC12) continue;
    SCOPED_TRACE(version);
    const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDxf, version});
    EXPECT_TRUE(sameDrawings(drawing, back, [=](const Difference& each) { return isBeyond(version, each); }));
    const std::string told = warnings(); // materials, and up to AC1015 true colours
    // Each comparison counts as 0 or 1, so two lines are expected for vAC15, one for vAC18 and
    // none for later versions.
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), (version <= KvDb::vAC18) + (version <= KvDb::vAC15)) << told;
    EXPECT_EQ(back->originalFileType(), KvDb::kDxf);
    EXPECT_EQ(back->originalFileVersion(), version);
    EXPECT_EQ(back->getCANNOSCALE()->getName(), L"1:2");
    EXPECT_EQ(kvdbGetSummaryInfo(back)->getText1(), everything::kTitle);
    EXPECT_EQ(kvdbGetSummaryInfo(back)->numCustomProperties(), 1);
  }
}

// A blank on both sides of each name, as some programs write them.
static std::string withBlanksBesideNames(const std::string& text) {
  // Codes whose value is a name wherever they occur, and the kinds of record in which code 2 is
  // one. Elsewhere code 2 has to stay as it is, for example after SECTION, where it tells which
  // section begins.
  const std::set<std::string> kReferences = {"6", "7", "8", "1001", "1003"},
                              kNamed = {"APPID", "BLOCK", "BLOCK_RECORD", "CLASS", "DIMSTYLE", "INSERT",
                                        "LAYER", "LTYPE", "STYLE",        "UCS",   "VIEW",     "VPORT"};
  std::istringstream lines(text);
  std::string changed, kind;
  // A DXF file is made of pairs of lines, a code and its value, so both are read in one step. If
  // they got out of step, values would be taken for codes and stoi would throw.
  for (std::string line, value; std::getline(lines, line) && std::getline(lines, value);) {
    // Turns a padded code such as "  8" into "8", as the sets have it; stoi skips the blanks
    // before the number and stops at the carriage return after it.
    const std::string code = std::to_string(std::stoi(line));
    value = value.substr(0, value.find('\r'));
    // Remembered until the next code 0, because the name comes some groups after the start of its
    // record.
    if (code == "0") kind = value;
    const bool isName = kReferences.contains(code) || (code == "2" && kNamed.contains(kind));
    // An empty value stays empty, or it would become a name made of blanks. The pair "  8", "Roof"
    // becomes "8", " Roof ".
    changed += code + "\n" + (isName && !value.empty() ? " " + value + " " : value) + "\n";
  }
  return changed;
}

TEST_F(DxfFiles, bringEverythingBackAlsoWithBlanksBesideNames) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const KvChar kWithWideBlank[] = L"\u3000Roof"; // which belongs to the name
  addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), kWithWideBlank);
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC32}) {
    SCOPED_TRACE(version);
    const std::string text = fileOf(drawing, {KvDb::kDxf, version});
    const KvDbDatabasePtr usual = read(text);
    // Both sides are read from the same text, so what the version itself cannot hold is missing
    // from both and needs no exception.
    EXPECT_TRUE(sameDrawings(usual, read(withBlanksBesideNames(text)), [](const Difference& each) {
      return each.name == "$FINGERPRINTGUID" || each.name == "$VERSIONGUID"; // new ones for AC1009
    }));
    EXPECT_EQ(KvDbSymUtil::getLayerId(kWithWideBlank, usual).isNull(), version == KvDb::vAC12); // has ASCII names
  }
}

// AC1009 has handles for entities only, short names, and no objects. The order of the entities is the draw order.
TEST_F(DxfFiles, bringTheEntitiesBackFromTheOldestVersion) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  // The last entity of the paper goes to the bottom of the draw order, before the viewport of the
  // paper itself. That one still has to be first in the file, so this window is expected back at
  // index 1.
  const KvDbObjectId window = entitiesOf(drawing->getPaperSpaceId()).back()->objectId();
  openAs<KvDbBlockTableRecord>(drawing->getPaperSpaceId())->getSortentsTable()->moveToBottom({window});
  // Taken before the strangers are added, so that the list has only what should come back.
  const auto before = entitiesOf(drawing->getModelSpaceId(), true);
  for (const KvDbObjectId& stranger : // as in a damaged file
       {drawing->getLayerZeroId(), KvDbBlockReferencePtr(before.at(6))->attributeIterator()->objectId()})
    implOf<KvDbBlockTableRecordImpl>(openAs(drawing->getModelSpaceId()))->appendId(stranger);
  const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDxf, KvDb::vAC12});
  const std::string told = warnings();
  for (const std::string kind : {"AcDbXrecord ", "AcDbLayout ", "AcDbMaterial "}) {
    EXPECT_NE(told.find(kind), told.npos) << told;
    // The first and the last place are the same only if the kind is told of once, not again for
    // each object.
    EXPECT_EQ(told.find(kind), told.rfind(kind)) << told;
  }
  for (const std::string kept : {"Linetype", "Sortents"}) // ByLayer and ByBlock go without records there
    EXPECT_EQ(told.find(kept), told.npos) << told;
  EXPECT_EQ(kindsIn(back->getModelSpaceId()),
            "CIRCLE ARC POINT TEXT POLYLINE POLYLINE INSERT INSERT INSERT INSERT LINE TEXT INSERT INSERT");
  EXPECT_EQ(kindsIn(back->getPaperSpaceId()), "VIEWPORT VIEWPORT LINE") << "that of the paper is the first one";
  EXPECT_EQ(kindsIn(KvDbSymUtil::getBlockId(L"DOOR", back)), "LINE ATTDEF");
  const auto after = entitiesOf(back->getModelSpaceId());
  // The shorter list sets the end, so a missing entity fails in the comparison of kinds above and
  // does not lead to an index out of range here.
  for (size_t i = 0; i < std::min(before.size(), after.size()); ++i) {
    KvGeExtents3d first, second;
    EXPECT_EQ(before[i]->getGeomExtents(first), eOk);
    EXPECT_EQ(after[i]->getGeomExtents(second), eOk);
    EXPECT_TRUE(first.minPoint() == second.minPoint() && first.maxPoint() == second.maxPoint()) << i;
    EXPECT_EQ(before[i]->handle(), after[i]->handle());
    EXPECT_EQ(before[i]->colorIndex(), after[i]->colorIndex());
    EXPECT_TRUE(kvdbCompareRbChains(before[i]->xData(L"SURVEY"), after[i]->xData(L"SURVEY")));
  }
  EXPECT_EQ(after.at(10)->layerId(), back->getCLAYER());
  EXPECT_EQ(KvDbTextPtr(after.at(3))->textString(), everything::kTitle);
  EXPECT_EQ(KvDbBlockReferencePtr(after.at(6))->attributeIterator()->entity()->isA(), KvDbAttribute::desc());
  // Index 0 is the viewport of the paper, so this is the window moved above.
  const KvDbViewportPtr viewport = entitiesOf(back->getPaperSpaceId()).at(1);
  EXPECT_EQ(viewport->viewHeight(), 45);
  EXPECT_TRUE(viewport->isLayerFrozenInViewport(back->getCLAYER()));
  EXPECT_EQ(back->getLTSCALE(), drawing->getLTSCALE());
  EXPECT_EQ(KvDbSymUtil::getSymbolName(back->getModelSpaceId()), L"*Model_Space");
  EXPECT_EQ(back->countLayouts(), 2);
}

// The numbers alternate between code 40, a real, and code 50, an angle that is in radians in
// memory and in degrees in the file. The conversion there and back must not change a bit.
TEST_F(DxfFiles, keepEveryRealAndEveryAngleToTheLastBit) {
  std::mt19937_64 random(7);
  KvResBufPtr values = KvResBuf::newRb(50, std::numbers::pi / 2), last = values;
  // Scales the random numbers by powers from 2^-50 to 2^49, to have very small and very large
  // ones. The end of the chain moves on after each link, and the first value stays pi / 2.
  for (int i = 0; i < 2000; ++i, last = last->next())
    last->setNext(
        KvResBuf::newRb(i % 2 ? 50 : 40, std::ldexp(std::uniform_real_distribution(-1.0, 1.0)(random), i % 100 - 50)));
  const KvDbObjectId layer = database->getLayerZeroId();
  EXPECT_EQ(openAs(layer)->createXrecord(L"Numbers")->setFromRbChain(values), eOk);
  const std::string text = fileOf(database, {KvDb::kDxf});
  // The quarter turn at the head of the chain has to be written as exactly 90.0, without a rest
  // from the conversion to degrees.
  EXPECT_NE(text.find(" 50\r\n90.0\r\n"), text.npos);
  EXPECT_TRUE(sameDrawings(database, read(text)));
}

// A style set for the whole entity comes back by its handle and without a warning. Set for the
// edges only, it has to be told of when saving.
TEST_F(DxfFiles, keepTheFullVisualStyleOfAnEntityAndTellOfOthers) {
  const KvDbObjectId style =
      KvDbDictionaryPtr(database->getVisualStyleDictionaryId(true).safeOpenObject())->newIterator()->objectId();
  const KvDbObjectId line =
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  EXPECT_EQ(openAs<KvDbEntity>(line)->setVisualStyle(style, KvDbEntity::kFullVisualStyle), eOk);
  const KvDbDatabasePtr back = throughFile(database, {KvDb::kDxf});
  EXPECT_EQ(entitiesOf(back->getModelSpaceId()).at(0)->visualStyleId().getHandle(), style.getHandle());
  EXPECT_EQ(warnings(), "");
  EXPECT_EQ(openAs<KvDbEntity>(line)->setVisualStyle(style, KvDbEntity::kEdgeVisualStyle), eOk);
  fileOf(database, {KvDb::kDxf});
  EXPECT_NE(warnings().find("faces and edges"), std::string::npos);
}

TEST_F(DxfFiles, keepDataThatLookLikeEscapes) {
  // The first two parts have the form of escapes for characters, but are plain text here and must
  // not turn into single letters. The Omega is beyond ASCII, so a real escape may stand beside the
  // false ones.
  const KvString text = L"C:\\U+0041\\M+18140 \u03A9";
  EXPECT_EQ(openAs(database->getLayerZeroId())->createXrecord(L"Path")->setFromRbChain(KvResBuf::newRb(1, text)), eOk);
  database->newRegApp(L"OWN");
  openAs(database->getLayerZeroId())
      ->setXData(everything::list({KvResBuf::newRb(1001, L"OWN"), KvResBuf::newRb(1000, text)}));
  // The text takes two ways through the file, as a string of an Xrecord and as extended data, and
  // has to come back from both.
  const KvDbDatabasePtr back = throughFile(database, {KvDb::kDxf, KvDb::vAC18});
  EXPECT_EQ(openAs(back->getLayerZeroId())->createXrecord(L"Path")->rbChain()->getString(), text);
  EXPECT_EQ(openAs(back->getLayerZeroId())->xData(L"OWN")->next()->getString(), text);
}

TEST_F(DxfFiles, haveAsManyDecimalsAsAskedFor) {
  database->setLTSCALE(2.0 / 3);
  database->setFILLETRAD(100);
  const std::string text = fileOf(database, {.type = KvDb::kDxf, .precision = 3});
  // Three decimals round 2 / 3 to 0.667, while a whole number keeps one decimal and is not padded
  // to 100.000.
  EXPECT_NE(text.find("$LTSCALE\r\n 40\r\n0.667\r\n"), text.npos);
  EXPECT_NE(text.find("$FILLETRAD\r\n 40\r\n100.0\r\n"), text.npos);
}

TEST_F(DxfFiles, keepAllDigitsOfWhatIsNoLength) {
  // About 0.03937, which three decimals would turn into 0.039, almost one percent off. That is
  // tolerable for a length but not for a factor that lengths are multiplied by.
  constexpr double kFactor = 1 / 25.4;
  const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  const KvDbBlockReferencePtr door = KvDbBlockReference::createObject();
  door->setBlockTableRecord(block);
  door->setScaleFactors({kFactor, kFactor, kFactor});
  EXPECT_EQ(door->setLinetypeScale(kFactor), eOk);
  const KvDbPolylinePtr polyline = KvDbPolyline::createObject();
  polyline->addVertex({1000.0 / 3, 0}, kFactor);
  polyline->addVertex({1, 1});
  for (const KvDbEntityPtr& entity : {KvDbEntityPtr(door), KvDbEntityPtr(polyline)})
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
  const KvDbDimStyleTableRecordPtr style = openAs<KvDbDimStyleTableRecord>(database->getDIMSTYLE());
  // The drawing has its own values beside those of its dimension style, so both are set and both
  // are checked.
  database->setDimlfac(kFactor);
  database->setDimaltf(kFactor);
  style->setDimlfac(kFactor);
  style->setDimaltf(kFactor);
  style->setDimasz(kFactor);
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC32}) {
    SCOPED_TRACE(version);
    const KvDbDatabasePtr back = throughFile(database, {.type = KvDb::kDxf, .version = version, .precision = 3});
    const std::vector<KvDbEntityPtr> entities = entitiesOf(back->getModelSpaceId());
    EXPECT_EQ(KvDbBlockReferencePtr(entities[0])->scaleFactors(), KvGeScale3d(kFactor, kFactor, kFactor));
    // In vAC12 the polyline comes back as one of another class with vertices of their own, so its
    // bulge has to be read in another way.
    if (version > KvDb::vAC12) {
      EXPECT_EQ(entities[0]->linetypeScale(), kFactor);
      EXPECT_EQ(KvDbPolylinePtr(entities[1])->bulgeAt(0), kFactor);
    } else {
      const KvDb2dVertexPtr vertex = KvDb2dPolylinePtr(entities[1])->vertexIterator()->entity();
      // One vertex shows both rules: its position is a length and is rounded from 1000 / 3 to
      // 333.333, its bulge is a ratio and keeps all digits.
      EXPECT_EQ(std::pair(vertex->position().x, vertex->bulge()), std::pair(333.333, kFactor));
    }
    const KvDbDimStyleTableRecordPtr read = openAs<KvDbDimStyleTableRecord>(back->getDIMSTYLE());
    EXPECT_EQ((std::vector{back->dimlfac(), back->dimaltf(), read->dimlfac(), read->dimaltf()}),
              std::vector<double>(4, kFactor));
    // Set to the same factor as the others, but it is a length and therefore rounded.
    EXPECT_EQ(read->dimasz(), 0.039);
  }
}

// A dynamic block is anonymous there, also if nothing refers to it.
TEST_F(DxfFiles, andDwgFilesKeepWhatBlocksHaveNoPlaceForInOlderVersions) {
  const KvDbObjectId id = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Window");
  {
    // The braces let go of the block before the drawing is saved.
    const auto block = openAs<KvDbBlockTableRecord>(id);
    block->setBlockScaling(KvDbBlockTableRecord::kUniform);
    block->setBlockInsertUnits(KvDb::kUnitsMillimeters);
    block->createXrecord(L"ACAD_ENHANCEDBLOCK");
    database->newRegApp(L"AcDbDynamicBlockTrueName");
    // An outdated true name from before. The block still has to come back as Window, so the save
    // may not pass this one on.
    block->setXData(
        everything::list({KvResBuf::newRb(1001, L"AcDbDynamicBlockTrueName"), KvResBuf::newRb(1000, L"Stale")}));
  }
  // In the file the block has no group 2 with its name, so the lookup by name below shows that
  // reading restores it.
  EXPECT_EQ(fileOf(database, {KvDb::kDxf, KvDb::vAC18}).find("  2\r\nWindow"), std::string::npos);
  for (const KvDbWriteOptions& options :
       {KvDbWriteOptions{KvDb::kDxf, KvDb::vAC18}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDwg, KvDb::vAC18}}) {
    SCOPED_TRACE(testing::Message() << "type " << options.type << ", version " << options.version);
    const KvDbDatabasePtr back = throughFile(database, options);
    const KvDbObjectId found = KvDbSymUtil::getBlockId(L"Window", back);
    // Ends the test here if the block is not found, since the next line opens it.
    ASSERT_FALSE(found.isErased());
    const KvDbBlockTableRecordPtr block = found.safeOpenObject();
    EXPECT_FALSE(block->isAnonymous());
    EXPECT_EQ(block->blockScaling(), KvDbBlockTableRecord::kUniform);
    EXPECT_EQ(block->blockInsertUnits(), KvDb::kUnitsMillimeters);
    // Only the entry made above may be there, nothing that was added to carry the other properties
    // through the file.
    EXPECT_EQ(KvDbDictionaryPtr(block->extensionDictionary().safeOpenObject())->numEntries(), 1u);
  }
}

TEST_F(DxfFiles, andDwgFilesKeepTheNumbersOfVertices) {
  // The three vertices are at x = 1, 2 and 3 and have the numbers 7, 8 and 9 in group 91.
  const std::string polyline = "0 LWPOLYLINE|100 AcDbEntity|100 AcDbPolyline|90 3|70 0|43 0|10 1|20 1|91 7|10 2|20 1|"
                               "91 8|10 3|20 1|91 9|";
  const KvDbDatabasePtr drawing =
      read(dxf(section("HEADER", "9 $ACADVER|1 AC1032|") + section("ENTITIES", polyline) + "0 EOF|"));
  const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDwg});
  // Takes away the vertex at x = 2. The number 8 has to go with it, and the 9 must stay with x = 3
  // instead of moving up.
  openAs<KvDbPolyline>(entitiesOf(back->getModelSpaceId()).at(0)->objectId())->removeVertex(1);
  const std::string again = fileOf(back, {KvDb::kDxf});
  // The 0 at the end begins the next record, so no further vertex or number follows.
  EXPECT_NE(again.find(" 20\r\n1.0\r\n 91\r\n7\r\n 10\r\n3.0\r\n 20\r\n1.0\r\n 91\r\n9\r\n  0"), again.npos);
}

// Other programs write these entries also for default values, and may take missing ones for something else.
TEST_F(DxfFiles, andDwgFilesKeepEntriesForVariablesThatHaveTheDefaultValue) {
  const std::string text =
      dxf(section("HEADER", "9 $ACADVER|1 AC1018|") +
          section("OBJECTS", "0 DICTIONARY|5 C|100 AcDbDictionary|3 AcDbVariableDictionary|350 D|"
                             "0 DICTIONARY|5 D|330 C|100 AcDbDictionary|3 CANNOSCALE|350 E|3 ISOLINES|350 F|"
                             "0 DICTIONARYVAR|5 E|330 D|100 DictionaryVariables|280 0|1 1:1|"
                             "0 DICTIONARYVAR|5 F|330 D|100 DictionaryVariables|280 0|1 4|") +
          "0 EOF|");
  const KvDbDatabasePtr drawing = read(text);
  EXPECT_EQ(drawing->getISOLINES(), 4);
  // Changes one of the two variables after loading: its entry has to follow with 9, while the one
  // for CANNOSCALE stays although it has the default value.
  drawing->setISOLINES(9);
  for (const KvDb::SaveType type : {KvDb::kDxf, KvDb::kDwg}) {
    const KvDbDatabasePtr back = throughFile(drawing, {type, KvDb::vAC18});
    // Looks the entries up by their handles from the text above, so new ones in their place would
    // not do.
    EXPECT_EQ(openAs<KvDbDictionaryVar>(back->getKvDbObjectId(0xE))->value(), L"1:1");
    EXPECT_EQ(openAs<KvDbDictionaryVar>(back->getKvDbObjectId(0xF))->value(), L"9");
    EXPECT_EQ(back->getISOLINES(), 9);
  }
}
