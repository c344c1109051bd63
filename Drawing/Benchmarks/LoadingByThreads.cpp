// Loads a DWG file with a million lines by one thread and by several: as the first load of a process, where the memory
// is still new, and as the best of three. Each measurement runs in a process of its own.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "DbIO/Dwg/DwgWorkers.h"
#include "DbLine.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "Size.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <filesystem>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Goes through a pipe as raw bytes, so it must stay free of pointers and of members that own
// memory.
struct Seconds {
  double first = 0, best = 0;
};

// Runs work in a forked child that initializes the library itself, so no load benefits from memory
// that an earlier measurement has left behind. The result comes back through the pipe.
template<class Work> Seconds inOwnProcess(Work work) {
  int ends[2];
  if (pipe(ends) != 0) throw std::runtime_error("no pipe");
  if (const pid_t child = fork(); child == 0) {
    kvInitializeDbCore(nullptr);
    kvdbEntitiesModule();
    const Seconds result = work();
    // Ends the child at once, without running the exit handlers and destructors that it has
    // inherited from the benchmark program.
    _exit(write(ends[1], &result, sizeof result) == sizeof result ? 0 : 1);
  } else {
    // The parent has to close its copy of the writing end. Otherwise read would wait forever for a
    // child that ended without a result, instead of returning 0.
    close(ends[1]);
    Seconds result;
    const bool isDone = read(ends[0], &result, sizeof result) == sizeof result;
    close(ends[0]);
    waitpid(child, nullptr, 0);
    if (!isDone) throw std::runtime_error("the measuring process has failed");
    return result;
  }
}

Seconds save(const KvString& path) {
  KvStaticRxObject<KvDbHostAppServices> services;
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  for (int i = 0; i < sized(1000000); ++i) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setDatabaseDefaults(drawing);
    line->setStartPoint({i * 0.5, i % 1000 * 1.5, 0});
    line->setEndPoint({i * 0.5 + 10, i % 1000 * 1.5 + i % 7, 0});
    model->appendKvDbEntity(line);
  }
  drawing->writeFile(path);
  return {};
}

Seconds load(const KvString& path, unsigned threads) {
  // Set in the child before the first load, so it ends with that process and does not affect the
  // next measurement.
  KvDwgThreading::current().threads = threads;
  KvStaticRxObject<KvDbHostAppServices> services;
  Seconds result;
  // Run 0 is the first load, and runs 1 to 3 compete for the best. The best starts at ten times
  // the first, as a bound for them to undercut.
  for (int run = 0; run < 4; ++run) {
    const auto start = std::chrono::steady_clock::now();
    const KvDbDatabasePtr drawing = services.readFile(path);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (run == 0)
      result = {seconds, seconds * 10};
    else
      result.best = std::min(result.best, seconds);
  }
  return result;
}

void measure(benchmark::State& state) {
  // The process id keeps programs that run at the same time from sharing a file.
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("kv-lines-" + std::to_string(getpid()) + ".dwg");
  const KvString path = KvString::fromUtf8(file.string());
  inOwnProcess([&] { return save(path); });
  for (auto _ : state) {
    // The three processes run one after another, so they do not compete for processors.
    const Seconds one = inOwnProcess([&] { return load(path, 1); }), four = inOwnProcess([&] { return load(path, 4); }),
                  eight = inOwnProcess([&] { return load(path, 8); });
    state.SetIterationTime(one.best);
    // Below 1 means that threads help: 0.8 s against 2 s gives 0.4.
    state.counters["four/one"] = four.best / one.best;
    state.counters["eight/one"] = eight.best / one.best;
    state.counters["first one/one"] = one.first / one.best;
    state.counters["first four/one"] = four.first / one.first;
    state.counters["first eight/one"] = eight.first / one.first;
  }
  std::filesystem::remove(file);
}

BENCHMARK(measure)->Name("lines/byThreads")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
