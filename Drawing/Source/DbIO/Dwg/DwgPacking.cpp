//   packed = run, { copy, run }, 11 00 00
//
//   run of n bytes       1 to 3: in the low two bits (r) of the copy before it; 4 to 18: n - 3; more: 00, long n - 18
//   copy of n, d back    n 3 to 14, d to 400h     (n + 1) * 16 + (d - 1) % 4 * 4 + r, (d - 1) / 4
//                        d to 4000h               20h + n - 2, or 20h and long n - 33; pair d - 1
//                        d to 7FFFh               10h + n - 2, or 10h and long n - 9; pair d - 4000h
//   long m               a 00 for each 255, then the rest, 1 to 255
//   pair v               v % 64 * 4 + r, v / 64
#include "DwgPacking.h"

#include <bit>
#include <cstring>
#include <utility>

namespace {

constexpr unsigned kEndCode = 0x11, kFarCopy = 0x10, kNearCopy = 0x20, kShortCopy = 0x40;
constexpr size_t kNear = 0x4000, kFarthest = 0x7FFF, kLeastRun = 4;
constexpr size_t kShortDistance = 0x400, kLeastCopy = 3;
constexpr size_t kStride = 16; // most runs and copies are shorter; copying a constant number of bytes is much faster

class Packer {
public:
  explicit Packer(KvUInt8* out) : m_out(out) {}

  void run(const KvUInt8* bytes, size_t n) {
    if (n == 0) return;
    if (n < kLeastRun)
      m_out[-2] |= static_cast<KvUInt8>(n);
    else
      putLength(0, n - 3, 15);
    std::memcpy(m_out, bytes, n);
    m_out += n;
  }

  void runAheadOfCopy(const KvUInt8* bytes, size_t n) { // kStride bytes must be readable
    if (n > kStride) return run(bytes, n);
    const bool hasCode = n >= kLeastRun;
    *m_out = static_cast<KvUInt8>(n - 3);
    m_out[hasCode ? 0 : -2] |= static_cast<KvUInt8>(hasCode ? 0 : n);
    std::memcpy(m_out += hasCode, bytes, kStride);
    m_out += n;
  }

  void copy(size_t n, size_t distance) {
    if (n <= 14 && distance <= kShortDistance) {
      put((n + 1) * 16 + (distance - 1) % 4 * 4);
      return put((distance - 1) / 4);
    }
    const bool isNear = distance <= kNear;
    putLength(isNear ? kNearCopy : kFarCopy, n - 2, isNear ? 31 : 7);
    const size_t pair = distance - (isNear ? 1 : kNear);
    put(pair % 64 * 4);
    put(pair / 64);
  }

  KvUInt8* finish() {
    for (const unsigned byte : {kEndCode, 0u, 0u}) put(byte);
    return m_out;
  }

private:
  void put(size_t byte) { *m_out++ = static_cast<KvUInt8>(byte); }
  void putLength(unsigned code, size_t length, size_t mostInCode) {
    if (length <= mostInCode) return put(code + length);
    put(code);
    for (length -= mostInCode; length > 255; length -= 255) put(0);
    put(length);
  }
  KvUInt8* m_out;
};

// The number of equal bytes at the beginning of two words.
size_t equalInWord(const KvUInt8* one, const KvUInt8* other) {
  return static_cast<size_t>(std::countr_zero(kvDwgNumberAt<KvUInt64>(one) ^ kvDwgNumberAt<KvUInt64>(other))) / 8;
}

size_t equalBytes(const KvUInt8* earlier, const KvUInt8* at, const KvUInt8* end) {
  const size_t most = static_cast<size_t>(end - at);
  size_t n = 0;
  for (; n + 8 <= most; n += 8)
    if (const size_t equal = equalInWord(earlier + n, at + n); equal < 8) return n + equal;
  while (n < most && earlier[n] == at[n]) ++n;
  return n;
}

// Remembers the last position of each sequence of kBytes bytes. Different sequences may share an entry, so the result
// must be checked, but it is never before the start.
template<unsigned kBytes> class LastSeen {
public:
  size_t note(const KvUInt8* data, size_t at) { // returns the distance to the previous position
    KvUInt16& place = m_places[kvDwgNumberAt<KvUInt64>(data + at) * (0x9E3779B185EBCA87 << (64 - 8 * kBytes)) >> 52];
    return static_cast<KvUInt16>(at - std::exchange(place, static_cast<KvUInt16>(at)));
  }

private:
  KvUInt16 m_places[4096] = {};
};

class Unpacker {
public:
  Unpacker(KvDwgByteSpan packed, std::span<KvUInt8> room) : m_packed(packed), m_room(room) {}
  size_t produced() const { return m_out; }

