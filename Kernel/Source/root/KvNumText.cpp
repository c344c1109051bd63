/*
 * Converts numbers to text and back, independently of the application's locale, and splits text at
 * spaces. To read a real number, its end is first found by hand, and then a narrow copy of just
 * that range is converted. Reals that are too large are clamped, whereas the conversions to
 * integers throw.
 */
#include "KvNumText.h"

#include "KvCaseMapping.h"
#include "KvError.h"
#include "KvPrivateLocale.h"
#include "KvTextScratch.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace {

const KvChar* skipDigits(const KvChar* p) {
  while (kvIsDigit(*p)) ++p;
  return p;
}

const KvChar* skipSign(const KvChar* p) { return *p == L'-' || *p == L'+' ? p + 1 : p; }

// Returns the end of the number at `p`, or null if there is none.
const KvChar* endOfReal(const KvChar* p) {
  const KvChar* const whole = skipSign(p);
  p = skipDigits(whole);
  // One digit on either side of the point is enough: "5." and ".5" are numbers, "." and "-" are
  // not.
  bool hasDigits = p != whole;
  if (*p == L'.') {
    const KvChar* const end = skipDigits(p + 1);
    hasDigits |= end != p + 1;
    p = end;
  }
  if (!hasDigits) return nullptr;
  // An exponent only counts if it has a digit: in "2e+" the number ends before the "e".
  if (*p == L'e' || *p == L'E')
    if (const KvChar* exponent = skipSign(p + 1); kvIsDigit(*exponent)) p = skipDigits(exponent);
  return p;
}

} // namespace

double kvStrToD(const KvChar* text, KvChar** end) {
  // Set before anything is skipped, so that without a number the caller gets back the very start,
  // including the spaces.
  if (end) *end = const_cast<KvChar*>(text);
  if (!text) return 0;
  while (kvIsSpace(*text)) ++text;
  const KvChar* const textEnd = endOfReal(text);
  if (!textEnd) return 0;
  if (end) *end = const_cast<KvChar*>(textEnd);

  // std::from_chars takes a minus sign, but no plus sign.
  if (*text == L'+') ++text;
  const size_t length = static_cast<size_t>(textEnd - text);
  KvTextScratch<char> scratch(length + 1);
  char* const narrow = scratch.get();
  std::transform(text, textEnd, narrow, [](KvChar ch) { return static_cast<char>(ch); });
  narrow[length] = 0;
  double value = 0;
  if (std::from_chars(narrow, narrow + length, value).ec == std::errc()) return value;
  // For "1e999" strtod_l returns infinity, which the clamp turns into the largest finite value.
  constexpr double kLargest = std::numeric_limits<double>::max();
  // The value is out of range: too large, or almost 0.
  return std::clamp(strtod_l(narrow, nullptr, kvPrivateLocale()), -kLargest, kLargest);
}

KvString kvDToStr(double value, char format, int precision, int) {
  if (!std::isfinite(value)) value = 0;
  const std::chars_format style = format == 'e'   ? std::chars_format::scientific
                                  : format == 'g' ? std::chars_format::general
                                                  : std::chars_format::fixed;
  // The longest result is 309 + 1 + 1 + 100 = 411 characters, so std::to_chars cannot run out of
  // room and its error code is not needed.
  char buffer[512]; // 309 digits, point, sign and decimals
  const char* text = buffer;
  const char* const end = std::to_chars(buffer, std::end(buffer), value, style, std::clamp(precision, 0, 100)).ptr;
  const char* const mantissaEnd = std::find(text, end, 'e');
  // A small negative value can round to zero: -0.001 with two decimals becomes "-0.00", which must
  // lose its sign.
  const bool isZero = std::none_of(text, mantissaEnd, [](char ch) { return ch >= '1' && ch <= '9'; });
  if (isZero && *text == '-') ++text;
  return KvString(text, static_cast<int>(end - text), kCpAscii);
}

KvInt32 kvRoundToLong(double value) {
  const double rounded = std::round(value);
  // Written as a negation so that NaN, which fails both comparisons, throws too. The cast would be
  // undefined for such values.
  if (!(rounded <= 2147483647.0 && rounded >= -2147483648.0)) throw KvError(eBadConversion);
  return static_cast<KvInt32>(rounded);
}

int KvUnitsFormatterTool::toInt(const KvString& text, int min, int max) {
  const KvChar* const digits = skipSign(text.c_str());
  KvInt64 value = 0;
  const KvChar* p = digits;
  // Stops as soon as the value exceeds an int, so the 64 bits cannot overflow. A digit left over
  // then makes *p nonzero and the text is refused. "-2147483648" still passes, as its last digit
  // ends the loop.
  for (; kvIsDigit(*p) && value <= std::numeric_limits<int>::max(); ++p) value = value * 10 + (*p - L'0');
  if (text.c_str()[0] == L'-') value = -value;
  if (p == digits || *p || value < min || value > max) throw KvError(eInvalidInput);
  return static_cast<int>(value);
}

std::vector<KvString> kvSplitWords(const KvString& text) {
  std::vector<KvString> words;
  for (int from = 0, to; from < text.getLength(); from = to + 1) {
    if ((to = text.find(L' ', from)) < 0) to = text.getLength();
    // Neighbouring spaces give an empty range, which is not a word.
    if (to > from) words.push_back(text.mid(from, to - from));
  }
  return words;
}
