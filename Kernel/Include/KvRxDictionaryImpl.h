// KvRxDictionaryImpl<Less, Mutex>: the implementation of KvRxDictionary. Less orders the keys (std::less<KvString> or
// KvString::lessnocase), Mutex protects them (KvMutexAux, KvSharedMutex or KvNoMutex). Create it with
// KvRxObjectImpl<KvRxDictionaryImpl<...>, KvRxDictionary>.
#pragma once

#include "KvArray.h"
#include "KvNameIndex.h"
#include "KvRxDictionary.h"
#include "KvThreads.h"

struct KvNoMutex {
  void lock() {}
  void unlock() {}
  void lock_shared() {}
  void unlock_shared() {}
};

template<class Less, class Mutex> class KvRxDictionaryImpl : public KvRxDictionary {
public:
  KvRxObjectPtr getAt(KvUInt32 id) const override {
    KvReaderLock lock(m_mutex);
    return id < m_items.size() ? m_items[id].value : KvRxObjectPtr();
  }
  KvRxObjectPtr getAt(const KvString& key) const override {
    KvReaderLock lock(m_mutex);
    const auto* entry = m_index.find(key);
    return entry ? m_items[entry->id].value : KvRxObjectPtr();
  }
  KvRxObjectPtr putAt(KvUInt32 id, KvRxObject* object) override {
    KvRxObjectPtr value(object);
    KvWriterLock lock(m_mutex);
    if (id >= m_items.size()) throw KvError(eKeyNotFound);
    std::swap(m_items[id].value, value);
    return value;
  }
  KvRxObjectPtr putAt(const KvString& key, KvRxObject* object, KvUInt32* id = nullptr) override {
    KvRxObjectPtr value(object);
    KvWriterLock lock(m_mutex);
    const KvUInt32 newId = nextId(), where = m_index.findOrInsert(key, newId);
    if (where == newId) takeNextId(key);
    std::swap(m_items[where].value, value);
    if (id) *id = where;
    return where == newId ? KvRxObjectPtr() : std::move(value);
  }
  bool resetKey(KvUInt32 id, const KvString& newKey) override {
    KvWriterLock lock(m_mutex);
    if (id >= m_items.size() || !m_items[id].stamp) return false;
    m_index.insert(newKey, id); // first, since memory may run out
    m_index.remove(m_items[id].key, id);
    m_items[id].key = newKey;
    return true;
  }
  KvRxObjectPtr remove(KvUInt32 id) override {
    KvWriterLock lock(m_mutex);
    return id < m_items.size() && !m_items[id].value.isNull() ? removeItem(id) : KvRxObjectPtr();
  }
  KvRxObjectPtr remove(const KvString& key) override {
    KvWriterLock lock(m_mutex);
    const auto* entry = m_index.find(key);
    return entry ? removeItem(entry->id) : KvRxObjectPtr();
  }
  bool has(KvUInt32 id) const override {
    KvReaderLock lock(m_mutex);
    return id < m_items.size() && !m_items[id].value.isNull();
  }
  bool has(const KvString& key) const override {
    KvReaderLock lock(m_mutex);
    return m_index.find(key) != nullptr;
  }
  KvUInt32 idOfKey(const KvString& key) const override {
    KvReaderLock lock(m_mutex);
    const auto* entry = m_index.find(key);
    return entry ? entry->id : kNoId;
  }
  KvString keyOfId(KvUInt32 id) const override {
    KvReaderLock lock(m_mutex);
    if (id >= m_items.size()) {
      KV_FAIL();
      throw KvError_InvalidIndex();
    }
    return m_items[id].key;
  }
  KvUInt32 numEntries() const override {
    KvReaderLock lock(m_mutex);
    return static_cast<KvUInt32>(m_index.size());
  }
  KvSmartPtr<KvRxDictionaryIterator> newIterator(KvRx::DictIterType type = KvRx::kDictSorted) override;
  bool caseSensitive() const override { return Less()(KvString(L"A"), KvString(L"a")); }

protected: // for derived dictionaries that assign ids differently
  struct Item {
    KvString key; // kept when the entry is removed
    KvRxObjectPtr value;
    KvUInt32 stamp = 0; // distinguishes successive entries with the same id; 0: removed
  };
  class Iterator;

  // Called with the mutex locked for writing. Memory for the next item is reserved before its key enters the index, so
  // that a failure in between leaves no key without an item.
  KvUInt32 nextId() {
    if (!m_freeIds.empty()) return m_freeIds.back();
    if (m_items.size() == m_items.capacity()) m_items.reserve(m_items.size() * 2 + 8);
    m_freeIds.reserve(m_items.capacity()); // removing an item needs no memory
    return static_cast<KvUInt32>(m_items.size());
  }
  void takeNextId(const KvString& key) {
    const KvUInt32 id = nextId();
    if (id == m_items.size())
      m_items.emplace_back();
    else
      m_freeIds.pop_back();
    m_items[id].key = key;
    m_items[id].stamp = m_nextStamp;
    m_nextStamp += m_nextStamp == 0xFFFFFFFFu ? 2 : 1;
  }
  KvRxObjectPtr removeItem(KvUInt32 id) {
    Item& item = m_items[id];
    KvRxObjectPtr value = std::move(item.value);
    if (!item.stamp) return value; // a value stored under the id of a removed entry
    m_index.remove(item.key, id);
    item.stamp = 0;
    if (id + 1 == m_items.size())
      m_items.pop_back();
    else
      m_freeIds.push_back(id);
    return value;
  }

  std::vector<Item> m_items;       // by id
  std::vector<KvUInt32> m_freeIds; // the last one is reused first
  KvNameIndex<Less> m_index;
  KvUInt32 m_nextStamp = 1;
  mutable Mutex m_mutex;
};

