// Room for a text in the making: short texts need no heap block.
#pragma once

#include <cstddef>
#include <memory>

template<class Char>
class KvTextScratch {
public:
  explicit KvTextScratch(size_t size) : m_heap(size > kFixed ? new Char[size] : nullptr) {}
  Char* get() { return m_heap ? m_heap.get() : m_fixed; }

private:
  static constexpr size_t kFixed = 256;
  std::unique_ptr<Char[]> m_heap;
  Char m_fixed[kFixed];
};
