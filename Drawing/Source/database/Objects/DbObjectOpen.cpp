// Opening objects by their ids.
#include "../DbDatabaseImpl.h"
#include "DbObjectImpl.h"
#include "DbObjectOverrule.h"
#include "DbRoot/KvErrorWithId.h"

namespace {

// The object of the stub, read from the file or paged in when a resolver stands for it.
KvDbObjectPtr loadedObject(KvDbStubExt* stub, KvUInt32 flags) {
  KvRxObject* object = stub->getObjectPtr();
  if (flags & kResolverMask) return KvDbObject::cast(object);
  return static_cast<KvDbObject*>(object);
}

constexpr KvUInt32 kOpenMarks = KvDbObjectImpl::kReadEnabled | KvDbObjectImpl::kWriteEnabled | KvDbObjectImpl::kNotifyEnabled;

} // namespace

// The class or an overrule may refuse. The database object itself answers to no overrule.
KvResult KvDbObjectImpl::askToOpen(KvDbObject* object, KvDb::OpenMode mode) {
  if (KvRxOverrule::isOverruling() && object != object->m_pImpl->m_pDatabase)
    if (KvRxOverrule* overrule = KvRxOverrule::first(object, KvRx::kObjectOverrule))
      return static_cast<KvDbObjectOverrule*>(overrule)->open(object, mode);
  return object->subOpen(mode);
}

KvResult KvDbObjectImpl::openStub(KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased,
                                  KvDb::OpenMode* previousMode) {
  const KvUInt32 flags = stub->flags();
  result = loadedObject(stub, flags);
  if (result.isNull()) {
    stub->setFlags(kErasedPermanently, kErasedPermanently);
    return ePermanentlyErased;
  }
  KvDbObjectImpl* impl = result->m_pImpl;
  const KvUInt32 marks = impl->getFlags(kOpenMarks);
  const KvDb::OpenMode previous = impl->getOpenMode();
  const KvDbDatabaseImpl* database = KvDbDatabaseImpl::getImpl(impl->m_pDatabase);
  const bool canRefuse = !database || !database->isOnWayBack();
  if (previousMode) *previousMode = previous;
  if (!marks) {
    impl->setErasedAtOpening((stub->flags() & kErasedMask) != 0);
  } else if (mode != KvDb::kForRead && canRefuse) {
    const KvResult refused = impl->isNotifying()                                      ? eWasNotifying
                             : impl->isUndoing() && !impl->isTransactionResident() ? eWasOpenForUndo
                                                                                       : eOk;
    if (refused != eOk) {
      result = nullptr;
      return refused;
    }
  }
  impl->setOpenMode(mode);
  const auto takeBack = [&] { // what was open before stays open; an object that was not open closes without notices
    impl->setFlags(kOpenMarks, marks ? marks : KvUInt32(kReadEnabled));
    result = nullptr;
  };
  try {
    KvResult refused = eOk;
    KvDbDatabaseImpl::callHost(database, [&] { refused = askToOpen(result, mode); });
    if (refused != eOk && canRefuse) {
      takeBack();
      return refused;
    }
  } catch (...) {
    takeBack();
    throw;
  }
  if (stub->getObjectPtr() != result.get()) stub->setObject(result);
  if (!openErased && stub->flags(kErasedMask)) { // reading the object can tell
    result = nullptr;
    return eWasErased;
  }
  return eOk;
}

// In the modes of several threads an object opened for read is pinned: it stays open, and later readers take it as it is.
KvResult KvDbObjectImpl::openStubLocked(KvDbDatabase* database, KvDbStubExt* stub, KvDbObjectPtr& result,
                                        KvDb::OpenMode mode, bool openErased) {
  if (mode == KvDb::kForRead && stub->flags(kHoldsReference)) {
    result = static_cast<KvDbObject*>(stub->getObjectPtr());
    if (stub->flags(kHoldsReference)) return eOk; // else a writer has just taken the pin away: open it in turn
  }
  KvDbStubMutexLock lock(stub, database);
  KvDb::OpenMode previous;
  const KvResult opened = openStub(stub, result, mode, openErased, &previous);
  if (opened != eOk) return opened;
  const bool pinned = stub->flags(kHoldsReference);
  if (mode != KvDb::kForRead) {
    if (pinned) stub->releaseObjectRef();
  } else if (previous == KvDb::kNotOpen && !pinned) {
    stub->holdObjectRef();
  }
  return eOk;
}

