// Reading fonts of any kind, and the built-in font.
#include "Gi/KvFont.h"

#include "Gi/KvGiTextStyle.h"
#include "Gi/KvShxFont.h"
#include "KvTextIterator.h"
#include "KvTrueTypeFont.h"

KvSmartPtr<KvFont> KvFont::read(KvStreamBuf& file, const KvFontDescriptor* wanted) {
  const KvSmartPtr<KvFont> font = kvReadTrueTypeFont(file, wanted);
  return font.isNull() ? KvSmartPtr<KvFont>(KvShxFont::read(file)) : font;
}

bool KvFont::isTrueTypeFile(const KvString& name) {
  const KvString extension = name.right(4).makeLower();
  return extension == L".ttf" || extension == L".ttc" || extension == L".otf";
}

bool KvFont::hasGlyph(KvChar ch) const {
  return draw(ch, KvGiTextStyle(), [](std::span<const KvGePoint2d>) {}).has_value();
}

namespace {

// A point consists of two digits, x and y, and strokes are separated by spaces. Capitals extend from x = 0 to 4 and
// from y = 2 to 8.
constexpr double kBaseline = 2, kHeight = 6, kWidth = 4;
// clang-format off
constexpr const char* kAscii[] = {
    "", "2824 2322", "1817 3837", "1812 3832 0646 0444",                                     //   ! " #
    "4717061535443303 2822", "0248 0818170708 3343423233", "42161728373604031222 2244",      // $ % &
    "2827", "38161432", "18363412", "2723 0644 0446", "2723 0545", "232211", "0545",         // ' ( ) * + , -
    "2322", "0248",                                                                          // . /
    "120307183847433212", "172822 1232", "0718384746030242", "07183847463525 354443321203",  // 0 1 2 3
    "32380444", "480806364543321203", "38180703123243443505", "084812",                      // 4 5 6 7
    "15060718384746351504031232434435", "12324347381807061545",                              // 8 9
    "2625 2322", "2625 232211", "470543", "0646 0444", "074503", "07183847462524 2322",      // : ; < = > ?
    "343616144447381807031242",                                                              // @
    "0204284442 0444", "02083847463505 3544433202", "4738180703123243", "02083847433202",    // A B C D
    "48080242 0535", "480802 0535", "47381807031232434525", "0802 4842 0545",                // E F G H
    "1838 2822 1232", "4843321203", "0802 4804 1542", "080242", "0208254842", "02084248",    // I J K L M N
    "120307183847433212", "02083847463505", "120307183847433212 2442", "02083847463505 2542", // O P Q R
    "473818070615354443321203", "0848 2822", "080312324348", "082248", "0812253248",         // S T U V W
    "0842 0248", "082548 2522", "08480242",                                                  // X Y Z
    "38181232", "0842", "18383212", "162836", "0141", "1827",                                // [ \ ] ^ _ `
    "16364542 441403123243", "0802 0516364543321203", "4536160503123243",                    // a b c
    "4842 4536160503123243", "04444536160503123243", "48382722 1636",                        // d e f
    "4641301001 4536160503123243", "0802 0516364542", "2622 2827", "36312010 3837",          // g h i j
    "0802 3603 1442", "18282332", "0602 05162522 25364542", "0602 0516364542",               // k l m n
    "120305163645433212", "0600 0516364543321203", "4640 4536160503123243", "0602 05163645", // o p q r
    "4616051434433202", "28233242 1636", "0603123243 4642", "062246", "0612243246",          // s t u v w
    "0642 0246", "0622 461000", "06460242",                                                  // x y z
    "38272615242332", "2820", "18272635242312", "05163445"};                                 // { | } ~
// clang-format on
static_assert(std::size(kAscii) == '~' - ' ' + 1);

const char* strokesOf(KvChar ch) { // null if the font lacks the character
  if (ch >= L' ' && ch <= L'~') return kAscii[ch - L' '];
  if (ch < L' ') return strokesOf(L'?'); // no font has control characters
  switch (ch) {
  case 0xA0: return "";
  case KvTextIterator::kDegree: return "2817263728";
  case KvTextIterator::kPlusMinus: return "2824 0646 0343";
  case KvTextIterator::kDiameter: return "130406173746443313 0248";
  default: return nullptr;
  }
}

class BuiltInFont : public KvStaticRxObject<KvFont> {
  std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const override {
    const char* const strokes = strokesOf(ch);
    if (!strokes) return std::nullopt;
    // Vertical text hangs from its position, each character centred below the one before.
    const KvGeVector2d origin =
        style.isVertical() ? KvGeVector2d(kWidth / 2, kBaseline + kHeight) : KvGeVector2d(0, kBaseline);
    for (const char* p = strokes; *p; p += *p == ' ') {
      KvGePoint2d points[16];
      size_t count = 0;
      for (; *p > ' '; p += 2) points[count++] = ((KvGeVector2d(p[0] - '0', p[1] - '0') - origin) / kHeight).asPoint();
      stroke({points, count});
    }
    return style.isVertical() ? KvGeVector2d(0, -1.5) : KvGeVector2d(1, 0);
  }
};

} // namespace

const KvFont& KvFont::builtIn() {
  static const BuiltInFont font;
  return font;
}
