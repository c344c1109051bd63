// KvDwgWorkers: reads the objects of a DWG file on several threads, ahead of the thread that loads the drawing. Each
// worker unpacks, checks and reads file records. Most entities of blocks are then complete, and the worker stores them
// in their stubs. For other objects, the resolver holds what was read. When the loading thread needs the object, it
// takes it from there, in the same order as if it had read the object itself. An object that a worker cannot read on
// its own, or that is damaged, is left for the loading thread.
//
// The loading thread does as little as possible for each object, since the others are idle meanwhile.
// LoadingByThreads.cpp in Benchmarks measures it.
#pragma once

#include "DwgContainer.h"
#include "DwgFileStream.h"
#include "KvRxThreadPool.h"
#include "ObjLoadResolver.h"
#include <atomic>
#include <optional>

class KvDbWorkerReading;
class KvDwgLoader;
class KvMTLoadReactor;

// Whole drawings with at least this many objects are read by this many threads: at first, one for each processor, but
// no more than eight.
struct KvDwgThreading {
  static KvDwgThreading& current();
  unsigned threads;
  size_t minObjects;
};

class KvDwgWorkers : public KvApcAtom {
public:
  // Reads these objects, unless they are in memory. `container` is used while the work runs.
  KvDwgWorkers(KvDwgLoader& loader, const KvDwgContainer& container, KvUInt64 lastHandle, int threads,
               std::vector<KvDbObjectId> objects, KvMTLoadReactor* reactor);
  ~KvDwgWorkers() override;

  // The resolver of one of these objects. Null if the object is in memory or was removed from it.
  static KvObjMTLoadResolver* resolverOf(const KvDbObjectId& id) {
    return static_cast<KvObjMTLoadResolver*>(KvObjLoadResolver::ofUnread(id));
  }

  void apcEntryPoint(KvInt64 thread) override;
  KvResult readObject(KvObjMTLoadResolver& resolver, int thread); // eOk, or eNotHandled if it is left

  // What the workers have stored in stubs. Call it when they have ended.
  struct Stored {
    size_t objects = 0;
    KvUInt64 bytes = 0;               // of their file records
    std::vector<KvDbObjectId> owners; // successive objects of one owner have a single entry
  };
  std::vector<Stored> stored() const;

private:
  struct Worker;
  using Read = KvObjMTLoadResolver::Read;
  std::optional<Read> read(const KvObjMTLoadResolver& resolver, Worker& worker) const;
  bool store(KvDbObjectId id, Read& read, Worker& worker) const;
  KvUInt32 complete(KvDbObject* object, KvUInt16 type, const KvDbWorkerReading& reading) const;
  void tellReactor(const KvDbObjectId& id, const KvDbObject* object) const;

  KvDwgLoader& m_loader;
  const std::vector<KvDbObjectId> m_objects; // by handle, which is mostly the order of the file
  const size_t m_portion;                    // how many objects a worker takes at once
  std::atomic<size_t> m_next{0};
  std::atomic<bool> m_isEnding{false}; // a worker has thrown
  std::vector<std::unique_ptr<Worker>> m_workers;
  KvMTLoadReactor* m_pReactor;
};
