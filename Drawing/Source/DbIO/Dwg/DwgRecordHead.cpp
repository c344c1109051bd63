#include "DwgRecordHead.h"

#include "DwgStream.h"
#include "DwgSums.h"
#include <cstring>

namespace {

// Reads bits like a stream, but returns zeros after the end instead of throwing: a search tries every byte as the start
// of a record.
class HeadBits {
public:
  explicit HeadBits(KvDwgByteSpan bytes) {
    if (bytes.size() >= KvDwgRecordHead::kLongest)
      std::memcpy(m_bytes, bytes.data(), KvDwgRecordHead::kLongest);
    else
      std::copy(bytes.begin(), bytes.end(), m_bytes);
  }
  unsigned position() const { return m_position; }
  KvUInt32 take(unsigned n) { // n is from 1 to 32
    KvUInt64 word;
    std::memcpy(&word, m_bytes + m_position / 8, sizeof word);
    word = kvBigEndian(word) << m_position % 8;
    m_position += n;
    return static_cast<KvUInt32>(word >> (64 - n));
  }
  KvUInt32 raw(unsigned bytes) { return __builtin_bswap32(take(8 * bytes)) >> (32 - 8 * bytes); }

  KvUInt64 size(unsigned bytesOfUnit, unsigned mostUnits) { // the highest bit of a unit is set if another one follows
    const unsigned bits = 8 * bytesOfUnit - 1;
    KvUInt64 value = 0;
    for (unsigned i = 0; i < mostUnits; ++i) {
      const KvUInt64 unit = raw(bytesOfUnit);
      value |= (unit & ((1u << bits) - 1)) << bits * i;
      if (!(unit >> bits)) return value;
    }
    return ~KvUInt32(0) * KvUInt64(8);
  }
  KvUInt32 type(bool hasShortForm) {
    constexpr KvUInt32 kSecondRange = 0x1F0;
    const KvUInt32 form = take(2);
    if (hasShortForm) return form == 0 ? take(8) : form == 1 ? kSecondRange + take(8) : raw(2);
    return form == 0 ? raw(2) : form == 1 ? take(8) : form == 2 ? 0 : 256;
  }
  KvUInt64 ownHandle() { // 0 if it is invalid
    KvUInt64 handle = 0;
    if (KvUInt32 bytes = take(8); bytes <= 8)
      for (; bytes; --bytes) handle = handle << 8 | take(8);
    return handle;
  }

private:
  KvUInt8 m_bytes[KvDwgRecordHead::kLongest + 8] = {};
  unsigned m_position = 0;
};

} // namespace

std::optional<KvDwgRecordHead> KvDwgRecordHead::of(KvDwgByteSpan start, KvUInt32 room, KvDb::DwgVersion version) {
  const bool isNewer = version >= KvDb::vAC24;
  HeadBits in(start);
  const KvUInt64 size = in.size(2, 3), referenceBits = isNewer ? in.size(1, 5) : 0;
  const KvUInt32 lead = in.position() / 8;
  if (lead + size + 2 > room || referenceBits > 8 * size) return {};
  const auto type = static_cast<KvUInt16>(in.type(isNewer));
  const KvUInt64 firstReference = isNewer ? 8 * size - referenceBits : in.raw(4);
  const KvUInt64 handle = in.ownHandle(), endOfHead = in.position() - 8 * lead;
  if (type == 0 || handle == 0 || firstReference < endOfHead || firstReference > 8 * size) return {};
  return KvDwgRecordHead{lead, static_cast<KvUInt32>(size), type, handle, endOfHead, firstReference};
}

bool kvDwgEndsWithCrc(KvDwgByteSpan bytes) {
  return kvDwgCrc16(bytes.first(bytes.size() - 2)) == kvDwgNumberAt<KvUInt16>(bytes.last(2).data());
}

KvDwgObjectMap kvDwgFindRecords(KvDwgByteSpan bytes, KvDb::DwgVersion version) {
  // In damaged data, every byte could look like the start of a record that extends to the end. After too many wrong
  // CRCs, only short records are checked.
  constexpr KvUInt64 kMostSummedInVain = 1u << 30;
  KvUInt64 summedInVain = 0;
  KvDwgObjectMap map;
  for (KvUInt32 place = 0; place < bytes.size();) {
    const KvDwgByteSpan rest = bytes.subspan(place);
    const KvUInt64 room =
        std::min<KvUInt64>(rest.size(), summedInVain < kMostSummedInVain ? rest.size() : KvDwgRecordHead::kShortRecord);
    const auto head = KvDwgRecordHead::of(rest, static_cast<KvUInt32>(room), version);
    if (head && kvDwgEndsWithCrc(rest.first(head->length()))) {
      map.push_back({head->handle, place});
      place += head->length();
    } else {
      summedInVain += head ? head->length() : 0;
      ++place;
    }
  }
  std::reverse(map.begin(), map.end());
  kvDwgSortObjectMap(map);
  return map;
}
