// KvBitBinaryData: binary data whose length is a number of bits, as used for objects of DWG files. Bit 0 is the highest
// bit of the first byte.
#pragma once

#include "KvBinaryData.h"

class KvBitBinaryData : public KvBinaryData {
public:
  KvUInt64 bitSize() const { return isEmpty() ? 0 : KvUInt64(size()) * 8 - m_numUnusedBits; }
  // Resizes the byte array to fit. Throws eOutOfMemory if that takes more than 2^32 - 1 bytes.
  void setBitSize(KvUInt64 bits) {
    const KvUInt64 bytes = (bits + 7) / 8;
    if (bytes > 0xFFFFFFFFu) throw KvError(eOutOfMemory);
    resize(static_cast<KvUInt32>(bytes));
    m_numUnusedBits = static_cast<KvUInt8>(bytes * 8 - bits);
  }

private:
  KvUInt8 m_numUnusedBits = 0; // in the last byte; 0 unless the size was set with setBitSize
};
