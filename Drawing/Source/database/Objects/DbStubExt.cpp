#include "Database/DbDatabaseState.h"

// The reading thread marks the stub, removes the resolver, sets the object and clears the mark, in this order. So the
// object is available as soon as the mark is cleared.
bool KvDbStubExt::isBeingLoaded() const {
  if (!flags(kObjectLoading) && !getObjectPtr()) return false;
  const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(static_cast<KvDbDatabase*>(baseDatabase()));
  return database && database->isMTLoading();
}

KvDbObjectId KvDbStubExt::ownerId() const { return owner(); }
void KvDbStubExt::setOwnerId(KvDbObjectId owner) { setOwner(owner); }

bool KvDbStubExt::isObjectEffectivelyErased() const {
  const KvDbStub* behind = this; // advances at half speed to detect cycles, which damaged files can contain
  bool step = false;
  for (const KvDbStub* stub = this; stub; step = !step) {
    if (!static_cast<const KvDbStubExt*>(stub)->getObjectPtr() || stub->flags(kErasedMask)) return true;
    stub = stub->owner();
    if (step) behind = behind->owner();
    if (stub == behind) return false;
  }
  return false;
}
