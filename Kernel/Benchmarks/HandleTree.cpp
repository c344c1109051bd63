// Looking up stubs by handle in a drawing with a million objects, compared with the standard hash map. The counter
// "bytes" is the memory that the container needs for each stub, without the stub itself.
#include "DbRoot/KvHandleTree.h"
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <random>
#include <unordered_map>

namespace {

constexpr KvUInt64 kObjects = 1000000;

struct Stub : KvDbStub {
  Stub(KvRxObject* database, const KvDbHandle& handle) : KvDbStub(database, handle) {}
};
class Factory : public KvDbStubFactory { // all stubs are in one block, whose size is not counted
public:
  Factory() : m_block(static_cast<Stub*>(::operator new(kObjects * sizeof(Stub)))) {}
  ~Factory() override { ::operator delete(m_block); }
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override {
    return new (m_block + m_n++) Stub(database, handle);
  }
  void freeStub(KvDbStub*) override {}

private:
  Stub* m_block;
  size_t m_n = 0;
};

size_t heapInUse() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

struct Tree {
  KvHandleTree tree{new Factory};
  void add(KvUInt64 handle) { tree.createObjectId(nullptr, handle); }
  KvDbStub* find(KvUInt64 handle) const { return tree.getObjectId(handle); }
};
struct HashMap {
  Factory factory;
  std::unordered_map<KvUInt64, KvDbStub*> map;
  void add(KvUInt64 handle) { map.emplace(handle, factory.createStub(nullptr, handle)); }
  KvDbStub* find(KvUInt64 handle) const {
    const auto hit = map.find(handle);
    return hit == map.end() ? nullptr : hit->second;
  }
};

// Uses every `step`th handle: 1 is like a new drawing, 20 like one that was edited for years.
template<class Container, bool inOrder> void lookUp(benchmark::State& state) {
  const KvUInt64 step = static_cast<KvUInt64>(state.range(0));
  std::vector<KvUInt64> handles(kObjects);
  for (KvUInt64 i = 0; i < kObjects; ++i) handles[i] = 1 + i * step;
  Container container;
  const size_t before = heapInUse();
  for (KvUInt64 handle : handles) container.add(handle);
  const double bytes = static_cast<double>(heapInUse() - before) / kObjects;
  if (!inOrder) std::shuffle(handles.begin(), handles.end(), std::mt19937_64(7));
  size_t i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(container.find(handles[i]));
    if (++i == kObjects) i = 0;
  }
  state.counters["bytes"] = bytes;
}

BENCHMARK(lookUp<Tree, true>)->Name("inOrder/tree")->Arg(1)->Arg(20);
BENCHMARK(lookUp<HashMap, true>)->Name("inOrder/hashMap")->Arg(1)->Arg(20);
BENCHMARK(lookUp<Tree, false>)->Name("random/tree")->Arg(1)->Arg(20);
BENCHMARK(lookUp<HashMap, false>)->Name("random/hashMap")->Arg(1)->Arg(20);

} // namespace
