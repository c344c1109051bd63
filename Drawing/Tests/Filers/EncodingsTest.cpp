// Compares all encodings of the bit stream with expected bits, at all eight bit positions.
#include "DwgStream.h"
#include <functional>
#include <gtest/gtest.h>

namespace {

// Parses a notation such as "01 xFF": single bits, or bytes as hexadecimal digits after an x.
std::string bitsOf(const std::string& notation) {
  std::string bits;
  // An x switches to hexadecimal digits and a space back to single bits, so "01 xFF" gives 01
  // followed by eight ones. Each byte group needs its own x.
  bool hex = false;
  for (char c : notation) {
    if (c == 'x' || c == ' ')
      hex = c == 'x';
    else if (!hex)
      bits += c;
    else
      for (int digit = std::stoi(std::string(1, c), nullptr, 16), i = 3; i >= 0; --i)
        bits += digit >> i & 1 ? '1' : '0';
  }
  return bits;
}

// Bit 0 is the highest bit of the first byte. The length is given in bits, so the padding of the
// last byte stays out of the comparison.
std::string bitsOf(const KvBinaryData& data, KvUInt64 length) {
  std::string bits;
  for (KvUInt64 i = 0; i < length; ++i) bits += data[static_cast<KvUInt32>(i / 8)] >> (7 - i % 8) & 1 ? '1' : '0';
  return bits;
}

// Holds one expected encoding. The functions hide the type of the value, so numbers, points,
// handles and texts fit into one list.
struct Encoding {
  std::string what, bits;
  std::function<void(KvDwgStream&)> write;
  std::function<void(KvDwgStream&)> readBack; // also compares the value
  // Selects KvDwgR21Stream, which stores texts in units of 16 bits instead of bytes.
  bool isR21 = false;
};

// Serves the types with one writing and one reading method, passed as pointers to members. The
// lambdas copy their captures because they run long after this function has returned. Values are
// compared with ==, so -0.0 may come back as 0.0.
template<class T, class W, class R> Encoding plain(const char* what, T value, const char* bits, W write, R read) {
  return {what, bitsOf(bits), [=](KvDwgStream& s) { (s.*write)(value); },
          [=](KvDwgStream& s) { EXPECT_EQ((s.*read)(), value); }};
}

// Reading needs the same default as writing, because the bits hold only what differs from it. For
// an equal value that is nothing but the code 00.
Encoding withDefault(double value, double defaultValue, const char* bits) {
  return {"double with default", bitsOf(bits), [=](KvDwgStream& s) { s.wrDoubleWithDefault(value, defaultValue); },
          [=](KvDwgStream& s) { EXPECT_EQ(s.rdDoubleWithDefault(defaultValue), value); }};
}

Encoding pointWithDefault(KvGePoint3d point, KvGePoint3d defaultValue, const char* bits) {
  return {"point with default", bitsOf(bits), [=](KvDwgStream& s) { s.wrPointWithDefault(point, defaultValue); },
          [=](KvDwgStream& s) {
            // Starts with values that no case uses, so a coordinate that the reader leaves
            // untouched is noticed.
            KvGePoint3d read(7, 7, 7);
            s.rdPointWithDefault(read, defaultValue);
            EXPECT_TRUE(read == point);
          }};
}

// The first bit tells whether both z are 0 and therefore left out. Then each coordinate of the
// first point is stored in full, followed by that of the second with the first as its default. For
// (1, 2, 0) and (1, 1, 0), x is 1.0 and 00, and y is 2.0 and 11 with 1.0 in full.
Encoding pointPair(KvGePoint3d a, KvGePoint3d b, const char* bits) {
  return {"point pair", bitsOf(bits), [=](KvDwgStream& s) { s.wrPoint3PairWDef(a, b); },
          [=](KvDwgStream& s) {
            KvGePoint3d p(7, 7, 7), q(7, 7, 7);
            s.rdPoint3PairWDef(p, q);
            EXPECT_TRUE(p == a && q == b);
          }};
}

// The first byte holds the code in its upper half and the number of value bytes in its lower half.
// Code 5 with 0x1234 gives 0x52, then 12 34 with the high byte first, unlike the numbers
// elsewhere. Value 0 needs no bytes.
Encoding handle(KvUInt8 code, KvUInt64 value, const char* bits) {
  return {"handle", bitsOf(bits), [=](KvDwgStream& s) { s.wrHandleParts(code, value); },
          [=](KvDwgStream& s) {
            KvUInt64 back;
            EXPECT_EQ(s.rdHandleParts(back) >> 4, code);
            EXPECT_EQ(back, value);
          }};
}

Encoding text(const wchar_t* value, const char* bits, bool isR21) {
  return {"text", bitsOf(bits), [=](KvDwgStream& s) { s.wrString(value); },
          [=](KvDwgStream& s) { EXPECT_EQ(s.rdString(), value); }, isR21};
}

// Lists the cases for all three tests, with bits written out by hand and not computed by the
// stream. The cases cover the limits between forms, such as 255 and 256 for a short.
const std::vector<Encoding>& encodings() {
  using S = KvDwgStream;
  // Not a real object. The pointer methods of the stream store the address itself, so its eight
  // distinct bytes show their order and it is never followed.
  const KvDbObjectId id(reinterpret_cast<KvDbStub*>(0x1122334455667788));
  // A 64-bit number starts with its count of bytes in three bits: 0x1234 needs two, so 010. Seven
  // bytes do not have a code of their own here and are stored as eight under 111. For doubles with
  // default 1.0, code 01 replaces the lower four bytes, and 10 the lower six, with bytes 4 and 5
  // first: 0x3FF0ABCD12345678 gives CD AB, then 78 56 34 12.
  static const std::vector<Encoding> all = {
      plain("bool", true, "1", &S::wrBool, &S::rdBool),
      plain("bool", false, "0", &S::wrBool, &S::rdBool),
      plain("int8", KvInt8(-2), "xFE", &S::wrInt8, &S::rdInt8),
      plain("uint8", KvUInt8(0xA5), "xA5", &S::wrUInt8, &S::rdUInt8),
      plain("raw 16 bits", KvUInt16(0x1234), "x3412", &S::wrRawUInt16, &S::rdRawUInt16),
      plain("raw 32 bits", KvUInt32(0x12345678), "x78563412", &S::wrRawUInt32, &S::rdRawUInt32),
      plain("bit short", KvInt16(0), "10", &S::wrInt16, &S::rdInt16),
      plain("bit short", KvInt16(1), "01 x01", &S::wrInt16, &S::rdInt16),
      plain("bit short", KvInt16(255), "01 xFF", &S::wrInt16, &S::rdInt16),
      plain("bit short", KvInt16(256), "11", &S::wrInt16, &S::rdInt16),
      plain("bit short", KvInt16(258), "00 x0201", &S::wrInt16, &S::rdInt16),
      plain("bit short", KvInt16(-1), "00 xFFFF", &S::wrInt16, &S::rdInt16),
      plain("bit long", 0, "10", &S::wrInt32, &S::rdInt32),
      plain("bit long", 255, "01 xFF", &S::wrInt32, &S::rdInt32),
      plain("bit long", 256, "00 x00010000", &S::wrInt32, &S::rdInt32),
      plain("bit long", -5, "00 xFBFFFFFF", &S::wrInt32, &S::rdInt32),
      plain("bit long long", KvInt64(0), "000", &S::wrInt64, &S::rdInt64),
      plain("bit long long", KvInt64(0x1234), "010 x3412", &S::wrInt64, &S::rdInt64),
      plain("bit long long", KvInt64(0x665544332211), "110 x112233445566", &S::wrInt64, &S::rdInt64),
      plain("bit long long", KvInt64(0x77665544332211), "111 x1122334455667700", &S::wrInt64, &S::rdInt64),
      plain("bit long long", KvInt64(-2), "111 xFEFFFFFFFFFFFFFF", &S::wrInt64, &S::rdInt64),
      plain("bit double", 0.0, "10", &S::wrDouble, &S::rdDouble),
      plain("bit double", -0.0, "10", &S::wrDouble, &S::rdDouble),
      plain("bit double", 1.0, "01", &S::wrDouble, &S::rdDouble),
      plain("bit double", -2.5, "00 x00000000000004C0", &S::wrDouble, &S::rdDoubleNoCheck),
      withDefault(2.5, 2.5, "00"),
      withDefault(std::bit_cast<double>(0x3FF0000012345678), 1.0, "01 x78563412"),
      withDefault(std::bit_cast<double>(0x3FF0ABCD12345678), 1.0, "10 xCDAB x78563412"),
      withDefault(2.0, 1.0, "11 x0000000000000040"),
      plain("2D point", KvGePoint2d(1, 2), "x000000000000F03F x0000000000000040", &S::wrPoint2d, &S::rdPoint2d),
      plain("2D vector", KvGeVector2d(0, 2), "x0000000000000000 x0000000000000040", &S::wrVector2d, &S::rdVector2d),
      plain("3D point", KvGePoint3d(0, 1, 2), "10 01 00 x0000000000000040", &S::wrPoint3d, &S::rdPoint3d),
      plain("3D vector", KvGeVector3d(2, 0, 1), "00 x0000000000000040 10 01", &S::wrVector3d, &S::rdVector3d),
      plain("scale", KvGeScale3d(1, 2, 1), "01 00 x0000000000000040 01", &S::wrScale3d, &S::rdScale3d),
      pointWithDefault({1, 5, 3}, {1, 2, 3}, "00 11 x0000000000001440 00"),
      pointPair({1, 2, 0}, {1, 1, 0}, "1 x000000000000F03F 00 x0000000000000040 11 x000000000000F03F"),
      pointPair({1, 2, 1}, {1, 2, 2},
                "0 x000000000000F03F 00 x0000000000000040 00 x000000000000F03F 11 x0000000000000040"),
      plain("thickness", 0.0, "1", &S::wrThickness, &S::rdThickness),
      plain("thickness", 1.0, "0 01", &S::wrThickness, &S::rdThickness),
      plain("extrusion", KvGeVector3d(0, 0, 1), "1", &S::wrExtrusion, &S::rdExtrusion),
      plain("extrusion", KvGeVector3d(0, 0, -1), "0 10 10 00 x000000000000F0BF", &S::wrExtrusion, &S::rdExtrusion),
      plain("extrusion", KvGeVector3d(0, 1, 0), "0 10 01 10", &S::wrExtrusion, &S::rdExtrusion),
      handle(3, 0, "x30"),
      handle(5, 0x1234, "x521234"),
      handle(0, 0x1122334455667788, "x081122334455667788"),
      plain("soft pointer", id, "00 x8877665544332211", &S::wrSoftPointerId, &S::rdSoftPointerId),
      plain("hard pointer", id, "01 x8877665544332211", &S::wrHardPointerId, &S::rdHardPointerId),
      plain("soft owner", id, "10 x8877665544332211", &S::wrSoftOwnershipId, &S::rdSoftOwnershipId),
      plain("hard owner", id, "11 x8877665544332211", &S::wrHardOwnershipId, &S::rdHardOwnershipId),
      text(L"", "10", false),
      text(L"abc", "01 x03 x616263", false),
      text(L"", "10", true),
      text(L"a\x03A9\x1F600", "01 x04 x6100 xA903 x3DD8 x00DE", true),
  };
  return all;
}

// Runs the check for each encoding at bit offsets 0 to 7, with new streams each time, so no state
// passes from one case to the next. A value that starts on a byte boundary takes other paths
// through shifts and masks than one that does not.
template<class Check> void atEveryPosition(Check check) {
  for (const Encoding& encoding : encodings()) {
    for (unsigned position = 0; position < 8; ++position) {
      SCOPED_TRACE(encoding.what + " " + encoding.bits + " at bit " + std::to_string(position));
      KvStaticRxObject<KvDwgStream> narrow;
      KvStaticRxObject<KvDwgR21Stream> wide;
      // The cast gives both branches a common type, so the check receives a reference to the
      // chosen stream and not a copy.
      check(encoding, position, encoding.isR21 ? static_cast<KvDwgStream&>(wide) : narrow);
    }
  }
}

} // namespace

