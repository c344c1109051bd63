// Eight threads create, share, copy, change and release the same objects, arrays, texts and dictionary entries.
#include "KvArray.h"
#include "KvRxDictionary.h"
#include "KvSnapshot.h"
#include "KvThreads.h"
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace {
// Atomic, since parts are created and deleted in all threads at once.
std::atomic<int> g_living{0};
class Part : public KvRxObject {
public:
  Part() { ++g_living; }
  ~Part() override { --g_living; }
};
KvRxObjectPtr part() { return KvRxObjectImpl<Part>::createObject().get(); }
} // namespace

TEST(Threads, shareObjectsArraysAndDictionaries) {
  {
    KvArray<KvRxObjectPtr> objects;
    KvArray<KvString> names;
    for (int i = 0; i < 20; ++i) {
      objects.append(part());
      names.append(KvString().format(L"name %d", i));
    }
    const KvSmartPtr<KvRxDictionary> dictionary = kvrxCreateSyncRxDictionary();
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
      threads.emplace_back([=] {
        for (int step = 0; step < 500; ++step) {
          // 7 and 20 have no common factor, so a thread visits all 20 entries in 20 steps. The
          // offset t keeps the threads apart in the same step: step 1 gives 7 for thread 0 and 10
          // for thread 3.
          const int i = (step * 7 + t) % 20;
          KvArray<KvRxObjectPtr> ownObjects = objects;
          KvArray<KvString> ownNames = names;
          // The copy shares its block with the other threads until this write, which must separate
          // it first. The names are checked after the threads have ended, to show that no change
          // came through.
          ownObjects[i] = part();
          ownNames[i] += L"!";
          ownNames.append(names.getAt(i));
          KvArray<KvString> fresh; // starts with the block that all empty arrays share
          fresh.append(names.getAt(i));
          dictionary->putAt(names.getAt(i), ownObjects.getAt(i));
          for (auto it = dictionary->newIterator(); !it->done(); it->next()) {
            const KvRxObjectPtr object = it->object();
            // Removes the entry the iterator stands on, while other threads put and remove entries
            // too; the object taken before must stay valid.
            if (step % 5 == 0) dictionary->remove(it->currentKey());
          }
        }
      });
    for (std::thread& thread : threads) thread.join();
    for (int i = 0; i < 20; ++i) EXPECT_EQ(names.getAt(i), KvString().format(L"name %d", i));
    // The array holds 20 parts and the dictionary one for each entry; all those made for the
    // threads' own copies must be gone.
    EXPECT_EQ(g_living, 20 + static_cast<int>(dictionary->numEntries()));
  }
  EXPECT_EQ(g_living, 0);
}

namespace {
// Each reader takes so long that there is always one reading. They stop after some seconds, so that a failing test
// ends.
template<class Read, class Write> bool writerGetsItsTurn(Read read, Write write) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point end = Clock::now() + std::chrono::seconds(10);
  std::atomic<bool> written{false};
  std::atomic<int> reads{0};
  // Declared after the two atomics, so the threads are joined before the variables they use go
  // away.
  std::vector<std::jthread> readers;
  for (int i = 0; i < 48; ++i)
    readers.emplace_back([&] {
      while (!written && Clock::now() < end)
        read([&] {
          ++reads;
          std::this_thread::sleep_for(std::chrono::milliseconds(2));
        });
    });
  while (reads < 200) std::this_thread::yield();
  // If readers kept the writer out, a write would get through only after they stop at the time
  // limit, and the function would then return false.
  for (int i = 0; i < 5; ++i) write();
  written = true;
  return Clock::now() < end;
}
} // namespace

TEST(Threads, newReadersQueueBehindAWriterThatWaits) {
  // Both kinds of lock go through the same trial: first the plain reader and writer locks, then a
  // snapshot whose value is replaced while it is being read.
  KvMutexAux mutex;
  EXPECT_TRUE(writerGetsItsTurn(
      [&](auto stay) {
        KvReaderLock lock(mutex);
        stay();
      },
      [&] { KvWriterLock lock(mutex); }));
  KvSnapshot<int> snapshot;
  snapshot.replace(std::make_unique<int>(0));
  EXPECT_TRUE(writerGetsItsTurn([&](auto stay) { snapshot.read([&](const int*) { stay(); }); },
                                [&] { snapshot.replace(std::make_unique<int>(1)); }));
}
