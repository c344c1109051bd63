#include "KvLargePages.h"

#include <cstdint>
#include <memory>
#include <sys/mman.h>

void kvrxPreferLargePages([[maybe_unused]] void* begin, [[maybe_unused]] size_t size) {
#ifdef MADV_HUGEPAGE
  if (std::align(kKvLargePage, kKvLargePage, begin, size)) madvise(begin, size - size % kKvLargePage, MADV_HUGEPAGE);
#endif
}

void* kvrxAllocLargePage() {
  constexpr size_t kWithSurplus = 2 * kKvLargePage; // the system aligns memory only to its small pages
  void* const memory = mmap(nullptr, kWithSurplus, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  // If there are two places, the upper one: the system goes downwards, so that successive ones become neighbours.
  char* const begin = static_cast<char*>(memory);
  const size_t ahead = kKvLargePage - reinterpret_cast<std::uintptr_t>(begin) % kKvLargePage;
  munmap(begin, ahead);
  if (ahead < kKvLargePage) munmap(begin + ahead + kKvLargePage, kKvLargePage - ahead);
  return begin + ahead;
}

void kvrxFreeLargePage(void* page) { munmap(page, kKvLargePage); }
