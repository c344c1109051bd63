// The allocator of all objects, arrays and stream pages of the library. A block may be freed by another module than the
// one that allocated it.
#pragma once

#include <cstddef>

void* kvrxAlloc(size_t size);                               // null on failure; a size of 0 gives a valid block too
void* kvrxRealloc(void* p, size_t newSize, size_t oldSize); // null on failure; the old block then stays valid
void kvrxFree(void* p);                                     // null is allowed

// Like operator new: on failure calls the std::new_handler and tries again. Throws std::bad_alloc if none is installed.
void* kvrxAllocOrThrow(size_t size);
void kvrxCallNewHandlerOrThrow(); // calls the std::new_handler once, or throws std::bad_alloc

// Makes a class use the library's heap. For runtime objects, and for value classes that are deleted through base
// pointers.
#define KV_HEAP_OPERATORS()                                                                                            \
  static void* operator new(size_t size) { return kvrxAllocOrThrow(size); }                                            \
  static void* operator new[](size_t size) { return kvrxAllocOrThrow(size); }                                          \
  static void* operator new(size_t, void* place) noexcept { return place; }                                            \
  static void* operator new[](size_t, void* place) noexcept { return place; }                                          \
  static void operator delete(void* p) { kvrxFree(p); }                                                                \
  static void operator delete[](void* p) { kvrxFree(p); }                                                              \
  static void operator delete(void*, void*) noexcept {}                                                                \
  static void operator delete[](void*, void*) noexcept {}
