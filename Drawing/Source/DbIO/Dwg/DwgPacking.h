// The compression of pages in DWG files: runs of plain bytes, and copies of earlier ones.
#pragma once

#include "DwgBytes.h"

// Appends the packed bytes. Throws eInvalidInput for one to three bytes, which the format cannot pack.
void kvDwgPack(KvDwgByteSpan plain, KvDwgBytes& packed);

// The maximum size of packed data after unpacking.
constexpr KvUInt64 kvDwgMostUnpacked(KvUInt64 packedSize) { return 255 * packedSize; }

// Returns false if the data are damaged or unpack to more than `limit` bytes; `plain` then contains the bytes before
// the damage.
[[nodiscard]] bool kvDwgUnpack(KvDwgByteSpan packed, KvUInt32 limit, KvDwgBytes& plain);
