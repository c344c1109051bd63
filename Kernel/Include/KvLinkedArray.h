// KvLinkedArray<T, A>: a long list, stored in a chain of small pages. Appending takes constant time; inserting and
// removing moves the items of one page at most. Items must be trivially copyable.
#pragma once

#include "KvAlloc.h"
#include "KvArrayAllocators.h"
#include "KvAssert.h"
#include "KvError.h"

template<class T, class A = KvMemoryAllocator<T>> class KvLinkedArray {
  struct PAGE;

public:
  // A position in the list. Past the last item done() is true, and operator* throws eInvalidIndex. Removing an item
  // invalidates the iterators into its page, inserting one those into its page and the page before.
  template<class Value> class Iterator {
  public:
    Iterator() = default;
    operator Iterator<const Value>() const { return Iterator<const Value>(m_pPage, m_index); }
    bool done() const { return !m_pPage || m_index >= m_pPage->_size; }
    Value& operator*() const {
      if (done()) {
        KV_FAIL();
        throw KvError(eInvalidIndex);
      }
      return m_pPage->items()[m_index];
    }
    Iterator& operator++() { return *this += 1; }
    Iterator& operator--() { return *this -= 1; }
    Iterator& operator+=(KvUInt32 n);
    Iterator& operator-=(KvUInt32 n); // a step before the first item makes it done()
    bool operator==(const Iterator&) const = default;

  private:
    friend class KvLinkedArray;
    template<class> friend class Iterator;
    Iterator(PAGE* page, KvUInt32 index) : m_pPage(page), m_index(index) {}
    PAGE* m_pPage = nullptr;
    KvUInt32 m_index = 0;
  };
  using iterator = Iterator<T>;
  using const_iterator = Iterator<const T>;

  explicit KvLinkedArray(KvUInt32 pageSize = 16) : m_pageSize(pageSize) {
    if (!pageSize) throw KvError(eInvalidInput);
  }
  ~KvLinkedArray() { clear(); }
  KvLinkedArray(const KvLinkedArray&) = delete;
  KvLinkedArray& operator=(const KvLinkedArray&) = delete;

  // --- size
  KvUInt32 size() const; // visits every page, so do not call it in a loop: use iterators
  bool empty() const { return _itemNums == 0; }
  void clear() { resize(0); }
  void resize(KvUInt32 n); // new items are not initialised
  void reserve(KvUInt32) {}
  void freeExtra() {} // nothing to do: empty pages are freed at once

  // --- items; on an empty list first() and last() throw eInvalidIndex
  iterator begin() { return iterator(_first, 0); }
  iterator end() { return iterator(_last, _last ? _last->_size : 0); }
  const_iterator begin() const { return const_iterator(_first, 0); }
  const_iterator end() const { return const_iterator(_last, _last ? _last->_size : 0); }
  T& first() { return *begin(); }
  const T& first() const { return *begin(); }
  T& last() { return *lastPlace(); }
  const T& last() const { return *lastPlace(); }
  const_iterator find(const T& value) const {
    const_iterator it = begin();
    while (!it.done() && !(*it == value)) ++it;
    return it;
  }
  iterator find(const T& value) {
    const const_iterator it = std::as_const(*this).find(value);
    return iterator(it.m_pPage, it.m_index);
  }
  bool contains(const T& value) const { return !find(value).done(); }

  // --- changes
  void append(const T& value) {
    if (!_last || _last->_size == m_pageSize) insertPage(_last);
    A::construct(_last->items() + _last->_size++, value);
    ++_itemNums;
  }
  iterator append() { // adds an uninitialised item and returns it
    resize(_itemNums + 1);
    return lastPlace();
  }
  iterator insert(iterator where, const T& value); // before `where`, or at the end; returns the new item
  T remove(iterator where); // returns the removed value; throws eInvalidIndex if `where` is done()
  T removeLast();           // an empty list triggers an assertion and returns T()

private:
  struct PAGE {
    PAGE* _next;
    PAGE* _prev;
    KvUInt32 _size;
    T* items() { return reinterpret_cast<T*>(this + 1); }
  };
  iterator lastPlace() const { return iterator(_last, _last ? _last->_size - 1 : 0); }
  PAGE* insertPage(PAGE* prev); // an empty page after `prev`, or the first page if it is null
  void removePage(PAGE* page);

  PAGE* _first = nullptr; // no page is empty
  PAGE* _last = nullptr;
  KvUInt32 _pageNums = 0;
  KvUInt32 m_pageSize;
  KvUInt32 _itemNums = 0;
};

