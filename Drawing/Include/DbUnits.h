// Conversion and names of drawing units (INSUNITS).
#pragma once

#include "DbTypes.h"

bool kvdbIsUnit(KvDb::UnitsValue units); // false for kUnitsNone and invalid values
// Returns the factor that converts a length from one unit to the other, or 1 if either is kUnitsNone or invalid.
double kvdbGetUnitsConversion(KvDb::UnitsValue from, KvDb::UnitsValue to);
const KvChar* kvdbGetUnitsName(KvDb::UnitsValue units); // "kNone" for kUnitsNone and invalid values
