#include "KvBlocks.h"

#include "KvAlloc.h"
#include "KvRefCounter.h"
#include "KvThreads.h"
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

// The address sanitizer can only check memory from the heap.
#if defined(__SANITIZE_ADDRESS__)
#define KV_HEAP_IS_WATCHED
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define KV_HEAP_IS_WATCHED
#endif
#endif

namespace {

constexpr size_t kLargestBlock = 512, kSizeStep = 8, kNumPools = 4;
constexpr size_t kPageAlignment = 32 * 1024;
// Leaves room for the heap's own header, so that pages can lie side by side.
constexpr size_t kPageSize = kPageAlignment - 16;

bool isFromPages([[maybe_unused]] size_t size) {
#ifdef KV_HEAP_IS_WATCHED
  return false;
#else
  return size > 0 && size <= kLargestBlock;
#endif
}

struct Pool;
struct FreeBlock {
  FreeBlock* next;
};

// The header at the start of the page's memory. It is found from the address of a block.
struct alignas(64) Page {
  Pool* pool;
  size_t blockSize;
  Page *previous = nullptr, *next = nullptr; // in the list of pages with free blocks
  FreeBlock* freed = nullptr;
  size_t untouched = sizeof(Page); // blocks from this offset on have never been used
  size_t numTaken = 0;

  static Page* of(void* block) {
    return reinterpret_cast<Page*>(reinterpret_cast<std::uintptr_t>(block) & ~(kPageAlignment - 1));
  }
  bool isFull() const { return !freed && untouched + blockSize > kPageSize; }
  void* take() {
    ++numTaken;
    if (freed) return std::exchange(freed, freed->next);
    return reinterpret_cast<char*>(this) + std::exchange(untouched, untouched + blockSize);
  }
  void give(void* block) {
    freed = new (block) FreeBlock{freed};
    --numTaken;
  }
};

// Has no destructor: objects may exist longer than the static variables of this library.
struct alignas(64) Pool {
  std::mutex mutex;
  Page* withRoom[kLargestBlock / kSizeStep + 1] = {}; // by block size

  std::unique_lock<std::mutex> lock() {
    return kvIsOnlyThread() ? std::unique_lock<std::mutex>() : std::unique_lock(mutex);
  }
  Page*& listOf(size_t blockSize) { return withRoom[blockSize / kSizeStep]; }
  void link(Page* page) {
    page->previous = nullptr;
    page->next = std::exchange(listOf(page->blockSize), page);
    if (page->next) page->next->previous = page;
  }
  void unlink(Page* page) {
    (page->previous ? page->previous->next : listOf(page->blockSize)) = page->next;
    if (page->next) page->next->previous = page->previous;
  }

  void* take(size_t blockSize) { // null if out of memory
    const auto locked = lock();
    if (!listOf(blockSize)) {
      void* memory = nullptr;
      if (posix_memalign(&memory, kPageAlignment, kPageSize) != 0) return nullptr;
      link(new (memory) Page{this, blockSize});
    }
    Page* page = listOf(blockSize);
    void* block = page->take();
    if (page->isFull()) unlink(page);
    return block;
  }
  void give(Page* page, void* block) {
    const auto locked = lock();
    if (page->isFull()) link(page);
    page->give(block);
    // The only page with free blocks is kept. Otherwise creating and deleting a single object could allocate and free a
    // page each time.
    if (page->numTaken > 0 || (!page->previous && !page->next)) return;
    unlink(page);
    std::free(page);
  }
};

constinit Pool g_pools[kNumPools];

} // namespace

void* kvrxAllocBlock(size_t size) {
  if (!isFromPages(size)) return kvrxAllocOrThrow(size);
  Pool& pool = g_pools[kvIsOnlyThread() ? 0 : kvGetCurrentThreadId() % kNumPools];
  for (;; kvrxCallNewHandlerOrThrow())
    if (void* block = pool.take((size + kSizeStep - 1) / kSizeStep * kSizeStep)) return block;
}

void kvrxFreeBlock(void* block, size_t size) {
  if (!isFromPages(size) || !block) return kvrxFree(block);
  Page* page = Page::of(block);
  page->pool->give(page, block);
}
