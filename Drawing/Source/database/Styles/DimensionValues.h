// Converts the values of dimension variables to the form of extended data, and back.
#pragma once

#include "CmColor.h"
#include "DbDxfFiler.h"
#include "ResBuf.h"
#include <type_traits>
#include <vector>

namespace KvDimValues {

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

inline KvCmColor colorFrom(const KvResBuf& buffer) {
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

} // namespace KvDimValues

// --- the text style, linetypes and arrow blocks to which the dimension overrides of an object refer. Only the extended
// data contains them: as handles, or arrow blocks also by name.

struct KvDimOverrideId {
  int code; // of the variable
  KvDbObjectId id;
  bool isByName;
};
std::vector<KvDimOverrideId> kvdbIdsInDimOverrides(const KvDbObject* object);
void kvdbReplaceInDimOverrides(KvDbObject* object, const KvDimOverrideId& former, const KvDbObjectId& id);
