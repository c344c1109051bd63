// KvDbSymUtil: finds symbol table records by name, and validates and repairs their names.
#pragma once

#include "DbNames.h"
#include "DbObjectId.h"

namespace KvDbSymUtil {

// --- finding names and records. The functions return a null id if the database is null or has no record of this name
// that is not erased.
KvString getSymbolName(const KvDbObjectId& id); // also works for erased records; empty if it is not a table record
KvDbObjectId getBlockId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId getLayerId(const KvString& name, const KvDbDatabase* database);
// Creates the layer if it does not exist. Returns null for the name ".". Throws eInvalidName or eEmptyName if the name
// is not valid.
KvDbObjectId getLayerId(KvDbDatabase* database, const KvString& name);
KvDbObjectId getLinetypeId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId getTextStyleId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId textStyleStandardId(const KvDbDatabase* database); // "Standard"
KvDbObjectId getDimStyleId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId dimStyleStandardId(const KvDbDatabase* database); // the standard style for its MEASUREMENT
// The multiline style "Standard". Throws eNotAvailable if the drawing has no multiline styles.
KvDbObjectId MLineStyleStandardId(const KvDbDatabase* database);
KvDbObjectId getRegAppId(const KvString& name, const KvDbDatabase* database);

// --- names of records that every new drawing contains
constexpr const KvConstString& layerZeroName() { return layerZeroNameStr; }
constexpr const KvConstString& linetypeByBlockName() { return byBlockNameStr; }
constexpr const KvConstString& linetypeByLayerName() { return byLayerNameStr; }
constexpr const KvConstString& linetypeContinuousName() { return linetypeContinuousNameStr; }
constexpr const KvConstString& textStyleStandardName() { return standardStr; }
constexpr const KvConstString& dimStyleStandardName(KvDb::MeasurementValue measurement) {
  return measurement == KvDb::kEnglish ? standardStr : metricDimStandardStr;
}
constexpr const KvConstString& layerDefpointsName() { return layerDefpointsNameStr; }
constexpr const KvConstString& plotStyleNormalName() { return plotStyleNormalNameStr; }
const KvConstString& detailViewStyleStandardName(const KvDbDatabase* database); // depends on its MEASUREMENT
inline const KvConstString& sectionViewStyleStandardName(const KvDbDatabase* database) {
  return detailViewStyleStandardName(database);
}
constexpr const KvConstString& viewportActiveName() { return viewportActiveNameStr; }
constexpr const KvConstString& blockModelSpaceName(KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
  return version > KvDb::vAC12 ? modelSpaceStr : modelSpaceStr_R12;
}
constexpr const KvConstString& blockPaperSpaceName(KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
  return version > KvDb::vAC12 ? paperSpaceStr : paperSpaceStr_R12;
}
bool isViewportActiveName(const KvString& name);

// --- validation. Returns eInvalidInput if the name is empty or contains invalid characters; the length is not checked.
// The "pre-extended" rules are those of old drawings with short names. In records that depend on an external reference,
// a vertical bar separates the name of the reference from that of the record.
KvResult validateSymbolName(const KvString& name, const KvDbDatabase* database, bool allowVerticalBar);
KvResult validatePreExtendedSymbolName(const KvString& name, const KvDbDatabase* database, bool allowVerticalBar);

// --- repair. Replaces invalid characters by `replacement`, from left to right, and removes spaces at both ends after
// each replacement. A space at the beginning or end is invalid too: "  a " becomes "_ a", or "a" if `replacement` is a
// space. A valid name is not changed. If `insertPrefix` is true and `database` is not null, a repaired name gets a
// prefix with a unique number. Returns eEmptyName if nothing remains, and eInvalidInput if the old name is empty or
// `replacement` is itself invalid.
KvResult repairSymbolName(KvString& newName, const KvString& oldName, const KvDbDatabase* database,
                          bool allowVerticalBar, KvChar replacement, bool insertPrefix);
// Also shortens the name to 31 characters, and then returns eNameTooLong if the old name was longer.
KvResult repairPreExtendedSymbolName(KvString& newName, const KvString& oldName, const KvDbDatabase* database,
                                     bool allowVerticalBar, KvChar replacement, bool insertPrefix);

// Returns the maximum length of a name in characters, and its maximum size in bytes in a file. The return value is true
// if compatibilityMode is true or extendedNames is false.
bool getMaxSymbolNameLength(KvUInt32& maxLength, KvUInt32& maxSize, bool compatibilityMode, bool extendedNames);

} // namespace KvDbSymUtil
