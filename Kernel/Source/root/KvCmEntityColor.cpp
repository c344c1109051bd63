/*
 * Packs an entity colour into one 32-bit word and translates between colour indexes and RGB. The
 * top byte of the word holds the method; the bits below hold either red, green and blue or an
 * index. The 256 colours are computed at compile time, and both display palettes derive from that
 * same table, so a change to it alters lookups and palettes alike.
 */
#include "KvCmEntityColor.h"

#include "KvAssert.h"

namespace {

using Rgb = std::array<KvUInt8, 3>;

// Read at 8 minus the distance between hues: distances 5, 6 and 7 give 191, 127 and 63.
constexpr int kComponentSteps[] = {0, 63, 127, 191, 255};

// A component (0 red, 1 green, 2 blue) of a pure colour. There are 24 hues, four to each sixth of the colour circle,
// from red through green to blue.
constexpr int hueComponent(int hue, int component) {
  // Hue 1 is 1 step from red, 7 from green and 9 from blue, which gives 255, 63, 0.
  const int turned = (hue + 24 - 8 * component) % 24; // 0: the hue of the component itself
  const int distance = turned <= 12 ? turned : 24 - turned;
  if (distance <= 4) return 255;
  return distance >= 8 ? 0 : kComponentSteps[8 - distance];
}

// Hue 1 with shade 1 has high 255 and low 170, so its green is 170 + 85 * 63 / 255 = 191 and the
// colour is 255, 191, 170.
constexpr Rgb shadeOfHue(int hue, int shade) {
  constexpr int kBrightness[] = {255, 189, 129, 104, 79};
  const int high = kBrightness[shade / 2];
  const int low = shade % 2 ? (4 * high + 3) / 6 : 0; // odd shades are paler: two thirds of the brightness, rounded
  Rgb rgb{};
  for (int i = 0; i < 3; ++i) rgb[i] = static_cast<KvUInt8>(low + (high - low) * hueComponent(hue, i) / 255);
  return rgb;
}

constexpr KvCmEntityColor::LookUpTable makeLookUpTable() {
  constexpr Rgb kFirst[] = {{0, 0, 0},   {255, 0, 0},   {255, 255, 0},   {0, 255, 0},     {0, 255, 255},
                            {0, 0, 255}, {255, 0, 255}, {255, 255, 255}, {128, 128, 128}, {192, 192, 192}};
  constexpr KvUInt8 kGreys[] = {51, 80, 105, 130, 190, 255};
  KvCmEntityColor::LookUpTable table{};
  for (int i = 0; i < 10; ++i) table[i] = kFirst[i];
  // The tens choose the hue and the last digit the shade: index 21 is hue 1, shade 1.
  for (int i = 10; i < 250; ++i) table[i] = shadeOfHue(i / 10 - 1, i % 10);
  for (int i = 250; i < 256; ++i) table[i] = {kGreys[i - 250], kGreys[i - 250], kGreys[i - 250]};
  return table;
}

constexpr KvCmEntityColor::LookUpTable kLookUpTable = makeLookUpTable();

using Palette = std::array<KvUInt32, 256>;

constexpr Palette makePalette(KvUInt32 background, KvUInt32 foreground) {
  Palette palette{};
  // Palette entries have red in the lowest byte, whereas colour words and lookUpRGB have blue
  // there.
  for (int i = 0; i < 256; ++i) palette[i] = kLookUpTable[i][0] | kLookUpTable[i][1] << 8 | kLookUpTable[i][2] << 16;
  palette[0] = background;
  palette[7] = foreground;
  return palette;
}

constexpr KvUInt32 kBlack = 0, kWhite = 0xFFFFFF;
constexpr Palette kPaletteOnDark = makePalette(kBlack, kWhite);
constexpr Palette kPaletteOnLight = makePalette(kWhite, kBlack);

} // namespace

constinit const KvCmEntityColor::LookUpTable KvCmEntityColor::mLUT = kLookUpTable;

void KvCmEntityColor::setColorMethod(KvUInt32* word, ColorMethod method) {
  // A word that already has the method keeps its RGB value or index; otherwise the lower bits are
  // cleared, as they would mean something else under the new method.
  const bool keepsValue = colorMethod(*word) == method && (method == kByColor || method == kByACI);
  if (!keepsValue) *word = KvUInt32{method} << 24;
}

KvUInt16 KvCmEntityColor::colorIndex(KvUInt32 word) {
  switch (colorMethod(word)) {
  case kByLayer: return kACIbyLayer;
  case kByBlock: return kACIbyBlock;
  case kForeground: return kACIforeground;
  case kNone: return kACInone;
  case kByColor:
    // An RGB colour has no index of its own; after the report, the nearest one is returned.
    KvAssert("colorMethod(pRGBM) != kByColor", __FILE__, __LINE__);
    return lookUpACI(red(word), green(word), blue(word));
  default: return static_cast<KvUInt16>(word);
  }
}

void KvCmEntityColor::setColorIndex(KvUInt32* word, KvUInt16 index) {
  switch (index) {
  case kACIbyLayer: *word = KvUInt32{kByLayer} << 24; break;
  case kACIbyBlock: *word = KvUInt32{kByBlock} << 24; break;
  case kACInone: *word = KvUInt32{kNone} << 24; break;
  default: *word = KvUInt32{kByACI} << 24 | index; // also invalid indexes, which an audit reports
  }
}

KvUInt8 KvCmEntityColor::component(KvUInt32 word, int which) {
  if (isByColor(word)) return static_cast<KvUInt8>(word >> (16 - 8 * which));
  const KvUInt32 index = word & 0xFFFF;
  // Indexes from 256 on and methods without a colour of their own give 0.
  return isByACI(word) && index < mLUT.size() ? mLUT[index][which] : 0;
}

void KvCmEntityColor::setRGB(KvUInt32* word, KvUInt8 red, KvUInt8 green, KvUInt8 blue) {
  *word = KvUInt32{kByColor} << 24 | KvUInt32{red} << 16 | KvUInt32{green} << 8 | blue;
}

KvUInt8 KvCmEntityColor::lookUpACI(KvUInt8 red, KvUInt8 green, KvUInt8 blue) {
  // The start value exceeds the largest possible distance, 3 * 255 * 255, so index 1 is always
  // accepted and 0 is never returned: black gives 18, which is 79, 0, 0. Of equal distances the
  // lowest index wins, so pure red gives 1 and not 10.
  int nearest = 0, least = 3 * 256 * 256;
  for (int i = 1; i < 256 && least > 0; ++i) {
    const int r = mLUT[i][0] - red, g = mLUT[i][1] - green, b = mLUT[i][2] - blue;
    const int distance = r * r + g * g + b * b;
    if (distance < least) {
      least = distance;
      nearest = i;
    }
  }
  return static_cast<KvUInt8>(nearest);
}

KvUInt32 KvCmEntityColor::lookUpRGB(KvUInt8 index) {
  return KvUInt32{mLUT[index][0]} << 16 | KvUInt32{mLUT[index][1]} << 8 | mLUT[index][2];
}

const KvUInt32* kvcmAcadPalette(KvUInt32 background) {
  // The background only selects a palette; entry 0 is pure black or white, not the given colour.
  const bool light = background & 0x808080; // a component of 128 or more
  return (light ? kPaletteOnLight : kPaletteOnDark).data();
}

const KvUInt32* kvcmAcadPlotPalette() { return kPaletteOnLight.data(); }
