// KvArray<T, A>: the dynamic array of the library. It is one pointer wide, and copies share their elements until one of
// them changes. The allocator A defines how elements are constructed, moved and destroyed; see KvArrayAllocators.h.
#pragma once

#include "KvAlloc.h"
#include "KvArrayAllocators.h"
#include "KvAssert.h"
#include "KvError.h"
#include "KvRefCounter.h"
#include <initializer_list>
#include <limits>
#include <utility>

// The header before the first element.
struct alignas(16) KvArrayBuffer {
  KvRefCounter m_nRefCounter; // arrays that refer to the block
  KvInt32 m_nGrowBy;          // > 0: least step in elements, capacity a multiple of it; <= 0: percent of the length
  KvUInt32 m_nAllocated;
  KvUInt32 m_nLength;

  static KvArrayBuffer g_empty_array_buffer; // shared by all empty arrays of the process, never freed
};
static_assert(sizeof(KvArrayBuffer) == 16);

template<class T, class A = KvObjectsAllocator<T>> class KvArray {
public:
  using value_type = T;
  using size_type = KvUInt32;
  using iterator = T*;
  using const_iterator = const T*;

  KvArray() : m_pData(Buffer::_default()->data()) {}
  explicit KvArray(size_type physicalLength, int growLength = 8)
      : m_pData(Buffer::allocate(physicalLength, growLength ? growLength : 8)->data()) {}
  KvArray(std::initializer_list<T> values) : KvArray() {
    if (values.size()) insertRange(0, values.begin(), values.end());
  }
  KvArray(const KvArray& other) : m_pData(other.m_pData) { buffer()->addref(); }
  KvArray(KvArray&& other) noexcept : m_pData(other.m_pData) { other.m_pData = Buffer::_default()->data(); }
  ~KvArray() { buffer()->release(); }
  KvArray& operator=(const KvArray& other) {
    KvArray(other).swap(*this); // the old elements are destroyed last: their destructors may use this array
    return *this;
  }
  KvArray& operator=(KvArray&& other) noexcept {
    KvArray(std::move(other)).swap(*this);
    return *this;
  }
  // Throws KvError for a range inside this array, unless it shares its elements with another one.
  KvArray& assign(const T* first, const T* afterLast);
  void swap(KvArray& other) noexcept { std::swap(m_pData, other.m_pData); }

  // --- size and capacity
  size_type length() const { return buffer()->m_nLength; }
  size_type size() const { return length(); }
  bool isEmpty() const { return length() == 0; }
  bool empty() const { return isEmpty(); }
  size_type physicalLength() const { return buffer()->m_nAllocated; }
  int growLength() const { return buffer()->m_nGrowBy; }
  KvArray& setGrowLength(int growLength); // 0 triggers an assertion and changes nothing
  bool referenced() const { return buffer()->m_nRefCounter > 1; }
  bool isValid(size_type index) const { return index < length(); }
  void resize(size_type n);
  void resize(size_type n, const T& value);
  void setPhysicalLength(size_type n); // sets the capacity exactly; drops elements beyond it
  void reserve(size_type n) {
    if (physicalLength() < n) setPhysicalLength(n);
  }
  void clear();

  // --- elements. Non-const access first copies elements that are shared with another array. An index outside the array
  // throws KvError_InvalidIndex, and so do first() and last() of an empty array.
  const T& operator[](size_type i) const { return getAt(i); }
  T& operator[](size_type i) { return at(i); }
  const T& at(size_type i) const { return getAt(i); }
  T& at(size_type i) {
    assertValid(i);
    copy_if_referenced();
    return m_pData[i];
  }
  const T& getAt(size_type i) const {
    assertValid(i);
    return m_pData[i];
  }
  KvArray& setAt(size_type i, const T& value) {
    at(i) = value;
    return *this;
  }
  const T& first() const { return getAt(0); }
  T& first() { return at(0); }
  const T& last() const { return getAt(length() - 1); }
  T& last() { return at(length() - 1); }

  // All of these return null for an empty array.
  const T* begin() const { return isEmpty() ? nullptr : m_pData; }
  const T* end() const { return isEmpty() ? nullptr : m_pData + length(); }
  const T* getPtr() const { return begin(); }
  const T* data() const { return begin(); }
  const T* asArrayPtr() const { return begin(); }
  T* begin() {
    if (isEmpty()) return nullptr;
    copy_if_referenced();
    return m_pData;
  }
  T* end() {
    T* start = begin();
    return start ? start + length() : nullptr;
  }
  T* asArrayPtr() { return begin(); }

  // --- changes. Arguments may refer to elements of this array, except where stated otherwise.
  void push_back(const T& value) { emplaceLast(value); }
  void push_back(T&& value) { emplaceLast(std::move(value)); }
  size_type append(const T& value) {
    push_back(value);
    return length() - 1;
  }
  size_type append(T&& value) {
    push_back(std::move(value));
    return length() - 1;
  }
  KvArray& append(const KvArray& other) {
    const KvArray source(other); // keeps the elements valid if `other` is this array
    insertRange(length(), source.begin(), source.end());
    return *this;
  }
  KvArray& insertAt(size_type index, const T& value); // throws eInvalidIndex if index > length()
  // Inserts a copy of [first, afterLast) before `before`. Throws KvError if the range lies in this array, which shares
  // its elements with no other one, and `before` is not behind it.
  void insert(const T* before, const T* first, const T* afterLast) {
    if (!referenced() && contains_address(first) && before < afterLast)
      throw KvError(L"Inserted iterator range will become invalid while inserting.");
    insertRange(static_cast<size_type>(before - std::as_const(*this).begin()), first, afterLast);
  }
  T* insert(const T* before, size_type n, const T& value); // inserts n copies, returns the first
  KvArray& removeAt(size_type index);
  KvArray& removeLast() { return removeAt(length() - 1); }
  bool remove(const T& value, size_type start = 0) {
    size_type i = 0;
    if (!find(value, i, start)) return false;
    removeAt(i);
    return true;
  }
  KvArray& removeSubArray(size_type startIndex, size_type endIndex); // both inclusive; throws eInvalidIndex

  // --- searching with operator==. If the array is not empty, `start` must be a valid index, or KvError_InvalidIndex is
  // thrown.
  bool find(const T& value, size_type& index, size_type start = 0) const;
  bool contains(const T& value, size_type start = 0) const {
    size_type i;
    return find(value, i, start);
  }
  bool operator==(const KvArray& other) const {
    if (length() != other.length()) return false;
    for (size_type i = 0; i < length(); ++i)
      if (!(m_pData[i] == other.m_pData[i])) return false;
    return true;
  }

private:
  struct Buffer : KvArrayBuffer {
    static Buffer* _default() { return static_cast<Buffer*>(&g_empty_array_buffer); }
    static Buffer* allocate(size_type physicalLength, int growLength);
    T* data() { return reinterpret_cast<T*>(this + 1); }
    // The shared empty block is recognised by its address and not counted, so that threads do not compete for its
    // counter.
    void addref() {
      if (this != _default()) ++m_nRefCounter;
    }
    void release() {
      if (this == _default()) return;
      const KvInt32 left = --m_nRefCounter;
      if (left == 0) {
        A::destroy(data(), m_nLength);
        kvrxFree(this);
      } else if (left < 0) [[unlikely]] {
        KvAssert("m_nRefCounter", __FILE__, __LINE__);
      }
    }
  };

  Buffer* buffer() const { return reinterpret_cast<Buffer*>(m_pData) - 1; }
  bool contains_address(const T* p) const { return p >= m_pData && p < m_pData + length(); }
  void assertValid(size_type index) const {
    if (index >= length()) [[unlikely]] {
      KV_FAIL();
      throw KvError_InvalidIndex();
    }
  }
  [[noreturn]] static void raiseError(KvResult code) {
    KV_FAIL();
    throw KvError(code);
  }
  void copy_buffer(size_type n, bool movable, bool exactSize = false);
  void copy_if_referenced() {
    if (referenced()) copy_buffer(physicalLength(), false, true);
  }
  void copy_before_write(size_type n) {
    if (referenced())
      copy_buffer(n, false);
    else if (n > physicalLength())
      copy_buffer(n, true);
  }
  template<class V> void emplaceLast(V&& value) {
    Buffer* own = buffer();
    const size_type len = own->m_nLength;
    if (len < own->m_nAllocated && !referenced()) [[likely]] {
      A::construct(m_pData + len, std::forward<V>(value));
      own->m_nLength = len + 1;
    } else {
      emplaceInNewBlock(std::forward<V>(value));
    }
  }
  template<class V> [[gnu::noinline]] void emplaceInNewBlock(V&& value); // keeps the common case small
  void insertRange(size_type index, const T* first, const T* afterLast);

  T* m_pData; // first element; the header lies before it
};

