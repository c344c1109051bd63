#include "DwgSums.h"

#include <array>
#include <zlib.h>

// Table k: what a byte adds to the sum when k more follow it.
static constexpr auto kCrcTables = [] {
  std::array<std::array<KvUInt16, 256>, 8> tables{};
  for (unsigned byte = 0; byte < 256; ++byte) {
    unsigned crc = byte;
    for (auto& table : tables) {
      for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
      table[byte] = static_cast<KvUInt16>(crc);
    }
  }
  return tables;
}();

KvUInt16 kvDwgCrc16(KvDwgByteSpan bytes) {
  const auto& t = kCrcTables;
  unsigned crc = 0xC0C1;
  const KvUInt8 *at = bytes.data(), *const end = at + bytes.size();
  for (; end - at >= 8; at += 8)
    crc = t[7][at[0] ^ (crc & 0xFF)] ^ t[6][at[1] ^ crc >> 8] ^ t[5][at[2]] ^ t[4][at[3]] ^ t[3][at[4]] ^ t[2][at[5]] ^
          t[1][at[6]] ^ t[0][at[7]];
  for (; at != end; ++at) crc = crc >> 8 ^ t[0][*at ^ (crc & 0xFF)];
  return static_cast<KvUInt16>(crc);
}

KvUInt32 kvDwgCrc32(KvDwgByteSpan bytes) { return static_cast<KvUInt32>(crc32_z(0, bytes.data(), bytes.size())); }

KvUInt32 kvDwgPageSum(KvDwgByteSpan bytes, KvUInt32 seed) {
  return bytes.empty() ? seed : static_cast<KvUInt32>(adler32_z(seed, bytes.data(), bytes.size()));
}

void kvDwgMask(std::span<KvUInt8> bytes) {
  KvUInt32 state = 1;
  for (KvUInt8& byte : bytes) {
    state = state * 0x343FD + 0x269EC3;
    byte ^= static_cast<KvUInt8>(state >> 16);
  }
}
