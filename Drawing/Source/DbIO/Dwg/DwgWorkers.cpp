#include "DwgWorkers.h"

#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbDatabase.h"
#include "DbDwgClassMap.h"
#include "DbMTLoadReactor.h"
#include "DwgLoader.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/WorkerReading.h"
#include <algorithm>
#include <thread>

KvDwgThreading& KvDwgThreading::current() {
  static KvDwgThreading current{std::clamp(std::thread::hardware_concurrency(), 1u, 8u), 10000};
  return current;
}

namespace {

// Few enough for all threads to have work until the end, and enough to make it rare that two of them unpack the same
// page.
size_t portionOf(size_t objects, int threads) {
  return std::clamp(objects / (static_cast<size_t>(threads) * 8), size_t(64), size_t(8192));
}

} // namespace

struct KvDwgWorkers::Worker {
  Worker(KvDbFilerController& loader, const KvDwgContainer& shared, KvUInt64 lastHandle)
      : container(shared.newReader()), reader(loader, lastHandle, &references),
        ids(KvDbSystemInternals::getImpl(loader.database())->drawingIds()) {}
  std::unique_ptr<KvDwgContainer> container;
  KvDwgReferences references; // of the object that is being read
  KvDwgFileReader reader;
  KvDrawingIds::Supply ids;
  Stored stored;
};

KvDwgWorkers::KvDwgWorkers(KvDwgLoader& loader, const KvDwgContainer& container, KvUInt64 lastHandle, int threads,
                           std::vector<KvDbObjectId> objects, KvMTLoadReactor* reactor)
    : m_loader(loader), m_objects(std::move(objects)), m_portion(portionOf(m_objects.size(), threads)),
      m_pReactor(reactor) {
  for (int i = 0; i < threads; ++i) m_workers.push_back(std::make_unique<Worker>(loader, container, lastHandle));
}

KvDwgWorkers::~KvDwgWorkers() = default;

// If a worker throws, the others stop after the object that they are reading.
void KvDwgWorkers::apcEntryPoint(KvInt64 thread) {
  const struct Ending {
    KvDwgWorkers& work;
    int exceptions = std::uncaught_exceptions();
    ~Ending() {
      if (std::uncaught_exceptions() > exceptions) work.m_isEnding = true;
    }
  } ending{*this};
  Worker& worker = *m_workers[static_cast<size_t>(thread)];
  for (size_t start; (start = m_next.fetch_add(m_portion)) < m_objects.size();) {
    if (m_pReactor && m_pReactor->shouldInterrupt()) throw KvError(eVetoed);
    for (size_t i = start; i < std::min(start + m_portion, m_objects.size()) && !m_isEnding; ++i) {
      KvObjMTLoadResolver* resolver = resolverOf(m_objects[i]);
      std::optional<Read> object = resolver ? read(*resolver, worker) : std::nullopt;
      if (!object) continue;
      if (m_pReactor) tellReactor(m_objects[i], object->object);
      if (!store(m_objects[i], *object, worker)) resolver->read = std::make_unique<Read>(std::move(*object));
    }
  }
}

void KvDwgWorkers::tellReactor(const KvDbObjectId& id, const KvDbObject* object) const {
  if (!object->isA()->isDerivedFrom(KvDbBlockReference::desc())) return;
  KvMutex* const mutex = m_pReactor->accessMutex();
  const auto lock = mutex ? std::unique_lock(*mutex) : std::unique_lock<KvMutex>();
  m_pReactor->insertDetected(id);
}

