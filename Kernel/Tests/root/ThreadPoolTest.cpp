// Running tasks on several threads with the module "ThreadPool".
#include "KvError.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxThreadPool.h"
#include "KvThreads.h"
#include <barrier>
#include <cerrno>
#include <dlfcn.h>
#include <functional>
#include <gtest/gtest.h>
#include <latch>
#include <thread>

// Lets the system refuse threads, as in a container with a limit. Sanitizers have their own pthread_create.
static int threadsLeft = -1; // -1: no limit
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// Stands in front of the system's function of the same name, so threads started by the pool come
// through here too. At 0 it returns EAGAIN, an error code as the real function would; a positive
// limit is counted down with each thread.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) {
  // RTLD_NEXT finds the next function of this name after this one. Calling pthread_create by name
  // would end up here again.
  static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  if (threadsLeft == 0) return EAGAIN;
  if (threadsLeft > 0) --threadsLeft;
  return create(thread, attributes, run, argument);
}
#endif

namespace {

class Work : public KvApcAtom {
public:
  void apcEntryPoint(KvInt64 argument) override { run(argument); }
  std::function<void(KvInt64)> run;
};

KvSmartPtr<Work> newWork(std::function<void(KvInt64)> run) {
  KvSmartPtr<Work> work = KvRxObjectImpl<Work>::createObject();
  work->run = std::move(run);
  return work;
}

class ThreadPool : public testing::Test {
protected:
  void SetUp() override { EXPECT_EQ(kvrxInitialize(nullptr), eOk); }
  void TearDown() override { kvrxUninitialize(); }
  KvSmartPtr<KvApcQueue> newQueue(unsigned threads) {
    // The service pointer ends with this function, so the queue must be able to work without the
    // caller holding the service.
    KvSmartPtr<KvRxThreadPoolService> pool = kvrxDynamicLinker()->loadModule(L"ThreadPool", false);
    return pool->newMTQueue(1, threads, 1);
  }
};

} // namespace

TEST_F(ThreadPool, runsWhatIsPostedOnceAndInParallel) {
  // The 400 tasks pass the barrier in 100 groups of four. The number must stay a multiple of
  // kThreads, or the last group would wait forever.
  constexpr unsigned kThreads = 4;
  std::barrier together(kThreads); // passed only if all tasks run at the same time
  int runs[100 * kThreads] = {};
  KvSmartPtr<Work> work = newWork([&](KvInt64 i) {
    together.arrive_and_wait();
    // Needs no lock, as each task has an element of its own.
    ++runs[i];
  });
  KvSmartPtr<KvApcQueue> queue = newQueue(kThreads);
  EXPECT_GT(kvThreadsCounter(), kThreads);
  for (size_t i = 0; i < std::size(runs); ++i) queue->addEntryPoint(work, i);
  queue->wait();
  for (int count : runs) EXPECT_EQ(count, 1);
  // After the wait the queue has dropped all its references to the work.
  EXPECT_EQ(work->numRefs(), 1);
}

TEST_F(ThreadPool, waitingReportsTheFailureAndTheQueueGoesOn) {
  std::atomic<int> runs = 0;
  KvSmartPtr<Work> work = newWork([&](KvInt64 i) {
    ++runs;
    if (i == 3) throw KvError(eNoModeler);
  });
  KvSmartPtr<KvApcQueue> queue = newQueue(0);
  for (int i = 0; i < 10; ++i) queue->addEntryPoint(work, i);
  try {
    // The error thrown in the task with number 3 comes out here, in the waiting thread. It is
    // reported once: the wait below passes without an error.
    queue->wait();
    ADD_FAILURE() << "the failure is lost";
  } catch (const KvError& e) {
    EXPECT_EQ(e.code(), eNoModeler);
  }
  queue->wait();
  queue->addEntryPoint(work, 0);
  queue.release(); // also waits
  // Ten tasks and the one posted after the failure; neither the error nor the release dropped a
  // task.
  EXPECT_EQ(runs, 11);
}

TEST_F(ThreadPool, worksWithAsFewThreadsAsThereAre) {
  for (const int available : {0, 1}) {
    threadsLeft = available;
    KvSmartPtr<KvApcQueue> queue = newQueue(3);
    // Lifted as soon as the queue exists, so the limit strikes no other threads. With 0 the queue
    // gets no thread of its own and must still run all ten tasks.
    threadsLeft = -1;
    std::atomic<int> runs = 0;
    const KvSmartPtr<Work> work = newWork([&](KvInt64 i) {
      ++runs;
      if (i == 3) throw KvError(eNoModeler);
    });
    for (int i = 0; i < 10; ++i) queue->addEntryPoint(work, i);
    EXPECT_THROW(queue->wait(), KvError);
    EXPECT_EQ(runs, 10);
  }
}

TEST_F(ThreadPool, workMayLetItsOwnQueueGo) {
  kvThreadsStart(1); // so that a single worker is counted, too
  for (const unsigned threads : {1u, 3u}) {
    // The number of threads before the queue exists; the loop below waits until it is reached
    // again, which means that the workers have gone.
    const auto alone = kvThreadsCounter();
    // Holds the tasks back until all ten are posted, because task 0 releases the pointer that the
    // posting loop uses.
    std::latch posted(1);
    std::atomic<int> runs = 0;
    KvSmartPtr<KvApcQueue> queue = newQueue(threads);
    const KvSmartPtr<Work> work = newWork([&](KvInt64 i) {
      posted.wait();
      // Drops the last reference from inside a worker, so the queue cannot simply wait for all its
      // threads here: one of them is the caller. The remaining tasks still have to run.
      if (i == 0) queue.release();
      ++runs;
    });
    for (int i = 0; i < 10; ++i) queue->addEntryPoint(work, i);
    posted.count_down();
    while (kvThreadsCounter() != alone) std::this_thread::yield();
    EXPECT_EQ(runs, 10);
  }
  kvThreadsStop(1);
}
