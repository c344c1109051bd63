// KvRefCounter: the reference counter that the whole library uses, a signed 32-bit count that any thread may change. As
// long as the process has a single thread, it avoids atomic read-modify-write instructions.
#pragma once

#include "KvTypes.h"
#include <atomic>
#include <sys/single_threaded.h>

inline bool kvIsOnlyThread() { return __libc_single_threaded; } // the process has never had another thread

class KvRefCounter {
public:
  constexpr KvRefCounter() : m_count(-1) {} // not yet set
  constexpr KvRefCounter(KvInt32 count) : m_count(count) {}
  KvRefCounter(const KvRefCounter&) = delete;
  KvRefCounter& operator=(const KvRefCounter&) = delete;
  KvRefCounter& operator=(KvInt32 count) {
    m_count.store(count, std::memory_order_release);
    return *this;
  }

  operator KvInt32() const { return m_count.load(std::memory_order_acquire); }
  KvInt32 operator++() { return add(1, std::memory_order_relaxed); }
  KvInt32 operator--() { return add(-1, std::memory_order_acq_rel); }
  KvInt32 operator+=(KvInt32 step) { return add(step, std::memory_order_acq_rel); }

private:
  KvInt32 add(KvInt32 step, std::memory_order order) {
    if (kvIsOnlyThread()) {
      const KvInt32 count = m_count.load(std::memory_order_relaxed) + step;
      m_count.store(count, std::memory_order_relaxed);
      return count;
    }
    return m_count.fetch_add(step, order) + step;
  }
  std::atomic<KvInt32> m_count;
};
