/*
 * Checks how a drawing carries objects whose data it does not interpret, but keeps as bits from
 * DWG or as groups from DXF, and writes back only where they fit. DXF input is composed as one
 * line with slashes, which dxfText turns into a file and asLine restores for comparison; DWG data
 * are made directly by fromDwg. The tests then send the drawing through files of several versions
 * and look at the surviving entities, their data and the warnings. The expected warnings are those
 * of the latest write, so they have to be checked before the next one.
 */
#include "Blocks/EntityContainer.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbClassList.h"
#include "DbTableStyle.h"
#include "DbTextStyleTableRecord.h"
#include "DwgProxyFiler.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "ProxyClass.h"
#include "ResBuf.h"
#include "Unread.h"
#include "DbDimStyleTable.h"
#include "Growth.h"
#include <algorithm>

namespace {

// Both entities and objects must end with a slash, because the closing "0/ENDSEC/" is appended to
// them directly. Classes, tables and blocks have no place here; tests that need them insert or
// prepend a section.
std::string dxfWith(const char* version, const std::string& entities, const std::string& objects = "") {
  return dxfText(std::string("0/SECTION/2/HEADER/9/$ACADVER/1/") + version + "/0/ENDSEC/0/SECTION/2/ENTITIES/" +
                 entities + "0/ENDSEC/0/SECTION/2/OBJECTS/" + objects + "0/ENDSEC/0/EOF/");
}

class Opaque : public UnreadTest {
protected:
  // An object as it is after reading a DWG file of this version.
  template<class T> KvSmartPtr<T> fromDwg(const KvChar* className, KvDb::DwgVersion version, KvDbObjectId named = {}) {
    // The object is created by the name of its class, as a reader would do it, since the tests
    // have no C++ type for it.
    const KvSmartPtr<T> object = kvdbClassByName(className)->create();
    KvProxyStuff stuff;
    stuff.dwgVersion = static_cast<KvInt16>(version);
    KvDwgProxyFiler filer(database, &stuff);
    // For versions after vAC18, strings go into a stream of their own; before, they lie among the
    // other bits.
    filer.openW(&stuff.data, version > KvDb::vAC18 ? &stuff.strings : nullptr);
    filer.wrBool(true);
    filer.wrString(L"ANSI31");
    filer.wrDouble(0.1);
    filer.wrHardPointerId(named);
    // References do not stay in the bits. The filer collects them, and they have to be stored
    // beside the data.
    stuff.ids = filer.getIds();
    filer.close();
    KvDwgProxyFiler common(database, &stuff);
    KvBitBinaryData bits;
    common.openW(&bits, nullptr);
    object->dwgOutFields(&common);
    // The same filer now reads what it has written, so it is given the collected references again,
    // as a copy.
    common.setIds(KvArray<KvDbTypedId>(common.getIds()));
    common.close();
    common.openR(&bits, nullptr);
    EXPECT_EQ(object->dwgInFields(&common), eOk);
    // Assigned last, so that the pass through the common fields above cannot include these data.
    stuffOf(object) = stuff;
    return object;
  }
  // Compares two objects that may belong to different drawings. References are therefore compared
  // by kind and handle, not by id. The number of bits is compared as well, because the same bytes
  // can stand for data of different length.
  static bool sameData(const KvDbObjectId& a, const KvDbObjectId& b) {
    const KvDbObjectPtr first = a.safeOpenObject(), second = b.safeOpenObject();
    const KvProxyStuff &x = stuffOf(first), &y = stuffOf(second);
    const auto sameId = [](const KvDbTypedId& i, const KvDbTypedId& j) {
      return i.kind == j.kind && i.id.getHandle() == j.id.getHandle();
    };
    return first->isA() == second->isA() && x.data == y.data && x.data.bitSize() == y.data.bitSize() &&
           x.strings == y.strings && std::equal(x.ids.begin(), x.ids.end(), y.ids.begin(), y.ids.end(), sameId);
  }
};

// Numbers are spelled in unusual ways, such as 1.50 and 0.10000000000000001, so that a test
// notices if they are parsed and formatted again instead of being kept as text. Group 330 names
// the line with handle A1 below.
const std::string kHatch =
    "100/AcDbHatch/10/0.0/20/0.0/30/1.50/2/Gr\\U+00FC^Jn/91/1/72/1/10/0.10000000000000001/20/2/97/1/330/A1/"
    "52/33.3/240/odd/101/Embedded Object/";
// Layer, colour and extended data surround the groups of the hatch. These the program does
// understand, and they must come out in their places.
const std::string kHatchAndLine = "0/HATCH/5/A0/100/AcDbEntity/8/Walls/62/3/" + kHatch + "1001/ACAD/1070/7/" +
                                  "0/LINE/5/A1/100/AcDbEntity/8/0/100/AcDbLine/10/0/20/0/11/1/21/1/";

TEST_F(Opaque, AHatchOutOfDxfGoesIntoTheSameAndNewerVersionsAndElseIsMissed) {
  const KvDbDatabasePtr drawing = read(dxfWith("AC1018", kHatchAndLine));
  for (const KvDb::DwgVersion version : kDxfVersions) {
    const std::string file = fileOf(drawing, {KvDb::kDxf, version});
    const std::vector<KvDbObjectId> entities = entitiesOf(read(file));
    // The source is AC1018, so its groups fit this version and newer ones. In older files only the
    // line is left, with one warning for the hatch.
    const bool fits = version >= KvDb::vAC18;
    EXPECT_EQ(entities.size(), fits ? 2u : 1u);
    EXPECT_EQ(warningsOf(L"AcDbHatch"), fits ? 0 : 1);
    std::string groups = kHatch + "1001/ACAD/1070/7/";
    // The escape is seven characters long. The letter is written as the single byte FC in AC1018
    // and as the two bytes C3 BC of UTF-8 in later versions. For older versions the text is not
    // found anyway, as expected by fits.
    groups.replace(groups.find("\\U+00FC"), 7, version == KvDb::vAC18 ? "\xFC" : "\xC3\xBC");
    EXPECT_EQ(asLine(file).find("8/Walls/62/3/" + groups) != file.npos, fits) << version;
  }
  // Groups from DXF cannot be turned into DWG bits, so even the same version keeps only the line.
  EXPECT_EQ(entitiesOf(throughFile(drawing, {KvDb::kDwg, KvDb::vAC18})).size(), 1u);
  EXPECT_EQ(warningsOf(L"AcDbHatch"), 1);
  // Leaving the hatch out of a file must not remove it from the drawing.
  EXPECT_EQ(entitiesOf(drawing).size(), 2u);
}

// Returns the name of the first block that begins like this.
KvString blockLike(const KvDbDatabase* drawing, const KvChar* start) {
  const KvDbSymbolTablePtr blocks = drawing->getBlockTableId().safeOpenObject();
  for (const KvDbSymbolTableRecordPtr block : blocks->records())
    if (block->getName().find(start) == 0) return block->getName();
  // An empty name tells the caller that no block begins like this.
  return KvString();
}

TEST_F(Opaque, AnInsertedTableOutOfDxfNamesItsBlockAndKeepsItsStyle) {
  const std::string tables =
      "0/SECTION/2/TABLES/0/TABLE/2/BLOCK_RECORD/0/BLOCK_RECORD/5/B2/100/AcDbSymbolTableRecord/"
      "100/AcDbBlockTableRecord/2/*T7/0/ENDTAB/0/ENDSEC/0/SECTION/2/BLOCKS/0/BLOCK/5/B3/330/B2/100/AcDbEntity/8/0/"
      "100/AcDbBlockBegin/2/*T7/70/1/10/0/20/0/30/0/0/ENDBLK/5/B4/100/AcDbEntity/8/0/100/AcDbBlockEnd/0/ENDSEC/";
  // The table names its block twice: by name in group 2 and by handle in group 343. Only the name
  // is text that can go out of date when the block is renamed.
  const std::string start = "0/ACAD_TABLE/5/A0/100/AcDbEntity/8/0/100/AcDbBlockReference/2/",
                    end = "/10/0/20/0/30/0/100/AcDbTable/342/D2/343/B2/";
  const std::string styles = "0/DICTIONARY/5/C/100/AcDbDictionary/3/ACAD_TABLESTYLE/350/D1/"
                             "0/DICTIONARY/5/D1/330/C/100/AcDbDictionary/3/Standard/350/D2/"
                             "0/TABLESTYLE/5/D2/330/D1/100/AcDbTableStyle/3/Standard/70/0/";
  std::string file = dxfWith("AC1018", start + "*T7" + end, styles);
  // Tables and blocks must precede the entities that refer to them, so they are put in before the
  // ENTITIES section.
  file.insert(file.find("0\nSECTION\n2\nENTITIES"), dxfText(tables));
  const KvDbDatabasePtr source = read(file);
  ASSERT_EQ(entitiesOf(source).size(), 1u);
  services.warnings.clear(); // the file does not describe its classes
  // The style of the new drawing has no kept data. After the insertion it has, which shows that
  // the style from the file has arrived with its data.
  EXPECT_EQ(KvDbSystemInternals::getImpl(openAs(database->tablestyle()))->getProxyStuff(), nullptr);
  database->insert(KvGeMatrix3d(), source);
  EXPECT_NE(KvDbSystemInternals::getImpl(openAs(database->tablestyle()))->getProxyStuff(), nullptr);
  const std::string name = blockLike(database, L"*T").toUtf8(), written = asLine(fileOf(database, {KvDb::kDxf}));
  // The anonymous block gets another name in the target, and the kept group 2 must be written with
  // that name.
  EXPECT_NE(name, "*T7");
  EXPECT_NE(written.find("100/AcDbBlockReference/2/" + name + "/10/0/"), written.npos);
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(Opaque, AShapeOutOfDxfKeepsTheFilesOfShapes) {
  std::string file = dxfWith("AC1018", "0/SOHQE/2/E7/551/HbGuVzkvjl/1/4/013/JmKnZubgb/69/8/05/1/56/0/71/2/9/EBUS/");
  file.insert(file.find("0\nSECTION\n2\nENTITIES"),
              dxfText("0/SECTION/2/TABLES/0/TABLE/2/STYLE/0/STYLE/5/B1/100/AcDbSymbolTableRecord/"
                      "100/AcDbTextStyleTableRecord/2//70/1/3/signs.shx/0/ENDTAB/0/ENDSEC/"));
  database = read(file);
  const auto shapeFiles = [](const KvDbDatabase* drawing) {
    KvDbObjectIdArray ids;
    const KvDbSymbolTablePtr styles = drawing->getTextStyleTableId().safeOpenObject();
    for (const KvDbTextStyleTableRecordPtr style : styles->records())
      if (style->isShapeFile()) ids.append(style->objectId());
    return ids;
  };
  // purge takes those ids out of the array that are still in use. An empty array therefore means
  // that the shape holds on to its style.
  KvDbObjectIdArray unused = shapeFiles(database);
  ASSERT_EQ(unused.size(), 1u);
  database->purge(unused);
  EXPECT_TRUE(unused.isEmpty());
  // Only the shape is asked for; the style has to come along because the shape needs it.
  EXPECT_EQ(shapeFiles(database->wblock({entitiesOf(database)[0]}, {})).size(), 1u);
}

TEST_F(Opaque, AHatchOutOfDwgComesBackEqualInItsVersionAndElseIsMissed) {
  for (const KvDb::DwgVersion own : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC32}) {
    database = services.createDatabase();
    // The reference to the text style gives the hatch an id to carry, so that sameData also has
    // references to compare.
    const KvDbObjectId hatch = addEntity(fromDwg<KvDbEntity>(L"AcDbHatch", own, database->getTextStyleStandardId()));
    const KvDbDatabasePtr drawing = throughFile(database, {KvDb::kDwg, own});
    // The second version always differs from the first: vAC32 for the three older ones, and vAC27
    // for vAC32 itself. Neither a newer nor an older file can take the bits.
    for (const KvDb::DwgVersion version : {own, own == KvDb::vAC32 ? KvDb::vAC27 : KvDb::vAC32}) {
      const KvDbDatabasePtr again = throughFile(drawing, {KvDb::kDwg, version});
      // A bool serves as the expected count: one warning if the versions differ, none if they are
      // equal. The same holds for the entities below.
      EXPECT_EQ(warningsOf(L"AcDbHatch"), version != own);
      ASSERT_EQ(entitiesOf(again).size(), version == own);
      EXPECT_TRUE(version != own || sameData(hatch, entitiesOf(again)[0])) << own;
    }
    // Even DXF of the same version cannot take data that came as DWG bits.
    fileOf(drawing, {KvDb::kDxf, own});
    EXPECT_EQ(warningsOf(L"AcDbHatch"), 1);
    const KvSmartPtr<KvMemoryStream> saved = KvMemoryStream::createNew();
    // No version is named here, so the hatch must lead to a file of its own version, in which it
    // survives.
    drawing->save(saved.get());
    EXPECT_EQ(services.readFile(saved.get())->originalFileVersion(), own);
  }
}

TEST_F(Opaque, DecideTheVersionOfADwgFileUnlessOneIsNamed) {
  // kNew borrows vAC12 as a mark for a drawing that was not read from a file, as none of the cases
  // comes from such a file.
  constexpr auto kOld = KvDb::vAC15, kMiddle = KvDb::vAC24, kLate = KvDb::vAC27, kNewest = KvDb::vAC32,
                 kNew = KvDb::vAC12;
  enum Transparency { kOpaque, kTransparent };
  using Versions = std::vector<KvDb::DwgVersion>;
  const struct {
    KvDb::DwgVersion own; // of the file from which the drawing is read; kNew: it has none
    // These outweigh hatches inserted later: one kOld from the file wins against two inserted
    // kLate, even with a transparent line.
    Versions ofFile;      // of the hatches in that file
    // The more frequent version wins, as two kMiddle do against one kLate. If there is one of
    // each, the newer wins. A single kNewest, however, beats two kMiddle.
    Versions inserted;    // of hatches that were inserted into it
    // On their own, styles do not hold a drawing to their version: {kLate} alone still gives
    // kNewest. Beside an inserted kMiddle, styles of the version of the file do tip the balance,
    // from kMiddle to kLate.
    Versions styles;      // of inserted styles that each drawing has
    // Transparency counts against kOld: an inserted kOld hatch gives kOld with an opaque line, but
    // kNewest with a transparent one.
    Transparency line;
    KvDb::DwgVersion expected;
    Versions wrapped = {}; // of inserted objects that also fit newer files
  } cases[] = {
      {kNew, {}, {}, {}, kOpaque, kNewest},
      {kNew, {}, {kLate}, {}, kOpaque, kLate, {kMiddle}},
      {kLate, {}, {kMiddle}, {}, kOpaque, kMiddle, {kOld}},
      {kNew, {}, {}, {kLate}, kOpaque, kNewest},
      {kNew, {}, {kLate}, {kNewest}, kOpaque, kLate},
      {kNew, {}, {kLate, kMiddle, kMiddle}, {}, kOpaque, kMiddle},
      {kNew, {}, {kMiddle, kLate}, {}, kOpaque, kLate},
      {kNew, {}, {kMiddle, kMiddle, kNewest}, {}, kOpaque, kNewest},
      {kNew, {}, {kOld}, {}, kOpaque, kOld},
      {kNew, {}, {kOld}, {}, kTransparent, kNewest},
      {kNew, {}, {kOld, kOld, kLate}, {}, kTransparent, kLate},
      {kOld, {kOld}, {kLate, kLate}, {}, kTransparent, kOld},
      {kOld, {}, {}, {kOld}, kOpaque, kNewest},
      {kLate, {kLate}, {kMiddle, kMiddle}, {}, kOpaque, kLate},
      {kLate, {}, {kMiddle}, {kLate}, kOpaque, kLate},
      {kLate, {}, {kMiddle}, {}, kOpaque, kMiddle},
      {kLate, {}, {}, {}, kOpaque, kNewest},
      {kNewest, {}, {kLate, kLate}, {}, kOpaque, kNewest},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    database = services.createDatabase();
    const auto addHatches = [&](const Versions& versions) {
      for (const KvDb::DwgVersion version : versions) addEntity(fromDwg<KvDbEntity>(L"AcDbHatch", version));
    };
    // Hatches added before the pass through a file become part of that file; those added after it
    // count as inserted. The lambda uses whatever drawing the member database holds at that
    // moment, so the order of these three steps makes the difference.
    addHatches(each.ofFile);
    if (each.own != kNew) database = throughFile(database, {KvDb::kDwg, each.own});
    addHatches(each.inserted);
    for (const KvDb::DwgVersion version : each.styles) {
      // The map of cell styles is itself a proxy. It has to be recognised by the name of the class
      // it represents, like the two styles that follow.
      const auto cells = fromDwg<KvDbObject>(L"AcDbProxyObject", version);
      const KvSmartPtr<KvProxyClass> map = KvProxyClass::createObject();
      map->setName(L"AcDbCellStyleMap");
      stuffOf(cells).representedClass = map.get();
      const KvDbDictionaryPtr styles = openAs<KvDbDictionary>(database->getTableStyleDictionaryId(true));
      styles->setAt(L"Cells", cells);
      for (const KvChar* cls : {L"AcDbTableStyle", L"AcDbSectionViewStyle"})
        styles->setAt(cls, fromDwg<KvDbObject>(cls, version));
    }
    for (const KvDb::DwgVersion version : each.wrapped) {
      const auto wrapped = fromDwg<KvDbObject>(L"AcDbProxyObject", version);
      const KvSmartPtr<KvProxyClass> order = KvProxyClass::createObject();
      order->setName(L"Order");
      stuffOf(wrapped).representedClass = order.get();
      // The version of the file in which it was wrapped marks this object as one that newer files
      // can also hold. It must not influence the choice.
      stuffOf(wrapped).proxyFileVersion = static_cast<KvInt16>(version);
      addNamed(L"Order", wrapped);
    }
    const KvDbEntityPtr line = kvdbClassByName(L"AcDbLine")->create();
    addEntity(line);
    if (each.line == kTransparent) {
      EXPECT_EQ(line->setTransparency(KvCmTransparency(KvCmTransparency::kByAlpha)), eOk); // alpha 0
    }
    const KvSmartPtr<KvMemoryStream> saved = KvMemoryStream::createNew();
    database->save(saved.get());
    // Writing with default options and saving must come to the same version.
    for (const KvDbDatabasePtr& file : {throughFile(database, {}), services.readFile(saved.get())})
      EXPECT_EQ(file->originalFileVersion(), each.expected);
    // For DXF the choice does not apply, since the hatches would be left out in any version.
    EXPECT_EQ(read(fileOf(database, {KvDb::kDxf}))->originalFileVersion(), kNewest);
    // A version that is named is used, whatever the drawing contains.
    EXPECT_EQ(throughFile(database, {KvDb::kDwg, KvDb::vAC18})->originalFileVersion(), KvDb::vAC18);
  }
}

TEST_F(Opaque, TheLinesOfAnAttributeStayUntilItIsChanged) {
  const std::string lines = "71/2/72/0/11/1.0/21/2.0/31/0.0/101/Embedded Object/10/1.0/20/2.0/40/3.0/1/one\\Ptwo/";
  const std::string start = "0/ATTDEF/100/AcDbEntity/8/0/100/AcDbText/10/1/20/2/40/3/1/one two/"
                            "100/AcDbAttributeDefinition/280/0/3/Prompt/2/TAG/70/0/";
  // The second definition has 71/1 and no lines. It must not add to the warnings, which are
  // expected to be at most one.
  database = read(dxfWith("AC1032", start + lines + "1001/ACAD/1070/7/" + start + "71/1/"));
  const auto isWritten = [&](KvDb::SaveType type, KvDb::DwgVersion version) {
    // The search includes the flag before the lines and the extended data after them, so the lines
    // must also be in the right place.
    const bool isThere = asLine(fileOf(database, {type, version})).find("70/0/" + lines + "1001/") != std::string::npos;
    EXPECT_EQ(warningsOf(L"several lines"), isThere ? 0 : 1);
    return isThere;
  };
  EXPECT_TRUE(isWritten(KvDb::kDxf, KvDb::vAC32));
  EXPECT_FALSE(isWritten(KvDb::kDxf, KvDb::vAC27));
  // The lines came as DXF groups, so DWG cannot take them even in the same version.
  EXPECT_FALSE(isWritten(KvDb::kDwg, KvDb::vAC32));
  database->startUndoRecord();
  // Moving the text would make the kept lines wrong, so they have to be dropped until undo brings
  // back the old position.
  EXPECT_EQ(openAs<KvDbEntity>(entitiesOf(database)[0])->transformBy(KvGeMatrix3d::translation({1, 0, 0})), eOk);
  EXPECT_FALSE(isWritten(KvDb::kDxf, KvDb::vAC32));
  database->undo();
  // The copy made by wblock must have the lines too, not just the drawing in which the change was
  // undone.
  database = database->wblock();
  EXPECT_TRUE(isWritten(KvDb::kDxf, KvDb::vAC32));
}

TEST_F(Opaque, TheLinesOfAnAttributeStayIfItLooksTheSameAgain) {
  const std::string lines = "71/2/72/0/11/1.0/21/2.0/31/0.0/101/Embedded Object/10/1.0/20/2.0/40/3.0/1/one\\Ptwo/";
  // Near 1000000, neighbouring doubles are about 1e-10 apart. A position that is calculated again
  // can differ from the one read by such an amount, and this must not count as a change.
  const std::string text =
      "100/AcDbEntity/8/0/100/AcDbText/10/1000000.1/20/2/40/3/1/one\\Ptwo/50/30/72/1/11/1000003.3/21/2/";
  database = read(dxfText("0/SECTION/2/HEADER/9/$ACADVER/1/AC1032/0/ENDSEC/0/SECTION/2/BLOCKS/0/BLOCK/2/Door/70/2/"
                          "0/ATTDEF/" +
                          text + "100/AcDbAttributeDefinition/280/0/3/Prompt/2/TAG/70/0/" + lines +
                          "0/ENDBLK/0/ENDSEC/0/SECTION/2/ENTITIES/0/INSERT/66/1/2/Door/0/ATTRIB/" + text +
                          "100/AcDbAttribute/280/0/2/TAG/70/0/" + lines + "0/SEQEND/0/ENDSEC/0/EOF/"));
  const auto reference = openAs<KvDbBlockReference>(entitiesOf(database).at(0));
  const auto attribute = openAs<KvDbAttribute>(*reference->attributeIds().begin());
  const KvDbBlockTableRecordPtr block = reference->blockTableRecord().safeOpenObject();
  // The changes are applied one after the other to the same attribute and are not undone. Each
  // leaves the text looking as before, so the lines must outlast all three.
  const std::function<void()> changes[] = {
      [&] { attribute->setTextString(attribute->textString()); }, [&] { attribute->setTag(L"OTHER"); },
      [&] {
        attribute->setAttributeFromBlock(KvDbAttributeDefinitionPtr((*block->ids().begin()).safeOpenObject()),
                                         reference->blockTransform());
      }};
  for (const auto& change : changes) {
    change();
    const std::string file = asLine(fileOf(database, {KvDb::kDxf, KvDb::vAC32}));
    // The definition in the block has the same lines, so the search begins at the attribute.
    EXPECT_NE(file.find("70/0/" + lines, file.find("/ATTRIB/")), std::string::npos);
  }
}

TEST_F(Opaque, HasTheCommonPropertiesButNoShape) {
  database = read(dxfWith("AC1018", kHatchAndLine));
  const KvDbObjectId id = entitiesOf(database)[0];
  database->startUndoRecord();
  {
    const KvDbEntityPtr hatch = openAs<KvDbEntity>(id);
    KvGeExtents3d extents;
    KvArray<KvRxObjectPtr> pieces;
    EXPECT_FALSE(hatch->isAProxy());
    EXPECT_EQ(hatch->getGeomExtents(extents), eInvalidExtents);
    // Even the identity matrix is refused, because nothing is known about the shape to be
    // transformed.
    EXPECT_EQ(hatch->transformBy(KvGeMatrix3d()), eNotImplemented);
    EXPECT_EQ(hatch->explode(pieces), eNotImplemented);
    EXPECT_EQ(hatch->setColorIndex(5), eOk);
  }
  const KvDbObjectId copy = addEntity(KvDbEntityPtr(openAs(id)->clone()));
  EXPECT_TRUE(sameData(id, copy));
  database->undo();
  // Undo has restored colour 3, and the unread groups follow it directly.
  EXPECT_NE(asLine(fileOf(database, {KvDb::kDxf})).find("62/3/100/AcDbHatch/10/0.0/"), std::string::npos);
  // The hatch without extents must not spoil those of the whole block.
  KvGeExtents3d extents;
  // the extents of the line
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->getGeomExtents(extents), eOk);
}

