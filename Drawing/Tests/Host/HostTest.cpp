// Default implementations of the application services, and calls that an application receives through them.
#include "DbDatabase.h"
#include "DbIOModule.h"
#include "DbSecurity.h"
#include "HostServices.h"
#include "KvError.h"
#include "KvFontServices.h"
#include "KvRxDictionary.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "RxEvent.h"
#include <fstream>

namespace {

// Logs the address of a drawing as a mere value, which can still be compared after the drawing is
// gone.
struct Diary : KvRxEventReactor {
  std::vector<std::pair<std::string, KvDbDatabase*>> log;
  void databaseConstructed(KvDbDatabase* db) override { log.emplace_back("constructed", db); }
  void databaseToBeDestroyed(KvDbDatabase* db) override { log.emplace_back("destroyed", db); }
};

// Gives answers that show their arguments: the folder a and the filter b make the path ab. Both
// methods append, so what the array held before stays in it.
struct Fonts : KvFontServices {
  bool getSystemFontFolders(KvArray<KvString>& folders) const override { return folders.append(L"fonts"), true; }
  void collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory,
                                   const KvString& filter) const override {
    paths.append(directory + filter);
  }
};

// Replaces the file module and records its arguments.
struct FileModule : KvDbIOModule {
  // Static, because the library creates the module and the test has no pointer to it.
  static inline KvDbReadOptions options;
  static inline KvUInt64 length = 0;
  void initModule() override {}
  void uninitModule() override {}
  // Leaves the database as it is and does not interpret the stream, so a file of any format will
  // do. The length is taken here, while the stream is certain to exist.
  void readFile(KvDbDatabase*, KvStreamBuf* stream, const KvDbReadOptions& given) override {
    options = given;
    length = stream->length();
  }
};

} // namespace

TEST_F(Host, createsDrawingsAndTellsTheApplication) {
  KvStaticRxObject<Diary> diary;
  // Added before the drawing is created, as the first event comes during createDatabase().
  kvrxEvent()->addReactor(&diary);
  KvDbDatabasePtr drawing = services.createDatabase(false);
  // A plain pointer, since a second smart pointer would keep the drawing alive and the event of
  // its destruction would not come.
  KvDbDatabase* const address = drawing;
  EXPECT_EQ(drawing->appServices(), &services);
  drawing.release();
  EXPECT_EQ(diary.log, (decltype(diary.log){{"constructed", address}, {"destroyed", address}}));
  // The reactor is a local object, so it must be taken off the list before it goes out of scope.
  kvrxEvent()->removeReactor(&diary);
}

// Uses TEST without the Host fixture, so nothing has started the library. Each service must report
// this by an error of its own instead of running into missing tables.
TEST(HostOfAStoppedLibrary, getsNoDrawings) {
  KvStaticRxObject<HostServices> services;
  EXPECT_EQ(errorCodeOf([&] { services.createDatabase(); }), eNotInitialized);
  EXPECT_EQ(errorCodeOf([&] { services.readFile(L"a.dwg"); }), eNotInitialized);
  EXPECT_EQ(errorCodeOf([&] { services.findFile(L"a.dwg"); }), eNotInitialized);
}

TEST(HostOfAnotherCountry, givesItsCodePageToDrawings) {
  KvRxStdServices system;
  // The code page is set before the library starts with these system services, and new drawings
  // take it from there.
  system.setSystemCodePage(kCpAnsi1251);
  kvInitializeDbCore(&system);
  {
    KvStaticRxObject<HostServices> services;
    for (const bool withDefaults : {false, true}) {
      const KvDbDatabasePtr drawing = services.createDatabase(withDefaults);
      EXPECT_EQ(drawing->getDWGCODEPAGE(), kCpAnsi1251);
      // A drawing without defaults has no layer table yet, so the code page must come from the
      // creation itself and not from the default contents.
      EXPECT_EQ(drawing->getLayerTableId().isNull(), !withDefaults);
    }
  }
  kvUninitializeDbCore();
}

