/*
 * Checks how lengths and angles are turned into text and parsed again. Two tables fix the exact
 * spelling for each style, including carries, suppressed zeros and unknown unit codes. A further
 * test runs through the option combinations and requires the parser to recover the value, and the
 * last one lists malformed text that must throw. A change to the formatter therefore usually
 * concerns the parser as well.
 */
#include "KvError.h"
#include "KvUnitsFormatter.h"
#include "PrintText.h"
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

using F = KvUnitsFormatter;

TEST(Units, lengthsAreSpelledInEveryStyle) {
  // In dimzin, 4 drops the leading zero and 8 the trailing ones, so 12 gives -.5. The low two bits
  // govern zero feet and inches: 0 drops both, 1 keeps both, 2 keeps only feet, 3 only inches. For
  // fractions, precision is a power of two: 4 means sixteenths, so 11.999 rounds to 12 and must
  // carry into 1'.
  const struct {
    double value;
    F::LUnits units;
    int precision, dimzin, unitMode;
    const KvChar* text;
  } kCases[] = {
      {15.5, F::kScientific, 4, 0, 0, L"1.5500E+01"},
      {15.5, F::kScientific, 4, 8, 0, L"1.55E+01"},
      {15.5, F::kDecimal, 4, 0, 0, L"15.5000"},
      {-0.5, F::kDecimal, 4, 12, 0, L"-.5"},
      {-0.00001, F::kDecimal, 4, 0, 0, L"0.0000"},
      {0, F::kDecimal, 4, 12, 0, L"0"},
      {100, F::kDecimal, 0, 8, 0, L"100"},
      {1.23456789012, F::kDecimal, 99, 0, 0, L"1.23456789"},
      {15.5, F::kEngineering, 4, 0, 0, L"1'-3.5000\""},
      {15.5, F::kEngineering, 4, 8, 1, L"1'3.5\""},
      {23.99999, F::kEngineering, 2, 0, 0, L"2'"},
      {-23.99999, F::kEngineering, 2, 3, 0, L"-2'-0.00\""},
      {15.5, F::kArchitectural, 4, 0, 0, L"1'-3 1/2\""},
      {15.5, F::kArchitectural, 4, 0, 1, L"1'3-1/2\""},
      {-12.5, F::kArchitectural, 4, 0, 0, L"-1'-0 1/2\""},
      {11.999, F::kArchitectural, 4, 0, 0, L"1'"},
      {0.5, F::kArchitectural, 4, 0, 0, L"1/2\""},
      {0.5, F::kArchitectural, 4, 1, 0, L"0'-0 1/2\""},
      {6, F::kArchitectural, 4, 2, 0, L"0'-6\""},
      {12, F::kArchitectural, 4, 3, 0, L"1'-0\""},
      {0, F::kArchitectural, 4, 0, 0, L"0\""},
      {15.5, F::kFractional, 4, 0, 0, L"15 1/2"},
      {15.5, F::kFractional, 0, 0, 0, L"16"},
      {-0.0625, F::kFractional, 4, 0, 0, L"-1/16"},
      {15.5, F::LUnits(9), 4, 0, 0, L"15.5000"}, // as a damaged file may have it
  };
  for (const auto& c : kCases) {
    const KvString text = F::formatL(c.value, c.units, c.precision, c.dimzin, c.unitMode);
    EXPECT_EQ(text, c.text) << text.toUtf8() << " instead of " << KvString(c.text).toUtf8();
  }
  // The decimal separator comes first, then the thousands separator.
  EXPECT_EQ(F::formatL(-1234567.5, F::kDecimal, 2, 0, 0, L",", L"."), L"-1.234.567,50");
  // The final false leaves out the inch mark but keeps the foot mark.
  EXPECT_EQ(F::formatL(15.5, F::kArchitectural, 4, 0, 0, nullptr, nullptr, false), L"1'-3 1/2");
}

