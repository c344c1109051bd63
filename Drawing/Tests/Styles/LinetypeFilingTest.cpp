/*
 * Sends linetypes and their table through the DWG and DXF filers and checks that they come back
 * unchanged, or are refused or repaired where the data is bad. DwgTestFiler::copy writes one
 * object and reads the bytes into another; a DxfTape is written and then read in the same way, or
 * filled by hand. The results are mostly compared as the strings that describe() makes. Much of
 * the code is about the area behind the dashes in which a DWG file keeps their texts: 256
 * characters, of one byte up to vAC18 and of two bytes in the later versions used here.
 */
#include "DwgTestFiler.h"
#include "DxfTape.h"
#include "Variables/DbDrawingSettings.h"
#include "Gi/KvGiLinetype.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "TestStyles.h"

namespace {

using LinetypeFiling = StylesTest;

class DashFiler : public DwgTestFiler { // accesses the area of the texts
public:
  using DwgTestFiler::DwgTestFiler;
  void wrBytes(const void* buffer, KvUInt32 n) override {
    // The area is recognised by its size alone, 256 or 512 bytes. If nothing that large is
    // written, the string stays empty, which the tests take as "no area".
    if (n >= 256) area.assign(static_cast<const char*>(buffer), n);
    DwgTestFiler::wrBytes(buffer, n);
  }
  std::string area;
};

} // namespace

TEST_F(LinetypeFiling, comeBackFromEveryBinaryForm) {
  // The text of the gas line is Cyrillic. This code page has a byte for each of its letters, which
  // the versions with one-byte areas need.
  KvDbDrawingSettings::of(database).setDWGCODEPAGE(kCpAnsi1251);
  const KvDbLinetypeTableRecordPtr gas = newGasLine();
  for (const KvDbFiler::FilerType type : {KvDbFiler::kFileFiler, KvDbFiler::kCopyFiler})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC32}) {
      const KvDbLinetypeTableRecordPtr copy = KvDbLinetypeTableRecord::createObject();
      DashFiler filer(database, type, version);
      filer.copy(gas, copy);
      EXPECT_EQ(describe(copy), describe(gas));
      // A copy within memory needs no area. For a file, vAC18 gives 256 bytes and vAC21 gives 512.
      EXPECT_EQ(filer.area.size(), type != KvDbFiler::kFileFiler ? 0u : version > KvDb::vAC18 ? 512u : 256u);
    }
}

// Texts stand in the area one after the other, each with a zero behind it. In vAC21 "ab" and "c"
// give a 0 b 0 0 0 c 0 0 0, so "c" begins at character 3, which is byte 6. Without any text, vAC18
// still writes an area of zeros and vAC21 writes none.
TEST_F(LinetypeFiling, keepTheirTextsInAnArea) {
  // 253 characters fit together with their zero; 255 do not, and such a text is dropped while
  // those before it stay.
  const std::wstring longest8(253, L'x'), longest16(253, L'y'), tooLong(255, L'z');
  const struct {
    KvDb::DwgVersion version;
    std::vector<std::wstring> texts;
    // 0 where no area is written at all.
    size_t areaSize;
    std::string area; // its first characters
    // What the last dash that was given a text has after reading, or dash 0 if there were no
    // texts.
    std::wstring lastRead;
  } cases[] = {
      {KvDb::vAC18, {}, 256, std::string(256, '\0'), L""},
      {KvDb::vAC18, {L"ab", L"c"}, 256, std::string("ab\0c\0\0", 6), L"c"},
      {KvDb::vAC18, {L"\x2603"}, 256, "\\U+2603", L"\x2603"},
      {KvDb::vAC21, {L"ab", L"c"}, 512, std::string("a\0b\0\0\0c\0\0\0", 10), L"c"},
      {KvDb::vAC21, {}, 0, "", L""},
      {KvDb::vAC18, {longest8}, 256, "xxx", longest8},
      {KvDb::vAC21, {longest16}, 512, "y", longest16},
      {KvDb::vAC18, {L"ab", tooLong}, 256, std::string("ab\0\0", 4), L""},
      {KvDb::vAC21, {tooLong}, 512, std::string(512, '\0'), L""},
  };
  for (const auto& expected : cases) {
    const KvDbLinetypeTableRecordPtr linetype = newLinetype(L"Text"), copy = KvDbLinetypeTableRecord::createObject();
    // One dash more than the longest list of texts needs, so there is also one without a text.
    linetype->setNumDashes(3);
    for (size_t i = 0; i < expected.texts.size(); ++i)
      linetype->setTextAt(static_cast<int>(i), expected.texts[i].c_str());
    DashFiler filer(database, KvDbFiler::kFileFiler, expected.version);
    filer.copy(linetype, copy);
    SCOPED_TRACE(filer.area.substr(0, 4));
    EXPECT_EQ(filer.area.size(), expected.areaSize);
    EXPECT_TRUE(filer.area.starts_with(expected.area));
    // The size is cast before 1 is taken off, since an unsigned 0 would wrap around. Two texts
    // give dash 1, none gives dash 0.
    EXPECT_EQ(copy->textAt(std::max<int>(0, static_cast<int>(expected.texts.size()) - 1)), expected.lastRead.c_str());
  }
  // One for each of the two cases with tooLong.
  EXPECT_EQ(asserted("pbuff + len < pbuffEnd"), 2);
}