TEST_F(Opaque, EntitiesOfTheOldestFilesGetTheMarksOfNewerOnes) {
  // Files of AC1009 have no subclass markers. Markers are added according to the record and its
  // flags, and the groups are sorted under them: in the first dimension, 10/5 moves ahead of 13/1.
  // A dimension with 70/0 becomes a rotated one, with 70/4 a radial one. The last polyline has no
  // SEQEND and must get one.
  const struct {
    std::string old, newer;
  } cases[] = {
      {"0/SOLID/8/0/10/1/20/2/", "100/AcDbTrace/10/1/20/2/"},
      {"0/DIMENSION/8/0/13/1/23/2/2/*D1/70/0/50/90/10/5/",
       "100/AcDbDimension/2/*D1/70/0/10/5/100/AcDbAlignedDimension/13/1/23/2/50/90/100/AcDbRotatedDimension/"},
      {"0/DIMENSION/8/0/70/4/15/1/40/2/", "100/AcDbDimension/70/4/100/AcDbRadialDimension/15/1/40/2/"},
      {"0/POLYLINE/8/0/66/1/70/8/0/VERTEX/8/0/10/1/70/32/0/SEQEND/",
       "100/AcDbVertex/100/AcDb3dPolylineVertex/10/1/70/32/0/SEQEND/"},
      {"0/POLYLINE/8/0/66/1/70/64/0/VERTEX/8/0/70/192/0/VERTEX/8/0/70/128/71/1/",
       "8/0/100/AcDbFaceRecord/70/128/71/1/0/SEQEND/"},
  };
  for (const auto& [old, newer] : cases) {
    const KvDbDatabasePtr drawing = read(dxfWith("AC1009", old));
    const std::string file = fileOf(drawing, {KvDb::kDxf, KvDb::vAC15});
    EXPECT_NE(asLine(file).find(newer), file.npos) << old;
    const KvDbDatabasePtr fromNewer = read(file), fromOld = throughFile(drawing, {KvDb::kDxf, KvDb::vAC12});
    EXPECT_EQ(entitiesOf(fromNewer).at(0).objectClass(), entitiesOf(drawing).at(0).objectClass());
    // Writing the oldest version again must lead back to the same kept groups, without leftovers
    // of the added markers.
    EXPECT_TRUE(sameData(entitiesOf(fromOld).at(0), entitiesOf(drawing).at(0))) << old;
  }
}

