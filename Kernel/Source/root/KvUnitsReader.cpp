/*
 * Parses lengths and angles, recognizing the format from the marks in the text itself. UnitsText
 * moves one cursor forward through its copy of the text, and the helpers take numbers and marks
 * from it in turn. unformatL counts a foot as 12, and unformatA_unnorm returns radians. A part
 * that does not fit throws, and finish turns down leftover text, so a returned value accounts for
 * the whole input.
 */
#include "KvCaseMapping.h"
#include "KvError.h"
#include "KvNumText.h"
#include "KvUnitsFormatter.h"
#include <cmath>
#include <numbers>

// Reading lengths and angles in all formats of KvUnitsFormatter, whatever the units are set to.

namespace {

// Reads a text part by part. Throws eInvalidInput for anything unexpected.
class UnitsText {
public:
  explicit UnitsText(const KvString& text) : m_text(text), m_next(m_text.c_str()) { skipSpaces(); }

  void skipSpaces() {
    while (kvIsSpace(*m_next)) ++m_next;
  }
  bool take(KvChar ch) { // ignores case
    if (kvToUpper(*m_next) != kvToUpper(ch)) return false;
    ++m_next;
    return true;
  }
  double sign() { return take(L'-') ? -1 : (take(L'+'), 1); }
  bool isAtNumber() const { return kvIsDigit(*m_next) || (*m_next == L'.' && kvIsDigit(m_next[1])); }
  bool isAtEnd() {
    skipSpaces();
    return !*m_next;
  }
  double number() {
    // Checked before kvStrToD, so an empty text or a second sign fails here.
    if (!isAtNumber()) fail();
    KvChar* end;
    const double value = kvStrToD(m_next, &end);
    m_next = end;
    return value;
  }
  double wholeNumber() {
    const KvChar* const start = m_next;
    const double value = number();
    // Turns down a decimal point or an exponent, so 1.5/2 is not a fraction.
    for (const KvChar* p = start; p < m_next; ++p)
      if (!kvIsDigit(*p)) fail();
    return value;
  }
  // "3", "3.5", "1/2", "3 1/2" or "3-1/2"
  double mixedNumber() {
    const KvChar* const start = m_next;
    const double whole = number();
    if (*m_next == L'/') {
      // The number just read was the numerator, so fraction reads it again as a whole number.
      m_next = start;
      return fraction();
    }
    // The digit is required so that a space at the end is left for finish. Once past this test a
    // fraction must follow: "3 1/2" gives 3.5, but "3 5" throws.
    if ((*m_next == L' ' || *m_next == L'-') && kvIsDigit(m_next[1])) {
      ++m_next;
      return whole + fraction();
    }
    return whole;
  }
  double finish(double value) { // throws if anything follows
    if (!isAtEnd() || !std::isfinite(value)) fail();
    return value;
  }
  [[noreturn]] static void fail() { throw KvError(eInvalidInput); }

private:
  double fraction() {
    const double numerator = wholeNumber();
    if (!take(L'/')) fail();
    const double denominator = wholeNumber();
    if (denominator == 0) fail();
    return numerator / denominator;
  }

  // Has to stay declared before m_next, which the constructor points into it.
  const KvString m_text;
  const KvChar* m_next;
};

// "45", "45d", "45d30'", "45d30'15.5\"", "50g", "0.7854r": radians
double unsignedAngle(UnitsText& text) {
  constexpr double kDegree = std::numbers::pi / 180;
  double value = text.number();
  if (text.take(L'g')) return value * std::numbers::pi / 200;
  if (text.take(L'r')) return value;
  if (text.take(L'd') || text.take(L'\u00B0')) {
    if (!text.isAtNumber()) return value * kDegree;
    const double part = text.number();
    // Seconds may follow the degrees directly, without minutes.
    if (text.take(L'"')) return (value + part / 3600) * kDegree;
    if (!text.take(L'\'')) text.fail();
    value += part / 60;
  } else if (text.take(L'\'')) {
    value /= 60;
  } else {
    if (text.take(L'"')) value /= 3600;
    return value * kDegree;
  }
  // Seconds after minutes: 45d30'15.5" has reached 45.5 degrees here and gains 15.5 / 3600.
  if (text.isAtNumber()) {
    value += text.number() / 3600;
    if (!text.take(L'"')) text.fail();
  }
  return value * kDegree;
}

// "N", "N 45d0'0\" E": returns the angle from east, counter-clockwise. The first letter has already been read.
double bearing(UnitsText& text, bool isNorth) {
  constexpr double kQuarter = std::numbers::pi / 2;
  const double pole = isNorth ? kQuarter : 3 * kQuarter;
  if (text.isAtEnd()) return pole;
  const double angle = unsignedAngle(text);
  // The small tolerance lets 90 degrees through when its conversion to radians rounds slightly
  // above a quarter turn.
  if (angle > kQuarter * (1 + 1e-12)) text.fail();
  text.skipSpaces();
  const bool isEast = text.take(L'E');
  if (!isEast && !text.take(L'W')) text.fail();
  // N 45d E gives 90 - 45 = 45 degrees, and S 45d E gives 270 + 45 = 315, both in radians.
  return pole + (isEast == isNorth ? -angle : angle);
}

} // namespace

double KvUnitsFormatter::unformatL(const KvString& source) {
  UnitsText text(source);
  const double sign = text.sign();
  double value = text.mixedNumber();
  if (text.take(L'\'')) {
    value *= 12;
    const bool hasDash = text.take(L'-');
    // 6' is complete and gives 72, but 6'- still needs inches and throws in mixedNumber. 6'-2 1/2"
    // gives 72 + 2.5 = 74.5.
    if (!hasDash && text.isAtEnd()) return text.finish(sign * value);
    value += text.mixedNumber();
  }
  text.take(L'"');
  return text.finish(sign * value);
}

double KvUnitsFormatter::unformatA_unnorm(const KvString& source, bool) {
  UnitsText text(source);
  if (text.take(L'N')) return text.finish(bearing(text, true));
  if (text.take(L'S')) return text.finish(bearing(text, false));
  if (text.take(L'E')) return text.finish(0);
  if (text.take(L'W')) return text.finish(std::numbers::pi);
  const double sign = text.sign();
  // The angle is not reduced to one turn: 450 gives 2.5 times pi.
  return text.finish(sign * unsignedAngle(text));
}