TEST(Encodings, areWrittenAndReadBackExactly) {
  atEveryPosition([](const Encoding& encoding, unsigned position, KvDwgStream& stream) {
    // Known bits on both sides show whether an encoding starts and ends exactly where it should.
    const std::string before(position, '1'), after = "101";
    KvBinaryData data;
    stream.openW(&data);
    for (char bit : before) stream.wrBool(bit == '1');
    encoding.write(stream);
    for (char bit : after) stream.wrBool(bit == '1');
    // Has to be taken before closing, because the data itself knows only whole bytes.
    const KvUInt64 length = stream.length();
    stream.close();
    ASSERT_EQ(bitsOf(data, length), before + encoding.bits + after);
    // A started byte counts in full: 7 bits take one byte and 9 take two.
    ASSERT_EQ(data.size(), (length + 7) / 8);

    stream.openR(&data);
    stream.seek(position, KvDb::kSeekFromStart);
    encoding.readBack(stream);
    // Reading must stop right behind the encoding, before the 101 that follows.
    EXPECT_EQ(stream.tell(), position + encoding.bits.size());
  });
}

TEST(Encodings, overwriteNothingButTheirOwnBits) {
  atEveryPosition([](const Encoding& encoding, unsigned position, KvDwgStream& stream) {
    // 384 bits exceed the longest encoding, a point pair of 263 bits, even at offset 7. Ones show
    // up any zero that is written outside the encoding.
    const std::string ones(8 * 48, '1');
    KvBinaryData data;
    stream.openW(&data);
    for (size_t i = 0; i < ones.size(); ++i) stream.wrBool(true);
    stream.seek(position, KvDb::kSeekFromStart);
    encoding.write(stream);
    // close() cuts the data at the current position, so without this the ones behind the encoding
    // would be lost.
    stream.seek(0, KvDb::kSeekFromEnd);
    stream.close();
    std::string expected = ones;
    // Equal lengths are replaced, so all other bits must still be ones.
    expected.replace(position, encoding.bits.size(), encoding.bits);
    EXPECT_EQ(bitsOf(data, ones.size()), expected);
  });
}

TEST(Encodings, cutShortAreRefusedWhereverTheyEnd) {
  atEveryPosition([](const Encoding& encoding, unsigned position, KvDwgStream& stream) {
    KvBinaryData data;
    stream.openW(&data);
    for (unsigned i = 0; i < position; ++i) stream.wrBool(true);
    encoding.write(stream);
    const KvUInt64 end = stream.length();
    stream.close();
    stream.openR(&data);
    // The last byte still contains the missing bit, so the end has to be moved explicitly, and
    // after openR. A bool at offset 0 ends at bit 1, which leaves it no bits at all.
    stream.curtailEndBit(end - 1);
    stream.seek(position, KvDb::kSeekFromStart);
    // Leaving out just the last bit is the hardest case, since everything before it reads
    // normally. The exception must come before readBack compares the value.
    EXPECT_THROW(encoding.readBack(stream), KvError_DwgObjectImproperlyRead);
  });
}
