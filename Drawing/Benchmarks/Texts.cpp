// Measuring 100,000 texts of 20 letters in a TrueType font, against the same in a shape font.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <filesystem>
#include <fstream>

namespace {

// Measures how long the extents of many short texts take in two fonts. Services writes a small
// shape font to a temporary file and directs the library to it or to a TrueType font. Both styles
// are loaded before the timing starts, so only the calls of textExtentsBox and the making of the
// letters are compared.
constexpr int kLetters = 20;
const int kTexts = sized(100000);

// A shape font in which each letter is drawn by the strokes of an "H" and a circle.
std::string shapeFont() {
  const std::string letter("\x02\x14\x01\x64\x02\x3C\x01\x40\x02\x34\x01\x6C\x0A\x02\x40\x02\x20", 17);
  // Two bytes, the low one first: 18 becomes 0x12 0x00.
  const auto word = [](size_t value) { return std::string{static_cast<char>(value), static_cast<char>(value >> 8)}; };
  // The length 5 is needed because the string starts with a zero byte, where it would otherwise
  // end.
  std::string bytes = "Any unifont 1.0\r\n\x1A" + word(27) + word(0) + word(5) + std::string("\0\x0A\x02\x02\0", 5);
  // The size counts the zero byte in front of the strokes: 17 + 1 = 18.
  for (char ch = 'A'; ch <= 'Z'; ++ch) bytes += word(static_cast<size_t>(ch)) + word(letter.size() + 1) + '\0' + letter;
  return bytes;
}

struct Services : KvDbHostAppServices {
  // The path is declared last but is initialized before this body runs.
  Services() { std::ofstream(shapes, std::ios::binary) << shapeFont(); }
  ~Services() override { std::filesystem::remove(shapes); }
  // The requested name is ignored, so letters.shx need not exist.
  KvString findFile(const KvString&, KvRxObject*, FindFileHint hint) override {
    return hint == kTrueTypeFontFile ? KvString(L"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf")
                                     : KvString(shapes.wstring().c_str());
  }
  bool trueTypeFileForFont(const KvFontDescriptor&, KvString& file) override { return file = L"DejaVuSans.ttf", true; }
  const std::filesystem::path shapes = std::filesystem::temp_directory_path() / "bench_Texts.shx";
};

void measureTexts(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  {
    KvStaticRxObject<Services> services;
    const KvDbDatabasePtr drawing = services.createDatabase();
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(drawing);
    KvGiTextStyle trueType, shapes;
    trueType.setFont(L"DejaVu Sans", false, false, 0, 0);
    shapes.setFileName(L"letters.shx");
    for (KvGiTextStyle* style : {&trueType, &shapes}) {
      style->loadStyleRec(drawing);
      if (style->loadedFont().isNull()) state.SkipWithError("a font is missing");
    }
    const auto measure = [&](const KvGiTextStyle& style) {
      double width = 0;
      KvChar text[kLetters];
      for (int i = 0; i < kTexts; ++i) {
        // Text 0 starts with A, B, E, J; the texts repeat after 26.
        for (int k = 0; k < kLetters; ++k) text[k] = static_cast<KvChar>(L'A' + (i + k * k) % 26);
        KvGePoint3d low, high;
        context.textExtentsBox(style, text, kLetters, 0, low, high);
        width += high.x - low.x;
      }
      benchmark::DoNotOptimize(width);
    };
    // The shape font is the baseline, so the reported time is that of the TrueType font.
    compareInTurns(
        state, "times_shape_font", [&] { measure(shapes); }, [&] { measure(trueType); });
  }
  kvUninitializeDbCore();
}
BENCHMARK(measureTexts)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

} // namespace
