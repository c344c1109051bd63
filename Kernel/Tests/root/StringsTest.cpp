/*
 * Checks comparing, changing and converting strings. The comparison table runs in the locale at
 * hand, in "C" and while a TurkishHost exists, since the order of names must not depend on the
 * machine. The other tests cover copies that share their text, constant strings, and the way to
 * UTF-8 and UTF-16 and back, with broken input included.
 */
#include "HostLocale.h"
#include "KvError.h"
#include "KvString.h"
#include "PrintText.h"
#include <gtest/gtest.h>

namespace {
// Comparisons promise no more than a sign, so results are reduced to -1, 0 or 1.
int sign(int value) { return (value > 0) - (value < 0); }

void checkComparison() {
  // Ignoring case compares capitals: "_" stands after "B" but before "b", so "a_" against "aB"
  // gives 1. The dotless i differs from "I" even in Turkish. Characters are ordered by code point,
  // which puts U+1F600 after U+FFFF, although its first UTF-16 unit is smaller.
  static const struct {
    const KvChar *a, *b;
    int exact, caseIgnored;
  } kCases[] = {
      {L"", L"", 0, 0},
      {L"", L"a", -1, -1},
      {L"Layer1", L"LAYER1", 1, 0},
      {L"title", L"TITLE", 1, 0},
      {L"abc", L"ab", 1, 1},
      {L"\u00C9", L"\u00E9", -1, 0},
      {L"\u042F", L"\u044F", -1, 0},
      {L"YAZI", L"yaz\u0131", -1, -1},
      {L"Z", L"a", -1, 1},
      {L"a_", L"aB", 1, 1},
      {L"\u00E9", L"z", 1, 1},
      {L"\U0001F600", L"\uFFFF", 1, 1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(KvString(c.a).toUtf8() + " and " + KvString(c.b).toUtf8());
    EXPECT_EQ(sign(KvString(c.a).compare(c.b)), c.exact);
    EXPECT_EQ(sign(KvString(c.b).compare(c.a)), -c.exact);
    EXPECT_EQ(sign(KvString(c.a).iCompare(c.b)), c.caseIgnored);
    // The arguments are swapped, so this is true exactly when the first text is the greater one.
    EXPECT_EQ(KvString::lessnocase()(c.b, c.a), c.caseIgnored > 0);
  }
}
} // namespace

TEST(Strings, compareAlikeWhateverTheLocaleOfTheHost) {
  checkComparison();
  std::setlocale(LC_ALL, "C");
  checkComparison();
  const TurkishHost host;
  if (!host.isPresent()) GTEST_SKIP() << "localedef cannot make a Turkish locale here";
  checkComparison();
  EXPECT_EQ(KvString().format(L"%g %ls", 1.5, L"\u00E9"), L"1.5 \u00E9");
}

TEST(Strings, compareByTheirTextsInsidePairs) {
  const KvString a = L"a", b = L"b";
  EXPECT_TRUE(std::pair(a, 1) < std::pair(b, 0));
  // The texts are equal but separate objects, so the numbers have to decide; comparing addresses
  // would fail in one of the two directions.
  EXPECT_TRUE(std::pair(a, 0) < std::pair(KvString(L"a"), 1) && std::pair(KvString(L"a"), 0) < std::pair(a, 1));
}

TEST(Strings, aCopyKeepsItsTextWhenTheOtherChanges) {
  KvString text = L"one two two";
  const KvString copy = text;
  EXPECT_EQ(text.replace(L"two", L"three"), 2);
  EXPECT_EQ(text, L"one three three");
  // Appends the string to itself, so the source must stay readable while the target grows.
  text += text;
  text.makeUpper().setAt(3, L'_');
  text.insert(0, L">");
  // Starts at index 4, the underscore set above. The text has 31 characters, so 27 are left and
  // the count of 100 is cut down to that.
  text.deleteChars(4, 100);
  EXPECT_EQ(text, L">ONE");
  EXPECT_EQ(text.mid(1).remove(L'N'), 1);
  EXPECT_EQ(KvString(L"  x ").trimLeft().trimRight(), L"x");
  EXPECT_EQ(KvString(L"a.b.c").reverseFind(L'.'), 3);
  EXPECT_EQ(copy, L"one two two");
  // The text ends at the null character even if the given length goes beyond it.
  EXPECT_EQ(KvString(L"ab\0cd", 5).getLength(), 2);
  EXPECT_THROW(copy.getAt(copy.getLength()), KvError_InvalidIndex);
}

TEST(Strings, constantTextsStandWhereverTextsAreExpected) {
  static constexpr KvConstString kName(L"Standard");
  KvString text = kName;
  EXPECT_TRUE(text == kName && kName == text && kName != L"standard");
  text += kName;
  EXPECT_EQ(text + kName, kName + L"Standard" + kName);
}

TEST(Strings, unicodeTextsSurviveTheWayOutAndBack) {
  const KvString text = L"plain \u00E9\u042F\u4E2D \U0001F600\U0010FFFF";
  EXPECT_EQ(KvString::fromUtf8(text.toUtf8()), text);
  const std::u16string units = text.toUtf16();
  // The last two characters lie beyond U+FFFF. Each takes two UTF-16 units but counts as one in
  // getLength, hence the 2.
  EXPECT_EQ(static_cast<int>(units.size()), text.getLength() + 2);
  EXPECT_EQ(text.utf16Length(), text.getLength() + 2);
  EXPECT_EQ(KvString::fromUtf16(units.data(), units.size()), text);

  // Surrogates without a partner are kept as they are, so this way out and back loses nothing.
  const char16_t lone[] = {u'a', 0xDC00, 0xD83D, u'b', 0xD83D};
  EXPECT_EQ(KvString::fromUtf16(lone, 5).toUtf16(), std::u16string(lone, 5));
  // C0, 80 and FF are replaced one by one, the cut-off sequence E4 B8 as a whole, which makes four
  // marks before " b"; F5 adds one at the end.
  EXPECT_EQ(KvString::fromUtf8("a\xC0\x80\xFF\xE4\xB8 b\xF5"), L"a\uFFFD\uFFFD\uFFFD\uFFFD b\uFFFD");
}
