// KvDbFilerController, except the end of the input and the access to the file module, which are in Files/.
#include "DbFilerController.h"

#include "Module/ClassTable.h"
#include "Classes/DbDrawingClasses.h"
#include "DbClassList.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbDwgClassMap.h"
#include "DbHostAppServices.h"
#include "DbRoot/KvHandleTree.h"
#include "Host/HostReports.h"
#include "KvRxThreadPool.h"
#include "KvStreamBuf.h"
#include "ProxyClass.h"
#include <algorithm>
#include <climits>

KV_DEFINE_ABSTRACT_CLASS(KvDbFilerController, KvRxObject);

KvDbFilerController::KvDbFilerController() = default;

// An exception that left a destructor would terminate the program, so it is swallowed here, and
// the marks are cleared even if the meter fails.
KvDbFilerController::~KvDbFilerController() {
  try {
    pmStop();
  } catch (...) { // thrown by the application's progress meter
  }
  clearMarksOfLoading(m_pDatabase);
}

// Finds the controller that startDbLoading() registered. The result is null for a null database.
KvDbFilerController* KvDbFilerController::of(const KvDbDatabase* database) {
  return database ? KvDbDatabaseState::getImpl(database)->filerController() : nullptr;
}

KvDb::DwgVersion KvDbFilerController::getDwgVer(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = m_maintVersion;
  return m_dwgVersion;
}

// --- object references

void KvDbObjectIdRefList::append(const KvDbObjectId& id, KvDb::ReferenceType type) {
  KV_ASSERT(!id.isErased());
  m_entries.emplace_back(id, type);
}

// Takes entries in the order they were appended. The entry is copied before pop_front() destroys
// it. On an empty list the result is a null id and `*type` stays unchanged.
KvDbObjectId KvDbObjectIdRefList::next(KvDb::ReferenceType* type) {
  if (isEmpty()) return KvDbObjectId();
  const auto [id, kind] = m_entries.front();
  m_entries.pop_front();
  if (type) *type = kind;
  return id;
}

// Ignores soft pointers, null ids and ids of other databases. A hard pointer only marks its
// target, while an ownership reference also queues it. kOwnedMark makes sure that an object
// reached twice is queued once. In MT mode the mark is set but nothing is queued here.
void KvDbFilerController::addReference(KvDbObjectId id, KvDb::ReferenceType type) {
  if (type == KvDb::kSoftPointerRef || id.isNull() || id->baseDatabase() != database()) return;
  if (type == KvDb::kHardPointerRef) {
    constexpr KvUInt32 kMarks = kReferencedMark | kReferencedOnDisk;
    // Compares with the full mask because one of the two marks may already be set without the
    // other.
    if (id->flags(kMarks) != kMarks) id->setFlags(kMarks, kMarks);
  } else if (!id.isErased() && !id->flags(kOwnedMark)) {
    if (!m_isMTMode) m_idList.append(id, type);
    id->setFlags(kOwnedMark, kOwnedMark);
  }
}

namespace {
// Clears `marks` of all objects, and kObjectSameOnDisk of those without an owner if `alsoSameOnDisk` is true.
void clearFlags(KvDbDatabase* database, KvUInt32 marks, bool alsoSameOnDisk) {
  if (!database) return;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next()) {
    KvDbStub* stub = it.getCurrentObjectId();
    // The owner mark is read before it is cleared below. Clearing it in an earlier pass would make
    // every object look ownerless and cost it kObjectSameOnDisk.
    const bool isKept = !alsoSameOnDisk || stub->flags(kErasedMask | kOwnedMark | kObjectLeftOnDisk);
    const KvUInt32 flags = marks | (isKept ? 0u : KvUInt32(kObjectSameOnDisk));
    if (stub->flags(flags)) stub->setFlags(0, flags);
  }
}
constexpr KvUInt32 kOwnershipMarks = kOwnedMark | kReferencedMark;
} // namespace

void KvDbFilerController::clearOwnershipCheckFlags(KvDbDatabase* database) {
  clearFlags(database, kOwnershipMarks, false);
}
// Relies on the owner marks still being set, so it has to run before clearOwnershipCheckFlags().
void KvDbFilerController::clearSameOnDiskFlagForNonOwnedObjects(KvDbDatabase* database) {
  clearFlags(database, 0, true);
}
void KvDbFilerController::clearMarksOfLoading(KvDbDatabase* database) { clearFlags(database, kOwnershipMarks, true); }

