// Writes and reads a DWG file with a million lines, compared with SQLite, which writes and reads as many rows with the
// same bytes in one transaction, on the same disk and synchronised. Times are the best of three; memory is in
// megabytes.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "DbIO/Dwg/DwgContainer.h"
#include "DbLine.h"
#include "HeapInUse.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "Size.h"
#include <benchmark/benchmark.h>
#include <chrono>
#include <filesystem>
#include <random>
#include <sqlite3.h>
#include <stdexcept>

namespace {

// The steps build on each other: the lines are drawn and saved, and the saved file is loaded in
// full and in part, then once more while the heap is watched. The object records and their map are
// then taken from that same file, so that SQLite stores the bytes that the drawing file holds.
// Rows must be inserted before they can be selected, and both files must exist when their sizes
// are compared. Everything lies in a temporary folder, which is removed after the measurement.
const size_t kLines = sized<size_t>(1000000);

template<class Work> double bestSeconds(Work work) { // the result of `work` is destroyed outside the measured time
  double best = 1e9;
  for (int run = 0; run < 3; ++run) {
    const auto start = std::chrono::steady_clock::now();
    [[maybe_unused]] const auto made = work();
    best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  return best;
}

class Rows {
public:
  Rows(const std::string& path, const char* first, const char* statement) {
    sqlite3_open(path.c_str(), &m_pFile);
    // Must run before the statement is prepared, because preparing an INSERT fails while its table
    // does not exist.
    run(first);
    sqlite3_prepare_v2(m_pFile, statement, -1, &m_pStatement, nullptr);
  }
  ~Rows() {
    // The statement goes first, since SQLite refuses to close a connection that still has one.
    sqlite3_finalize(m_pStatement);
    sqlite3_close(m_pFile);
  }
  void run(const char* text) {
    // The exception copies the message, so it stays readable after the connection is gone.
    if (sqlite3_exec(m_pFile, text, nullptr, nullptr, nullptr)) throw std::runtime_error(sqlite3_errmsg(m_pFile));
  }
  operator sqlite3_stmt*() const { return m_pStatement; }

private:
  sqlite3* m_pFile = nullptr;
  sqlite3_stmt* m_pStatement = nullptr;
};

bool insertRows(const std::string& path, const KvDwgBytes& records, const KvDwgObjectMap& map) {
  // Each of the three runs starts without a file; with the old one, CREATE TABLE would fail.
  std::filesystem::remove(path);
  Rows rows(path, "PRAGMA synchronous = FULL; BEGIN; CREATE TABLE objects (handle INTEGER PRIMARY KEY, record BLOB)",
            "INSERT INTO objects VALUES (?, ?)");
  for (const auto& [handle, place] : map) {
    sqlite3_bind_int64(rows, 1, static_cast<sqlite3_int64>(handle));
    // the size of the file record, and the 5 bytes around it
    sqlite3_bind_blob(rows, 2, &records[place], records[place] + 5, SQLITE_STATIC);
    // The blob was bound without a copy, so `records` must stay unchanged until the row is stored.
    sqlite3_step(rows);
    sqlite3_reset(rows);
  }
  // Part of the measured time, because this is where SQLite waits for the disk.
  rows.run("COMMIT");
  return true;
}

size_t selectRows(const std::string& path) {
  Rows rows(path, "BEGIN", "SELECT handle, record FROM objects");
  size_t sum = 0;
  while (sqlite3_step(rows) == SQLITE_ROW)
    sum += size_t(sqlite3_column_int64(rows, 0)) + *static_cast<const KvUInt8*>(sqlite3_column_blob(rows, 1)) +
           size_t(sqlite3_column_bytes(rows, 1));
  return sum;
}

struct Services : KvDbHostAppServices, KvDbHostAppProgressMeter { // measures the heap while it is watching
  // Without a meter, the timed loads do not pay for measuring the heap.
  KvDbHostAppProgressMeter* newProgressMeter() override { return isWatching ? this : nullptr; }
  // The meter is the services object itself, so there is nothing to free.
  void releaseProgressMeter(KvDbHostAppProgressMeter*) override {}
  void start(const KvString&) override {}
  void stop() override {}
  void setLimit(int) override {}
  void meterProgress() override {
    // Looks at the heap at every 10,000th step, so 25,000 steps give two samples; a short peak
    // between two samples goes unnoticed.
    if (++steps % 10000 == 0) peak = std::max(peak, heapInUse());
  }
  bool isWatching = false;
  size_t steps = 0, peak = 0;
};

// Draws connected lines on a grid of millimetres. Returns their handles.
std::vector<KvUInt64> drawLines(KvDbDatabase* drawing) {
  std::mt19937 random(1);
  std::vector<KvUInt64> handles;
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  // The remainder lies between 0 and 2000, so a step lies between -1000 and 1000, both included.
  const auto step = [&] { return static_cast<double>(random() % 2001) - 1000; };
  for (KvGePoint3d at; handles.size() < kLines;) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setDatabaseDefaults(drawing);
    line->setStartPoint(at);
    at.x += step();
    at.y += step();
    line->setEndPoint(at);
    handles.push_back(model->appendKvDbEntity(line).getHandle());
  }
  return handles;
}

void measure(benchmark::State& state, const std::string& dwg, const std::string& sqlite) {
  KvStaticRxObject<Services> services;
  const KvString path = KvString::fromUtf8(dwg);
  KvDbDatabasePtr drawing = services.createDatabase();
  const std::vector<KvUInt64> handles = drawLines(drawing);
  // The comma gives the lambda a value, which `bestSeconds` needs because it stores the result.
  const double saving = bestSeconds([&] { return drawing->writeFile(path), true; });
  // Otherwise the assignment below would free this drawing between the two readings of the heap,
  // and the difference would be too small.
  drawing.release();

  const double loading = bestSeconds([&] { return services.readFile(path); });
  const double partial = bestSeconds([&] {
    const KvDbDatabasePtr opened = services.readFile(path, false, true);
    // Opens one line in a hundred: 10,000 of a million.
    for (size_t i = 0; i < handles.size(); i += 100) opened->getKvDbObjectId(handles[i]).safeOpenObject();
    return opened;
  });
  const size_t before = heapInUse();
  // Switched on only after the timed loads.
  services.isWatching = true;
  drawing = services.readFile(path);
  state.counters["MB of drawing"] = static_cast<double>(heapInUse() - before) / 1e6;
  state.counters["MB at peak"] = static_cast<double>(services.peak - before) / 1e6;

  const auto file = KvDwgContainer::open(
      kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting).get());
  const KvDwgBytes records = file->whole(KvDwgSection::kObjects);
  KvDwgObjectMap map = file->objectMap();
  // Keeps the records of the lines and drops those of other objects. This relies on handles that
  // rise in the order of drawing, so that the first and the last one bound the range.
  std::erase_if(map,
                [&](const auto& entry) { return entry.handle < handles.front() || entry.handle > handles.back(); });
  const double inserting = bestSeconds([&] { return insertRows(sqlite, records, map); });
  const double selecting = bestSeconds([&] { return selectRows(sqlite); });

  state.SetIterationTime(loading);
  state.counters["s saving"] = saving;
  state.counters["saving/inserting"] = saving / inserting;
  state.counters["loading/reading"] = loading / selecting;
  state.counters["partial/loading"] = partial / loading;
  state.counters["size"] =
      static_cast<double>(std::filesystem::file_size(dwg)) / static_cast<double>(std::filesystem::file_size(sqlite));
}

void dwgAgainstSqlite(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  kvdbEntitiesModule();
  // A new GUID for each run keeps the files of two runs apart.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / kvSystemServices()->generateGuid().toUtf8();
  std::filesystem::create_directory(folder);
  for (auto _ : state) measure(state, folder / "lines.dwg", folder / "lines.sqlite");
  std::filesystem::remove_all(folder);
  kvUninitializeDbCore();
}

BENCHMARK(dwgAgainstSqlite)->Name("lines/load")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
