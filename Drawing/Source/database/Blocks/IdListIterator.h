// KvDbObjectIteratorImpl: the iterator over a list of ids, which is an owner's own or one that stays as it is.
#pragma once

#include "DbObjectIterator.h"
#include "Objects/ObjectContainer.h"

class KvDbObjectIteratorImpl : public KvDbObjectIterator {
public:
  using Entries = KvObjectContainer::Entries;
  using SharedEntries = std::shared_ptr<const Entries>;
  // The owner stays in memory while the iterator lives; null when it is in no drawing.
  KvDbObjectIteratorImpl(const KvDbObject* owner, const Entries& own) : m_pOwner(owner), m_pEntries(&own) {}
  KvDbObjectIteratorImpl(const KvDbObject* owner, const SharedEntries& fixed) : m_pOwner(owner) { fixEntries(fixed); }
  KvDbObjectIteratorImpl(const KvDbObjectIteratorImpl& other)
      : KvDbObjectIterator(), m_pOwner(other.m_pOwner), m_pFixed(other.m_pFixed), m_pEntries(other.m_pEntries),
        m_index(other.m_index), m_pCurrent(other.m_pCurrent) {}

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
  void settle(size_t index, bool forward, bool skipErased); // there or further on; past either end it is done

private:
  bool hasOwnerLeft() const; // its drawing: the ids may be gone
  KvDbStub* current() const { return hasOwnerLeft() ? nullptr : m_pCurrent; }

  KvDbObjectPtr m_pOwner;
  SharedEntries m_pFixed;
  const Entries* m_pEntries = nullptr;
  size_t m_index = 0; // where the current one was found
  KvDbStub* m_pCurrent = nullptr;
};

// The iterator over entities that have no ids yet, as they are now.
KvDbObjectIteratorPtr kvdbNewFreeEntitiesIterator(const std::vector<KvDbObjectPtr>& entities);
