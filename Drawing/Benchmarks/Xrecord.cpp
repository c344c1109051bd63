// Writes and reads 100,000 xrecords with 20 values each through the bit stream, compared with memcpy of the same bytes.
#include "DbDatabase.h"
#include "DbXrecord.h"
#include "DwgStream.h"
#include "KvToolKit.h"
#include "ResBuf.h"
#include "Timing.h"
#include <vector>

namespace {

// Measures how fast xrecords pass through the bit stream of a drawing file, in memory and without
// a drawing. The records are filled with a mix of values and written once, which gives the buffer
// for reading and the size for memcpy. After that, copying takes turns with either writing or
// reading.
constexpr int kValues = 20;
const int kCount = sized(100000);

KvResBufPtr values(int seed) { // texts, numbers, points and ids in turn
  const KvResBufPtr first = KvResBuf::newRb(1, KvString().format(L"Value %d", seed));
  KvResBufPtr last = first;
  // Starts at 1 because the first text is already there: 19 more items make 20.
  for (int i = 1; i < kValues; ++i) {
    KvResBufPtr item;
    switch (i % 5) {
    case 0: item = KvResBuf::newRb(1, L"Some text"); break;
    case 1: item = KvResBuf::newRb(40, seed * 0.5 + i); break;
    case 2: item = KvResBuf::newRb(90, KvInt32(seed + i)); break;
    case 3: item = KvResBuf::newRb(10, KvGePoint3d(seed, i, 0)); break;
    // The + 1 keeps the handle of record 0 from being null.
    default: item = KvResBuf::newRb(330); item->setHandle(KvUInt64(seed) + 1);
    }
    // The result is the item just attached, so the chain grows at its end without being walked.
    last = last->setNext(item);
  }
  return first;
}

class FileStream : public KvStaticRxObject<KvDwgR21Stream> {
public:
  explicit FileStream(KvDb::DwgVersion version) : m_version(version) {}
  FilerType filerType() const override { return kFileFiler; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* = nullptr) const override { return m_version; }
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { wrDbHandle(id.getHandle()); }
  KvDbObjectId rdId(KvDb::ReferenceType) override { // the xrecords are not in a drawing
    // The handle must be read although it is not used, or the next value would start at the wrong
    // bit.
    rdDbHandle();
    return KvDbObjectId();
  }

private:
  KvDb::DwgVersion m_version;
};

void measure(benchmark::State& state, bool isReading) {
  kvInitializeDbCore(nullptr);
  {
    std::vector<KvDbXrecordPtr> xrecords;
    for (int i = 0; i < kCount; ++i) {
      xrecords.push_back(KvDbXrecord::createObject());
      kvThrowIfFailed(xrecords.back()->setFromRbChain(values(i)));
    }
    KvBinaryData buffer;
    FileStream stream(static_cast<KvDb::DwgVersion>(state.range(0)));
    const auto write = [&] {
      stream.openW(&buffer);
      for (const KvDbXrecordPtr& xrecord : xrecords) xrecord->dwgOutFields(&stream);
      stream.close();
    };
    write();
    std::vector<KvUInt8> target(buffer.size());
    // Rounded down: 25,000,050 bytes for 100,000 records give 250 each, and the last 50 are not
    // copied.
    const size_t share = buffer.size() / kCount;
    const auto copy = [&] { // copies the part of one xrecord after the other
      for (int i = 0; i < kCount; ++i)
        std::memcpy(&target[i * share], std::as_const(buffer).getPtr() + i * share, share);
      benchmark::ClobberMemory();
    };
    const auto read = [&] {
      stream.openR(&buffer);
      for (const KvDbXrecordPtr& xrecord : xrecords) kvThrowIfFailed(xrecord->dwgInFields(&stream));
    };
    const double seconds = isReading ? compareWithMemcpy(state, copy, read) : compareWithMemcpy(state, copy, write);
    // The seconds cover all iterations: 25,000,000 bytes written 10 times in 2 seconds are 125
    // MB/s.
    state.counters["MB_per_s"] = double(buffer.size()) * double(state.iterations()) / 1e6 / seconds;
  }
  kvUninitializeDbCore();
}

BENCHMARK_CAPTURE(measure, write, false)
    ->Arg(KvDb::vAC32)
    ->Arg(KvDb::vAC18)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, read, true)
    ->Arg(KvDb::vAC32)
    ->Arg(KvDb::vAC18)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

} // namespace