TEST_F(Host, readsDrawingsThroughTheFileModule) {
  // This comes before the module is registered: a missing file is reported without it.
  EXPECT_THROW(services.readFile(L"no such file.dwg"), KvError_FileNotFound);
  kvrxRegisterStaticModule("QX_DbIO", &KvRxModuleImpl<FileModule>::createModuleObject);
  // The running program is a file that exists on Linux and is not empty. The two flags and the
  // password must arrive in the options, where true stands for the conversion of code pages and
  // false for partial reading.
  const KvDbDatabasePtr drawing = services.readFile(L"/proc/self/exe", true, false, Kvg::kShareDenyNo, L"secret");
  EXPECT_EQ(drawing->appServices(), &services);
  EXPECT_GT(FileModule::length, 0u);
  EXPECT_TRUE(FileModule::options.allowCPConversion && !FileModule::options.partial);
  EXPECT_EQ(FileModule::options.password, L"secret");
}

TEST_F(Host, opensTheHistoryBesideADrawing) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  // A new GUID makes a name that no earlier run has left behind, so the first question below finds
  // no history.
  const std::string path = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg";
  drawing->setFilename(KvString::fromUtf8(path));
  EXPECT_TRUE(services.getHistoryFile(drawing).isNull());
  // The ending is added to the complete name, giving .dwg.history; the drawing itself is not
  // written.
  std::ofstream(path + ".history") << "abc";
  EXPECT_EQ(services.getHistoryFile(drawing)->length(), 3u);
  std::remove((path + ".history").c_str());
}

// The first values are those of services on which nothing has been set. A color must come back
// complete after it was set.
TEST_F(Host, keepsTheApplicationsSettings) {
  EXPECT_EQ(services.getOSMODE(), 37);
  EXPECT_EQ(services.getLWDISPSCALE(), 0.55);
  EXPECT_EQ(services.getSILHWIDTH(), -4);
  EXPECT_EQ(services.getVerticalApplicationsMode(), 0xFFFFFFFBu);
  EXPECT_EQ(services.getBACTIONCOLOR().colorIndex(), 7);
  KvCmColor color;
  color.setRGB(1, 2, 3);
  color.setNames(L"clay", L"earth");
  services.setBACTIONCOLOR(color);
  EXPECT_EQ(services.getBACTIONCOLOR(), color);
  services.setPICKBOX(-5); // not checked; only access by name checks the range
  EXPECT_EQ(services.getPICKBOX(), -5);
}

// Each warning is recorded as a pair of operation and text. A null ID adds nothing to the text, an
// object adds a line with its class, and an error object brings its own description.
TEST_F(Host, wordsWarningsForItsUser) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  const KvString message = services.getErrorDescription(eInvalidIndex);
  services.warning(eInvalidIndex, KvDbObjectId());
  services.warning("audit", eInvalidIndex, drawing->objectId());
  services.warning("file", KvError_FileNotFound(L"a.dwg"));
  // Stops the test if a warning is missing, as the lines below would read past the end of the
  // vector.
  ASSERT_EQ(services.warnings.size(), 3u);
  EXPECT_EQ(services.warnings[0], std::pair(std::string(), message));
  EXPECT_EQ(services.warnings[1], std::pair(std::string("audit"), message + L"\nKvDbDatabase(0)"));
  EXPECT_EQ(services.warnings[2], std::pair(std::string("file"), KvError_FileNotFound(L"a.dwg").description()));
}

TEST_F(Host, saysWhoItIs) {
  EXPECT_EQ(services.versionString(), L"26.11");
  EXPECT_EQ(services.releaseMajorVersion(), 26);
  EXPECT_FALSE(services.program().isEmpty() || services.companyName().isEmpty());
  // Services without a dialog of their own answer with this text instead of a path.
  EXPECT_EQ(services.fileDialog(0, L"", L"", L"", L""), L"*unsupported*");
}

