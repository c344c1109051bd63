// KvDbObject: reference counting, closing, queries and access checks.
#include "DbObject.h"

#include "Module/ClassTable.h"
#include "Undo/DbTransactImpl.h"
#include "Database/DbMutexPool.h"
#include "DbObjectImpl.h"
#include "DbObjectOverrule.h"
#include "Gs/KvGsCache.h"
#include "DbDwgFiler.h"
#include "Tables/DbDrawingTables.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObject, KvGiDrawable);

KvDbObject::KvDbObject() : KvDbObject(new KvDbObjectImpl) {}
KvDbObject::KvDbObject(KvDbObjectImpl* impl) : m_pImpl(impl), m_flags(impl->initialFlags()) { impl->m_pObject = this; }
KvDbObject::~KvDbObject() { delete m_pImpl; }

// --- counting

void KvDbObject::addRef() { ++m_nRefCounter; }
long KvDbObject::numRefs() const { return m_nRefCounter; }

// Whether the object is open for read only, by a single user, and nobody wants to know that it closes. It is in a
// database then: other objects are always open for write.
inline bool KvDbObjectImpl::isLastMereReader(const KvDbObject* object) {
  return object->m_nRefCounter == 2 && object->getFlags(kPerOpening | kQueuedOnClose) == kReadEnabled;
}

void KvDbObject::release() { // speed matters: called whenever an object closes
  if (!KvDbObjectImpl::canOpenDirectly()) [[unlikely]]
    return KvDbObjectImpl::releaseInAnyMode(this);
  if (!KvDbObjectImpl::isLastMereReader(this)) {
    if (m_nRefCounter <= 2) return KvDbObjectImpl::releaseInAnyMode(this);
    --m_nRefCounter;
    return;
  }
  try {
    subClose();
    if (const KvUInt32 flags = getFlags(~0u);
        m_nRefCounter == 2 && (flags & KvDbObjectImpl::kPerOpening) == KvDbObjectImpl::kReadEnabled) [[likely]] {
      m_flags.store(flags & ~KvDbObjectImpl::kReadEnabled, std::memory_order_relaxed);
      --m_nRefCounter;
      return;
    }
    if (getFlags(KvDbObjectImpl::kWriteEnabled)) KvDbObjectImpl::endWriting(this); // the class has opened it for write
  } catch (...) { // an exception of the class must not stop the closing
  }
  KvDbObjectImpl::finishClosing(this);
}

void KvDbObjectImpl::releaseInAnyMode(KvDbObject* object) {
  KvDbObjectImpl* pImpl = object->m_pImpl;
  if (object->m_nRefCounter <= 0) KvAssert("(pImpl->m_nRefCounter > 0)", __FILE__, __LINE__);
  const KvDbDatabaseState* database = pImpl->isDBRO() ? KvDbDatabaseState::getImpl(pImpl->database()) : nullptr;
  if (database && database->multiThreadedMode() == KvDb::kMTRendering) {
    KvDbStubMutexLock lock(pImpl->m_id, pImpl->database());
    releaseObject(object);
  } else if (database && database->multiThreadedMode() == KvDb::kMTLoading && database->isMTLoading() &&
             object->m_nRefCounter >= 2) {
    --object->m_nRefCounter; // objects are not closed while threads load
  } else {
    releaseObject(object);
  }
}

// The stub of an object in a database holds one reference. So at a count of 2 the last user releases the object, which
// closes; at a count of 1 the object is deleted.
inline void KvDbObjectImpl::releaseObject(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const KvInt32 count = object->m_nRefCounter;
  if (count == 1) return destroyObject(object);
  if (count != 2 || !impl->isDBRO()) {
    --object->m_nRefCounter;
    return;
  }
  try {
    if (impl->isReadEnabled()) downgrade(object);
  } catch (...) { // an exception of a reactor must not stop the closing
  }
  finishClosing(object);
}

void KvDbObjectImpl::finishClosing(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO()) [[unlikely]]
    return object->release(); // a reactor has removed it from the database
  const bool isLast = object->m_nRefCounter == 2, hasImage = impl->m_transSavedIn == 0;
  if (isLast)
    impl->setOpenMode(KvDb::kNotOpen);
  else
    impl->setNewObject(false);
  if (isLast && hasImage) impl->m_transSavedIn = 0; // outside transactions, an image serves the whole step
  --object->m_nRefCounter;
  if (isLast && impl->getFlags(kQueuedOnClose)) KvDbDatabaseState::getImpl(impl->database())->queueClosed(impl->m_id);
}

inline void KvDbObjectImpl::downgrade(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO() || object == impl->database()) return;
  KvDbDatabaseState::callApplication(KvDbDatabaseState::getImpl(impl->database()), [object] {
    if (const auto overrule = KvRxOverrule::first<KvDbObjectOverrule>(object, KvRx::kObjectOverrule))
      (void)overrule->close(object); // closing cannot be refused
    else
      object->subClose();
  });
  if (impl->isWriteEnabled()) endWriting(object);
}

void KvDbObject::downgradeOpen() {
  assertReadEnabled();
  KvDbObjectImpl::downgrade(this);
}

void KvDbObjectImpl::destroyObject(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO() || !impl->m_id->flags(kObjectPageOnDisk)) {
    impl->setReadEnabled(true);
    ++object->m_nRefCounter;
    try {
      fire_goodbye(object);
    } catch (...) {
    }
    if (--object->m_nRefCounter > 1) { // a reactor still holds the object
      impl->leaveDatabase();
      --object->m_nRefCounter;
      return;
    }
  }
  impl->setOpenMode(KvDb::kNotOpen);
  delete object;
}

