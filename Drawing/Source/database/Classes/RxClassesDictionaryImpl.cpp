/*
 * Stores the classes of a drawing in a vector whose positions are the ids, with an index from
 * names to ids beside it. Adding and removing hold the writer lock, and append() and takeOut()
 * rely on it. Before locking, addNew() compares one atomic address, which must be reset whenever a
 * listed name may disappear.
 */
#include "RxClassesDictionaryImpl.h"

#include "KvError.h"

static KvSmartPtr<KvProxyClass> newDescriptionOf(const KvRxClass* cls) {
  const KvSmartPtr<KvProxyClass> description = KvProxyClass::createObject();
  description->copyFrom(cls);
  if (cls->isA() == KvProxyClass::desc()) {
    description->setNumObjects(static_cast<const KvProxyClass*>(cls)->numObjects());
    description->setWasAProxy(static_cast<const KvProxyClass*>(cls)->wasAProxy());
  }
  return description;
}
// A description is shared with the caller, not copied, unlike in addNew().
static KvRxObjectPtr descriptionOf(KvRxClass* cls) {
  return cls->isA() == KvProxyClass::desc() ? KvRxObjectPtr(cls) : KvRxObjectPtr(newDescriptionOf(cls).get());
}

bool KvRxClassesDictionaryImpl::addNew(KvRxClass* cls) {
  const KvString& name = cls->name();
  // Equal text at another address misses the cache and is searched for under the lock.
  if (name.c_str() == m_pLastText.load(std::memory_order_acquire)) return false;
  KvWriterLock lock(m_mutex);
  const bool isNew = !m_index.find(name);
  if (isNew) append(newDescriptionOf(cls), nextNumber()); // that of a proxy can be in the list of another drawing
  remember(name);
  return isNew;
}

void KvRxClassesDictionaryImpl::remember(const KvString& listedName) {
  // The address changes before the old text is released, so it never refers to freed text.
  m_pLastText = listedName.isEmpty() ? nullptr : listedName.c_str();
  m_lastName = listedName;
}

void KvRxClassesDictionaryImpl::add(KvRxClass* cls, KvUInt32 number) {
  KvWriterLock lock(m_mutex);
  append(cls, number ? number : nextNumber());
}

// With three entries the next number is 503. Adding 505 gives id 5: ids 3 and 4 become empty
// items, and the class follows them.
void KvRxClassesDictionaryImpl::append(KvRxClass* cls, KvUInt32 number) {
  if (number < kFirstNumber || number > kLastNumber) throw KvError(eOutOfRange);
  if (number < nextNumber()) throw KvError(eDuplicateKey);
  const auto* listed = m_index.find(cls->name());
  const KvUInt32 listedId = listed ? listed->id : kNoId, id = number - kFirstNumber;
  // A listed class keeps its description, so its old and new numbers lead to the same object.
  Item item = listed ? m_items[listedId] : Item{cls->name(), descriptionOf(cls)};
  item.stamp = m_nextStamp++;
  const size_t before = m_items.size();
  try {
    m_items.resize(id); // skipped numbers have no class
    m_items.push_back(item);
    m_index.insert(item.key, id);
  } catch (...) { // out of memory
    m_items.resize(before);
    throw;
  }
  // The old id leaves the index last, so if insert() fails, the name still leads to it.
  if (listedId != kNoId) m_index.remove(item.key, listedId);
}

KvRxObjectPtr KvRxClassesDictionaryImpl::remove(KvUInt32 id) {
  KvWriterLock lock(m_mutex);
  if (id >= m_items.size()) throw KvError_InvalidIndex();
  const Item& item = m_items[id];
  if (item.value.isNull() || !m_index.find(item.key)) return KvRxObjectPtr();
  m_index.remove(item.key, id); // a newer entry with the same name remains
  return takeOut(id);
}

KvRxObjectPtr KvRxClassesDictionaryImpl::remove(const KvString& name) {
  KvWriterLock lock(m_mutex);
  const auto* entry = m_index.find(name);
  if (!entry) return KvRxObjectPtr();
  const KvUInt32 id = entry->id;
  m_index.remove(m_items[id].key, id);
  return takeOut(id);
}

// Empties the item in place, so that later ids do not shift. Of three entries, removing id 1
// leaves 503 as the next number, but removing id 2 makes 502 free again. Without the reset of the
// cache, addNew() would take the removed class for a listed one.
KvRxObjectPtr KvRxClassesDictionaryImpl::takeOut(KvUInt32 id) {
  m_pLastText = nullptr;
  KvRxObjectPtr cls = std::exchange(m_items[id].value, {});
  m_items[id].stamp = 0;
  if (id + 1 == m_items.size()) m_items.pop_back();
  return cls;
}

bool KvRxClassesDictionaryImpl::resetKey(KvUInt32 id, const KvString& newKey) {
  m_pLastText = nullptr;
  return KvRxDictionaryImpl::resetKey(id, newKey);
}

void KvRxClassesDictionaryImpl::clear() { restore({}); }

KvUInt32 KvRxClassesDictionaryImpl::numEntries() const {
  KvReaderLock lock(m_mutex);
  return static_cast<KvUInt32>(m_items.size());
}

KvRxClassesDictionaryImpl::State KvRxClassesDictionaryImpl::state() const {
  KvReaderLock lock(m_mutex);
  return {m_items, m_index};
}

void KvRxClassesDictionaryImpl::restore(State&& state) {
  KvWriterLock lock(m_mutex);
  m_pLastText = nullptr;
  m_items.swap(state.items); // the old classes are released after the lock
  std::swap(m_index, state.index);
}
