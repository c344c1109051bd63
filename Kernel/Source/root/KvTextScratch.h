// KvTextScratch: a buffer for building a text. Short texts need no memory from the heap.
#pragma once

#include "KvError.h"
#include <cstddef>
#include <memory>

template<class Char> class KvTextScratch {
public:
  explicit KvTextScratch(size_t size) {
    if (size > kLongest) throw KvError(eOutOfMemory);
    if (size > kFixed) m_heap.reset(new Char[size]);
  }
  Char* get() { return m_heap ? m_heap.get() : m_fixed; }

private:
  static constexpr size_t kFixed = 256;
  static constexpr size_t kLongest = 1 << 29; // the limit of KvString
  std::unique_ptr<Char[]> m_heap;
  Char m_fixed[kFixed];
};
