#include "DbPager.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbCopyFiler.h"
#include "DbHostAppServices.h"
#include "DbRoot/KvHandleTree.h"
#include "KvFirstException.h"
#include "KvScopedValue.h"
#include "PageResolvers.h"
#include <optional>

namespace {

using MemoryStream = KvStaticRxObject<KvMemoryStreamImpl<KvMemoryStream>>;

bool isLoadedXref(const KvDbObject* object) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object);
  return !block.isNull() && !implOf<KvDbBlockTableRecordImpl>(block)->m_pXrefDatabase.isNull();
}

std::optional<KvUInt64> placeIn(const KvStreamBuf* stream) {
  try {
    return stream->tell();
  } catch (...) {
    return {};
  }
}

} // namespace

// The host's stream may contain more than the page, and reading single values from it would be slow. So a page begins
// with its size, and is copied at once.
struct KvDbPager::Reader {
  struct Filer : KvStaticRxObject<KvDbPageFiler<KvCopyFilerBase<KvDbDwgFiler, KvScratchStream>>> {
    void copy(KvStreamBuf* page) { // if it throws, the next call continues
      // Other pages of the same stream may have been read or written meanwhile. A stream that tells the place in a
      // packed file is only moved if it no longer stands where it stopped.
      if (start && (countsBytes || placeIn(page) != stoppedAt)) {
        const KvUInt64 place = *start + (hasSize ? sizeof left : 0) + stream().tell();
        if (page->tell() != place) page->seek(static_cast<KvInt64>(place), KvDb::kSeekFromStart);
      }
      if (!hasSize) {
        page->getBytes(&left, sizeof left);
        hasSize = true;
        if (start) countsBytes = placeIn(page).value_or(*start + sizeof left) == *start + sizeof left;
      }
      KvUInt8 bytes[2048] = {};
      for (KvUInt32 n; left; left -= n) {
        n = std::min<KvUInt32>(left, sizeof bytes);
        stream().putBytes(bytes, n); // makes room before the bytes leave the page
        stream().seek(-KvInt64(n), KvDb::kSeekFromCurrent);
        page->getBytes(bytes, n);
        stream().putBytes(bytes, n);
      }
    }
    std::optional<KvUInt64> start;     // of the page in the stream; none if the stream cannot tell
    std::optional<KvUInt64> stoppedAt; // what it told after a failure
    KvUInt32 left = 0;
    bool hasSize = false, countsBytes = true;
  } filer;
  KvSmartPtr<KvStreamBuf> page; // the controller may no longer have it
  bool isComplete = false;
};

struct KvDbPager::Writer {
  struct Filer : KvStaticRxObject<KvDbPageFiler<KvCopyFilerBase<KvDbDwgFiler, MemoryStream>>> {
    void begin() {
      rewind();
      stream().truncate();
      wrInt32(0);
    }
    KvStreamBuf* end() {
      const auto size = static_cast<KvInt32>(tell() - sizeof(KvInt32));
      rewind();
      wrInt32(size);
      rewind();
      return &stream();
    }
  } filer;
};

KvDbPager::KvDbPager(KvDbDatabase* database, const KvSmartPtr<KvDbPageController>& controller, int pagingType)
    : m_pDatabase(database), m_pController(controller), m_pagingType(pagingType),
      m_pRoot(KvDbSystemInternals::getImpl(database)->objectId()), m_pWriter(std::make_unique<Writer>()) {
  m_pWriter->filer.setDatabase(database);
  m_pRoot->setData(kPagingData, new Node{m_pRoot, m_pRoot});
}

KvDbPager::~KvDbPager() {
  if (!m_pLoader.isNull()) m_pLoader->clearDatabase();
  while (m_length) dequeue(nodeOf(m_pRoot)->next);
  delete static_cast<Node*>(m_pRoot->getData(kPagingData, true));
}

// --- the queue

KvDbPager::Node* KvDbPager::nodeOf(KvDbStub* id) { return static_cast<Node*>(id->getData(kPagingData)); }