// The end of the chain of forwardings; the id itself during undo, which restores what stands behind the name. A ring, as a
// damaged drawing can hold one, ends at the id itself too.
KvDbObjectId KvDbObjectId::forwardedForOpening() const {
  constexpr int kLongestChain = 1000;
  KvDbObjectId id = *this;
  for (int steps = 0; id.m_pStub && id.m_pStub->flags(kRedirected); ++steps) {
    const KvDbDatabaseImpl* database = KvDbDatabaseImpl::getImpl(id.originalDatabase());
    const KvDbObjectId target = id.redirected();
    if (target.m_pStub == id.m_pStub || (database && database->isPerformingDbUndo())) break;
    if (steps == kLongestChain) return *this;
    id = target;
  }
  return id;
}

KvResult KvDbObjectId::openObject(KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased) const {
  if (!m_pStub) {
    result = nullptr;
    return eNullObjectId;
  }
  KvDbStubExt* stub = static_cast<KvDbStubExt*>(m_pStub);
  const KvUInt32 flags = stub->flags();
  if (flags & kRedirected) [[unlikely]] {
    const KvDbObjectId target = forwardedForOpening();
    if (target.m_pStub != m_pStub) return target.openObject(result, mode, openErased);
  }
  if (!openErased && (flags & kErasedMask || !isValid())) {
    result = nullptr;
    return eWasErased;
  }
  KvDbDatabase* database = this->database();
  const KvDbDatabaseImpl* databaseImpl = KvDbDatabaseImpl::getImpl(database);
  const KvDb::MultiThreadedMode threads = databaseImpl ? databaseImpl->multiThreadedMode() : KvDb::kSTMode;
  if (threads == KvDb::kSTMode || (threads == KvDb::kMTLoading && !databaseImpl->isMTLoading()))
    return KvDbObjectImpl::openStub(stub, result, mode, openErased, nullptr);
  if (threads == KvDb::kMTLoading) {
    if (stub->flags(kHoldsReference)) {
      result = static_cast<KvDbObject*>(stub->getObjectPtr());
      return eOk;
    }
    if (stub->flags(kObjectLeftOnDisk | kObjectLoading)) return eWrongType;
  }
  return KvDbObjectImpl::openStubLocked(database, stub, result, mode, openErased);
}

KvDbObjectPtr KvDbObjectId::openObject(KvDb::OpenMode mode, bool openErased) const {
  KvDbObjectPtr object;
  openObject(object, mode, openErased);
  return object;
}

KvDbObjectPtr KvDbObjectId::safeOpenObject(KvDb::OpenMode mode, bool openErased) const {
  KvDbObjectPtr object;
  if (const KvResult failed = openObject(object, mode, openErased); failed != eOk)
    throw KvError_WithId(failed, m_pStub, KvString());
  return object;
}

bool KvDbObjectId::isEffectivelyErased() const {
  KvDbObjectId id = *this, seen; // an id met before: a damaged file can close the chain of owners to a ring
  for (KvUInt64 steps = 0, renewal = 1;; ++steps) {
    const KvDbObjectPtr object = id.openObject(KvDb::kForRead);
    if (object.isNull()) return true;
    if (steps == renewal) {
      seen = id;
      renewal *= 2;
    }
    id = object->ownerId();
    if (id.isNull() || id == seen) return false;
  }
}

KvRxClass* KvDbObjectId::objectClass() const {
  if (!m_pStub) return KvRxObject::desc();
  if (m_pStub->flags(kResolverMask)) {
    const KvDbObjectPtr object = openObject(KvDb::kForRead);
    return object.isNull() ? KvRxObject::desc() : object->isA();
  }
  const KvRxObject* object = (*this)->getObjectPtr();
  return object ? object->isA() : KvRxObject::desc();
}