TEST_F(LinetypeFiling, aTextThatDoesNotFitDoesNotBecomeTheNextOne) {
  const KvDbLinetypeTableRecordPtr linetype = newLinetype(L"Text"), copy = KvDbLinetypeTableRecord::createObject();
  linetype->setNumDashes(2);
  // This text takes no room in the area, so GAS may begin at the place where it would have begun.
  // Dash 0 must read as empty all the same, and not as GAS.
  linetype->setTextAt(0, KvString(L'x', 300));
  linetype->setTextAt(1, L"GAS");
  DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC32).copy(linetype, copy);
  EXPECT_EQ(copy->textAt(0), L"");
  EXPECT_EQ(copy->textAt(1), L"GAS");
  EXPECT_EQ(asserted("pbuff + len < pbuffEnd"), 1);
}

// The position of a text may be any number, and the area may contain no zero.
TEST_F(LinetypeFiling, readNothingBehindTheArea) {
  for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC21})
    for (const int place : {0, 100, 255, 256, 0xFFFF}) {
      DwgTestFiler filer(database, KvDbFiler::kFileFiler, version);
      const KvDbLinetypeTableRecordPtr empty = newLinetype(L"X"), read = KvDbLinetypeTableRecord::createObject();
      // The record is written by hand, as no linetype would produce such an area. The calls must
      // keep the order in which dwgInFields reads: the fields of the base class, those of the
      // linetype, one dash, and then the area.
      filer.openW(&filer.bytes);
      empty->KvDbSymbolTableRecord::dwgOutFields(&filer);
      filer.wrString(L"");
      filer.wrDouble(1);
      filer.wrUInt8('A');
      filer.wrUInt8(1);
      filer.wrDouble(0.5);
      // 0xFFFF becomes -1 here but keeps its 16 bits. Read with or without a sign, it lies outside
      // the area.
      filer.wrInt16(static_cast<KvInt16>(place));
      filer.wrVector2d(KvGeVector2d());
      filer.wrDouble(1);
      filer.wrDouble(0);
      filer.wrInt16(KvGiLinetypeDash::kHasText);
      filer.wrHardPointerId(KvDbObjectId());
      const std::string area(version > KvDb::vAC18 ? 512 : 256, 'a');
      filer.wrBytes(area.data(), static_cast<KvUInt32>(area.size()));
      filer.close();
      filer.openR(&filer.bytes);
      EXPECT_EQ(read->dwgInFields(&filer), eOk);
      // The text runs from its place to the end of the area: place 100 leaves 156 characters, 255
      // leaves one, and 256 leaves none. In vAC21 two bytes make one character, so the numbers are
      // the same.
      EXPECT_EQ(read->textAt(0).getLength(), std::max(0, 256 - place));
    }
}

TEST_F(LinetypeFiling, comeBackFromDxf) {
  const KvDbLinetypeTableRecordPtr gas = newGasLine();
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC32}) {
    const bool isOld = version == KvDb::vAC12;
    const KvDbLinetypeTableRecordPtr copy = KvDbLinetypeTableRecord::createObject();
    DxfTape dxf(database);
    dxf.tape.version = version;
    if (isOld)
      gas->dxfOutFields_R12(&dxf);
    else
      gas->dxfOutFields(&dxf);
    EXPECT_EQ(isOld ? copy->dxfInFields_R12(&dxf) : copy->dxfInFields(&dxf), eOk);
    // For vAC12 the full description is not compared, just the plain pattern below.
    EXPECT_TRUE(isOld || describe(copy) == describe(gas)) << describe(copy);
    EXPECT_EQ(copy->numDashes(), 4);
    EXPECT_EQ(copy->dashLengthAt(2), -0.25);
    // 0.5 + 0.25 + 0.25, and the dot adds nothing.
    EXPECT_EQ(copy->patternLength(), 1);
  }
}

