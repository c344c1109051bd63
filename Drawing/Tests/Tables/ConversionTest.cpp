/*
 * Takes records through the formats of older versions and checks which properties come back. Some
 * tests write and read a whole drawing, others send a single object through a filer. The rest
 * apply the two halves of the conversion to records in place: ways::convert changes them as saving
 * to an old version does, and ways::compose restores them as reading does. Whatever an old format
 * lacks travels in a round-trip record in the extension dictionary, and several tests check that
 * this dictionary is gone afterwards. A test can change a record between the halves, or write its
 * own round-trip data and call compose alone.
 */
#include "DbBlockTable.h"
#include "DbDatabaseAccess.h"
#include "DbDictionary.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Files.h"
#include "Growth.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "SaveAndLoad.h"
#include "TestDrawing.h"
#include "XData/AcadGroups.h"
#include "Audits.h"
#include "Styles/DbLinetypeTableRecordImpl.h"

namespace {

using Names = std::vector<std::wstring>;

// Layers are the usual subject, as their names and properties lose the most in old formats.
class Records : public TestDrawing {
protected:
  KvDbObjectId addLayer(const std::wstring& name) {
    return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name.c_str());
  }
  // Lists names in the order of the table, without the first ones. Tests pass 1 to skip layer 0,
  // which a new drawing already has. The table must hold at least that many records.
  static Names namesIn(const KvDbObjectId& table, size_t from) {
    Names names;
    for (const KvDbObjectId& id : openAs<KvDbSymbolTable>(table, KvDb::kForRead)->ids())
      names.push_back(openAs<KvDbSymbolTableRecord>(id, KvDb::kForRead)->getName().c_str());
    return Names(names.begin() + static_cast<long>(from), names.end());
  }
  KvDbObjectId addXref(const KvChar* name) {
    const KvDbObjectId id = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), name);
    // The path makes the block an external reference; the file is not read here.
    openAs<KvDbBlockTableRecord>(id)->setPathName(L"other.dwg");
    return id;
  }
  // The name must already have the form "block|layer", as only the link to the block is set here.
  void addDependentLayer(const KvDbObjectId& xref, const std::wstring& name) {
    KvDbSymbolTableRecordImpl::setXrefBlockId(openAs<KvDbSymbolTableRecord>(addLayer(name)), xref);
  }
  // One letter more than these 26 is too long for the conversion, which keeps 26 letters; the 25
  // leave room for a distinguishing character.
  const std::wstring a26 = std::wstring(26, L'a'), A25 = std::wstring(25, L'A');
};

// Names become upper case, and spaces and dots become underscores. "wall 1" would then be WALL_1,
// which is taken, so it becomes WALL_10 and "wall.1" becomes WALL_11. HIDDEN fits as it is and
// keeps its name, although "*hidden" comes earlier in the table.
TEST_F(Records, GetShortUniqueNamesInTheOldestFiles) {
  for (const std::wstring& name :
       Names{L"WALL_1", L"wall 1", L"wall.1", L"Door", a26 + L"x", a26 + L"y", L"*hidden", L"HIDDEN"})
    addLayer(name);
  addDependentLayer(addXref(L"ground floor"), L"ground floor|" + a26 + L"x");
  addDependentLayer(addXref(L"cellar"), L"cellar|pipes");
  // Kept to show that saving changes names in the file but not in the open drawing.
  const Names before = namesIn(database->getLayerTableId(), 1);
  const KvDbDatabasePtr read = throughFile(database, {KvDb::kDxf, KvDb::vAC12});
  // In a dependent name the 4 letters GROU, the bar and 26 letters fill the 31 that are allowed.
  EXPECT_EQ(namesIn(read->getLayerTableId(), 1),
            (Names{L"WALL_1", L"WALL_10", L"WALL_11", L"DOOR", A25 + L"A", A25 + L"0", L"HIDDEN1", L"HIDDEN",
                   L"GROU|A" + A25, L"CELLAR|PIPES"}));
  // The block is shortened in the same way as the prefix of its layers; otherwise the two would no
  // longer match.
  const KvDbSymbolTableRecordPtr dependent = KvDbSymUtil::getLayerId((L"GROU|A" + A25).c_str(), read).safeOpenObject();
  EXPECT_EQ(KvDbSymUtil::getSymbolName(KvDbSymbolTableRecordImpl::xRefBlockId(dependent)), L"GROU");
  EXPECT_EQ(namesIn(database->getLayerTableId(), 1), before);
  EXPECT_FALSE(KvDbSymUtil::getBlockId(L"ground floor", database)->flags(kXrefNameTruncated));
}