// --- reading

void KvDbFilerController::openR(KvStreamBuf* stream) { m_pStream = stream; }

// From here on, of() finds this controller through the database. The meter comes from the caller
// and may be null, in which case the pm functions skip it.
void KvDbFilerController::startDbLoading(KvDbDatabase* database, KvDbHostAppProgressMeter* meter) {
  m_pDatabase = database;
  KvDbDatabaseState::getImpl(database)->setFilerController(this);
  KvDbDatabaseState::getImpl(database)->startPaging();
  m_pProgressMeter = meter;
}

KvDbDatabasePtr KvDbFilerController::loadDbHeader(KvDbHostAppServices*) {
  KV_FAIL();
  return nullptr;
}
void KvDbFilerController::loadPreviewImg(KvThumbnailImage*) { KV_FAIL(); }
void KvDbFilerController::getPreviewImg(KvThumbnailImage*) { KV_FAIL(); }
KvResult KvDbFilerController::turnToOriginalObject(KvDbObject*) { throw KvError(eNotApplicable); }

KvDbObjectPtr KvDbFilerController::loadObjectAt(KvUInt64) {
  KV_FAIL();
  throw KvError(eNotImplemented);
}

KvResult KvDbFilerController::loadObject(KvDbObjectPtr&, const KvRxObject*, int) {
  KV_FAIL();
  return eNotHandled;
}

// --- classes

KvRxClass* getClassByName(const KvDbDatabase* database, const KvString& name) {
  return KvDbDrawingClasses::of(database).classAt(name);
}

KvRxClass* KvDbFilerController::getClass(KvUInt16 number) const {
  return KvDbDrawingClasses::of(database()).classAt(number);
}
KvRxClass* KvDbFilerController::getClass(const KvString& name) const { return getClassByName(database(), name); }

// Class number 0 means that the drawing has no class of this name.
KvUInt32 KvDbFilerController::getClassId(const KvRxClass* cls) const {
  if (const KvUInt16 number = KvDbDrawingClasses::of(database()).classId(cls->name())) return number;
  KV_FAIL();
  throw KvError_InvalidKey();
}

// Numbers below kNumDwgTypes have fixed classes, the two proxy items map to the proxy classes, and
// numbers above kObjectItem are looked up in the drawing's own class list. A number in none of
// these ranges leaves `cls` null and ends in eUnknownObjectType.
KvRxClass& KvDbFilerController::getObjectClass(KvUInt16 type) const {
  constexpr KvUInt16 kEarlyColorType = 83; // used by the first files of AC1018
  if (type == 0) throw KvError(eInvalidInput);
  KvDb::MaintReleaseVer release = KvDb::kMReleaseCurrent;
  KvRxClass* cls = nullptr;
  if (type < kNumDwgTypes)
    cls = kvDbDwgClassMap().getDesc(type);
  else if (type == kEarlyColorType && getDwgVer(&release) == KvDb::vAC18 && release == KvDb::kMRelease0)
    cls = kvdbClassByName(L"AcDbColor");
  else if (type == KvProxyClass::kEntityItem || type == KvProxyClass::kObjectItem)
    cls = kvDbDwgClassMap().getDesc(type == KvProxyClass::kEntityItem ? kProxyEntityClass : kProxyObjectClass);
  else if (type > KvProxyClass::kObjectItem)
    cls = getClass(type);
  if (!cls) throw KvError(eUnknownObjectType);
  return *cls;
}

// --- writing

void KvDbFilerController::openW(KvStreamBuf* stream, KvThumbnailImage* thumbnail) {
  m_pStream = stream;
  m_pThumbnail = thumbnail;
}

// openW() must come first, since the stream is checked here and its name is shown in the progress
// text. The version to write is taken from the database.
void KvDbFilerController::startDbSaving(KvDbDatabase* database) {
  m_dwgVersion = database->version(&m_maintVersion);
  KV_ASSERT(!m_pStream.isNull());
  if (m_pStream.isNull()) throw KvError(eNullPointer);
  m_pDatabase = database;
  // Marks left from an earlier pass would make addReference() treat objects as already queued and
  // leave them out.
  clearOwnershipCheckFlags(database);
  startProgressMeter(database, kvdbHostOf(database).formatMessage(msgSaving, m_pStream->fileName()));
}

