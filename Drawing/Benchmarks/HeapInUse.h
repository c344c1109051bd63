// The bytes that the process has taken from the heap and not given back.
#pragma once

#include <malloc.h>

inline size_t heapInUse() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}
