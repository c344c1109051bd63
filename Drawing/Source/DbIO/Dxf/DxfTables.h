// The tables of a DXF file, in the order in which it has them.
#pragma once

#include "KvTypes.h"
#include <string_view>

struct KvDxfTable {
  std::string_view name;
  const KvChar* className;
  // Extended data registers the applications that it misses, and records name those of other tables: so they are read
  // in an order of their own.
  int turn;
};

inline constexpr KvDxfTable kDxfTables[] = {
    {"VPORT", L"KvDbViewportTable", 6},  {"LTYPE", L"KvDbLinetypeTable", 2},    {"LAYER", L"KvDbLayerTable", 3},
    {"STYLE", L"KvDbTextStyleTable", 1}, {"VIEW", L"KvDbViewTable", 5},         {"UCS", L"KvDbUCSTable", 4},
    {"APPID", L"KvDbRegAppTable", 0},    {"DIMSTYLE", L"KvDbDimStyleTable", 7}, {"BLOCK_RECORD", L"KvDbBlockTable", 8}};
