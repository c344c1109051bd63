// The bit stream, compared with memcpy of the same values: a mix of bit doubles, bit longs, points and handles, as in
// objects.
#include "DwgStream.h"
#include "Timing.h"
#include <random>
#include <vector>

namespace {

// Both sides handle the same samples in the same order of fields: the baseline copies them one by
// one into a vector, the work sends them through the stream. Reading has to repeat the sequence of
// calls used for writing, since the values follow each other as bare bits.
struct Values {
  double real;
  KvInt32 number;
  KvGePoint3d point;
  KvUInt64 handle;
};
// Four fields in each of 4,096 samples make 16,384 values a turn.
constexpr int kKinds = 4, kCount = 4096;

const std::vector<Values>& samples() {
  static const std::vector<Values> values = [] {
    std::mt19937_64 random(7);
    std::uniform_real_distribution<double> coordinate(-1e4, 1e4);
    std::vector<Values> made(kCount);
    for (Values& v : made) {
      // One in eight is exactly 0 or 1, which a bit double stores in two bits without a number
      // behind them.
      v.real = random() % 8 ? coordinate(random) : static_cast<double>(random() % 2);
      // Seven in eight are below 256 and fit the form of a bit long with a single byte.
      v.number = static_cast<KvInt32>(random() % 8 ? random() % 256 : random());
      v.point.set(coordinate(random), coordinate(random), 0);
      // Between 0x10000 and 0xFFFFF, so every handle takes three bytes.
      v.handle = 0x10000 + random() % 0xF0000;
    }
    return made;
  }();
  return values;
}

void copyAll(std::vector<Values>& target) {
  for (int i = 0; i < kCount; ++i) {
    const Values& v = samples()[i];
    std::memcpy(&target[i].real, &v.real, sizeof v.real);
    std::memcpy(&target[i].number, &v.number, sizeof v.number);
    std::memcpy(&target[i].point, &v.point, sizeof v.point);
    std::memcpy(&target[i].handle, &v.handle, sizeof v.handle);
    // Keeps the compiler from merging the copies of several samples or dropping them.
    benchmark::ClobberMemory();
  }
}

void writeAll(KvDbDwgFiler& filer) {
  for (const Values& v : samples()) {
    filer.wrDouble(v.real);
    filer.wrInt32(v.number);
    filer.wrPoint3d(v.point);
    filer.wrDbHandle(v.handle);
  }
}

void readAll(KvDbDwgFiler& filer) {
  for (int i = 0; i < kCount; ++i) {
    benchmark::DoNotOptimize(filer.rdDouble());
    benchmark::DoNotOptimize(filer.rdInt32());
    benchmark::DoNotOptimize(filer.rdPoint3d());
    benchmark::DoNotOptimize(filer.rdDbHandle());
  }
}

template<class Work> void compare(benchmark::State& state, Work work) {
  std::vector<Values> target(kCount);
  const double seconds = compareWithMemcpy(
      state, [&] { copyAll(target); }, work);
  // For example, 0.016384 s over 100 turns is 10 ns for each of 1,638,400 values.
  state.counters["ns_per_value"] = seconds * 1e9 / (double(state.iterations()) * kCount * kKinds);
}

void write(benchmark::State& state) {
  KvBinaryData buffer;
  KvStaticRxObject<KvDwgStream> stream;
  compare(state, [&] {
    stream.openW(&buffer);
    writeAll(stream);
  });
}

void read(benchmark::State& state) {
  KvBinaryData buffer;
  KvStaticRxObject<KvDwgStream> stream;
  // The buffer is filled once beforehand, so that the turns only read.
  stream.openW(&buffer);
  writeAll(stream);
  stream.close();
  compare(state, [&] {
    stream.openR(&buffer);
    readAll(stream);
  });
}

BENCHMARK(write)->UseManualTime();
BENCHMARK(read)->UseManualTime();

} // namespace
