#include "Database/DbDatabaseState.h"

// The reading thread marks the stub, takes the resolver out, sets the object and removes the mark, in this order: when
// the mark is gone the object has come.
bool KvDbStubExt::isArriving() const {
  if (!flags(kObjectLoading) && !getObjectPtr()) return false;
  const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(static_cast<KvDbDatabase*>(baseDatabase()));
  return database && database->isMTLoading();
}

KvDbObjectId KvDbStubExt::ownerId() const { return owner(); }
void KvDbStubExt::setOwnerId(KvDbObjectId owner) { setOwner(owner); }

bool KvDbStubExt::isObjectEffectivelyErased() const {
  const KvDbStub* behind = this; // goes half as fast: a damaged file can close the chain to a ring
  bool step = false;
  for (const KvDbStub* stub = this; stub; step = !step) {
    if (!static_cast<const KvDbStubExt*>(stub)->getObjectPtr() || stub->flags(kErasedMask)) return true;
    stub = stub->owner();
    if (step) behind = behind->owner();
    if (stub == behind) return false;
  }
  return false;
}
