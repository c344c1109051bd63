// KvBitBinaryData: binary data whose length is a number of bits, as used for objects of DWG files. Bit 0 is the highest
// bit of the first byte.
#pragma once

#include "KvBinaryData.h"

class KvBitBinaryData : public KvBinaryData {
public:
  // All bits of all bytes, unless setBitSize was called and the number of bytes has not changed since.
  KvUInt64 bitSize() const { return (m_numBits + 7) / 8 == size() ? m_numBits : KvUInt64(size()) * 8; }
  // Resizes the byte array to fit. Throws eOutOfMemory if that takes more than 2^32 - 1 bytes.
  void setBitSize(KvUInt64 bits) {
    const KvUInt64 bytes = (bits + 7) / 8;
    if (bytes > 0xFFFFFFFFu) throw KvError(eOutOfMemory);
    resize(static_cast<KvUInt32>(bytes));
    m_numBits = bits;
  }
  template<class... Value> void resize(size_type bytes, const Value&... ofNew) { // as in KvArray
    KvBinaryData::resize(bytes, ofNew...);
    m_numBits = KvUInt64(bytes) * 8;
  }
  void clear() { resize(0); }

private:
  KvUInt64 m_numBits = 0;
};
