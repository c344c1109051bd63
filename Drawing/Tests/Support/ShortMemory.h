// Lets a single allocation fail, as if memory were short at that moment. Include it in one source of a test program: it
// replaces malloc, and the library's allocator of blocks, which seldom needs new pages. Sanitizers have their own
// malloc, so that nothing fails there.
#pragma once

#include "KvBlocks.h"
#include <cstddef>
#include <dlfcn.h>
#include <new>
#include <random>
#include <utility>

inline long allocationsLeft = 0; // until one fails; 0: none will
inline bool staysShort = false;  // then all that follow fail too

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
static bool isNowShort() {
  if (allocationsLeft == 0 || --allocationsLeft > 0) return false;
  allocationsLeft = staysShort;
  return true;
}
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) noexcept { return isNowShort() ? nullptr : __libc_malloc(size); }
void* kvrxAllocBlock(size_t size) {
  static const auto allocate = reinterpret_cast<void* (*)(size_t)>(dlsym(RTLD_NEXT, "_Z14kvrxAllocBlockm"));
  return isNowShort() ? throw std::bad_alloc() : allocate(size);
}
#endif

// Calls `work` with the n-th allocation failing, for more and more n, until it needs fewer. Work with many allocations
// would take too long with each n: beyond `numFirst`, some are left out, others in each run. `check` is called after
// each call, and receives whether it has failed.
template<class Work, class Check>
void withShortMemory(std::mt19937& random, Work work, Check check, long numFirst = 50) {
  for (long n = 1, left = 0; left == 0;
       n += 1 + static_cast<long>(random() % static_cast<size_t>(1 + 2 * n / numFirst))) {
    bool hasFailed = false;
    allocationsLeft = n;
    try {
      work();
    } catch (...) {
      hasFailed = true;
    }
    left = std::exchange(allocationsLeft, 0);
    check(hasFailed);
  }
}
