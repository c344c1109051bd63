// KvDbObjectIterator: walks the entities of a block, or those that an entity owns, and keeps their owner open:
//
//   for (KvDbObjectIteratorPtr it = block->newIterator(); !it->done(); it->step()) use(it->entity());
//
// The list may change meanwhile: the walk goes on from the entity on which it stands, also when that has left. clone()
// is a second iterator at the same place. The two views are the same for range-based loops.
#pragma once

#include "DbEntity.h"

class KvDbObjectIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectIterator);

  virtual void start(bool atBeginning = true, bool skipErased = true) = 0;
  virtual bool done() const = 0;
  virtual void step(bool forward = true, bool skipErased = true) = 0; // nothing when done
  // Erased ones too. False for one that is not in the list; the walk is then done.
  virtual bool seek(const KvDbEntity* entity) = 0;
  virtual bool seek(KvDbObjectId id) = 0;

  // --- the current entity; null when done
  virtual KvDbObjectId objectId() const = 0; // eNotImplemented while the owner is in no drawing: there are no ids
  virtual KvDbEntityPtr entity(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) = 0; // null: refused
};

using KvDbObjectIteratorPtr = KvSmartPtr<KvDbObjectIterator>;

// An iterator as the place of a plain loop over ids. It goes forward and skips erased ones; copies share their place.
class KvDbObjectIteratorAdapter {
public:
  KvDbObjectIteratorAdapter() = default; // the end
  explicit KvDbObjectIteratorAdapter(KvDbObjectIterator* it) : m_it(it && !it->done() ? it : nullptr) {}
  bool valid() const { return !m_it.isNull(); }
  KvDbObjectId operator*() const { return m_it->objectId(); }
  KvDbObjectIteratorAdapter& operator++() {
    if (valid()) m_it->step();
    return *this = KvDbObjectIteratorAdapter(m_it);
  }
  bool operator==(const KvDbObjectIteratorAdapter& other) const { return m_it.get() == other.m_it.get(); }

private:
  KvDbObjectIteratorPtr m_it;
};

// One loop only, in the direction in which the iterator was started. Entities are open for read.
template<class Entry> class KvDbEntityView {
public:
  KvDbEntityView(const KvDbObjectIteratorPtr& it, bool forward, bool skipErased)
      : m_it(it), m_isForward(forward), m_skipsErased(skipErased) {}
  KvDbEntityView begin() const { return *this; }
  std::nullptr_t end() const { return nullptr; }

  bool operator==(std::nullptr_t) const { return m_it->done(); }
  void operator++() { m_it->step(m_isForward, m_skipsErased); }
  Entry operator*() const {
    if constexpr (std::is_same_v<Entry, KvDbObjectId>)
      return m_it->objectId();
    else
      return m_it->entity(KvDb::kForRead, !m_skipsErased);
  }

private:
  KvDbObjectIteratorPtr m_it;
  bool m_isForward, m_skipsErased;
};
using KvDbEntityCollectionView = KvDbEntityView<KvDbEntityPtr>;
using KvDbIdCollectionView = KvDbEntityView<KvDbObjectId>;
