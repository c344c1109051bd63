// RealDrawings: the fixture for tests that read drawings which other programs wrote. These drawings are not part of the
// project: the environment variable KV_REAL_DRAWINGS names their folder, and without it the tests are skipped.
//
//   TEST_F(RealDrawings, open) {
//     for (const RealDrawing& drawing : all(".dwg")) {
//       SCOPED_TRACE(drawing.name);
//       const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get());
//       ...
//     }
//   }
#pragma once

#include "Files.h"
#include "HostServices.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

struct RealDrawing {
  std::string bytes() const {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  std::filesystem::path path;
  std::string name; // without the folder
};

inline const char* folderOfRealDrawings() { // null without one
  const char* const folder = std::getenv("KV_REAL_DRAWINGS");
  return folder && *folder ? folder : nullptr;
}

// Those with this extension, ".dwg" or ".dxf", in the order of their names.
inline std::vector<RealDrawing> drawingsIn(const char* folder, const std::string& extension) {
  std::vector<RealDrawing> found;
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == extension) found.push_back({file.path(), file.path().filename().string()});
  std::ranges::sort(found, {}, &RealDrawing::name);
  EXPECT_FALSE(found.empty()) << "no " << extension << " files in " << folder;
  return found;
}
inline std::vector<RealDrawing> realDrawings(const std::string& extension) { // none without a folder
  return folderOfRealDrawings() ? drawingsIn(folderOfRealDrawings(), extension) : std::vector<RealDrawing>();
}

class RealDrawings : public Host {
protected:
  void SetUp() override {
    if (!folderOfRealDrawings()) GTEST_SKIP() << "KV_REAL_DRAWINGS names no folder with real drawings";
  }

  // The test fails when there are none.
  static std::vector<RealDrawing> all(const std::string& extension) { return realDrawings(extension); }
};
