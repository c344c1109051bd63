#include "KvSnapshot.h"

#include "KvRefCounter.h"
#include "KvThreads.h"
#include <thread>

namespace {
// The threads are distributed over several counters, each on a cache line of its own, so that readers rarely compete.
struct alignas(64) Readers {
  std::atomic<int> count{0};
};
Readers g_readers[16];
KvWriterGate g_gate;
} // namespace

// A reader first increments its counter and then reads the snapshot; a writer first replaces the snapshot and then
// waits for the counters. All threads see these operations in the same order, so the writer either waits for a reader,
// or the reader gets the new value.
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
  g_gate.blockReadersDuring([] {
    for (const Readers& readers : g_readers)
      while (readers.count.load() != 0) std::this_thread::yield();
  });
}
