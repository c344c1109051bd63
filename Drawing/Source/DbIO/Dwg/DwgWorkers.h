// KvDwgWorkers: reads the objects of a DWG file on several threads, ahead of the thread that loads the drawing. Each
// worker unpacks, checks and reads file records; the resolver of an object then holds what was read. When the loading
// thread needs the object, it takes it from there, in the same order as if it had read the object itself. An object
// that a worker cannot read on its own, or that is damaged, is left for the loading thread.
#pragma once

#include "DwgContainer.h"
#include "DwgFileStream.h"
#include "KvRxThreadPool.h"
#include "ObjLoadResolver.h"
#include <atomic>

class KvMTLoadReactor;

// Whole drawings with at least this many objects are read by this many threads. There is only one at first, because
// several are still slower: LoadingByThreads.cpp in Benchmarks measures it.
struct KvDwgThreading {
  static KvDwgThreading& current();
  unsigned threads;
  size_t minObjects;
};

class KvDwgWorkers : public KvApcAtom {
public:
  // Reads the objects of these resolvers. `container` is used while the work runs.
  KvDwgWorkers(KvDbFilerController& loader, const KvDwgContainer& container, KvUInt64 lastHandle, int threads,
               std::vector<KvObjMTLoadResolver*> objects, KvMTLoadReactor* reactor);
  ~KvDwgWorkers() override;

  void apcEntryPoint(KvInt64 thread) override;
  KvResult readObject(KvObjMTLoadResolver& resolver, int thread); // eOk, or eNotHandled if it is left

  // Calls `use` for each reference of an object that was read, in the order of the file.
  template<class Use> void eachReference(const KvObjMTLoadResolver::Read& read, Use use) const {
    const KvDwgReferences& all = *m_references[read.thread];
    for (KvUInt32 i = read.firstReference; i < read.endOfReferences; ++i) use(all[i].first, all[i].second);
  }

private:
  struct Worker;
  void tellReactor(const KvObjMTLoadResolver& resolver) const;

  KvDbFilerController& m_loader;
  const std::vector<KvObjMTLoadResolver*> m_objects; // in the order of the file
  const size_t m_portion;                            // how many objects a worker takes at once
  std::atomic<size_t> m_next{0};
  std::atomic<bool> m_isEnding{false}; // a worker has thrown
  std::vector<std::unique_ptr<Worker>> m_workers;
  std::vector<std::unique_ptr<KvDwgReferences>> m_references;
  KvMTLoadReactor* m_pReactor;
};