// ---------------------------------------------------------------------------------------------------------------------

template<class T, class A>
template<class Value>
auto KvLinkedArray<T, A>::Iterator<Value>::operator+=(KvUInt32 n) -> Iterator& {
  if (!m_pPage) {
    KV_FAIL();
    return *this;
  }
  m_index += n;
  while (m_pPage->_next && m_index >= m_pPage->_size) {
    m_index -= m_pPage->_size;
    m_pPage = m_pPage->_next;
  }
  return *this;
}

template<class T, class A>
template<class Value>
auto KvLinkedArray<T, A>::Iterator<Value>::operator-=(KvUInt32 n) -> Iterator& {
  if (!m_pPage) {
    KV_FAIL();
    return *this;
  }
  while (m_pPage->_prev && m_index < n) {
    m_pPage = m_pPage->_prev;
    m_index += m_pPage->_size;
  }
  m_index -= n;
  return *this;
}

template<class T, class A> KvUInt32 KvLinkedArray<T, A>::size() const {
  KvUInt32 itemNums = 0, pageNums = 0;
  for (const PAGE* page = _first; page; page = page->_next) {
    itemNums += page->_size;
    ++pageNums;
  }
  KV_ASSERT(_itemNums == itemNums);
  KV_ASSERT(_pageNums == pageNums);
  return _itemNums;
}

template<class T, class A> void KvLinkedArray<T, A>::resize(KvUInt32 n) {
  while (_itemNums < n) {
    if (!_last || _last->_size == m_pageSize) insertPage(_last);
    const KvUInt32 step = std::min(n - _itemNums, m_pageSize - _last->_size);
    A::constructDefault(_last->items() + _last->_size, step);
    _last->_size += step;
    _itemNums += step;
  }
  while (_itemNums > n) {
    const KvUInt32 step = std::min(_itemNums - n, _last->_size);
    _last->_size -= step;
    _itemNums -= step;
    A::destroy(_last->items() + _last->_size, step);
    if (!_last->_size) removePage(_last);
  }
}

template<class T, class A>
typename KvLinkedArray<T, A>::iterator KvLinkedArray<T, A>::insert(iterator where, const T& value) {
  if (where.done()) {
    append(value);
    return lastPlace();
  }
  const T kept(value); // it may refer to an item that is moved
  PAGE* page = where.m_pPage;
  KvUInt32 index = where.m_index;
  if (page->_size == m_pageSize) { // move the items before the position to the previous page
    PAGE* prev = page->_prev;
    if (!prev || prev->_size + index >= m_pageSize) prev = insertPage(prev);
    A::moveRange(prev->items() + prev->_size, page->items(), index);
    A::moveRange(page->items(), page->items() + index, page->_size - index);
    prev->_size += index;
    page->_size -= index;
    page = prev;
    index = prev->_size;
  }
  A::moveRange(page->items() + index + 1, page->items() + index, page->_size - index);
  A::construct(page->items() + index, kept);
  ++page->_size;
  ++_itemNums;
  return iterator(page, index);
}

template<class T, class A> T KvLinkedArray<T, A>::remove(iterator where) {
  const T value(*where);
  PAGE* page = where.m_pPage;
  --page->_size;
  --_itemNums;
  A::moveRange(page->items() + where.m_index, page->items() + where.m_index + 1, page->_size - where.m_index);
  if (!page->_size) removePage(page);
  return value;
}

template<class T, class A> T KvLinkedArray<T, A>::removeLast() {
  if (empty()) {
    KV_FAIL();
    return T();
  }
  return remove(lastPlace());
}

template<class T, class A> typename KvLinkedArray<T, A>::PAGE* KvLinkedArray<T, A>::insertPage(PAGE* prev) {
  static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= alignof(PAGE));
  void* block = kvrxAlloc(sizeof(PAGE) + size_t(m_pageSize) * sizeof(T));
  if (!block) throw KvError(eOutOfMemory);
  PAGE* page = new (block) PAGE{prev ? prev->_next : _first, prev, 0};
  (prev ? prev->_next : _first) = page;
  (page->_next ? page->_next->_prev : _last) = page;
  ++_pageNums;
  return page;
}

template<class T, class A> void KvLinkedArray<T, A>::removePage(PAGE* page) {
  (page->_prev ? page->_prev->_next : _first) = page->_next;
  (page->_next ? page->_next->_prev : _last) = page->_prev;
  --_pageNums;
  kvrxFree(page);
}
