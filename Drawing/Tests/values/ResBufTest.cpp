// Result buffers: which code takes and answers what, and lists of them.
#include "ResBuf.h"
#include "Values.h"
#include <chrono>
#include <functional>
#include <gtest/gtest.h>

TEST(ResBuf, integersAreWidenedAndCutByTheGetters) {
  const Assertions quiet;
  // Marks a refused call in the table below, so no getter may be expected to return this number
  // itself.
  const int no = eInvalidResBuf;
  const struct {
    KvResBufPtr buffer;
    // Example: 40000 is 0x9C40. Its low byte 0x40 gives 64, and its 16 bits read as signed give
    // 40000 - 65536 = -25536, which the wider getters keep. As a bool, 0x12340000 gives 1 although
    // its low 16 bits are 0.
    KvInt64 asBool, asInt8, asInt16, asInt32, asInt64; // `no`: refused
  } cases[] = {
      {KvResBuf::newRb(290, true), 1, no, 1, no, no},
      {KvResBuf::newRb(280, KvUInt8(200)), no, -56, -56, -56, -56},
      {KvResBuf::newRb(70, KvUInt16(40000)), 1, 64, -25536, -25536, -25536},
      {KvResBuf::newRb(90, 0x12340000), 1, 0, 0, 0x12340000, 0x12340000},
      {KvResBuf::newRb(160, KvInt64(-1) << 40), no, no, no, no, KvInt64(-1) << 40},
      {KvResBuf::newRb(40, 1.0), no, no, no, no, no},
      {KvResBuf::newRb(), no, no, no, no, no},
  };
  for (const auto& c : cases) {
    const auto is = [&](KvInt64 expected, std::function<KvInt64()> get) {
      // Starts as the expected value, so that after a throw only the check of the error code
      // decides.
      KvInt64 got = expected;
      EXPECT_EQ(codeOf([&] { got = get(); }), expected == no ? no : eOk) << c.buffer->restype();
      EXPECT_EQ(got, expected) << c.buffer->restype();
    };
    is(c.asBool, [&] { return c.buffer->getBool(); });
    is(c.asInt8, [&] { return c.buffer->getInt8(); });
    is(c.asInt16, [&] { return c.buffer->getInt16(); });
    is(c.asInt32, [&] { return c.buffer->getInt32(); });
    is(c.asInt64, [&] { return c.buffer->getInt64(); });
  }
}
