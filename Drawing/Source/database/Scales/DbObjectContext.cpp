/*
 * Defines the runtime classes for object contexts and a manager that finds context collections by
 * name.
 */
#include "DbObjectContext.h"

#include "Module/ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectContext, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbObjectContextCollection, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbObjectContextCollectionIterator, KvRxObject);
KV_DEFINE_CLASS(KvDbObjectContextManager, KvRxObject, KvRxObjectImpl<KvDbObjectContextManager>);

KvResult KvDbObjectContextManager::registerContextCollection(const KvString& name,
                                                             KvDbObjectContextCollection* collection) {
  if (name.isEmpty() || !collection) return eInvalidInput;
  // A name that is already registered keeps its first collection, as try_emplace then changes
  // nothing, and the result is still eOk. To replace a collection, unregister the name first.
  m_collections.try_emplace(name, collection);
  return eOk;
}

KvResult KvDbObjectContextManager::unregisterContextCollection(const KvString& name) {
  return m_collections.erase(name) ? eOk : eKeyNotFound;
}

KvDbObjectContextCollection* KvDbObjectContextManager::contextCollection(const KvString& name) const {
  const auto found = m_collections.find(name);
  return found == m_collections.end() ? nullptr : found->second.get();
}
