/*
 * Writes lengths and angles as text: decimal, scientific, feet and inches, fractions, degrees with
 * minutes and seconds, or bearings. formatL and formatA clamp the precision to 0 to 8 and treat
 * infinite and NaN values as 0, then choose a helper; Digits writes the decimal numbers for all of
 * them. Where a value is split into larger and smaller units, rounding is settled before the text
 * is built, so that a carry reaches the larger unit. Such a length or angle gets its minus sign
 * last, and none if it rounds to zero.
 */
#include "KvUnitsFormatter.h"

#include "KvNumText.h"
#include <algorithm>
#include <cmath>
#include <numbers>

KV_NO_CONS_DEFINE_MEMBERS(KvUnitsFormatter, KvRxObject);

namespace {

constexpr double kDegreesPerRadian = 180 / std::numbers::pi;
constexpr double kGradsPerRadian = 200 / std::numbers::pi;

// How a number is written.
struct Digits {
  int precision;
  bool hasLeadingZero, hasTrailingZeros;
  const KvChar* decSep;
  const KvChar* thousandSep = nullptr;

  KvString text(double value, char format = 'f') const;
};

void groupThousands(KvString& whole, const KvChar* separator) {
  // The minus sign is not a digit: for -123 the loop starts at 1, which is not above first, so no
  // separator follows the sign. 1234567 gets separators at 4 and then 1.
  const int first = whole.getLength() && whole.getAt(0) == L'-';
  for (int i = whole.getLength() - 3; i > first; i -= 3) whole.insert(i, separator);
}

KvString Digits::text(double value, char format) const {
  const KvString all = kvDToStr(value, format, precision);
  const int exponentAt = all.find(L'e') < 0 ? all.getLength() : all.find(L'e');
  const int pointAt = all.find(L'.') < 0 ? exponentAt : all.find(L'.');
  KvString whole = all.left(pointAt), decimals = all.mid(pointAt + 1, exponentAt - pointAt - 1);
  if (!hasTrailingZeros) decimals.trimRight(L'0');
  if (!hasLeadingZero && !decimals.isEmpty() && (whole == L"0" || whole == L"-0"))
    whole = whole.left(whole.getLength() - 1);
  if (thousandSep && *thousandSep) groupThousands(whole, thousandSep);
  if (!decimals.isEmpty()) whole = whole + (decSep ? decSep : L".") + decimals;
  return whole + all.mid(exponentAt).makeUpper();
}

KvString wholeText(double value, const KvChar* thousandSep = nullptr) {
  return Digits{0, true, true, nullptr, thousandSep}.text(value);
}

// A length as whole units and a reduced fraction.
struct Fraction {
  double whole;
  int numerator, denominator;

  Fraction(double parts, int partsPerUnit) {
    numerator = static_cast<int>(std::fmod(parts, partsPerUnit));
    whole = (parts - numerator) / partsPerUnit;
    denominator = partsPerUnit;
    // Halving reduces the fraction fully because formatL passes powers of two: 56 parts of 16 give
    // 3 and 8/16, which becomes 1/2.
    for (; numerator && numerator % 2 == 0; numerator /= 2) denominator /= 2;
  }
  KvString text(bool showsZero, bool isInputForm, const KvChar* thousandSep) const {
    if (!numerator) return wholeText(whole, thousandSep);
    const KvString fraction = KvString().format(L"%d/%d", numerator, denominator);
    if (whole == 0 && !showsZero) return fraction;
    return wholeText(whole, thousandSep) + (isInputForm ? L'-' : L' ') + fraction;
  }
};

// Combines the texts of feet and inches. `inches` returns the text of the inches; its argument is whether a zero before
// a fraction is shown.
template<class InchesText>
KvString feetAndInches(double feet, bool hasInches, int dimzin, bool isInputForm, bool trailingMarks,
                       const KvChar* thousandSep, InchesText inches) {
  // 0 hides zero feet and zero inches, 1 shows both, 2 shows zero feet and 3 shows zero inches.
  // Inches are shown whenever feet are not, so the text is never empty.
  const int zeros = dimzin & 3;
  const bool showsFeet = feet > 0 || zeros == 1 || zeros == 2;
  const bool showsInches = hasInches || zeros == 1 || zeros == 3 || !showsFeet;
  KvString text;
  if (showsFeet) text = wholeText(feet, thousandSep) + L'\'';
  if (showsFeet && showsInches && !isInputForm) text += L'-';
  // After feet, a bare fraction gets its zero, as in 1'-0 1/2".
  if (showsInches) text += inches(showsFeet || zeros == 3);
  if (showsInches && trailingMarks) text += L'"';
  return text;
}

} // namespace