void KvDbPager::enqueue(KvDbStub* id, KvUInt32 offset) {
  const KvDbMTMutexAutoLock lock(this, m_pDatabase);
  if (id == m_pRoot) return;
  Node *node = nodeOf(id), *root = nodeOf(m_pRoot);
  if (node) {
    if (root->previous == id) return;
    unlink(node);
  } else {
    auto made = std::make_unique<Node>();
    id->setData(kPagingData, made.get());
    node = made.release();
    ++m_length;
  }
  if (offset) node->offset = offset;
  node->previous = root->previous;
  node->next = m_pRoot;
  nodeOf(root->previous)->next = id;
  root->previous = id;
}

void KvDbPager::unlink(Node* node) {
  KvDbStub* const id = nodeOf(node->next)->previous;
  if (m_pNext == id) m_pNext = node->next;
  nodeOf(node->previous)->next = node->next;
  nodeOf(node->next)->previous = node->previous;
}

void KvDbPager::dequeue(KvDbStub* id) {
  Node* node = nodeOf(id);
  if (!node) return;
  unlink(node);
  delete static_cast<Node*>(id->getData(kPagingData, true));
  --m_length;
}

// --- out of memory

// Each object is looked at once, also if the application opens and closes it meanwhile, which moves it to the end of
// the queue.
void KvDbPager::pageObjects() {
  if (m_isPaging) return; // called by the controller
  const KvScopedValue paging(m_isPaging, true);
  m_pNext = nodeOf(m_pRoot)->next;
  for (size_t left = m_length; left && m_pNext != m_pRoot; --left) {
    KvDbStub* const id = m_pNext;
    m_pNext = nodeOf(id)->next;
    if (pageObject(static_cast<KvDbStubExt*>(id)) == eStopPaging) return;
  }
}

KvDbPager::Place KvDbPager::placeFor(KvDbStubExt* id) const {
  if (id->flags(kErasedPermanently | kResolverMask) || !id->getObjectPtr()) return kNone;
  const auto* object = static_cast<const KvDbObject*>(id->getObjectPtr());
  if (!KvDbObjectImpl::canLeaveMemory(id) || isLoadedXref(object)) return kNone;
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const Node* node = nodeOf(id);
  const bool namesBlock = object->isKindOf(KvDbBlockBegin::desc()); // when it is read from the file
  const bool hasMore =
      namesBlock || impl->isDiffSaved() || impl->hasTransientReactors() || impl->isHasSaveVersionOverride();
  const bool isInFile = node && node->offset && id->flags(kObjectSameOnDisk) && !hasMore &&
                        (KvDbDatabaseState::getImpl(m_pDatabase)->filerController() || !m_pLoader.isNull());
  // An object that passes through memory is needed again after the file has been closed.
  if (isInFile && allows(KvDb::kUnload) && !(m_pPassage && allows(KvDb::kPage))) return kFile;
  return allows(KvDb::kPage) ? kPage : kNone;
}

KvResult KvDbPager::pageObject(KvDbStubExt* id) {
  if (id->flags(kErasedPermanently | kResolverMask) || !id->getObjectPtr()) return dequeue(id), eOk;
  if (placeFor(id) == kNone) return eOk;
  if (const KvResult refused = m_pController->subPage(KvDbObjectId(id)); refused != eOk) return refused;
  const Place place = placeFor(id); // the controller may have opened it
  if (place == kNone) return eOk;

  auto* const object = static_cast<KvDbObject*>(id->getObjectPtr());
  KvInt64 key = 0;
  if (place == kFile) {
    const KvRxObjectPtr resolver = KvObjUnloadResolver::createObject(object, nodeOf(id)->offset);
    id->setFlags(kObjectLeftOnDisk, kObjectLeftOnDisk | kObjectSameOnDisk | kComposedMark);
    id->setObject(resolver);
  } else if (pageOut(object, key)) {
    const KvRxObjectPtr resolver = KvObjPageResolver::createObject(object, key);
    id->setFlags(kObjectPageOnDisk, kObjectPageOnDisk);
    id->setObject(resolver);
  } else {
    return eOk;
  }
  dequeue(id);
  return eOk;
}