TEST_F(Opaque, ADimensionOutOfDxfKeepsItsBlockAndStyleAndFollowsTheirNames) {
  database = read(dxfText("0/SECTION/2/TABLES/0/TABLE/2/DIMSTYLE/0/DIMSTYLE/2/FINE/0/ENDTAB/0/ENDSEC/"
                          "0/SECTION/2/BLOCKS/0/BLOCK/2/*D7/70/1/0/ENDBLK/0/ENDSEC/"
                          "0/SECTION/2/ENTITIES/0/DIMENSION/8/0/2/*D7/70/4/3/FINE/0/ENDSEC/0/EOF/"));
  const KvDbObjectId style = KvDbSymUtil::getDimStyleId(L"FINE", database);
  // Neither the style nor the block is referred to by anything but the dimension, which names them
  // in text only. Both must leave the array, as being in use.
  KvDbObjectIdArray unused{style, KvDbSymUtil::getBlockId(L"*D7", database)};
  ASSERT_FALSE(unused[1].isErased());
  database->purge(unused);
  EXPECT_TRUE(unused.isEmpty());
  openAs<KvDbSymbolTableRecord>(style)->setName(L"Very fine");
  const std::string file = asLine(fileOf(database, {KvDb::kDxf, KvDb::vAC12}));
  // The oldest format wants names in capitals and without spaces, so the new name appears as
  // VERY_FINE, in the dimension too.
  EXPECT_NE(file.find("2/*D7/70/4/3/VERY_FINE/"), file.npos);
  EXPECT_NE(file.find("2/*D7/70/1/"), file.npos);
}

