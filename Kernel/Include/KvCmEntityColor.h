// KvCmEntityColor: a colour, packed into one 32-bit word as files store it. The top byte is the colour method, the rest
// the value. Each operation exists as a member and as a static function that takes a packed word.
#pragma once

#include "KvTypes.h"
#include <array>

class KvCmEntityColor {
public:
  enum ColorMethod : KvUInt8 { // files may also hold 196, 198 and 199: they are kept and have no components
    kByLayer = 192,
    kByBlock = 193,
    kByColor = 194, // red, green and blue in bits 16 to 23, 8 to 15 and 0 to 7
    kByACI = 195,   // colour index in the low 16 bits
    kForeground = 197,
    kNone = 200
  };
  enum ACIcolorIndex : KvUInt16 { kACIbyBlock = 0, kACIforeground = 7, kACIbyLayer = 256, kACInone = 257 };

  KvCmEntityColor() : KvCmEntityColor(kByColor) {} // black
  explicit KvCmEntityColor(ColorMethod method) : m_RGBM(KvUInt32{method} << 24) {}
  KvCmEntityColor(KvUInt8 red, KvUInt8 green, KvUInt8 blue) { setRGB(red, green, blue); }
  bool operator==(const KvCmEntityColor&) const = default;

  // --- the packed word. Invalid values are accepted, so that an audit can find them.
  KvUInt32 color() const { return m_RGBM; }
  void setColor(KvUInt32 word) { m_RGBM = word; }

  // --- colour method
  ColorMethod colorMethod() const { return colorMethod(m_RGBM); }
  void setColorMethod(ColorMethod method) { setColorMethod(&m_RGBM, method); } // a new method resets the value
  bool isByLayer() const { return isByLayer(m_RGBM); }
  bool isByBlock() const { return isByBlock(m_RGBM); }
  bool isByColor() const { return isByColor(m_RGBM); }
  bool isByACI() const { return isByACI(m_RGBM); }
  bool isForeground() const { return isForeground(m_RGBM); }
  bool isNone() const { return isNone(m_RGBM); }

  static ColorMethod colorMethod(KvUInt32 word) { return static_cast<ColorMethod>(word >> 24); }
  static void setColorMethod(KvUInt32* word, ColorMethod method);
  static bool isByLayer(KvUInt32 word) { return isGivenAs(word, kByLayer, kACIbyLayer); }
  static bool isByBlock(KvUInt32 word) { return isGivenAs(word, kByBlock, kACIbyBlock); }
  static bool isByColor(KvUInt32 word) { return colorMethod(word) == kByColor; }
  static bool isByACI(KvUInt32 word) { return colorMethod(word) == kByACI; }
  static bool isForeground(KvUInt32 word) { return isGivenAs(word, kForeground, kACIforeground); }
  static bool isNone(KvUInt32 word) { return isGivenAs(word, kNone, kACInone); }

  // --- colour index: a colour from 1 to 255, or one of ACIcolorIndex
  KvUInt16 colorIndex() const { return colorIndex(m_RGBM); }
  void setColorIndex(KvUInt16 index) { setColorIndex(&m_RGBM, index); }
  static KvUInt16 colorIndex(KvUInt32 word); // RGB colours: an assertion, and the nearest index
  static void setColorIndex(KvUInt32* word, KvUInt16 index);

  // --- components, for an indexed colour those of its index; 0 for all other methods
  KvUInt8 red() const { return red(m_RGBM); }
  KvUInt8 green() const { return green(m_RGBM); }
  KvUInt8 blue() const { return blue(m_RGBM); }
  void setRGB(KvUInt8 red, KvUInt8 green, KvUInt8 blue) { setRGB(&m_RGBM, red, green, blue); }
  static KvUInt8 red(KvUInt32 word) { return component(word, 0); }
  static KvUInt8 green(KvUInt32 word) { return component(word, 1); }
  static KvUInt8 blue(KvUInt32 word) { return component(word, 2); }
  static void setRGB(KvUInt32* word, KvUInt8 red, KvUInt8 green, KvUInt8 blue);

  // --- the table of colour indexes
  using LookUpTable = std::array<std::array<KvUInt8, 3>, 256>;
  static const LookUpTable mLUT;                                      // red, green, blue of every index
  static KvUInt8 lookUpACI(KvUInt8 red, KvUInt8 green, KvUInt8 blue); // nearest index, 1 to 255; the lowest of several
  static KvUInt32 lookUpRGB(KvUInt8 index);                           // 0xRRGGBB

private:
  static bool isGivenAs(KvUInt32 word, ColorMethod method, ACIcolorIndex index) {
    return colorMethod(word) == method || (isByACI(word) && (word & 0xFFFF) == index);
  }
  static KvUInt8 component(KvUInt32 word, int which);

  KvUInt32 m_RGBM;
};

// The 256 device colours, with red in the lowest byte, for a dark or a light background colour. Entry 0 is the
// background, black or white, and entry 7 the opposite. The tables are constant: copy one to set another colour in
// entry 0.
const KvUInt32* kvcmAcadPalette(KvUInt32 background);
const KvUInt32* kvcmAcadPlotPalette(); // for white paper
