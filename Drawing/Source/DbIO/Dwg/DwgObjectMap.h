// The object map of a DWG file: where the record of each handle lies.
#pragma once

#include "DwgBytes.h"

struct KvDwgObjectPlace {
  KvUInt64 handle;
  KvUInt32 place;
  bool operator==(const KvDwgObjectPlace&) const = default;
};
using KvDwgObjectMap = std::vector<KvDwgObjectPlace>; // handles ascend

void kvDwgSortObjectMap(KvDwgObjectMap& map); // of two entries with one handle the first stays

// The map of a file that is being written. Most objects are written in the order of their handles, so it keeps runs.
class KvDwgObjectMapWriter {
public:
  void reserve(size_t objects) { m_places.reserve(objects); }
  void add(KvUInt64 handle, KvUInt32 place);
  size_t size() const { return m_places.size(); }
  void sort();                                    // of two entries with one handle one stays
  KvDwgBytes bytes(KvUInt32 addedToPlaces) const; // with the entries in their order

private:
  struct Run {
    KvUInt64 handle;      // the first
    KvUInt32 first, size; // among the places
  };
  std::vector<Run> m_runs;
  std::vector<KvUInt32> m_places;
};

// KvError_DwgDamaged also for a handle that stands twice, and for a place from `endOfPlaces` on.
KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces);
