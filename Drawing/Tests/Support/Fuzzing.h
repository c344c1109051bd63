// Fuzzing: the fixture for tests that change good files at random. Each changed file must load or be refused with a
// KvError, within limits of time and memory. A drawing that has loaded is used as applications do (DailyWork.h) and
// saved to a file that loads too, or saving throws. For a longer run, by hand:
//
//   KV_FUZZ_FIRST=1000 KV_FUZZ_COUNT=100000 test_Drawing_DbIO_Dwg --gtest_filter='*Fuzz*'
//
// A seed alone determines what is changed, as long as KV_REAL_DRAWINGS is the same. KV_FUZZ_TRACE=1 prints each seed
// before it runs, and KV_FUZZ_KEEP names a folder for the files that fail. KV_DAMAGED_FILES names a folder with further
// files that once showed faults; each is tried in every way.
#pragma once

#include "DailyWork.h"
#include "RealDrawings.h"
#include <chrono>
#include <random>
#include <sys/resource.h>

class Fuzzing : public Host {
protected:
  // Small files of other programs; none without KV_REAL_DRAWINGS.
  static std::vector<std::string> smallRealFiles(const std::string& extension) {
    constexpr size_t kSmall = 60'000;
    std::vector<std::string> files;
    for (const RealDrawing& drawing : realDrawings(extension))
      if (std::filesystem::file_size(drawing.path) < kSmall) files.push_back(drawing.bytes());
    return files;
  }

  static unsigned setting(const char* name, unsigned otherwise) {
    const char* text = std::getenv(name);
    return text ? static_cast<unsigned>(std::strtoul(text, nullptr, 10)) : otherwise;
  }

  // `changed` returns the changed file for a seed.
  template<class Changed> void run(unsigned usualCount, Changed changed) {
    constexpr std::chrono::seconds kLongest(20);
    constexpr long kMostMegabytes = 1500; // with what a sanitizer keeps
    const unsigned first = setting("KV_FUZZ_FIRST", 0), count = setting("KV_FUZZ_COUNT", usualCount);
    for (unsigned seed = first; seed < first + count; ++seed) {
      SCOPED_TRACE(testing::Message() << "seed " << seed);
      if (setting("KV_FUZZ_TRACE", 0)) std::printf("seed %u\n", seed), std::fflush(stdout);
      const auto start = std::chrono::steady_clock::now();
      tryOut(changed(seed), Way(seed % kNumWays), seed);
      EXPECT_LT(std::chrono::steady_clock::now() - start, kLongest);
      ASSERT_LT(peakMegabytes(), kMostMegabytes);
    }
    EXPECT_GE(m_numLoaded, count / 4) << "the changes do not get past the first checks";
    EXPECT_GE(m_numSaved, m_numLoaded * 9 / 10) << "too few of the loaded drawings can be saved";
  }

  void tryInEveryWay(const std::string& name, const std::string& bytes, unsigned usualCount) {
    const unsigned first = setting("KV_FUZZ_FIRST", 0), count = setting("KV_FUZZ_COUNT", usualCount);
    for (unsigned seed = first; seed < first + count; ++seed)
      for (const Way way : {kPlain, kRecovering, kPartial}) {
        SCOPED_TRACE(testing::Message() << name << ", seed " << seed << ", way " << way);
        if (setting("KV_FUZZ_TRACE", 0)) std::printf("%s %u %u\n", name.c_str(), seed, way), std::fflush(stdout);
        const unsigned numBefore = m_numLoaded;
        tryOut(bytes, way, seed);
        EXPECT_TRUE(way != kRecovering || m_numLoaded > numBefore) << "a single fault must not cost the drawing";
      }
  }
  void tryDamagedFiles(const std::string& extension) {
    const char* const folder = std::getenv("KV_DAMAGED_FILES");
    if (!folder) return;
    for (const RealDrawing& file : drawingsIn(folder, extension)) tryInEveryWay(file.name, file.bytes(), 6);
  }

