/*
 * Translates between drawing version numbers and the texts that stand for them in files. Both
 * directions search the same table from the top and take the first row that allows the direction.
 */
#include "DbVersions.h"

#include "KvAssert.h"
#include <cstring>

namespace {

// Lets several rows share a text or a number without ambiguity. Versions 24 and 25 are both
// written as "AC1018", but that text is read as 25 because the row of 24 is kWriteOnly.
enum Direction { kReadOnly, kWriteOnly, kBoth };
struct VersionText {
  int version;
  const char* text;
  Direction direction;
};
constexpr VersionText kVersionTexts[] = {
    {0, "AC1.2", kReadOnly},   {0, "AC1.40", kReadOnly},  {0, "AC1.50", kReadOnly},   {5, "AC2.10", kReadOnly},
    {6, "AC2.21", kReadOnly},  {7, "AC2.22", kReadOnly},  {8, "AC1001", kReadOnly},   {9, "AC1002", kBoth},
    {10, "AC1003", kBoth},     {11, "AC1004", kBoth},     {12, "AC1005", kReadOnly},  {13, "AC1006", kBoth},
    {14, "AC1007", kReadOnly}, {15, "AC1008", kReadOnly}, {16, "AC1009", kBoth},      {17, "AC1010", kReadOnly},
    {18, "AC1011", kReadOnly}, {19, "AC1012", kBoth},     {20, "AC1013", kBoth},      {21, "AC1014", kBoth},
    {22, "AC1500", kBoth},     {23, "AC1015", kBoth},     {24, "AC1018", kWriteOnly}, {25, "AC1018", kBoth},
    {25, "AC402b", kReadOnly}, {26, "AC701a", kBoth},     {27, "AC1021", kBoth},      {29, "AC1024", kBoth},
    {31, "AC1027", kBoth},     {33, "AC1032", kBoth},
};

} // namespace

// A version with only kReadOnly rows, such as 8, counts as unknown here.
const char* KvDb::DwgVersionToStr(DwgVersion version) {
  for (const VersionText& known : kVersionTexts)
    if (known.version == version && known.direction != kReadOnly) return known.text;
  KV_FAIL();
  return "";
}

// The match is exact and case-sensitive, and `text` must not be null.
KvDb::DwgVersion KvDb::DwgVersionFromStr(const char* text) {
  for (const VersionText& known : kVersionTexts)
    if (known.direction != kWriteOnly && std::strcmp(known.text, text) == 0)
      return static_cast<DwgVersion>(known.version);
  return kDHL_Unknown;
}
