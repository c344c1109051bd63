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

// --- reading

namespace {

constexpr KvChar kPart[] = L"object map";
constexpr KvUInt32 kAnyPlace = ~KvUInt32(0);
constexpr size_t kLongestBlock = 2 * kLargestBlock; // in damaged files; other programs write no longer ones either
constexpr KvUInt64 kMostChecked = 1u << 30;         // bytes; made-up blocks could overlap, and pages have many states

// Appends the entries of the next block. Returns false for the empty block.
inline bool takeBlock(KvDwgByteReader& in, KvDwgObjectMap& map, KvUInt32 endOfPlaces, KvUInt64 mostObjects) {
  const size_t size = swapped(KvDwgByteReader(in).u16());
  const KvDwgByteSpan block = in.take(size);
  in.require(size >= 2 && swapped(in.u16()) == kvDwgCrc16(block));
  KvUInt64 handle = 0, place = 0;
  for (KvDwgByteReader pairs(block.subspan(2), kPart); pairs.left();) {
    handle += takeStep(pairs, 0);
    place += takeStep(pairs, kNegative);
    in.require(handle > (map.empty() ? 0 : map.back().handle) && place < endOfPlaces && map.size() < mostObjects);
    map.push_back({handle, static_cast<KvUInt32>(place)});
  }
  return size > 2;
}

size_t sizeOfBlock(KvDwgByteSpan bytes) { // with its CRC
  return bytes.size() < 2 ? 4 : size_t(swapped(kvDwgNumberAt<KvUInt16>(bytes.data()))) + 2;
}

// If there is a sound block, appends its entries and removes it from `bytes`.
bool takeSoundBlock(KvDwgByteSpan& bytes, KvDwgObjectMap& map, KvUInt64 mostObjects) {
  const size_t size = sizeOfBlock(bytes), known = map.size();
  if (size < 4 || size > std::min(bytes.size(), kLongestBlock) ||
      swapped(kvDwgNumberAt<KvUInt16>(&bytes[size - 2])) != kvDwgCrc16(bytes.first(size - 2)))
    return false;
  try {
    KvDwgByteReader in(bytes, kPart);
    takeBlock(in, map, kAnyPlace, mostObjects);
  } catch (const KvError_DwgDamaged&) {
    map.resize(known);
    return false;
  }
  bytes = bytes.subspan(size);
  return true;
}

// A choice of pages that is sound so far.
struct Way {
  std::vector<size_t> chosen{};
  KvDwgBytes unread{}; // the start of a block that goes on in the next page
  KvUInt64 lastHandle = 0;
  bool isComplete = false;

  bool goOn(size_t state, const KvDwgBytes& page, KvUInt64 mostObjects) { // false if the page does not fit
    chosen.push_back(state);
    KvDwgByteWriter(unread).bytes(page);
    KvDwgByteSpan rest = unread;
    KvDwgObjectMap map{{lastHandle, 0}};
    while (!isComplete && sizeOfBlock(rest) <= rest.size()) {
      const size_t known = map.size();
      if (!takeSoundBlock(rest, map, mostObjects)) return false;
      isComplete = map.size() == known;
    }
    lastHandle = map.back().handle;
    unread = KvDwgBytes(rest.begin(), rest.end());
    return true;
  }
};

} // namespace

KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces, KvUInt64 mostObjects) {
  KvDwgObjectMap map;
  map.reserve(bytes.size() / 2); // the maximum; unused memory is never touched
  kvrxPreferLargePages(map.data(), map.capacity() * sizeof(KvDwgObjectPlace));
  for (KvDwgByteReader in(bytes, kPart); takeBlock(in, map, endOfPlaces, mostObjects);) {
  }
  return map;
}

KvDwgMapRemains kvDwgReadMapRemains(KvDwgByteSpan bytes, KvUInt64 mostObjects) {
  KvDwgMapRemains remains;
  KvDwgObjectMap& map = remains.entries;
  bool isLost = false; // what lies before the next block
  const auto endGap = [&](size_t known, KvUInt64 next) {
    remains.gaps.push_back({known ? map[known - 1].handle : 0, next});
  };
  for (KvUInt64 budget = kMostChecked; !bytes.empty() && budget;) {
    const size_t known = map.size();
    if (!takeSoundBlock(bytes, map, mostObjects)) {
      if (const size_t size = sizeOfBlock(bytes); size <= kLongestBlock) budget -= std::min<KvUInt64>(budget, size);
      bytes = bytes.subspan(1);
      isLost = true;
      continue;
    }
    const bool isEnd = map.size() == known;
    if (std::exchange(isLost, false)) endGap(known, isEnd ? ~KvUInt64(0) : map[known].handle);
    if (isEnd) return remains;
  }
  endGap(map.size(), ~KvUInt64(0));
  return remains;
}

bool kvDwgIsStartOfMap(const KvDwgBytes& page, KvUInt64 mostObjects) { return Way().goOn(0, page, mostObjects); }

std::vector<size_t> kvDwgChooseMapPages(const std::vector<std::vector<KvDwgBytes>>& pages, KvUInt64 mostObjects) {
  std::vector<Way> ways(1);
  Way best;
  KvUInt64 budget = kMostChecked;
  for (const std::vector<KvDwgBytes>& states : pages) {
    std::vector<Way> longer;
    for (size_t state = 0; state < states.size(); ++state)
      for (Way way : ways) {
        if (states[state].size() > budget) return best.chosen;
        budget -= states[state].size();
        if (!way.goOn(state, states[state], mostObjects)) continue;
        if (!way.isComplete) {
          longer.push_back(std::move(way));
          break; // what follows does not depend on the pages before this one
        }
        if (way.lastHandle >= best.lastHandle) best = std::move(way);
      }
    ways = std::move(longer);
  }
  return best.chosen;
}
