/*
 * Converts a handle between 64 bits and hexadecimal text. Parsing leaves 0 unless the whole text
 * is digits between optional spaces; printing fills its buffer from the end, so 0 gives "0".
 */
#include "KvDbHandle.h"

#include "KvCaseMapping.h"

KvDbHandle::KvDbHandle(const KvString& hexText) : m_value(0) {
  const KvChar* p = hexText.c_str();
  while (kvIsSpace(*p)) ++p;
  KvUInt64 value = 0;
  for (int digit; (digit = kvHexDigit(*p)) >= 0; ++p) {
    if (value >> 60) return; // a 17th digit
    value = value << 4 | static_cast<KvUInt64>(digit);
  }
  while (kvIsSpace(*p)) ++p;
  if (!*p) m_value = value;
}

KvString KvDbHandle::ascii() const {
  KvChar text[17] = {};
  KvChar* start = text + 16;
  KvUInt64 rest = m_value;
  do *--start = L"0123456789ABCDEF"[rest & 15];
  while (rest >>= 4);
  return KvString(start);
}
