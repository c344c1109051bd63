// Laying out a line of text. Drawing and measuring use the same function, so that their results agree.
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiGeometrySink.h"
#include "Gi/KvGiTextStyle.h"
#include "KvTextIterator.h"
#include <vector>

namespace {

// Returns the transform from font units to the coordinates of the text.
KvGeMatrix3d fontToTextTransform(const KvGiTextStyle& style) {
  const double right = style.isBackwards() ? -style.textSize() : style.textSize();
  KvGeMatrix3d matrix;
  matrix(0, 0) = right * style.xScale();
  matrix(0, 1) = right * std::tan(style.obliquingAngle());
  matrix(1, 1) = style.isUpsideDown() ? -style.textSize() : style.textSize();
  return matrix;
}

// Returns null for the built-in font. Its letters are too wide for texts in a missing TrueType font, so these get an
// installed one.
KvSmartPtr<KvFont> fontOf(const KvGiContext& context, const KvGiTextStyle& style) {
  const bool isMissing = style.loadedFont().isNull() && style.isTrueType();
  return isMissing ? context.fontWithCharacter(L'A', KvFont::builtIn()) : style.loadedFont();
}

// Calls `take` for every stroke, in font units, with the position of its character. Returns the end of the text.
template<class Take>
KvGeVector2d setText(const KvGiContext& context, const KvGiTextStyle& style, const KvChar* text, int length,
                     KvUInt32 flags, Take take) {
  KvGeVector2d at;
  const KvFont::Stroke stroke = [&](std::span<const KvGePoint2d> points) { take(points, at); };
  const KvSmartPtr<KvFont> installed = fontOf(context, style);
  const KvFont& font = installed.isNull() ? KvFont::builtIn() : *installed;
  KvTextIterator characters(text, length, flags & KvGiContext::kRawText);
  while (const KvChar ch = characters.nextChar()) {
    std::optional<KvGeVector2d> advance = font.draw(ch, style, stroke);
    if (!advance)
      if (const KvSmartPtr<KvFont> other = context.fontWithCharacter(ch, font); !other.isNull())
        advance = other->draw(ch, style, stroke);
    if (!advance) advance = KvFont::builtIn().draw(ch, style, stroke);
    if (!advance) advance = KvFont::builtIn().draw(L'?', style, stroke);
    const KvCharacterProperties& lines = characters.currProperties();
    for (const auto& [isOn, y] :
         {std::pair{lines.isUnderlined, -0.2}, {lines.isOverlined, 1.2}, {lines.isStruckThrough, 0.5}}) {
      const KvGePoint2d line[] = {{0, y}, {advance->x, y}};
      if (isOn && !style.isVertical()) stroke(line);
    }
    at += *advance;
  }
  return at;
}

} // namespace

KvSmartPtr<KvFont> KvGiContext::fontWithCharacter(KvChar, const KvFont&) const { return nullptr; }

void KvGiContext::drawText(KvGiGeometrySink& sink, const KvGeMatrix3d& transform, const KvGeVector3d& extrusion,
                           const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags) const {
  const KvGeMatrix3d matrix = transform * fontToTextTransform(style);
  std::vector<KvGePoint3d> line;
  setText(*this, style, text, length, flags, [&](std::span<const KvGePoint2d> points, const KvGeVector2d& at) {
    line.clear();
    for (const KvGePoint2d& point : points) line.push_back(matrix * KvGePoint3d(point + at, 0));
    sink.polylineProc(line, extrusion, -1);
  });
}

void KvGiContext::textExtentsBox(const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags,
                                 KvGePoint3d& min, KvGePoint3d& max, KvGePoint3d* end) const {
  const KvGeMatrix3d matrix = fontToTextTransform(style);
  KvGeExtents3d box;
  const KvGeVector2d last =
      setText(*this, style, text, length, flags, [&](std::span<const KvGePoint2d> points, const KvGeVector2d& at) {
        for (const KvGePoint2d& point : points) box.addPoint(matrix * KvGePoint3d(point + at, 0));
      });
  if (!box.isValidExtents()) box.addPoint(KvGePoint3d::kOrigin);
  min = box.minPoint();
  max = box.maxPoint();
  if (end) *end = matrix * KvGePoint3d(last.asPoint(), 0);
}
