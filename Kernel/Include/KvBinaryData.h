// KvBinaryData: an array of bytes, for binary data in drawings: binary chunks, thumbnails, extended data.
#pragma once

#include "KvArray.h"

class KvBinaryData : public KvArray<KvUInt8, KvMemoryAllocator<KvUInt8>> {
public:
  using KvArray::KvArray;
};
