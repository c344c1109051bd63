// Writes a million lines to a DXF text and reads it, compared with plain loops that only convert the same numbers to
// text and the same text to numbers. "peak" is the maximum heap size during reading, and "drawing" what remains, both
// as multiples of the text size.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLine.h"
#include "HeapInUse.h"
#include "KvMemoryStream.h"
#include "KvToolKit.h"
#include "Timing.h"
#include <benchmark/benchmark.h>
#include <charconv>
#include <climits>
#include <cstring>
#include <random>

namespace {

const size_t kLines = sized<size_t>(1000000);

struct WatchingHost : KvDbHostAppServices, KvDbHostAppProgressMeter {
  KvDbHostAppProgressMeter* newProgressMeter() override { return this; }
  void releaseProgressMeter(KvDbHostAppProgressMeter*) override {}
  void start(const KvString&) override {}
  void setLimit(int) override {}
  void meterProgress() override {}
  void stop() override { peak = heapInUse(); } // called at the end of loading, when both the text and the drawing exist
  size_t peak = 0;
};

void writePlainly(const std::vector<double>& numbers) {
  const auto text = std::make_unique_for_overwrite<char[]>(numbers.size() * 32);
  char* next = text.get();
  for (const double number : numbers) {
    next = std::to_chars(std::copy_n(" 10\r\n", 5, next), next + 30, number).ptr;
    next = std::copy_n("\r\n", 2, next);
  }
  benchmark::DoNotOptimize(next);
}

void readPlainly(const std::string& text) {
  double sum = 0;
  int code = 0;
  bool isCode = true;
  for (const char *line = text.data(), *end = line + text.size(); line < end; isCode = !isCode) {
    const auto* last = static_cast<const char*>(std::memchr(line, '\n', static_cast<size_t>(end - line)));
    while (*line == ' ') ++line;
    if (isCode)
      std::from_chars(line, last, code);
    else if (double number = 0; code >= 10 && code < 60 && std::from_chars(line, last, number).ptr)
      sum += number;
    line = last + 1;
  }
  benchmark::DoNotOptimize(sum);
}

KvDbDatabasePtr drawLines(KvDbHostAppServices& host, const std::vector<double>& numbers) {
  const KvDbDatabasePtr drawing = host.createDatabase();
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  for (size_t i = 0; i < numbers.size(); i += 6) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint({numbers[i], numbers[i + 1], numbers[i + 2]});
    line->setEndPoint({numbers[i + 3], numbers[i + 4], numbers[i + 5]});
    model->appendKvDbEntity(line);
  }
  return drawing;
}

void linesThroughDxf(benchmark::State& state) {
  mallopt(M_MMAP_MAX, 0); // so that the second round reuses its memory, like the plain loops
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  kvInitializeDbCore(nullptr);
  std::vector<double> numbers(6 * kLines);
  std::mt19937_64 random(1);
  for (double& number : numbers) number = std::uniform_real_distribution(-1000.0, 1000.0)(random);
  KvStaticRxObject<WatchingHost> host;
  for (auto _ : state) {
    const KvDbDatabasePtr drawing = drawLines(host, numbers);
    const KvSmartPtr<KvMemoryStream> file = KvMemoryStream::createNew(1 << 20);
    const double writing = secondsOf([&] { drawing->writeFile(file.get(), {KvDb::kDxf}); });
    state.counters["write/plain"] = writing / secondsOf([&] { writePlainly(numbers); });
    std::string text(file->length(), 0);
    file->rewind();
    file->getBytes(text.data(), static_cast<KvUInt32>(text.size()));

    const size_t before = heapInUse();
    KvDbDatabasePtr again;
    const double reading = secondsOf([&] { again = host.readFile(file.get()); });
    state.counters["read/plain"] = reading / secondsOf([&] { readPlainly(text); });
    state.counters["peak"] = static_cast<double>(host.peak - before) / static_cast<double>(text.size());
    state.counters["drawing"] = static_cast<double>(heapInUse() - before) / static_cast<double>(text.size());
    state.counters["text_bytes"] = static_cast<double>(text.size());
    state.counters.try_emplace("cold_write/plain", state.counters["write/plain"]); // while the heap still has to grow
    state.counters.try_emplace("cold_read/plain", state.counters["read/plain"]);
    state.counters["write_s"] = writing;
    state.counters["read_s"] = reading;
  }
  kvUninitializeDbCore();
}

BENCHMARK(linesThroughDxf)->Name("dxf/lines")->Iterations(2)->Unit(benchmark::kMillisecond);

} // namespace
