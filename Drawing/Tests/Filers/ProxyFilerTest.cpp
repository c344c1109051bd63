// Writing objects to the separate parts of proxy data, and reading them back.
#include "Database/DbDatabaseState.h"
#include "Variables/DbDrawingSettings.h"
#include "DwgProxyFiler.h"
#include "KvTestHost.h"

namespace {

// The addresses are made up: these ids may be compared, but nothing may open them.
const KvDbObjectId kOwner(reinterpret_cast<KvDbStub*>(0x10)), kPointer(reinterpret_cast<KvDbStub*>(0x20));

// fileIn() reads in exactly this order. The two ids differ in kind, so an exchange of them would
// show.
void fileOut(KvDwgProxyFiler& filer) {
  filer.wrInt16(0);
  filer.wrHardOwnershipId(kOwner);
  filer.wrString(L"\x3A9");
  filer.wrBool(true);
  filer.wrSoftPointerId(kPointer);
}

void fileIn(KvDwgProxyFiler& filer) {
  EXPECT_EQ(filer.rdInt16(), 0);
  EXPECT_EQ(filer.rdHardOwnershipId(), kOwner);
  EXPECT_EQ(filer.rdString(), L"\x3A9");
  EXPECT_TRUE(filer.rdBool());
  EXPECT_EQ(filer.rdSoftPointerId(), kPointer);
  // Both ids have been used up by now, so a third read has to throw.
  EXPECT_THROW(filer.rdSoftPointerId(), KvError_InvalidIndex);
}

struct ProxyFiler : KvTestHost {
  ~ProxyFiler() override { asserted("Invalid Execution."); } // expected when reading ids that do not exist
};

} // namespace

TEST_F(ProxyFiler, keepsBitsTextsAndIdsApart) {
  KvProxyStuff stuff;
  stuff.dwgVersion = KvDb::vAC24;
  stuff.maintRelease = 3;
  KvDwgProxyFiler filer(nullptr, &stuff);
  KvDb::MaintReleaseVer release = KvDb::kMRelease0;
  EXPECT_EQ(filer.dwgVersion(&release), KvDb::vAC24);
  EXPECT_EQ(release, 3);
  EXPECT_TRUE(filer.isPersistentMode() && filer.filerType() == KvDbFiler::kFileFiler);

  filer.openW(&stuff.data, &stuff.strings);
  EXPECT_THROW(filer.rdSoftPointerId(), KvError_InvalidIndex);
  fileOut(filer);
  // One character is stored: 2 bits tell how the length is coded, 8 hold the length and 16 the
  // character.
  EXPECT_EQ(filer.getStringStreamSizeInBits(), 2u + 8 + 16);
  stuff.ids = filer.getIds();
  filer.seek(1, KvDb::kSeekFromStart); // the position must not affect close()
  filer.close();
  EXPECT_EQ(stuff.data.bitSize(), 3u);
  // The zero is written as the bits 10 and true as 1; 101 filled up to a byte is 0xA0. The text
  // and the ids leave no bit here.
  EXPECT_EQ(stuff.data, KvBinaryData{0xA0});
  EXPECT_EQ(stuff.strings.bitSize(), 26u);
  ASSERT_EQ(stuff.ids.length(), 2u);
  EXPECT_EQ(stuff.ids[0].kind, KvDb::kHardOwnershipRef);
  EXPECT_EQ(stuff.ids[1].kind, KvDb::kSoftPointerRef);

  filer.setIds(stuff.ids);
  filer.openR(&stuff.data, &stuff.strings);
  fileIn(filer);
  filer.openR(&stuff.data, &stuff.strings);
  // Opening again starts at the first id, which is the owner. It is returned although another kind
  // was asked for, and only an assertion tells of it.
  EXPECT_EQ(filer.rdSoftPointerId(), kOwner) << "the order counts, not the kind";
  EXPECT_EQ(asserted("refType == KvDb::kSoftPointerRef"), 1);
}

TEST_F(ProxyFiler, putsTextsIntoTheDataWithoutABlockOfTheirOwn) {
  KvProxyStuff stuff;
  KvDwgProxyFiler filer(nullptr, &stuff);
  filer.openW(&stuff.data, nullptr);
  fileOut(filer);
  EXPECT_EQ(filer.getStringStreamSizeInBits(), 0u);
  filer.close();
  // The zero, the length of the text, its character and the bool now share one block of 29 bits.
  EXPECT_EQ(stuff.data.bitSize(), 2u + 2 + 8 + 16 + 1);
  filer.openR(&stuff.data, &stuff.strings); // the string block is empty
  fileIn(filer);                            // the ids are kept
}

TEST_F(ProxyFiler, keepsTextsOfTheDataInTheCodePageOfTheDrawing) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  KvDbDrawingSettings::of(drawing).setDWGCODEPAGE(kCpAnsi1251);
  KvProxyStuff stuff;
  KvDwgProxyFiler filer(drawing, &stuff);
  filer.openW(&stuff.data, nullptr);
  filer.wrString(L"\x416\x2603"); // the code page contains only the first character
  filer.close();
  // The first character takes one byte. The second has none in the code page and becomes the seven
  // bytes of \U+2603, so the length is 8 and 74 bits are written.
  EXPECT_EQ(stuff.data.bitSize(), 2u + 8 + 8 * (1 + 7));
  filer.openR(&stuff.data, nullptr);
  EXPECT_EQ(filer.rdString(), L"\x416\x2603");
}
