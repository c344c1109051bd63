// KvDbSortentsTable: the order in which the entities of a block are drawn; what comes later lies on top.
//
//   block->getSortentsTable()->moveToTop({label});
//   for (KvDbEntityPtr entity : block->entities(true, true, true)) ...
//
// Entities are drawn by ascending sort handle, which is an entity's own handle unless the table holds another. Moving
// leaves each place its sort handle and exchanges the entities. Erased ones keep their places.
#pragma once

#include "DbObject.h"
#include <utility>

using KvDbHandlePairArray = KvArray<std::pair<KvDbHandle, KvDbObjectId>>; // sort handle and entity

class KvDbSortentsTable : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSortentsTable, KvDbSortentsTableImpl);

  KvDbObjectId blockId() const;

  // --- asking. The masks mean nothing.
  void getSortHandle(const KvDbObjectId& id, KvDbHandle& sortHandle) const;
  bool firstEntityIsDrawnBeforeSecond(KvDbObjectId first, KvDbObjectId second) const; // false for one sort handle
  void getFullDrawOrder(KvDbObjectIdArray& ids, KvUInt8 mask = 0) const;              // all that are not erased
  void getRelativeDrawOrder(KvDbObjectIdArray& ids, KvUInt8 mask = 0) const;          // sorts them
  void getAbsoluteDrawOrder(KvDbHandlePairArray& pairs) const;                        // erased ones too

  // --- changing. Nothing has changed when they throw: eInvalidInput for no ids, for one that is not in the block and
  // for one that is named twice. Those that move keep their order among themselves, and end side by side.
  void moveToBottom(const KvDbObjectIdArray& ids); // nothing in a block without entities; as the next
  void moveToTop(const KvDbObjectIdArray& ids);
  void moveBelow(const KvDbObjectIdArray& ids, KvDbObjectId target);
  void moveAbove(const KvDbObjectIdArray& ids, KvDbObjectId target);
  void swapOrder(KvDbObjectId first, KvDbObjectId second);
  // They share the places that they have, in this order. eKeyNotFound for one that is not in the block.
  void setRelativeDrawOrder(const KvDbObjectIdArray& ids);
  // Entities that are not named have their own handles again. eDuplicateKey for one that is named twice, eInvalidInput
  // also for an erased one and for a sort handle that two have.
  void setAbsoluteDrawOrder(const KvDbHandlePairArray& pairs);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbSortentsTablePtr = KvSmartPtr<KvDbSortentsTable>;
