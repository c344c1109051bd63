// KvSnapshot<T>: a value that any thread reads without a lock and that is replaced as a whole. The replaced value is
// handed back when no reader is left on it, so that it may be freed at once.
#pragma once

#include <atomic>
#include <memory>

// Marks its thread as reading. Reading is short and calls nothing that could read or replace a snapshot.
class KvReadSection {
public:
  KvReadSection();
  ~KvReadSection();
  KvReadSection(const KvReadSection&) = delete;
  KvReadSection& operator=(const KvReadSection&) = delete;
  static void waitForReaders(); // returns when everybody who was reading at the call has finished

private:
  std::atomic<int>* m_pReaders; // null while the process has a single thread
};

template<class T> class KvSnapshot {
public:
  KvSnapshot() = default;
  KvSnapshot(const KvSnapshot&) = delete;
  KvSnapshot& operator=(const KvSnapshot&) = delete;
  ~KvSnapshot() { delete m_pValue.load(); }

  // Answers read(value); the value may be null, and what read() answers must not point into it.
  template<class Read> auto read(Read read) const {
    if (!m_pValue.load(std::memory_order_relaxed)) return read(static_cast<const T*>(nullptr));
    const KvReadSection section;
    return read(m_pValue.load());
  }
  // Changes come from one thread at a time.
  std::unique_ptr<const T> replace(std::unique_ptr<const T> value) {
    std::unique_ptr<const T> old(m_pValue.exchange(value.release()));
    if (old) KvReadSection::waitForReaders();
    return old;
  }

private:
  std::atomic<const T*> m_pValue{nullptr};
};
