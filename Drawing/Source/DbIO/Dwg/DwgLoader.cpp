#include "DwgLoader.h"

#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbDwgClassMap.h"
#include "DbDictionary.h"
#include "DbHeaderFiler.h"
#include "DbHostAppServices.h"
#include "DbObjectIterator.h"
#include "DbSymbolTable.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbRoot/KvHandleTree.h"
#include "DwgInfoSections.h"
#include "DwgPages.h"
#include "DwgRecovery.h"
#include "KvLargePages.h"
#include "ObjLoadResolver.h"
#include "Tables/DbDrawingTables.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Files/DbFileFacts.h"
#include "Paging/DbPager.h"

namespace {
constexpr KvUInt64 kAnyHandle = ~KvUInt64(0);

// This may be another object than the one that was read: composing can replace or erase it.
KvDbObjectPtr objectOf(const KvDbObjectId& id) { return static_cast<KvDbObject*>(id->getObjectPtr()); }
} // namespace

KvDwgLoader::KvDwgLoader() : KvDrawingLoader(KvDb::kDwg) {}
KvDwgLoader::~KvDwgLoader() = default;

// --- the sections ahead of the objects

void KvDwgLoader::readHeader() {
  KvDwgContainer::DamageReport report;
  if (getAuditInfo()) {
    report = [this](const KvError& damage) { damaged(damage); };
    m_pRecovery = std::make_unique<KvDwgRecovery>(*this);
  }
  m_pContainer = KvDwgContainer::open(m_pStream, report);
  const KvDwgFileHead& head = m_pContainer->head();
  setFileVersion(head.version, head.maintenance);
  KvDbFileFacts::of(database()).savedByVersion = KvDb::DwgVersion(head.writerVersion);
  KvDbFileFacts::of(database()).savedByMaintRelease = KvDb::MaintReleaseVer(head.writerMaintenance);
  KvDbDrawingSettings::of(database()).setDWGCODEPAGE(kvCodePageForFiles(head.codePage));

  readMarkedSection(KvDwgSection::kClasses, kDwgClassesMark, L"classes", [this](KvDwgByteSpan content) {
    KvDwgFileReader reader(*this, kAnyHandle);
    reader.openSection(content);
    loadClasses(reader, reader.length());
    return true;
  });
  m_hasVariables = readMarkedSection(KvDwgSection::kHeader, kDwgHeaderMark, L"header variables",
                                     std::bind_front(&KvDwgLoader::readVariables, this));
  kvDwgReadInfoSections(*m_pContainer, database(), [this](const KvError& damage) { dispensable(damage); });
  if (!m_hasVariables) m_pRecovery->resetVariables();
}

bool KvDwgLoader::readMarkedSection(KvDwgSection section, const KvDwgMark& mark, const KvString& name,
                                    const std::function<bool(KvDwgByteSpan)>& read) {
  const KvDwgBytes bytes = m_pContainer->whole(section);
  const std::optional<KvDwgMarkedSection> marked = KvDwgMarkedSection::of(bytes, mark);
  const bool isSound = marked && marked->hasRightCrc;
  if (!isSound) damaged(KvError_DwgDamaged(name + (marked ? L" have a wrong CRC" : L" are cut off")));
  const auto fits = [&](KvDwgByteSpan content) {
    try {
      return read(content);
    } catch (const KvError_DwgObjectImproperlyRead&) {
      return false;
    }
  };
  if (marked && fits(marked->content)) return true;
  if (!isSound) {
    const std::optional<KvDwgByteSpan> content = KvDwgMarkedSection::betweenMarks(bytes, mark);
    return content && fits(*content);
  }
  damaged(KvError_DwgDamaged(name + L" do not fit"));
  return false;
}

// Data, texts and references must end with the section, except for the block of check values and the last bits.
bool KvDwgLoader::readVariables(KvDwgByteSpan content) {
  constexpr KvUInt64 kMostLeftOver = 4 * 18 + 2 * 34 + 1 + 7;
  const KvDbHeaderFiler own, *filer = database()->appServices() ? database()->appServices()->headerFiler() : &own;
  KvDwgFileReader reader(*this, kAnyHandle);
  reader.openSection(content);
  KvDbHeaderLoadInfo info;
  if (filer->dwgInFields(database(), reader, info) != eOk) return false;
  const KvDwgStream& last = reader.references();
  return (&last == &reader || reader.isEof()) && !reader.hasTextsLeft() && last.length() - last.tell() <= kMostLeftOver;
}

