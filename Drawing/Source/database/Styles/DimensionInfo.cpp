/*
 * Fills, converts and looks up the dimension variables by expanding one definition list again and
 * again, each time with another meaning of KV_DIM. A variable in that list thereby gets its
 * default, its member and its group code together. Values leave through toXData and come in
 * through fromResBuf, so both directions share the rules in DimensionValues.h. The two old
 * settings are not stored but computed from the newer ones.
 */
#include "DimensionInfo.h"

#include "DbDimUtil.h"
#include "DimensionValues.h"
#include "Variables/VariableDefault.h"

void KvDimensionInfo::setDefaultVar(KvDb::MeasurementValue measurement) {
#define KV_DIM(N, ...) m_dim##N = defValDim##N(measurement);
#include "Variables/DimensionVariables.def"
}

// The arguments after ByName describe the default, from which variableDefault picks by the
// measurement.
#define KV_DIM(N, T, Dxf, Check, ByName, ...)                                                                          \
  T KvDimensionInfo::defValDim##N(KvDb::MeasurementValue measurement) {                                                \
    return variableDefault<T>(measurement, __VA_ARGS__);                                                               \
  }
#include "Variables/DimensionVariables.def"

int KvDimensionInfo::dimfit() const { return KvDmUtil::dimfit(m_dimatfit, m_dimtmove); }
int KvDimensionInfo::dimunit() const { return KvDmUtil::dimunit(m_dimlunit, m_dimfrac); }

// Overwrites both newer settings, whatever they were before.
void KvDimensionInfo::setDimfit(int fit) {
  m_dimtmove = static_cast<KvInt16>(KvDmUtil::dimtmove(fit));
  m_dimatfit = static_cast<KvInt16>(KvDmUtil::dimatfit(fit));
}

void KvDimensionInfo::setDimunit(int unit) {
  m_dimfrac = static_cast<KvInt16>(KvDmUtil::dimfrac(unit));
  m_dimlunit = static_cast<KvInt16>(KvDmUtil::dimlunit(unit));
}

using namespace KvDimValues;

// Both arrays have the order of Form, so one index fits both: 2 gives 1040 here and 40 below.
const int* KvDimInfoResBufValidator::xdata_codes() { return kXDataCodes; }
const int* KvDimInfoResBufValidator::dxf_codes() { return kDxfCodes; }

// Two variables with the same code would not compile, as the cases would collide. A color is
// reduced to its index.
KvResBufPtr KvDimensionInfo::getByDxfCode(int code) const {
  switch (code) {
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  case Dxf: {                                                                                                          \
    return toXData(m_dim##N);                                                                                          \
  }
#include "Variables/DimensionVariables.def"
  }
  return nullptr;
}

void KvDimensionInfo::setByDxfCode(int code, const KvResBuf* value, KvDbDatabase* database) {
  // A failed conversion also throws, before the assignment, so the variable keeps its value.
  if (!value) throw KvError_InvalidResBuf();
  switch (code) {
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  case Dxf:                                                                                                            \
    m_dim##N = fromResBuf<T>(*value, database);                                                                        \
    break;
#include "Variables/DimensionVariables.def"
  // arrowheads, by the names of their blocks
  case 5: m_dimblk = KvDmUtil::getArrowId(value->getString(), database); break;
  // These set the same members as the codes for handles, so the group stored last wins.
  case 6: m_dimblk1 = KvDmUtil::getArrowId(value->getString(), database); break;
  case 7: m_dimblk2 = KvDmUtil::getArrowId(value->getString(), database); break;
  }
}
