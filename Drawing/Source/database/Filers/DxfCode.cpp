/*
 * Maps a DXF group code to the type of its value without searching at run time. A list of
 * inclusive ranges is expanded at compile time into three dense arrays, one per span of codes, and
 * _getType indexes the array that covers the code. Types are assigned in the list alone, but a
 * range takes effect only where it lies within one of the three spans.
 */
#include "DbDxfFiler.h"

#include <array>

namespace {

// Both ends are inclusive, so a single code is written with first equal to last.
struct Range {
  int first, last;
  KvDxfCode::Type type;
};

// Codes that are not listed have no value.
constexpr Range kRanges[] = {
    {-4, -4, KvDxfCode::String},
    {-2, -2, KvDxfCode::HardPointerId},
    {-1, -1, KvDxfCode::SoftPointerId},
    {0, 4, KvDxfCode::String},
    {5, 5, KvDxfCode::Handle},
    {6, 8, KvDxfCode::Name},
    {9, 9, KvDxfCode::String},
    {10, 19, KvDxfCode::Point},
    {20, 49, KvDxfCode::Double},
    {50, 59, KvDxfCode::Angle},
    {60, 79, KvDxfCode::Integer16},
    {90, 99, KvDxfCode::Integer32},
    {100, 102, KvDxfCode::String},
    {105, 105, KvDxfCode::Handle},
    {110, 119, KvDxfCode::Point},
    {120, 149, KvDxfCode::Double},
    {160, 169, KvDxfCode::Integer64},
    {170, 179, KvDxfCode::Integer16},
    {210, 219, KvDxfCode::Point},
    {220, 220, KvDxfCode::Double},
    {221, 223, KvDxfCode::Point},
    {230, 230, KvDxfCode::Double},
    {231, 233, KvDxfCode::Point},
    {270, 279, KvDxfCode::Integer16},
    {280, 289, KvDxfCode::Integer8},
    {290, 299, KvDxfCode::Bool},
    {300, 309, KvDxfCode::String},
    {310, 319, KvDxfCode::BinaryChunk},
    {320, 329, KvDxfCode::ObjectId},
    {330, 339, KvDxfCode::SoftPointerId},
    {340, 349, KvDxfCode::HardPointerId},
    {350, 359, KvDxfCode::SoftOwnershipId},
    {360, 369, KvDxfCode::HardOwnershipId},
    {370, 389, KvDxfCode::Integer16},
    {390, 399, KvDxfCode::ObjectId},
    {400, 409, KvDxfCode::Integer16},
    {410, 419, KvDxfCode::String},
    {420, 429, KvDxfCode::Integer32},
    {430, 439, KvDxfCode::String},
    {440, 459, KvDxfCode::Integer32},
    {460, 469, KvDxfCode::Double},
    {470, 479, KvDxfCode::String},
    {999, 1002, KvDxfCode::String},
    {1003, 1003, KvDxfCode::LayerName},
    {1004, 1004, KvDxfCode::BinaryChunk},
    {1005, 1005, KvDxfCode::Handle},
    {1010, 1013, KvDxfCode::Point},
    {1020, 1023, KvDxfCode::Double},
    {1030, 1033, KvDxfCode::Double},
    {1040, 1042, KvDxfCode::Double},
    {1070, 1070, KvDxfCode::Integer16},
    {1071, 1071, KvDxfCode::Integer32},
    {5001, 5001, KvDxfCode::Double},
    {5002, 5002, KvDxfCode::Point},
    {5003, 5003, KvDxfCode::Integer16},
    {5004, 5004, KvDxfCode::Angle},
    {5005, 5005, KvDxfCode::String},
    {5006, 5006, KvDxfCode::HardPointerId},
    {5008, 5008, KvDxfCode::Angle},
    {5009, 5009, KvDxfCode::Point},
    {5010, 5010, KvDxfCode::Integer32},
    {5020, 5020, KvDxfCode::String},
};

// Holds one element per code from First to Last, so code c is found at index c - First. In the
// table that starts at 999, code 1003 has index 4.
template<int First, int Last> struct Table {
  constexpr Table() {
    // Goes through the whole list for each table and skips the codes outside its span. If two
    // ranges overlapped, the later one would win.
    for (const Range& range : kRanges)
      for (int code = range.first; code <= range.last; ++code)
        if (code >= First && code <= Last) types[code - First] = static_cast<KvUInt8>(range.type);
  }
  static constexpr bool covers(int code) { return code >= First && code <= Last; }
  // Does not check its argument: call covers() first, or the index may lie outside the array.
  constexpr KvDxfCode::Type at(int code) const { return static_cast<KvDxfCode::Type>(types[code - First]); }
  // Starts as zeros, so a code within the span but in no range, such as 80, yields the type whose
  // value is zero.
  std::array<KvUInt8, Last - First + 1> types{};
};

// Separate spans keep the arrays small: 486, 73 and 21 elements, where one array up to 5020 would
// need over 5000. A new range in a gap, such as 480 to 998, needs a wider span or another table.
constexpr Table<-6, 479> kGroupCodes;
constexpr Table<999, 1071> kExtendedData;
constexpr Table<5000, 5020> kRuntimeCodes;

} // namespace

KvDxfCode::Type KvDxfCode::_getType(int groupCode) {
  if (kGroupCodes.covers(groupCode)) return kGroupCodes.at(groupCode);
  if (kExtendedData.covers(groupCode)) return kExtendedData.at(groupCode);
  if (kRuntimeCodes.covers(groupCode)) return kRuntimeCodes.at(groupCode);
  return Unknown;
}
