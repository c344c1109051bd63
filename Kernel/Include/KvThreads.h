// Locks, and the count of threads that decides whether they are taken.
#pragma once

#include "KvTypes.h"
#include <atomic>
#include <mutex>
#include <shared_mutex>

unsigned kvThreadsCounter();     // above 1: more than one thread may be inside the library
void kvThreadsStart(unsigned n); // a thread pool or a host announces n workers
void kvThreadsStop(unsigned n);
KvUInt32 kvGetCurrentThreadId(); // small and stable

// May be taken again by its holder: events are fired from inside event callbacks.
class KvMutex {
public:
  void lock() { m_mutex.lock(); }
  void unlock() { m_mutex.unlock(); }
  bool try_lock() { return m_mutex.try_lock(); }

private:
  std::recursive_mutex m_mutex;
};

// Creates its mutex on first use.
class KvMutexPtr {
public:
  KvMutexPtr() = default;
  KvMutexPtr(const KvMutexPtr&) = delete;
  KvMutexPtr& operator=(const KvMutexPtr&) = delete;
  ~KvMutexPtr() { clear(); }
  KvMutex* get();
  void clear();

private:
  std::atomic<KvMutex*> m_pMutex{nullptr};
};

class KvMutexAutoLock {
public:
  explicit KvMutexAutoLock(KvMutex& mutex) : m_mutex(mutex) { m_mutex.lock(); }
  ~KvMutexAutoLock() { m_mutex.unlock(); }
  KvMutexAutoLock(const KvMutexAutoLock&) = delete;
  KvMutexAutoLock& operator=(const KvMutexAutoLock&) = delete;

private:
  KvMutex& m_mutex;
};

// Holds new readers back while a writer waits for those before it, who would otherwise never all be gone. A reader
// therefore does not begin to read again while it reads.
class KvWriterGate {
public:
  void pass() {
    if (m_writers.load(std::memory_order_relaxed) == 0) return;
    const std::lock_guard queue(m_mutex);
  }
  template<class Wait> void closedDuring(Wait wait) {
    m_writers.fetch_add(1, std::memory_order_relaxed);
    const std::lock_guard closed(m_mutex);
    wait();
    m_writers.fetch_sub(1, std::memory_order_relaxed);
  }

private:
  std::atomic<int> m_writers{0};
  std::mutex m_mutex;
};

// A reader/writer lock whose writers do not starve.
class KvSharedMutex {
public:
  void lock() {
    if (!m_mutex.try_lock()) m_gate.closedDuring([this] { m_mutex.lock(); });
  }
  void unlock() { m_mutex.unlock(); }
  void lock_shared() {
    m_gate.pass();
    m_mutex.lock_shared();
  }
  void unlock_shared() { m_mutex.unlock_shared(); }

private:
  std::shared_mutex m_mutex;
  KvWriterGate m_gate;
};

// A reader/writer lock that is free while one thread is counted. Taken only through the guards below, which release
// exactly what they took, whatever the count says by then.
class KvMutexAux {
public:
  bool lock() { return kvThreadsCounter() > 1 && (m_mutex.lock(), true); }
  void unlock() { m_mutex.unlock(); }
  bool lock_shared() { return kvThreadsCounter() > 1 && (m_mutex.lock_shared(), true); }
  void unlock_shared() { m_mutex.unlock_shared(); }

private:
  KvSharedMutex m_mutex;
};

// Guards over KvMutexAux or KvSharedMutex (always locked).
template<class Mutex> class KvWriterLock {
public:
  explicit KvWriterLock(Mutex& mutex) : m_pMutex(&mutex) {
    if constexpr (std::is_same_v<decltype(mutex.lock()), bool>) {
      if (!mutex.lock()) m_pMutex = nullptr;
    } else {
      mutex.lock();
    }
  }
  ~KvWriterLock() {
    if (m_pMutex) m_pMutex->unlock();
  }
  KvWriterLock(const KvWriterLock&) = delete;
  KvWriterLock& operator=(const KvWriterLock&) = delete;

private:
  Mutex* m_pMutex;
};

template<class Mutex> class KvReaderLock {
public:
  explicit KvReaderLock(Mutex& mutex) : m_pMutex(&mutex) {
    if constexpr (std::is_same_v<decltype(mutex.lock_shared()), bool>) {
      if (!mutex.lock_shared()) m_pMutex = nullptr;
    } else {
      mutex.lock_shared();
    }
  }
  ~KvReaderLock() {
    if (m_pMutex) m_pMutex->unlock_shared();
  }
  KvReaderLock(const KvReaderLock&) = delete;
  KvReaderLock& operator=(const KvReaderLock&) = delete;

private:
  Mutex* m_pMutex;
};
