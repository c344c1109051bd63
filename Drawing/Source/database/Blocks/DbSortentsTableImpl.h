// KvDbSortentsTableImpl: a draw order in two forms, each made from the other when it is asked for. Filed and undone are
// the sort handles of the entities that do not have their own; moving works on the whole order. Threads may ask at
// once.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbSortentsTable.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ObjectContainer.h"
#include <compare>
#include <unordered_map>

// All entities of a block, erased ones too, as they are drawn.
struct KvDrawOrder {
  KvObjectContainer::Entries ids;
  std::vector<KvUInt64> sortHandles; // ascending
  size_t firstNotBelow(KvUInt64 sortHandle) const;
};

class KvDbSortentsTableImpl : public KvDbObjectImpl {
public:
  struct Place {
    KvUInt64 sortHandle;
    KvUInt64 turn; // among those that share it; 0 when none is held
    auto operator<=>(const Place&) const = default;
  };
  struct Pair {
    KvUInt64 sortHandle;
    KvDbStub* id;
  };
  KvDbObjectId findBlockId() const; // whose extension dictionary has the table; else the one that was filed
  KvDbObjectId m_blockId;

  // --- the sort handles that are held. Among entities that share one, those for which none is held come first; the
  // others follow as they were set.
  Place placeOf(const KvDbObjectId& id) const;
  KvUInt64 sortHandleOf(const KvDbObjectId& id) const { return placeOf(id).sortHandle; }
  std::vector<Pair> heldPairs() const; // in the order of drawing
  void setSortHandle(KvUInt64 sortHandle, const KvDbObjectId& id);
  void resetSortHandles();

  // --- the whole order. It never changes under who holds it.
  std::shared_ptr<const KvDrawOrder> order() const;
  long positionOf(const KvDbObjectId& id) const; // in the order last answered; -1 when it is not there
  void reorder(KvObjectContainer::Entries ids);  // the entities of that order, for its places
  void exchange(size_t first, size_t second);

private:
  const std::unordered_map<KvDbStub*, Place>& held() const;
  KvDrawOrder& ownOrder();

  mutable std::unordered_map<KvDbStub*, Place> m_held;
  mutable KvUInt64 m_nextTurn = 1;
  mutable std::atomic<bool> m_isHeldValid{true}; // else m_pOrder alone is true
  mutable std::shared_ptr<KvDrawOrder> m_pOrder; // null: not made yet
  mutable KvUInt64 m_listStamp = 0;              // of the block's list when it was made
};

KvDbObjectIteratorPtr newSortedEntitiesIterator(const KvDbBlockTableRecord* block, const KvDbSortentsTable* table,
                                                bool atBeginning, bool skipErased);
