// The containers against the standard library's in the same run: compare each Kv line with the std line above it.
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvRxDictionaryImpl.h"
#include <benchmark/benchmark.h>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

namespace {

class Part : public KvRxObject {};

// Gives the process a second thread, which sleeps for an hour. This matters because a standard
// library such as libstdc++ may count references without atomic operations while there is only one
// thread. The statics make repeated calls harmless: the thread starts once.
void otherThreadStarted(const benchmark::State&) {
  static std::thread other([] { std::this_thread::sleep_for(std::chrono::hours(1)); });
  // Without this, the destructor of the static thread would call std::terminate at exit, as the
  // thread is still joinable.
  static bool detached = (other.detach(), true);
  benchmark::DoNotOptimize(detached);
}

// Each round raises the reference count by one and lowers it again at the closing brace. The
// caller's pointer keeps the count above zero, so no round frees the object.
template<class Pointer> void copyAndRelease(benchmark::State& state, const Pointer& object) {
  for (auto _ : state) {
    Pointer copy(object);
    benchmark::DoNotOptimize(copy);
  }
}
void pointerStd(benchmark::State& state) { copyAndRelease(state, std::make_shared<int>(1)); }
void pointerKv(benchmark::State& state) {
  copyAndRelease<KvSmartPtr<Part>>(state, KvRxObjectImpl<Part>::createObject());
}

// A list with references to many objects, like reactor lists and selections.
template<class Pointer, class Make> void copyList(benchmark::State& state, Make make) {
  std::vector<Pointer> objects;
  // Separate objects, so that a copy of the list has to touch 1000 different counts and not one
  // number again and again.
  for (int i = 0; i < 1000; ++i) objects.push_back(make());
  for (auto _ : state) {
    // The time covers one allocation, 1000 counts raised and, at the end of the round, 1000 counts
    // lowered.
    std::vector<Pointer> copy(objects);
    benchmark::DoNotOptimize(copy.data());
  }
}
void pointerListStd(benchmark::State& state) {
  copyList<std::shared_ptr<int>>(state, [] { return std::make_shared<int>(1); });
}
void pointerListKv(benchmark::State& state) {
  copyList<KvSmartPtr<Part>>(state, [] { return KvRxObjectImpl<Part>::createObject(); });
}

// Holds 0 to 9999, whose sum of 49,995,000 fits into the int of the reading loops.
template<class List> List numbers() {
  List list;
  for (int i = 0; i < 10000; ++i) list.push_back(i);
  return list;
}
template<class List> void readByIndex(benchmark::State& state) {
  // Being const, the list is read through its const operator[] here.
  const List list = numbers<List>();
  for (auto _ : state) {
    int sum = 0;
    for (unsigned i = 0; i < list.size(); ++i) sum += list[i];
    benchmark::DoNotOptimize(sum);
  }
}
template<class List> void readByIterator(benchmark::State& state) {
  const List list = numbers<List>();
  for (auto _ : state) {
    int sum = 0;
    for (int value : list) sum += value;
    benchmark::DoNotOptimize(sum);
  }
}

template<class List> void append(benchmark::State& state) {
  const typename List::value_type value{};
  for (auto _ : state) {
    // Starts empty and reserves nothing, so the growth of the buffer is part of the time, and so
    // is freeing it.
    List list;
    for (int i = 0; i < 10000; ++i) list.push_back(value);
    benchmark::DoNotOptimize(list.data());
  }
}
template<class List> void appendText(benchmark::State& state) {
  const KvString value(L"Layer");
  for (auto _ : state) {
    List list;
    for (int i = 0; i < 10000; ++i) list.push_back(value);
    benchmark::DoNotOptimize(list.data());
  }
}

// Built by the first call and then shared. The fixed seed gives the containers the same order
// within a run, and the five digits keep the names distinct, from Layer_00000 to Layer_99999.
const std::vector<KvString>& names() { // 100,000 in random order
  static const std::vector<KvString> result = [] {
    std::vector<KvString> list;
    for (int i = 0; i < 100000; ++i) list.push_back(KvString().format(L"Layer_%05d", i));
    std::shuffle(list.begin(), list.end(), std::mt19937(7));
    return list;
  }();
  return result;
}

template<class Less> struct StdNames {
  std::map<KvString, KvRxObjectPtr, Less> map;
  void put(const KvString& name, KvRxObject* object) { map[name] = object; }
  KvRxObjectPtr get(const KvString& name) const {
    const auto it = map.find(name);
    return it == map.end() ? KvRxObjectPtr() : it->second;
  }
};
// Offers the same put() and get() as StdNames, so that insertNames and findNames can be compiled
// for either.
template<class Less> struct KvNames {
  KvSmartPtr<KvRxDictionary> dictionary =
      KvRxObjectImpl<KvRxDictionaryImpl<Less, KvMutexAux>, KvRxDictionary>::createObject();
  void put(const KvString& name, KvRxObject* object) { dictionary->putAt(name, object); }
  KvRxObjectPtr get(const KvString& name) const { return dictionary->getAt(name); }
};

template<class Names> void insertNames(benchmark::State& state) {
  // One object stands for all values, so that creating objects is not timed.
  const KvRxObjectPtr object = KvRxObjectImpl<Part>::createObject().get();
  for (auto _ : state) {
    // Destroyed at the end of each round, so the time includes taking the filled container down.
    Names filled;
    for (const KvString& name : names()) filled.put(name, object);
  }
}
template<class Names> void findNames(benchmark::State& state) {
  const KvRxObjectPtr object = KvRxObjectImpl<Part>::createObject().get();
  Names filled;
  for (const KvString& name : names()) filled.put(name, object);
  std::vector<KvString> sought; // separate texts, as read from a file or typed by a user
  for (const KvString& name : names()) sought.emplace_back(name.c_str());
  // Another seed than in names(), so that the search does not follow the order of insertion.
  std::shuffle(sought.begin(), sought.end(), std::mt19937(8));
  for (auto _ : state)
    for (const KvString& name : sought) benchmark::DoNotOptimize(filled.get(name).get());
}

using CaseSensitive = std::less<KvString>;
using CaseIgnored = KvString::lessnocase;
using KvInts = KvArray<int, KvMemoryAllocator<int>>;

// Benchmarks run in the order of registration by default, so those for a single thread must stay
// above the first one with otherThreadStarted.
BENCHMARK(pointerStd);
BENCHMARK(pointerKv);
BENCHMARK(pointerListStd);
BENCHMARK(pointerListKv);
BENCHMARK(readByIndex<std::vector<int>>);
BENCHMARK(readByIndex<KvInts>);
BENCHMARK(readByIterator<std::vector<int>>);
BENCHMARK(readByIterator<KvInts>);
BENCHMARK(append<std::vector<int>>);
BENCHMARK(append<KvInts>);
BENCHMARK(appendText<std::vector<KvString>>);
BENCHMARK(appendText<KvArray<KvString>>);
// One round handles 100,000 names, so 1 ms in the report means 10 ns for each name.
BENCHMARK(findNames<StdNames<CaseSensitive>>)->Unit(benchmark::kMillisecond);
BENCHMARK(findNames<KvNames<CaseSensitive>>)->Unit(benchmark::kMillisecond);
BENCHMARK(findNames<StdNames<CaseIgnored>>)->Unit(benchmark::kMillisecond);
BENCHMARK(findNames<KvNames<CaseIgnored>>)->Unit(benchmark::kMillisecond);
BENCHMARK(insertNames<StdNames<CaseSensitive>>)->Unit(benchmark::kMillisecond);
BENCHMARK(insertNames<KvNames<CaseSensitive>>)->Unit(benchmark::kMillisecond);
BENCHMARK(insertNames<StdNames<CaseIgnored>>)->Unit(benchmark::kMillisecond);
BENCHMARK(insertNames<KvNames<CaseIgnored>>)->Unit(benchmark::kMillisecond);

// From here on the process has a second thread.
BENCHMARK(pointerStd)->Name("pointerStd/threads")->Setup(otherThreadStarted);
// Has the setup too, so that it also works when a filter selects this line alone.
BENCHMARK(pointerKv)->Name("pointerKv/threads")->Setup(otherThreadStarted);
// This and the following lines have no setup: they rely on the thread that the two benchmarks
// above have started.
BENCHMARK(pointerListStd)->Name("pointerListStd/threads");
BENCHMARK(pointerListKv)->Name("pointerListKv/threads");
BENCHMARK(appendText<std::vector<KvString>>)->Name("appendText<std::vector<KvString>>/threads");
BENCHMARK(appendText<KvArray<KvString>>)->Name("appendText<KvArray<KvString>>/threads");

} // namespace