TEST_F(Records, NameTheRecordsThatLoseLettersInTheOldestFiles) {
  // Neither name loses a letter that matters: a space is replaced by rule, and the Cyrillic letter
  // is the 27th, which is cut off anyway.
  for (const std::wstring& name : Names{L"wall 1", a26 + L"\u0416"}) addLayer(name);
  const KvDbObjectId western = addLayer(L"\u00E4");
  fileOf(database, {KvDb::kDxf, KvDb::vAC12});
  EXPECT_TRUE(services.warnings.empty());
  addLayer(L"\u0421\u0442\u0435\u043D\u0430");
  addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"\u0414\u0432\u0435\u0440\u044C");
  fileOf(database, {KvDb::kDxf, KvDb::vAC12});
  // One warning covers the whole save and names both the layer and the block.
  ASSERT_EQ(services.warnings.size(), 1u);
  for (const KvChar* name : {L"\u0421\u0442\u0435\u043D\u0430", L"\u0414\u0432\u0435\u0440\u044C"})
    EXPECT_GE(services.warnings[0].second.find(name), 0);
  // This letter does not exist in the Cyrillic code page and would cause a second warning.
  EXPECT_EQ(openAs(western)->erase(), eOk);
  kvDbSetDWGCODEPAGE(*database, kCpAnsi1251);
  const KvDbDatabasePtr read = throughFile(database, {KvDb::kDxf, KvDb::vAC12});
  EXPECT_EQ(services.warnings.size(), 1u);
  EXPECT_TRUE(openAs<KvDbSymbolTable>(read->getLayerTableId())->has(L"\u0421\u0422\u0415\u041D\u0410"));
}

// Each run starts with a new drawing, and the names checked at the end are those of the last run.
TEST_F(Records, ManyNamesThatAreCutAlikeCountOn) {
  EXPECT_TRUE(isNotQuadratic(150, [&](int n) {
    database = services.createDatabase();
    for (int i = 0; i < n; ++i) addLayer(a26 + std::to_wstring(i));
    ways::convert({database->getLayerTableId()}, {Via::kDxf, KvDb::vAC12});
  }));
  const Names names = namesIn(database->getLayerTableId(), 1);
  // The first name is 26 times A. The next ten end in 0 to 9, and the following 25 in B to Z, as A
  // is taken. That makes 36 names, so the one at index 35 ends in Z. The next needs two characters
  // and keeps only 24 letters.
  EXPECT_EQ(names[35], A25 + L"Z");
  EXPECT_EQ(names[36], A25.substr(1) + L"00");
}

TEST_F(Records, TakeTheirLongNamesBackUnlessTheyWereRenamed) {
  const ways::Ids ids{addLayer(a26 + L"x"), addLayer(a26 + L"y"), addLayer(L"Old name")};
  const Way way{Via::kDwg, KvDb::vAC14};
  ways::convert(ids, way);
  // The stored long name belongs to the converted name. Once that has changed, the new name wins,
  // and the stored one is still removed.
  openAs<KvDbSymbolTableRecord>(ids[2])->setName(L"NEW");
  ways::compose(ids, way);
  EXPECT_EQ(namesIn(database->getLayerTableId(), 1), (Names{a26 + L"x", a26 + L"y", L"NEW"}));
  for (const KvDbObjectId& id : ids) EXPECT_TRUE(openAs(id)->extensionDictionary().isNull());
}

// Only the reading half runs, on flags set by hand.
TEST_F(Records, OfExternalReferencesAreNotResolvedAfterReading) {
  const KvDbObjectId xref = addXref(L"x");
  addDependentLayer(xref, L"x|a");
  const KvDbObjectId layer = KvDbSymUtil::getLayerId(L"x|a", database), stray = addLayer(L"stray");
  // Dependent, but without a block it could depend on, so reading clears the flag. The layer with
  // a block stays dependent and merely becomes unresolved.
  implOf<KvDbSymbolTableRecordImpl>(openAs<KvDbSymbolTableRecord>(stray))->setDependentOnXref(true);
  KvDbSymbolTableRecordImpl::setXrefResolved(openAs<KvDbSymbolTableRecord>(layer), true);
  ways::compose({layer, stray}, {Via::kDwg, KvDb::vAC32});
  EXPECT_FALSE(openAs<KvDbSymbolTableRecord>(layer)->isResolved());
  EXPECT_TRUE(openAs<KvDbSymbolTableRecord>(layer)->isDependent());
  EXPECT_FALSE(openAs<KvDbSymbolTableRecord>(stray)->isDependent());
}