void KvDwgLoader::loadPreviewImg(KvThumbnailImage* image) {
  kvDwgTakePreview((m_pContainer ? m_pContainer.get() : KvDwgContainer::open(m_pStream).get())->preview(), *image);
}

KvSupportedHeaderVariables KvDwgLoader::headerCapacity() const { return kvdbDwgHeaderCapacity(getDwgVer()); }

// --- all objects

void KvDwgLoader::readObjects() {
  kvDwgKeepUnreadSections(*m_pContainer, database());
  renewBudget();
  m_pRecovery ? m_pRecovery->recoverStructure() : leaveOnDisk(m_pContainer->objectMap());
  KvDbFileFacts::of(database()).lastHandleOfFile = m_lastHandle;
  listRoots();
  implOf<KvDbBlockTableImpl>(KvDbBlockTablePtr(database()->getBlockTableId().safeOpenObject()))
      ->claimBlocks(getAuditInfo());
  m_paperSpace = database()->getPaperSpaceId();
  if (isPartiallyOpened()) return;
  readAllOwned();
  closeFile();
}

int KvDwgLoader::threadsFor(size_t objects) const {
  constexpr KvUInt64 kMostGrowth = 16; // each thread unpacks objects for itself, which could take gigabytes
  const KvDbHostAppServices* host = database()->appServices();
  const bool isPossible = !isPartiallyOpened() && !getAuditInfo() && host && host->getMtMode() != 0 &&
                          m_pContainer->size(KvDwgSection::kObjects) <= kMostGrowth * m_pStream->length();
  const KvDwgThreading& threading = KvDwgThreading::current();
  return isPossible && objects >= threading.minObjects ? static_cast<int>(threading.threads) : 1;
}

void KvDwgLoader::leaveOnDisk(const KvDwgObjectMap& map) {
  pmSetLimit(static_cast<int>(map.size()));
  if (const int threads = threadsFor(map.size()); threads > 1) setUseMTEngine(threads);
  const auto newResolver = useMTEngine() ? KvObjMTLoadResolver::createObject : KvObjLoadResolver::createObject;
  KvHandleTree::Filling ids(KvDbDatabaseState::getImpl(database())->handleTree());
  for (const auto& [handle, place] : map) { // new objects get handles above all existing ids
    const KvDbObjectId id = ids.createObjectId(database(), handle);
    if (id.isNull()) throw std::bad_alloc(); // the factory of the application has returned none
    if (id.isValid()) throw KvError_WithId(eDuplicateKey, id, KvString());
    id->setObject(newResolver(id, place));
    id->setFlags(kObjectLeftOnDisk, kObjectLeftOnDisk);
    m_lastHandle = handle;
  }
}

void KvDwgLoader::listRoots() {
  const auto list = [this](const KvDbObjectId& id, const KvRxClass* cls, bool isNeeded) {
    const KvDbObjectPtr object = id.openObject();
    if (!object.isNull() && object->isKindOf(cls)) return addReference(id, KvDb::kHardOwnershipRef);
    if (isNeeded && !getAuditInfo()) throw KvError_DwgDamaged(cls->name() + L" is missing");
  };
  KvDbDrawingTables& tables = KvDbDrawingTables::of(database());
  for (const KvDbDrawingTables::Slot& slot : tables.slots())
    if (slot.cls) list(*slot.id, slot.cls, slot.id != &tables.vxTableId());
  list(database()->getNamedObjectsDictionaryId(), KvDbDictionary::desc(), true);
}

