// How the pages of a DWG file are packed: runs of plain bytes, and copies of earlier ones.
#pragma once

#include "DwgBytes.h"

// Appends the packed form. The format has none for one to three bytes: eInvalidInput.
void kvDwgPack(KvDwgByteSpan plain, KvDwgBytes& packed);

// No packed bytes give more than this.
constexpr KvUInt64 kvDwgMostUnpacked(KvUInt64 packedSize) { return 255 * packedSize; }

// False for damaged bytes, and for more than `limit` plain ones; `plain` then holds what came before the damage.
[[nodiscard]] bool kvDwgUnpack(KvDwgByteSpan packed, KvUInt32 limit, KvDwgBytes& plain);
