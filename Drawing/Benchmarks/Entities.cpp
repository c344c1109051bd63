// Operations that all entities share, on a million entities, compared with plain code that does the same: changing a
// colour, writing the common fields, and calculating the extents of a polyline. "bytes" is the memory of one entity
// without data, including all tables that refer to it.
#include "DbDatabase.h"
#include "DbEntity.h"
#include "DwgStream.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiWorldDraw.h"
#include "HeapInUse.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <vector>

namespace {

// A drawing full of entities without data serves as the common ground. One benchmark opens each
// entity by its id and recolours it, against lookups in a hash map; another keeps all entities
// open and passes their fields through a stream; the last asks one entity for its extents. Their
// baselines take turns with the work, so the ratios are what counts.
const size_t kEntities = sized<size_t>(1000000);

// Drawn by the entity and also read by the plain loop, so that both compute the box of the same
// 100 points.
const std::vector<KvGePoint3d> kWave = [] {
  std::vector<KvGePoint3d> points;
  for (int i = 0; i < 100; ++i) points.emplace_back(i, std::sin(i), 0);
  return points;
}();

class Wave : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Wave);
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    draw->geometry().polyline(static_cast<KvInt32>(kWave.size()), kWave.data());
    return true;
  }
};
KV_CONS_DEFINE_MEMBERS(Wave, KvDbEntity, KvDbNewObject<Wave>);

struct Drawing {
  explicit Drawing(size_t count = kEntities) {
    kvInitializeDbCore(nullptr);
    // Needs the running library, and must come before the first object of the class is created.
    Wave::rxInit();
    database = KvDbDatabase::createObject();
    database->initialize(KvDb::kMetric);
    // Reserved before the heap is read, so that this list does not count as memory of the
    // entities.
    ids.reserve(count);
    const size_t before = heapInUse();
    while (ids.size() < count) {
      const KvDbEntityPtr wave = Wave::createObject();
      wave->setDatabaseDefaults(database);
      ids.push_back(database->addKvDbObject(wave));
    }
    bytes = static_cast<double>(heapInUse() - before) / static_cast<double>(count);
  }
  ~Drawing() {
    // Released by hand, because members are destroyed only after this body, when the library has
    // already stopped.
    database.release();
    Wave::rxUninit();
    kvUninitializeDbCore();
  }
  KvDbDatabasePtr database;
  std::vector<KvDbObjectId> ids;
  double bytes;
};

void recolor(benchmark::State& state) {
  struct Plain { // of similar size
    virtual ~Plain() = default;
    KvCmEntityColor color;
    char others[168] = {};
  };
  const Drawing drawing;
  std::unordered_map<size_t, std::shared_ptr<Plain>> map;
  for (size_t i = 0; i < kEntities; ++i) map.emplace(i, new Plain);
  size_t round = 0;
  const auto inMap = [&] {
    // The baseline runs first in each turn and raises the number that both sides use, so every
    // entity gets a colour other than its last one. The index stays between 1 and 255: with i =
    // 254 and round 1 it is 255 % 255 + 1 = 1.
    ++round;
    for (size_t i = 0; i < kEntities; ++i)
      std::shared_ptr<Plain>(map.find(i)->second)->color.setColorIndex((i + round) % 255 + 1);
  };
  compareInTurns(state, "times_plain", inMap, [&] {
    for (size_t i = 0; i < kEntities; ++i)
      (void)KvDbEntityPtr(drawing.ids[i].openObject(KvDb::kForWrite))->setColorIndex((i + round) % 255 + 1);
  });
  state.counters["bytes"] = drawing.bytes;
}

class FileStream : public KvStaticRxObject<KvDwgR21Stream> { // also writes ids among the values
public:
  explicit FileStream(KvDbDatabase* database) : m_pDatabase(database) {}
  FilerType filerType() const override { return kFileFiler; }
  KvDbDatabase* database() const override { return m_pDatabase; }

private:
  // Only the handle is written, without the type of reference, and `rdId` looks it up in the same
  // database. The bytes therefore make sense only together with that database.
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { wrDbHandle(id.getHandle()); }
  KvDbObjectId rdId(KvDb::ReferenceType) override { return m_pDatabase->getKvDbObjectId(rdDbHandle()); }
  // Not owned, so the drawing must outlive the stream.
  KvDbDatabase* m_pDatabase;
};

// The baseline copies the 64 bytes that the fields of each entity occupy in memory.
template<bool reads> void fileFields(benchmark::State& state) {
  const Drawing drawing;
  // Opened before the clock starts, so that opening is not measured. Declared after the drawing,
  // so that the entities are let go before the database is released.
  std::vector<KvDbEntityPtr> entities;
  std::vector<std::unique_ptr<char[]>> plain;
  for (const KvDbObjectId& id : drawing.ids) entities.push_back(id.openObject(KvDb::kForWrite));
  while (plain.size() < kEntities) plain.push_back(std::make_unique<char[]>(176));
  std::vector<char> copied(64 * kEntities);
  FileStream stream(drawing.database);
  KvBinaryData bytes;
  const auto write = [&] {
    stream.openW(&bytes);
    for (const KvDbEntityPtr& entity : entities) entity->dwgOutFields(&stream);
    stream.close();
  };
  const auto read = [&] {
    stream.openR(&bytes);
    // Nothing separates one entity from the next, so they must be read in the order in which they
    // were written. A failure stops the benchmark instead of giving a time for half the work.
    for (const KvDbEntityPtr& entity : entities) kvThrowIfFailed(entity->dwgInFields(&stream));
  };
  const auto copy = [&] {
    for (size_t i = 0; i < kEntities; ++i) std::memcpy(&copied[64 * i], plain[i].get(), 64);
    benchmark::ClobberMemory();
  };
  // Gives the reading variant its data before the first turn.
  write();
  compareWithMemcpy(state, copy, [&] { reads ? read() : write(); });
}

KvGeExtents3d extentsByLoop() {
  // Starts from a real point, so that the box contains nothing but the wave.
  KvGePoint3d low = kWave[0], high = low;
  for (const KvGePoint3d& p : kWave) {
    low.set(std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z));
    high.set(std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z));
  }
  return {low, high};
}

void extents(benchmark::State& state) {
  constexpr int kTimes = 1000; // a single one is too short to be measured
  const Drawing drawing(1);
  const KvDbEntityPtr wave = drawing.ids[0].openObject();
  const auto byLoop = [] {
    for (int i = 0; i < kTimes; ++i) benchmark::DoNotOptimize(extentsByLoop());
  };
  compareInTurns(state, "times_plain", byLoop, [&] {
    KvGeExtents3d box;
    for (int i = 0; i < kTimes; ++i) benchmark::DoNotOptimize(wave->getGeomExtents(box));
  });
}

BENCHMARK(recolor)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(fileFields<false>)->Name("fields/write")->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(fileFields<true>)->Name("fields/read")->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
// An iteration makes 1,000 calls, so a reported time of 700 microseconds means 700 nanoseconds a
// call.
BENCHMARK(extents)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace
