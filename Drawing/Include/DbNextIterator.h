// KvDbNextIteratorWrap: makes an iterator with done() and next() usable in range-based for loops. The loop variable is
// the iterator itself, positioned at the current entry.
#pragma once

#include "KvSmartPtr.h"

template<class Iterator> class KvDbNextIteratorWrap {
public:
  KvDbNextIteratorWrap() = default; // the end
  explicit KvDbNextIteratorWrap(const KvSmartPtr<Iterator>& it) {
    if (!it->done()) m_it = it;
  }
  Iterator& operator*() const { return *m_it; }
  Iterator* operator->() const { return m_it.get(); }
  KvDbNextIteratorWrap& operator++() {
    if (!m_it->next()) m_it.release();
    return *this;
  }
  bool operator==(const KvDbNextIteratorWrap& other) const { return m_it.get() == other.m_it.get(); }

private:
  KvSmartPtr<Iterator> m_it;
};
