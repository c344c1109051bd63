#include "KvBlocks.h"

#include "KvAlloc.h"
#include "KvBlockReserve.h"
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

void* newPage() { // null if out of memory
  void* memory = nullptr;
  return posix_memalign(&memory, kPageAlignment, kPageSize) == 0 ? memory : nullptr;
}

struct Reserve {
  std::mutex mutex;
  FreeBlock* pages = nullptr;

  void* take() { // null if it is empty
    const std::lock_guard lock(mutex);
    return pages ? std::exchange(pages, pages->next) : nullptr;
  }
  void give(void* page) {
    const std::lock_guard lock(mutex);
    pages = new (page) FreeBlock{pages};
  }
};
constinit Reserve g_reserve;

// Callers of take and give must have locked the mutex, unless the process has a single thread. Has no destructor:
// objects may exist longer than the static variables of this library.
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
    if (!listOf(blockSize)) {
      void* memory = kvIsOnlyThread() ? nullptr : g_reserve.take();
      if (!memory && !(memory = newPage())) return nullptr;
      link(new (memory) Page{this, blockSize});
    }
    Page* page = listOf(blockSize);
    void* block = page->take();
    if (page->isFull()) unlink(page);
    return block;
  }
  void give(Page* page, void* block) {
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

// The free blocks of one thread in a process with several. The thread exchanges them with the pools in batches, because
// locking a pool for each block takes longer than everything else.
class OwnBlocks {
public:
  ~OwnBlocks() {
    for (List& list : m_lists) giveBack(list, list.size);
  }

  void* take(size_t blockSize) { // null if out of memory
    List& list = m_lists[blockSize / kSizeStep];
    if (!list.first) fetch(list, blockSize);
    if (!list.first) return nullptr;
    --list.size;
    return std::exchange(list.first, list.first->next);
  }
  void give(Page* page, void* block) {
    List& list = m_lists[page->blockSize / kSizeStep];
    list.first = new (block) FreeBlock{list.first};
    if (++list.size == 2 * kBatch) giveBack(list, kBatch);
  }

private:
  static constexpr unsigned kBatch = 32;
  struct List {
    FreeBlock* first = nullptr;
    unsigned size = 0;
  };

  // Blocks that are taken one after the other are neighbours in memory, as far as possible.
  void fetch(List& list, size_t blockSize) {
    const std::lock_guard lock(m_pool.mutex);
    for (FreeBlock** end = &list.first; list.size < kBatch; ++list.size) {
      void* block = m_pool.take(blockSize);
      if (!block) return;
      end = &(*end = new (block) FreeBlock{nullptr})->next;
    }
  }
  void giveBack(List& list, unsigned n) {
    std::unique_lock<std::mutex> lock;
    for (list.size -= n; n > 0; --n) {
      FreeBlock* block = std::exchange(list.first, list.first->next);
      Page* page = Page::of(block);
      if (lock.mutex() != &page->pool->mutex) {
        if (lock) lock.unlock();
        lock = std::unique_lock(page->pool->mutex);
      }
      page->pool->give(page, block);
    }
  }

  Pool& m_pool = g_pools[kvGetCurrentThreadId() % kNumPools];
  List m_lists[kLargestBlock / kSizeStep + 1];
};

// Null until the thread needs its first block, and again when the thread ends: other variables of the thread, and
// static ones, may free blocks later.
[[gnu::tls_model("initial-exec")]] constinit thread_local OwnBlocks* t_own = nullptr;
constinit thread_local bool t_isEnding = false;

[[gnu::noinline]] OwnBlocks* makeOwnBlocks() {
  struct Owner {
    OwnBlocks blocks;
    Owner() { t_own = &blocks; }
    ~Owner() {
      t_own = nullptr;
      t_isEnding = true;
    }
  };
  if (!t_isEnding) thread_local Owner owner;
  return t_own;
}

OwnBlocks* ownBlocks() { return kvIsOnlyThread() ? nullptr : t_own ? t_own : makeOwnBlocks(); }

void* take(size_t blockSize) { // null if out of memory
  if (OwnBlocks* own = ownBlocks()) return own->take(blockSize);
  const auto locked = g_pools[0].lock();
  return g_pools[0].take(blockSize);
}

} // namespace

void* kvrxAllocBlock(size_t size) {
  if (!isFromPages(size)) return kvrxAllocOrThrow(size);
  for (;; kvrxCallNewHandlerOrThrow())
    if (void* block = take((size + kSizeStep - 1) / kSizeStep * kSizeStep)) return block;
}

void kvrxFreeBlock(void* block, size_t size) {
  if (!isFromPages(size) || !block) return kvrxFree(block);
  Page* page = Page::of(block);
  if (OwnBlocks* own = ownBlocks()) return own->give(page, block);
  const auto locked = page->pool->lock();
  page->pool->give(page, block);
}

KvBlockReserve::KvBlockReserve(size_t bytes) {
  for (size_t pages = bytes / kPageSize; pages > 0; --pages)
    if (void* page = newPage())
      g_reserve.give(page);
    else
      return;
}

KvBlockReserve::~KvBlockReserve() {
  while (void* page = g_reserve.take()) std::free(page);
}
