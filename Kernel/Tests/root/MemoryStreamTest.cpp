// The memory stream compared with a plain array of bytes.
#include "Assertions.h"
#include "KvMemoryStreamImpl.h"
#include "KvScratchStream.h"
#include <gtest/gtest.h>
#include <random>

namespace {
// Gives the code of a thrown KvError, or eOk if nothing is thrown. Other exceptions pass through
// and fail the test.
KvResult codeOf(auto action) {
  try {
    action();
  } catch (const KvError& error) {
    return error.code();
  }
  return eOk;
}

// Applies the same random steps to the stream and to a vector. The position stays between 0 and
// the size of the vector, and failed steps change neither, which the checks after each step
// confirm.
void compareWithBytes(auto& stream, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<KvUInt8> bytes, block(700), read(700);
  KvUInt64 position = 0;
  for (int step = 0; step < 20000; ++step) {
    // Mostly fewer than 20 bytes, sometimes up to 699, so a step may stay in a page or cross many.
    // The blocks of 700 bytes are always large enough.
    const KvUInt32 n = random() % (random() % 4 ? 20 : 700);
    switch (random() % 10) {
    case 0:
    case 1:
      for (KvUInt32 i = 0; i < n; ++i) block[i] = static_cast<KvUInt8>(random());
      stream.putBytes(block.data(), n);
      bytes.resize(std::max<size_t>(bytes.size(), position + n));
      std::copy_n(block.begin(), n, bytes.begin() + position);
      position += n;
      break;
    case 2:
      stream.putByte(static_cast<KvUInt8>(step));
      bytes.resize(std::max<size_t>(bytes.size(), position + 1));
      bytes[position++] = static_cast<KvUInt8>(step);
      break;
    case 3:
    case 4:
      if (position + n > bytes.size()) {
        ASSERT_EQ(codeOf([&] { stream.getBytes(read.data(), n); }), eEndOfData);
      } else {
        stream.getBytes(read.data(), n);
        ASSERT_TRUE(std::equal(read.begin(), read.begin() + n, bytes.begin() + position));
        position += n;
      }
      break;
    case 5:
      if (position == bytes.size())
        ASSERT_EQ(codeOf([&] { stream.getByte(); }), eEndOfData);
      else
        ASSERT_EQ(stream.getByte(), bytes[position++]);
      break;
    case 6:
    case 7: {
      const auto from = static_cast<KvDb::FilerSeekType>(random() % 3);
      const KvInt64 start = from == KvDb::kSeekFromStart ? 0 : from == KvDb::kSeekFromCurrent ? position : bytes.size();
      // Runs from one before the start to one after the end: with 10 bytes from -1 to 11, of which
      // -1 and 11 must be refused.
      const KvInt64 target = static_cast<KvInt64>(random() % (bytes.size() + 3)) - 1;
      // The stream gets the distance from the chosen origin, but returns the new position counted
      // from the start.
      if (target < 0 || target > static_cast<KvInt64>(bytes.size()))
        ASSERT_EQ(codeOf([&] { stream.seek(target - start, from); }), eEndOfData);
      else
        ASSERT_EQ(stream.seek(target - start, from), position = target);
      break;
    }
    case 8:
      // Only for streams that have reserve. The room must not count as content, so the length
      // stays the same.
      if constexpr (requires { stream.reserve(n); }) stream.reserve(bytes.size() + n);
      break;
    case 9:
      // Short streams are not cut, so that they can grow over many pages first.
      if (bytes.size() > 3000) stream.truncate(), bytes.resize(position);
      break;
    }
    ASSERT_EQ(stream.tell(), position) << "step " << step;
    ASSERT_EQ(stream.length(), bytes.size()) << "step " << step;
    if constexpr (requires { stream.isEof(); }) {
      ASSERT_EQ(stream.isEof(), position == bytes.size()) << "step " << step;
    }
  }
}
} // namespace

TEST(MemoryStream, behavesAsARunOfBytes) {
  // With pages of one byte each step crosses a page boundary; 7 is no power of two, so offsets
  // cannot be found by masking bits.
  for (KvUInt32 pageSize : {1, 7, 256}) {
    SCOPED_TRACE(pageSize);
    KvMemoryStreamImpl<KvMemoryStreamDummyBase> plain(pageSize);
    compareWithBytes(plain, pageSize);
    compareWithBytes(*KvMemoryStream::createNew(pageSize), pageSize + 1);
  }
}

TEST(ScratchStream, behavesAsARunOfBytes) {
  KvScratchStream stream;
  compareWithBytes(stream, 1);
}

TEST(MemoryStream, refusesPageSizesAndOriginsThatMeanNothing) {
  Assertions assertions;
  KvBlob blob(256);
  EXPECT_EQ(codeOf([&] { blob.setPageDataSize(0); }), eInvalidInput);
  EXPECT_EQ(codeOf([&] { blob.seek(0, static_cast<KvDb::FilerSeekType>(7)); }), eInvalidInput);
  blob.putByte(1);
  blob.setPageDataSize(16); // ignored, since it has pages
  EXPECT_EQ(blob.pageDataSize(), 256u);
  // The late change of the page size is reported by an assertion and not by an exception; it is
  // the only one here.
  EXPECT_EQ(Assertions::take().size(), 1u);
}

TEST(MemoryStream, copiesAPartToTheOtherStreamsPositionAndStaysWhereItWas) {
  const KvSmartPtr<KvMemoryStream> from = KvMemoryStream::createNew(7), to = KvMemoryStream::createNew(16);
  std::vector<KvUInt8> bytes(20000);
  // 31 is odd, so the values repeat only after 256 bytes, and a misplaced page shows.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<KvUInt8>(i * 31);
  from->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  from->seek(5, KvDb::kSeekFromStart);
  to->putByte(9);
  from->copyDataTo(to, 100); // to the end
  // The end is not included: bytes 10, 11 and 12 are copied. They follow the 19900 bytes of the
  // first copy, since each copy moves the position of the target.
  from->copyDataTo(to, 10, 13);
  EXPECT_EQ(from->tell(), 5u);
  ASSERT_EQ(to->length(), 1 + 19900 + 3u);
  std::vector<KvUInt8> copied(19903);
  to->seek(1, KvDb::kSeekFromStart);
  to->getBytes(copied.data(), 19903);
  EXPECT_TRUE(std::equal(bytes.begin() + 100, bytes.end(), copied.begin()));
  EXPECT_TRUE(std::equal(bytes.begin() + 10, bytes.begin() + 13, copied.end() - 3));
  // The range ends one byte beyond the 20000 that exist.
  EXPECT_EQ(codeOf([&] { from->copyDataTo(to, 0, 20001); }), eEndOfData);
  EXPECT_EQ(codeOf([&] { from->copyDataTo(from); }), eInvalidInput);
}
