// KvUnitsFormatter: how a host sees lengths, angles and colours as text. Each database has one that follows its
// settings. The static workers do the spelling and can be used on their own.
#pragma once

#include "KvRxDefs.h"
#include "KvSharedPtr.h"
#include "KvString.h"

class KvCmColorBase;

class KvUnitsFormatter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvUnitsFormatter);
  enum LUnits { kScientific = 1, kDecimal = 2, kEngineering = 3, kArchitectural = 4, kFractional = 5 };
  enum AUnits { kDecimalDegrees = 0, kDegreesMinutesSeconds = 1, kGradians = 2, kRadians = 3, kSurveyorsUnits = 4 };

  // Angles are radians. Text that cannot be read throws eInvalidInput.
  virtual KvString formatCmColor(const KvCmColorBase& value) const = 0;
  virtual KvSharedPtr<KvCmColorBase> unformatCmColor(const KvString& text) const = 0;
  virtual KvString formatLinear(double value) const = 0;
  virtual double unformatLinear(const KvString& text) const = 0;
  virtual KvString formatAngle(double value) const = 0;
  virtual double unformatAngle(const KvString& text) const = 0;
  // seen from the user's zero direction, in the user's sense of rotation
  virtual double toUserAngle(double value) const = 0;
  virtual double fromUserAngle(double value) const = 0;

  // 1.5500E+01, 15.5000, 1'-3.5000", 1'-3 1/2", 15 1/2. Precision (0 to 8) counts decimals, or halvings of an inch or
  // unit. dimzin: 0 leaves out zero feet and zero inches, 1 shows both, 2 the feet, 3 the inches; +4 no leading zero,
  // +8 no trailing zeros. unitMode 1 writes the form that is typed: 1'3-1/2".
  static KvString formatL(double value, LUnits units, int precision, int dimzin, int unitMode,
                          const KvChar* decSep = nullptr, const KvChar* thousandSep = nullptr,
                          bool trailingMarks = true);
  // 45, 45d0'0", 50g, 0.7854r, N 45d0'0" E. For the second and last, precision 0 shows degrees, 1 minutes, 3 seconds,
  // from 5 on their decimals. dimazin: 1 no leading zero, 2 no trailing zeros, 3 neither.
  static KvString formatA(double radians, AUnits units, int precision, int dimazin, int unitMode,
                          const KvChar* decSep = nullptr);
  // Read every form above that has the standard separators, whatever the style.
  static double unformatL(const KvString& text);
  // not reduced to one turn; plain numbers are degrees
  static double unformatA_unnorm(const KvString& text, bool = false);
};
