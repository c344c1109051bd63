// Lets a single allocation fail, as if memory were short at that moment. Include it in one source of a test program: it
// replaces malloc. Sanitizers have their own, so that nothing fails there.
#pragma once

#include <cstddef>

inline long allocationsLeft = 0; // until one fails; 0: none will

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) noexcept {
  return allocationsLeft > 0 && --allocationsLeft == 0 ? nullptr : __libc_malloc(size);
}
#endif

// Calls `work` with the n-th allocation failing, for more and more n, until it needs fewer. `check` is called after
// each call, and receives whether it has failed.
template<class Work, class Check> void withShortMemory(Work work, Check check) {
  for (long n = 1, left = 0; left == 0; n += 1 + n / 50) {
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