TEST(Units, anglesAreSpelledInEveryStyle) {
  // For degrees, minutes and seconds, precision picks the smallest part shown: 0 stops at degrees,
  // 1 at minutes, 4 at whole seconds, and 5 adds a decimal. Surveyor's bearings are measured from
  // north or south, so 190 degrees, 80 short of 270, is S 80d W. Rounding comes before the choice
  // of form: 449.99999 is a turn plus nearly 90, hence plain N.
  const struct {
    double degrees;
    F::AUnits units;
    int precision, dimazin, unitMode;
    const KvChar* text;
  } kCases[] = {
      {45, F::kDecimalDegrees, 0, 0, 0, L"45"},
      {0.5, F::kDecimalDegrees, 3, 3, 0, L".5"},
      {45, F::kDegreesMinutesSeconds, 4, 0, 0, L"45d0'0\""},
      {-45.5, F::kDegreesMinutesSeconds, 1, 0, 0, L"-45d30'"},
      {29.99999999, F::kDegreesMinutesSeconds, 5, 0, 0, L"30d0'0.0\""},
      {45, F::kDegreesMinutesSeconds, 0, 0, 0, L"45d"},
      {45, F::kGradians, 0, 0, 0, L"50g"},
      {45, F::kRadians, 4, 0, 0, L"0.7854r"},
      {45, F::kSurveyorsUnits, 4, 0, 0, L"N 45d0'0\" E"},
      {30, F::kSurveyorsUnits, 4, 0, 1, L"N60d0'0\"E"},
      {-30, F::kSurveyorsUnits, 0, 0, 0, L"S 60d E"},
      {190, F::kSurveyorsUnits, 0, 0, 0, L"S 80d W"},
      {0, F::kSurveyorsUnits, 4, 0, 0, L"E"},
      {449.99999, F::kSurveyorsUnits, 0, 0, 0, L"N"},
      {180, F::kSurveyorsUnits, 4, 0, 0, L"W"},
      {270, F::kSurveyorsUnits, 4, 0, 0, L"S"},
      {45, F::AUnits(-1), 0, 0, 0, L"45"}, // as a damaged file may have it
  };
  for (const auto& c : kCases) {
    const KvString text = F::formatA(c.degrees * std::numbers::pi / 180, c.units, c.precision, c.dimazin, c.unitMode);
    EXPECT_EQ(text, c.text) << text.toUtf8() << " instead of " << KvString(c.text).toUtf8();
  }
}

TEST(Units, everyFormThatIsWrittenIsReadBack) {
  // These values are multiples of 1/16 and fit eight decimals even in scientific form
  // (9.87654325E+07), so reading back can be compared exactly.
  for (double value : {0.0, 0.5, -3.25, 11.75, 12.0, 12.125, -1234.0625, 98765432.5})
    for (int units = F::kScientific; units <= F::kFractional; ++units)
      for (int dimzin = 0; dimzin < 16; ++dimzin)
        for (int unitMode = 0; unitMode < 2; ++unitMode)
          for (bool marks : {true, false}) {
            const KvString text =
                F::formatL(value, static_cast<F::LUnits>(units), 8, dimzin, unitMode, nullptr, nullptr, marks);
            ASSERT_EQ(F::unformatL(text), value) << text.toUtf8();
          }
  // The step of 7.5 is exact in binary, so the loop does reach 720.
  for (double degrees = -360; degrees <= 720; degrees += 7.5)
    for (int units = F::kDecimalDegrees; units <= F::kSurveyorsUnits; ++units)
      for (int options = 0; options < 8; ++options) {
        const double radians = degrees * std::numbers::pi / 180;
        // The low two bits of options are the zero suppression and the third is the unit mode: 6
        // means dimazin 2 with unitMode 1.
        const KvString text = F::formatA(radians, static_cast<F::AUnits>(units), 8, options & 3, options >> 2);
        const double read = F::unformatA_unnorm(text);
        // A bearing does not record whole turns: 450 degrees is written N, like 90. Only there are
        // multiples of a full circle ignored.
        const double difference =
            units == F::kSurveyorsUnits ? std::remainder(read - radians, 2 * std::numbers::pi) : read - radians;
        // Radians with eight decimals may be off by 5e-9, which sets the scale of this tolerance.
        ASSERT_NEAR(difference, 0, 1e-8) << text.toUtf8();
      }
}

TEST(Units, badTextIsRefused) {
  // The last text is a valid number whose conversion from feet, times 12, overflows a double. A
  // decimal comma is refused although formatL can write one.
  for (const KvChar* text :
       {L"", L" ", L"-", L"abc", L"1'-", L"1 2", L"1/0", L"1.5/2", L"3 1/", L"1'2'", L"5\"x", L"1,5", L"1e308'"})
    EXPECT_THROW(F::unformatL(text), KvError) << KvString(text).toUtf8();
  for (const KvChar* text : {L"", L"-", L"d", L"45x", L"45d30", L"N 45d", L"N 91d E", L"E 45d N", L"45gr", L"1,5"})
    EXPECT_THROW(F::unformatA_unnorm(text), KvError) << KvString(text).toUtf8();
}
