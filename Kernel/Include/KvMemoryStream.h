// A stream in memory: a chain of equal pages; growing never moves data.
#pragma once

#include "KvStreamBuf.h"

class KvMemoryStream : public KvStreamBuf {
public:
  KV_DECLARE_MEMBERS(KvMemoryStream);
  virtual KvUInt32 pageDataSize() const = 0;
  virtual void setPageDataSize(KvUInt32 pageDataSize) = 0; // only while the stream has no pages
  virtual void reserve(KvUInt64 bytes) = 0;
  static KvSmartPtr<KvMemoryStream> createNew(KvUInt32 pageDataSize = 0x800);
};
