// KvDbObjectIteratorImpl: the iterator over a list of ids, either the current list of an owner or a fixed copy.
#pragma once

#include "DbObjectIterator.h"
#include "Objects/ObjectContainer.h"

class KvDbObjectIteratorImpl : public KvDbObjectIterator {
public:
  using Entries = KvObjectContainer::Entries;
  using SharedEntries = std::shared_ptr<const Entries>;
  // The iterator keeps the owner in memory. `owner` is null if it is not in a database.
  KvDbObjectIteratorImpl(const KvDbObject* owner, const KvObjectContainer* own)
      : m_pOwner(owner), m_pOwn(own), m_pEntries(&own->entries()) {}
  KvDbObjectIteratorImpl(const KvDbObject* owner, const SharedEntries& fixed) : m_pOwner(owner) { fixEntries(fixed); }
  KvDbObjectIteratorImpl(const KvDbObjectIteratorImpl& other)
      : KvDbObjectIterator(), m_pOwner(other.m_pOwner), m_pOwn(other.m_pOwn), m_pFixed(other.m_pFixed),
        m_pEntries(other.m_pEntries), m_index(other.m_index), m_pCurrent(other.m_pCurrent) {}

  void start(bool atBeginning, bool skipErased) override;
  bool done() const override { return !current(); }
  void step(bool forward, bool skipErased) override;
  bool seek(const KvDbEntity* entity) override { return seek(entity ? entity->objectId() : KvDbObjectId()); }
  bool seek(KvDbObjectId id) override;
  KvDbObjectId objectId() const override { return current(); }
  KvDbEntityPtr entity(KvDb::OpenMode mode, bool openErased) override;
  KvRxObjectPtr clone() const override;

protected:
  const KvDbObject* owner() const { return m_pOwner; }
  void fixEntries(const SharedEntries& fixed) { m_pEntries = (m_pFixed = fixed).get(); }
  // Goes to the first suitable entry from `index` on, in the given direction. If there is none, done() is true.
  void settle(size_t index, bool forward, bool skipErased);

private:
  bool hasOwnerLeftDatabase() const; // the owner has left its database, so the ids may be invalid
  KvDbStub* current() const { return hasOwnerLeftDatabase() ? nullptr : m_pCurrent; }

  KvDbObjectPtr m_pOwner;
  const KvObjectContainer* m_pOwn = nullptr; // the list of the owner; null if m_pFixed is iterated
  SharedEntries m_pFixed;
  const Entries* m_pEntries = nullptr;
  size_t m_index = 0; // last known index of m_pCurrent
  KvDbStub* m_pCurrent = nullptr;
};

// An iterator over a copy of a list of entities that have no ids yet.
KvDbObjectIteratorPtr kvdbNewFreeEntitiesIterator(const std::vector<KvDbObjectPtr>& entities);
