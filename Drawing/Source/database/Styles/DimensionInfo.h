// KvDimensionInfo: the values of the dimension variables, as the drawing's header and every dimension style hold them.
// Nothing here checks, records or announces.
#pragma once

#include "CmColor.h"
#include "DbObjectId.h"
#include "ResBuf.h"

class KvDbAuditInfo;
class KvDbDatabase;

class KvDimensionInfo {
public:
  KvDimensionInfo() { setDefaultVar(KvDb::kEnglish); }
  void setDefaultVar(KvDb::MeasurementValue measurement); // every value but kEnglish counts as metric

  // --- dimasz(), setDimasz(value), and defValDimasz(measurement) without a block at hand
#define KV_DIM(N, T, ...)                                                                                              \
  T dim##N() const { return m_dim##N; }                                                                                \
  void setDim##N(T value) { m_dim##N = std::move(value); }                                                             \
  static T defValDim##N(KvDb::MeasurementValue measurement);
#include "Variables/DimensionVariables.def"

  // --- two settings of old drawings, each made of two of today's: atfit and tmove, lunit and frac
  int dimfit() const;
  int dimunit() const;
  void setDimfit(int fit);
  void setDimunit(int unit);

  // --- by the group code in a dimension style. The answer is in the form of extended data (a 1070, 1040, 1000 or 1005
  // group); null for other codes. Storing takes any value of the variable's kind and ignores other codes.
  KvResBufPtr getByDxfCode(int code) const;
  void setByDxfCode(int code, const KvResBuf* value, KvDbDatabase* database);

  // Of one object (see DimVarDefs.h): a value that breaks its rule becomes the default, and overrides that cannot
  // be read are removed. For repairs the caller has the object open for write.
  static void auditDimOverrides(KvDbAuditInfo* auditInfo, KvDbObjectId objId);

private:
#define KV_DIM(N, T, ...) T m_dim##N{};
#include "Variables/DimensionVariables.def"
  friend class KvDbDatabase;
  friend class KvDbDimStyleTableRecordImpl;
};

// The group codes of a dimension override, by the form of the value: text, handle, real, 16-bit and 32-bit integer,
// then 0.
class KvDimInfoResBufValidator {
public:
  static const int* xdata_codes();
  static const int* dxf_codes();
};