TEST_F(LinetypeFiling, takeAsManyDashesFromDxfAsFilesHold) {
  for (const int count : {0, 12, 13, 255, 256}) {
    DxfTape dxf(database);
    for (const KvChar* marker : {L"AcDbSymbolTableRecord", L"AcDbLinetypeTableRecord"})
      dxf.tape.put(100, KvString(marker));
    dxf.tape.put(2, KvString(L"Many"));
    // The count in group 73 is wrong on purpose: the reader has to go by the number of 49 groups
    // that follow.
    dxf.tape.put(73, KvInt16(-5));
    for (int i = 0; i < count; ++i) dxf.tape.put(49, 1.0);
    const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::createObject();
    // 255 is the largest count that fits the single byte which a DWG file has for it. This is more
    // than setNumDashes accepts, so reading has a limit of its own.
    EXPECT_EQ(linetype->dxfInFields(&dxf), count > 255 ? eInvalidInput : eOk);
    if (count > 255) continue;
    EXPECT_EQ(linetype->numDashes(), count);
    DxfTape out(database);
    linetype->dxfOutFields(&out);
    // The written count stops at 12: a linetype with 13 or 255 dashes gives "73:12".
    EXPECT_NE(out.tape.text().find("73:" + std::to_string(std::min(count, 12))), std::string::npos);
  }
}

TEST_F(LinetypeFiling, theTableComesBackFromDxf) {
  linetypes()->add(newGasLine());
  const struct {
    KvDb::DwgVersion version;
    // The vAC12 table does not list ByBlock and ByLayer.
    const char* names;
  } cases[] = {{KvDb::vAC12, "Continuous Gas"}, {KvDb::vAC15, "ByBlock ByLayer Continuous Gas"}};
  for (const auto& expected : cases) {
    DxfTape dxf(database);
    dxf.tableClass = L"AcDbLinetypeTable";
    dxf.tape.version = expected.version;
    const KvDbLinetypeTablePtr table = linetypes(KvDb::kForRead);
    for (const KvDbObjectId& id : table->ids()) id->setFlags(0, kOwnedMark); // as when another file is read
    table->objectId()->setFlags(0, kOwnedMark);
    table->dxfOut(&dxf);
    const KvDbLinetypeTablePtr read = dxf.readObject();
    std::string names;
    for (const KvDbSymbolTableRecordPtr record : read->records())
      if (!record.isNull()) names += (names.empty() ? "" : " ") + record->getName().toUtf8();
    EXPECT_EQ(names, expected.names);
    EXPECT_EQ(dxf.audit.numErrors(), 0);
  }
}

// A linetype of an xref whose text styles are missing.
TEST_F(LinetypeFiling, areOfNoUseWithoutTheStylesOfTheirTexts) {
  Loader controller;
  KvDbAuditInfo look, fix;
  fix.setFixErrors(true);
  // Reading without an audit and with one that only looks must end alike, with the record erased.
  // Just the fixing audit keeps it.
  for (KvDbAuditInfo* info : {static_cast<KvDbAuditInfo*>(nullptr), &look, &fix}) {
    controller.auditInfo = info;
    const KvDbLinetypeTableRecordPtr gas = newGasLine();
    gas->setShapeStyleAt(1, KvDbObjectId());
    // Any id that is not null marks the record as part of an xref; that this one belongs to a text
    // style does not matter.
    KvDbSymbolTableRecordImpl::setXrefBlockId(gas, database->getTextStyleStandardId());
    KvStaticRxObject<RecordingDwgFiler> filer;
    filer.tape.controller = &controller;
    const KvDbObjectId id = linetypes()->add(gas);
    gas->dwgOutFields(&filer);
    EXPECT_EQ(gas->dwgInFields(&filer), info == &fix ? eOk : eWasErased);
    EXPECT_EQ(id.isErased(), info != &fix);
    EXPECT_EQ(linetypes()->has(gas->getName()), info == &fix);
    // The repaired linetype has lost its dashes and goes by another name, so it cannot pass for
    // the real Gas.
    EXPECT_EQ(gas->numDashes() == 0 && gas->getName() != L"Gas", info == &fix);
  }
  // Errors are the tens and fixes the ones: 10 is one error left alone, 11 is one error that was
  // fixed.
  EXPECT_EQ(look.numErrors() * 10 + look.numFixes(), 10);
  EXPECT_EQ(fix.numErrors() * 10 + fix.numFixes(), 11);
}

TEST_F(LinetypeFiling, theTableComesBackFromDwg) {
  const KvDbObjectId gas = linetypes()->add(newGasLine());
  KvDbSymbolTableRecordImpl::setXrefBlockId(openAs<KvDbLinetypeTableRecord>(gas), database->getTextStyleStandardId());
  const KvDbLinetypeTablePtr table = linetypes(KvDb::kForRead), copy = KvDbLinetypeTable::createObject();
  DwgTestFiler(database, KvDbFiler::kFileFiler).copy(table, copy);
  EXPECT_EQ(copy->getLinetypeByBlockId(), database->getLinetypeByBlockId());
  EXPECT_EQ(copy->getLinetypeByLayerId(), database->getLinetypeByLayerId());
  // The mark of the xref must not keep the record from being found by name.
  EXPECT_EQ(copy->getAt(L"gas"), gas) << "of an external reference";
}
