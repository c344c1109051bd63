// Functions of the bit stream other than encoding: positions, lengths, versions, repairs and errors.
#include "DbFilerController.h"
#include "DbRoot/KvAuditInfo.h"
#include "DwgStream.h"
#include "KvTestHost.h"
#include "Loader.h"
#include <cmath>
#include <functional>
#include <limits>

namespace {

// Checks what the bit stream does besides encoding: it repairs values, follows the version and the
// controller, limits seeks, and refuses bad input. Most tests write through the stream of the
// fixture, rewind and read the same bits back without closing. Tests that depend on a version or a
// controller declare their own stream, which hides that of the fixture. The size of the data is
// compared only after close(), which cuts it at the current position.
constexpr double kInfinity = std::numeric_limits<double>::infinity(), kNaN = std::numeric_limits<double>::quiet_NaN();

struct OldStream : KvDwgStream {
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* = nullptr) const override { return KvDb::vAC14; }
};

// Makes the protected m_oldInt64 flag settable, so that a test can switch it between two reads of
// the same bits.
struct Controller : AuditingLoader {
  Controller() { version = KvDb::vAC24; }
  void setOldInt64() { m_oldInt64 = true; }
};

// Hands out whatever controller the test has put into own, which it does not delete.
struct ControlledStream : KvDwgStream {
  KvDbFilerController* controller() const override { return own; }
  KvDbFilerController* own = nullptr;
};

// data is declared before stream and so is destroyed after it, which matters because the stream
// holds its address.
struct DwgStream : KvTestHost {
  KvBinaryData data;
  KvStaticRxObject<KvDwgStream> stream;
  DwgStream() { stream.openW(&data); }
  void rewind() { stream.seek(0, KvDb::kSeekFromStart); }
};

} // namespace

TEST_F(DwgStream, readsWhatCannotBeACoordinateAsTheNearestThatCan) {
  // The value goes into x and z around a normal 5, so a repair that touched its neighbour would
  // show.
  for (double value : {kNaN, kInfinity, 1e-310, 1e200, -1e200}) stream.wrPoint3d({value, 5, value});
  stream.wrDouble(kNaN);
  stream.wrPoint2d({kInfinity, 1e200});
  rewind();
  // NaN, infinity and the denormal 1e-310 become 0, while 1e200 is cut to 1e100 with its sign
  // kept.
  for (double expected : {0.0, 0.0, 0.0, 1e100, -1e100}) {
    const KvGePoint3d point = stream.rdPoint3d();
    EXPECT_EQ(point.x, expected);
    EXPECT_EQ(point.y, 5);
    EXPECT_EQ(point.z, expected);
  }
  // The same stored double is read twice. rdDoubleNoCheck still finds NaN, so the repair happens
  // in rdDouble and not when writing.
  const KvUInt64 position = stream.tell();
  EXPECT_EQ(stream.rdDouble(), 0);
  stream.seek(static_cast<KvInt64>(position), KvDb::kSeekFromStart);
  EXPECT_TRUE(std::isnan(stream.rdDoubleNoCheck()));
  const KvGePoint2d flat = stream.rdPoint2d();
  EXPECT_TRUE(flat.x == 0 && flat.y == 1e100);
}

TEST_F(DwgStream, filesNormalsAlongZWithLengthOneAndNoTinyThickness) {
  // Lengths 5 and 3 are reduced to 1 with the sign kept, and a zero vector comes back as -1.
  for (double z : {5.0, -3.0, 0.0}) stream.wrExtrusion({0, 0, z});
  stream.wrThickness(1e-11);
  rewind();
  EXPECT_EQ(stream.rdExtrusion().z, 1);
  EXPECT_EQ(stream.rdExtrusion().z, -1);
  EXPECT_EQ(stream.rdExtrusion().z, -1);
  EXPECT_EQ(stream.rdThickness(), 0);
  // Confirms that the reads consumed exactly what was written.
  EXPECT_TRUE(stream.isEof());
}

TEST_F(DwgStream, oldFormatsHaveNoShortThicknessAndExtrusion) {
  KvStaticRxObject<OldStream> stream;
  stream.openW(&data);
  stream.wrExtrusion(KvGeVector3d::kZAxis);
  stream.wrThickness(0);
  // Extrusion (0, 0, 1) and thickness 0 take the codes 10 10 01 10, which makes 8 bits. The short
  // forms of newer versions would take one bit each.
  EXPECT_EQ(stream.tell(), 8u) << "four bit doubles of two bits";
  stream.seek(0, KvDb::kSeekFromStart);
  EXPECT_EQ(stream.rdExtrusion(), KvGeVector3d::kZAxis);
  EXPECT_EQ(stream.rdThickness(), 0);
}