// Reads what workers need of other objects: registered applications, and blocks, which list their entities. This is
// also done for a single thread, so that the order in which objects are read does not depend on the number of threads.
void KvDwgLoader::readForWorkers() {
  const auto read = [](const KvDbObjectId& id) {
    if (id.objectLeftOnDisk()) id->readObject();
  };
  for (const KvDbObjectId& id : KvDbSymbolTablePtr(database()->getRegAppTableId().safeOpenObject())->ids()) read(id);
  const KvDbObjectId spaces[] = {database()->getModelSpaceId(), m_paperSpace}; // the file lists them last
  for (const KvDbObjectId& id : KvDbSymbolTablePtr(database()->getBlockTableId().safeOpenObject())->ids())
    if (std::ranges::find(spaces, id) == std::end(spaces)) read(id);
  for (const KvDbObjectId& id : spaces) read(id);
  database()->getLinetypeContinuousId(); // the drawing remembers it, so that no worker searches the table
}

// Reads all objects that have an owner and discards the others.
void KvDwgLoader::readAllOwned() {
  if (!getAuditInfo()) readForWorkers();
  if (useMTEngine()) readWithThreads(nullptr, nullptr);
  // The rest of a partially opened drawing can be read again after an error, which needs the list of readListedObjects.
  useMTEngine() && !isPartiallyOpened() ? adoptListedObjects() : readListedObjects();
  if (m_pRecovery) m_pRecovery->placeOrphans();
  // In this order, damage is reported alike for any number of threads.
  std::ranges::sort(m_owners, {}, [](const KvDbObjectId& id) { return KvUInt64(id.getNonForwardedHandle()); });
  checkOwners(m_owners);
  if (m_pRecovery) m_pRecovery->reportLeftOut();
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (!KvObjLoadResolver::ofUnread(id)) continue;
    m_hasDroppedReferences |= id->flags(kReferencedOnDisk) != 0;
    id->setFlags(kErasedPermanently, kErasedPermanently | kObjectLeftOnDisk);
    id->setObject(nullptr);
  }
  if (m_pRecovery) m_pRecovery->reportOrphans();
}

// Unloaded objects are read from a copy of the file, since the application may overwrite it.
void KvDwgLoader::closeFile() {
  noteFile();
  m_readers.clear();
  m_pRecovery.reset();
  KvDbDrawingPages& pages = KvDbDrawingPages::of(database());
  try {
    m_pContainer = pages.needsFile() ? m_pContainer->copyInMemory() : nullptr;
  } catch (...) { // another program may have changed the file
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next())
      if (KvDbObjectId(it.getCurrentObjectId()).objectLeftOnDisk()) throw;
    m_pContainer.reset(); // all objects are in memory, and stay there
  }
  m_hasReadAll = true;
  if (!m_pContainer) return;
  m_pStream.release();
  pages.keepLoader(this);
  clearMarksOfLoading(database());
}

void KvDwgLoader::noteFile() {
  const KvDwgMaps* maps = getDwgVer() == KvDb::kDHL_CURRENT && !getAuditInfo() ? m_pContainer->maps() : nullptr;
  if (!maps) return;
  const KvUInt64 records = m_pContainer->size(KvDwgSection::kObjects);
  const KvUInt64 used = std::min<KvUInt64>(m_bytesRead + sizeof kDwgObjectsLead, records);
  KvDbFileFacts::of(database()).savedFile = {maps->head,     maps->fileSize,   maps->gaps(),           records,
                                             records - used, m_lastHandle + 1, m_hasDroppedReferences, {}};
}

void KvDwgLoader::endDbLoading() {
  if (KvDbDatabaseState::getImpl(database())->isDatabaseLoading() && (isPartiallyOpened() || !m_hasReadAll))
    throw KvError(eNotApplicable); // called while an object is being read
  if (m_hasReadAll) return;
  const KvScopedValue all(m_readsAll, true);
  renewBudget();
  readLater([this] {
    readListedObjects();
    composeAgainLater();
    composeWaiting(); // this may still open objects without an owner
    readAllOwned();
  });
  closeFile();
}

// --- one object

KvDbObjectPtr KvDwgLoader::loadObjectAt(KvUInt64 offset) {
  if (!m_pContainer || (offset >= m_pContainer->size(KvDwgSection::kObjects) && !m_pRecovery))
    throw KvError(eOutOfRange);
  const auto place = static_cast<KvUInt32>(offset);
  if (!KvDbDatabaseState::getImpl(database())->isDatabaseLoading()) {
    renewBudget();
    KvDbObjectId id;
    readLater([&] { id = readRecord(place); });
    return objectOf(id);
  }
  try {
    return objectOf(readRecord(place));
  } catch (const KvError& error) {
    if (!getAuditInfo()) throw;
    m_pRecovery ? m_pRecovery->reportUnreadable(error, place) : damaged(error);
    return nullptr;
  }
}

