// KvDbLongTransactionImpl: the data of a long transaction. The object exists until undo can no longer restore it, so
// its data are still there when undo takes back the end of the edit. Only changes of the work set have undo records.
#pragma once

#include "DbIdMapping.h"
#include "DbLongTransaction.h"
#include "Objects/DbObjectImpl.h"
#include "WorkSet.h"
#include <unordered_set>

class KvDbBlockReference;
class KvDbEntity;

class KvDbLongTransactionImpl : public KvDbObjectImpl {
public:
  KvDbLongTransaction::Type m_type = KvDbLongTransaction::kWithinDrawing;
  KvDbObjectId m_originBlock, m_destinationBlock;
  KvDbIdMappingPtr m_pCheckOutMap; // from the originals to their copies
  KvDbIdMappingPtr m_pCheckInMap;  // from these copies to the new ones in the origin block; null before the check-in
  KvDbObjectId m_previous;         // the long transaction that was current before this one
  bool m_hadExtensionDictionary = false; // the destination block, before the check-out
  KvDbObjectId m_currentLayer;           // of the destination drawing, at the check-out
  bool m_isChanging = false;             // while an operation of the manager runs

  // --- the block reference that is edited; all null if there is none
  KvDbObjectId m_editedReference, m_ownLayer, m_temporaryLayer;

  std::unordered_set<KvDbStub*> m_fadeExclusions;

  KvDbDatabase* originDrawing() const { return m_originBlock.originalDatabase(); } // null when it has been destroyed

  const KvWorkSet& workSet() const { return m_workSet; }
  // Without undo record, for the check-out: undo removes the whole transaction.
  KvWorkSet& newWorkSet() { return m_workSet; }
  static void setMember(KvDbLongTransaction* transaction, const KvDbObjectId& id, int flags);
  // Sets or clears kRemoved for a member and for all members that it owns or needs.
  static void setRemoved(KvDbLongTransaction* transaction, const KvDbObjectId& id, bool removed);
  // Whether the object is new, and was created after the check-out. In a transaction, older objects can be new as well.
  static bool isAddition(const KvDbLongTransaction* transaction, const KvDbObject* object) {
    return object->isNewObject() && object->getDbHandle() > transaction->getDbHandle();
  }
  // Whether the reference shows the origin block, also through other blocks.
  bool showsOrigin(const KvDbBlockReference* reference);
  // Adds the entities of the destination block that the new member needs.
  static void addNeeded(KvDbLongTransaction* transaction, const KvDbEntity* member);

private:
  KvWorkSet m_workSet;
  std::unordered_map<KvDbStub*, KvDbObjectId> m_harmlessBlocks; // with a member that shows the block
};

// The ids of the objects that `object` owns or needs (hard pointers).
KvDbObjectIdArray kvdbNeededIds(const KvDbObject* object);
// The blocks in which the content of `block` is displayed, through any number of block references, and the block
// itself. For the model space of an xref, these include the blocks of its host drawing.
std::unordered_set<KvDbStub*> kvdbBlocksShowing(const KvDbObjectId& block);

// Starts or stops adding new entities of the database to its long transaction.
void kvdbWatchNewEntities(KvDbDatabase* database, bool on);
// Returns the long transaction or, if it has ended, the latest one before it that has not. Null if there is none.
KvDbLongTransactionPtr kvdbOpenEdit(KvDbObjectId transaction);
// Whether entities of the drawing are being edited in place, here or in the host drawing.
bool kvdbHasLongTransaction(const KvDbDatabase* drawing);
