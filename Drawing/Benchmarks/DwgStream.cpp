// The bit stream against memcpy of the same values: a mix of bit doubles, bit longs, points and handles, as records have them.
#include "DwgStream.h"
#include <benchmark/benchmark.h>
#include <random>
#include <vector>

namespace {

struct Values {
  double real;
  KvInt32 number;
  KvGePoint3d point;
  KvUInt64 handle;
};
constexpr int kKinds = 4, kCount = 4096;

const std::vector<Values>& samples() {
  static const std::vector<Values> values = [] {
    std::mt19937_64 random(7);
    std::uniform_real_distribution<double> coordinate(-1e4, 1e4);
    std::vector<Values> made(kCount);
    for (Values& v : made) {
      v.real = random() % 8 ? coordinate(random) : static_cast<double>(random() % 2);
      v.number = static_cast<KvInt32>(random() % 8 ? random() % 256 : random());
      v.point.set(coordinate(random), coordinate(random), 0);
      v.handle = 0x10000 + random() % 0xF0000;
    }
    return made;
  }();
  return values;
}

void report(benchmark::State& state) {
  state.counters["time_per_value"] = benchmark::Counter(double(state.iterations()) * kCount * kKinds,
                                                        benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void writeAll(KvDbDwgFiler& stream) {
  for (const Values& v : samples()) {
    stream.wrDouble(v.real);
    stream.wrInt32(v.number);
    stream.wrPoint3d(v.point);
    stream.wrDbHandle(v.handle);
  }
}

void copy(benchmark::State& state) {
  std::vector<Values> target(kCount);
  for (auto _ : state) {
    for (int i = 0; i < kCount; ++i) {
      const Values& v = samples()[i];
      std::memcpy(&target[i].real, &v.real, sizeof v.real);
      std::memcpy(&target[i].number, &v.number, sizeof v.number);
      std::memcpy(&target[i].point, &v.point, sizeof v.point);
      std::memcpy(&target[i].handle, &v.handle, sizeof v.handle);
      benchmark::ClobberMemory();
    }
  }
  report(state);
}

void write(benchmark::State& state) {
  KvBinaryData buffer;
  KvStaticRxObject<KvDwgStream> stream;
  for (auto _ : state) {
    stream.openW(&buffer);
    writeAll(stream);
    benchmark::ClobberMemory();
  }
  report(state);
}

void read(benchmark::State& state) {
  KvBinaryData buffer;
  KvStaticRxObject<KvDwgStream> stream;
  stream.openW(&buffer);
  writeAll(stream);
  stream.close();
  KvDbDwgFiler& filer = stream;
  for (auto _ : state) {
    stream.openR(&buffer);
    for (int i = 0; i < kCount; ++i) {
      benchmark::DoNotOptimize(filer.rdDouble());
      benchmark::DoNotOptimize(filer.rdInt32());
      benchmark::DoNotOptimize(filer.rdPoint3d());
      benchmark::DoNotOptimize(filer.rdDbHandle());
    }
  }
  report(state);
}

BENCHMARK(copy);
BENCHMARK(write);
BENCHMARK(read);

} // namespace
