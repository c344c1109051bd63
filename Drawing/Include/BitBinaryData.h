// KvBitBinaryData: bytes that end within a byte, as records of a drawing file do. Bits are counted from the highest bit of the
// first byte.
#pragma once

#include "KvBinaryData.h"

class KvBitBinaryData : public KvBinaryData {
public:
  KvUInt64 bitSize() const { return m_bitSize; }
  void setBitSize(KvUInt64 bits) { // the bytes follow
    const KvUInt64 bytes = (bits + 7) / 8;
    if (bytes > 0xFFFFFFFFu) throw KvError(eOutOfMemory);
    resize(static_cast<KvUInt32>(bytes));
    m_bitSize = bits;
  }

private:
  KvUInt64 m_bitSize = 0;
};
