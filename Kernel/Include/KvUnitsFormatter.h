// KvUnitsFormatter: converts lengths, angles and colours to text and back. Each database has one that follows its unit
// settings. The static functions do the formatting and can be used on their own.
#pragma once

#include "KvRxDefs.h"
#include "KvSharedPtr.h"
#include "KvString.h"

class KvCmColorBase;

class KvUnitsFormatter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvUnitsFormatter);
  enum LUnits : int { kScientific = 1, kDecimal = 2, kEngineering = 3, kArchitectural = 4, kFractional = 5 };
  enum AUnits : int {
    kDecimalDegrees = 0,
    kDegreesMinutesSeconds = 1,
    kGradians = 2,
    kRadians = 3,
    kSurveyorsUnits = 4
  };

  // Angles are in radians. The unformat functions throw eInvalidInput for text that they cannot read.
  virtual KvString formatCmColor(const KvCmColorBase& value) const = 0;
  virtual KvSharedPtr<KvCmColorBase> unformatCmColor(const KvString& text) const = 0;
  virtual KvString formatLinear(double value) const = 0;
  virtual double unformatLinear(const KvString& text) const = 0;
  virtual KvString formatAngle(double value) const = 0;
  virtual double unformatAngle(const KvString& text) const = 0;
  // Convert to and from an angle measured from the user's zero direction in the user's direction of rotation.
  virtual double toUserAngle(double value) const = 0;
  virtual double fromUserAngle(double value) const = 0;

  // Formats a length, for the units in the order of LUnits: 1.5500E+01, 15.5000, 1'-3.5000", 1'-3 1/2", 15 1/2. The
  // precision (0 to 8) is the number of decimals; for the last two, the smallest fraction is 1/2^precision. dimzin 0
  // leaves out zero feet and zero inches, 1 shows both, 2 shows zero feet, 3 zero inches; +4 leaves out leading zeros,
  // +8 trailing zeros. unitMode 1 writes the form in which users type a length: 1'3-1/2".
  static KvString formatL(double value, LUnits units, int precision, int dimzin, int unitMode,
                          const KvChar* decSep = nullptr, const KvChar* thousandSep = nullptr,
                          bool trailingMarks = true);
  // Formats an angle, for the units in the order of AUnits: 45, 45d0'0", 50g, 0.7854r, N 45d0'0" E. For the second and
  // the last, precision 0 shows degrees, 1 also minutes, 3 also seconds, and from 5 on decimals of seconds. dimazin 1
  // leaves out leading zeros, 2 trailing zeros, 3 both.
  static KvString formatA(double radians, AUnits units, int precision, int dimazin, int unitMode,
                          const KvChar* decSep = nullptr);
  // These read every form shown above, if it has the standard separators. Throw eInvalidInput for other text.
  static double unformatL(const KvString& text);
  // The result is not reduced to one full turn. Numbers without a unit are degrees.
  static double unformatA_unnorm(const KvString& text, bool = false);
};
