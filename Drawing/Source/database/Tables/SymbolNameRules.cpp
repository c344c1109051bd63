/*
 * Decides which characters a record name may contain and finds the first one that breaks the
 * rules. The search first lets through characters that are valid only inside a name, then looks up
 * the others: current names in a table of ranges, short old names by kvIsAlnum with two tables of
 * exceptions. The tables are searched by bisection, so their ranges must stay in ascending order
 * and must not overlap.
 */
#include "SymbolNameRules.h"

#include "KvCaseMapping.h"
#include <algorithm>
#include <iterator>

namespace {

struct Range {
  KvUInt32 first, last;
};

// Characters that are valid anywhere in a name, in ascending order.
constexpr Range kExtendedRanges[] = {
    {0x21, 0x21},     {0x23, 0x29},     {0x2B, 0x2B},     {0x2D, 0x2E},     {0x30, 0x39},     {0x40, 0x5B},
    {0x5D, 0x5F},     {0x61, 0x7B},     {0x7D, 0x7E},     {0xA0, 0x5FF},    {0x604, 0x6DC},   {0x6DE, 0x70E},
    {0x710, 0x17B3},  {0x17B6, 0x200A}, {0x2010, 0x2029}, {0x202F, 0x205F}, {0x2065, 0x2069}, {0x2070, 0x2070},
    {0x2072, 0x207E}, {0x2080, 0x208F}, {0x2095, 0x2101}, {0x2103, 0x2106}, {0x2108, 0x2109}, {0x2114, 0x2114},
    {0x2116, 0x2118}, {0x211E, 0x2123}, {0x2125, 0x2125}, {0x2127, 0x2127}, {0x2129, 0x2129}, {0x212E, 0x212E},
    {0x213A, 0x213B}, {0x2140, 0x2144}, {0x214A, 0x214D}, {0x214F, 0x217F}, {0x2189, 0x2BFF}, {0x2C2F, 0x2C2F},
    {0x2C5F, 0x2C5F}, {0x2C70, 0x2C70}, {0x2C7E, 0x2C7F}, {0x2CE5, 0x2CFF}, {0x2D26, 0x2D2F}, {0x2D66, 0x2D6E},
    {0x2D70, 0x2D7F}, {0x2D97, 0x2D9F}, {0x2DA7, 0x2DA7}, {0x2DAF, 0x2DAF}, {0x2DB7, 0x2DB7}, {0x2DBF, 0x2DBF},
    {0x2DC7, 0x2DC7}, {0x2DCF, 0x2DCF}, {0x2DD7, 0x2DD7}, {0x2DDF, 0xD7FF}, {0xE000, 0xFEFE}, {0xFF00, 0xFFF8},
    {0xFFFC, 0xFFFF}};

template<size_t N> bool isIn(const Range (&ranges)[N], KvUInt32 ch) {
  // Finds the first range that does not end before ch. For 0x2A that is {0x2B, 0x2B}, which starts
  // after it, so the character is invalid.
  const Range* range = std::lower_bound(ranges, ranges + N, ch, [](const Range& r, KvUInt32 c) { return r.last < c; });
  return range != ranges + N && range->first <= ch;
}

// Differences between kvIsAlnum and the letters and digits that were valid in the short names of old drawings.
constexpr Range kLettersThen[] = {{0xB2, 0xB3}, {0xB9, 0xB9}};
constexpr Range kNoLettersThen[] = {{0x2B9, 0x2BA}, {0x2C2, 0x2CF}, {0x2EC, 0x2EC}, {0x4DB6, 0x4DFF}, {0x9FC4, 0x9FFF}};

bool isPreExtended(KvChar ch) {
  if (ch == L'$' || ch == L'-' || ch == L'_') return true;
  const KvUInt32 code = static_cast<KvUInt32>(ch);
  // kLettersThen applies even where kvIsAlnum says no; codes above 0xFFFF are never valid.
  return code <= 0xFFFF && (isIn(kLettersThen, code) || (kvIsAlnum(ch) && !isIn(kNoLettersThen, code)));
}

} // namespace

int kvdbFindInvalidCharacter(const KvString& name, KvSymbolNameRules rules, bool allowVerticalBar, int from) {
  const int length = name.getLength();
  if (length == 0) return 0;
  for (int i = from; i < length; ++i) {
    const KvChar ch = name.c_str()[i];
    // A name of one character has no inside, so a single space or bar is invalid.
    const bool isInside = i > 0 && i + 1 < length;
    if (isInside && ((ch == L' ' && rules == kExtendedNames) || (ch == L'|' && allowVerticalBar))) continue;
    if (rules == kExtendedNames ? !isIn(kExtendedRanges, static_cast<KvUInt32>(ch)) : !isPreExtended(ch)) return i;
  }
  return -1;
}
