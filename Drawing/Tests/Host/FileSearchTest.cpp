// The folders in which the default services search for files, and their order.
#include "Database/DbDatabaseState.h"
#include "HostServices.h"
#include "KvRxDynamicLinker.h"
#include "KvRxSystemServices.h"
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

// Logs the requested paths, with shortened system folders. Only one file exists.
struct Disk : KvRxStdServices {
  KvString file;
  std::vector<KvString> asked;

  static KvString shortened(const KvString& path) {
    KvString library = kvrxDynamicLinker()->ownFolder();
    library.replace(L'/', L'\\');
    const KvString name = path.mid(path.reverseFind(L'\\') + 1);
    if (path == library + name) return L"(library)" + name;
    return path.find(L"\\usr\\share\\fonts\\") == 0 ? L"(fonts)" + name : path;
  }
  // A place is logged once if it is asked for several times in a row, which makes one entry of a
  // search through many font folders. Repeats with another place in between stay in the log, such
  // as D:\dwg\x.shx before and after the folders in services.acad.
  bool isFileAccessible(const KvString& path, KvUInt32) override {
    const KvString place = shortened(path);
    if (asked.empty() || asked.back() != place) asked.push_back(place);
    return path == file;
  }
};

class Saved : public KvDbDatabase {
public:
  KvString name;
  KvString getFilename() const override { return name; }
};

struct FileSearch : Host {
  // Static, because the constructor hands it to the base class Host, which is constructed before
  // any member of this class would be.
  static inline Disk disk;
  // The disk outlives the single test, so its file and log have to be reset here.
  FileSearch() : Host(&disk) { disk.file.empty(), disk.asked.clear(); }

  static KvDbDatabasePtr savedAs(const KvChar* name) {
    const KvSmartPtr<Saved> drawing = KvDbNewObject<Saved>::createObject();
    drawing->name = name;
    return drawing;
  }
};

using Hint = KvDbBaseHostAppServices::FindFileHint;

} // namespace

// With a drawing, the list for style/a.ctb is the relative path in the folder of the drawing, the
// path as given, the bare name in that folder, and the bare name. Without a drawing the folder of
// the library follows instead.
TEST_F(FileSearch, looksInThePlacesOfTheKindOfFileAndNowhereElse) {
  const struct {
    Hint hint;
    const KvChar* name;
    bool fromDrawing;
    std::vector<KvString> places;
  } cases[] = {
      {Hint::kAnyFile, L"style/a.ctb", true, {L"D:\\dwg\\style\\a.ctb", L"style\\a.ctb", L"D:\\dwg\\a.ctb", L"a.ctb"}},
      {Hint::kAnyFile, L"a.ctb", false, {L"a.ctb", L"(library)a.ctb"}},
      {Hint::kXRefDrawing,
       L"sub\\part",
       true,
       {L"D:\\dwg\\sub\\part", L"D:\\dwg\\sub\\part.dwg", L"sub\\part", L"D:\\dwg\\part", L"D:\\dwg\\part.dwg",
        L"part"}},
      {Hint::kXRefDrawing,
       L"..\\part.dwg",
       true,
       {L"D:\\part.dwg", L"D:\\part.dwg.dwg", L"..\\part.dwg", L"D:\\dwg\\part.dwg", L"D:\\dwg\\part.dwg.dwg",
        L"part.dwg"}},
      {Hint::kXRefDrawing,
       L"C:\\other\\part.dwg",
       true,
       {L"C:\\other\\part.dwg", L"D:\\dwg\\part.dwg", L"D:\\dwg\\part.dwg.dwg", L"part.dwg"}},
      {Hint::kXRefDrawing, L"sub\\part", false, {L"sub\\part", L"part", L"(library)part"}},
      {Hint::kCompiledShapeFile,
       L"C:/fonts/x",
       true,
       {L"C:\\fonts\\x.shx", L"D:\\dwg\\x.shx", L"x.shx", L"C:\\a\\x.shx", L"C:\\b\\x.shx", L"D:\\dwg\\x.shx",
        L"(library)x.shx"}},
      {Hint::kCompiledShapeFile,
       L"arial.ttf",
       true,
       {L"arial.ttf", L"C:\\a\\arial.ttf", L"C:\\b\\arial.ttf", L"(fonts)arial.ttf", L"(library)arial.ttf"}},
      {Hint::kFontFile,
       L"romans",
       false,
       {L"romans", L"C:\\a\\romans.shx", L"C:\\b\\romans.shx", L"(fonts)romans.shx.ttf", L"(library)romans.shx"}},
      {Hint::kTrueTypeFontFile,
       L"arial",
       true,
       {L"arial.ttf", L"C:\\a\\arial.ttf", L"C:\\b\\arial.ttf", L"(fonts)arial.ttf", L"(library)arial.ttf"}},
      {Hint::kPatternFile,
       L"acad.pat",
       true,
       {L"D:\\dwg\\acad.pat", L"acad.pat", L"C:\\a\\acad.pat", L"C:\\b\\acad.pat", L"D:\\dwg\\acad.pat",
        L"(library)acad.pat"}},
      {Hint::kApplicationFile, L"sub/x.dat", true, {L"sub\\x.dat", L"x.dat", L"(library)x.dat"}},
  };
  // One folder ends with a backslash and one does not; the expected paths have a single separator
  // after both.
  services.acad = L"C:\\a;C:\\b\\";
  const KvDbDatabasePtr drawing = savedAs(L"D:/dwg/main.dwg");
  for (const auto& one : cases) {
    disk.asked.clear();
    // Disk has no file here, so the search runs through its whole list and the log shows the
    // complete order.
    EXPECT_TRUE(services.findFile(one.name, one.fromDrawing ? drawing.get() : nullptr, one.hint).isEmpty());
    EXPECT_EQ(disk.asked, one.places) << KvString(one.name).toUtf8() << " as " << one.hint;
  }
}