// The object stays in memory if the controller has no room for it.
bool KvDbPager::pageOut(KvDbObject* object, KvInt64& key) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const struct Reading { // neither the object nor its reactors are notified
    KvDbObjectImpl* impl;
    ~Reading() { impl->setOpenMode(KvDb::kNotOpen); }
  } reading{impl};
  impl->setOpenMode(KvDb::kForRead);
  Writer::Filer& filer = m_pWriter->filer;
  try {
    filer.begin();
    filer.wrAddress(object->isA());
    filer.wrInt32(static_cast<KvInt32>(impl->lastingFlags()));
    object->dwgOut(&filer);
    return m_pController->write(key, filer.end());
  } catch (...) {
    enqueue(impl->objectId()); // at the end, so that the next call gets to the objects behind it
    throw;
  }
}

// Objects that cannot leave remain in the queue. Those that the controller or the writing of a page brings back are
// left for the next call: otherwise two objects could bring each other back for ever.
void KvDbPager::makeRoom(size_t numKept) {
  if (m_isPaging) return; // writing a page may open another object
  const KvScopedValue paging(m_isPaging, true);
  for (size_t left = m_arrived.size(); left > numKept; --left) {
    auto* const id = static_cast<KvDbStubExt*>(m_arrived.front());
    m_arrived.pop_front();
    try {
      (void)pageObject(id);
    } catch (...) { // the work that needs the room can continue without it
    }
  }
}

// --- back in memory

KvDbDwgFiler& KvDbPager::readPage(KvDbStub* id, KvInt64 key) {
  std::unique_ptr<Reader>& reader = m_unread[id];
  if (!reader) reader = std::make_unique<Reader>();
  reader->filer.setDatabase(m_pDatabase);
  if (!reader->isComplete) {
    if (reader->page.isNull()) {
      reader->page = m_pController->read(key);
      if (reader->page.isNull()) throw KvError(eInvalidInput);
      reader->filer.start = placeIn(reader->page);
    }
    try {
      reader->filer.copy(reader->page);
    } catch (...) {
      reader->filer.stoppedAt = placeIn(reader->page);
      throw;
    }
    reader->isComplete = true;
    reader->page = nullptr;
  }
  reader->filer.rewind();
  return reader->filer;
}

KvDbObjectPtr KvDbPager::pageIn(KvDbStubExt* id, KvInt64 key, const std::function<void(KvDbObject*)>& complete) {
  const KvDbMTMutexAutoLock lock(this, m_pDatabase);
  KvDbDwgFiler& reader = readPage(id, key);
  const auto* cls = static_cast<const KvRxClass*>(reader.rdAddress());
  const auto lastingFlags = static_cast<KvUInt32>(reader.rdInt32());
  const KvRxObjectPtr resolver = id->getObjectPtr();
  const KvDbObjectPtr object = cls->create();
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  try {
    impl->setBeingRead();
    id->setFlags(kObjectLoading, kObjectLoading | kObjectPageOnDisk);
    id->setObject(object);
    id->prepareObject(object);
    kvThrowIfFailed(object->dwgIn(&reader));
    arrived(id);
    complete(object);
  } catch (...) {
    KvFirstException().attempt([&] { KvDbStubExt::dismissObject(object); });
    id->setFlags(kObjectPageOnDisk, kObjectLoading | kObjectPageOnDisk);
    id->setObject(resolver);
    throw;
  }
  impl->setOpenMode(KvDb::kNotOpen);
  impl->restoreLastingFlags(lastingFlags);
  id->setFlags(0, kObjectLoading);
  m_unread.erase(id);
  return object;
}

// --- the part of the database

KvDbDrawingPages::KvDbDrawingPages() = default;
KvDbDrawingPages::~KvDbDrawingPages() = default;

void KvDbDrawingPages::initializePaging() {
  KvDbDatabase* const database = drawing();
  KvDbHostAppServices* const host = database->appServices();
  if (m_pPager || !host) return;
  const KvSmartPtr<KvDbPageController> controller = host->newPageController();
  if (controller.isNull()) return;
  controller->setDatabase(database);
  const int type = controller->pagingType();
  KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database);
  const KvDbFilerController* loader = state->filerController();
  if (!(type & KvDb::kPage) && !(type & KvDb::kUnload && loader && loader->isPartiallyOpened())) return;
  m_pPager = std::make_unique<KvDbPager>(database, controller, type);
  state->setPaging(true);
}