void KvDbObjectImpl::endWriting(KvDbObject* object) {
  KvDbObjectImpl* pImpl = object->m_pImpl;
  const KvDbDatabasePtr database(pImpl->database()); // a reactor may release the database
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(database);
  if (!databaseImpl || databaseImpl->isDatabaseDestroying()) return;
  pImpl->writingEnds(object);
  object->xmitPropagateModify();
  if (!pImpl->isDBRO()) return;
  pImpl->setWriteEnabled(false);
  if (KvDbUndoFilerImpl* undo = databaseImpl->existingUndoFiler()) undo->objectCloses(object);
  KV_ASSERT(pImpl->isErasedAtOpening() ||
            (!pImpl->isModifiedItself() && !pImpl->isModifiedXData() && !pImpl->isNewObject()));
}

// Opens the id for write, so that the class and overrules can refuse as usual.
KvResult KvDbObject::upgradeOpen() {
  assertReadEnabled();
  KvDbObjectPtr reopened;
  return m_pImpl->isWriteEnabled() ? eOk : m_pImpl->m_id.openObject(reopened, KvDb::kForWrite, true);
}

// --- access checks

void KvDbObject::assertReadEnabled() const {
  if (getFlags(KvDbObjectImpl::kReadEnabled)) [[likely]]
    return;
  KV_REFUSE();
  throw KvError(eNotOpenForRead);
}

void KvDbObject::assertNotifyEnabled() const {
  if (m_pImpl->isNotifyEnabled()) return;
  KV_REFUSE();
  throw KvError(eNotOpenForNotify);
}

// --- queries

KvDbObjectId KvDbObject::objectId() const {
  assertReadEnabled();
  return m_pImpl->m_id;
}
KvDbStub* KvDbObject::id() const { return objectId(); }
KvDbHandle KvDbObject::getDbHandle() const { return objectId().getHandle(); }
KvDbDatabase* KvDbObject::database() const {
  assertReadEnabled();
  return m_pImpl->database();
}
KvDbObjectId KvDbObject::ownerId() const {
  assertReadEnabled();
  return m_pImpl->ownerId();
}
bool KvDbObject::isDBRO() const {
  assertReadEnabled();
  return m_pImpl->isDBRO();
}
bool KvDbObject::isPersistent() const { return id() != nullptr; }
bool KvDbObject::isErased() const {
  assertReadEnabled();
  return m_pImpl->isDBRO() && m_pImpl->m_id.isErased();
}
bool KvDbObject::isEraseStatusToggled() const {
  assertReadEnabled();
  return m_pImpl->isEraseStatusToggled();
}
bool KvDbObject::isReadEnabled() const { return m_pImpl->isReadEnabled(); }
bool KvDbObject::isWriteEnabled() const { return m_pImpl->isWriteEnabled(); }
bool KvDbObject::isNotifyEnabled() const { return m_pImpl->isNotifyEnabled(); }
bool KvDbObject::isModified() const { return m_pImpl->isModified(); }
bool KvDbObject::isModifiedGraphics() const { return m_pImpl->isModifiedGraphics(); }
bool KvDbObject::isModifiedXData() const { return m_pImpl->isModifiedXData(); }
bool KvDbObject::isNewObject() const { return m_pImpl->isNewObject(); }
bool KvDbObject::isNotifying() const { return m_pImpl->isNotifying(); }
bool KvDbObject::isUndoing() const { return m_pImpl->isUndoing(); }
bool KvDbObject::isReallyClosing() const { return m_pImpl->isReallyClosing(); }
bool KvDbObject::isTransactionResident() const { return m_pImpl->isTransactionResident(); }
bool KvDbObject::isKvDbObjectIdsInFlux() const { return getFlags(KvDbObjectImpl::kIdsInFlux) != 0; }
bool KvDbObject::isAProxy() const { return m_pImpl->isAProxy(); }

void KvDbObject::setOwnerId(const KvDbObjectId& owner) {
  const KvDbSameGraphics same(m_pImpl);
  if (const KvPartialRecord undo = beginUndoRecord(desc(), KvDbObjectImpl::kUndoOwner))
    undo->wrSoftPointerId(m_pImpl->ownerId());
  m_pImpl->setOwnerId(owner);
}

// --- graphics

KvGsCache* KvDbObject::gsNode() const {
  assertReadEnabled();
  return m_pImpl->m_pGsNode;
}
void KvDbObject::setGsNode(KvGsCache* node) {
  assertReadEnabled();
  m_pImpl->m_pGsNode = node;
}
KvResult KvDbObject::getClassID(void* classId) const {
  if (const auto overrule = KvRxOverrule::first<KvDbPropertiesOverrule>(this, KvRx::kPropertiesOverrule))
    return overrule->getClassID(this, classId);
  return subGetClassID(classId);
}

// --- operations that derived classes override

void KvDbObject::subClose() {}
KvResult KvDbObject::subErase(bool erasing) {
  return erasing && !isUndoing() && kvdbIsNeeded(this) ? eCannotBeErased : eOk;
}
void KvDbObject::subHandOverTo(KvDbObject*) {}
void KvDbObject::subSwapIdWith(const KvDbObjectId&, bool, bool) {}
KvDb::DuplicateRecordCloning KvDbObject::mergeStyle() const { return KvDb::kDrcIgnore; }
void KvDbObject::recvPropagateModify(const KvDbObject* subObject) { m_pImpl->recvPropagateModify(this, subObject); }
