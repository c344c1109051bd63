// Opening objects by their ids.
#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbObjectImpl.h"
#include "DbObjectOverrule.h"
#include "DbRoot/KvErrorWithId.h"

namespace {

// The class or an overrule may refuse. The database object itself answers to no overrule.
KvSmartPtr<KvDbObjectOverrule> overruleOf(KvDbObject* object) {
  const bool isDatabase = object == KvDbSystemInternals::getImpl(object)->database();
  return isDatabase ? nullptr : KvRxOverrule::first<KvDbObjectOverrule>(object, KvRx::kObjectOverrule);
}

// Null unless it is in memory, living, and the id's own.
KvDbObject* plainObjectOf(KvDbObjectId id) {
  KvRxObject* object = id->getObjectPtr();
  return id->flags(kRedirected | kErasedMask | kResolverMask) ? nullptr : static_cast<KvDbObject*>(object);
}

} // namespace

// The object is in `result` with the marks of its mode, and stays there unless `ask` refuses or throws.
template<class Ask>
inline KvResult KvDbObjectImpl::admit(KvDbObject* object, KvDbObjectPtr& result, KvUInt32 flagsBefore, Ask ask) {
  const auto takeBack = [&] { // what was open before stays open; an object that was not open closes without notices
    object->setFlags(kOpenMarks, flagsBefore & kOpenMarks ? flagsBefore : KvUInt32(kReadEnabled));
    result = nullptr;
  };
  try {
    const KvResult refused = ask();
    if (refused != eOk) [[unlikely]]
      takeBack();
    return refused;
  } catch (...) {
    takeBack();
    throw;
  }
}

inline KvResult KvDbObjectImpl::openForRead(KvDbObject* object, KvDbObjectPtr& empty) {
  // Objects made one after the other lie so in memory and are mostly opened so: fetch what comes soon.
  __builtin_prefetch(reinterpret_cast<const char*>(object) + 512);
  const KvUInt32 before = object->getFlags(~0u);
  object->m_flags.store(before | kReadEnabled, std::memory_order_relaxed);
  ++object->m_nRefCounter;
  new (&empty) KvDbObjectPtr(object, kKvRxAttach); // it has nothing to release
  return admit(object, empty, before, [object] { return object->subOpen(KvDb::kForRead); });
}

// Of an object in memory. One that delivers notifications or is being restored by undo is not to be changed. Nobody
// refuses while changes are taken back.
inline KvResult KvDbObjectImpl::openLoaded(KvDbObject* object, KvDbObjectPtr& result, KvDb::OpenMode mode,
                                           bool isErased) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(impl->database());
  const bool canRefuse = !database || !database->isOnWayBack();
  const KvUInt32 before = impl->getFlags(~0u);
  if (before & kOpenMarks && mode != KvDb::kForRead && canRefuse) {
    const KvResult refused = before & kNotifying                                     ? eWasNotifying
                             : before & kUndoing && !(before & kTransactionResident) ? eWasOpenForUndo
                                                                                     : eOk;
    if (refused != eOk) {
      result = nullptr;
      return refused;
    }
  }
  impl->addOpenMode(mode, isErased && !(before & kOpenMarks) ? KvUInt32(kErasedAtOpening) : 0u);
  ++object->m_nRefCounter;
  result = KvDbObjectPtr(object, kKvRxAttach);
  return admit(object, result, before, [&] {
    KvResult refused = eOk;
    KvDbDatabaseState::callHost(database, [&] {
      const auto overrule = KvRxOverrule::isOverruling() ? overruleOf(object) : nullptr;
      refused = overrule ? overrule->open(object, mode) : object->subOpen(mode);
    });
    return canRefuse ? refused : eOk;
  });
}

