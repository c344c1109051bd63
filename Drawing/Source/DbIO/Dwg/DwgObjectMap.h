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
