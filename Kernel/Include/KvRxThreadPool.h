// Runs work on several threads. The thread pool is the module "ThreadPool":
//
//   KvSmartPtr<KvRxThreadPoolService> pool = kvrxDynamicLinker()->loadModule(L"ThreadPool", false);
//   KvSmartPtr<KvApcQueue> queue = pool->newMTQueue(1, n, 1);
//   for (unsigned i = 0; i < n; ++i) queue->addEntryPoint(work, i);
//   queue->wait();
#pragma once

#include "KvRxModule.h"

// A task. It may run on several threads at once, with different arguments.
class KvApcAtom : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApcAtom);
  virtual void apcEntryPoint(KvInt64 argument) = 0;
};

// Runs tasks on its own worker threads, of which there may be fewer than asked for. If the system provides none,
// addEntryPoint runs the task itself. Its destructor waits until all tasks have run. If a task itself releases the
// last reference, its worker is not waited for, and runs the remaining tasks.
class KvApcQueue : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApcQueue);
  virtual void addEntryPoint(KvApcAtom* atom, KvInt64 argument) = 0; // throws eNullPointer for a null atom
  virtual void wait() = 0; // until all tasks have run; throws the first exception of a task
};

class KvRxThreadPoolService : public KvRxModule {
public:
  KV_DECLARE_MEMBERS(KvRxThreadPoolService);
  // 0 threads means one for each processor. Pass 1 for `flags` and `attributes`; they are not used.
  virtual KvSmartPtr<KvApcQueue> newMTQueue(KvUInt32 flags, unsigned threads, KvUInt32 attributes) = 0;
};
