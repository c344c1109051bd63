// Work for several threads. The pool is the module "ThreadPool":
//
//   KvSmartPtr<KvRxThreadPoolService> pool = kvrxDynamicLinker()->loadModule(L"ThreadPool", false);
//   KvSmartPtr<KvApcQueue> queue = pool->newMTQueue(1, n, 1);
//   for (unsigned i = 0; i < n; ++i) queue->addEntryPoint(work, i);
//   queue->wait();
#pragma once

#include "KvRxModule.h"

// One piece of work; may run on several threads at once, with different arguments.
class KvApcAtom : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApcAtom);
  virtual void apcEntryPoint(KvInt64 argument) = 0;
};

// Runs what is posted on workers of its own. Releasing it waits for all work. When the work itself lets it go,
// that worker does not wait for itself, and does what is left.
class KvApcQueue : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvApcQueue);
  virtual void addEntryPoint(KvApcAtom* atom, KvInt64 argument) = 0; // null atom: eNullPointer
  virtual void wait() = 0; // until everything posted has run; throws the first exception of the work
};

class KvRxThreadPoolService : public KvRxModule {
public:
  KV_DECLARE_MEMBERS(KvRxThreadPoolService);
  // 0 threads: one for each processor. Callers pass 1 as flags and attributes; there is one kind of queue.
  virtual KvSmartPtr<KvApcQueue> newMTQueue(KvUInt32 flags, unsigned threads, KvUInt32 attributes) = 0;
};
