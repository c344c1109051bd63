// The texts that identify the format version in drawing files, such as "AC1015" at the start of a DWG file.
#pragma once

#include "DbTypes.h"

namespace KvDb {

const char* DwgVersionToStr(DwgVersion version); // asserts and returns "" for a version without a text
DwgVersion DwgVersionFromStr(const char* text);  // case-sensitive; returns kDHL_Unknown for an unknown text

} // namespace KvDb
