// The stored variables of a drawing as data, for writing and reading files. Each has a name and a value of one of a few
// types.
#pragma once

#include "DbDrawingSettings.h"
#include <functional>
#include <variant>
#include <vector>

// Switches, enumerations and transparencies are stored as integers, and vectors as points.
using KvStoredValue =
    std::variant<KvInt64, double, KvString, KvGePoint2d, KvGePoint3d, KvDbObjectId, KvCmColor, KvDbDate>;

struct KvStoredVariable {
  KvString name; // in upper case
  std::function<KvStoredValue(const KvDbDrawingSettings&)> get;
  std::function<void(KvDbDrawingSettings&, const KvStoredValue&)> set; // same type as the result of `get`; not checked
};

// The header variables, UCSORTHOREF and PUCSORTHOREF, and then the dimension variables. CANNOSCALE is not included,
// since it is not a simple value.
const std::vector<KvStoredVariable>& kvdbStoredVariables();
const KvStoredVariable* kvdbFindStoredVariable(const KvString& name); // case-insensitive; null if there is none

// --- files store ids by the name of the record or the dictionary entry
KvString kvdbNameOfNamedObject(const KvDbObjectId& id); // empty if the id is null or erased
KvDbObjectId kvdbFindValueNamed(KvDbDatabase* database, const KvStoredVariable& variable,
                                const KvString& name); // or null

// --- the dictionary "AcDbVariableDictionary", in which files store the variables that their header does not support,
// as texts
struct KvSupportedHeaderVariables {
  std::function<bool(const KvStoredVariable&)> holds;
  bool holdsTrueColors;
};
KvSupportedHeaderVariables kvdbDwgHeaderCapacity(
    KvDb::DwgVersion version); // with MEASUREMENT and DWGCODEPAGE, which lie elsewhere
// Entries that the dictionary has get the present values. It gets new ones for values other than the default.
void kvdbStoreVariableDictionary(KvDbDatabase* database, const KvSupportedHeaderVariables& header);
// The entries stay in the dictionary, with these values until the drawing is saved. A variable that is neither in the
// header nor in the dictionary gets the default value for the drawing's measurement system; INSUNITS is then 0.
void kvdbTakeVariableDictionary(KvDbDatabase* database, const KvSupportedHeaderVariables& header);