KvResult KvDwgLoader::loadObject(KvDbObjectPtr& object, const KvRxObject* resolver, int thread) {
  auto* shared = const_cast<KvObjMTLoadResolver*>(dynamic_cast<const KvObjMTLoadResolver*>(resolver));
  if (thread >= 0) return shared && m_pWorkers.get() ? m_pWorkers->readObject(*shared, thread) : eNotApplicable;
  if (shared && shared->read) {
    const KvDbObjectId id = shared->id();
    if (KvDbDatabaseState::getImpl(database())->isDatabaseLoading())
      adopt(*shared);
    else
      readLater([&] { adopt(*shared); });
    object = objectOf(id);
    return eOk;
  }
  const auto* own = dynamic_cast<const KvObjLoadResolver*>(resolver);
  if (!own) return eNotApplicable;
  const KvScopedValue again(m_placeReadAgain, own->restoresMore() ? own->offset() : 0);
  object = loadObjectAt(own->offset());
  return eOk;
}

std::optional<KvDwgRecordHead> KvDwgLoader::headAt(KvUInt32 place) {
  return m_pContainer->recordHeadAt(place, getDwgVer());
}

// In a sound file, file records do not overlap. In a damaged one, each of a million records could claim the whole file,
// and checking all of them would take too long.
void KvDwgLoader::renewBudget() { m_budget = (1u << 30) + 4 * KvUInt64(m_pContainer->size(KvDwgSection::kObjects)); }

std::optional<KvDwgByteSpan> KvDwgLoader::recordAt(KvUInt32 place, const KvDwgRecordHead& head) {
  if (head.length() > KvDwgRecordHead::kShortRecord) {
    if (head.length() > m_budget) return {};
    m_budget -= head.length();
  }
  const KvDwgByteSpan record = m_pContainer->read(KvDwgSection::kObjects, place, head.length());
  return kvDwgEndsWithCrc(record) ? std::optional(record) : std::nullopt;
}

KvDbObjectId KvDwgLoader::readRecord(KvUInt32 place) {
  constexpr size_t kDeepest = 100;
  const auto refuse = [place](const KvChar* fault) {
    throw KvError_DwgDamaged(KvString().format(L"the record at %u %ls", place, fault));
  };
  const std::optional<KvDwgRecordHead> head = headAt(place);
  if (!head) refuse(L"cannot be read");
  const std::optional<KvDwgByteSpan> record = recordAt(place, *head);
  if (!record) refuse(L"has a wrong CRC");
  const KvDbObjectId id = database()->getKvDbObjectId(head->handle);
  if (id.isNull() || !id->flags(kObjectLoading) || id->getObjectPtr()) refuse(L"has another handle");
  if (m_depth == kDeepest) refuse(L"is nested too deeply");

  if (m_depth == m_readers.size()) m_readers.push_back(std::make_unique<KvDwgFileReader>(*this, m_lastHandle));
  KvDwgFileReader& reader = *m_readers[m_depth];
  const KvScopedValue deeper(m_depth, m_depth + 1);
  reader.openRecord(*head, *record);
  fill(createObject(head->type), id, reader, {place, head->length(), head->type});
  return id;
}

KvDbObjectPtr KvDwgLoader::createObject(KvUInt16 type) const {
  KvDbObjectPtr object = KvDbObject::cast(getObjectClass(type).create());
  if (object.isNull() || (type >= kNumDwgTypes && object->isKindOf(KvDbDatabase::desc())))
    throw KvError(eUnknownObjectType);
  return object;
}

