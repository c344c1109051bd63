#include "KvBlocks.h"

#include "KvAlloc.h"
#include "KvLargePages.h"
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
constexpr size_t kPageSize = 32 * 1024;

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

// The header at the start of memory that is divided into blocks of one size. It is found from the address of a block,
// since the memory is aligned to its size.
template<size_t kSize> struct alignas(64) Divided {
  size_t blockSize;
  size_t untouched;                             // blocks from this offset on have never been used
  Pool* pool = nullptr;                         // of a page
  Divided *previous = nullptr, *next = nullptr; // in the list of those with free blocks
  FreeBlock* freed = nullptr;
  size_t numTaken = 0;

  static Divided* of(void* block) {
    return reinterpret_cast<Divided*>(reinterpret_cast<std::uintptr_t>(block) & ~(kSize - 1));
  }
  bool isFull() const { return !freed && untouched + blockSize > kSize; }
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

// Those of one block size that have free blocks.
template<class Memory> class WithRoom {
public:
  bool isEmpty() const { return !m_pFirst; }
  void add(Memory* memory) {
    memory->previous = nullptr;
    memory->next = std::exchange(m_pFirst, memory);
    if (memory->next) memory->next->previous = memory;
  }
  void* take() { // the list must not be empty
    Memory* memory = m_pFirst;
    void* block = memory->take();
    if (memory->isFull()) remove(memory);
    return block;
  }
  // Returns true if the memory is empty and was removed. The last one with free blocks is kept: otherwise creating and
  // deleting a single object could allocate and free a page each time.
  bool give(Memory* memory, void* block) {
    if (memory->isFull()) add(memory);
    memory->give(block);
    if (memory->numTaken > 0 || (!memory->previous && !memory->next)) return false;
    remove(memory);
    return true;
  }

private:
  void remove(Memory* memory) {
    (memory->previous ? memory->previous->next : m_pFirst) = memory->next;
    if (memory->next) memory->next->previous = memory->previous;
  }
  Memory* m_pFirst = nullptr;
};

using Page = Divided<kPageSize>;

// Pages come from regions of the size of a large page of the system: a process that loads a large drawing would
// otherwise spend most of the time in page faults.
class Regions {
public:
  void* takePage() { // null if out of memory
    if (m_withRoom.isEmpty() && !addRegion()) return nullptr;
    ++m_numPages;
    return m_withRoom.take();
  }
  void givePage(void* page) {
    Region* const region = Region::of(page);
    --m_numPages;
    if (m_withRoom.give(region, page)) kvrxFreeLargePage(region);
  }
  size_t numPages() const { return m_numPages; }

private:
  using Region = Divided<kKvLargePage>;
  bool addRegion() {
    void* memory = kvrxAllocLargePage();
    if (!memory) return false;
    // A large page is filled as a whole when it is first used, which would be a waste in programs with few objects.
    if (m_numPages > 0) kvrxPreferLargePages(memory, kKvLargePage);
    m_withRoom.add(new (memory) Region{kPageSize, kPageSize}); // the header takes the place of a page
    return true;
  }

  WithRoom<Region> m_withRoom;
  size_t m_numPages = 0;
};

// Callers of take and give must have locked the mutex, unless the process has a single thread. Has no destructor:
// objects may exist longer than the static variables of this library.
struct alignas(64) Pool {
  std::mutex mutex;
  WithRoom<Page> withRoom[kLargestBlock / kSizeStep + 1]; // by block size
  Regions regions; // not shared: other threads would wait while the system fills a new large page with zeros

  std::unique_lock<std::mutex> lock() {
    return kvIsOnlyThread() ? std::unique_lock<std::mutex>() : std::unique_lock(mutex);
  }
  void* take(size_t blockSize) { // null if out of memory
    WithRoom<Page>& pages = withRoom[blockSize / kSizeStep];
    if (pages.isEmpty()) {
      void* memory = regions.takePage();
      if (!memory) return nullptr;
      pages.add(new (memory) Page{blockSize, sizeof(Page), this});
    }
    return pages.take();
  }
  void give(Page* page, void* block) {
    if (withRoom[page->blockSize / kSizeStep].give(page, block)) regions.givePage(page);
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

size_t kvrxBlockMemory() {
  size_t pages = 0;
  for (Pool& pool : g_pools) {
    const auto locked = pool.lock();
    pages += pool.regions.numPages();
  }
  return pages * kPageSize;
}