KvResult KvDbObjectImpl::openStub(KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased,
                                  KvDb::OpenMode* previousMode) {
  KvDbObjectPtr object;
  const bool inFile = stub->flags(kResolverMask);
  if (inFile)
    object = KvDbObject::cast(stub->getObjectPtr()); // reads the object or pages it in
  else
    object = static_cast<KvDbObject*>(stub->getObjectPtr());
  if (object.isNull()) {
    stub->setFlags(kErasedPermanently, kErasedPermanently);
    result = nullptr;
    return ePermanentlyErased;
  }
  if (previousMode) *previousMode = object->m_pImpl->getOpenMode();
  const KvResult opened = openLoaded(object, result, mode, stub->flags(kErasedMask));
  if (opened != eOk) return opened;
  if (inFile && stub->baseDatabase()) stub->setObject(object); // unless the class has let the drawing go
  if (!openErased && stub->flags(kErasedMask)) {               // reading the object can tell
    result = nullptr;
    return eWasErased;
  }
  return eOk;
}

// In the modes of several threads an object opened for read is pinned: it stays open, and later readers take it as it
// is.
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

// The end of the chain of forwardings; the id itself during undo, which restores what stands behind the name. A ring,
// as a damaged drawing can hold one, ends at the id itself too.
KvDbObjectId KvDbObjectId::forwardedForOpening() const {
  constexpr int kLongestChain = 1000;
  KvDbObjectId id = *this;
  for (int steps = 0; id.m_pStub && id.m_pStub->flags(kRedirected); ++steps) {
    const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(id.originalDatabase());
    const KvDbObjectId target = id.redirected();
    if (target.m_pStub == id.m_pStub || (database && database->isPerformingDbUndo())) break;
    if (steps == kLongestChain) return *this;
    id = target;
  }
  return id;
}

KvResult KvDbObject::subOpen(KvDb::OpenMode) { return eOk; } // here, where the short way can see that it does nothing

[[gnu::flatten]] KvResult KvDbObjectId::openObject(KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased) const {
  if (m_pStub && mode == KvDb::kForRead && result.isNull() && KvDbObjectImpl::isAllUsual()) [[likely]]
    if (KvDbObject* object = plainObjectOf(*this)) [[likely]]
      return KvDbObjectImpl::openForRead(object, result);
  return openSpecial(result, mode, openErased);
}

[[gnu::noinline]] KvResult KvDbObjectId::openSpecial(KvDbObjectPtr& result, KvDb::OpenMode mode,
                                                     bool openErased) const {
  // All who walk through an external reference come here for its layers. No undo runs while all is usual.
  if (const KvDbObjectId target = redirected(); target.m_pStub && mode == KvDb::kForRead && result.isNull())
    if (KvDbObject* object = KvDbObjectImpl::isAllUsual() ? plainObjectOf(target) : nullptr)
      return KvDbObjectImpl::openForRead(object, result);
  return forwardedForOpening().openOwnObject(result, mode, openErased);
}

KvResult KvDbObjectId::openOwnObject(KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased) const {
  if (!m_pStub) {
    result = nullptr;
    return eNullObjectId;
  }
  if (!openErased && isErased()) {
    result = nullptr;
    return eWasErased;
  }
  KvDbStubExt* stub = static_cast<KvDbStubExt*>(m_pStub);
  KvDbDatabase* database = originalDatabase();
  const KvDbDatabaseState* databaseImpl = KvDbDatabaseState::getImpl(database);
  const KvDb::MultiThreadedMode threads = databaseImpl ? databaseImpl->multiThreadedMode() : KvDb::kSTMode;
  if (threads == KvDb::kSTMode)
    if (KvDbObject* object = plainObjectOf(*this)) return KvDbObjectImpl::openLoaded(object, result, mode, false);
  if (threads == KvDb::kSTMode || (threads == KvDb::kMTLoading && !databaseImpl->isMTLoading()))
    return KvDbObjectImpl::openStub(stub, result, mode, openErased);
  if (threads == KvDb::kMTLoading) {
    if (stub->flags(kHoldsReference)) {
      result = static_cast<KvDbObject*>(stub->getObjectPtr());
      return eOk;
    }
    if (stub->flags(kObjectLeftOnDisk | kObjectLoading)) return eWrongType;
  }
  return KvDbObjectImpl::openStubLocked(database, stub, result, mode, openErased);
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
