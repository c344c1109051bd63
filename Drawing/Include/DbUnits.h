// The units in which drawings and blocks are measured (INSUNITS).
#pragma once

#include "DbTypes.h"

// What a length in `from` is multiplied by to be one in `to`; 1 when either is no unit.
double kvdbGetUnitsConversion(KvDb::UnitsValue from, KvDb::UnitsValue to);
const KvChar* kvdbGetUnitsName(KvDb::UnitsValue units); // "kNone" for what is no unit