// ---------------------------------------------------------------------------------------------------------------------

template<class T, class A>
typename KvArray<T, A>::Buffer* KvArray<T, A>::Buffer::allocate(size_type physicalLength, int growLength) {
  static_assert(alignof(T) <= alignof(KvArrayBuffer));
  const KvUInt64 bytes = KvUInt64(physicalLength) * sizeof(T) + sizeof(KvArrayBuffer);
  void* block = bytes <= std::numeric_limits<KvUInt32>::max() ? kvrxAlloc(bytes) : nullptr;
  if (!block) throw KvError(eOutOfMemory);
  Buffer* buffer = static_cast<Buffer*>(block);
  new (&buffer->m_nRefCounter) KvRefCounter(1);
  buffer->m_nGrowBy = growLength;
  buffer->m_nAllocated = physicalLength;
  buffer->m_nLength = 0;
  return buffer;
}

// Gives the array a new block with room for n elements. `movable`: no other array uses the old one.
template<class T, class A> void KvArray<T, A>::copy_buffer(size_type n, bool movable, bool exactSize) {
  Buffer* old = buffer();
  const size_type capacity = exactSize ? n : kvGrownLength(length(), n, old->m_nGrowBy);
  const size_type kept = std::min(old->m_nLength, n);
  if constexpr (A::useRealloc()) {
    if (movable && !isEmpty()) {
      const KvUInt64 bytes = KvUInt64(capacity) * sizeof(T) + sizeof(KvArrayBuffer);
      const size_t oldBytes = size_t(old->m_nAllocated) * sizeof(T) + sizeof(KvArrayBuffer);
      void* block = bytes <= std::numeric_limits<KvUInt32>::max() ? kvrxRealloc(old, bytes, oldBytes) : nullptr;
      if (!block) throw KvError(eOutOfMemory);
      Buffer* grown = static_cast<Buffer*>(block);
      grown->m_nAllocated = capacity;
      grown->m_nLength = kept;
      m_pData = grown->data();
      return;
    }
  }
  Buffer* fresh = Buffer::allocate(capacity, old->m_nGrowBy);
  try {
    if (movable && kept) { // the shared empty block must not be changed
      A::destroy(old->data() + kept, old->m_nLength - kept);
      old->m_nLength = kept;
      A::relocateRange(fresh->data(), old->data(), kept);
      old->m_nLength = 0;
    } else {
      A::copyConstructRange(fresh->data(), old->data(), kept);
    }
  } catch (...) {
    kvrxFree(fresh);
    throw;
  }
  fresh->m_nLength = kept;
  m_pData = fresh->data();
  old->release();
}

