// Locks, and the count of threads that decides whether they are taken.
#pragma once

#include "KvTypes.h"
#include <atomic>
#include <mutex>
#include <shared_mutex>

unsigned kvThreadsCounter();     // above 1 if several threads may use the library
void kvThreadsStart(unsigned n); // called by a thread pool or an application that starts n threads
void kvThreadsStop(unsigned n);
KvUInt32 kvGetCurrentThreadId(); // a small number; stays the same for the life of the thread

// A recursive mutex, because events are fired from inside event callbacks.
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

// Stops new readers while a writer waits for the current ones, so that the writer is not kept waiting for ever. A
// thread that is reading must therefore not start to read again.
class KvWriterGate {
public:
  void pass() {
    if (m_writers.load(std::memory_order_relaxed) == 0) return;
    const std::lock_guard queue(m_mutex);
  }
  template<class Wait> void blockReadersDuring(Wait wait) {
    m_writers.fetch_add(1, std::memory_order_relaxed);
    const std::lock_guard closed(m_mutex);
    wait();
    m_writers.fetch_sub(1, std::memory_order_relaxed);
  }

private:
  std::atomic<int> m_writers{0};
  std::mutex m_mutex;
};

// A reader/writer lock in which readers cannot keep a writer waiting for ever.
class KvSharedMutex {
public:
  void lock() {
    if (!m_mutex.try_lock()) m_gate.blockReadersDuring([this] { m_mutex.lock(); });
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

// A reader/writer lock that does nothing while kvThreadsCounter() is 1. Use it only through the guards below: they
// unlock only what they have locked, even if the count has changed meanwhile.
class KvMutexAux {
public:
  bool lock() { return kvThreadsCounter() > 1 && (m_mutex.lock(), true); }
  void unlock() { m_mutex.unlock(); }
  bool lock_shared() { return kvThreadsCounter() > 1 && (m_mutex.lock_shared(), true); }
  void unlock_shared() { m_mutex.unlock_shared(); }

private:
  KvSharedMutex m_mutex;
};

// Guards for KvMutexAux, and for KvSharedMutex, which is always locked.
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
