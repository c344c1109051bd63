// The number of bytes that the process has currently allocated, on the heap and in the pages of KvBlocks.h.
#pragma once

#include "KvBlocks.h"
#include <malloc.h>

inline size_t heapInUse() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd + kvrxBlockMemory();
}

template<class Work> double heapTakenBy(Work work) {
  const size_t before = heapInUse();
  work();
  return static_cast<double>(heapInUse()) - static_cast<double>(before);
}
