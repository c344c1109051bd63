// KvMutexPool: a mutex for any address while somebody uses it. Guards single objects while a database is rendered by
// several threads.
#pragma once

#include "KvThreads.h"
#include <vector>

class KvDbDatabase;
class KvDbStub;

class KvMutexPool {
public:
  static constexpr KvUInt32 kBuckets = 97;
  KvMutexPool();
  ~KvMutexPool();
  void setSize(KvUInt32 buckets); // only while nobody uses it
  KvMutex* get(const void* key);  // null for null; balanced by release
  void release(const void* key);

private:
  struct Bucket;
  Bucket& bucketOf(const void* key);
  std::vector<Bucket> m_hashTable;
};

// Holds the mutex of an address while the database is used by several threads; does nothing otherwise. Guards lazily
// filled caches and, as KvDbStubMutexLock, the opening and closing of one object.
class KvDbMTMutexAutoLock {
public:
  KvDbMTMutexAutoLock(const void* key, const KvDbDatabase* database);
  ~KvDbMTMutexAutoLock();
  KvDbMTMutexAutoLock(const KvDbMTMutexAutoLock&) = delete;
  KvDbMTMutexAutoLock& operator=(const KvDbMTMutexAutoLock&) = delete;

private:
  KvMutexPool* m_pPool = nullptr;
  const void* m_key = nullptr;
  KvMutex* m_pMutex = nullptr;
};

class KvDbStubMutexLock : public KvDbMTMutexAutoLock {
public:
  KvDbStubMutexLock(const KvDbStub* stub, const KvDbDatabase* database); // none for a stub marked kNoMutex
};
