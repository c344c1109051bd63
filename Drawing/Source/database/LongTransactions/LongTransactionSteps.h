// The steps of checking entities out and in. They run in a transaction of both drawings, and throw if they fail.
#pragma once

#include "DbLongTransactionImpl.h"

// --- starting (CheckOut.cpp)

struct KvCheckOutLists {
  KvDbObjectId originBlock; // null until the first entity is known
  KvDbObjectIdArray toCopy, toStay;
};
// Copies the entities to the destination in their draw order, on top of what is there, and fills the work set.
void kvdbCopyToDestination(KvDbLongTransaction* transaction, const KvCheckOutLists& lists);

// --- transferring the changes (CheckIn.cpp)

// Copies the edited entities back into the origin block. The new objects take over the ids of the originals.
void kvdbTransferToOrigin(KvDbLongTransaction* transaction);
// Puts those references of the original back into its new content, `returned`, that only copying has cleared. `copies`
// leads from the originals to their copies.
void kvdbReturnReferences(const KvDbIdMapping& copies, const KvDbObject* original, const KvDbObject* edited,
                          KvDbObject* returned);

// --- ending (EndOfEdit.cpp)

// Makes the layer of before the check-out current again, if the current one has come with the copies or has gone back
// with them.
void kvdbRestoreCurrentLayer(KvDbLongTransaction* transaction);
// Erases what the check-out and the edit have added to the destination, except removed members and members in the
// origin block. After an edit that was given up, removed copies are erased too, and entities that existed before they
// were added stay. Layers and styles that came with the copies are erased unless something else uses them now.
void kvdbEraseCopies(KvDbLongTransaction* transaction, bool isGivenUp);

// --- display (EditInPlace.cpp)

// Moves the reference to a locked layer of its own, and hides the originals. Does nothing for a null id.
void kvdbOpenReference(KvDbLongTransaction* transaction, const KvDbObjectId& reference);
void kvdbShowOriginals(KvDbLongTransaction* transaction);
// Erases the locked layer. The reference, and what users have put on that layer, moves to the reference's own layer.
void kvdbCloseReference(KvDbLongTransaction* transaction);

// During an edit, the destination block has a copy of its draw order, in which the copies can be arranged.
void kvdbSetDrawOrderAside(KvDbLongTransaction* transaction);
void kvdbRestoreDrawOrder(KvDbLongTransaction* transaction);