// Returns true if the object may be removed from memory and read again. Blocks and layouts are excluded, since their
// lists are completed after reading, layers, since the file does not say whether they are in use, and entities up to
// AC1015, since the links to their neighbours have been used.
bool KvDwgLoader::canBeReadAgain(const KvDbObject* object) const {
  if (!isPartiallyOpened() || m_readsAll) return false;
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  return !impl->entContainer() && !object->isKindOf(KvDbLayout::desc()) &&
         !object->isKindOf(KvDbLayerTableRecord::desc()) && !(impl->isEntity() && getDwgVer() <= KvDb::vAC15);
}

// Returns true if the file record contains exactly what the object would write. After a full load, only objects count
// that composing cannot change.
bool KvDwgLoader::equalsFileRecord(const KvDbObject* object) const {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (impl->objectId()->flags(kObjectModified)) return false; // a value was repaired
  return canBeReadAgain(object) ||
         (getDwgVer() == KvDb::kDHL_CURRENT && impl->isSavedAsItIs(object, KvDb::kDwg, getDwgVer()));
}

KvUInt32 KvDwgLoader::flagsAfterReading(const KvDbObject* object) const {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const bool isComplete = impl->isEntity() && kvdbEntityImplOf(object)->colorId().isNull() && !impl->hasRefs() &&
                          !isPartiallyOpened() && !getAuditInfo() &&
                          !KvDbDatabaseState::getImpl(database())->isPaging() &&
                          impl->isSavedAsItIs(object, KvDb::kDwg, getDwgVer());
  return (equalsFileRecord(object) ? KvUInt32(kObjectSameOnDisk) : 0u) | (isComplete ? KvUInt32(kComposedMark) : 0u);
}

// The object is closed without notifications, also if reading it throws.
void KvDwgLoader::fill(KvDbObject* object, const KvDbObjectId& id, KvDwgFileReader& reader, FileRecord record) {
  const struct Closing {
    KvDbObject* object;
    ~Closing() { markClosed(object); }
  } closing{object};
  // Entities of the file that lie in the paper space belong to the paper space of the file, which may no longer be the
  // current one.
  std::optional<KvScopedValue<KvDbObjectId>> sheetOfTheFile;
  if (isPartiallyOpened() && !m_paperSpace.isNull() && KvDbSystemInternals::getImpl(object)->isEntity())
    sheetOfTheFile.emplace(KvDbDrawingSpaces::of(database()).paperSpaceId, m_paperSpace);
  KvDbSystemInternals::getImpl(object)->setBeingRead();
  id->bindObject(object);
  const KvResult result = reader.readObject(object, record.type);
  if (result != eOk && result != eWasErased) throw KvError_WithId(result, id, object->isA()->name());
  record.wasErased = result == eWasErased;
  noteRead(object, id, record);
}

void KvDwgLoader::noteRead(KvDbObject* object, const KvDbObjectId& id, const FileRecord& record) {
  if (!record.wasErased && record.type >= kNumDwgTypes) kvDbTrackClass(database(), object);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  impl->setOpenMode(KvDb::kNotOpen); // until then, reading counts as a modification
  impl->setOpenMode(KvDb::kForRead);
  const KvUInt32 flags = record.wasErased ? KvUInt32(kErased) : flagsAfterReading(object);
  id->setFlags(flags, flags | kObjectLoading);
  if (KvDbDatabaseState::getImpl(database())->isPaging())
    KvDbDrawingPages::of(database()).attachUnloadingData(id, record.place);
  if (!(flags & kComposedMark)) composeLater(id);
  if (record.place != m_placeReadAgain) noteRecord(id, record.length);
}

void KvDwgLoader::noteRecord(const KvDbObjectId& id, KvUInt32 length) {
  m_bytesRead += length;
  if (const KvDbObjectId owner = id->ownerId(); m_owners.empty() || m_owners.back() != owner) m_owners.push_back(owner);
  pmMeterProgress();
}

// --- several threads