template<class T, class A> template<class V> void KvArray<T, A>::emplaceInNewBlock(V&& value) {
  const size_type len = length();
  if (contains_address(std::addressof(value))) {
    T kept(value); // the block that holds it may be freed
    copy_buffer(len + 1, !referenced());
    A::construct(m_pData + len, std::move(kept));
  } else {
    copy_buffer(len + 1, !referenced());
    A::construct(m_pData + len, std::forward<V>(value));
  }
  ++buffer()->m_nLength;
}

template<class T, class A> KvArray<T, A>& KvArray<T, A>::insertAt(size_type index, const T& value) {
  const size_type len = length();
  if (index > len) raiseError(eInvalidIndex);
  T kept(value);
  if (index == len) {
    push_back(std::move(kept));
    return *this;
  }
  copy_before_write(len + 1);
  A::construct(m_pData + len, std::as_const(kept));
  ++buffer()->m_nLength;
  A::moveRange(m_pData + index + 1, m_pData + index, len - index);
  m_pData[index] = std::move(kept);
  return *this;
}

template<class T, class A> void KvArray<T, A>::insertRange(size_type index, const T* first, const T* afterLast) {
  const size_type len = length();
  if (index > len || afterLast < first) raiseError(eInvalidInput);
  const KvUInt64 n = static_cast<KvUInt64>(afterLast - first);
  if (!n) return;
  if (len + n > std::numeric_limits<size_type>::max()) throw KvError(eOutOfMemory);
  const KvArray keeper = contains_address(first) ? *this : KvArray(); // keeps a range of this array valid
  copy_before_write(static_cast<size_type>(len + n));
  if (index == len) {
    A::copyConstructRange(m_pData + len, first, n);
    buffer()->m_nLength = static_cast<size_type>(len + n);
    return;
  }
  A::constructDefault(m_pData + len, n);
  buffer()->m_nLength = static_cast<size_type>(len + n);
  A::moveRange(m_pData + index + n, m_pData + index, len - index);
  A::copyRange(m_pData + index, first, n);
}

