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

KvDwgBytes kvDwgWriteObjectMap(const KvDwgObjectMap& map, KvUInt32 addedToPlaces);
// KvError_DwgDamaged also for a handle that stands twice, and for a place from `endOfPlaces` on.
KvDwgObjectMap kvDwgReadObjectMap(KvDwgByteSpan bytes, KvUInt32 endOfPlaces);
