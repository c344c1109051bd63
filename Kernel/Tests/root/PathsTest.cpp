/*
 * Checks the path functions: removing "." and ".." steps, finding the way between two folders, and
 * turning paths into names the host system can open. Both styles of separator go through the same
 * tables. A null result in a table means that the function returns false and leaves its text as it
 * was.
 */
#include "KvPath.h"
#include "PrintText.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

TEST(Paths, areFreedOfDetours) {
  // Steps above the start are kept in a relative path, so "a\..\..\b" becomes "..\b". They fail
  // where nothing lies above: at a drive, at the root or at a network share.
  const struct {
    const KvChar *path, *adjusted; // null: returns false
  } kCases[] = {
      {L"C:\\a\\.\\b\\..\\c.dwg", L"C:\\a\\c.dwg"},
      {L"/home/x//y/../z/", L"/home/x/z/"},
      {L"a\\..\\..\\b", L"..\\b"},
      {L"\\\\server\\share\\a\\..\\b", L"\\\\server\\share\\b"},
      {L"sub\\..", L".\\"},
      {L"..\\x", L"..\\x"},
      {L"", nullptr},
      {L"C:\\..\\x", nullptr},
      {L"/a/../../x", nullptr},
      {L"\\\\server\\share\\..\\b", nullptr},
  };
  for (const auto& c : kCases) {
    KvString path = c.path;
    EXPECT_EQ(Kvg::adjustPath(path, false), c.adjusted != nullptr) << KvString(c.path).toUtf8();
    EXPECT_EQ(path, c.adjusted ? c.adjusted : c.path);
  }
  KvString path = L"a\\b\\..\\c";
  // With true the result is written with forward slashes.
  EXPECT_TRUE(Kvg::adjustPath(path, true));
  EXPECT_EQ(path, L"a/c");
}

TEST(Paths, leadFromOneFolderToAnother) {
  // Case is ignored for drive paths but counts in paths with slashes. From "..\x" to "y" there is
  // no answer, as the name of the folder to come back into is unknown; the other way round it
  // takes two steps up.
  const struct {
    const KvChar *from, *to, *relative; // null: returns false
  } kCases[] = {
      {L"C:\\a\\", L"c:\\A\\", L".\\"},
      {L"C:\\a\\", L"C:\\a\\b\\", L"b\\"},
      {L"/p/q/r/", L"/p/s/", L"..\\..\\s\\"},
      {L"/p/", L"/P/", L"..\\P\\"},
      {L"C:\\a\\", L"D:\\a\\", nullptr},
      {L"C:\\a\\", L"a\\", nullptr},
      {L"\\\\s\\one\\a\\", L"\\\\s\\two\\a\\", nullptr},
      {L"..\\x\\", L"y\\", nullptr},
      {L"x\\", L"..\\y\\", L"..\\..\\y\\"},
  };
  for (const auto& c : kCases) {
    KvString relative = L"unchanged";
    EXPECT_EQ(Kvg::makeRelativePath(c.from, c.to, relative, false), c.relative != nullptr) << KvString(c.from).toUtf8();
    EXPECT_EQ(relative, c.relative ? c.relative : L"unchanged");
  }
}

TEST(Paths, findFilesWithEitherSeparator) {
  // The process number keeps test runs at the same time out of each other's folder.
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("paths" + std::to_string(getpid()));
  std::filesystem::create_directories(folder / "sub");
  // On this system a backslash is an ordinary character in a file name. As the file exists, its
  // name must stay whole below, while the backslash in "sub\" is turned into a slash.
  std::ofstream(folder / "odd\\name").put('x');
  const KvString base = kvFromNativePath((folder.string() + "/").c_str());
  EXPECT_EQ(kvNativePath(base + L"sub\\\u00E9.dwg"), folder.string() + "/sub/\xC3\xA9.dwg");
  EXPECT_EQ(kvNativePath(base + L"odd\\name"), folder.string() + "/odd\\name");
  EXPECT_EQ(kvNativePath(L"C:\\drawings\\a.dwg"), "");
  std::filesystem::remove_all(folder);
}
