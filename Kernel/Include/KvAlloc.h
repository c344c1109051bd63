// The allocator under every object, array and stream page of the library. A block may be freed by any module.
#pragma once

#include <cstddef>

void* kvrxAlloc(size_t size);                               // null on failure; size 0 answers a block of its own
void* kvrxRealloc(void* p, size_t newSize, size_t oldSize); // null on failure, the old block then stays valid
void kvrxFree(void* p);                                     // null is allowed

// Follows the new-handler protocol and throws std::bad_alloc when no handler helps.
void* kvrxAllocOrThrow(size_t size);
void kvrxMakeRoomOrThrow(); // one round of that protocol, after an allocation has failed

// Gives a class the library's heap. Used by runtime objects and by value classes that are owned through base pointers.
#define KV_HEAP_OPERATORS()                                                                                            \
  static void* operator new(size_t size) { return kvrxAllocOrThrow(size); }                                            \
  static void* operator new[](size_t size) { return kvrxAllocOrThrow(size); }                                          \
  static void* operator new(size_t, void* place) noexcept { return place; }                                            \
  static void* operator new[](size_t, void* place) noexcept { return place; }                                          \
  static void operator delete(void* p) { kvrxFree(p); }                                                                \
  static void operator delete[](void* p) { kvrxFree(p); }                                                              \
  static void operator delete(void*, void*) noexcept {}                                                                \
  static void operator delete[](void*, void*) noexcept {}
