// KvFont: the strokes of characters. A font never changes, so threads share it.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "KvRxObjectImpl.h"
#include <functional>
#include <optional>
#include <span>

class KvGiTextStyle;

class KvFont : public KvRxObject {
public:
  // For text whose font is missing or lacks a character: ASCII, degree, plus-minus and diameter, each as wide as a
  // capital is high. It draws a question mark for all others.
  static const KvFont& builtIn();

  // Draws a character at the origin, with capitals of height 1, and answers where the next one begins; none when the
  // font lacks it. Of the style only the code page counts, and whether it is vertical.
  using Stroke = std::function<void(std::span<const KvGePoint2d>)>;
  virtual std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const = 0;
};
