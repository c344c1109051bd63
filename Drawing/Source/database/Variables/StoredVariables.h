// The variables that a drawing stores, as data, for who files them: each has a name, and a value of one of few kinds.
#pragma once

#include "DbDrawingSettings.h"
#include <functional>
#include <variant>
#include <vector>

// Truth values, enumerations and transparencies are whole numbers, and vectors are points.
using KvStoredValue =
    std::variant<KvInt64, double, KvString, KvGePoint2d, KvGePoint3d, KvDbObjectId, KvCmColor, KvDbDate>;

struct KvStoredVariable {
  KvString name; // in capitals
  std::function<KvStoredValue(const KvDbDrawingSettings&)> get;
  std::function<void(KvDbDrawingSettings&, const KvStoredValue&)> set; // of the kind that `get` answers; unchecked
};

// Those of the header, UCSORTHOREF and PUCSORTHOREF, then the dimension variables. Without CANNOSCALE, which is no
// value.
const std::vector<KvStoredVariable>& kvdbStoredVariables();
const KvStoredVariable* kvdbFindStoredVariable(const KvString& name); // case ignored; null when there is none

// --- a variable that holds an id goes by the name of its record or dictionary entry
KvString kvdbNameOfNamedObject(const KvDbObjectId& id); // empty for null and for an erased one
KvDbObjectId kvdbFindValueNamed(KvDbDatabase* database, const KvStoredVariable& variable,
                                const KvString& name); // or null

// --- the dictionary "AcDbVariableDictionary": files keep there, as texts, what their header has no place for
struct KvHeaderCapacity {
  std::function<bool(const KvStoredVariable&)> holds;
  bool holdsTrueColors;
};
KvHeaderCapacity kvdbDwgHeaderCapacity(
    KvDb::DwgVersion version); // with MEASUREMENT and DWGCODEPAGE, which lie elsewhere
void kvdbStoreVariableDictionary(KvDbDatabase* database, const KvHeaderCapacity& header); // those that are not default
// Entries that it understands go; a variable that neither has gets the default of the drawing's measurement.
void kvdbTakeVariableDictionary(KvDbDatabase* database, const KvHeaderCapacity& header);
