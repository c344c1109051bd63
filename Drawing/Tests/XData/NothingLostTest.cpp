// Texts and applications in files of old and new versions.
#include "Database/DbDatabaseState.h"
#include "DbPlaceHolder.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "KvRxSystemServices.h"
#include "RoundTrip.h"
#include "TestDrawing.h"
#include "Variables/DbDrawingSettings.h"
#include "XData/XDataIterator.h"

namespace {

// The new file names no version and so takes the default one of Way.
constexpr Way kOldFile = {Via::kDwg, KvDb::vAC18}, kNewFile = {Via::kDwg};

struct NothingLost : TestDrawing {
  NothingLost() { database->newRegApp(L"App"); }
  // The data goes straight to the implementation, with arguments of its own, because setXData of
  // the object would refuse texts as long as these tests need.
  KvDbObjectPtr withText(const KvString& text) { // of any length, as read from a file
    const KvDbObjectPtr object = KvDbPlaceHolder::createObject();
    database->addKvDbObject(object);
    const KvResBufPtr data = KvResBuf::newRb(1001, L"App");
    data->setNext(KvResBuf::newRb(1000, text));
    KvDbSystemInternals::getImpl(object)->setXData(data, false, 0xFFFF, false, true);
    return object;
  }
  KvDbXrecordPtr xrecordWith(const KvString& text) {
    const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
    database->addKvDbObject(xrecord);
    EXPECT_EQ(xrecord->setFromRbChain(KvResBuf::newRb(1, text)), eOk);
    return xrecord;
  }
  // The text is the value right after the item with the application's name. An object without such
  // data gives an empty string.
  static KvString textOf(const KvDbObject* object) {
    return object->hasXData(L"App") ? object->xData(L"App")->next()->getString() : KvString();
  }
  // Takes the warnings away while checking them, so that the next check starts with none. There
  // must be exactly one, and it must contain the object's handle in parentheses.
  bool warnedOf(const KvDbObject* object) {
    const auto warnings = std::exchange(services.warnings, {});
    return warnings.size() == 1 && warnings[0].second.find(L"(" + object->objectId().getHandle().ascii() + L")") >= 0;
  }
};

TEST_F(NothingLost, extendedDataMayGrowWithTheFormOfItsTexts) {
  // A character outside the code page of an old file is written as an escape like \U+4E2D, which
  // takes 7 bytes. 8000 of them make 56000 and still fit into a 16-bit size; the 10000 of the next
  // test make 70000 and do not.
  for (const KvString& text : {KvString(L'x', 32763), KvString(L'\x4E2D', 8000)}) {
    KvDbObjectPtr object = withText(text);
    // The object is replaced by the result of each trip, so every way starts from what the one
    // before it left.
    for (const Way& way : {kOldFile, kNewFile, Way{Via::kDxf}, kOldFile, Way{Via::kUndo}})
      EXPECT_TRUE(textOf(object = roundTrip(object, way)) == text) << way;
  }
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(NothingLost, aSaveTellsWhoseDataAnOldFileCannotHold) {
  const KvString text(L'\x4E2D', 10000);
  const KvDbObjectPtr object = withText(text);
  // The data is left out as a whole rather than cut off, so the object that is read has none for
  // any application. The object in the open drawing keeps its text, as checked below.
  EXPECT_FALSE(roundTrip(object, kOldFile)->hasXData(nullptr));
  EXPECT_TRUE(warnedOf(object));
  EXPECT_TRUE(textOf(object) == text);
}

TEST_F(NothingLost, anXrecordTextThatGrowsIsSavedInPieces) {
  const KvString text(L'\x1F600', 10000);
  const KvDbXrecordPtr xrecord = xrecordWith(text);
  // The old file may hold several items instead of one. Joined in their order they must give the
  // text again, yet the save still warns, because the list has changed.
  KvString joined;
  for (KvResBufPtr item = roundTrip(xrecord, kOldFile)->rbChain(); !item.isNull(); item = item->next())
    joined += item->getString();
  EXPECT_TRUE(joined == text);
  EXPECT_TRUE(warnedOf(xrecord));
}

TEST_F(NothingLost, typedEscapesStayAsTheyAre) {
  // These texts look like escapes or break off in the middle of one. A reader that decoded them,
  // or a writer that did not mark their backslashes, would change them.
  for (const KvChar* text : {L"\\U+0041", L"a\\\\U+005CU+0041\\M+18140\\", L"\\\x4E2D\\U+00\\P"}) {
    EXPECT_EQ(textOf(roundTrip(withText(text), kOldFile)), text);
    EXPECT_EQ(roundTrip(xrecordWith(text), kOldFile)->rbChain()->getString(), text);
  }
}

TEST_F(NothingLost, anApplicationStaysWhileAnObjectNamesIt) {
  const KvDbObjectPtr app = openAs(KvDbSymUtil::getRegAppId(L"App", database)), object = withText(L"x");
  database->startUndoRecord();
  EXPECT_EQ(app->erase(), eCannotBeErased);
  EXPECT_EQ(object->erase(), eOk);
  EXPECT_EQ(app->erase(), eOk);
  // Restoring the object makes it name an application that is now erased. That is the state in
  // which the save has to warn.
  EXPECT_EQ(object->erase(false), eOk);
  roundTrip(object, kNewFile);
  EXPECT_TRUE(warnedOf(object));
}

TEST_F(NothingLost, anObjectReadsItsDataBeforeItHasAnId) {
  DwgTestFiler file(database, KvDbFiler::kFileFiler);
  file.write(withText(L"early"));
  // The same bytes are read once as in a drawing being loaded and once as in a finished one, since
  // the object has no id in either case.
  for (const bool isLoading : {false, true}) {
    KvDbDatabaseState::getImpl(database)->setDatabaseLoading(isLoading);
    const KvDbObjectPtr read = KvDbPlaceHolder::createObject();
    EXPECT_EQ(file.read(read), eOk);
    // Loading is switched off again before the object is written and added, so that only the
    // reading differs between the two rounds.
    KvDbDatabaseState::getImpl(database)->setDatabaseLoading(false);
    DwgTestFiler again(database, KvDbFiler::kFileFiler);
    again.write(read);
    // Writing the object before it has an id must give the same bytes, so nothing may be lost
    // while its application is not yet looked up.
    EXPECT_TRUE(again.bytes == file.bytes);
    database->addKvDbObject(read);
    EXPECT_EQ(textOf(read), L"early");
  }
}

TEST_F(NothingLost, aTextInUtf16KeepsItsLastCharacter) {
  KvDbDrawingSettings::of(database).setDWGCODEPAGE(kCpUtf16);
  DwgTestFiler file(database, KvDbFiler::kFileFiler, KvDb::vAC18);
  file.openW(&file.bytes);
  // In UTF-16 the last character has a zero byte, so a length or an end judged by single bytes
  // would cut it off.
  file.wrString(L"\x3A9z");
  file.close();
  file.openR(&file.bytes);
  EXPECT_EQ(file.rdString(), L"\x3A9z");
}

// The page can be changed between drawings. The object is global because the host keeps a pointer
// to it, and each round sets the page before it creates its drawing.
struct PageSystem : KvRxStdServices {
  KvCodePageId systemCodePage() const override { return page; }
  KvCodePageId page = kCpAnsi1252;
} g_system;

struct SystemPage : Host {
  SystemPage() : Host(&g_system) {}
};

TEST_F(SystemPage, reachesNoFileUnlessFilesKnowIt) {
  for (const KvCodePageId page : {kCpUtf8, kCpInternal, kCpUndefined, kCpAnsi1251}) {
    g_system.page = page;
    // Of these four pages only the last one may be stored in a file. For the others, the drawing
    // and its data fall back to kCpAnsi1252.
    const KvCodePageId stored = page == kCpAnsi1251 ? page : kCpAnsi1252;
    const KvDbDatabasePtr database = services.createDatabase();
    EXPECT_EQ(database->getDWGCODEPAGE(), stored);
    KvBinaryData entry;
    kvdbNewXDataScratchIterator(&entry, true)->setString(1000, L"\xE9");
    // The entry starts with one byte for the type and two for the length, so the code page of the
    // text is at index 3.
    EXPECT_EQ(entry[3], stored);
  }
}

} // namespace
