// KvBinaryData: a run of bytes as drawings store them: binary chunks, thumbnails, extended data.
#pragma once

#include "KvArray.h"

class KvBinaryData : public KvArray<KvUInt8, KvMemoryAllocator<KvUInt8>> {
public:
  using KvArray::KvArray;
};
