// Control sequences, the built-in font and shape fonts.
#include "ErrorCode.h"
#include "Gi/KvGiTextStyle.h"
#include "Gi/KvShxFont.h"
#include "KvError.h"
#include "KvMemoryStream.h"
#include "KvTextIterator.h"
#include "Sketch.h"
#include <cstdlib>
#include <fstream>
#include <map>
#include <numbers>
#include <random>

namespace {

using Text = Graphics;
using Shapes = std::map<int, std::vector<int>>;

// Builds the bytes of a compiled shape font in memory. The map is taken by value because shape 0,
// which describes the font itself, is added to it. Its first number, 10, is the height that a text
// size of 1 stands for, hence the factors of 10 in the tests below.
std::string fontFileOf(Shapes shapes, bool isUnicode) {
  shapes[0] = {10, 2, 2, 0};
  // The low byte comes first: 258 is 0x0102 and becomes 02 01. The braces make a string of exactly
  // two characters, so zero bytes survive.
  const auto word = [](size_t value) { return std::string{static_cast<char>(value), static_cast<char>(value >> 8)}; };
  // The two kinds differ in layout. A unifont has each shape's number, length and data together,
  // while the older kind gives the lowest and highest number, then an index of numbers and
  // lengths, and all the data after it. That is why the data gathers in `rest` there.
  std::string bytes = isUnicode ? "Any unifont 1.0\r\n\x1A" : "Any shapes 1.0\r\n\x1A" + word(0) + word(258), rest;
  bytes += word(shapes.size());
  for (const auto& [number, commands] : shapes) {
    // The length counts one byte more than the commands, for the zero that ends the empty name in
    // front of them.
    bytes += word(number) + word(commands.size() + 1);
    (isUnicode ? bytes : rest) += '\0' + std::string(commands.begin(), commands.end());
  }
  return bytes + rest;
}

KvSmartPtr<KvShxFont> readFont(const std::string& bytes) {
  const KvSmartPtr<KvStreamBuf> file = KvMemoryStream::createNew();
  file->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  // Writing leaves the position at the end of the stream, so reading has to start over from the
  // beginning.
  file->rewind();
  return KvShxFont::read(*file);
}

KvSmartPtr<KvShxFont> fontOf(const Shapes& shapes, bool isUnicode = false) {
  return readFont(fontFileOf(shapes, isUnicode));
}

// Draws one character at once and keeps its bounds and advance. Only the box is multiplied by 10;
// the advance stays in units of the text size, so tests scale it themselves. It has no value if
// the font lacks the character.
struct Drawn {
  Drawn(const KvFont& font, KvChar ch, const KvGiTextStyle& style = {}) {
    advance = font.draw(ch, style, [&](auto points) {
      for (const KvGePoint2d& point : points) box.addPoint({point.x * 10, point.y * 10, 0});
    });
  }
  KvGeExtents3d box; // in font units
  std::optional<KvGeVector2d> advance;
};

// Capitals are 1493 units high, and 2048 units are the size of the font.
std::string dejaVu(const char* face = "Sans") {
  std::ifstream file(std::string("/usr/share/fonts/truetype/dejavu/DejaVu") + face + ".ttf", std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Joins whole fonts into a TrueType collection: a header, one offset for each face, then the
// fonts. The offsets inside every font must be moved by the place where that font lands.
std::string collectionOf(std::initializer_list<const char*> faces) { // offsets count from its beginning
  // Overwrites four bytes with the highest first, as TrueType stores numbers. The bytes must exist
  // already, since nothing is appended.
  const auto write = [](std::string& bytes, size_t at, size_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes[at++] = static_cast<char>(number >> shift);
  };
  // The length is given because the literal contains zeros and would otherwise end after the tag.
  // These 11 bytes include the upper three of the face count; the next line adds the lowest.
  std::string all("ttcf\0\1\0\0\0\0\0", 11);
  all += static_cast<char>(faces.size());
  size_t place = all.size();
  // Room for the offsets is made before any font is appended. With three faces the header grows
  // from 12 to 24 bytes, so the first font starts at 24.
  all.resize(place + 4 * faces.size());
  for (const char* face : faces) {
    std::string font = dejaVu(face);
    // The cast to an unsigned byte keeps values from 0x80 up from turning negative and spoiling
    // the sum of the shifted bytes.
    const auto byte = [&](size_t at) { return size_t{static_cast<KvUInt8>(font[at])}; };
    for (size_t table = 0; table < byte(5); ++table) {
      // Table records of 16 bytes follow the 12 bytes of the font's header, and the offset is 8
      // bytes into a record. For the second table that is 12 + 16 + 8 = 36.
      const size_t at = 12 + 16 * table + 8;
      write(font, at, all.size() + (byte(at) << 24 | byte(at + 1) << 16 | byte(at + 2) << 8 | byte(at + 3)));
    }
    // This has to come before the font is appended, while the size of `all` is still the place
    // where the font will begin.
    write(all, place, all.size());
    place += 4;
    all += font;
  }
  return all;
}

KvSmartPtr<KvFont> readAnyFont(const std::string& bytes, const KvFontDescriptor* wanted = nullptr) {
  const KvSmartPtr<KvStreamBuf> file = KvMemoryStream::createNew();
  file->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  file->rewind();
  return KvFont::read(*file, wanted);
}

} // namespace

TEST(TextIterator, understandsWholeSequencesOnly) {
  // An underlined character is returned with an underscore before it, which makes the state
  // visible in a plain string. A length of -1 reads up to the terminating zero.
  const auto read = [](const KvChar* text, int length, bool raw) {
    std::wstring characters;
    KvTextIterator iterator(text, length, raw);
    for (KvChar ch = iterator.currChar(); ch; ch = iterator.nextChar())
      characters += iterator.currProperties().isUnderlined ? std::wstring{L'_', ch} : std::wstring{ch};
    return characters;
  };
  // Of the five percent signs in a row, three give one percent sign, and the other two begin
  // `%%065`, the character with decimal code 65, which is A.
  EXPECT_EQ(read(L"%%d%%P%%c%%%%%065\\U+00E4", -1, false), L"\u00B0\u00B1\u2205%A\u00E4");
  EXPECT_EQ(read(L"a%%Ub%%o%%uc%%u", -1, false), L"a_bc");
  // An unknown letter, two digits instead of three, a digit that is not hexadecimal and a lone
  // `%%` at the end are all handed on as they stand.
  EXPECT_EQ(read(L"%%x%%06x\\U+00G0%%", -1, false), L"%%x%%06x\\U+00G0%%");
  // The length cuts off the 5. The iterator must not look past it to complete the sequence.
  EXPECT_EQ(read(L"%%065", 4, false), L"%%06");
  EXPECT_EQ(read(L"%%d%%u", -1, true), L"%%d%%u");
}

TEST_F(Text, isMeasuredAsItIsDrawn) {
  // Collects what the context draws, so that the result can be compared with what the calculator
  // measures for the same text and style.
  struct Ink : KvGiGeometrySink {
    void polylineProc(Points points, const KvGeVector3d&, KvInt32) override { box.addPoints(points); }
    KvGeExtents3d box;
  };
  using Style = KvGiTextStyle;
  // At size 6 an H is 4 wide and the next character starts 6 further on, so `HH` ends at 6 + 4 =
  // 10 and the space adds nothing. Doubling the width gives 12 + 8 = 20, and a slant of 45 degrees
  // moves the top by 6, to 4 + 6 = 10. Vertical characters are 9 apart, which puts the lower edge
  // at -(9 + 6) = -15. In the last case the lines do run across the space, up to 12.
  const struct {
    const KvChar* text;
    void (*change)(Style&);
    KvGeExtents3d box;
  } cases[] = {{L"HH ", [](Style&) {}, {{}, {10, 6, 0}}},
               {L"Hp", [](Style& s) { s.setXScale(2); }, {{0, -2, 0}, {20, 6, 0}}},
               {L"H", [](Style& s) { s.setObliquingAngle(std::numbers::pi / 4); }, {{}, {10, 6, 0}}},
               {L"H", [](Style& s) { s.setBackwards(true), s.setUpsideDown(true); }, {{-4, -6, 0}, {}}},
               {L"HH", [](Style& s) { s.setVertical(true); }, {{-2, -15, 0}, {2, 0, 0}}},
               {L"%%u\u4E2D%%o ", [](Style&) {}, {{0, -1.2, 0}, {12, 7.2, 0}}}};
  for (const auto& c : cases) {
    Style style;
    style.setTextSize(6);
    c.change(style);
    Ink ink;
    calculator.context()->drawText(ink, {}, {}, style, c.text, -1, 0);
    EXPECT_TRUE(isBox(ink.box, c.box)) << c.text;
    const Sketch text([&](auto&, auto& g) { g.text({}, {0, 0, 1}, {1, 0, 0}, c.text, -1, false, &style); });
    EXPECT_TRUE(isBox(measure(text), c.box)) << c.text;
  }
  // Neither the normal nor the direction has unit length, and neither may change the size. The
  // text runs along y, where half the width of 4 gives 1 to 3. Its upward direction is z cross y,
  // that is -x, so the height of 6 reaches from 1 to -5.
  const Sketch upright([](auto&, auto& g) { g.text({1, 1, 1}, {0, 0, 2}, {0, 3, 0}, 6, 0.5, 0, L"H"); });
  EXPECT_TRUE(isBox(measure(upright), {{-5, 1, 1}, {1, 3, 1}}));
}

TEST_F(Text, builtInCharactersStayInTheirCell) {
  for (const KvChar ch : {KvTextIterator::kDegree, KvTextIterator::kPlusMinus, KvTextIterator::kDiameter, KvChar(1)})
    EXPECT_TRUE(Drawn(KvFont::builtIn(), ch).box.isValidExtents());
  const KvGeExtents3d cell({0, -3.34, 0}, {6.67, 10, 0});
  // The loop starts after the space, which draws nothing and has no box to compare.
  for (KvChar ch = L'!'; ch <= L'~'; ++ch) EXPECT_TRUE(cell.contains(Drawn(KvFont::builtIn(), ch).box)) << char(ch);
}

TEST_F(Text, shapesFollowTheirCommands) {
  const double root = std::numbers::sqrt2;
  // In a vector byte the high digit is the length and the low digit the direction: 0x41 goes to
  // (4, 2), and 0x2C goes down 2. Code 2 lifts the pen, so the final 0x30 moves the end to x = 7
  // but leaves the box at 4. In the second case, dividing by 2 and multiplying by 4 doubles every
  // step: (1, 2), (-3, 0) and (0, 1) end at (-4, 6). The third case pops the stack once too often,
  // which must do no harm.
  const struct {
    const char* name;
    std::vector<int> commands;
    KvGeExtents3d box;
    // The expected end of the pen is also the advance. For the octant arc with radius 2 it is 2 *
    // (cos 45° - 1, sin 45°), or (root - 2, root).
    KvGeVector2d end;
  } cases[] = {{"vectors", {0x41, 0x2C, 2, 0x30}, {{}, {4, 2, 0}}, {7, 0}},
               {"scale and steps", {3, 2, 4, 4, 9, 1, 2, -3, 0, 0, 0, 8, 0, 1}, {{-4, 0, 0}, {2, 6, 0}}, {-4, 6}},
               {"stack and subshape", {5, 7, 'B', 6, 6, 0x10}, {{}, {1, 5, 0}}, {1, 0}},
               {"octants, clockwise", {10, 2, 0xC4}, {{}, {4, 2, 0}}, {4, 0}},
               {"fraction", {11, 128, 128, 0, 2, 0x12}, {}, {-4 * std::sin(std::numbers::pi / 8), 0}},
               {"bulges", {12, 4, 0, 127, 13, 4, 0, -127, 0, 0}, {{0, -2, 0}, {8, 2, 0}}, {8, 0}},
               {"one octant", {2, 10, 2, 0x01}, {}, {root - 2, root}},
               {"vertical only", {14, 9, 5, 5, 0, 0, 14, 7, 'B', 0x10}, {{}, {1, 0, 0}}, {1, 0}}};
  for (const auto& c : cases) {
    const Drawn drawn(*fontOf({{'A', c.commands}, {'B', {0x54}}}), L'A');
    // An invalid expected box means that only the end is compared, as for the arc drawn with the
    // pen up.
    EXPECT_TRUE(!c.box.isValidExtents() || isBox(drawn.box, c.box)) << c.name << isBox(drawn.box, c.box).message();
    EXPECT_TRUE(*drawn.advance * 10 == c.end) << c.name;
  }
  // Code 14 lets the next command count in vertical text only. Here 0xAC moves 10 units down, one
  // text size. In horizontal text the command is skipped together with its operands, as the last
  // case above shows.
  KvGiTextStyle vertical;
  vertical.setVertical(true);
  EXPECT_TRUE(*Drawn(*fontOf({{'A', {14, 0xAC}}}), L'A', vertical).advance == KvGeVector2d(0, -1));
}

TEST_F(Text, shapesAreFoundByUnicodeOrCodePage) {
  const auto widthOf = [](const KvSmartPtr<KvShxFont>& font, KvChar ch) {
    KvGiTextStyle style;
    style.setCodePage(kCpAnsi1251);
    return Drawn(*font, ch, style).advance.value_or(KvGeVector2d()).x;
  };
  // In a unifont the subshape number takes two bytes, the high one first, so 7, 1, 2 calls shape
  // 0x102.
  EXPECT_DOUBLE_EQ(widthOf(fontOf({{0x416, {7, 1, 2}}, {0x102, {0x30}}}, true), 0x416), 0.3);
  // The older kind is looked up through the style's code page: U+0416 is 0xC6 in code page 1251.
  // The degree and diameter signs are found at 127 and 258 instead.
  const KvSmartPtr<KvShxFont> old = fontOf({{0xC6, {0x10}}, {127, {0x20}}, {258, {0x30}}});
  EXPECT_DOUBLE_EQ(widthOf(old, 0x416), 0.1);
  EXPECT_DOUBLE_EQ(widthOf(old, KvTextIterator::kDegree), 0.2);
  EXPECT_DOUBLE_EQ(widthOf(old, KvTextIterator::kDiameter), 0.3);
  EXPECT_FALSE(Drawn(*old, L'A').advance);
}

TEST_F(Text, trueTypeLettersAreOutlinesAsWideAsTheFontSays) {
  const KvSmartPtr<KvFont> font = readAnyFont(dejaVu());
  ASSERT_FALSE(font.isNull());
  EXPECT_TRUE(font->isTrueType());
  EXPECT_EQ(font->typeface(), L"DejaVu Sans");
  EXPECT_TRUE(font->hasGlyph(0x416));
  EXPECT_FALSE(font->hasGlyph(0x5C4B));
  const struct {
    KvChar letter;
    double left, right, top, advance; // in units of the font
  } cases[] = {{L'H', 201, 1339, 1493, 1540}, {L'O', 115, 1497, 1520, 1612}, {L' ', 0, 0, 0, 651}};
  for (const auto& c : cases) {
    const Drawn drawn(*font, c.letter);
    // Capitals are 1 high at the default size, so a factor of 1493 turns the advance into font
    // units. The box already has a factor of 10, which leaves 149.3.
    EXPECT_NEAR(drawn.advance->x * 1493, c.advance, 1e-6) << char(c.letter);
    // A space has an advance but no outline, so its box has no corners to check.
    if (c.top == 0) continue;
    EXPECT_NEAR(drawn.box.minPoint().x * 149.3, c.left, 4) << char(c.letter);
    EXPECT_NEAR(drawn.box.maxPoint().x * 149.3, c.right, 4) << char(c.letter);
    EXPECT_NEAR(drawn.box.maxPoint().y * 149.3, c.top, 4) << char(c.letter);
  }
  // Each call of the function gets one closed contour, with the first point repeated at the end.
  // An O has an outer and an inner one.
  size_t numOutlines = 0;
  font->draw(L'O', {}, [&](std::span<const KvGePoint2d> points) {
    ++numOutlines;
    EXPECT_TRUE(points.front() == points.back());
  });
  EXPECT_EQ(numOutlines, 2u);
}

TEST_F(Text, aCollectionContainsTheFontThatTheStyleNames) {
  const std::string collection = collectionOf({"Sans", "Sans-Bold", "SansMono"});
  const struct {
    KvFontDescriptor wanted;
    const KvChar* typeface;
    // The width tells faces of the same family apart: 1714 is the bold H and 1540 the regular one.
    // Names match regardless of case. A missing italic falls back to the regular face of the
    // family, and an unknown or empty name to the first face.
    double widthOfH;
  } cases[] = {{{L"dejavu sans mono", L"", 0}, L"DejaVu Sans Mono", 1233},
               {{L"DejaVu Sans", L"", KvFontDescriptor::kBold}, L"DejaVu Sans", 1714},
               {{L"DejaVu Sans", L"", KvFontDescriptor::kItalic}, L"DejaVu Sans", 1540},
               {{L"Another", L"", 0}, L"DejaVu Sans", 1540},
               {{}, L"DejaVu Sans", 1540}};
  for (const auto& c : cases) {
    const KvSmartPtr<KvFont> font = readAnyFont(collection, &c.wanted);
    EXPECT_EQ(font->typeface(), c.typeface) << c.widthOfH;
    EXPECT_NEAR(Drawn(*font, L'H').advance->x * 1493, c.widthOfH, 1e-6) << c.widthOfH;
  }
}

// KV_DAMAGE_ROUNDS sets the number of rounds, for longer runs.
TEST_F(Text, aDamagedTrueTypeFontIsRefusedOrDrawn) {
  const std::string whole = dejaVu();
  const char* wanted = std::getenv("KV_DAMAGE_ROUNDS");
  // The fixed seed makes every run damage the same bytes, so a failure can be repeated, and a
  // longer run begins with the rounds of a shorter one.
  std::mt19937 random(1);
  for (int round = wanted ? std::atoi(wanted) : 100; round > 0; --round) {
    std::string bytes = whole;
    for (auto n = random() % 30 + 1; n > 0; --n) { // half of the changes in the directory and the first tables
      const size_t limit = random() % 2 ? bytes.size() : 0x2000;
      bytes[random() % std::min(limit, bytes.size())] = static_cast<char>(random());
    }
    // About one round in eight also cuts the file short, possibly to nothing.
    if (random() % 8 == 0) bytes.resize(random() % bytes.size());
    KvSmartPtr<KvFont> font;
    const int result = errorCodeOf([&] { font = readAnyFont(bytes); });
    // A font may be refused by an error or by a null result without one, hence eOk among the
    // accepted codes.
    if (font.isNull())
      EXPECT_TRUE(result == eOk || result == eInvalidInput || result == eEndOfData) << result;
    else
      for (KvChar ch = L'A'; ch < L'A' + 60; ++ch)
        EXPECT_TRUE(std::isfinite(Drawn(*font, ch).advance.value_or(KvGeVector2d()).length()));
  }
}

TEST_F(Text, damagedShapesComeToAnEnd) {
  // Each of the 100 calls would start 100 more at the next level, so a limit on depth alone would
  // not end this in reasonable time.
  std::vector<int> callsItself;
  for (int i = 0; i < 100; ++i) callsItself.insert(callsItself.end(), {7, 'A'});
  EXPECT_TRUE(Drawn(*fontOf({{'A', callsItself}}), L'A').advance);
  // 255 to the power of 200 is about 10^481, beyond the range of a double, so the scale has to be
  // limited for the advance to stay finite.
  std::vector<int> grows;
  for (int i = 0; i < 200; ++i) grows.insert(grows.end(), {4, 255, 0x10});
  EXPECT_TRUE(std::isfinite(Drawn(*fontOf({{'A', grows}}), L'A').advance->length()));
  std::vector<int> arcs;
  // An octant count of 0 means a full circle. Below 20000 points for 12000 circles there are fewer
  // than two points for each, so the detail must be cut off for the character as a whole.
  for (int i = 0; i < 12000; ++i) arcs.insert(arcs.end(), {10, 2, 0});
  size_t numPoints = 0;
  fontOf({{'A', arcs}})->draw(L'A', {}, [&](auto points) { numPoints += points.size(); });
  EXPECT_LT(numPoints, 20000u) << "a short text would take seconds";
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    std::vector<int> commands(random() % 40);
    // Half of the bytes are command codes from 1 to 15. Evenly spread bytes would mostly be plain
    // vectors and would rarely reach the commands that take operands.
    for (int& byte : commands) byte = static_cast<int>(random() % 2 ? 1 + random() % 15 : random() % 256);
    EXPECT_TRUE(Drawn(*fontOf({{'A', commands}}), L'A').advance);
  }
}

TEST_F(Text, aDamagedFontFileIsRefusedOrDrawn) {
  for (const bool isUnicode : {false, true}) {
    const std::string whole = fontFileOf({{'A', {7, 0, 'B', 10, 2, 0xC4, 0}}, {'B', {13, 4, 0, 99, 0, 0}}}, isUnicode);
    // Damage starts behind the signature, so the reader always recognizes the kind of font and
    // gets as far as the counts, lengths and commands. Every shorter file must be refused, while a
    // changed byte may still leave a font that can be drawn.
    for (size_t at = whole.find('\x1A') + 1; at < whole.size(); ++at) {
      EXPECT_THROW(readFont(whole.substr(0, at)), KvError) << at;
      for (const char byte : {'\0', '\x07', '\xFF'}) {
        KvSmartPtr<KvShxFont> font;
        const int result = errorCodeOf([&] { font = readFont(std::string(whole).replace(at, 1, 1, byte)); });
        if (result == eOk)
          EXPECT_TRUE(std::isfinite(Drawn(*font, L'A').advance.value_or(KvGeVector2d()).length())) << at;
        else
          EXPECT_TRUE(result == eInvalidInput || result == eEndOfData) << at;
      }
    }
  }
}
