// The texts by which drawing files name their format version ("AC1015" at the start of a DWG file).
#pragma once

#include "DbTypes.h"

namespace KvDb {

const char* DwgVersionToStr(DwgVersion version); // asserts and answers "" for a version without a text
DwgVersion DwgVersionFromStr(const char* text);  // exact match; kDHL_Unknown for any other text

} // namespace KvDb
