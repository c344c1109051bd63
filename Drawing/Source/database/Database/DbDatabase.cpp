#include "DbDatabase.h"

#include "Module/ClassTable.h"
#include "DbClassList.h"
#include "DbDatabaseImpl.h"
#include "DbMutexPool.h"
#include "DbRoot/KvHandleTree.h"
#include "Gs/KvGsViewImpl.h"
#include "RxEventImpl.h"
#include "Objects/JoiningDrawings.h"
#include "Objects/ObjectContainer.h"
#include "Objects/WorkerReading.h"

namespace {
class KvDbDatabaseHelper : public KvDbDatabase {}; // the constructor of KvDbDatabase is for derived classes
} // namespace

KV_DEFINE_CLASS(KvDbDatabase, KvDbObject, KvDbNewObject<KvDbDatabaseHelper>);

// --- parts

template<class Part> Part& KvDrawingPart<Part>::of(const KvDbDatabase* database) {
  return *KvDbDatabaseImpl::getImpl(database);
}
template<class Part> KvDbDatabase* KvDrawingPart<Part>::drawing() const {
  return static_cast<const KvDbDatabaseImpl*>(this)->database();
}
#define KV_DRAWING_PART(Part) template class KvDrawingPart<Part>;
#include "DrawingParts.def"

// --- construction and destruction

KvDbDatabase::KvDbDatabase()
    : KvDbObject(new KvDbDatabaseImpl),
      m_pDatabaseImpl(static_cast<KvDbDatabaseImpl*>(KvDbSystemInternals::getImpl(this))) {
  m_pDatabaseImpl->attachTo(this);
  KvDbDrawingUnits::of(this).formatter.setDatabase(this);
}

KvDbDatabase::~KvDbDatabase() {
  delete m_pImpl; // objects that are deleted with it still access their database
  m_pImpl = m_pDatabaseImpl = nullptr;
}

void KvDbDatabaseImpl::attachTo(KvDbDatabase* database) {
  m_pIds = KvDrawingIds::create(database);
  KvDbStubExt* stub = static_cast<KvDbStubExt*>(m_pIds->ownStub());
  objectId() = KvDbObjectId(stub);
  setTransModifiedIn(-1);
  setTransSavedIn(-1);
  disableUndoRecording(true); // until the database has its default objects or has been read from a file
  stub->setObject(database);
  stub->setFlags(kDatabaseStub, kDatabaseStub);
}

KvDbDatabaseState::KvDbDatabaseState() : m_pMutexPool(std::make_unique<KvMutexPool>()) {}
KvDbDatabaseState::~KvDbDatabaseState() = default;

bool kvdbMayComplete(const KvDbObject* closing) {
  // the ids of a copy that are not translated yet lead to objects of the original's drawing
  if (!closing->isModified() || closing->isUndoing() || closing->isKvDbObjectIdsInFlux()) return false;
  const KvDbTransactImpl* state = KvDbTransactImpl::getImpl(closing->database());
  return !state->isDatabaseLoading() && !state->isReplaying() && !state->isDatabaseDestroying();
}

bool kvdbIsOrdinaryChange(const KvDbObject* closing) {
  if (!kvdbMayComplete(closing)) return false;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(closing->database());
  return !state->isDatabaseConverting() && !state->isRestoring();
}

KvDbDatabaseImpl::~KvDbDatabaseImpl() {
  m_isDestroying = true;
  KvGsViewImpl::forgetDrawing(database());
  if (exchangeThreadMode(KvDb::kSTMode) != KvDb::kSTMode) unpinObjects();
  dropHistory();
  finalizePaging();
  if (filerController()) filerController()->clearDatabase();
  if (m_pIds) m_pIds->endDrawing();
  objectId().setNull();
}

// The database's own stub holds one reference. When only that is left, the database is destroyed.
void KvDbDatabase::release() {
  if (--m_nRefCounter != 1 || m_pDatabaseImpl->m_isDestroying) return;
  ++m_nRefCounter;
  KvDbDatabaseImpl::sayGoodbye(this);
  if (--m_nRefCounter > 1) return;        // a reactor still holds the database
  m_pDatabaseImpl->m_isDestroying = true; // objects that are deleted with it add and release references to it
  delete this;
}

void KvDbDatabaseImpl::sayGoodbye(KvDbDatabase* database) {
  const auto tell = [](auto notice) {
    try {
      notice();
    } catch (...) { // exceptions must not stop the destruction
    }
  };
  tell([&] {
    const KvSmartPtr<KvRxEventImpl> events = getImpl(database)->isHidden() ? nullptr : kvrxEvent();
    if (!events.isNull()) events->fire_databaseToBeDestroyed(database);
  });
  tell([&] { KvDbDatabaseReactors::fire_goodbye(database); });
  tell([&] { KvDbObjectImpl::fire_goodbye(database); });
}

