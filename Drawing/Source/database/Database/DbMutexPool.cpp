/*
 * Maps an address to a bucket and counts the users of its entry, so that threads asking for the
 * same address share one mutex. The bucket's own lock covers only the search and the count, never
 * the wait for the mutex itself. KvDbMTMutexAutoLock calls get and then locks; at the end it
 * unlocks before release, because release may destroy the mutex.
 */
#include "DbMutexPool.h"

#include "DbDatabaseState.h"
#include <memory>

// The first entry of a bucket is stored in the bucket and keeps its mutex for the next key.
struct KvMutexPool::Bucket {
  struct Entry {
    const void* key = nullptr;
    // Zero marks the first entry as free, whatever key it still holds; a chained entry is unlinked
    // on reaching zero.
    unsigned users = 0;
    std::unique_ptr<KvMutex> mutex;
    std::unique_ptr<Entry> next;
  };
  std::mutex lock;
  Entry first;
};

KvMutexPool::KvMutexPool() = default;
KvMutexPool::~KvMutexPool() = default;

void KvMutexPool::setSize(KvUInt32 buckets) {
  // Replaces the whole vector, since a bucket with its std::mutex cannot be moved; the mutexes
  // handed out before die with it.
  if (buckets != m_hashTable.size()) m_hashTable = std::vector<Bucket>(buckets);
}

KvMutex* KvMutexPool::get(const void* key) {
  KV_ASSERT(!m_hashTable.empty());
  if (!key || m_hashTable.empty()) return nullptr;
  Bucket& bucket = bucketOf(key);
  const std::lock_guard lock(bucket.lock);
  Bucket::Entry* entry = &bucket.first;
  while (entry && !(entry->users && entry->key == key)) entry = entry->next.get();
  if (!entry) {
    entry = &bucket.first;
    if (entry->users) {
      auto added = std::make_unique<Bucket::Entry>();
      added->next = std::move(bucket.first.next);
      bucket.first.next = std::move(added);
      entry = bucket.first.next.get();
    }
#ifdef __SANITIZE_THREAD__
    if (entry->key != key)
      entry->mutex.reset(); // a new mutex per key: otherwise lock order checkers would confuse the keys of a bucket
#endif
    if (!entry->mutex) entry->mutex = std::make_unique<KvMutex>();
    entry->key = key;
  }
  ++entry->users;
  return entry->mutex.get();
}

void KvMutexPool::release(const void* key) {
  Bucket& bucket = bucketOf(key);
  const std::lock_guard lock(bucket.lock);
  if (bucket.first.users && bucket.first.key == key) {
    --bucket.first.users;
    return;
  }
  for (std::unique_ptr<Bucket::Entry>* link = &bucket.first.next; *link; link = &(*link)->next)
    if ((*link)->key == key) {
      if (--(*link)->users == 0) *link = std::move((*link)->next);
      return;
    }
}

KvMutexPool::Bucket& KvMutexPool::bucketOf(const void* key) {
  // Drops the low four bits: with 97 buckets 0x1000 gives 256 % 97 = 62, and 0x1010 gives 63.
  return m_hashTable[(reinterpret_cast<size_t>(key) >> 4) % m_hashTable.size()];
}

KvDbMTMutexAutoLock::KvDbMTMutexAutoLock(const void* ptr, const KvDbDatabase* database) {
  // m_pMutex stays null here, so the destructor does nothing even if the mode changes meanwhile.
  if (kvThreadsCounter() <= 1 || !database || !database->isMultiThreadedMode()) return;
  KV_ASSERT(ptr);
  if (!ptr) return;
  m_pPool = &KvDbDatabaseState::getImpl(database)->mutexPool();
  m_key = ptr;
  m_pMutex = m_pPool->get(ptr);
  m_pMutex->lock();
}

KvDbMTMutexAutoLock::~KvDbMTMutexAutoLock() {
  if (!m_pMutex) return;
  m_pMutex->unlock();
  m_pPool->release(m_key);
}

// The stub must not be null: its flags are read before the base constructor runs.
KvDbStubMutexLock::KvDbStubMutexLock(const KvDbStub* stub, const KvDbDatabase* database)
    : KvDbMTMutexAutoLock(stub, stub->flags(kNoMutex) ? nullptr : database) {}
