#include "KvSnapshot.h"

#include "KvRefCounter.h"
#include "KvThreads.h"
#include <thread>

namespace {
// Threads share the counts by number, each on a cache line of its own, so that readers seldom disturb each other.
struct alignas(64) Readers {
  std::atomic<int> count{0};
};
Readers g_readers[16];
KvWriterGate g_gate;
} // namespace

// Counting comes before the reading of the snapshot, replacing it before the waiting, both in the one order that all
// threads see: a reader is either waited for or reads the new value.
KvReadSection::KvReadSection() : m_pReaders(nullptr) {
  if (kvIsOnlyThread()) return;
  g_gate.pass();
  m_pReaders = &g_readers[kvGetCurrentThreadId() % std::size(g_readers)].count;
  m_pReaders->fetch_add(1);
}

KvReadSection::~KvReadSection() {
  if (m_pReaders) m_pReaders->fetch_sub(1, std::memory_order_release);
}

void KvReadSection::waitForReaders() {
  g_gate.closedDuring([] {
    for (const Readers& readers : g_readers)
      while (readers.count.load() != 0) std::this_thread::yield();
  });
}
