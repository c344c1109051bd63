#include "DimensionInfo.h"

#include "DbDimUtil.h"
#include "DbDxfFiler.h"
#include "Variables/VariableDefault.h"
#include <type_traits>

void KvDimensionInfo::setDefaultVar(KvDb::MeasurementValue measurement) {
#define KV_DIM(N, ...) m_dim##N = defValDim##N(measurement);
#include "Variables/DimensionVariables.def"
}

#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  T KvDimensionInfo::defValDim##N(KvDb::MeasurementValue measurement) {                                                \
    return variableDefault<T>(measurement, __VA_ARGS__);                                                               \
  }
#include "Variables/DimensionVariables.def"

int KvDimensionInfo::dimfit() const { return KvDmUtil::dimfit(m_dimatfit, m_dimtmove); }
int KvDimensionInfo::dimunit() const { return KvDmUtil::dimunit(m_dimlunit, m_dimfrac); }

void KvDimensionInfo::setDimfit(int fit) {
  m_dimtmove = static_cast<KvInt16>(KvDmUtil::dimtmove(fit));
  m_dimatfit = static_cast<KvInt16>(KvDmUtil::dimatfit(fit));
}

void KvDimensionInfo::setDimunit(int unit) {
  m_dimfrac = static_cast<KvInt16>(KvDmUtil::dimfrac(unit));
  m_dimlunit = static_cast<KvInt16>(KvDmUtil::dimlunit(unit));
}

namespace {

enum Form { kText, kHandle, kReal, kInt16, kInt32, kEnd };
constexpr int kXDataCodes[] = {1000, 1005, 1040, 1070, 1090, 0};
constexpr int kDxfCodes[] = {1, 340, 40, 70, 90, 0};

template<class T> KvResBufPtr toXData(const T& value) {
  if constexpr (std::is_same_v<T, double>)
    return KvResBuf::newRb(kXDataCodes[kReal], value);
  else if constexpr (std::is_same_v<T, KvString>)
    return KvResBuf::newRb(kXDataCodes[kText], value);
  else if constexpr (std::is_same_v<T, KvCmColor>)
    return toXData(value.colorIndex());
  else if constexpr (std::is_base_of_v<KvDbObjectId, T>) {
    KvResBufPtr buffer = KvResBuf::newRb(kXDataCodes[kHandle]);
    buffer->setHandle(value.getNonForwardedHandle());
    return buffer;
  } else
    return KvResBuf::newRb(kXDataCodes[kInt16], static_cast<KvInt16>(value));
}

KvCmColor colorFrom(const KvResBuf& buffer) {
  if (buffer.restype() == KvResBuf::kRtColor) return buffer.getColor();
  const KvDxfCode::Type type = KvDxfCode::_getType(buffer.restype());
  if (type != KvDxfCode::Integer16 && type != KvDxfCode::Integer32) throw KvError(eInvalidResBuf);
  const KvInt32 index = buffer.getInt32();
  KvCmColor color;
  color.setColorIndex(index < 0 || index > KvCmColor::MaxColorIndex ? 0 : static_cast<KvUInt16>(index));
  return color;
}

template<class T> T fromResBuf(const KvResBuf& buffer, KvDbDatabase* database) {
  if constexpr (std::is_same_v<T, bool>)
    return buffer.getBool();
  else if constexpr (std::is_same_v<T, double>)
    return buffer.getDouble();
  else if constexpr (std::is_same_v<T, KvString>)
    return buffer.getString();
  else if constexpr (std::is_same_v<T, KvCmColor>)
    return colorFrom(buffer);
  else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    return buffer.getObjectId(database);
  else if constexpr (sizeof(T) == 1)
    return static_cast<T>(buffer.getInt8());
  else
    return static_cast<T>(buffer.getInt16());
}

} // namespace

const int* KvDimInfoResBufValidator::xdata_codes() { return kXDataCodes; }
const int* KvDimInfoResBufValidator::dxf_codes() { return kDxfCodes; }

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
  if (!value) throw KvError_InvalidResBuf();
  switch (code) {
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  case Dxf:                                                                                                            \
    m_dim##N = fromResBuf<T>(*value, database);                                                                        \
    break;
#include "Variables/DimensionVariables.def"
  // arrowheads by the names of their blocks
  case 5: m_dimblk = KvDmUtil::getArrowId(value->getString(), database); break;
  case 6: m_dimblk1 = KvDmUtil::getArrowId(value->getString(), database); break;
  case 7: m_dimblk2 = KvDmUtil::getArrowId(value->getString(), database); break;
  }
}