  // References from an object that lead to one of another class when `to` takes the place of `from`. `drawing` is a
  // drawingWithEverything.
  struct MisledReference {
    const char* name;
    KvDbObjectId object, from, to;
  };
  static std::vector<MisledReference> misledReferencesIn(KvDbDatabase* drawing) {
    const auto find = [](const KvDbObjectId& dictionary, const KvChar* key) {
      return KvDbDictionaryPtr(dictionary.safeOpenObject())->getAt(key);
    };
    KvDbObjectId wall;
    for (const KvDbEntityPtr entity : KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject())->entities())
      if (const KvDbObjectId own = entity->extensionDictionary(); !own.isNull() && !find(own, L"Measured").isNull())
        wall = entity->objectId();
    const KvDbObjectId root = drawing->getNamedObjectsDictionaryId(), layers = drawing->getLayerTableId(),
                       blocks = drawing->getBlockTableId(), model = drawing->getModelSpaceId(),
                       dimStyle = drawing->getDIMSTYLE(), layer = drawing->getCLAYER(),
                       extension = KvDbObjectPtr(wall.safeOpenObject())->extensionDictionary(),
                       measured = find(extension, L"Measured");
    return {
        {"the layer of a line is its block", wall, layer, model},
        {"the layers include a linetype", layers, layer, drawing->getLinetypeContinuousId()},
        {"the dimension styles include a text style", drawing->getDimStyleTableId(), dimStyle, drawing->getTEXTSTYLE()},
        {"an extension dictionary is a layer", wall, extension, layer},
        {"an extension dictionary is that of all names", wall, extension, root},
        {"an extension dictionary has the block table", extension, measured, blocks},
        {"the scale list is the layer table", root, drawing->getScaleListDictionaryId(false), layers},
        {"the multiline styles are the blocks", root, drawing->getMLStyleDictionaryId(false), blocks},
        {"the linetypes include the model space", drawing->getLinetypeTableId(), drawing->getLinetypeByLayerId(),
         model}};
  }

private:
  enum Way { kPlain, kRecovering, kPartial, kNumWays };

  static long peakMegabytes() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
  }
  template<class Act> static std::string failureOf(Act act) {
    try {
      act();
    } catch (const KvError& error) {
      return error.description().toUtf8();
    }
    return "";
  }

  void tryOut(const std::string& bytes, Way way, unsigned seed) {
    static const KvDbWriteOptions kForms[] = {{KvDb::kDwg, KvDb::vAC32}, {KvDb::kDxf, KvDb::vAC12},
                                              {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC32},
                                              {KvDb::kDwg, KvDb::vAC24}, {KvDb::kDxf, KvDb::vAC15}};
    KvDbDatabasePtr drawing;
    const std::string refusal = failureOf([&] {
      const auto stream = streamOf(bytes);
      drawing = way == kRecovering ? services.recoverFile(stream.get())
                                   : services.readFile(stream.get(), false, way == kPartial);
      DailyWork::doAll(drawing, seed);
      drawing->closeInput();
    });
    if (refusal.empty()) {
      ++m_numLoaded;
      const KvDbWriteOptions& form = kForms[std::minstd_rand(seed + 1)() / 64 % std::size(kForms)];
      std::string saved;
      const std::string failure = failureOf([&] { saved = fileOf(drawing, form); });
      if (failure.empty()) ++m_numSaved;
      if (setting("KV_FUZZ_TRACE", 0) && !failure.empty()) std::printf("not saved: %s\n", failure.c_str());
      const std::string fault = saved.empty() ? "" : failureOf([&] { services.readFile(streamOf(saved).get()); });
      EXPECT_EQ(fault, "") << "saved as type " << form.type << ", version " << form.version;
      if (const char* folder = std::getenv("KV_FUZZ_KEEP"); folder && !fault.empty())
        for (const auto& [name, content] : {std::pair("-changed", &bytes), {"-saved", &saved}})
          std::ofstream(std::filesystem::path(folder) / (std::to_string(seed) + name), std::ios::binary) << *content;
    }
    drawing.release();
    asserted(""); // readers assert on what no writer writes
    services.warnings.clear();
  }

  unsigned m_numLoaded = 0, m_numSaved = 0;
};
