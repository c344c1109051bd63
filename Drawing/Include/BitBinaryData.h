// KvBitBinaryData: bytes that end within a byte, as records of a drawing file do. Bits are counted from the highest bit
// of the first byte.
#pragma once

#include "KvBinaryData.h"

class KvBitBinaryData : public KvBinaryData {
public:
  KvUInt64 bitSize() const { return isEmpty() ? 0 : KvUInt64(size()) * 8 - m_numUnusedBits; }
  void setBitSize(KvUInt64 bits) { // the bytes follow
    const KvUInt64 bytes = (bits + 7) / 8;
    if (bytes > 0xFFFFFFFFu) throw KvError(eOutOfMemory);
    resize(static_cast<KvUInt32>(bytes));
    m_numUnusedBits = static_cast<KvUInt8>(bytes * 8 - bits);
  }

private:
  KvUInt8 m_numUnusedBits = 0; // of the last byte; bytes that come in another way are used whole
};
