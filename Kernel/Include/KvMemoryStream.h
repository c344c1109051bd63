// KvMemoryStream: a stream in memory, stored in pages of equal size, so that growing never moves data.
#pragma once

#include "KvStreamBuf.h"

class KvMemoryStream : public KvStreamBuf {
public:
  KV_DECLARE_MEMBERS(KvMemoryStream);
  virtual KvUInt32 pageDataSize() const = 0;
  virtual void setPageDataSize(KvUInt32 pageDataSize) = 0; // 0 throws eInvalidInput; ignored once it has pages
  virtual void reserve(KvUInt64 bytes) = 0;
  static KvSmartPtr<KvMemoryStream> createNew(KvUInt32 pageDataSize = 0x800);
};
