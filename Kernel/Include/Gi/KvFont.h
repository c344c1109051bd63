// KvFont: draws characters as strokes. A font never changes, so several threads can use it.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "KvRxObjectImpl.h"
#include <functional>
#include <optional>
#include <span>

class KvGiTextStyle;

class KvFont : public KvRxObject {
public:
  // The built-in font, for texts whose font is missing or lacks a character. It has ASCII, degree, plus-minus and
  // diameter, each as wide as a capital is high, and draws a question mark for all other characters.
  static const KvFont& builtIn();

  // Draws a character at the origin, with capitals of height 1. Returns the position of the next character, or
  // std::nullopt if the font lacks this one. Only the code page and isVertical() of the style are used.
  using Stroke = std::function<void(std::span<const KvGePoint2d>)>;
  virtual std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const = 0;
};
