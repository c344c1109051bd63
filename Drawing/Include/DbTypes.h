// Enumerations that are used throughout the database. Their values are stored in files or compared numerically, and
// must not be changed.
#pragma once

#include "KvTypes.h"
#include "KvViewModes.h"

class KvDbDate; // date and time

namespace KvDb {

enum OpenMode : int { kNotOpen = -1, kForRead = 0, kForWrite = 1, kForNotify = 2 };

// File format versions, oldest first, with the version codes that files begin with.
enum DwgVersion : int {
  vAC12 = 16, // AC1009
  vAC13 = 19, // AC1012
  vAC14 = 21, // AC1014
  vAC15 = 23, // AC1015
  vAC18 = 25, // AC1018
  vAC21 = 27, // AC1021
  vAC24 = 29, // AC1024
  vAC27 = 31, // AC1027
  vAC32 = 33, // AC1032
  kDHL_CURRENT = vAC32,
  kDHL_Unknown = 0x7FFE
};
enum MaintReleaseVer : int { kMRelease0 = 0, kMReleaseCurrent = 55 };

enum TextFileEncoding : int {
  kTextFileEncodingDefault = 0, // detected by the byte-order mark or the content
  kTextFileEncodingANSI = 1,
  kTextFileEncodingUTF8 = 11,
  kTextFileEncodingUTF16 = 21,
  kTextFileEncodingUTF16LE = 22,
  kTextFileEncodingUTF16BE = 23,
  kTextFileEncodingUTF32 = 31,
  kTextFileEncodingUTF32LE = 32,
  kTextFileEncodingUTF32BE = 33
};
enum DuplicateLinetypeLoading : int { kDltNotApplicable = 0, kDltIgnore = 1, kDltReplace = 2 };

enum SaveType : int { kUnknown = -1, kDwg = 0, kDxf = 1 };

enum ReferenceType : int { kSoftPointerRef = 0, kHardPointerRef = 1, kSoftOwnershipRef = 2, kHardOwnershipRef = 3 };

enum MultiThreadedMode : int { kSTMode = 0, kMTLoading = 1, kMTRendering = 2 };

enum MeasurementValue : int { kEnglish = 0, kMetric = 1 };

// Values of header variables. Files may contain values that are not listed here.
enum LineWeight : int { kLineWeightByLayer = -1, kLineWeightByBlock = -2, kLineWeightDefault = -3 }; // or 1/100 mm
enum EndCaps : int {};                                                                               // 0 to 3
enum JoinStyle : int {};                                                                             // 0 to 3
enum UnitsValue : int {
#define KV_UNIT(enumerator, ...) enumerator,
#include "Units.def"
};
enum PlotStyleNameType : int {
  kPlotStyleByLayer = 0,
  kPlotStyleByBlock = 1,
  kPlotStyleDefault = 2,
  kPlotStyleById = 3
};
enum LoftParamType : int {};   // 0 to 15
enum LoftNormalsType : int {}; // 0 to 6
enum TimeZone : int {};        // thousandths of an hour east of Greenwich

enum ProxyImage : int { kProxyNotShown = 0, kProxyShown = 1, kProxyBoundingBox = 2 };

enum DuplicateRecordCloning : int {
  kDrcNotApplicable = 0,
  kDrcIgnore = 1,
  kDrcReplace = 2,
  kDrcXrefMangleName = 3,
  kDrcMangleName = 4,
  kDrcPlainName = 5 // removes the prefix that the two rules above add
};

} // namespace KvDb