// --- progress

void KvDbFilerController::startProgressMeter(KvDbDatabase* database, const KvString& text) {
  // A meter that is already set is used again. The object count is capped at INT_MAX because the
  // limit is an int.
  if (!m_pProgressMeter) m_pProgressMeter = kvdbHostOf(database).newProgressMeter();
  pmStart(text);
  pmSetLimit(static_cast<int>(std::min<long>(database->approxNumObjects(), INT_MAX)));
}

// The member is set to null before stop() is called, and the destructor of `borrowed` returns the
// meter to the host even if stop() throws.
void KvDbFilerController::endProgressMeter() {
  const struct Borrowed {
    KvDbBaseHostAppServices& host;
    KvDbHostAppProgressMeter* meter;
    ~Borrowed() {
      if (meter) host.releaseProgressMeter(meter);
    }
  } borrowed{kvdbHostOf(database()), std::exchange(m_pProgressMeter, nullptr)};
  if (borrowed.meter) borrowed.meter->stop();
}

void KvDbFilerController::pmStart(const KvString& text) {
  if (m_pProgressMeter) m_pProgressMeter->start(text);
}
// The count is kept even without a meter. A negative limit is never counted down, so
// pmMeterProgress() then passes on every step.
void KvDbFilerController::pmSetLimit(int steps) {
  m_stepsLeft = steps;
  if (m_pProgressMeter) m_pProgressMeter->setLimit(steps);
}
// Steps beyond the limit are dropped: after a limit of 2, the third call returns without reaching
// the meter. An exception from the meter means cancellation and is stored, so that later calls
// throw it again even if a caller swallowed it.
void KvDbFilerController::pmMeterProgress() {
  throwIfCancelled();
  if (!m_pProgressMeter || m_stepsLeft == 0) return;
  if (m_stepsLeft > 0) --m_stepsLeft;
  try {
    m_pProgressMeter->meterProgress();
  } catch (...) {
    m_cancellation = std::current_exception();
    throw;
  }
}
// Makes up the steps not yet reported. With a limit of 100 and 60 steps done, the meter is called
// 40 more times.
void KvDbFilerController::pmComplete() {
  throwIfCancelled();
  while (m_pProgressMeter && m_stepsLeft > 0) pmMeterProgress();
}
void KvDbFilerController::throwIfCancelled() const {
  if (m_cancellation) std::rethrow_exception(m_cancellation);
}
// Stops the meter but keeps the pointer, unlike endProgressMeter().
void KvDbFilerController::pmStop() {
  if (m_pProgressMeter) m_pProgressMeter->stop();
}

// --- threads

void KvDbFilerController::setUseMTEngine(int threads) {
  // A count of zero or less becomes one thread.
  m_usesMTEngine = true;
  m_numThreads = std::max(threads, 1);
}

// Switching on empties the queue, which addReference() then no longer fills. Switching off keeps
// it, so the ids from addMTPendingReference() remain for next().
void KvDbFilerController::setMTMode(bool on) {
  m_isMTMode = on;
  if (on) m_idList.clear();
  KV_ASSERT(database());
  if (database()) KvDbDatabaseState::getImpl(database())->setMTLoading(on);
}

// The lock is needed because several threads append to the list. Unlike addReference(), this
// neither tests nor sets kOwnedMark, so an id can be queued twice.
void KvDbFilerController::addMTPendingReference(KvDbObjectId id) {
  const KvMutexAutoLock lock(m_idListMutex);
  if (!id.isErased()) m_idList.append(id, KvDb::kSoftOwnershipRef);
}

void KvDbFilerController::addMTProxyReference(KvDbObjectId id) {
  const KvMutexAutoLock lock(m_proxyRefMutex);
  if (!id.isErased()) m_mtProxyRefs.append(id);
}

KvSmartPtr<KvApcAtom> KvDbFilerController::beginMTLoading(int, KvDbObjectIterator*, KvMTLoadReactor*) {
  return nullptr;
}