template<class T, class A> T* KvArray<T, A>::insert(const T* before, size_type n, const T& value) {
  KvArray copies;
  copies.resize(n, value);
  const size_type index = static_cast<size_type>(before - std::as_const(*this).begin());
  insertRange(index, std::as_const(copies).begin(), std::as_const(copies).end());
  return begin() + index;
}

template<class T, class A> KvArray<T, A>& KvArray<T, A>::assign(const T* first, const T* afterLast) {
  const bool isInside = contains_address(first);
  if (isInside && !referenced()) throw KvError(L"Assignment of a subrange from self is not allowed.");
  const KvArray keeper = isInside ? *this : KvArray(); // keeps the range valid
  clear();
  insertRange(0, first, afterLast);
  return *this;
}

template<class T, class A> KvArray<T, A>& KvArray<T, A>::removeAt(size_type index) {
  assertValid(index);
  const size_type last = length() - 1;
  if (index < last) {
    copy_if_referenced();
    A::moveRange(m_pData + index, m_pData + index + 1, last - index);
  }
  resize(last);
  return *this;
}

template<class T, class A> KvArray<T, A>& KvArray<T, A>::removeSubArray(size_type startIndex, size_type endIndex) {
  const size_type len = length();
  if (startIndex >= len || startIndex > endIndex || endIndex >= len) raiseError(eInvalidIndex);
  copy_if_referenced();
  const size_type after = len - endIndex - 1, removed = endIndex - startIndex + 1;
  A::moveRange(m_pData + startIndex, m_pData + endIndex + 1, after);
  A::destroy(m_pData + startIndex + after, removed);
  buffer()->m_nLength = len - removed;
  return *this;
}

template<class T, class A> void KvArray<T, A>::resize(size_type n) {
  const size_type len = length();
  if (n == len) return;
  if (n > len) {
    copy_before_write(n);
    A::constructDefault(m_pData + len, n - len);
  } else if (referenced()) {
    copy_buffer(n, false);
  } else {
    A::destroy(m_pData + n, len - n);
  }
  buffer()->m_nLength = n;
}

template<class T, class A> void KvArray<T, A>::resize(size_type n, const T& value) {
  const size_type len = length();
  if (n <= len) return resize(n);
  const T kept(value);
  copy_before_write(n);
  for (size_type i = len; i < n; ++i) {
    A::construct(m_pData + i, kept);
    buffer()->m_nLength = i + 1;
  }
}

template<class T, class A> void KvArray<T, A>::setPhysicalLength(size_type n) {
  if (n == 0)
    *this = KvArray();
  else if (n != physicalLength()) {
    if (!referenced() && n < length()) resize(n);
    copy_buffer(n, !referenced(), true);
  }
}

template<class T, class A> KvArray<T, A>& KvArray<T, A>::setGrowLength(int growLength) {
  if (growLength == 0) {
    KV_FAIL();
    return *this;
  }
  if (buffer() == Buffer::_default())
    copy_buffer(0, false, true);
  else
    copy_if_referenced();
  buffer()->m_nGrowBy = growLength;
  return *this;
}

template<class T, class A> void KvArray<T, A>::clear() {
  if (isEmpty()) return;
  if (referenced()) {
    *this = KvArray(physicalLength(), growLength());
    return;
  }
  A::destroy(m_pData, length());
  buffer()->m_nLength = 0;
}

template<class T, class A> bool KvArray<T, A>::find(const T& value, size_type& index, size_type start) const {
  if (isEmpty()) return false;
  assertValid(start);
  for (size_type i = start, len = length(); i < len; ++i)
    if (m_pData[i] == value) {
      index = i;
      return true;
    }
  return false;
}
