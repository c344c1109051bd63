// KvMemoryStreamImpl<Base>: a stream in memory, stored in pages of equal size, so that growing never moves data.
//   KvMemoryStream, KvStreamBuf   as Base: a runtime object, see KvMemoryStream::createNew
//   KvMemoryStreamDummyBase       as Base: a plain value without virtual calls
// KvBlob: a memory stream as a local variable.
#pragma once

#include "KvAlloc.h"
#include "KvArray.h"
#include "KvMemoryStream.h"
#include <algorithm>
#include <cstring>

class KvMemoryStreamDummyBase {};

template<class Base> class KvMemoryStreamImpl : public Base {
public:
  explicit KvMemoryStreamImpl(KvUInt32 pageDataSize = 0x2000) { setPageDataSize(pageDataSize); }
  ~KvMemoryStreamImpl() { freePagesFrom(0); }
  KvMemoryStreamImpl(const KvMemoryStreamImpl&) = delete;
  KvMemoryStreamImpl& operator=(const KvMemoryStreamImpl&) = delete;

  KvUInt32 pageDataSize() const { return m_pageDataSize; }
  void setPageDataSize(KvUInt32 pageDataSize) { // asserts and does nothing once it has pages
    if (pageDataSize == 0) throw KvError(eInvalidInput);
    KV_ASSERT(m_pages.isEmpty());
    if (m_pages.isEmpty()) m_pageDataSize = pageDataSize;
  }
  void reserve(KvUInt64 bytes) {
    while (capacity() < bytes) addPage();
  }

  // --- position
  bool isEof() const { return m_position >= m_length; }
  KvUInt64 tell() const { return m_position; }
  KvUInt64 length() const { return m_length; }
  void rewind() { moveTo(0); }
  KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from) {
    KvUInt64 start = 0;
    switch (from) {
    case KvDb::kSeekFromStart: break;
    case KvDb::kSeekFromCurrent: start = m_position; break;
    case KvDb::kSeekFromEnd: start = m_length; break;
    default: throw KvError(eInvalidInput);
    }
    const KvUInt64 target = start + static_cast<KvUInt64>(offset); // a position before the start wraps to a huge value
    if (target > m_length) throw KvError(eEndOfData);
    moveTo(target);
    return target;
  }
  void truncate() { // ends the stream at the current position
    if (!m_pByte) return;
    freePagesFrom(static_cast<KvUInt32>(m_position / m_pageDataSize) + 1);
    m_length = m_position;
  }

  // --- data
  KvUInt8 getByte() {
    if (m_position >= m_length) throw KvError(eEndOfData);
    const KvUInt8 value = *m_pByte;
    step(1);
    return value;
  }
  void putByte(KvUInt8 value) {
    if (!m_pByte) reserve(m_position + 1);
    *m_pByte = value;
    step(1);
    m_length = std::max(m_length, m_position);
  }
  void getBytes(void* buffer, KvUInt32 n) {
    if (n > m_length - m_position) throw KvError(eEndOfData);
    if (!staysInPage(n)) return getInParts(buffer, n);
    std::memcpy(buffer, m_pByte, n);
    m_position += n;
    m_pByte += n;
  }
  void putBytes(const void* buffer, KvUInt32 n) {
    if (!staysInPage(n)) return putInParts(buffer, n);
    std::memcpy(m_pByte, buffer, n);
    m_position += n;
    m_pByte += n;
    m_length = std::max(m_length, m_position);
  }

private:
  // The common case, in which a value of known size is copied without a function call. The other case is kept out of
  // line, so that this one can be inlined.
  bool staysInPage(KvUInt32 n) const { return n > 0 && m_pPageEnd - m_pByte > n; }
  [[gnu::noinline]] void getInParts(void* buffer, KvUInt32 n) {
    for (KvUInt8* to = static_cast<KvUInt8*>(buffer); n;) {
      const KvUInt32 part = partInPage(n);
      std::memcpy(to, m_pByte, part);
      step(part);
      to += part;
      n -= part;
    }
  }
  [[gnu::noinline]] void putInParts(const void* buffer, KvUInt32 n) {
    if (n > capacity() - m_position) reserve(m_position + n);
    for (const KvUInt8* from = static_cast<const KvUInt8*>(buffer); n;) {
      const KvUInt32 part = partInPage(n);
      std::memcpy(m_pByte, from, part);
      step(part);
      from += part;
      n -= part;
    }
    m_length = std::max(m_length, m_position);
  }
  KvUInt64 capacity() const { return KvUInt64(m_pages.length()) * m_pageDataSize; }
  void addPage() {
    KvUInt8* page = static_cast<KvUInt8*>(kvrxAlloc(m_pageDataSize));
    if (!page) throw KvError(eOutOfMemory);
    try {
      m_pages.push_back(page);
    } catch (...) {
      kvrxFree(page);
      throw;
    }
    if (!m_pByte) moveTo(m_position); // the position may be at the start of this page
  }
  void freePagesFrom(KvUInt32 first) {
    for (KvUInt32 i = first; i < m_pages.length(); ++i) kvrxFree(m_pages.getAt(i));
    if (first < m_pages.length()) m_pages.resize(first);
  }
  KvUInt32 partInPage(KvUInt32 n) const { return static_cast<KvUInt32>(std::min<KvUInt64>(n, m_pPageEnd - m_pByte)); }
  void step(KvUInt32 n) {
    m_position += n;
    m_pByte += n;
    if (m_pByte == m_pPageEnd) moveTo(m_position);
  }
  void moveTo(KvUInt64 position) {
    m_position = position;
    const KvUInt64 page = position / m_pageDataSize;
    const bool held = page < m_pages.length();
    m_pByte = held ? m_pages.getAt(static_cast<KvUInt32>(page)) + position % m_pageDataSize : nullptr;
    m_pPageEnd = held ? m_pages.getAt(static_cast<KvUInt32>(page)) + m_pageDataSize : nullptr;
  }

  KvArray<KvUInt8*, KvMemoryAllocator<KvUInt8*>> m_pages;
  KvUInt8* m_pByte = nullptr; // the byte at the position; null if it has no page yet
  KvUInt8* m_pPageEnd = nullptr;
  KvUInt64 m_position = 0;
  KvUInt64 m_length = 0;
  KvUInt32 m_pageDataSize = 0;
};

class KvBlob : public KvStaticRxObject<KvMemoryStreamImpl<KvMemoryStream>> {
public:
  explicit KvBlob(KvUInt32 pageDataSize) { setPageDataSize(pageDataSize); }
};
