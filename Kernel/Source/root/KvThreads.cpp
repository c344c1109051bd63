/*
 * Estimates how many threads are running, gives each calling thread a number from 1 upwards, and
 * creates mutexes on first use.
 */
#include "KvThreads.h"

#include "KvRefCounter.h"
#include <algorithm>

namespace {
std::atomic<unsigned> g_announced{0};
std::atomic<KvUInt32> g_lastThreadId{0};
} // namespace

// The locks must also work for an application that starts threads without calling kvThreadsStart.
unsigned kvThreadsCounter() {
  return std::max(g_announced.load(std::memory_order_relaxed) + 1, kvIsOnlyThread() ? 1u : 2u);
}

void kvThreadsStart(unsigned n) { g_announced += n; }
void kvThreadsStop(unsigned n) { g_announced -= n; }

KvUInt32 kvGetCurrentThreadId() {
  thread_local const KvUInt32 id = ++g_lastThreadId;
  return id;
}

// Several threads may get here at once. The exchange lets one of them store its mutex; the others
// delete theirs and return the stored one, which the failed exchange put in expected.
KvMutex* KvMutexPtr::get() {
  if (KvMutex* mutex = m_pMutex.load(std::memory_order_acquire)) return mutex;
  KvMutex* fresh = new KvMutex;
  KvMutex* expected = nullptr;
  if (m_pMutex.compare_exchange_strong(expected, fresh)) return fresh;
  delete fresh;
  return expected;
}

void KvMutexPtr::clear() { delete m_pMutex.exchange(nullptr); }
