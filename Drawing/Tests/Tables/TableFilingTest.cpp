// Writing and reading symbol tables and their records.
#include "DbDate.h"
#include "DxfTape.h"
#include "Tables/DbRegAppTableImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "TestTables.h"

namespace {

using TableFiling = TableTest;

// The fields that a record writes after the common ones.
std::string fieldsOf(const KvDbObject* object, KvDbFiler::FilerType type, KvDb::DwgVersion version,
                     KvDbDatabase* database) {
  KvStaticRxObject<RecordingDwgFiler> common, whole;
  for (Tape* tape : {&common.tape, &whole.tape}) {
    tape->type = type;
    tape->version = version;
    tape->database = database;
  }
  object->KvDbObject::dwgOutFields(&common);
  object->dwgOutFields(&whole);
  return whole.tape.text().substr(common.tape.text().size() + 1);
}

} // namespace

TEST_F(TableFiling, keepsTheFlagsThatEachFormHolds) {
  const KvDbObjectId id = add(L"A");
  const KvDbSymbolTableRecordPtr record = open(id);
  implOf<KvDbSymbolTableRecordImpl>(record)->setFlags(0xB5);
  const struct {
    KvDbFiler::FilerType type;
    KvDb::DwgVersion version;
    const char* fields;
    int flags; // as read into a new record
  } cases[] = {
      {KvDbFiler::kFileFiler, KvDb::vAC15, "A 1 1 1  0", 0x70},
      {KvDbFiler::kFileFiler, KvDb::vAC18, "A 1 1 1  0", 0x70},
      {KvDbFiler::kFileFiler, KvDb::vAC21, "A 256  0", 0x10},
      {KvDbFiler::kCopyFiler, KvDb::vAC32, "A 181  0", 0xB5},
      {KvDbFiler::kPageFiler, KvDb::vAC32, "A 181  0", 0xB5},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(testing::Message() << expected.type << " " << expected.version);
    EXPECT_EQ(fieldsOf(record, expected.type, expected.version, database), expected.fields);
    KvStaticRxObject<RecordingDwgFiler> filer;
    filer.tape.type = expected.type;
    filer.tape.version = expected.version;
    record->dwgOutFields(&filer);
    const KvDbRegAppTableRecordPtr copy = KvDbRegAppTableRecord::createObject();
    EXPECT_EQ(copy->dwgInFields(&filer), eOk);
    EXPECT_EQ(copy->getName(), L"A");
    EXPECT_EQ(implOf<KvDbSymbolTableRecordImpl>(copy)->flags(), expected.flags);
  }
}

TEST_F(TableFiling, listsLivingRecordsInAFileAndAllOfThemElsewhere) {
  add(L"A");
  const KvDbObjectId b = add(L"B"), c = add(L"C"), d = add(L"D");
  KvDbSymbolTableRecordImpl::setXrefBlockId(open(c), table->objectId()); // depends on an xref
  database->startTransaction();
  erase(b);
  erase(d);
  KvStaticRxObject<RecordingDwgFiler> file, copy;
  file.tape.database = copy.tape.database = database;
  copy.tape.type = KvDbFiler::kCopyFiler;
  table->dwgOutFields(&file);
  table->dwgOutFields(&copy);
  KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  EXPECT_EQ(table->dwgInFields(&file), eOk);
  EXPECT_EQ(impl->items().size(), 3u) << "empty places at the end go, others stay";
  EXPECT_TRUE(impl->getByIndex(1).isNull());
  EXPECT_EQ(table->getAt(L"c"), c);
  EXPECT_FALSE(table->has(L"B"));
  EXPECT_EQ(table->dwgInFields(&copy), eOk);
  EXPECT_EQ(impl->items().size(), 4u);
  EXPECT_EQ(table->getAt(L"b", true), b);
  EXPECT_EQ(table->getAt(L"d", true), d);
  database->endTransaction();
}

TEST_F(TableFiling, comesBackFromDxf) {
  for (const KvChar* name : {L"ACAD", L"Third", L"Second"}) add(name);
  table->createExtensionDictionary();
  EXPECT_EQ(KvDbObjectPtr(table->extensionDictionary().safeOpenObject(KvDb::kForWrite))->erase(),
            eOk); // so it is not saved
  table->downgradeOpen();
  DxfTape dxf(database);
  table->dxfOut(&dxf);
  const std::string owner = "330:" + table->objectId().getHandle().ascii().toUtf8();
  EXPECT_NE(dxf.tape.text().find("0:TABLE 2:APPID 5: 330:0 100:AcDbSymbolTable 70:3 0:APPID 5: " + owner +
                                 " 100:AcDbSymbolTableRecord 100:AcDbRegAppTableRecord 2:ACAD 70:0 0:APPID"),
            std::string::npos)
      << dxf.tape.text();
  const KvDbSymbolTablePtr read = dxf.readObject();
  EXPECT_EQ(dxf.lastResult, eOk);
  EXPECT_TRUE(dxf.tape.isAtEnd());
  std::string names;
  for (const KvDbSymbolTableRecordPtr record : read->records()) names += record->getName().toUtf8() + " ";
  EXPECT_EQ(names, "ACAD Third Second ");
}

