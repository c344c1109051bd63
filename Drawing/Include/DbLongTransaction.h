// KvDbLongTransaction: an edit in place. Copies of the entities of one block, the origin, lie in another one, the
// destination, until their changes go back to the originals or are given up. KvApLongTransactionManager
// (ApLongTransactions.h) starts and ends long transactions.
//
// The work set contains everything that takes part: the copies and what they own, the entities that were added to the
// destination during the edit, and the entities to which these refer. Its primary members are the entities that were
// chosen or added; the others came with them. Entities that are added while the notification of reactors is suppressed
// (kvdbSetDbNotificationSuppression) only join if addToWorkSet is called for them.
#pragma once

#include "DbObject.h"

// Iterates over the members in the order in which they joined the work set. Must not outlive the long transaction.
class KvDbLongTransWorkSetIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLongTransWorkSetIterator);
  virtual void start(bool includeRemoved = false, bool includeSecondary = false) = 0;
  virtual bool done() const = 0;
  virtual void step() = 0;
  virtual KvDbObjectId objectId() const = 0; // null at the end. Erased members are included.
  // These throw eOutOfRange at the end.
  virtual bool currentErased() const = 0;
  virtual bool currentRemoved() const = 0;
  virtual bool currentPrimary() const = 0;
};
using KvDbLongTransWorkSetIteratorPtr = KvSmartPtr<KvDbLongTransWorkSetIterator>;

class KvDbLongTransaction : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbLongTransaction, KvDbLongTransactionImpl);

  enum Type : int {
    kWithinDrawing = 0, // both blocks are in one drawing
    kFromXref = 1,      // the origin is the model space of an xref
    kFromOtherDrawing = 2
  };
  int type() const;
  KvDbObjectId originBlock() const;
  KvDbObjectId destinationBlock() const;
  KvString getLongTransactionName() const; // the name of the origin block; empty if it is erased

  // From the originals to their copies in the destination. While changes go back, from these copies to the new ones in
  // the origin block. Null when the transaction has ended. The transaction owns the mapping.
  KvDbIdMapping* activeIdMap() const;
  KvDbObjectId originObject(const KvDbObjectId& copy) const; // null if `copy` is no value of activeIdMap

  // --- the work set
  // Adds an entity of one of the two blocks, or brings a removed one back, together with everything that left with it.
  // Entities that are appended to the destination block are added automatically. Returns eOk or
  // - eNullObjectId, eWasErased, ePermanentlyErased or eNotAnEntity
  // - eEmptyWorkSet if there are no members yet
  // - eDifferentDatabase if the entity is not in the drawing of the long transaction
  // - eInvalidOwner if it is in neither of the two blocks
  // - eBlockConflict for the block reference that is edited, and for references that show the origin block, also
  //   through other blocks
  KvResult addToWorkSet(const KvDbObjectId& id);
  // The object stays in the destination when the edit ends, and its original is erased. Also removes the members that
  // it owns or needs. Returns eKeyNotFound if it is no member.
  KvResult removeFromWorkSet(const KvDbObjectId& id);
  // Removes secondary members that no primary member needs any more, and adds those that are needed now. Returns eOk.
  KvResult syncWorkSet();
  bool workSetHas(const KvDbObjectId& id, bool includeErased = false) const; // with includeErased, also removed ones
  KvDbLongTransWorkSetIteratorPtr newWorkSetIterator(bool includeRemoved = false, bool includeSecondary = false) const;

  // --- display during the edit
  // The entity will not be displayed faded. Undo does not reverse this. Returns the same errors as addToWorkSet, except
  // eEmptyWorkSet and eInvalidOwner.
  KvResult fadeExclusion(const KvDbObjectId& id);
  bool needsFading(const KvDbObjectId& id) const; // true unless fadeExclusion has been called for it

  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;
};
using KvDbLongTransactionPtr = KvSmartPtr<KvDbLongTransaction>;
