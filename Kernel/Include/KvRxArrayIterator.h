// KvRxArrayIterator: walks the objects of an array. It keeps the array as it was when the walk began.
#pragma once

#include "KvArray.h"
#include "KvRxIterator.h"

class KvRxArrayIterator : public KvRxIterator {
public:
  static KvSmartPtr<KvRxArrayIterator> createObject(const KvArray<KvRxObjectPtr>& objects) {
    KvSmartPtr<KvRxArrayIterator> iterator = KvRxObjectImpl<KvRxArrayIterator>::createObject();
    iterator->m_objects = objects;
    iterator->reset();
    return iterator;
  }
  void reset() { m_pCurrent = std::as_const(m_objects).begin(); }
  bool done() const override { return m_pCurrent == m_objects.end(); }
  bool next() override {
    if (done()) return false;
    ++m_pCurrent;
    return !done();
  }
  KvRxObjectPtr object() const override { return done() ? KvRxObjectPtr() : *m_pCurrent; }

private:
  KvArray<KvRxObjectPtr> m_objects;
  const KvRxObjectPtr* m_pCurrent = nullptr;
};
