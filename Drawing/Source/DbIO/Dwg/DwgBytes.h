// The bytes of a DWG file outside its bit streams. Numbers are stored with the lowest byte first.
#pragma once

#include "KvError.h"
#include <algorithm>
#include <bit>
#include <concepts>
#include <cstring>
#include <span>
#include <vector>

using KvDwgBytes = std::vector<KvUInt8>;
using KvDwgByteSpan = std::span<const KvUInt8>;

class KvError_DwgDamaged : public KvError {
public:
  explicit KvError_DwgDamaged(const KvString& part) : KvError(L"The DWG file is damaged: " + part) {}
};

// Copies the bytes instead of casting the pointer, so `at` needs no alignment. Nothing is checked
// here: the caller must have sizeof(T) bytes at `at`. As a KvUInt16, the bytes 34 12 give 0x1234.
template<std::unsigned_integral T> T kvDwgNumberAt(const KvUInt8* at) {
  T value = 0;
  if constexpr (std::endian::native == std::endian::little)
    std::memcpy(&value, at, sizeof value);
  else
    for (size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value | T(at[i]) << 8 * i);
  return value;
}

// T cannot be deduced from `value`, so each call has to name the width that it stores. A wider
// argument is cut to T.
template<std::unsigned_integral T> void kvDwgStore(KvUInt8* at, std::type_identity_t<T> value) {
  for (size_t i = 0; i < sizeof(T); ++i) at[i] = static_cast<KvUInt8>(value >> 8 * i);
}

// Reads values from a sequence of bytes. Throws KvError_DwgDamaged, which names `part`, if the bytes end before the
// value.
class KvDwgByteReader {
public:
  KvDwgByteReader(KvDwgByteSpan bytes, const KvChar* part) : m_rest(bytes), m_part(part) {}
  size_t left() const { return m_rest.size(); }
  KvDwgByteSpan take(KvUInt64 n) {
    // Must come before first(), whose behaviour is undefined if n exceeds what is left.
    require(n <= left());
    const KvDwgByteSpan taken = m_rest.first(n);
    m_rest = m_rest.subspan(n);
    return taken;
  }
  KvUInt8 u8() { return take(1)[0]; }
  KvUInt16 u16() { return kvDwgNumberAt<KvUInt16>(take(2).data()); }
  KvUInt32 u32() { return kvDwgNumberAt<KvUInt32>(take(4).data()); }
  KvUInt64 u64() { return kvDwgNumberAt<KvUInt64>(take(8).data()); }
  void require(bool isSound) const {
    if (!isSound) [[unlikely]]
      throw KvError_DwgDamaged(m_part);
  }

private:
  // A view: the bytes must outlive the reader and the spans that take returns.
  KvDwgByteSpan m_rest;
  const KvChar* m_part;
};

// Appends values to a sequence of bytes.
class KvDwgByteWriter {
public:
  explicit KvDwgByteWriter(KvDwgBytes& bytes) : m_bytes(bytes) {}
  KvDwgByteWriter& u8(auto... values) { return put<KvUInt8>(values...); }
  KvDwgByteWriter& u16(auto... values) { return put<KvUInt16>(values...); }
  KvDwgByteWriter& u32(auto... values) { return put<KvUInt32>(values...); }
  KvDwgByteWriter& u64(auto... values) { return put<KvUInt64>(values...); }
  KvDwgByteWriter& bytes(KvDwgByteSpan bytes) {
    // `bytes` must not lie in the vector that is being extended, since resize may move its
    // contents.
    std::copy(bytes.begin(), bytes.end(), extend(bytes.size()));
    return *this;
  }
  KvDwgByteWriter& zeros(size_t n) {
    extend(n);
    return *this;
  }

private:
  // The fold runs from left to right, so the values are stored in the order of the arguments:
  // u32(place, size) appends 8 bytes, `place` first.
  template<class T> KvDwgByteWriter& put(auto... values) {
    (kvDwgStore<T>(extend(sizeof(T)), static_cast<T>(values)), ...);
    return *this;
  }
  // resize fills the new bytes with zeros, which is all that zeros() needs. The pointer is valid
  // until the vector grows again.
  KvUInt8* extend(size_t n) {
    m_bytes.resize(m_bytes.size() + n);
    return m_bytes.data() + m_bytes.size() - n;
  }
  KvDwgBytes& m_bytes;
};
