/*
 * Checks that version names turn into version numbers and back, and that a database takes its
 * version and release back from an undo record.
 */
#include "DbVersions.h"

#include "DbDatabase.h"
#include "DwgStream.h"
#include "KvTestHost.h"

TEST_F(KvTestHost, versionNamesAreReadAndWritten) {
  const struct {
    const char* text;
    int version;
    bool written;
  } cases[] = {{"AC1.40", 0, false}, {"AC1001", 8, false},      {"AC1009", 16, true},       {"AC1010", 17, false},
               {"AC1500", 22, true}, {"AC1015", 23, true},      {"AC1018", 25, true},       {"AC701a", 26, true},
               {"AC1032", 33, true}, {"ac1015", 0x7FFE, false}, {"AC1015 ", 0x7FFE, false}, {"", 0x7FFE, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(KvDb::DwgVersionFromStr(c.text), c.version);
    // Reading accepts more names than writing gives out. AC1.40 is read as 0, yet writing 0 yields
    // an empty string and raises one assertion.
    EXPECT_STREQ(KvDb::DwgVersionToStr(static_cast<KvDb::DwgVersion>(c.version)), c.written ? c.text : "");
    EXPECT_EQ(asserted("Invalid Execution."), c.written ? 0 : 1);
  }
  EXPECT_EQ(KvDb::DwgVersionFromStr("AC402b"), KvDb::vAC18);
  // Numbers 24 and 25 share one written name, so AC1018 comes back from reading as 25 whichever of
  // the two was written.
  EXPECT_STREQ(KvDb::DwgVersionToStr(static_cast<KvDb::DwgVersion>(24)), "AC1018");
}

TEST_F(KvTestHost, aDrawingTakesItsVersionBackFromAnUndoRecord) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  kvDbSetCurrentVersion(drawing, KvDb::vAC18, KvDb::kMRelease0);
  KvDb::MaintReleaseVer release;
  EXPECT_EQ(drawing->version(&release), KvDb::vAC18);
  EXPECT_EQ(release, KvDb::kMRelease0);

  KvBinaryData record;
  KvStaticRxObject<KvDwgStream> filer;
  filer.openW(&record);
  // The order of these 16-bit values is the layout that applyPartialUndo reads: after the 1 comes
  // 33, which returns as vAC32.
  for (const KvInt16 value : {1, 33, 55}) filer.wrInt16(value);
  filer.close();
  filer.openR(&record);
  drawing->applyPartialUndo(&filer, KvDbDatabase::desc());
  EXPECT_EQ(drawing->version(&release), KvDb::vAC32);
  EXPECT_EQ(release, KvDb::kMReleaseCurrent);
}
