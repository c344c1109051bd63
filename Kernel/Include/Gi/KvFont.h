// KvFont: draws characters as strokes. Fonts are compiled shape files (KvShxFont), or TrueType and OpenType fonts,
// whose strokes are the outlines of the letters. A font never changes, so several threads can use it.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "KvRxObjectImpl.h"
#include "KvSmartPtr.h"
#include "KvString.h"
#include <functional>
#include <optional>
#include <span>

class KvGiTextStyle;
class KvStreamBuf;
struct KvFontDescriptor;

class KvFont : public KvRxObject {
public:
  // The built-in font, for texts whose shape font is missing. It has ASCII, degree, plus-minus and diameter, each as
  // wide as a capital is high.
  static const KvFont& builtIn();
  // An installed font that has the character, regular and without serifs if possible, and always the same one. Null if
  // there is none. The files are only searched at the first call.
  static KvSmartPtr<KvFont> installedWith(KvChar ch);
  // Reads a font file of any kind. Returns null for a file of another kind. Throws eInvalidInput or eEndOfData for a
  // damaged one. A collection contains several fonts: the one that `wanted` describes is read, or else the first.
  static KvSmartPtr<KvFont> read(KvStreamBuf& file, const KvFontDescriptor* wanted = nullptr);
  static bool isTrueTypeFile(const KvString& name); // also for OpenType; only the extension counts

  // Draws a character at the origin, with capitals of height 1. Returns the position of the next character, or
  // std::nullopt if the font lacks this one. Only the code page and isVertical() of the style are used.
  using Stroke = std::function<void(std::span<const KvGePoint2d>)>;
  virtual std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const = 0;
  bool hasGlyph(KvChar ch) const;

  // --- TrueType and OpenType fonts
  virtual bool isTrueType() const { return false; }
  virtual KvString typeface() const { return {}; } // for example "DejaVu Sans"; empty for other fonts
  // The typeface of a related font that has a character, or an empty text.
  virtual KvString substituteFace(KvChar /*ch*/, int = 0) const { return {}; }
};