TEST_F(Opaque, ALongRecordTakesTimeInStepWithItsGroups) {
  // The record gets n groups of code 10. Reading and writing it must not take time that grows with
  // the square of n, as it would if each group led to a search through the earlier ones.
  EXPECT_TRUE(isNotQuadratic(24000, [&](int n) {
    std::string spline = "0/SPLINE/100/AcDbEntity/8/0/100/AcDbSpline/";
    while (n-- > 0) spline += "10/0.123456789012345/";
    fileOf(read(dxfWith("AC1015", spline)), {KvDb::kDxf});
  }));
}

TEST_F(Opaque, DamagedWrappingsAreRefusedOrStayProxies) {
  // The digits 9010 make 16 bits, so a size of 20 is too large and 12 fits. Apart from -1, the
  // number is compared directly with the result of isAProxy.
  const struct {
    const char* groups;
    int numProxies; // -1 if reading the file fails
  } cases[] = {
      {"91/500/95/23/70/0/93/20/310/9010/", 1},  // fewer bits than specified
      {"91/500/95/23/70/0/93/16/310/3FFF/", 1},  // an xrecord that ends too early
      {"91/500/95/23/70/0/93/16/310/90XY/", 1},  // not hexadecimal
      {"91/500/95/99/70/0/93/12/310/9010/", 1},  // an invalid version
      {"91/501/95/23/70/0/93/12/310/9010/", 1},  // a class that cannot be represented by proxies
      {"91/502/95/23/70/0/93/12/310/9010/", -1}, // an unknown class
      {"95/23/", -1},
      {"91/500/95/23/70/0/93/12/310/9010/94/0/", 0}, // a valid one
  };
  for (const auto& [groups, numProxies] : cases) {
    // Classes are numbered from 500 in the order of this section: 500 is the xrecord, 501 the
    // layer table, and 502 does not exist.
    const std::string file =
        dxfText("0/SECTION/2/CLASSES/0/CLASS/1/XRECORD/2/AcDbXrecord/0/CLASS/1/L/2/AcDbLayerTable/0/ENDSEC/") +
        dxfWith(
            "AC1015", "",
            std::string(
                "0/DICTIONARY/5/A/100/AcDbDictionary/3/P/350/B/0/ACAD_PROXY_OBJECT/5/B/330/A/100/AcDbProxyObject/") +
                groups);
    if (numProxies < 0)
      EXPECT_THROW(read(file), KvError) << groups;
    else
      EXPECT_EQ(openAs(named(database = throughFile(read(file), {KvDb::kDxf, KvDb::vAC15}), L"P"))->isAProxy(),
                numProxies)
          << groups;
  }
}