// Stores the object in its stub if the loading thread would only do the same: if it is complete, owns no others, and an
// object that has already been read owns it. Its resolver ends then. Otherwise returns false.
bool KvDwgWorkers::store(KvDbObjectId id, Read& read, Worker& worker) const {
  const auto isPointer = [](const auto& to) { return to.second == KvDb::kHardPointerRef; };
  if (!(read.flags & kComposedMark) || !id->flags(kOwnedMark) || !std::ranges::all_of(read.references, isPointer))
    return false;
  for (const auto& [to, kind] : read.references) m_loader.addReference(to, kind);
  id->setOwnerId(read.owner);
  id->setObject(read.object);
  id->setFlags(read.flags, read.flags | kObjectLeftOnDisk);
  KvDbObjectImpl::releaseClosed(read.object);
  ++worker.stored.objects;
  worker.stored.bytes += read.length;
  if (auto& owners = worker.stored.owners; owners.empty() || owners.back() != read.owner) owners.push_back(read.owner);
  return true;
}

std::vector<KvDwgWorkers::Stored> KvDwgWorkers::stored() const {
  std::vector<Stored> all;
  for (const auto& worker : m_workers) all.push_back(worker->stored);
  return all;
}

// Completes an object for which the loading thread has nothing else to do, and returns the flags that its id gets.
// Otherwise returns 0.
KvUInt32 KvDwgWorkers::complete(KvDbObject* object, KvUInt16 type, const KvDbWorkerReading& reading) const {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isEntity() || type >= kNumDwgTypes || object->isA() == KvDbBlockBegin::desc()) return 0;
  impl->setOpenMode(KvDb::kNotOpen);
  impl->setOpenMode(KvDb::kForRead);
  const KvUInt32 flags = m_loader.flagsAfterReading(object);
  if (!(flags & kComposedMark) || reading.hasBeenRefused()) return 0;
  impl->setOpenMode(KvDb::kNotOpen);
  return flags;
}

KvResult KvDwgWorkers::readObject(KvObjMTLoadResolver& resolver, int thread) {
  std::optional<Read> object = read(resolver, *m_workers[static_cast<size_t>(thread)]);
  if (!object) return eNotHandled;
  resolver.read = std::make_unique<Read>(std::move(*object));
  return eOk;
}

// Returns nothing if the object is left for the loading thread.
std::optional<KvObjMTLoadResolver::Read> KvDwgWorkers::read(const KvObjMTLoadResolver& resolver, Worker& worker) const {
  worker.references.clear();
  const KvDbObjectId id = resolver.id();
  const KvDbObjectId ownerBefore = id->ownerId(); // of a block that its table has claimed
  const KvDbWorkerReading reading;
  KvDbObjectPtr object;
  KvResult result = eNotHandled;
  KvUInt32 length = 0;
  KvUInt16 type = 0;
  try {
    const KvUInt32 place = resolver.offset();
    const std::optional<KvDwgRecordHead> head = worker.container->recordHeadAt(place, m_loader.getDwgVer());
    // The loading thread limits how much it checks of long records.
    if (!head || head->length() > KvDwgRecordHead::kShortRecord ||
        head->handle != KvUInt64(id.getNonForwardedHandle()) || !m_loader.isClassMTAware(type = head->type))
      return {};
    length = head->length();
    const KvDwgByteSpan record = worker.container->read(KvDwgSection::kObjects, place, length);
    if (!kvDwgEndsWithCrc(record)) return {};
    object = KvDbObject::cast(m_loader.getObjectClass(type).create());
    if (object.isNull()) return {};
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    impl->setBeingRead();
    impl->setDrawingIds(worker.ids.next());
    id->prepareObject(object);
    worker.reader.openRecord(*head, record);
    result = worker.reader.readObject(object, type);
  } catch (const KvError&) { // the loading thread gets the same error, if it needs the object
  }
  const KvDbObjectId owner = id->ownerId(); // reading has set it
  id->setOwnerId(ownerBefore);
  if (reading.hasBeenRefused() || (result != eOk && result != eWasErased)) {
    if (!object.isNull()) KvDbStubExt::dismissObject(object);
    return {};
  }
  const KvUInt32 flags = result == eWasErased ? KvUInt32(kErased) : complete(object, type, reading);
  return Read{std::move(object), owner, worker.references, flags, static_cast<KvUInt16>(length), type};
}
