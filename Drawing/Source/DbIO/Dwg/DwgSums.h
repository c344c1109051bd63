// The check sums of DWG files, and the mask behind which they hide their head.
#pragma once

#include "DwgBytes.h"

KvUInt16 kvDwgCrc16(KvDwgByteSpan bytes); // of records, marked sections and blocks of the object map
KvUInt32 kvDwgCrc32(KvDwgByteSpan bytes);
KvUInt32 kvDwgPageSum(KvDwgByteSpan bytes, KvUInt32 seed = 0);
void kvDwgMask(std::span<KvUInt8> bytes); // a second time it takes the mask off
