// Loading the remaining objects of a file on the calling thread, and starting the threads of a parallel load.
#include "Classes/DbDrawingClasses.h"
#include "Classes/RxClassesDictionaryImpl.h"
#include "DbClassList.h"
#include "Database/DbDatabaseImpl.h"
#include "DbSymbolTable.h"
#include "KvRxDynamicLinker.h"
#include "KvRxThreadPool.h"
#include "ObjLoadResolver.h"
#include <utility>

// Reading an object adds the objects that it owns to the list. An object that cannot be read remains in the list.
static void readNext(KvDbObjectIdRefList& list) {
  KvDb::ReferenceType type;
  const KvDbObjectId id = list.next(&type);
  // An object may have been read since it was listed, for example through another reference; its
  // id then just leaves the list.
  if (!KvObjLoadResolver::ofUnread(id)) return;
  try {
    id->readObject();
  } catch (...) {
    list.append(id, type);
    throw;
  }
}

// Reading can make the list longer, so the loop tests it anew each time instead of going through a
// fixed number of ids.
void KvDbFilerController::readListedObjects() {
  while (!m_idList.isEmpty()) readNext(m_idList);
}

// Reads just as many objects as it takes until one of them turns out to own this object. The owner
// can still be null afterwards if the list runs out.
void KvDbFilerController::findOwner(const KvDbObjectId& id) {
  while (!id.isNull() && id->ownerId().isNull() && !m_idList.isEmpty()) readNext(m_idList);
}

namespace {

// Keeps the table of registered applications and its records open for all threads.
class PinnedApplications {
public:
  void pin(const KvDbObjectId& tableId) {
    const KvDbSymbolTablePtr table = tableId.safeOpenObject();
    pinOne(tableId);
    for (const KvDbObjectId& id : table->ids()) pinOne(id);
  }
  ~PinnedApplications() {
    for (const KvDbObjectId& id : m_pinned)
      if (id->flags(kHoldsReference)) id->releaseObjectRef();
  }

private:
  void pinOne(const KvDbObjectId& id) {
    const KvDbObjectPtr open = id.safeOpenObject();
    // The id is noted before the reference is taken, so that a failure to extend the vector leaves
    // no reference behind.
    m_pinned.push_back(id);
    if (!id->flags(kHoldsReference)) id->holdObjectRef();
  }
  std::vector<KvDbObjectId> m_pinned;
};

// Gives each thread the same work object with its own number from 0 to threads - 1, and waits for
// all of them. endMTLoading follows in every case, also if there is no work or an exception passes
// through.
void runWorkers(KvDbFilerController& loader, KvDbObjectIterator* objects, KvMTLoadReactor* reactor) {
  const int threads = loader.numThreads();
  try {
    if (const KvSmartPtr<KvApcAtom> work = loader.beginMTLoading(threads, objects, reactor); !work.isNull()) {
      const KvSmartPtr<KvRxThreadPoolService> pool = kvrxDynamicLinker()->loadModule(L"ThreadPool", false);
      const KvSmartPtr<KvApcQueue> queue = pool->newMTQueue(1, static_cast<unsigned>(threads), 1);
      for (int i = 0; i < threads; ++i) queue->addEntryPoint(work, i);
      queue->wait();
    }
  } catch (...) {
    loader.endMTLoading();
    throw;
  }
  loader.endMTLoading();
}

} // namespace

// The table of class flags and the pinned applications must be ready before the threads start.
// Proxies are converted after the threads have finished, while the applications are still pinned.
void KvDbFilerController::readWithThreads(KvDbObjectIterator* objects, KvMTLoadReactor* reactor) {
  readClassMtAwareness();
  PinnedApplications applications;
  applications.pin(database()->getRegAppTableId());
  runWorkers(*this, objects, reactor);
  for (const KvDbObjectId& id : std::exchange(m_mtProxyRefs, {}))
    (void)turnToOriginalObject(id.safeOpenObject(KvDb::kForWrite)); // it stays a proxy if its class cannot read it
}

// Objects to which many others refer are read first, on the calling thread. What the threads leave
// in the list is read here too; without the parallel engine, that is the whole list. The default
// objects are audited last, when reading is over.
void KvDbFilerController::loadDrawingMT(KvDbObjectIterator* objects, KvMTLoadReactor* reactor) {
  if (useMTEngine()) {
    const KvDbDatabase* drawing = database();
    for (const KvDbObjectId& shared :
         {drawing->getLayerZeroId(), drawing->getModelSpaceId(), drawing->getLinetypeByBlockId(),
          drawing->getLinetypeByLayerId(), drawing->getLinetypeContinuousId(), drawing->getTextStyleTableId()})
      if (shared.objectLeftOnDisk()) shared->readObject();
    readWithThreads(objects, reactor);
  }
  readListedObjects();
  if (!isPartiallyOpened()) pmStop();
  KvDbDatabaseImpl::getImpl(database())->auditDefaultObjects(getAuditInfo(), true);
}

namespace {
constexpr KvUInt32 kFirstListedType = KvRxClassesDictionaryImpl::kFirstNumber;

bool isMtAware(const KvRxClass* cls) {
  constexpr KvUInt32 kLoadsOnThreads = 0x80;
  return cls && cls->customFlags() & kLoadsOnThreads;
}
} // namespace

// Looks up each listed class by name once and stores the answer at its type number minus
// kFirstListedType. A class that is not registered gets false.
void KvDbFilerController::readClassMtAwareness() {
  const KvDbDrawingClasses& classes = KvDbDrawingClasses::of(database());
  m_classMtAware.assign(classes.classCount(), false);
  for (KvUInt32 i = 0; i < classes.classCount(); ++i)
    if (const KvRxClass* listed = classes.classAt(static_cast<int>(kFirstListedType + i)))
      m_classMtAware[i] = isMtAware(kvdbClassByName(listed->name()));
}

// Types below kFirstListedType have fixed classes and are asked directly. For the others,
// kFirstListedType + 2 leads to element 2. A number beyond the list gives false, so its objects
// are not treated as ready for threads.
bool KvDbFilerController::isClassMTAware(KvUInt16 type) const {
  if (type < kFirstListedType) return isMtAware(&getObjectClass(type));
  if (type - kFirstListedType < m_classMtAware.size()) return m_classMtAware[type - kFirstListedType];
  KV_FAIL_ONCE();
  return false;
}
