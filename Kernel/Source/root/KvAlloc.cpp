/*
 * Passes memory requests to the C heap, raising a size of zero to one, because malloc may answer
 * zero with null.
 */
#include "KvAlloc.h"

#include <cstdlib>
#include <new>

void* kvrxAlloc(size_t size) { return std::malloc(size ? size : 1); }

void* kvrxRealloc(void* p, size_t newSize, size_t) { return std::realloc(p, newSize ? newSize : 1); }

void kvrxFree(void* p) { std::free(p); }

void* kvrxAllocOrThrow(size_t size) {
  for (;; kvrxCallNewHandlerOrThrow())
    if (void* p = kvrxAlloc(size)) return p;
}

void kvrxCallNewHandlerOrThrow() {
  // The handler may free some memory, so kvrxAllocOrThrow tries again after it returns.
  const std::new_handler handler = std::get_new_handler();
  if (!handler) throw std::bad_alloc();
  handler();
}
