// KvGUID: an identifier of 16 bytes, kept in the order that files hold: a 32-bit and two 16-bit numbers, little-endian,
// then eight bytes. Ordered by these bytes, so that it can key a map.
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
  explicit KvGUID(const KvString& text); // with or without braces, either case; eInvalidInput for any other text
  static KvGUID random();                // version 4
  auto operator<=>(const KvGUID&) const = default;

  const Bytes& bytes() const { return m_bytes; }
  KvString toString() const; // "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", upper case

private:
  Bytes m_bytes{};
};