TEST_F(Opaque, MeshesKeepTheirVerticesInDwgFiles) {
  const auto verticesOf = [](const KvDbObjectId& id) {
    return KvDbSystemInternals::getImpl(openAs(id))->entContainer();
  };
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    database = services.createDatabase();
    const KvDbEntityPtr mesh = fromDwg<KvDbEntity>(L"AcDbPolyFaceMesh", version);
    // The mesh gives up the sample data and reference from fromDwg; the data to be compared are
    // those of its parts.
    stuffOf(mesh).data = stuffOf(mesh).strings = KvBitBinaryData();
    stuffOf(mesh).ids.clear();
    const KvDbObjectId id = addEntity(mesh);
    verticesOf(id)->append(fromDwg<KvDbEntity>(L"AcDbPolyFaceMeshVertex", version));
    // Appended second, so the face is what entNext returns after the first vertex.
    const KvDbObjectId face = verticesOf(id)->append(fromDwg<KvDbEntity>(L"AcDbFaceRecord", version));
    // Two passes, so that vertices are also written from a container that was itself filled by
    // reading.
    const KvDbDatabasePtr drawing = throughFile(throughFile(database, {KvDb::kDwg, version}), {KvDb::kDwg, version});
    const KvEntityContainer* vertices = verticesOf(entitiesOf(drawing).at(0));
    EXPECT_TRUE(sameData(face, vertices->entNext(vertices->firstSubEntId())));
    EXPECT_EQ(warningsOf(L"AcDb"), 0);
  }
}

