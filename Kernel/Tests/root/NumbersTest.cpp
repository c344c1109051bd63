/*
 * Checks how numbers are read from and written to text and how wildcard patterns match. The real
 * number tables run twice, first in the locale at hand and then while a TurkishHost exists, so
 * that a decimal comma of the host cannot leak into either direction. Whole numbers are tested at
 * the edges of their ranges, and patterns for both their meaning and their running time.
 */
#include "ErrorCode.h"
#include "HostLocale.h"
#include "KvError.h"
#include "KvNumText.h"
#include "PrintText.h"
#include <chrono>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

namespace {
void checkReals() {
  static constexpr double kLargest = std::numeric_limits<double>::max();
  // The last column counts the characters read from the start of the text, blanks included: "
  // -.05,7" gives two blanks and "-.05", so 6. An exponent without digits is left unread, so "1e"
  // uses 1. Where no number is found, the end stays at the very start, even after a blank. Values
  // too large become the largest double, not infinity.
  static const struct {
    const KvChar* text;
    double value;
    int used;
  } kRead[] = {
      {L"1.5", 1.5, 3},
      {L"  -.05,7", -0.05, 6},
      {L"1e3", 1000, 3},
      {L"5.", 5, 2},
      {L"+2.5E-1x", 0.25, 7},
      {L"1e", 1, 1},
      {L"1,5", 1, 1},
      {L"0x10", 0, 1},
      {L"inf", 0, 0},
      {L" nan", 0, 0},
      {L"", 0, 0},
      {L"-.", 0, 0},
      {L"1e999", kLargest, 5},
      {L"-1e999", -kLargest, 6},
      {L"1e-999", 0, 6},
  };
  for (const auto& c : kRead) {
    KvChar* end = nullptr;
    EXPECT_EQ(kvStrToD(c.text, &end), c.value) << KvString(c.text).toUtf8();
    EXPECT_EQ(end - c.text, c.used) << KvString(c.text).toUtf8();
  }
  // Values that are not finite are written as zero, and a negative value that rounds to zero loses
  // its sign.
  static const struct {
    double value;
    char format;
    int precision;
    const KvChar* text;
  } kWritten[] = {
      {0.5, 'f', 6, L"0.500000"},    {-1234567.891, 'f', 2, L"-1234567.89"},
      {15.5, 'e', 4, L"1.5500e+01"}, {0.1, 'g', 17, L"0.10000000000000001"},
      {-1e-9, 'f', 6, L"0.000000"},  {NAN, 'f', 1, L"0.0"},
      {-INFINITY, 'g', 6, L"0"},     {1e22, 'f', 0, L"10000000000000000000000"},
  };
  for (const auto& c : kWritten) EXPECT_EQ(kvDToStr(c.value, c.format, c.precision), c.text) << c.value;
  // The longest case: a sign, 309 digits, the point and 100 decimals make 411 characters, which
  // must come back as the same value.
  EXPECT_EQ(kvStrToD(kvDToStr(-kLargest, 'f', 100).c_str()), -kLargest);
}
} // namespace

TEST(Numbers, areReadAndWrittenAlikeUnderADecimalComma) {
  checkReals();
  const TurkishHost host;
  // Skipping comes after the first pass, so the tables are checked at least once on every machine.
  if (!host.isPresent()) GTEST_SKIP() << "localedef cannot make a Turkish locale here";
  checkReals();
}

TEST(Numbers, wholeNumbersStayInTheirLimits) {
  EXPECT_EQ(kvRoundToLong(2.5), 3);
  EXPECT_EQ(kvRoundToLong(-2.5), -3);
  // Adding 0.5 to this double gives exactly 1.0, so rounding by adding a half and cutting off
  // would return 1.
  EXPECT_EQ(kvRoundToLong(0.49999999999999994), 0);
  EXPECT_EQ(kvRoundToLong(2147483647.4), 2147483647);
  EXPECT_EQ(kvRoundToLong(-2147483648.4), std::numeric_limits<KvInt32>::min());
  // The limit applies to the rounded value. Halves go away from zero, so 2147483647.5 would become
  // 2147483648 and fails, while 2147483647.4 above still fits.
  for (double value : {2147483647.5, -2147483648.5, 1e300, static_cast<double>(NAN)})
    EXPECT_EQ(errorCodeOf([=] { kvRoundToLong(value); }), eBadConversion) << value;

  EXPECT_EQ(KvUnitsFormatterTool::toInt(L"+255", 0, 255), 255);
  EXPECT_EQ(KvUnitsFormatterTool::toInt(L"-7", -10, 0), -7);
  // The last text is 2 to the power of 64, plus 1. A 64-bit number that wraps round would hold 1
  // and seem to lie within 0 to 255.
  for (const KvChar* text :
       {L"", L"-", L" 1", L"1 ", L"256", L"-1", L"1.0", L"99999999999999999999999", L"18446744073709551617"})
    EXPECT_EQ(errorCodeOf([=] { KvUnitsFormatterTool::toInt(text, 0, 255); }), eInvalidInput)
        << KvString(text).toUtf8();
}

TEST(Patterns, matchWholeTextsWithCaseIgnored) {
  // Commas separate alternatives, except inside brackets. A tilde negates a pattern or a bracket
  // set, a backquote takes the next character literally, and a bracket that is not closed stands
  // for itself, so "a[1" matches "A[1".
  const struct {
    const KvChar *text, *pattern;
    bool matches;
  } kCases[] = {
      {L"Wall-01", L"wall*", true},
      {L"Wall-01", L"WALL.##", true},
      {L"Wall-01", L"wall-0", false},
      {L"Wall", L"w@l?", true},
      {L"W1", L"w@", false},
      {L"Wall", L"door,w*", true},
      {L"Wall", L"~w*", false},
      {L"Door", L"~w*", true},
      {L"b2", L"[a-c]#", true},
      {L"B2", L"[~a-c]#", false},
      {L"a]", L"[`]a]`]", true},
      {L"]x", L"[`]a]x", true},
      {L"a*b", L"a`*b", true},
      {L"axb", L"a`*b", false},
      {L"", L"", true},
      {L"x", L"", false},
      {L"A[1", L"a[1", true},
      {L"xA[1", L"*a[1", true},
      {L"~odd,[name]*", L"~ODD,[name]*", true},
      {L"mississippi", L"*iss*ppi", true},
      {L"\u00C9t\u00E9", L"\u00E9*", true},
      {L"a,b", L"[,]b,a[,]b", true},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(kvutWcMatchNoCase(c.text, c.pattern), c.matches)
        << KvString(c.text).toUtf8() << " / " << KvString(c.pattern).toUtf8();
}

TEST(Patterns, hostileOnesEndQuickly) {
  // The text has no "b", so the first pattern fails after a thousand stars, each with many places
  // to stand; trying all combinations would not end in practice. The second has 50000 brackets
  // without an end, where a search for the end from each one would add up. Both together get two
  // seconds.
  const KvString text(L'a', 2000);
  KvString stars, brackets;
  for (int i = 0; i < 1000; ++i) stars += L"*a";
  for (int i = 0; i < 50000; ++i) brackets += L"[,";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_FALSE(kvutWcMatchNoCase(text, stars + L"b"));
  EXPECT_FALSE(kvutWcMatchNoCase(text, brackets));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}
