/*
 * Checks how a colour's 32-bit word, its index and its RGB value correspond, and how transparency
 * is limited when set. The top byte of a colour word is the method and decides how the lower bits
 * are read: as an index, as RGB, or not at all. The tests cover the index table, the search for
 * the nearest index, special indexes that share a meaning with a method, and palettes for dark and
 * light backgrounds.
 */
#include "KvAssert.h"
#include "KvCmEntityColor.h"
#include "KvCmTransparency.h"
#include <cmath>
#include <gtest/gtest.h>

using Color = KvCmEntityColor;

TEST(EntityColor, tableOfIndexes) {
  const struct {
    KvUInt8 index;
    KvUInt32 rgb;
  } cases[] = {{0, 0},          {1, 0xFF0000},   {4, 0x00FFFF},  {8, 0x808080},   {9, 0xC0C0C0},
               {10, 0xFF0000},  {11, 0xFFAAAA},  {20, 0xFF3F00}, {21, 0xFFBFAA},  {30, 0xFF7F00},
               {50, 0xFFFF00},  {60, 0xBFFF00},  {90, 0x00FF00}, {130, 0x00FFFF}, {170, 0x0000FF},
               {210, 0xFF00FF}, {240, 0xFF003F}, {18, 0x4F0000}, {250, 0x333333}, {255, 0xFFFFFF}};
  // The index is an 8-bit type, which a stream would print as a character; int shows its number.
  for (const auto& c : cases) EXPECT_EQ(Color::lookUpRGB(c.index), c.rgb) << int{c.index};
}

// Black gives 18, not 0, although entry 0 is black too. By squared distance 4F0000 is nearer than
// the grey 333333 of 250: 79 * 79 = 6241 against 3 * 51 * 51 = 7803. White gives 7, not 255.
TEST(EntityColor, nearestIndex) {
  const struct {
    KvUInt8 r, g, b, index;
  } cases[] = {{255, 0, 0, 1},     {0, 0, 0, 18},    {255, 255, 255, 7},
               {128, 128, 128, 8}, {254, 64, 1, 20}, {80, 80, 80, 251}};
  for (const auto& c : cases) EXPECT_EQ(Color::lookUpACI(c.r, c.g, c.b), c.index) << int{c.index};
}

// Indexes 0, 256 and 257 are stored as methods of their own, the others as C3 with the index in
// the low bits: 300 is 0x12C and gives C300012C.
TEST(EntityColor, indexesAndMethodsMeanTheSame) {
  const struct {
    KvUInt16 index;
    KvUInt32 word;
    bool byLayer, byBlock, byACI, foreground, none;
  } cases[] = {{0, 0xC1000000, 0, 1, 0, 0, 0}, {256, 0xC0000000, 1, 0, 0, 0, 0}, {257, 0xC8000000, 0, 0, 0, 0, 1},
               {7, 0xC3000007, 0, 0, 1, 1, 0}, {30, 0xC300001E, 0, 0, 1, 0, 0},  {300, 0xC300012C, 0, 0, 1, 0, 0}};
  for (const auto& c : cases) {
    Color color;
    color.setColorIndex(c.index);
    EXPECT_EQ(color.color(), c.word);
    EXPECT_EQ(color.colorIndex(), c.index);
    EXPECT_EQ(std::tuple(color.isByLayer(), color.isByBlock(), color.isByACI(), color.isForeground(), color.isNone()),
              std::tuple(c.byLayer, c.byBlock, c.byACI, c.foreground, c.none));
  }
  // The reverse direction: a C3 word that holds one of the three special indexes must be
  // recognized like the method itself.
  EXPECT_TRUE(Color::isByLayer(0xC3000100) && Color::isByBlock(0xC3000000) && Color::isNone(0xC3000101));
  EXPECT_EQ(Color::colorIndex(0xC5000000), 7);
}

TEST(EntityColor, valuesFollowTheMethod) {
  Color color(1, 2, 3);
  color.setColorMethod(Color::kByColor);
  EXPECT_EQ(color.color(), 0xC2010203u);
  // Changing the method discards the old RGB value, which would otherwise be read as an index.
  color.setColorMethod(Color::kByACI);
  EXPECT_EQ(color.color(), 0xC3000000u);
  color.setColorIndex(21);
  EXPECT_EQ(std::tuple(color.red(), color.green(), color.blue()), std::tuple(255, 191, 170));
  color.setColor(0xC300FFFF); // an invalid index
  EXPECT_EQ(color.red(), 0);
  color.setColor(0xC4FFFFFF);
  EXPECT_EQ(color.green(), 0);
  // Reading components as 0 must not alter the stored word.
  EXPECT_EQ(color.color(), 0xC4FFFFFFu);

  static std::string report;
  const KvAssertFunc old = kvSetAssertFunc([](const char* text, const char*, int, const char*) { report = text; });
  // An RGB colour still answers with its nearest index, but reports an assertion as well.
  EXPECT_EQ(Color(254, 1, 1).colorIndex(), 1);
  kvSetAssertFunc(old);
  EXPECT_EQ(report, "colorMethod(pRGBM) != kByColor");
}

// A palette entry has red in its lowest byte, so index 30, FF7F00 in the table, appears as 007FFF.
// Entry 0 follows the background and entry 7 contrasts with it, so the two swap between the dark
// and the light palette.
TEST(EntityColor, palettesSuitTheirBackground) {
  const KvUInt32 *dark = kvcmAcadPalette(0x7F7F7F), *light = kvcmAcadPalette(0x008000);
  EXPECT_EQ(std::tuple(dark[0], dark[7], dark[1], dark[30]), std::tuple(0u, 0xFFFFFFu, 0x0000FFu, 0x007FFFu));
  EXPECT_EQ(std::tuple(light[0], light[7], light[255]), std::tuple(0xFFFFFFu, 0u, 0xFFFFFFu));
  EXPECT_EQ(kvcmAcadPlotPalette()[7], 0u);
}

TEST(Transparency, keepsToItsLimits) {
  KvCmTransparency value;
  EXPECT_TRUE(value.isByLayer());
  EXPECT_EQ(value.alpha(), 255);
  const struct {
    double part;
    KvUInt32 word;
  } cases[] = {{-1, 0x02000000}, {0.5, 0x0200007F}, {1, 0x020000FF}, {7, 0x020000FF}, {NAN, 0x02000000}};
  for (const auto& c : cases) {
    value.setAlphaPercent(c.part);
    EXPECT_EQ(value.storedWord(), c.word) << c.part;
  }
  value.setStoredWord(0x03000010);
  EXPECT_TRUE(value.isInvalid());
  // With an invalid method the low byte, here 10, is ignored and the value counts as opaque.
  EXPECT_EQ(value.alphaPercent(), 1.0);
}