// The file is the fifth of the six places that the table above lists for sub\part, so the bare
// name after it must not be asked for.
TEST_F(FileSearch, endsAtTheFirstFileThatIsThere) {
  disk.file = L"D:\\dwg\\part.dwg";
  EXPECT_EQ(services.findFile(L"sub/part", savedAs(L"D:\\dwg\\main.dwg"), Hint::kXRefDrawing), disk.file);
  EXPECT_EQ(disk.asked.back(), disk.file);
  // Without this the size below would include the places of the first search.
  disk.asked.clear();
  EXPECT_EQ(services.findFile(L"D:/dwg/part.dwg"), disk.file);
  EXPECT_EQ(disk.asked.size(), 1u);
}

// The services are an object but no database, so the places are those of a search without a
// drawing.
TEST_F(FileSearch, takesAnObjectThatIsNoDrawingForNone) {
  services.findFile(L"a.png", &services, Hint::kEmbeddedImageFile);
  EXPECT_EQ(disk.asked, (std::vector<KvString>{L"a.png", L"(library)a.png"}));
}

TEST(FileSearchOnDisk, findsWhatTheSystemOpens) {
  namespace fs = std::filesystem;
  // The process number keeps test runs at the same time out of each other's folder.
  const fs::path folder = fs::temp_directory_path() / ("kv_search_" + std::to_string(getpid()));
  fs::create_directories(folder / "sub");
  // The temporary stream is closed at the end of the statement, so the seven bytes are on the disk
  // before the search.
  std::ofstream(folder / "sub" / "part.dwg") << "drawing";
  kvInitializeDbCore(nullptr);
  {
    // The services and the drawing live in an inner block so that they are gone before the library
    // is shut down.
    KvStaticRxObject<HostServices> services;
    const KvSmartPtr<Saved> drawing = KvDbNewObject<Saved>::createObject();
    drawing->name = KvString::fromUtf8((folder / "main.dwg").string());
    const KvString found = services.findFile(L"sub\\part", drawing, Hint::kXRefDrawing);
    EXPECT_EQ(kvSystemServices()->fileSize(found), 7u);
    // These 13 characters show that the missing extension was added and that the path has
    // backslashes, which fileSize() above must cope with.
    EXPECT_EQ(found.right(13), L"\\sub\\part.dwg");
  }
  kvUninitializeDbCore();
  fs::remove_all(folder);
}
