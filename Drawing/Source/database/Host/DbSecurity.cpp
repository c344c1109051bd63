/*
 * Lets callers walk through the cached passwords by index. Each step asks the cache again under
 * its lock, so passwords added during the walk are reached too.
 */
#include "DbPwdCacheImpl.h"

#include "Module/ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbCrypt, KvRxObject);

class KvPwdIteratorImpl : public KvPwdIterator {
public:
  bool done() const override { return !m_pCache->at(m_index); }
  void next() override { ++m_index; }
  void get(KvString& password) const override {
    // Past the end, password keeps its value.
    if (const auto* known = m_pCache->at(m_index)) password = KvPwdCacheImpl::ownCopy(known->text);
  }
  KvSmartPtr<KvPwdCacheImpl> m_pCache;

private:
  size_t m_index = 0;
};

KvSmartPtr<KvPwdIterator> KvPwdCacheImpl::newIterator() {
  const KvSmartPtr<KvPwdIteratorImpl> iterator = KvRxObjectImpl<KvPwdIteratorImpl>::createObject();
  iterator->m_pCache = this;
  return iterator;
}