TEST_F(DwgStream, someOldFilesKeepSevenBytesOfALongNumber) {
  Controller controller;
  KvStaticRxObject<ControlledStream> stream;
  stream.own = &controller;
  stream.openW(&data);
  // -1 is stored with all eight bytes 0xFF. With the flag set, only the lower 56 bits count, so
  // the same bits give the positive number 0xFFFFFFFFFFFFFF.
  stream.wrInt64(-1);
  stream.seek(0, KvDb::kSeekFromStart);
  EXPECT_EQ(stream.rdInt64(), -1);
  controller.setOldInt64();
  stream.seek(0, KvDb::kSeekFromStart);
  EXPECT_EQ(stream.rdInt64(), 0xFFFFFFFFFFFFFF);
  // Both reads together report one error and one fix, so the read without the flag adds none.
  EXPECT_TRUE(controller.audit.numErrors() == 1 && controller.audit.numFixes() == 1);
}

TEST_F(DwgStream, refusesBitsWithoutMeaningAndGoesOn) {
  // A long and a double both start with the code 11, which has no meaning here. For a handle, the
  // first byte 0xFF announces 15 bytes, more than the 8 that fit into its value.
  for (int i = 0; i < 16; ++i) stream.wrBool(true);
  KvUInt64 value = 0;
  const std::function<void()> readers[] = {[&] { stream.rdInt32(); }, [&] { stream.rdDouble(); },
                                           [&] { stream.rdHandleParts(value); }};
  for (const auto& read : readers) {
    rewind();
    EXPECT_EQ(errorCodeOf(read), eDwgObjectImproperlyRead);
    // A refused read still moves on, but must leave at least one of the 16 bits for rdBool.
    EXPECT_GT(stream.tell(), 0u);
    EXPECT_TRUE(stream.rdBool());
  }
}

TEST_F(DwgStream, seeksOnlyWithinItsLengthAndClosesAtThePosition) {
  stream.wrRawUInt32(0x04030201);
  EXPECT_EQ(errorCodeOf([&] { stream.seek(-1, KvDb::kSeekFromStart); }), eOutOfRange);
  EXPECT_EQ(errorCodeOf([&] { stream.seek(1, KvDb::kSeekFromEnd); }), eOutOfRange);
  // The smallest 64-bit number must not wrap around to a valid position when it is combined with
  // the current one.
  EXPECT_EQ(errorCodeOf([&] { stream.seek(std::numeric_limits<KvInt64>::min(), KvDb::kSeekFromCurrent); }),
            eOutOfRange);
  EXPECT_EQ(asserted("offset"), 3);
  EXPECT_EQ(stream.tell(), 32u);
  stream.seek(-15, KvDb::kSeekFromCurrent);
  EXPECT_EQ(stream.tell(), 17u);
  // Position 17 lies one bit into the third byte. close() keeps that byte whole, so its value 3
  // survives, and drops the fourth.
  stream.close();
  EXPECT_EQ(data, (KvBinaryData{1, 2, 3}));
  EXPECT_EQ(errorCodeOf([&] { stream.wrBool(true); }), eNotOpenForWrite);
}

TEST_F(DwgStream, neverWritesWhatItReads) {
  data = {1, 2};
  stream.openR(&std::as_const(data));
  EXPECT_EQ(errorCodeOf([&] { stream.wrUInt8(9); }), eNotOpenForWrite);
  // Takes all 16 bits, low byte first, so the next rdBool has nothing left.
  EXPECT_EQ(stream.rdRawUInt16(), 0x201);
  EXPECT_EQ(errorCodeOf([&] { stream.rdBool(); }), eDwgObjectImproperlyRead);
}

