// KvDbHandle: the number that identifies an object in a drawing, unique within one database. 0 is the null handle.
#pragma once

#include "KvString.h"

class KvDbHandle {
public:
  constexpr KvDbHandle(KvUInt64 value = 0) : m_value(value) {}
  // Reads up to 16 hexadecimal digits, not counting leading zeros. White space before and after them is ignored. Any
  // other text gives the null handle.
  explicit KvDbHandle(const KvString& hexText);
  KvDbHandle& operator=(const KvString& hexText) { return *this = KvDbHandle(hexText); }

  constexpr operator KvUInt64() const { return m_value; }
  constexpr bool isNull() const { return m_value == 0; }
  KvDbHandle& operator+=(KvInt64 step) {
    m_value += static_cast<KvUInt64>(step);
    return *this;
  }
  KvDbHandle& operator++() { return *this += 1; }
  KvDbHandle& operator--() { return *this += -1; }
  KvString ascii() const; // upper-case hexadecimal without leading zeros, "0" for null

private:
  KvUInt64 m_value;
};
