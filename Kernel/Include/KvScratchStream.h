// KvScratchStream: a temporary stream for data that is read back at once, such as the fields of an object while it is
// copied. It has no virtual functions. The bytes are stored in one block, and the first few hundred need no allocation.
// Reading or seeking past the end throws eEndOfData and leaves the position unchanged.
#pragma once

#include "KvAlloc.h"
#include "KvError.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <cstring>
#include <memory>

class KvScratchStream {
public:
  KvScratchStream() {} // the bytes are not cleared
  KvScratchStream(const KvScratchStream&) = delete;
  KvScratchStream& operator=(const KvScratchStream&) = delete;

  // --- position
  KvUInt64 tell() const { return m_position; }
  KvUInt64 length() const { return m_length; }
  KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from) {
    if (from != KvDb::kSeekFromStart && from != KvDb::kSeekFromCurrent && from != KvDb::kSeekFromEnd)
      fail(eInvalidInput);
    const KvUInt64 start = from == KvDb::kSeekFromStart ? 0 : from == KvDb::kSeekFromEnd ? m_length : m_position;
    const KvUInt64 target = start + static_cast<KvUInt64>(offset); // a position before the start wraps to a huge value
    if (target > m_length) fail(eEndOfData);
    return m_position = target;
  }
  void truncate() { m_length = m_position; }

  const KvUInt8* bytes() const { return m_pBytes; } // length() bytes; valid until more are written

  // --- data; inlined, so that copying a value of known size needs no function call
  [[gnu::always_inline]] KvUInt8 getByte() { return *toRead(1); }
  [[gnu::always_inline]] void putByte(KvUInt8 value) { *toWrite(1) = value; }
  [[gnu::always_inline]] void getBytes(void* buffer, KvUInt32 n) {
    if (n) std::memcpy(buffer, toRead(n), n);
  }
  [[gnu::always_inline]] void putBytes(const void* buffer, KvUInt32 n) {
    if (n) std::memcpy(toWrite(n), buffer, n);
  }

private:
  [[gnu::always_inline]] const KvUInt8* toRead(KvUInt32 n) {
    const KvUInt64 start = m_position;
    if (start + n > m_length) fail(eEndOfData);
    m_position = start + n;
    return m_pBytes + start;
  }
  [[gnu::always_inline]] KvUInt8* toWrite(KvUInt32 n) {
    if (m_position + n > m_capacity) grow(n);
    const KvUInt64 start = m_position;
    m_position = start + n;
    m_length = std::max(m_length, start + n);
    return m_pBytes + start;
  }
  [[gnu::noinline, gnu::cold]] void grow(KvUInt32 more) {
    constexpr KvUInt64 kSmall = 1 << 16; // grows quickly up to here
    const KvUInt64 capacity = std::max(m_capacity * (m_capacity < kSmall ? 8 : 2), m_position + more);
    void* bytes = kvrxAlloc(capacity);
    if (!bytes) fail(eOutOfMemory);
    m_pBytes = static_cast<KvUInt8*>(std::memcpy(bytes, m_pBytes, m_length));
    m_pAllocated.reset(bytes);
    m_capacity = capacity;
  }
  [[noreturn, gnu::noinline]] static void fail(KvResult code) { throw KvError(code); }

  struct Free {
    void operator()(void* bytes) const { kvrxFree(bytes); }
  };
  KvUInt8* m_pBytes = m_first;
  KvUInt64 m_position = 0, m_length = 0, m_capacity = sizeof m_first;
  std::unique_ptr<void, Free> m_pAllocated;
  KvUInt8 m_first[384];
};
