/*
 * Presents the settings of a drawing as a table of named variables whose values share one variant
 * type, so that they can be read and written without knowing their C++ types. The table is built
 * on first use, from two macro lists and two extra entries, and is only read afterwards; lookups
 * by name go through a map of pointers into it. Object ids take a second path: an id is turned
 * into the name of its record or dictionary entry, and a name back into an id by searching the
 * table or dictionary assigned to the variable.
 */
#include "StoredVariables.h"

#include "DbDictionary.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "Tables/DbDrawingTables.h"
#include <map>

namespace {

// in_place_type names the alternative, so that no implicit conversion picks another one. Id types
// derived from KvDbObjectId are cut down to that base, and a bool becomes 0 or 1.
template<class T> KvStoredValue toStoredValue(const T& value) {
  if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
    return static_cast<KvInt64>(value);
  else if constexpr (std::is_same_v<T, KvCmTransparency>)
    return KvInt64{value.storedWord()};
  else if constexpr (std::is_same_v<T, KvGeVector3d>)
    return KvGePoint3d(value.x, value.y, value.z);
  else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    return KvStoredValue(std::in_place_type<KvDbObjectId>, value);
  else
    return KvStoredValue(std::in_place_type<T>, value);
}

// The branches must mirror those of toStoredValue. If the value holds another alternative,
// std::get throws std::bad_variant_access: a double given to an integer variable is refused, not
// rounded.
template<class T> T fromStoredValue(const KvStoredValue& value) {
  if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return static_cast<T>(std::get<KvInt64>(value));
  } else if constexpr (std::is_same_v<T, KvCmTransparency>) {
    KvCmTransparency transparency;
    transparency.setStoredWord(static_cast<KvUInt32>(std::get<KvInt64>(value)));
    return transparency;
  } else if constexpr (std::is_same_v<T, KvGeVector3d>) {
    return std::get<KvGePoint3d>(value).asVector();
  } else if constexpr (std::is_base_of_v<KvDbObjectId, T>) {
    return std::get<KvDbObjectId>(value);
  } else {
    return std::get<T>(value);
  }
}

struct StoredCatalogue {
  StoredCatalogue() {
#define KV_HDR(N, ...) add(L"" #N, &KvHeaderVariables::get##N, &KvHeaderVariables::set##N);
#include "Variables/HeaderVariables.def"
    add(L"UCSORTHOREF", &KvDbDrawingSettings::curUcsOrthoRefId, &KvDbDrawingSettings::setCurUcsOrthoRefId);
    add(L"PUCSORTHOREF", &KvDbDrawingSettings::curPUcsOrthoRefId, &KvDbDrawingSettings::setCurPUcsOrthoRefId);
#define KV_DIM(N, ...) add(L"dim" #N, &KvDimensionInfo::dim##N, &KvDimensionInfo::setDim##N);
#include "Variables/DimensionVariables.def"
    // The map is filled last, because push_back can move the elements and would leave earlier
    // pointers dangling. For the same reason the list must not change later.
    for (const KvStoredVariable& variable : variables) byName[variable.name] = &variable;
  }
  // T is deduced from both the getter and the setter, so they must use exactly the same type. Part
  // is the class that declares them, hence the casts from the whole settings object.
  template<class T, class Part> void add(const KvChar* name, T (Part::*get)() const, void (Part::*set)(T)) {
    if constexpr (!std::is_same_v<T, KvDbAnnotationScalePtr>)
      variables.push_back(
          {KvString(name).makeUpper(),
           [get](const KvDbDrawingSettings& all) { return toStoredValue<T>((static_cast<const Part&>(all).*get)()); },
           [set](KvDbDrawingSettings& all, const KvStoredValue& value) {
             (static_cast<Part&>(all).*set)(fromStoredValue<T>(value));
           }});
  }
  static const StoredCatalogue& one() {
    static const StoredCatalogue catalogue;
    return catalogue;
  }

