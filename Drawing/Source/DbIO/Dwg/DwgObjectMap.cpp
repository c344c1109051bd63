// Blocks of a size, pairs of steps (handle, place) and a CRC; an empty block ends the map. Size and CRC have their high
// byte first. A step has seven bits a byte, the lowest first; the last byte of a place's step gives one up for the
// sign.
#include "DwgObjectMap.h"

#include "DwgSums.h"

namespace {

constexpr size_t kLargestBlock = 2032, kLargestPair = 15;
constexpr unsigned kMore = 0x80, kNegative = 0x40;

KvUInt8* putStep(KvUInt8* out, KvUInt64 step, unsigned lastByteBelow, unsigned sign = 0) {
  for (; step >= lastByteBelow; step >>= 7) *out++ = static_cast<KvUInt8>(step | kMore);
  *out = static_cast<KvUInt8>(step | sign);
  return out + 1;
}

KvUInt64 takeStep(KvDwgByteReader& in, unsigned signBit) { // a negative one as its complement
  KvUInt64 step = 0;
  for (unsigned shift = 0;; shift += 7) {
    in.require(shift < 64);
    const unsigned byte = in.u8();
    if (byte & kMore) {
      step |= KvUInt64(byte & ~kMore) << shift;
      continue;
    }
    step |= KvUInt64(byte & ~signBit) << shift;
    return byte & signBit ? 0 - step : step;
  }
}

KvUInt16 swapped(size_t value) { return static_cast<KvUInt16>(value << 8 | value >> 8); }

// Stable. Objects are written in long runs of ascending handles, so only what overlaps is merged.
void sortByHandle(KvDwgObjectMap::iterator first, KvDwgObjectMap::iterator last) {
  const auto isBefore = [](const KvDwgObjectPlace& a, const KvDwgObjectPlace& b) { return a.handle < b.handle; };
  if (std::is_sorted(first, last, isBefore)) return;
  const auto middle = first + (last - first) / 2;
  sortByHandle(first, middle);
  sortByHandle(middle, last);
  std::inplace_merge(std::upper_bound(first, middle, *middle, isBefore), middle,
                     std::lower_bound(middle, last, middle[-1], isBefore), isBefore);
}

} // namespace

void kvDwgSortObjectMap(KvDwgObjectMap& map) {
  using Entry = const KvDwgObjectPlace&;
  sortByHandle(map.begin(), map.end());
  map.erase(std::unique(map.begin(), map.end(), [](Entry a, Entry b) { return a.handle == b.handle; }), map.end());
}

KvDwgBytes kvDwgWriteObjectMap(const KvDwgObjectMap& map, KvUInt32 addedToPlaces) {
  KvDwgBytes out;
  out.reserve(3 * map.size());
  for (auto entry = map.begin();;) {
    KvUInt8 block[kLargestBlock], *end = block + 2;
    KvDwgObjectPlace last{0, 0};
    for (; entry != map.end() && end <= block + (kLargestBlock - kLargestPair); ++entry) {
      const KvUInt32 place = entry->place + addedToPlaces;
      end = putStep(end, entry->handle - last.handle, kMore);
      end = place < last.place ? putStep(end, last.place - place, kNegative, kNegative)
                               : putStep(end, place - last.place, kNegative);
      last = {entry->handle, place};
    }
    const auto size = static_cast<size_t>(end - block);
    kvDwgStore<KvUInt16>(block, swapped(size));
    KvDwgByteWriter(out).bytes({block, size}).u16(swapped(kvDwgCrc16({block, size})));
    if (size == 2) return out;
  }
}

KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces) {
  constexpr KvChar kPart[] = L"object map";
  KvDwgObjectMap map;
  map.reserve(bytes.size() / 2); // the most; what is not used is never touched
  for (KvDwgByteReader in(bytes, kPart);;) {
    const size_t size = swapped(KvDwgByteReader(in).u16());
    const KvDwgByteSpan block = in.take(size);
    in.require(size >= 2 && swapped(in.u16()) == kvDwgCrc16(block));
    if (size == 2) return map;
    KvUInt64 handle = 0, place = 0;
    for (KvDwgByteReader pairs(block.subspan(2), kPart); pairs.left();) {
      handle += takeStep(pairs, 0);
      place += takeStep(pairs, kNegative);
      in.require(handle > (map.empty() ? 0 : map.back().handle) && place < endOfPlaces);
      map.push_back({handle, static_cast<KvUInt32>(place)});
    }
  }
}
