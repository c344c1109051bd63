#include "Database/DbDatabaseState.h"

// The reading thread marks the stub, removes the resolver, sets the object and clears the mark, in this order. So the
// object is available as soon as the mark is cleared.
bool KvDbStubExt::isBeingLoaded() const {
  if (!flags(kObjectLoading) && !getObjectPtr()) return false;
  const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(static_cast<KvDbDatabase*>(baseDatabase()));
  return database && database->isMTLoading();
}

KvDbObjectPtr KvDbStubExt::readObject() const { return KvDbObject::cast(getObjectPtr()); } // the resolver reads it

KvDbObjectId KvDbStubExt::ownerId() const { return owner(); }
void KvDbStubExt::setOwnerId(KvDbObjectId owner) { setOwner(owner); }

bool KvDbStubExt::isObjectEffectivelyErased() const {
  constexpr int kMostOwners = 1000; // damaged drawings can have longer chains, and cycles
  const KvDbStub* stub = this;
  for (int level = 0; stub && level < kMostOwners; ++level, stub = stub->owner())
    if (!static_cast<const KvDbStubExt*>(stub)->getObjectPtr() || stub->flags(kErasedMask)) return true;
  return false;
}
