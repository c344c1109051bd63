#include "DwgSums.h"

#include <array>
#include <zlib.h>

// Table k contains the contribution of a byte that is followed by k more.
static constexpr auto kCrcTables = [] {
  std::array<std::array<KvUInt32, 256>, 8> tables{};
  for (unsigned byte = 0; byte < 256; ++byte) {
    unsigned crc = byte;
    for (auto& table : tables) {
      for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
      table[byte] = crc;
    }
  }
  return tables;
}();

// `start` only affects the first two bytes, so the others can be processed without waiting for it.
static inline KvUInt32 crcOfEight(KvUInt64 bytes, KvUInt32 start) {
  const auto& t = kCrcTables;
  const auto low = static_cast<KvUInt32>(bytes), high = static_cast<KvUInt32>(bytes >> 32);
  const KvUInt32 others = t[5][low >> 16 & 0xFF] ^ t[4][low >> 24] ^ t[3][high & 0xFF] ^ t[2][high >> 8 & 0xFF] ^
                          t[1][high >> 16 & 0xFF] ^ t[0][high >> 24];
  return others ^ t[7][(low ^ start) & 0xFF] ^ t[6][(low ^ start) >> 8 & 0xFF];
}

KvUInt16 kvDwgCrc16(KvDwgByteSpan bytes) {
  KvUInt32 crc = 0xC0C1;
  if (bytes.size() < 8) {
    for (const KvUInt8 byte : bytes) crc = crc >> 8 ^ kCrcTables[0][byte ^ (crc & 0xFF)];
    return static_cast<KvUInt16>(crc);
  }
  const KvUInt8 *at = bytes.data(), *const last = at + bytes.size() - 8;
  for (; at < last; at += 8) crc = crcOfEight(kvDwgNumberAt<KvUInt64>(at), crc);
  // One to eight bytes are left. They are processed in one step too, after zeros, which do not change the sum.
  const auto summed = 8 * static_cast<unsigned>(at - last);
  const KvUInt64 rest = (kvDwgNumberAt<KvUInt64>(last) >> summed ^ crc) << summed;
  return static_cast<KvUInt16>(crcOfEight(rest, 0) ^ (summed == 56 ? crc >> 8 : 0));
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
