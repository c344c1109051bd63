// The map consists of blocks: the size, pairs of differences to the previous entry (handle, position), and a CRC. An
// empty block ends the map. Size and CRC have the high byte first. A difference is stored with seven bits a byte,
// lowest first; the last byte of the difference of a position has six bits and the sign.
#include "DwgObjectMap.h"

#include "DwgSums.h"
#include "KvLargePages.h"
#include <utility>

namespace {

constexpr size_t kLargestBlock = 2032, kLargestPair = 15;
constexpr unsigned kMore = 0x80, kNegative = 0x40;

KvUInt8* putStep(KvUInt8* out, KvUInt64 step, unsigned lastByteBelow, unsigned sign = 0) {
  for (; step >= lastByteBelow; step >>= 7) *out++ = static_cast<KvUInt8>(step | kMore);
  *out = static_cast<KvUInt8>(step | sign);
  return out + 1;
}

KvUInt64 takeStep(KvDwgByteReader& in, unsigned signBit) { // a negative difference is returned as its two's complement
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

void putBlock(KvDwgBytes& out, std::span<KvUInt8> block) { // the first two bytes of `block` are reserved for its size
  kvDwgStore<KvUInt16>(block.data(), swapped(block.size()));
  KvDwgByteWriter(out).bytes(block).u16(swapped(kvDwgCrc16(block)));
}

} // namespace

void kvDwgSortObjectMap(KvDwgObjectMap& map) {
  using Entry = const KvDwgObjectPlace&;
  std::stable_sort(map.begin(), map.end(), [](Entry a, Entry b) { return a.handle < b.handle; });
  map.erase(std::unique(map.begin(), map.end(), [](Entry a, Entry b) { return a.handle == b.handle; }), map.end());
}

void KvDwgObjectMapWriter::add(KvUInt64 handle, KvUInt32 place) {
  if (m_runs.empty() || handle != m_runs.back().handle + m_runs.back().size)
    m_runs.push_back({handle, static_cast<KvUInt32>(m_places.size()), 0});
  m_places.push_back(place);
  ++m_runs.back().size;
}

void KvDwgObjectMapWriter::sort() {
  std::ranges::stable_sort(m_runs, {}, &Run::handle);
  KvUInt64 last = 0;
  for (Run& run : m_runs) {
    for (; run.size && run.handle <= last; --run.size) ++run.handle, ++run.first;
    if (run.size) last = run.handle + run.size - 1;
  }
}

KvDwgBytes KvDwgObjectMapWriter::bytes(KvUInt32 addedToPlaces) const {
  KvDwgBytes out;
  out.reserve(3 * size());
  KvUInt8 block[kLargestBlock], *const pairs = block + 2, *end = pairs;
  KvDwgObjectPlace last{0, 0};
  for (const Run& run : m_runs)
    for (KvUInt32 i = 0; i < run.size; ++i) {
      if (end > block + (kLargestBlock - kLargestPair)) {
        putBlock(out, {block, std::exchange(end, pairs)});
        last = {0, 0};
      }
      const KvDwgObjectPlace entry{run.handle + i, m_places[run.first + i] + addedToPlaces};
      end = putStep(end, entry.handle - last.handle, kMore);
      end = entry.place < last.place ? putStep(end, last.place - entry.place, kNegative, kNegative)
                                     : putStep(end, entry.place - last.place, kNegative);
      last = entry;
    }
  if (end != pairs) putBlock(out, {block, end});
  putBlock(out, {block, pairs});
  return out;
}

KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces, KvUInt64 mostObjects) {
  constexpr KvChar kPart[] = L"object map";
  KvDwgObjectMap map;
  map.reserve(bytes.size() / 2); // the maximum; unused memory is never touched
  kvrxPreferLargePages(map.data(), map.capacity() * sizeof(KvDwgObjectPlace));
  for (KvDwgByteReader in(bytes, kPart);;) {
    const size_t size = swapped(KvDwgByteReader(in).u16());
    const KvDwgByteSpan block = in.take(size);
    in.require(size >= 2 && swapped(in.u16()) == kvDwgCrc16(block));
    if (size == 2) return map;
    KvUInt64 handle = 0, place = 0;
    for (KvDwgByteReader pairs(block.subspan(2), kPart); pairs.left();) {
      handle += takeStep(pairs, 0);
      place += takeStep(pairs, kNegative);
      in.require(handle > (map.empty() ? 0 : map.back().handle) && place < endOfPlaces && map.size() < mostObjects);
      map.push_back({handle, static_cast<KvUInt32>(place)});
    }
  }
}