// Locks the dictionary only during a step and finds its position again by key and id, so that the dictionary may be
// changed during an iteration.
template<class Less, class Mutex> class KvRxDictionaryImpl<Less, Mutex>::Iterator : public KvRxDictionaryIterator {
public:
  Iterator(KvRxDictionaryImpl* dictionary, KvRx::DictIterType type)
      : m_keeper(dictionary), m_pDictionary(dictionary), m_type(type) {
    KvReaderLock lock(dictionary->m_mutex);
    if (type == KvRx::kDictSorted)
      takeSorted(dictionary->m_index.first());
    else
      takeById(type == KvRx::kDictById ? 0 : KvInt64(dictionary->m_items.size()) - 1);
  }
  bool done() const override { return m_id == kNoId; }
  bool next() override {
    if (done()) return false;
    KvReaderLock lock(m_pDictionary->m_mutex);
    if (m_type == KvRx::kDictSorted)
      takeSorted(m_pDictionary->m_index.next(m_key, m_id));
    else
      takeById(m_type == KvRx::kDictById ? KvInt64(m_id) + 1 : KvInt64(m_id) - 1);
    return !done();
  }
  KvRxObjectPtr object() const override { // null if the entry was removed, even if its id is reused
    if (done()) return KvRxObjectPtr();
    KvReaderLock lock(m_pDictionary->m_mutex);
    const auto& items = m_pDictionary->m_items;
    return m_id < items.size() && items[m_id].stamp == m_stamp ? items[m_id].value : KvRxObjectPtr();
  }
  KvString currentKey() const override {
    if (done()) {
      KV_FAIL();
      throw KvError_InvalidIndex();
    }
    return m_key;
  }
  KvUInt32 id() const override { return m_id; }

private:
  using Entry = typename KvNameIndex<Less>::Entry;
  void takeSorted(const Entry* entry) {
    while (entry && m_pDictionary->m_items[entry->id].value.isNull())
      entry = m_pDictionary->m_index.next(entry->key, entry->id);
    take(entry ? entry->id : kNoId);
  }
  void takeById(KvInt64 id) {
    const auto& items = m_pDictionary->m_items;
    const KvInt64 size = static_cast<KvInt64>(items.size()), step = m_type == KvRx::kDictById ? 1 : -1;
    if (step < 0) id = std::min(id, size - 1);
    while (id >= 0 && id < size && items[id].value.isNull()) id += step;
    take(id >= 0 && id < size ? static_cast<KvUInt32>(id) : kNoId);
  }
  void take(KvUInt32 id) {
    m_id = id;
    if (done()) return;
    m_key = m_pDictionary->m_items[id].key;
    m_stamp = m_pDictionary->m_items[id].stamp;
  }

  const KvRxObjectPtr m_keeper;
  KvRxDictionaryImpl* const m_pDictionary;
  const KvRx::DictIterType m_type;
  KvString m_key;
  KvUInt32 m_id = kNoId;
  KvUInt32 m_stamp = 0;
};

template<class Less, class Mutex>
KvSmartPtr<KvRxDictionaryIterator> KvRxDictionaryImpl<Less, Mutex>::newIterator(KvRx::DictIterType type) {
  if (type < KvRx::kDictSorted || type > KvRx::kDictByIdReversed) return nullptr;
  return KvRxObjectImpl<Iterator, KvRxDictionaryIterator>::createObject(this, type);
}
