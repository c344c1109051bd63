// An allocator for objects that exist in millions. Blocks of one size lie side by side in pages, without a header each,
// so that objects created one after the other are neighbours in memory. Any thread may free a block.
#pragma once

#include <cstddef>

// The block is aligned for every type of that size. Sizes above 512 are allocated from the heap. Throws std::bad_alloc
// as kvrxAllocOrThrow does.
void* kvrxAllocBlock(size_t size);
void kvrxFreeBlock(void* block, size_t size); // the size that was allocated; null is allowed
size_t kvrxBlockMemory();                     // bytes of all pages that contain blocks

// Used instead of KV_HEAP_OPERATORS, for a class and all classes derived from it. A base class needs a virtual
// destructor, so that the right size is freed.
#define KV_BLOCK_OPERATORS()                                                                                           \
  static void* operator new(size_t size) { return kvrxAllocBlock(size); }                                              \
  static void* operator new(size_t, void* place) noexcept { return place; }                                            \
  static void operator delete(void* p, size_t size) { kvrxFreeBlock(p, size); }                                        \
  static void operator delete(void*, void*) noexcept {}
