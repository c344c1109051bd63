// Converting the values of system variables to result buffers and back.
#pragma once

#include "DbDatabase.h"
#include "Styles/DimensionValues.h"

// --- to a result buffer, which gets the code of the type

void bool_to_resbuf(bool value, KvResBuf* buffer);
void KvInt8_to_resbuf(KvInt8 value, KvResBuf* buffer);
void KvInt16_to_resbuf(KvInt16 value, KvResBuf* buffer);
void KvInt32_to_resbuf(KvInt32 value, KvResBuf* buffer);
void KvInt64_to_resbuf(KvInt64 value, KvResBuf* buffer);
void KvCodePageId_to_resbuf(KvCodePageId value, KvResBuf* buffer);
void double_to_resbuf(double value, KvResBuf* buffer);
void angle_to_resbuf(double value, KvResBuf* buffer);
void KvString_to_resbuf(const KvString& value, KvResBuf* buffer);
void KvGePoint2d_to_resbuf(const KvGePoint2d& value, KvResBuf* buffer);
void KvDbObjectId_to_resbuf(const KvDbObjectId& value, KvResBuf* buffer); // as a handle
void KvCmColor_to_resbuf(const KvCmColor& value, KvResBuf* buffer);
void KvDbDate_to_resbuf(const KvDbDate& value, KvResBuf* buffer);
void KvCmTransparency_to_resbuf(const KvCmTransparency& value, KvResBuf* buffer); // "ByLayer", "ByBlock", "." or "40"

// --- from a result buffer

// Converts a result buffer to the type of any variable. Throws the errors of the buffer's getters. Throws
// KvError_InvalidSysvarValue with the name if an integer does not fit into the type, signed or unsigned, or if a real
// or a point is not finite, because undo and files would change it to 0.
class KvVarValRef {
public:
  // throws eNullObject if `value` is null
  KvVarValRef(const KvResBuf* value, KvDbDatabase* database, const KvChar* name = L"");

  template<class T> operator T() const {
    requireFinite();
    if constexpr (std::is_same_v<T, KvGePoint2d>)
      return m_value.getPoint2d();
    else if constexpr (std::is_same_v<T, KvGeVector2d>)
      return m_value.getVector2d();
    else if constexpr (std::is_same_v<T, KvGePoint3d>)
      return m_value.getPoint3d();
    else if constexpr (std::is_same_v<T, KvCmTransparency>)
      return transparency();
    else if constexpr (std::is_same_v<T, KvDbAnnotationScalePtr>)
      return scale();
    else if constexpr (std::is_same_v<T, KvInt32> || std::is_same_v<T, KvUInt32>)
      return static_cast<T>(m_value.getInt32());
    else if constexpr (std::is_same_v<T, KvInt8> || std::is_same_v<T, KvUInt8> ||
                       std::is_same_v<T, KvDb::LoftParamType>)
      return static_cast<T>(int8());
    else if constexpr (std::is_enum_v<T> || std::is_same_v<T, KvInt16> || std::is_same_v<T, KvUInt16>)
      return static_cast<T>(int16());
    else
      return KvDimValues::fromResBuf<T>(m_value, m_pDatabase);
  }

private:
  KvInt8 int8() const;
  KvInt16 int16() const;
  void requireWidth(int bits) const;
  void requireFinite() const;
  KvCmTransparency transparency() const;
  KvDbAnnotationScalePtr scale() const; // throws KvError_InvalidSysvarValue if there is no scale with the name

  const KvResBuf& m_value;
  KvDbDatabase* m_pDatabase;
  const KvChar* m_name;
};