TEST_F(DwgStream, growsThroughLongRunsOfBytesAtOddPositions) {
  std::string bytes(100001, 0);
  // The pattern repeats only after 256 bytes, so bytes that are lost or moved by less show up.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 7);
  // One bit in front makes each following byte straddle two bytes of the data.
  stream.wrBool(true);
  stream.wrBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  stream.close();
  EXPECT_EQ(data.size(), bytes.size() + 1);
  stream.openR(&std::as_const(data));
  EXPECT_TRUE(stream.rdBool());
  std::string back(bytes.size(), 1);
  stream.rdBytes(back.data(), static_cast<KvUInt32>(back.size()));
  EXPECT_EQ(back, bytes);
  // 800009 of 800016 bits are used, and the 7 padding bits are too few for another byte.
  EXPECT_EQ(errorCodeOf([&] { stream.rdBytes(back.data(), 1); }), eDwgObjectImproperlyRead);
}

TEST_F(DwgStream, refusesTextsThatItsCountCannotTell) {
  // 65535 is the largest count that 16 bits can hold.
  const KvString longest(L'x', 65535), tooLong(L'x', 65536);
  KvStaticRxObject<KvDwgR21Stream> wide;
  KvBinaryData wideData;
  wide.openW(&wideData);
  for (KvDwgStream* each : {static_cast<KvDwgStream*>(&stream), static_cast<KvDwgStream*>(&wide)}) {
    each->wrString(longest);
    const KvUInt64 end = each->tell();
    EXPECT_EQ(errorCodeOf([&] { each->wrString(tooLong); }), eInvalidInput);
    // The length is checked before anything is written, so a refused text leaves no partial count
    // behind.
    EXPECT_EQ(each->tell(), end);
    each->seek(0, KvDb::kSeekFromStart);
    EXPECT_EQ(each->rdString(), longest);
  }
  EXPECT_EQ(asserted("units <= 0xffff"), 2);
}

TEST_F(DwgStream, dropsAStoredClosingZero) {
  stream.wrInt16(3);
  // The count of 3 includes the terminating zero of the literal, which rdString must leave out.
  stream.wrBytes("ab", 3);
  rewind();
  EXPECT_EQ(stream.rdString(), L"ab");
}

TEST_F(DwgStream, carriesTheEndOfARecordBitByBit) {
  // Moves the tail off the byte boundary, so reading it has to shift every bit.
  stream.wrBool(false);
  for (int bit : {1, 0, 1, 1, 0, 0, 1, 0, 1, 1, 1, 0, 1}) stream.wrBool(bit);
  stream.seek(1, KvDb::kSeekFromStart);
  KvBitBinaryData tail;
  EXPECT_EQ(kvDwgReadEndBits(&stream, tail), 13u);
  EXPECT_EQ(tail.bitSize(), 13u);
  // 10110010 11101 is aligned to the left and filled with zeros, giving B2 E8.
  EXPECT_EQ(tail, (KvBinaryData{0xB2, 0xE8}));

  KvBitBinaryData copy;
  stream.openW(&copy);
  stream.wrBool(true);
  EXPECT_EQ(kvDwgWriteEndBits(&stream, tail), 13u);
  stream.close();
  // The extra 1 shifts the tail by one bit: 11011001 011101 filled with zeros is D9 74.
  EXPECT_EQ(copy, (KvBinaryData{0xD9, 0x74}));
  // Only 14 bits were written, but after close() the size counts whole bytes.
  EXPECT_EQ(copy.bitSize(), 16u);
  // Resizing in bytes replaces the former size of 13 bits.
  tail.resize(1);
  EXPECT_EQ(tail.bitSize(), 8u);
  tail.resize(2, 0xFF);
  EXPECT_EQ(tail, (KvBinaryData{0xB2, 0xFF}));
  const KvSmartPtr<KvDbDwgFiler> another = kvdbCreateCopyFiler(nullptr, 0);
  EXPECT_THROW(kvDwgReadEndBits(another, tail), KvError_NotThatKindOfClass);
}

TEST_F(DwgStream, ofAFileMakesNoPointersOfBytes) {
  struct Forgetful : KvStaticRxObject<KvDwgStream> {
    FilerType filerType() const override { return kFileFiler; }
  } file;
  KvBinaryData bytes;
  // 16 bytes are more than a pointer takes, so the error cannot come from the end of the data.
  bytes.resize(16, 0x41);
  file.openR(&bytes);
  EXPECT_EQ(errorCodeOf([&] { file.rdSoftPointerId(); }), eNotImplemented);
  file.openW(&bytes);
  EXPECT_EQ(errorCodeOf([&] { file.wrHardPointerId(KvDbObjectId()); }), eNotImplemented);
}
