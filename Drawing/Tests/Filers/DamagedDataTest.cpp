// For any input, reading must return a value or throw KvError, and must not allocate more memory than the data can
// fill.
#include "DbCopyFiler.h"
#include "DwgProxyFiler.h"
#include "FlatFiler.h"
#include "KvTestHost.h"
#include <cstdlib>
#include <functional>
#include <random>

namespace {
// Feeds random data to the bit stream, proxy, copy and flat filers and checks how they fail. The
// replaced operator new keeps the largest size requested in largestBlock. readAll draws calls from
// two tables, readers() for any filer and streamReaders() for bit streams, and swallows KvError,
// so another exception ends the test. The test resets largestBlock once the input exists and
// checks it after the last filer has read.
size_t largestBlock = 0;
}
// Also serves new[], whose default version forwards here. A size of 0 becomes 1 because malloc(0)
// may return null, which new must not do. A failed request throws std::bad_alloc, which readAll
// does not catch.
[[gnu::noinline]] void* operator new(size_t size) {
  largestBlock = std::max(largestBlock, size);
  void* block = std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  return block;
}
// Has to use malloc too, because the deletes below pass their blocks to free. Leaves largestBlock
// unchanged.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace {

using Reader = std::function<void(KvDbDwgFiler&)>;
using StreamReader = std::function<void(KvDwgStream&)>;

const std::vector<Reader>& readers() {
  static const std::vector<Reader> all = {
      [](auto& f) { f.rdBool(); },
      [](auto& f) { f.rdString(); },
      [](auto& f) {
        char bytes[19];
        f.rdBytes(bytes, sizeof bytes);
      },
      [](auto& f) { f.rdInt8(); },
      [](auto& f) { f.rdUInt8(); },
      [](auto& f) { f.rdInt16(); },
      [](auto& f) { f.rdInt32(); },
      [](auto& f) { f.rdInt64(); },
      [](auto& f) { f.rdAddress(); },
      [](auto& f) { f.rdDouble(); },
      [](auto& f) { f.rdDoubleNoCheck(); },
      [](auto& f) { f.rdDbHandle(); },
      [](auto& f) { f.rdSoftOwnershipId(); },
      [](auto& f) { f.rdHardOwnershipId(); },
      [](auto& f) { f.rdHardPointerId(); },
      [](auto& f) { f.rdSoftPointerId(); },
      [](auto& f) { f.rdPoint2d(); },
      [](auto& f) { f.rdPoint3d(); },
      [](auto& f) { f.rdVector2d(); },
      [](auto& f) { f.rdVector3d(); },
      [](auto& f) { f.rdScale3d(); },
      [](auto& f) { f.rdThickness(); },
      [](auto& f) { f.rdExtrusion(); },
      [](auto& f) {
        KvDbObjectIdArray ids;
        kvdbDwgInSoftPointerIds(&f, ids, false);
      },
  };
  return all;
}

// These calls need a KvDwgStream, so readAll draws them only when it is given one.
const std::vector<StreamReader>& streamReaders() {
  static const std::vector<StreamReader> all = {
      [](auto& s) { s.rdRawUInt16(); },
      [](auto& s) { s.rdRawUInt32(); },
      [](auto& s) { s.rdRawDouble(true); },
      [](auto& s) { s.rdDoubleWithDefault(2.5); },
      [](auto& s) {
        KvGePoint3d p;
        s.rdPointWithDefault(p, KvGePoint3d::kOrigin);
      },
      [](auto& s) {
        KvGePoint3d p, q;
        s.rdPoint3PairWDef(p, q);
      },
      [](auto& s) {
        KvUInt64 value;
        s.rdHandleParts(value);
      },
      [](auto& s) {
        KvBitBinaryData rest;
        s.rdEndBits(rest);
      },
  };
  return all;
}

constexpr KvUInt32 kLongest = 400;

// Reads values of random types until the end of the data, and continues after errors.
void readAll(std::mt19937& random, KvDbDwgFiler& filer, KvDwgStream* stream) {
  // Without a stream the choice stays below readers().size(), so the null pointer is never used.
  const size_t kinds = readers().size() + (stream ? streamReaders().size() : 0);
  // Makes fifty attempts even when the data has run out, so reads at the very end are tried as
  // well.
  for (int i = 0; i < 50; ++i) {
    const size_t kind = random() % kinds;
    try {
      // With 24 readers and 8 stream readers, kind 26 is streamReaders()[2], the raw double.
      if (kind < readers().size())
        readers()[kind](filer);
      else
        streamReaders()[kind - readers().size()](*stream);
    } catch (const KvError&) {
    }
  }
}

} // namespace

TEST_F(KvTestHost, damagedDataEndsInAValueOrAnError) {
  for (unsigned seed = 0; seed < 1000; ++seed) {
    SCOPED_TRACE(seed);
    // The seed fixes both the data and the calls, so a seed named in a failure repeats it.
    std::mt19937 random(seed);
    KvBitBinaryData data;
    // Gives 0 to 3199 bits, so the data may be empty or end inside a byte.
    data.setBitSize(random() % (8 * kLongest));
    // About a third of the bytes become 0x00 or 0xFF, which makes long runs of equal bits more
    // likely than random bytes would.
    for (KvUInt8& byte : data) byte = static_cast<KvUInt8>(random() % 3 ? random() : random() % 2 * 0xFF);
    largestBlock = 0;

    KvStaticRxObject<KvDwgStream> narrow;
    KvStaticRxObject<KvDwgR21Stream> wide;
    for (KvDwgStream* stream : {static_cast<KvDwgStream*>(&narrow), static_cast<KvDwgStream*>(&wide)}) {
      stream->openR(&std::as_const(data));
      readAll(random, *stream, stream);
      EXPECT_LE(stream->tell(), data.bitSize());
    }
    KvProxyStuff stuff;
    KvDwgProxyFiler proxy(nullptr, &stuff);
    proxy.openR(&data, &data);
    readAll(random, proxy, &proxy);

    const KvSmartPtr<KvStreamBuf> bytes = KvRxObjectImpl<KvMemoryStreamImpl<KvStreamBuf>, KvStreamBuf>::createObject();
    bytes->putBytes(data.getPtr(), data.size());
    KvStaticRxObject<KvDbDwgCopyFiler<KvDbDwgFilerWithStreamBuf>> copy;
    KvStaticRxObject<KvFlatFiler> flat;
    copy.setStreamBuf(bytes);
    flat.setStreamBuf(bytes);
    for (KvDbDwgFiler* filer : {static_cast<KvDbDwgFiler*>(&copy), static_cast<KvDbDwgFiler*>(&flat)}) {
      // Both filers share one buffer, and the first leaves it at an arbitrary position.
      bytes->rewind();
      readAll(random, *filer, nullptr);
    }
    // The limit is 6400 bytes for at most 400 bytes of data. A reader that reserved 65535 bytes on
    // the word of a damaged count would exceed it.
    ASSERT_LE(largestBlock, 16 * kLongest);
    asserted("");
  }
}