  bool unpack() {
    for (size_t run = 0;;) {
      unsigned code = next();
      if (run == 0 && code < kFarCopy) {
        if (!plainBytes(length(code, 15) + 3)) return false;
        code = next();
      }
      if (code == kEndCode) return true;
      if (code < kFarCopy) return false;
      const Copy copy = copyOf(code);
      if (m_in > m_packed.size() || !repeat(copy) || !plainBytes(run = copy.run)) return false;
    }
  }

private:
  struct Copy {
    size_t length, distance, run;
  };

  // Returns 1 after the end of the data: this ends a long number and is no valid code. The caller compares m_in with
  // the size.
  unsigned next() { return m_in++ < m_packed.size() ? m_packed[m_in - 1] : 1; }

  size_t length(unsigned inCode, size_t mostInCode) {
    if (inCode) return inCode;
    unsigned byte;
    while ((byte = next()) == 0) mostInCode += 255;
    return mostInCode + byte;
  }

  Copy withPair(size_t length, size_t leastDistance) {
    const unsigned low = next(), high = next();
    return {length, leastDistance + low / 4 + high * 64, low % 4};
  }

  Copy copyOf(unsigned code) {
    if (code >= kShortCopy) return {code / 16 - 1, next() * 4 + code / 4 % 4 + 1, code % 4};
    if (code >= kNearCopy) return withPair(length(code % 32, 31) + 2, 1);
    const size_t start = m_in;
    const Copy far = withPair(length(code % 8, 7) + 2, code & 8 ? 2 * kNear : kNear);
    if (!(code & 8) || far.distance <= m_out) return far;
    m_in = start; // some writers use this bit as part of the length
    return withPair(code % 16 + 2, kNear);
  }

  bool plainBytes(size_t n) {
    if (m_in + n > m_packed.size() || n > m_room.size() - m_out) return false;
    if (n <= kStride && m_in + kStride <= m_packed.size() && m_out + kStride <= m_room.size())
      std::memcpy(m_room.data() + m_out, m_packed.data() + m_in, kStride);
    else
      std::copy_n(m_packed.data() + m_in, n, m_room.data() + m_out);
    m_in += n;
    m_out += n;
    return true;
  }

  bool repeat(const Copy& copy) {
    const size_t room = m_room.size() - m_out;
    if (copy.distance > m_out || copy.length > room) return false;
    KvUInt8* const to = m_room.data() + m_out;
    const KvUInt8* const from = to - copy.distance;
    if (copy.length <= std::min(copy.distance, kStride) && kStride <= room)
      std::memmove(to, from, kStride);
    else if (copy.distance >= 8 && copy.length + 8 <= room)
      for (size_t i = 0; i < copy.length; i += 8) std::memcpy(to + i, from + i, 8);
    else
      for (size_t i = 0; i < copy.length; ++i) to[i] = from[i];
    m_out += copy.length;
    return true;
  }

  KvDwgByteSpan m_packed;
  std::span<KvUInt8> m_room;
  size_t m_in = 0, m_out = 0;
};

} // namespace

// Objects have many short sequences in common, so a match begins with three equal bytes. The last position with six
// equal bytes often gives a longer match.
void kvDwgPack(KvDwgByteSpan plain, KvDwgBytes& packed) {
  if (!plain.empty() && plain.size() < kLeastRun) throw KvError(eInvalidInput);
  const size_t start = packed.size(), size = plain.size();
  // In the worst case, each run of four and copy of three takes one more byte.
  packed.resize(start + size + size / 7 + 2 * kStride);
  Packer packer(packed.data() + start);
  const KvUInt8* const data = plain.data();
  LastSeen<kLeastCopy> three;
  LastSeen<6> six;
  size_t done = 0;
  for (size_t at = kLeastRun; at + kStride <= size; ++at) {
    const KvUInt8* const here = data + at;
    const size_t near = three.note(data, at);
    if ((kvDwgNumberAt<KvUInt32>(here - near) ^ kvDwgNumberAt<KvUInt32>(here)) << 8) continue;
    const size_t far = six.note(data, at);
    const bool isFarBetter = equalInWord(here - far, here) > equalInWord(here - near, here) + (far > kShortDistance);
    const size_t distance = isFarBetter ? far : near;
    if (distance == 0 || distance > kFarthest) continue;
    const size_t length = equalBytes(here - distance, here, data + size);
    if (length == kLeastCopy && distance > kNear) continue; // its code would mean the end of the data
    three.note(data, at + 1);
    packer.runAheadOfCopy(data + done, at - done);
    packer.copy(length, distance);
    done = at + length;
    at = done - 1;
  }
  packer.run(data + done, size - done);
  packed.resize(static_cast<size_t>(packer.finish() - packed.data()));
}

bool kvDwgUnpack(KvDwgByteSpan packed, KvUInt32 limit, KvDwgBytes& plain) {
  plain.resize(std::min<KvUInt64>(limit, kvDwgMostUnpacked(packed.size())));
  Unpacker unpacker(packed, plain);
  const bool isSound = unpacker.unpack();
  plain.resize(unpacker.produced());
  return isSound;
}
