// KvDimensionInfo: the values of the dimension variables, which the header of a drawing and each dimension style have.
// Its setters do not check values, write undo records or notify reactors.
#pragma once

#include "CmColor.h"
#include "DbObjectId.h"
#include "ResBuf.h"

class KvDbAuditInfo;
class KvDbDatabase;

class KvDimensionInfo {
public:
  KvDimensionInfo() { setDefaultVar(KvDb::kEnglish); }
  void setDefaultVar(KvDb::MeasurementValue measurement); // all values except kEnglish mean metric

  // --- for each variable: for example dimasz(), setDimasz(value), and the default value defValDimasz(measurement)
#define KV_DIM(N, T, ...)                                                                                              \
  T dim##N() const { return m_dim##N; }                                                                                \
  void setDim##N(T value) { m_dim##N = std::move(value); }                                                             \
  static T defValDim##N(KvDb::MeasurementValue measurement);
#include "Variables/DimensionVariables.def"

  // --- the old variables DIMFIT and DIMUNIT, which are calculated from DIMATFIT and DIMTMOVE, and from DIMLUNIT and
  // DIMFRAC
  int dimfit() const;
  int dimunit() const;
  void setDimfit(int fit);
  void setDimunit(int unit);

  // --- access by the group code in a dimension style. The getter returns the value in the form of extended data (group
  // 1070, 1040, 1000 or 1005), or null for other codes. The setter accepts any group with a value of the right type,
  // and ignores other codes.
  KvResBufPtr getByDxfCode(int code) const;
  void setByDxfCode(int code, const KvResBuf* value, KvDbDatabase* database);

  // Checks all values, and replaces invalid ones by the defaults if `auditInfo` repairs errors. Reports name `object`,
  // a dimension style that is then open for write, or the header of the drawing if it is null.
  void auditDimInfo(KvDbAuditInfo* auditInfo, KvDbDatabase* database, KvDbObject* object);
  // Checks the overrides of one object (see DimVarDefs.h). Replaces invalid values by the defaults, and removes
  // overrides that cannot be read. To fix errors, the caller must have the object open for write.
  static void auditDimOverrides(KvDbAuditInfo* auditInfo, KvDbObjectId objId);

private:
#define KV_DIM(N, T, ...) T m_dim##N{};
#include "Variables/DimensionVariables.def"
  friend class KvDbDatabase;
  friend class KvDbDimStyleTableRecordImpl;
};

// The group codes of dimension overrides, by the type of the value: text, handle, real, 16-bit and 32-bit integer. The
// last element is 0.
class KvDimInfoResBufValidator {
public:
  static const int* xdata_codes();
  static const int* dxf_codes();
};
