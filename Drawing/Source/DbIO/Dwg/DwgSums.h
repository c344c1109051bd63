// The check sums of DWG files, and the mask that is applied to the head of the file.
#pragma once

#include "DwgBytes.h"

KvUInt16 kvDwgCrc16(KvDwgByteSpan bytes); // for file records, marked sections and blocks of the object map
KvUInt32 kvDwgCrc32(KvDwgByteSpan bytes);
KvUInt32 kvDwgPageSum(KvDwgByteSpan bytes, KvUInt32 seed = 0);
void kvDwgMask(std::span<KvUInt8> bytes); // calling it again removes the mask
