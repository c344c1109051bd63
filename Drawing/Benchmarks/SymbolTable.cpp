// 100,000 records: adding them, the first lookup by name in a table that has just been read, and further lookups, each
// compared with a std::map with the same comparison function.
#include "Database/DbDatabaseState.h"
#include "Tables/DbDrawingTables.h"
#include "DbRegAppTable.h"
#include "DbSymUtl.h"
#include "KvToolKit.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Size.h"
#include <benchmark/benchmark.h>
#include <chrono>
#include <map>
#include <random>

namespace {

// Each benchmark builds its own Drawing, whose names come from a generator with a fixed seed, so
// the table and the map get the same names and the same questions. The two benchmarks for adding
// take the time by hand, around nothing but the calls that add. Those for lookups fill the drawing
// before the loop and let the library time the loop body. The names asked for are in upper case,
// so an answer depends on a comparison that ignores case.
const int kRecords = sized<int>(100000);
using Map = std::map<KvString, KvDbObjectId, KvString::lessnocase>;

class Drawing {
public:
  Drawing() {
    kvInitializeDbCore(nullptr);
    database = KvDbDatabase::createObject();
    KvDbDrawingTables::of(database).createTables();
    table = database->getRegAppTableId().safeOpenObject(KvDb::kForWrite);
    std::mt19937 random(7);
    // The index at the end makes each name unique, while the random number before it scatters the
    // names, so they do not arrive in sorted order.
    for (int i = 0; i < kRecords; ++i) names.push_back(KvString().format(L"Application %u-%d", random() % 1000, i));
    for (int i = 0; i < kRecords; ++i) { // a separate string for each lookup, with other upper and lower case
      asked.push_back(KvString(names[random() % kRecords].c_str()));
      asked.back().makeUpper();
    }
  }
  ~Drawing() {
    // Released by hand, because members are otherwise destroyed only after this body, when the
    // library is already uninitialized.
    table.release();
    database.release();
    kvUninitializeDbCore();
  }
  std::vector<KvDbRegAppTableRecordPtr> newRecords() const {
    std::vector<KvDbRegAppTableRecordPtr> records;
    for (const KvString& name : names) {
      records.push_back(KvDbRegAppTableRecord::createObject());
      records.back()->setName(name);
    }
    return records;
  }
  void fill() {
    for (const KvDbRegAppTableRecordPtr& record : newRecords()) table->add(record);
  }
  KvDbDatabasePtr database;
  KvDbSymbolTablePtr table;
  std::vector<KvString> names, asked;
};

// Only measures `add`, which gets a new drawing each time.
template<class Add> void addAll(benchmark::State& state, Add add) {
  for (auto _ : state) {
    Drawing drawing;
    // The records are made before the clock starts. The map, the records and the drawing are
    // destroyed after the time has been set, so that is not measured either.
    const auto records = drawing.newRecords();
    Map map;
    const auto start = std::chrono::steady_clock::now();
    for (const KvDbRegAppTableRecordPtr& record : records) add(drawing, map, record);
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
}

void addToTable(benchmark::State& state) {
  addAll(state, [](Drawing& drawing, Map&, KvDbRegAppTableRecord* record) { drawing.table->add(record); });
}

void addToDatabaseAndMap(benchmark::State& state) { // here, the records are also added to the drawing
  addAll(state, [](Drawing& drawing, Map& map, KvDbRegAppTableRecord* record) {
    map.emplace(record->getName(), drawing.database->addKvDbObject(record, drawing.table->objectId()));
  });
}

void firstLookupInTable(benchmark::State& state) {
  Drawing drawing;
  drawing.fill();
  for (auto _ : state) {
    // Repeated in each iteration; otherwise only the first one would find the table unsorted.
    implOf<KvDbSymbolTableImpl>(drawing.table)->needSorting();
    benchmark::DoNotOptimize(drawing.table->getAt(drawing.asked[0]));
  }
}

void firstLookupInMap(benchmark::State& state) {
  Drawing drawing;
  drawing.fill();
  for (auto _ : state) {
    // Built anew each time, as building it is the price of the first lookup in a map. Its
    // destruction is timed too.
    Map map;
    for (const KvDbObjectId& id : drawing.table->ids()) map.emplace(KvDbSymUtil::getSymbolName(id), id);
    benchmark::DoNotOptimize(map.find(drawing.asked[0]));
  }
}

template<class Find> void lookUp(benchmark::State& state, const Drawing& drawing, Find find) {
  // Wraps around at the end: with 100,000 names, 1,000,000 iterations ask for each entry ten
  // times.
  size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(find(drawing.asked[i++ % kRecords]));
}

void lookupInTable(benchmark::State& state) {
  Drawing drawing;
  drawing.fill();
  lookUp(state, drawing, [&](const KvString& name) { return drawing.table->getAt(name); });
}

void lookupInMap(benchmark::State& state) {
  Drawing drawing;
  drawing.fill();
  Map map;
  for (const KvDbObjectId& id : drawing.table->ids()) map.emplace(KvDbSymUtil::getSymbolName(id), id);
  // Each question is one of the added names in other case, so find has an entry to dereference.
  lookUp(state, drawing, [&](const KvString& name) { return map.find(name)->second; });
}

} // namespace

BENCHMARK(addToTable)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(addToDatabaseAndMap)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(firstLookupInTable)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(firstLookupInMap)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(lookupInTable)->Iterations(1000000);
BENCHMARK(lookupInMap)->Iterations(1000000);