// --- objects

KvDbHandle KvDbDatabaseState::getNextAvailableHandle() const {
  constexpr KvUInt64 topBit = KvUInt64(1) << 63; // like the handle tree: a damaged seed must not use up the range
  const KvDbHandle next = handleTree().nextHandle();
  KvDbHandle handle = m_HANDSEED < topBit ? std::max<KvUInt64>(m_HANDSEED, next) : KvUInt64(next);
  while (handleTree().getObjectId(handle)) ++handle;
  return handle;
}

KvDbHandle KvDbDatabase::handseed() const { return m_pDatabaseImpl->getNextAvailableHandle(); }
long KvDbDatabase::approxNumObjects() const { return static_cast<long>(m_pDatabaseImpl->handleTree().numObjects()); }

KvDbObjectId KvDbDatabase::addKvDbObject(KvDbObject* object, const KvDbObjectId& ownerId, KvDbHandle handle) {
  if (!object) return KvDbObjectId();
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!kvdbCanJoin(object, this)) throw KvError(eDifferentDatabase);
  if (impl->isDBRO()) return KvDbObjectId();
  if (!object->isA())
    throw KvError(eNotInitialized).attachPreviousError(KvError(L"rxInit has not been called for the object's class"));
  object->assertWriteEnabled(false, false);
  const KvDbDatabasePtr kept(this);
  KvObjectContainer* list = kvdbContainerOf(impl);
  if (list) list->checkJoining(this);
  const KvDbObjectPtr changed = list ? list->announceJoining() : nullptr;
  kvDbTrackClass(this, object);
  if (handle.isNull()) handle = m_pDatabaseImpl->getNextAvailableHandle();
  KvDbStubExt* pRec = static_cast<KvDbStubExt*>(m_pDatabaseImpl->handleTree().createObjectId(this, handle));
  KV_ASSERT(pRec);
  if (!pRec) return KvDbObjectId();
  if (pRec->getObjectPtr() || pRec->flags(kObjectLoading)) throw KvError(eDuplicateKey);
  impl->nameXDataAppsFor(this);

  pRec->bindObject(object);
  impl->setOwnerId(ownerId);
  if (!m_pDatabaseImpl->isDatabaseLoading() || originalFileVersion() > KvDb::vAC12)
    pRec->setFlags(kComposedMark, kComposedMark);
  try {
    if (KvDbObjectImpl::beginForcedUndoRecord(object, KvDbObject::desc(), KvDbObjectImpl::kUndoAppended))
      impl->setTransSavedIn(numActiveTransactions()); // undo removes it; no image of it is needed at this level
  } catch (...) {                                     // the object stays as it was
    impl->m_id.setNull();
    pRec->setObject(nullptr);
    KvFirstException ignored; // memory may be short
    ignored.attempt([&] { impl->setDatabase(nullptr); });
    ignored.attempt([&] { impl->nameXDataAppsFor(nullptr); });
    throw;
  }
  object->setOwnerId(ownerId);
  if (impl->hasExtras() && impl->isDBRO()) impl->joinWithExtension();
  if (list && impl->isDBRO()) list->makeDBROList();
  if (impl->hasExtras() && impl->isDBRO()) KvDbObjectImpl::makeDBROFieldDictionary(object);
  if (impl->hasExtras()) impl->replaceIdsOfFormerDrawings();
  if (impl->isDBRO()) impl->extensionAttached(object);
  return KvDbObjectId(pRec);
}

KvDbObjectId KvDbDatabase::getKvDbObjectId(const KvDbHandle& handle, bool createIfNotFound, KvUInt32) {
  if (handle.isNull()) {
    if (createIfNotFound) throw KvError(eInvalidInput);
    return KvDbObjectId();
  }
  KvHandleTree& tree = m_pDatabaseImpl->handleTree();
  return createIfNotFound ? tree.createObjectId(this, handle) : tree.getObjectId(handle);
}

void KvDbDatabaseState::startPaging() { static_cast<KvDbDatabaseImpl*>(this)->initializePaging(); }
void KvDbDatabaseState::queueClosed(const KvDbObjectId& id) {
  try {
    static_cast<KvDbDatabaseImpl*>(this)->enqueuePagingOnClose(id);
  } catch (...) { // out of memory: the object stays there until it closes again
  }
}

// --- origin

KvDbHostAppServices* KvDbDatabase::appServices() const {
  return m_pDatabaseImpl->isMTLoading() && KvDbWorkerReading::refuse() ? nullptr : m_pDatabaseImpl->m_pAppServices;
}
KvDbAuditInfo* KvDbDatabase::auditInfo() const { return m_pDatabaseImpl->recoverInfo(); }
KvString KvDbDatabase::classDxfName(const KvRxClass* cls) const { return cls->dxfName(); }