TEST_F(TableFiling, leavesOutDxfRecordsThatItCannotTake) {
  const auto read = [&](KvDb::DwgVersion version, std::initializer_list<std::pair<const KvChar*, KvInt16>> records,
                        KvDbFiler::FilerType type = KvDbFiler::kFileFiler) {
    DxfTape dxf(database);
    dxf.tape.version = version;
    dxf.tape.type = type;
    dxf.tape.put(0, KvString(L"TABLE"));
    if (version > KvDb::vAC12) dxf.tape.put(100, KvString(L"AcDbSymbolTable"));
    for (const auto& [name, flags] : records) {
      dxf.tape.put(0, KvString(L"APPID"));
      if (version > KvDb::vAC12)
        for (const KvChar* marker : {L"AcDbSymbolTableRecord", L"AcDbRegAppTableRecord"})
          dxf.tape.put(100, KvString(marker));
      dxf.tape.put(2, KvString(name));
      dxf.tape.put(70, flags);
    }
    dxf.tape.put(0, KvString(L"ENDTAB"));
    const KvDbSymbolTablePtr table = dxf.readObject();
    std::string text;
    for (const KvDbSymbolTableRecordPtr record : table->records())
      text += record->getName().toUtf8() + std::to_string(implOf<KvDbSymbolTableRecordImpl>(record)->flags()) + " ";
    for (const KvAuditInfo::Report& report : dxf.audit.reports()) text += report.value.toUtf8() + "; ";
    return text + std::to_string(dxf.audit.numFixes());
  };
  EXPECT_EQ(read(KvDb::vAC15, {{L"A", 1}, {L"a", 2}, {L"", 3}, {L"B", 4}}), "A1 B4 Name a is in use; Name is empty; 2");
  EXPECT_EQ(read(KvDb::vAC12, {{L"A", 1}, {L"a", 2}, {L"B", 4}}), "a2 B4 0") << "the last one wins";
  EXPECT_EQ(read(KvDb::vAC15, {{L"A", 1}, {L"B", 4}}, KvDbFiler::kBagFiler), "A1 B4 0") << "a list with a controller";

  DxfTape broken(database);
  for (const KvChar* text :
       {L"TABLE", L"AcDbSymbolTable", L"APPID", L"AcDbSymbolTableRecord", L"AcDbRegAppTableRecord", L"Other"})
    broken.tape.put(text[1] == L'c' || text[0] == L'O' ? 100 : 0, KvString(text));
  EXPECT_EQ(errorCodeOf([&] { broken.readObject(); }), eBadDxfSequence) << "a record without a name ends too early";
}

TEST_F(TableFiling, takesTheValueOfAnApplicationFromDxfAndKeepsItInDwg) {
  const KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
  const auto read = [&](const KvChar* name, KvInt16 value, bool hasFlags) {
    KvStaticRxObject<RecordingDxfFiler> file;
    for (const KvChar* marker : {L"AcDbSymbolTableRecord", L"AcDbRegAppTableRecord"})
      file.tape.put(100, KvString(marker));
    file.tape.put(2, KvString(name));
    if (hasFlags) file.tape.put(70, KvInt16(0));
    file.tape.put(71, value);
    return record->dxfInFields(&file);
  };
  EXPECT_EQ(read(L"ADE_PROJECTION", 1, true), eOk);
  EXPECT_EQ(fieldsOf(record, KvDbFiler::kFileFiler, KvDb::vAC32, database), "ADE_PROJECTION 0  1");
  KvStaticRxObject<RecordingDxfFiler> written;
  record->dxfOutFields(&written);
  EXPECT_EQ(written.tape.text().find(" 71:"), std::string::npos);
  EXPECT_EQ(read(L"OTHER", 2, false), eNoFlagsGroup);
  EXPECT_EQ(asserted("m_UnkUInt8 == 1") + asserted("ADE_ENTITY_LOCK"), 2);
  EXPECT_EQ(fieldsOf(record, KvDbFiler::kFileFiler, KvDb::vAC32, database), "OTHER 0  2");
}

TEST_F(TableFiling, keepsAcadAsTheFirstApplication) {
  KvDbRegAppTableImpl* impl = implOf<KvDbRegAppTableImpl>(table);
  add(L"Other");
  KvDbAuditInfo look, fix;
  fix.setFixErrors(true);
  impl->auditAcadRegApp(&look);
  EXPECT_EQ(look.numErrors() * 10 + look.numFixes(), 10);
  EXPECT_FALSE(table->has(L"ACAD"));
  database->disableUndoRecording(false);
  database->startUndoRecord();
  impl->auditAcadRegApp(&fix);
  database->undo();
  EXPECT_FALSE(table->has(L"ACAD"));
  database->redo();
  EXPECT_EQ(fix.numErrors() * 10 + fix.numFixes(), 22) << "created, and moved";
  EXPECT_EQ(impl->getNameByIndex(0), L"ACAD");
  EXPECT_EQ(table->getAt(L"other"), impl->getByIndex(1));
  EXPECT_EQ(open(database->getRegAppAcadId())->erase(), eCannotBeErased);
  EXPECT_FALSE(database->newRegApp(L"acad"));
}

TEST(Date, becomesTheLastMomentOfADayThatIsTooLong) {
  for (const KvInt32 msecs : {86400000, -1, 86399999, 5}) {
    KvStaticRxObject<RecordingDwgFiler> filer;
    filer.wrInt32(2451545);
    filer.wrInt32(msecs);
    KvDbDate date;
    date.dwgIn(&filer);
    EXPECT_EQ(date.julianDay(), 2451545u);
    EXPECT_EQ(date.msecsPastMidnight(), msecs == 5 ? 5u : 86399999u);
    date.dwgOut(&filer);
    EXPECT_EQ(filer.rdInt32(), 2451545);
  }
}
