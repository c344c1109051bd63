// KvVector<T, A>: a dynamic array that is never shared: copying it copies the elements.
#pragma once

#include "KvAlloc.h"
#include "KvArrayAllocators.h"
#include "KvAssert.h"
#include "KvError.h"
#include <limits>

template<class T, class A = KvObjectsAllocator<T>> class KvVector {
public:
  using size_type = KvUInt32;

  KvVector() = default;
  explicit KvVector(size_type physicalLength, int growLength = 8)
      : m_pData(allocate(physicalLength)), m_physicalLength(physicalLength) {
    if (growLength) m_growLength = growLength;
  }
  KvVector(const KvVector& other) : KvVector() {
    m_growLength = other.m_growLength;
    reserve(other.m_length);
    A::copyConstructRange(m_pData, other.m_pData, other.m_length);
    m_length = other.m_length;
  }
  KvVector(KvVector&& other) noexcept { swap(other); }
  KvVector& operator=(KvVector other) noexcept {
    swap(other);
    return *this;
  }
  ~KvVector() {
    clear();
    kvrxFree(m_pData);
  }
  void swap(KvVector& other) noexcept {
    std::swap(m_pData, other.m_pData);
    std::swap(m_physicalLength, other.m_physicalLength);
    std::swap(m_length, other.m_length);
    std::swap(m_growLength, other.m_growLength);
  }

  // --- size and capacity
  size_type length() const { return m_length; }
  size_type size() const { return m_length; }
  bool isEmpty() const { return m_length == 0; }
  size_type physicalLength() const { return m_physicalLength; }
  bool isValid(size_type index) const { return index < m_length; }
  void reserve(size_type n) {
    if (n > m_physicalLength) moveTo(n);
  }
  void resize(size_type n) {
    if (n > m_physicalLength) moveTo(kvGrownLength(m_length, n, m_growLength));
    if (n > m_length)
      A::constructDefault(m_pData + m_length, n - m_length);
    else
      A::destroy(m_pData + n, m_length - n);
    m_length = n;
  }
  void clear() { resize(0); }

  // --- elements; an index outside the vector throws KvError_InvalidIndex
  const T& operator[](size_type i) const { return m_pData[checked(i)]; }
  T& operator[](size_type i) { return m_pData[checked(i)]; }
  const T& at(size_type i) const { return (*this)[i]; }
  T& at(size_type i) { return (*this)[i]; }
  const T* begin() const { return m_pData; }
  const T* end() const { return m_pData + m_length; }
  T* begin() { return m_pData; }
  T* end() { return m_pData + m_length; }
  void push_back(T value) {
    if (m_length == m_physicalLength) moveTo(kvGrownLength(m_length, m_length + 1, m_growLength));
    A::construct(m_pData + m_length, std::move(value));
    ++m_length;
  }

private:
  static T* allocate(size_type physicalLength) {
    KV_ASSERT(physicalLength != 0);
    const KvUInt64 bytes = KvUInt64(physicalLength) * sizeof(T);
    void* block = bytes <= std::numeric_limits<KvUInt32>::max() ? kvrxAlloc(bytes) : nullptr;
    if (!block) throw KvError(eOutOfMemory);
    return static_cast<T*>(block);
  }
  size_type checked(size_type index) const {
    if (index >= m_length) [[unlikely]] {
      KV_FAIL();
      throw KvError_InvalidIndex();
    }
    return index;
  }
  void moveTo(size_type physicalLength) {
    KvVector grown(physicalLength, m_growLength);
    A::relocateRange(grown.m_pData, m_pData, m_length);
    grown.m_length = std::exchange(m_length, 0);
    swap(grown);
  }

  T* m_pData = nullptr;
  size_type m_physicalLength = 0;
  size_type m_length = 0;
  int m_growLength = 8;
};
