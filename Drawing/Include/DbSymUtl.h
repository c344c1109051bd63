// KvDbSymUtil: names of records, and the way from a name to its record.
#pragma once

#include "DbNames.h"
#include "DbObjectId.h"

namespace KvDbSymUtil {

// --- from id to name and back. Without a drawing, or without a living record of that name, the id is null
KvString getSymbolName(const KvDbObjectId& id); // also of an erased record; empty for everything that is no record
KvDbObjectId getBlockId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId getLayerId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId getLayerId(KvDbDatabase* database, const KvString& name); // makes it; null for the name "."
KvDbObjectId getLinetypeId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId getTextStyleId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId textStyleStandardId(const KvDbDatabase* database); // of the one named "Standard"
KvDbObjectId getDimStyleId(const KvString& name, const KvDbDatabase* database);
KvDbObjectId dimStyleStandardId(const KvDbDatabase* database);   // of the one that is standard for its MEASUREMENT
KvDbObjectId MLineStyleStandardId(const KvDbDatabase* database); // of "Standard"; throws when there is no style at all
KvDbObjectId getRegAppId(const KvString& name, const KvDbDatabase* database);

// --- names of records that drawings have from the start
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
const KvConstString& detailViewStyleStandardName(const KvDbDatabase* database); // by its measurement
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

// --- which names records may have: eOk or eInvalidInput. "Pre-extended" are the rules of drawings with short names. A
// vertical bar stands between the name of an external reference and that of its record. The length is not checked
KvResult validateSymbolName(const KvString& name, const KvDbDatabase* database, bool allowVerticalBar);
KvResult validatePreExtendedSymbolName(const KvString& name, const KvDbDatabase* database, bool allowVerticalBar);

// --- a valid name made of any other: what is not allowed gives place to `replacement`, and blanks at the ends go. With
// `insertPrefix` and a drawing it begins with a text and a number of its own. eEmptyName when nothing is left;
// eInvalidInput for an empty old name and a replacement that is not allowed itself
KvResult repairSymbolName(KvString& newName, const KvString& oldName, const KvDbDatabase* database,
                          bool allowVerticalBar, KvChar replacement, bool insertPrefix);
// At most 31 characters; eNameTooLong when the old name had more.
KvResult repairPreExtendedSymbolName(KvString& newName, const KvString& oldName, const KvDbDatabase* database,
                                     bool allowVerticalBar, KvChar replacement, bool insertPrefix);

// The longest names in characters, and in bytes as files may need them. Answers `compatibilityMode`, true for short
// names.
bool getMaxSymbolNameLength(KvUInt32& maxLength, KvUInt32& maxSize, bool compatibilityMode, bool extendedNames);

} // namespace KvDbSymUtil