TEST_F(Opaque, StylesAndGroupsOutOfAFileStayWithWhatTheyOwn) {
  // The style owns the record D, and the group refers to the line A1. These handles stand in the
  // kept groups, so the objects they name must still be written with the same handles.
  const std::string style = "100/AcDbTableStyle/3/Mine/40/0.06/360/D/", group = "100/AcDbGroup/300/Door/340/A1/";
  database = read(dxfWith("AC1018", kHatchAndLine,
                          "0/DICTIONARY/5/A/100/AcDbDictionary/3/ACAD_TABLESTYLE/350/B/3/G/350/E/"
                          "0/DICTIONARY/5/B/330/A/100/AcDbDictionary/3/Standard/350/C/0/TABLESTYLE/5/C/330/B/" +
                              style + "0/XRECORD/5/D/330/C/100/AcDbXrecord/1/owned/0/GROUP/5/E/330/A/" + group));
  EXPECT_EQ(database->tablestyle().getHandle(), KvDbHandle(0xC));
  // A style whose groups are kept unread cannot be edited, as the groups would no longer agree
  // with it.
  EXPECT_THROW(openAs<KvDbTableStyle>(database->tablestyle())->setDescription(L"x"), KvError);
  const std::string file = asLine(fileOf(database, {KvDb::kDxf}));
  for (const std::string& groups : {style, group, std::string("1/owned/")})
    EXPECT_NE(file.find(groups), file.npos) << groups;
  fileOf(database, {KvDb::kDxf, KvDb::vAC15});
  EXPECT_EQ(warningsOf(L"AcDbTableStyle"), 1);
}

} // namespace