TEST_F(Host, choosesTheSizeOfPreviews) {
  // Settings from 0 to 8 select a size, here 64, 512 and 2560 pixels for 0, 3 and 8. Values beyond
  // either end, such as 9 and -1, give the largest.
  for (const auto& [setting, pixels] :
       std::vector<std::pair<KvInt16, unsigned>>{{0, 64}, {3, 512}, {8, 2560}, {9, 2560}, {-1, 2560}}) {
    services.setTHUMBSIZE(setting);
    // Starts from zero so that a call that sets nothing is noticed.
    unsigned width = 0, height = 0;
    services.getThumbSize(width, height);
    EXPECT_EQ(width, pixels);
    EXPECT_EQ(height, pixels);
  }
}

// FONTALT stands in for ordinary SHX fonts. GDT.SHX is left without a substitute, as text in
// another font would show wrong symbols, and so are shape files and big fonts.
TEST_F(Host, replacesMissingFonts) {
  services.setFONTALT(L"txt.shx");
  const auto substitute = [&](const KvChar* font, int type) {
    // The cast lets the test pass the bare number 2 as a type.
    return services.getSubstituteFont(font, KvTagFontType(type));
  };
  EXPECT_EQ(substitute(L"romans", kShxFont), L"txt.shx");
  EXPECT_EQ(substitute(L"GDT.SHX", kShxFont), L"");
  EXPECT_EQ(substitute(L"gdt", 2), L"txt.shx");
  EXPECT_EQ(substitute(L"romans", kShapeFile), L"");
  EXPECT_EQ(substitute(L"romans", kBigFont), L"");
}

TEST_F(Host, asksTheFontServicesForFolders) {
  KvArray<KvString> found;
  // Without registered font services both calls leave the array alone, and the first one returns
  // false.
  EXPECT_FALSE(services.getSystemFontFolders(found));
  services.collectFilePathsInDirectory(found, L"a", L"b");
  EXPECT_TRUE(found.isEmpty());

  kvrxSysRegistry()->putAt(L"KvDbFontServices", KvRxObjectImpl<Fonts>::createObject());
  EXPECT_TRUE(services.getSystemFontFolders(found));
  services.collectFilePathsInDirectory(found, L"a", L"b");
  EXPECT_EQ(found, (KvArray<KvString>{L"fonts", L"ab"}));

  // An entry of a wrong class is an error and is not treated like a missing one.
  kvrxSysRegistry()->putAt(L"KvDbFontServices", &services);
  EXPECT_THROW(services.getSystemFontFolders(found), KvError_NotThatKindOfClass);
  // The registry is shared with later tests, so it must not keep an entry for the services of this
  // one.
  kvrxSysRegistry()->remove(KvString(L"KvDbFontServices"));
}

TEST_F(Host, remembersPasswordsWhileItLives) {
  KvString given = L"first", got = L"nothing";
  {
    KvStaticRxObject<HostServices> host;
    const KvSmartPtr<KvPwdCache> cache = host.getPasswordCache();
    EXPECT_EQ(cache, host.getPasswordCache());
    // Created while the cache is still empty. It has to notice the passwords that are added later,
    // so it may not remember that it was done.
    const KvSmartPtr<KvPwdIterator> passwords = cache->newIterator();
    EXPECT_TRUE(passwords->done());
    // At the end of the list get() leaves its argument unchanged.
    passwords->get(got);
    EXPECT_EQ(got, L"nothing");

    // The first password is added twice: the cache keeps the order and the repetition.
    for (const KvString& one : {given, KvString(L"second"), given}) cache->add(one);
    std::vector<KvString> all;
    for (; !passwords->done(); passwords->next()) {
      passwords->get(got);
      all.push_back(got);
    }
    EXPECT_EQ(all, (std::vector<KvString>{L"first", L"second", L"first"}));
  }
  EXPECT_EQ(given, L"first"); // only the copies in the cache are overwritten
  EXPECT_EQ(got, L"first");
}