TEST_F(Records, LayersKeepWhatOldDwgFilesLack) {
  KvCmColor color;
  color.setRGB(10, 200, 30);
  color.setNames(L"Grass", L"Garden");
  for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18}) {
    // The number of the version makes the names unique, and the name of the layer looked up after
    // the loop ends in one of these numbers.
    KvDbLayerTableRecordPtr layer = openAs<KvDbLayerTableRecord>(addLayer(L"Lawn" + std::to_wstring(version)));
    layer->setColor(color);
    layer->setLineWeight(KvDb::LineWeight(35));
    layer->setIsPlottable(false);
    layer->setMaterialId(database->byBlockMaterialId());
    layer = saveAndLoad(layer, {Via::kDwg, version});
    EXPECT_TRUE(layer->color() == color) << version;
    EXPECT_EQ(layer->lineWeight(), 35);
    EXPECT_FALSE(layer->isPlottable());
    EXPECT_EQ(layer->materialId(), database->byBlockMaterialId());
    EXPECT_TRUE(layer->extensionDictionary().isNull());
  }
  // In a whole file the material must be found again in the drawing that was read, so it is
  // compared with that drawing's own id.
  const KvDbDatabasePtr read = throughFile(database, {KvDb::kDwg, KvDb::vAC15});
  const KvDbLayerTableRecordPtr layer = KvDbSymUtil::getLayerId(L"Lawn23", read).safeOpenObject();
  EXPECT_TRUE(layer->color() == color && layer->materialId() == read->byBlockMaterialId());
}

// The weight is text instead of a number and is ignored without stopping the groups after it. The
// true colour was stored for index 3, but the layer has 7, so it is stale. The plot flag is sound
// and is applied.
TEST_F(Records, LayersDropStaleAndDamagedGroupsAlone) {
  const KvDbLayerTableRecordPtr layer = openAs<KvDbLayerTableRecord>(addLayer(L"L"));
  KvRoundTripWriter out(layer);
  out.group(L"LINEWEIGHT", 1, KvString(L"thick"));
  out.group(L"COLORACI", 70, 3);
  out.group(L"COLORTRUE", 90, 0xC200FF01);
  out.group(L"PLOTBIT", 280, 0);
  out.group(L"OTHER", 70, 1);
  out.append();
  ways::compose({layer->objectId()}, {Via::kDwg, KvDb::vAC14});
  EXPECT_EQ(layer->colorIndex(), 7);
  EXPECT_FALSE(layer->isPlottable());
  // Groups that layers do not know stay. What is left is one name followed by one value.
  const KvResBufPtr left = kvdbXrecordItems(layer, kRoundTripRecordName);
  EXPECT_TRUE(left->getString() == L"OTHER" && left->next()->next().isNull());
}

// Converting trades the hidden flag for frozen, locked and a description, and composing has to
// reverse all four.
TEST_F(Records, TheLayerOfLightsIsProtectedInOldFilesAndHiddenAgain) {
  const KvDbLayerTableRecordPtr layer = openAs<KvDbLayerTableRecord>(addLayer(layerSystemLightsNameStr.c_str()));
  ways::convert({layer->objectId()}, {Via::kDxf, KvDb::vAC18});
  EXPECT_TRUE(!layer->isHidden() && layer->isFrozen() && layer->isLocked() && !layer->description().isEmpty());
  ways::compose({layer->objectId()}, {Via::kDxf, KvDb::vAC18});
  EXPECT_TRUE(layer->isHidden() && !layer->isFrozen() && !layer->isLocked() && layer->description().isEmpty());
}

