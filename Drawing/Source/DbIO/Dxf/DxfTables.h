// The tables of a DXF file, in the order in which they are written.
#pragma once

#include "KvTypes.h"
#include <string_view>

struct KvDxfTable {
  std::string_view name;
  const KvChar* className;
  // The order in which they are read. Reading extended data registers missing applications, and table records refer to
  // those of other tables by name.
  int turn;
};

constexpr KvDxfTable kDxfTables[] = {
    {"VPORT", L"KvDbViewportTable", 6},  {"LTYPE", L"KvDbLinetypeTable", 2},    {"LAYER", L"KvDbLayerTable", 3},
    {"STYLE", L"KvDbTextStyleTable", 1}, {"VIEW", L"KvDbViewTable", 5},         {"UCS", L"KvDbUCSTable", 4},
    {"APPID", L"KvDbRegAppTable", 0},    {"DIMSTYLE", L"KvDbDimStyleTable", 7}, {"BLOCK_RECORD", L"KvDbBlockTable", 8}};
