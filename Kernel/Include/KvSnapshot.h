// KvSnapshot<T>: a value that any thread can read without a lock, and that is replaced as a whole. Replacing it waits
// until no thread reads the old value any more, so that this can be freed.
#pragma once

#include <atomic>
#include <memory>

// Marks the current thread as reading while it exists. This must be short, and the code must not read or replace
// another snapshot meanwhile.
class KvReadSection {
public:
  KvReadSection();
  ~KvReadSection();
  KvReadSection(const KvReadSection&) = delete;
  KvReadSection& operator=(const KvReadSection&) = delete;
  static void waitForReaders(); // waits until all current readers have finished

private:
  std::atomic<int>* m_pReaders; // null while the process has a single thread
};

template<class T> class KvSnapshot {
public:
  KvSnapshot() = default;
  KvSnapshot(const KvSnapshot&) = delete;
  KvSnapshot& operator=(const KvSnapshot&) = delete;
  ~KvSnapshot() { delete m_pValue.load(); }

  // Returns read(value). The value may be null, and the result must not point into it.
  template<class Read> auto read(Read read) const {
    if (!m_pValue.load(std::memory_order_relaxed)) return read(static_cast<const T*>(nullptr));
    const KvReadSection section;
    return read(m_pValue.load());
  }
  // Returns the old value. Only one thread at a time may call it.
  std::unique_ptr<const T> replace(std::unique_ptr<const T> value) {
    std::unique_ptr<const T> old(m_pValue.exchange(value.release()));
    if (old) KvReadSection::waitForReaders();
    return old;
  }

private:
  std::atomic<const T*> m_pValue{nullptr};
};
