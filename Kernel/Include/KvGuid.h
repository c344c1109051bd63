// KvGUID: an identifier of 16 bytes, in the byte order of files: a 32-bit and two 16-bit numbers, little-endian, then
// eight bytes. operator<=> compares the bytes, so that a GUID can be the key of a map.
#pragma once

#include "KvString.h"
#include <array>
#include <compare>

class KvGUID {
public:
  using Bytes = std::array<KvUInt8, 16>;

  KvGUID() = default; // all zero
  explicit KvGUID(const Bytes& bytes) : m_bytes(bytes) {}
  explicit KvGUID(const KvUInt8 (&bytes)[16]) : m_bytes(std::to_array(bytes)) {}
  explicit KvGUID(const KvString& text); // with or without braces; throws eInvalidInput for other text
  static KvGUID random();                // version 4; throws if there are no random numbers
  auto operator<=>(const KvGUID&) const = default;

  const Bytes& bytes() const { return m_bytes; }
  KvString toString() const; // "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", upper case

private:
  Bytes m_bytes{};
};
