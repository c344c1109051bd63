// KvDbSortentsTableImpl: a draw order in two forms, each derived from the other when it is needed. Files and undo use
// the sort handles of those entities for which one is stored; moving entities works on the whole order. Several threads
// may read at once.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbSortentsTable.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ObjectContainer.h"
#include <compare>
#include <unordered_map>

// All entities of a block in draw order, including erased ones.
struct KvDrawOrder {
  KvObjectContainer::Entries ids;
  std::vector<KvUInt64> sortHandles; // ascending
  size_t firstNotBelow(KvUInt64 sortHandle) const;
};

class KvDbSortentsTableImpl : public KvDbObjectImpl {
public:
  struct Place {
    KvUInt64 sortHandle;
    KvUInt64 turn; // order among entities with the same sort handle; 0 if none is stored
    auto operator<=>(const Place&) const = default;
  };
  struct Pair {
    KvUInt64 sortHandle;
    KvDbStub* id;
  };
  // The block whose extension dictionary contains the table, or else the block that was read from the file.
  KvDbObjectId findBlockId() const;
  KvDbObjectId m_blockId;

  // --- stored sort handles. Among entities with the same sort handle, those without a stored one come first; the
  // others follow in the order in which they were set.
  Place placeOf(const KvDbObjectId& id) const;
  KvUInt64 sortHandleOf(const KvDbObjectId& id) const { return placeOf(id).sortHandle; }
  std::vector<Pair> storedPairs() const; // in draw order
  void setSortHandle(KvUInt64 sortHandle, const KvDbObjectId& id);
  void resetSortHandles();
  void arrange(const KvDbObjectIdArray& ids); // in this order, within the sort handles that they have together

  // --- the whole order. An order that has been returned never changes.
  std::shared_ptr<const KvDrawOrder> order() const;
  long positionOf(const KvDbObjectId& id) const; // index in the order that was returned last; -1 if it is not there
  void reorder(KvObjectContainer::Entries ids);  // `ids` are the entities of the current order, rearranged
  void exchange(size_t first, size_t second);

  void audit(KvObjectAudit& audit) override;

private:
  void auditSortHandles(KvObjectAudit& audit);
  const std::unordered_map<KvDbStub*, Place>& held() const;
  KvDrawOrder& ownOrder();

  mutable std::unordered_map<KvDbStub*, Place> m_storedPlaces;
  mutable KvUInt64 m_nextSequenceNumber = 1;
  mutable std::atomic<bool> m_areStoredPlacesValid{true}; // if false, only m_pOrder is up to date
  mutable std::shared_ptr<KvDrawOrder> m_pOrder;          // null until it is needed
  mutable KvUInt64 m_listStamp = 0;                       // stamp of the block's entity list when m_pOrder was made
};

// Each block gets the order of the other one.
void kvdbExchangeDrawOrders(KvDbBlockTableRecord* a, KvDbBlockTableRecord* b);
// Erases the order that an edit in place has set aside; see LongTransactions/EditInPlace.cpp.
void kvdbEraseDrawOrderSetAside(const KvDbBlockTableRecord* block);

KvDbObjectIteratorPtr newSortedEntitiesIterator(const KvDbBlockTableRecord* block, const KvDbSortentsTable* table,
                                                bool atBeginning, bool skipErased);
