// KvDbObjectIterator: iterates over the entities of a block, or over those that an entity owns, and keeps their owner
// open:
//
//   for (KvDbObjectIteratorPtr it = block->newIterator(); !it->done(); it->step()) use(it->entity());
//
// Entities may be added and removed during the iteration: it continues after the current entity even if that has been
// removed. clone() returns a second iterator at the same position. The two view classes below are for range-based
// loops.
#pragma once

#include "DbEntity.h"

class KvDbObjectIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectIterator);

  virtual void start(bool atBeginning = true, bool skipErased = true) = 0;
  virtual bool done() const = 0;
  virtual void step(bool forward = true, bool skipErased = true) = 0; // does nothing if done
  // Moves to the given entity, which may be erased. Returns false if it is not in the list; the iterator is then done.
  virtual bool seek(const KvDbEntity* entity) = 0;
  virtual bool seek(KvDbObjectId id) = 0;

  // --- the current entity; null if done
  // Throws eNotImplemented if the owner is not in a database, as its entities have no ids then.
  virtual KvDbObjectId objectId() const = 0;
  // Returns null if the entity cannot be opened in this mode. Throws if the drawing was opened partially and the entity
  // cannot be read: its file is damaged, or has been changed since.
  virtual KvDbEntityPtr entity(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) = 0;
};

using KvDbObjectIteratorPtr = KvSmartPtr<KvDbObjectIterator>;

// Wraps a KvDbObjectIterator for loops over ids in the style of the standard library. It moves forward and skips erased
// entities. Copies share one position.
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

// A view for one range-based loop. `forward` must match the end at which the iterator was started. Entities are opened
// for read, as by KvDbObjectIterator::entity.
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
