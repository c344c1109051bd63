#include "KvRxThreadPool.h"

#include "KvError.h"
#include "KvThreads.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <thread>
#include <vector>

KV_NO_CONS_DEFINE_MEMBERS(KvApcAtom, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvApcQueue, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvRxThreadPoolService, KvRxModule);

namespace {

// Shared by a queue and its workers. A worker exists longer than the queue if its task released the last reference.
class WorkList {
public:
  explicit WorkList(unsigned threads) : m_threads(threads) { kvThreadsStart(threads); }
  ~WorkList() {
    kvThreadsStop(m_threads);
    KV_ASSERT(!m_failure); // fails if a task has thrown and wait() was not called after it
  }
  void add(KvApcAtom* atom, KvInt64 argument);
  void wait();
  void end(); // workers return when no task is left
  void runWorker();
  void runHere(); // what has been added, on the calling thread

private:
  struct Work {
    KvSmartPtr<KvApcAtom> atom;
    KvInt64 argument;
  };
  void runFirst(std::unique_lock<std::mutex>& lock);
  std::exception_ptr run(Work work);

  std::mutex m_mutex;
  std::condition_variable m_posted, m_finished;
  std::deque<Work> m_work;
  size_t m_unfinished = 0; // tasks added and not yet finished
  bool m_ending = false;
  std::exception_ptr m_failure; // the first since the last wait()
  const unsigned m_threads;
};

void WorkList::end() {
  {
    std::lock_guard lock(m_mutex);
    m_ending = true;
  }
  m_posted.notify_all();
}

void WorkList::add(KvApcAtom* atom, KvInt64 argument) {
  if (!atom) throw KvError(eNullPointer);
  {
    std::lock_guard lock(m_mutex);
    m_work.push_back({atom, argument});
    ++m_unfinished;
  }
  m_posted.notify_one();
}

void WorkList::wait() {
  std::unique_lock lock(m_mutex);
  m_finished.wait(lock, [this] { return m_unfinished == 0; });
  if (std::exception_ptr failure = std::exchange(m_failure, nullptr)) {
    lock.unlock();
    std::rethrow_exception(std::move(failure));
  }
}

void WorkList::runWorker() {
  std::unique_lock lock(m_mutex);
  for (;;) {
    m_posted.wait(lock, [this] { return !m_work.empty() || m_ending; });
    if (m_work.empty()) return;
    runFirst(lock);
  }
}

void WorkList::runHere() {
  std::unique_lock lock(m_mutex);
  while (!m_work.empty()) runFirst(lock);
}

void WorkList::runFirst(std::unique_lock<std::mutex>& lock) {
  Work work = std::move(m_work.front());
  m_work.pop_front();
  lock.unlock();
  std::exception_ptr failure = run(std::move(work));
  lock.lock();
  if (failure && !m_failure) m_failure = std::move(failure);
  if (--m_unfinished == 0) m_finished.notify_all();
}

// The atom is released before the task counts as finished.
std::exception_ptr WorkList::run(Work work) {
  try {
    work.atom->apcEntryPoint(work.argument);
    return nullptr;
  } catch (...) {
    return std::current_exception();
  }
}

class WorkerQueue : public KvApcQueue {
public:
  ~WorkerQueue() override {
    if (m_pWork) m_pWork->end();
    for (std::thread& worker : m_workers)
      worker.get_id() == std::this_thread::get_id() ? worker.detach() : worker.join();
  }
  void start(unsigned threads) {
    m_pWork = std::make_shared<WorkList>(threads);
    m_workers.reserve(threads);
    try {
      while (m_workers.size() < threads) m_workers.emplace_back(&WorkList::runWorker, m_pWork);
    } catch (const std::exception&) { // the system has no more threads: these do the work, or the calling one
    }
  }
  void addEntryPoint(KvApcAtom* atom, KvInt64 argument) override {
    const std::shared_ptr<WorkList> work = m_pWork; // the task may release the queue
    const bool hasWorkers = !m_workers.empty();
    work->add(atom, argument);
    if (!hasWorkers) work->runHere();
  }
  void wait() override { m_pWork->wait(); }

private:
  std::shared_ptr<WorkList> m_pWork;
  std::vector<std::thread> m_workers;
};

class ThreadPoolModule : public KvRxThreadPoolService {
public:
  void initModule() override {}
  void uninitModule() override {}
  KvSmartPtr<KvApcQueue> newMTQueue(KvUInt32, unsigned threads, KvUInt32) override {
    KvSmartPtr<WorkerQueue> queue = KvRxObjectImpl<WorkerQueue>::createObject();
    queue->start(threads ? threads : std::max(1u, std::thread::hardware_concurrency()));
    return queue;
  }
};
KV_REGISTER_STATIC_MODULE("ThreadPool", ThreadPoolModule);

} // namespace