// The resolvers hold what the workers have read until this thread needs it.
KvSmartPtr<KvApcAtom> KvDwgLoader::beginMTLoading(int threads, KvDbObjectIterator* objects, KvMTLoadReactor* reactor) {
  if (!m_pContainer || getAuditInfo()) return nullptr;
  std::vector<KvDbObjectId> ids;
  ids.reserve(KvDbDatabaseState::getImpl(database())->handleTree().numObjects());
  kvrxPreferLargePages(ids.data(), ids.capacity() * sizeof(KvDbObjectId));
  const auto add = [&](const KvDbObjectId& id) {
    if (isPartiallyOpened())
      if (const KvObjLoadResolver* resolver = KvObjLoadResolver::ofUnread(id))
        id->setObject(KvObjMTLoadResolver::createObject(id, resolver->offset()));
    ids.push_back(id);
  };
  if (objects)
    for (; !objects->done(); objects->step()) add(objects->objectId());
  else
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next())
      add(it.getCurrentObjectId());
  m_pWorkers =
      KvRxObjectImpl<KvDwgWorkers>::createObject(*this, *m_pContainer, m_lastHandle, threads, std::move(ids), reactor);
  if (isPartiallyOpened()) m_sheetOfTheFile.emplace(KvDbDrawingSpaces::of(database()).paperSpaceId, m_paperSpace);
  KvDbObjectIdRefList listed = std::exchange(getIdList(), {});
  database()->setMultiThreadedMode(KvDb::kMTLoading);
  setMTMode(true);
  getIdList() = std::move(listed);
  return KvSmartPtr<KvApcAtom>(m_pWorkers.get());
}

void KvDwgLoader::endMTLoading() {
  if (!isMTMode()) return;
  database()->setMultiThreadedMode(KvDb::kSTMode);
  setMTMode(false);
  m_sheetOfTheFile.reset();
  const KvSmartPtr<KvDwgWorkers> workers = std::exchange(m_pWorkers, {});
  for (const KvDwgWorkers::Stored& stored : workers->stored()) {
    m_bytesRead += stored.bytes;
    m_owners.insert(m_owners.end(), stored.owners.begin(), stored.owners.end());
    for (size_t i = 0; i < stored.objects; ++i) pmMeterProgress();
  }
}

// Like readListedObjects, but does not ask the resolvers for objects that the workers have read. The other threads have
// nothing to do meanwhile. Most of the time would go into waiting for memory that other processors have written, so it
// is prefetched.
void KvDwgLoader::adoptListedObjects() {
  constexpr size_t kResolvers = 16, kObjects = 8; // how far ahead they are prefetched
  std::deque<KvDbObjectId> next;
  for (;; next.pop_front()) {
    while (next.size() <= kResolvers && !getIdList().isEmpty())
      if (const KvDbObjectId id = getIdList().next(); id.objectLeftOnDisk()) {
        next.push_back(id);
        __builtin_prefetch(id->getObjectPtr(), 1);
      }
    if (next.empty()) return;
    if (next.size() > kObjects)
      if (const KvObjMTLoadResolver* resolver = KvDwgWorkers::resolverOf(next[kObjects]); resolver && resolver->read)
        __builtin_prefetch(resolver->read->object.get(), 1);

    const KvDbObjectId id = next.front();
    if (KvObjMTLoadResolver* resolver = KvDwgWorkers::resolverOf(id); resolver && resolver->read) {
      id->setFlags(kObjectLoading, kObjectLoading | kObjectLeftOnDisk);
      adopt(*resolver);
    } else if (id.objectLeftOnDisk()) {
      id->readObject();
    }
  }
}

// Does what readRecord does after reading. The resolver may end with it.
void KvDwgLoader::adopt(KvObjMTLoadResolver& resolver) {
  KvObjMTLoadResolver::Read read = std::move(*std::exchange(resolver.read, nullptr));
  const KvDbObjectId id = resolver.id();
  const KvUInt32 place = resolver.offset();
  KvDbObject* const object = read.object;
  const bool isComplete = read.flags & kComposedMark;
  isComplete ? id->setObject(object) : id->bindObject(object);
  id->setOwnerId(read.owner);
  for (const auto& [to, kind] : read.references) addReference(to, kind);
  if (isComplete) {
    id->setFlags(read.flags, read.flags | kObjectLoading | kErasedMask);
    noteRecord(id, read.length);
  } else {
    KvDbSystemInternals::getImpl(object)->endMTLoading(object, KvDb::kDwg, getDwgVer());
    noteRead(object, id, {place, read.length, read.type, read.flags == kErased});
    markClosed(object);
  }
  KvDbObjectImpl::releaseClosed(read.object);
}
