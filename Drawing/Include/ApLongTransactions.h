// KvApLongTransactionManager: edits the content of a block or of an xref in place. A user opens a door where it stands
// in the plan, changes it among its surroundings, and puts it back:
//
//   KvApLongTransactionManager* edits = kvapLongTransactionManager();
//   const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
//   KvDbObjectIdArray entities = ...;                      // of the block "Door"
//   KvDbObjectId edit;
//   kvThrowIfFailed(edits->checkOut(edit, entities, plan->getModelSpaceId(), *refused, placedDoor));
//   ...                                                    // change the copies, add and erase entities
//   kvThrowIfFailed(edits->checkIn(edit, *refused));       // or abortLongTransaction(edit)
//
// The originals keep their ids and handles, so that everything that refers to them gets the new content. Only those
// that the user has put into another block are new objects there. The copies have the coordinates of the origin block:
// an application that displays them where a reference places the block transforms them with blockTransform() after the
// check-out, and back before the check-in.
//
// Each of the three operations succeeds completely or changes nothing, and is undone with the step to which it belongs.
// They return their errors. What a reactor of the drawing throws when the changes are final is passed on.
// If the originals are in an xref, its drawing is undone and redone together with the host drawing. Undo is refused if
// the xref has changed since. Aborting a transaction of the host drawing takes these changes back as well: if the xref
// has been saved meanwhile, save it again. While a drawing has a long transaction, its xrefs cannot be loaded,
// unloaded, bound or detached.
#pragma once

#include "DbIdMapping.h"
#include "DbLongTransaction.h"

// Receives the notifications of all long transactions. While a reactor is notified of one, it cannot end it: checkIn
// and abortLongTransaction return eNotApplicable. The manager does not keep reactors alive.
class KvApLongTransactionReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApLongTransactionReactor);
  // May change `ids`, and may call veto().
  virtual void beginCheckOut(KvDbLongTransaction& /*transaction*/, KvDbObjectIdArray& /*ids*/) {}
  virtual void endCheckOut(KvDbLongTransaction& /*transaction*/) {}
  virtual void beginCheckIn(KvDbLongTransaction& /*transaction*/) {}
  virtual void endCheckIn(KvDbLongTransaction& /*transaction*/) {}
  // The edit was given up, or its check-out has failed, and all is restored. What the reactor throws is ignored.
  virtual void abortLongTransaction(KvDbLongTransaction& /*transaction*/) {}

protected:
  KvResult veto() { // refuses the check-out when called in beginCheckOut; returns eOk
    m_hasVetoed = true;
    return eOk;
  }

private:
  friend class KvApLongTransactionManagerImpl;
  bool m_hasVetoed = false;
};

class KvApLongTransactionManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApLongTransactionManager);

  // Copies entities into the destination block and starts a long transaction, whose id is returned in `transaction`.
  // - ids: entities of one block. Those after a null id are in the work set without being copied. If the array is
  //   empty, reactors add the entities of the xref that `editedReference` shows.
  // - editedReference: the block reference that the user edits, or null. Meanwhile it is on a locked layer of its own,
  //   and the originals are invisible.
  // Returns eOk or
  // - eInvalidInput if the destination is no block, or `ids` names no entities
  // - eDifferentDatabase if the destination is in a drawing that is loaded as an xref, or not in the drawing of
  //   `editedReference`
  // - eNotAnEntity for an id without an object, and eInvalidOwner if the entities are in different blocks
  // - eFilteredClass if entities are of a filtered class; `refused` maps each of them to null
  // - eVetoed, or the error that occurred while copying
  // Throws KvError_NotThatKindOfClass for an object that is no entity.
  virtual KvResult checkOut(KvDbObjectId& transaction, KvDbObjectIdArray& ids, KvDbObjectId destinationBlock,
                            KvDbIdMapping& refused, KvDbObjectId editedReference = KvDbObjectId()) = 0;
  // Transfers the changes to the originals and ends the long transaction. Erases the copies unless `keepObjects` is
  // true. `refused` is not used. Returns eOk, eInvalidInput for a null id, eBlockConflict if a copy shows the origin
  // block itself, or the error that occurred; the edit goes on then.
  virtual KvResult checkIn(KvDbObjectId transaction, KvDbIdMapping& refused, bool keepObjects = false) = 0;
  // Ends the long transaction without changing the originals. Returns the same errors as checkIn.
  virtual KvResult abortLongTransaction(KvDbObjectId transaction, bool keepObjects = false) = 0;
  // The newest long transaction of the drawing that has not ended, or null.
  virtual KvDbObjectId currentLongTransaction(const KvDbDatabase* drawing) const = 0;

  virtual void addReactor(KvApLongTransactionReactor* reactor) = 0; // ignores reactors that are already registered
  virtual void removeReactor(KvApLongTransactionReactor* reactor) = 0;

  // Entities of this class, or of a derived one, cannot be checked out. Proxies are filtered from the start. Returns
  // eNullObject for null, and eWrongType for KvDbObject and KvDbEntity.
  virtual KvResult addClassFilter(KvRxClass* cls) = 0;
  virtual bool isFiltered(KvRxClass* cls) const = 0; // whether this very class is filtered
};

KvApLongTransactionManager* kvapLongTransactionManager(); // null unless the library is initialized
