// Present the iterators of the database module as KvRxIterator, for code that knows no database classes. The objects
// are opened for read.
#pragma once

#include "DbLongTransaction.h"
#include "DbObjectIterator.h"
#include "DbSymbolTableIterator.h"
#include "DbSymbolTableRecord.h"
#include "KvRxIterator.h"

template<class Iterator> class KvDbRxIterator : public KvRxIterator { // over entities or symbol table records
public:
  explicit KvDbRxIterator(const KvSmartPtr<Iterator>& it, bool skipErased) : m_it(it), m_skipsErased(skipErased) {
    m_it->start(true, skipErased);
  }
  bool done() const override { return m_it->done(); }
  bool next() override {
    m_it->step(true, m_skipsErased);
    return !done();
  }
  KvRxObjectPtr object() const override {
    if (done()) return {};
    if constexpr (std::is_same_v<Iterator, KvDbObjectIterator>)
      return m_it->entity(KvDb::kForRead, !m_skipsErased);
    else
      return m_it->getRecord(KvDb::kForRead, !m_skipsErased);
  }

private:
  const KvSmartPtr<Iterator> m_it;
  const bool m_skipsErased;
};

template<class Iterator>
KvSmartPtr<KvRxIterator> kvdbRxIterator(const KvSmartPtr<Iterator>& it, bool skipErased = true) {
  return KvRxObjectImpl<KvDbRxIterator<Iterator>, KvRxIterator>::createObject(it, skipErased);
}

class KvDbWorkSetRxIterator : public KvRxIterator { // object() returns null for erased members
public:
  explicit KvDbWorkSetRxIterator(const KvDbLongTransWorkSetIteratorPtr& it) : m_it(it) {}
  bool done() const override { return m_it->done(); }
  bool next() override {
    m_it->step();
    return !done();
  }
  KvRxObjectPtr object() const override { return m_it->objectId().openObject(); }

private:
  const KvDbLongTransWorkSetIteratorPtr m_it;
};

// Iterates over the layouts of a drawing in the order of their tabs, as they are when it is created.
class KvDbLayoutIterator : public KvRxIterator {
public:
  explicit KvDbLayoutIterator(const KvDbDatabase* drawing);
  bool done() const override { return m_index >= m_layouts.size(); }
  bool next() override {
    if (!done()) ++m_index;
    return !done();
  }
  KvRxObjectPtr object() const override { return done() ? KvDbObjectPtr() : m_layouts[m_index].openObject(); }

private:
  KvDbObjectIdArray m_layouts;
  KvUInt32 m_index = 0;
};