KvString KvUnitsFormatter::formatL(double value, LUnits units, int precision, int dimzin, int unitMode,
                                   const KvChar* decSep, const KvChar* thousandSep, bool trailingMarks) {
  precision = std::clamp(precision, 0, 8);
  if (!std::isfinite(value)) value = 0;
  const Digits digits{precision, !(dimzin & 4), !(dimzin & 8), decSep, thousandSep};
  if (units == kScientific) return digits.text(value, 'e');
  if (units != kEngineering && units != kArchitectural && units != kFractional) return digits.text(value);

  const bool isInputForm = unitMode == 1;
  const double size = std::abs(value);
  KvString text;
  bool isZero;
  if (units == kEngineering) {
    double inches = std::fmod(size, 12), feet = (size - inches) / 12;
    // Rounds by way of the text, so that the comparison sees the number to be printed: 11.999 at
    // precision 2 becomes 12, which turns into one more foot and 0 inches.
    inches = kvStrToD(kvDToStr(inches, 'f', precision));
    if (inches >= 12) inches = 0, ++feet;
    isZero = feet == 0 && inches == 0;
    text = feetAndInches(feet, inches != 0, dimzin, isInputForm, trailingMarks, thousandSep,
                         [&](bool) { return digits.text(inches); });
  } else {
    constexpr double kNoFractionsFrom = 1e12; // longer lengths are too imprecise for fractions
    // The precision is a power of two here: 4 gives sixteenths.
    const int partsPerUnit = size < kNoFractionsFrom ? 1 << precision : 1;
    const double parts = std::floor(size * partsPerUnit + 0.5);
    isZero = parts == 0;
    if (units == kFractional) {
      text = Fraction(parts, partsPerUnit).text(false, isInputForm, thousandSep);
    } else {
      // Splits the parts after rounding, so 11.99 inches in sixteenths is 192 parts, exactly one
      // foot.
      const double inchParts = std::fmod(parts, 12.0 * partsPerUnit),
                   feet = (parts - inchParts) / (12.0 * partsPerUnit);
      text = feetAndInches(feet, inchParts != 0, dimzin, isInputForm, trailingMarks, thousandSep, [&](bool showsZero) {
        return Fraction(inchParts, partsPerUnit).text(showsZero, isInputForm, nullptr);
      });
    }
  }
  return value < 0 && !isZero ? L'-' + text : text;
}

namespace {

// A positive angle in degrees, minutes and seconds, rounded to the precision.
struct DegreesMinutesSeconds {
  double degrees, minutes, seconds;
  int precision;

  DegreesMinutesSeconds(double angle, int shown) : precision(shown) {
    const int decimals = std::max(precision - 4, 0);
    // Precision 0 shows degrees, 1 and 2 add minutes, 3 and 4 add seconds, and more adds decimals
    // to the seconds: 6 gives two.
    const double partsPerDegree = precision == 0 ? 1 : precision < 3 ? 60 : 3600 * std::pow(10.0, decimals);
    // 29.99999 degrees at precision 4 are 107999.964 parts, rounded to 108000, which prints as
    // 30d0'0" rather than with 60 seconds.
    const double parts = std::floor(angle * partsPerDegree + 0.5);
    double rest = std::fmod(parts, partsPerDegree);
    degrees = (parts - rest) / partsPerDegree;
    const double partsPerMinute = partsPerDegree / 60;
    minutes = precision == 0 ? 0 : std::floor(rest / partsPerMinute);
    seconds = precision < 3 ? 0 : (rest - minutes * partsPerMinute) / (partsPerMinute / 60);
  }
  bool isZero() const { return degrees == 0 && minutes == 0 && seconds == 0; }
  KvString text(Digits digits) const {
    KvString all = wholeText(degrees) + L'd';
    if (precision >= 1) all += wholeText(minutes) + L'\'';
    // digits is a copy, so the caller's precision stays as it was.
    digits.precision = std::max(precision - 4, 0);
    if (precision >= 3) all += digits.text(seconds) + L'"';
    return all;
  }
};

// A bearing is measured from north or south towards east or west.
KvString bearingText(double angle, const Digits& digits, bool isInputForm) {
  angle = std::fmod(angle, 360);
  if (angle < 0) angle += 360;
  const bool isNorth = angle <= 180, isEast = angle < 90 || angle > 270;
  // Angles run counter-clockwise from east. 30 is 60 away from north and gives N 60d E at
  // precision 0; 200 is 70 away from south, on the west side.
  const DegreesMinutesSeconds bearing(std::abs((isNorth ? 90 : 270) - angle), digits.precision);
  if (bearing.isZero()) return isNorth ? L"N" : L"S";
  // Compared after rounding, so an angle that would print as 90 degrees from the pole becomes
  // plain E or W.
  if (bearing.degrees == 90) return isEast ? L"E" : L"W";
  const KvChar* gap = isInputForm ? L"" : L" ";
  // The parentheses join gap to a KvString first; two plain character pointers cannot be added.
  return (isNorth ? L"N" : L"S") + (gap + bearing.text(digits)) + gap + (isEast ? L"E" : L"W");
}

} // namespace

KvString KvUnitsFormatter::formatA(double radians, AUnits units, int precision, int dimazin, int unitMode,
                                   const KvChar* decSep) {
  if (!std::isfinite(radians)) radians = 0;
  const Digits digits{std::clamp(precision, 0, 8), !(dimazin & 1), !(dimazin & 2), decSep};
  const double degrees = radians * kDegreesPerRadian;
  switch (units) {
  case kGradians: return digits.text(radians * kGradsPerRadian) + L'g';
  case kRadians: return digits.text(radians) + L'r';
  case kSurveyorsUnits: return bearingText(degrees, digits, unitMode == 1);
  case kDegreesMinutesSeconds: {
    // Split without its sign, because the rounding and the remainders expect a positive angle.
    const DegreesMinutesSeconds parts(std::abs(degrees), digits.precision);
    return (degrees < 0 && !parts.isZero() ? L"-" : L"") + parts.text(digits);
  }
  default: return digits.text(degrees);
  }
}
