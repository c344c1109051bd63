// Memory for what comes in millions. Blocks of one size lie side by side in pages, with no head of their own, so that
// what was made one after the other is found one after the other; pages that are empty go back to the heap. Any thread
// may free a block.
#pragma once

#include <cstddef>

// Aligned for every type of that size. Sizes above 512 come from the heap. Fails as kvrxAllocOrThrow does.
void* kvrxAllocBlock(size_t size);
void kvrxFreeBlock(void* block, size_t size); // the size that was asked for; null is allowed

// In place of KV_HEAP_OPERATORS, for a class and all derived from it. One that has any needs a virtual destructor.
#define KV_BLOCK_OPERATORS()                                                                                           \
  static void* operator new(size_t size) { return kvrxAllocBlock(size); }                                              \
  static void* operator new(size_t, void* place) noexcept { return place; }                                            \
  static void operator delete(void* p, size_t size) { kvrxFreeBlock(p, size); }                                        \
  static void operator delete(void*, void*) noexcept {}
