// KvRxArrayIterator: iterates over a copy of an array of objects. Create it with
// KvRxObjectImpl<KvRxArrayIterator>::createObject(objects).
#pragma once

#include "KvArray.h"
#include "KvRxIterator.h"

class KvRxArrayIterator : public KvRxIterator {
public:
  explicit KvRxArrayIterator(const KvArray<KvRxObjectPtr>& objects) : m_objects(objects) { reset(); }
  void reset() { m_pCurrent = m_objects.begin(); } // back to the first object
  bool done() const override { return m_pCurrent == m_objects.end(); }
  bool next() override {
    if (done()) return false;
    ++m_pCurrent;
    return !done();
  }
  KvRxObjectPtr object() const override { return done() ? KvRxObjectPtr() : *m_pCurrent; }

private:
  const KvArray<KvRxObjectPtr> m_objects;
  const KvRxObjectPtr* m_pCurrent; // null for an empty array
};
