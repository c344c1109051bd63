// KvDbSortentsTable: the draw order of the entities of a block. Later entities are drawn on top of earlier ones.
//
//   block->getSortentsTable()->moveToTop({label});
//   for (KvDbEntityPtr entity : block->entities(true, true, true)) ...
//
// Entities are drawn in ascending order of their sort handles. The sort handle of an entity is its own handle, unless
// the table stores another one. Moving entities redistributes the existing sort handles among them. Erased entities
// keep their position in the order.
#pragma once

#include "DbObject.h"
#include <utility>

using KvDbHandlePairArray = KvArray<std::pair<KvDbHandle, KvDbObjectId>>; // pairs of a sort handle and an entity

class KvDbSortentsTable : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSortentsTable, KvDbSortentsTableImpl);

  KvDbObjectId blockId() const;

  // --- queries. `mask` is ignored.
  void getSortHandle(const KvDbObjectId& id, KvDbHandle& sortHandle) const;
  // Returns false if both have the same sort handle.
  bool firstEntityIsDrawnBeforeSecond(KvDbObjectId first, KvDbObjectId second) const;
  void getFullDrawOrder(KvDbObjectIdArray& ids, KvUInt8 mask = 0) const;     // returns all entities that are not erased
  void getRelativeDrawOrder(KvDbObjectIdArray& ids, KvUInt8 mask = 0) const; // sorts the given entities
  void getAbsoluteDrawOrder(KvDbHandlePairArray& pairs) const; // returns all entities, including erased ones

  // --- changes. The order is unchanged if one of these functions throws.
  // The moved entities keep their order relative to each other and become adjacent. The functions throw eInvalidInput
  // if `ids` is empty or contains an id twice, or if an entity is not in the block. moveToBottom and moveToTop do
  // nothing if the block has no entities.
  void moveToBottom(const KvDbObjectIdArray& ids);
  void moveToTop(const KvDbObjectIdArray& ids);
  void moveBelow(const KvDbObjectIdArray& ids, KvDbObjectId target);
  void moveAbove(const KvDbObjectIdArray& ids, KvDbObjectId target);
  // Throws eInvalidInput if an entity is not in the block or both are the same.
  void swapOrder(KvDbObjectId first, KvDbObjectId second);
  // Arranges the given entities in this order, within the positions that they occupy together. Throws eInvalidInput if
  // `ids` contains an id twice, and eKeyNotFound if an entity is not in the block.
  void setRelativeDrawOrder(const KvDbObjectIdArray& ids);
  // Sets the sort handles of the given entities, and resets those of all others to their own handles. Throws
  // eDuplicateKey if an entity occurs twice, and eInvalidInput if a sort handle occurs twice or an entity is erased or
  // not in the block.
  void setAbsoluteDrawOrder(const KvDbHandlePairArray& pairs);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbSortentsTablePtr = KvSmartPtr<KvDbSortentsTable>;