void KvDbDrawingPages::finalizePaging() {
  if (!m_pPager) return;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing())->handleTree()); !it.done(); it.next()) {
    auto* id = static_cast<KvDbStubExt*>(it.getCurrentObjectId());
    if (!id->flags(kObjectPageOnDisk) || !static_cast<KvObjPageResolver*>(id->getObjectPtr())->hadReactors()) continue;
    try {
      id->readObject();
    } catch (...) { // the page is lost; its reactors are released without a notification
    }
  }
  KvDbDatabaseState::getImpl(drawing())->setPaging(false);
  m_pPager.reset();
}

bool KvDbDrawingPages::attachUnloadingData(const KvDbObjectId& id, KvUInt32 offset) {
  if (!m_pPager) return false;
  if (m_pPager->allows(KvDb::kUnload)) m_pPager->enqueue(id, offset);
  m_pPager->arrived(id);
  return true;
}

void KvDbDrawingPages::detachUnloadingData(const KvDbObjectId& id) {
  if (KvDbPager::Node* node = m_pPager ? KvDbPager::nodeOf(id) : nullptr) node->offset = 0;
}

bool KvDbDrawingPages::enqueuePagingOnClose(const KvDbObjectId& id) {
  if (m_pPager && !m_pPager->allows(KvDb::kPageOnRequest)) m_pPager->enqueue(id);
  return isPagingSupported();
}

// Several threads may use objects without opening them again, and loading completes objects after they are closed.
bool KvDbDrawingPages::canPage() const {
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(drawing());
  return m_pPager && state->multiThreadedMode() == KvDb::kSTMode && !state->isDatabaseLoading();
}

bool KvDbDrawingPages::pageObjects() {
  if (canPage()) m_pPager->pageObjects();
  return isPagingSupported();
}

KvDbObjectPtr KvDbDrawingPages::pageIn(const KvDbObjectId& id, KvInt64 key,
                                       const std::function<void(KvDbObject*)>& complete) {
  if (!m_pPager) throw KvError(eNotAvailable);
  return m_pPager->pageIn(id.operator->(), key, complete);
}

void KvDbDrawingPages::makeRoom() {
  const KvDbPassage* const passage = m_pPager ? m_pPager->m_pPassage : nullptr;
  if (passage && canPage()) m_pPager->makeRoom(passage->m_numKept + 1);
}

void KvDbDrawingPages::readFromFile() {
  if (!m_pPager) return;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (!id.objectLeftOnDisk()) continue;
    const bool wasUnloaded = static_cast<KvObjLoadResolver*>(id->getObjectPtr())->restoresMore();
    if (wasUnloaded ? needsFile() : !id->flags(kOwnedMark)) continue;
    id->readObject();
    makeRoom();
  }
}

void KvDbDrawingPages::bringBack() {
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing())->handleTree()); m_pPager && !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); id->flags(kResolverMask)) id->readObject();
}

void KvDbDrawingPages::keepLoader(KvDbFilerController* loader) { m_pPager->m_pLoader = loader; }
KvDbFilerController* KvDbDrawingPages::keptLoader() const { return m_pPager ? m_pPager->m_pLoader.get() : nullptr; }

// --- passages

KvDbPassage::KvDbPassage(const KvDbDatabase* database, size_t numKept)
    : m_pages(KvDbDrawingPages::of(database)), m_numKept(numKept) {
  if (m_pages.m_pPager) m_pOuter = std::exchange(m_pages.m_pPager->m_pPassage, this);
}

KvDbPassage::~KvDbPassage() {
  KvDbPager* const pager = m_pages.m_pPager.get();
  if (!pager) return;
  if (!m_pOuter) {
    if (m_pages.canPage()) pager->makeRoom(0);
    pager->m_arrived.clear();
  }
  pager->m_pPassage = m_pOuter;
}

// --- for applications

bool KvDbDatabase::pageObjects() { return KvDbDrawingPages::of(this).pageObjects(); }
bool KvDbDatabase::enqueuePaging(const KvDbObjectId& id) {
  KvDbDrawingPages& pages = KvDbDrawingPages::of(this);
  if (!pages.isPagingSupported()) return false;
  if (id.isNull()) throw KvError(eNullObjectId);
  if (id.originalDatabase() != this) throw KvError(eDifferentDatabase);
  return pages.enqueuePagingOnClose(id);
}