  std::vector<KvStoredVariable> variables;
  std::map<KvString, const KvStoredVariable*, KvString::lessnocase> byName;
};

// Where the objects are that variables refer to: the class of a symbol table, or a key of the named-object dictionary.
constexpr struct {
  // The blanks around each name let a search for " DIMBLK " match the whole word only, and not the
  // start of DIMBLK1.
  const KvChar *home, *variables;
} kValueHomes[] = {{L"KvDbLayerTable", L" CLAYER "},
                   {L"KvDbTextStyleTable", L" TEXTSTYLE DIMTXSTY "},
                   {L"KvDbLinetypeTable", L" CELTYPE DIMLTYPE DIMLTEX1 DIMLTEX2 "},
                   {L"KvDbDimStyleTable", L" DIMSTYLE "},
                   {L"KvDbUCSTable", L" UCSNAME UCSBASE UCSORTHOREF PUCSNAME PUCSBASE PUCSORTHOREF "},
                   {L"KvDbBlockTable", L" DIMBLK DIMBLK1 DIMBLK2 DIMLDRBLK "},
                   {L"ACAD_MLINESTYLE", L" CMLSTYLE "},
                   {L"ACAD_PLOTSTYLENAME", L" CEPSNID "},
                   {L"ACAD_TABLESTYLE", L" CTABLESTYLE "},
                   {L"ACAD_MLEADERSTYLE", L" CMLEADERSTYLE "},
                   {L"ACAD_VISUALSTYLE", L" INTERFEREOBJVS INTERFEREVPVS DRAGVS "},
                   {L"ACAD_MATERIAL", L" CMATERIAL "},
                   {L"ACAD_DETAILVIEWSTYLE", L" CVIEWDETAILSTYLE "},
                   {L"ACAD_SECTIONVIEWSTYLE", L" CVIEWSECTIONSTYLE "}};

KvDbObjectId findInHome(KvDbDatabase* database, const KvString& home, const KvString& name) {
  if (const KvDbHardOwnershipId* id = KvDbDrawingTables::of(database).tableId(home)) {
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(id->openObject());
    if (table.isNull()) return KvDbObjectId();
    const bool isArrow = *id == database->getBlockTableId(); // arrowheads are found with or without the underscore
    // An exact match wins: Dot is looked up as _Dot only if the table has no block Dot.
    return table->getAt(isArrow && !table->has(name) ? L"_" + name : name);
  }
  const KvDbDictionaryPtr root = KvDbDictionary::cast(database->getNamedObjectsDictionaryId().openObject());
  const KvDbDictionaryPtr dictionary =
      root.isNull() ? nullptr : KvDbDictionary::cast(root->getAt(home, KvDb::kForRead));
  return dictionary.isNull() ? KvDbObjectId() : dictionary->getAt(name);
}

} // namespace

const std::vector<KvStoredVariable>& kvdbStoredVariables() { return StoredCatalogue::one().variables; }

const KvStoredVariable* kvdbFindStoredVariable(const KvString& name) {
  const auto found = StoredCatalogue::one().byName.find(name);
  return found == StoredCatalogue::one().byName.end() ? nullptr : found->second;
}

KvString kvdbNameOfNamedObject(const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  if (object.isNull()) return KvString();
  // A symbol table record has its own name; other objects are known by their key in the dictionary
  // that owns them.
  if (object->isKindOf(KvDbSymbolTableRecord::desc())) return KvDbSymUtil::getSymbolName(id);
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(object->ownerId().openObject());
  return owner.isNull() ? KvString() : owner->nameAt(id);
}

KvDbObjectId kvdbFindValueNamed(KvDbDatabase* database, const KvStoredVariable& variable, const KvString& name) {
  // The first row that lists the variable decides, even if the name is not found there. A match at
  // position 0 counts, as for CLAYER.
  for (const auto& [home, variables] : kValueHomes)
    if (!name.isEmpty() && KvString(variables).find(L" " + variable.name + L" ") >= 0)
      return findInHome(database, home, name);
  return KvDbObjectId();
}
