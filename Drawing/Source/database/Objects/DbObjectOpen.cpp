// Opening objects by their ids.
#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbObjectImpl.h"
#include "DbObjectOverrule.h"
#include "DbRoot/KvErrorWithId.h"
#include "WorkerReading.h"

namespace {

// The overrule that decides about opening; null if there is none. Overrules do not apply to the database object.
KvSmartPtr<KvDbObjectOverrule> overruleOf(KvDbObject* object) {
  const bool isDatabase = object == KvDbSystemInternals::getImpl(object)->database();
  return isDatabase ? nullptr : KvRxOverrule::first<KvDbObjectOverrule>(object, KvRx::kObjectOverrule);
}

// Returns null if the object is not in memory or erased, or if the id is redirected.
KvDbObject* plainObjectOf(KvDbObjectId id) {
  KvRxObject* object = id->getObjectPtr();
  return id->flags(kRedirected | kErasedMask | kResolverMask) ? nullptr : static_cast<KvDbObject*>(object);
}

} // namespace

// `result` already holds the object in its new mode. If `ask` refuses or throws, that is reversed.
template<class Ask>
inline KvResult KvDbObjectImpl::admit(KvDbObject* object, KvDbObjectPtr& result, KvUInt32 flagsBefore, Ask ask) {
  const auto takeBack = [&] { // closes the object without notifications, unless others have it open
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
  // Objects are mostly opened in the order in which they were created, which is their order in memory: prefetch the
  // next.
  __builtin_prefetch(reinterpret_cast<const char*>(object) + 512);
  const KvUInt32 before = object->getFlags(~0u);
  object->m_flags.store(before | kReadEnabled, std::memory_order_relaxed);
  ++object->m_nRefCounter;
  new (&empty) KvDbObjectPtr(object, kKvRxAttach); // assigning would first check for an old pointer to release
  return admit(object, empty, before, [object] { return object->subOpen(KvDb::kForRead); });
}

// Opens an object that is in memory. Refuses write access while the object sends notifications or is restored by undo.
// Nothing is refused while an abort restores objects.
inline KvResult KvDbObjectImpl::openLoaded(KvDbObject* object, KvDbObjectPtr& result, KvDb::OpenMode mode,
                                           bool isErased) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(impl->database());
  const bool canRefuse = !database || !database->isRollingBack();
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
    KvDbDatabaseState::callApplication(database, [&] {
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
    object = stub->readObject();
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
  if (inFile && stub->baseDatabase()) stub->setObject(object); // unless the class has released the database
  if (!openErased && stub->flags(kErasedMask)) {               // known only now that the object has been read
    result = nullptr;
    return eWasErased;
  }
  return eOk;
}

// While several threads use the database, an object that is opened for read is pinned: it stays open, and later readers
// need no lock.
KvResult KvDbObjectImpl::openStubLocked(KvDbDatabase* database, KvDbStubExt* stub, KvDbObjectPtr& result,
                                        KvDb::OpenMode mode, bool openErased) {
  if (mode == KvDb::kForRead && stub->flags(kHoldsReference)) {
    result = static_cast<KvDbObject*>(stub->getObjectPtr());
    if (stub->flags(kHoldsReference)) return eOk; // otherwise a writer has just removed the pin: wait for it below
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

// Follows redirections to the last id. Returns the id itself during undo, which restores the redirected object, and for
// a cycle of redirections, which damaged files can contain.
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

KvResult KvDbObject::subOpen(KvDb::OpenMode) { return eOk; } // defined here so that openForRead can inline it

[[gnu::flatten]] KvResult KvDbObjectId::openObject(KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased) const {
  if (m_pStub && mode == KvDb::kForRead && result.isNull() && KvDbObjectImpl::canOpenDirectly()) [[likely]]
    if (KvDbObject* object = plainObjectOf(*this)) [[likely]]
      return KvDbObjectImpl::openForRead(object, result);
  try {
    return openSpecial(result, mode, openErased);
  } catch (const KvError& error) {
    // The record in the file of a partially opened drawing may be damaged. A load that needs the object must fail, and
    // what an application throws is passed on.
    const KvDbDatabaseState* database = KvDbDatabaseState::getImpl(originalDatabase());
    if (!forwardedForOpening().objectLeftOnDisk() || !database || database->isDatabaseLoading()) throw;
    result = nullptr;
    return error.code();
  }
}

[[gnu::noinline]] KvResult KvDbObjectId::openSpecial(KvDbObjectPtr& result, KvDb::OpenMode mode,
                                                     bool openErased) const {
  // Fast path for redirected ids, such as layers of xrefs. canOpenDirectly() excludes a running undo.
  if (const KvDbObjectId target = redirected(); target.m_pStub && mode == KvDb::kForRead && result.isNull())
    if (KvDbObject* object = KvDbObjectImpl::canOpenDirectly() ? plainObjectOf(target) : nullptr)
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
    if (KvDbWorkerReading::refuse()) return eWrongType;
    if (stub->flags(kHoldsReference)) {
      result = static_cast<KvDbObject*>(stub->getObjectPtr());
      return eOk;
    }
    if (stub->flags(kObjectLeftOnDisk | kObjectLoading)) return eWrongType;
  }
  return KvDbObjectImpl::openStubLocked(database, stub, result, mode, openErased);
}

[[gnu::flatten]] KvDbObjectPtr KvDbObjectId::safeOpenObject(KvDb::OpenMode mode, bool openErased) const {
  KvDbObjectPtr object;
  KvDbObject* plain =
      m_pStub && mode == KvDb::kForRead && KvDbObjectImpl::canOpenDirectly() ? plainObjectOf(*this) : nullptr;
  const KvResult failed = plain ? KvDbObjectImpl::openForRead(plain, object) : openSpecial(object, mode, openErased);
  if (failed != eOk) throw KvError_WithId(failed, m_pStub, KvString());
  return object;
}

bool KvDbObjectId::isEffectivelyErased() const {
  KvDbObjectId id = *this, seen; // a previous id: the owners in a damaged file can form a cycle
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
