// The object map of a DWG file: the position of each object, by handle.
#pragma once

#include "DwgBytes.h"

struct KvDwgObjectPlace {
  KvUInt64 handle;
  KvUInt32 place;
  bool operator==(const KvDwgObjectPlace&) const = default;
};
using KvDwgObjectMap = std::vector<KvDwgObjectPlace>; // sorted by handle

void kvDwgSortObjectMap(KvDwgObjectMap& map); // removes duplicates; the first entry with a handle is kept

// Collects the object map while a file is being written. Most objects are written in the order of their handles, so
// ranges of handles are stored.
class KvDwgObjectMapWriter {
public:
  void reserve(size_t objects) { m_places.reserve(objects); }
  void add(KvUInt64 handle, KvUInt32 place);
  size_t size() const { return m_places.size(); }
  void sort();                                    // also removes duplicates
  KvDwgBytes bytes(KvUInt32 addedToPlaces) const; // the entries must be sorted

private:
  struct Run {
    KvUInt64 handle;      // of the first object
    KvUInt32 first, size; // the range in m_places
  };
  std::vector<Run> m_runs;
  std::vector<KvUInt32> m_places;
};

// Throws KvError_DwgDamaged if the map is damaged, contains a handle twice, contains a position of `endOfPlaces` or
// more, or has more than `mostObjects` entries.
KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces, KvUInt64 mostObjects = ~KvUInt64(0));

// --- for damaged files

struct KvDwgMapRemains {
  KvDwgObjectMap entries; // of the undamaged blocks; the positions are not checked
  struct Gap {
    KvUInt64 after, before; // the handles of the entries beside it
  };
  std::vector<Gap> gaps; // sorted
  bool isInGap(KvUInt64 handle) const {
    const auto gap = std::ranges::upper_bound(gaps, handle, {}, &Gap::before);
    return gap != gaps.end() && handle > gap->after;
  }
};
KvDwgMapRemains kvDwgReadMapRemains(KvDwgByteSpan bytes, KvUInt64 mostObjects);

// Whether the blocks in the first page of an object map are undamaged.
bool kvDwgIsStartOfMap(const KvDwgBytes& page, KvUInt64 mostObjects);
// For each page of an object map, `pages` has the states of several saves. Returns the index of each page's state in
// the newest sound map, which is the one with the highest handle, since handles are never used again. If two are equal,
// it is the one with the later states. Empty if there is no sound map.
std::vector<size_t> kvDwgChooseMapPages(const std::vector<std::vector<KvDwgBytes>>& pages, KvUInt64 mostObjects);
