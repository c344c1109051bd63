// Changes one line among a million and saves the drawing in place, compared with writing the whole file, on the same
// disk. Times are the best of three. The first of these saves follows a load, so `after load` is given separately.
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "RandomLines.h"
#include "Timing.h"
#include <algorithm>
#include <filesystem>
#include <fstream>

namespace {

// Writes a drawing of random lines to a file, then three times loads it, moves the start of one
// line and saves. Each run measures a save right after loading, a second save in place and a full
// write, in this order, and Cost keeps the time and the bytes of each kind. The time reported for
// the benchmark is that of the second save.
const int kLines = sized<int>(1000000);

double bytesWritten() { // by this process
  std::ifstream counts("/proc/self/io");
  // Goes through the file word by word; the values of other entries are simply read as names that
  // do not match. The result is 0 if the entry cannot be read.
  for (std::string name; counts >> name;)
    if (double bytes; name == "wchar:" && counts >> bytes) return bytes;
  return 0;
}

struct Cost {
  double seconds = 1e9, bytes = 0;
  template<class Work> static Cost of(Work work) {
    // The declarators are evaluated in order, so the count is taken before the work runs.
    const double before = bytesWritten(), seconds = secondsOf(work);
    return {seconds, bytesWritten() - before};
  }
  // Only the time is a minimum; the bytes are those of the latest run.
  void keepBest(const Cost& other) { seconds = std::min(seconds, other.seconds), bytes = other.bytes; }
};

void measure(benchmark::State& state, const KvString& path) {
  KvStaticRxObject<KvDbHostAppServices> services;
  KvDbDatabasePtr drawing = services.createDatabase();
  // A handle, because an id belongs to one database and each run loads a new one; change() looks
  // up the id again.
  const KvDbHandle line = drawRandomLines(drawing, kLines).back().getHandle();
  drawing->writeFile(path);
  const auto change = [&](double z) {
    KvDbLinePtr(drawing->getKvDbObjectId(line).safeOpenObject(KvDb::kForWrite))->setStartPoint({0, 0, z});
  };
  Cost inPlace, full, afterLoad;
  for (int run = 1; run <= 3; ++run) {
    drawing = services.readFile(path);
    // The three values differ, so every save has a real change to write: in run 2, z becomes 2,
    // then -2, then 0.
    change(run);
    afterLoad.keepBest(Cost::of([&] { drawing->save(path); }));
    change(-run);
    inPlace.keepBest(Cost::of([&] { drawing->save(path); }));
    change(0);
    full.keepBest(Cost::of([&] { drawing->writeFile(path); }));
  }
  state.SetIterationTime(inPlace.seconds);
  state.counters["s full"] = full.seconds;
  state.counters["time/full"] = inPlace.seconds / full.seconds;
  state.counters["after load/full"] = afterLoad.seconds / full.seconds;
  state.counters["bytes/full"] = inPlace.bytes / full.bytes;
}

void savingInPlace(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  kvdbEntitiesModule();
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / (kvSystemServices()->generateGuid().toUtf8() + ".dwg");
  for (auto _ : state) measure(state, KvString::fromUtf8(file.string()));
  std::filesystem::remove(file);
  kvUninitializeDbCore();
}

BENCHMARK(savingInPlace)->Name("lines/save in place")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
