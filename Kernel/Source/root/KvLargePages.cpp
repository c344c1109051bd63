#include "KvLargePages.h"

#include <memory>
#include <sys/mman.h>

void kvrxPreferLargePages([[maybe_unused]] void* begin, [[maybe_unused]] size_t size) {
#ifdef MADV_HUGEPAGE
  if (std::align(kKvLargePage, kKvLargePage, begin, size)) madvise(begin, size - size % kKvLargePage, MADV_HUGEPAGE);
#endif
}