TEST_F(Records, UprightTextsOfLinetypesComeBackFromOldDxfFiles) {
  constexpr int kDashes = 3;
  {
    // The block releases the linetype before the drawing is written.
    const auto linetype =
        openAs<KvDbLinetypeTableRecord>(addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"GAS"));
    linetype->setNumDashes(kDashes);
    linetype->setShapeStyleAt(kDashes - 1, database->getTextStyleStandardId());
    linetype->setTextAt(kDashes - 1, L"gas");
    linetype->setShapeIsUprightAt(kDashes - 1, true);
  }
  for (const KvDb::DwgVersion version : {KvDb::vAC21, KvDb::vAC27}) {
    const std::string file = fileOf(database, {KvDb::kDxf, version});
    // The newer version stores the flag itself, so the round-trip data may appear only in the
    // older one.
    EXPECT_EQ(file.find("ACAD_ROUNDTRIP_2011_LINETYPE") != file.npos, version == KvDb::vAC21);
    const KvDbDatabasePtr read = throughFile(database, {KvDb::kDxf, version});
    const KvDbLinetypeTableRecordPtr linetype = KvDbSymUtil::getLinetypeId(L"GAS", read).safeOpenObject();
    // The first dash shows that the flag returns to its own dash and not to all of them.
    EXPECT_TRUE(linetype->shapeIsUprightAt(kDashes - 1) && !linetype->shapeIsUprightAt(0));
    EXPECT_TRUE(linetype->extensionDictionary().isNull());
  }
}

// A single dash is removed. Of the flags 12, 16 and 0x8002 the first stays and the others become
// 0; these two repairs and the comments make 3 errors.
TEST_F(Records, LinetypesAreAudited) {
  const struct {
    std::vector<KvUInt16> flags, repaired;
    int errors; // one of them is for the comments
  } cases[] = {{{0}, {}, 2}, {{12, 16, 0x8002}, {12, 0, 0}, 3}, {{}, {}, 2}};
  const KvDbObjectId id = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"ODD");
  for (const auto& [flags, repaired, errors] : cases) {
    {
      // Everything is set again for each case, as the audit repaired the same record in the
      // previous one. The block releases it before the audit.
      const auto linetype = openAs<KvDbLinetypeTableRecord>(id);
      linetype->setNumDashes(static_cast<int>(flags.size()));
      linetype->setPatternLength(2);
      linetype->setComments(L"\ta\nb");
      for (size_t i = 0; i < flags.size(); ++i)
        implOf<KvDbLinetypeTableRecordImpl>(linetype)->dash(int(i)).flags = flags[i];
    }
    expectAuditRepairs(id, errors);
    const auto linetype = openAs<KvDbLinetypeTableRecord>(id);
    std::vector<KvUInt16> left;
    for (const KvGiLinetypeDash& dash : implOf<KvDbLinetypeTableRecordImpl>(linetype)->dashes())
      left.push_back(dash.flags);
    EXPECT_EQ(left, repaired);
    // The tab and the line break are removed, not replaced.
    EXPECT_EQ(linetype->comments(), L"ab");
  }
}

// Both the long key and the mark of ownership are stored with the dictionary itself, the key as a
// pair of short name (code 1) and long name (code 2).
TEST_F(Records, DictionariesOfOldFilesGetTheirKeysAndTheirOwningBack) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::createObject();
  const KvDbObjectId id = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"D", dictionary);
  const KvDbObjectId entry = dictionary->setAt(L"LONG_KEY", KvDbXrecord::createObject());
  KvRoundTripWriter(dictionary)
      .key(L"EXTNAMES")
      .value(1, KvString(L"LONG_KEY"))
      .value(2, KvString(L"Long key"))
      .append();
  KvAcadGroups groups(dictionary);
  groups.add(L"TREAT_AS_HARD", {KvResBuf::newRb(1070, KvInt16(1))});
  groups.store();
  const KvDbObjectPtr layer = openAs(database->getLayerZeroId());
  layer->createExtensionDictionary();
  // This dictionary carries no mark, yet it must own its entries again afterwards, because it is
  // an extension dictionary.
  openAs<KvDbDictionary>(layer->extensionDictionary())->setTreatElementsAsHard(false);

  ways::compose({id, layer->extensionDictionary()}, {Via::kDxf, KvDb::vAC13});
  EXPECT_EQ(dictionary->nameAt(entry), L"Long key");
  EXPECT_TRUE(dictionary->isTreatElementsAsHard() && dictionary->extensionDictionary().isNull());
  EXPECT_TRUE(openAs<KvDbDictionary>(layer->extensionDictionary())->isTreatElementsAsHard());
}

} // namespace
