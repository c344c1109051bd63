// Typed values in bytes. Extended data and xrecords use the same code, each with old and new texts.
#include "TestXData.h"

namespace {

using Form = KvXDataIteratorImpl;

std::string hex(const KvBinaryData& bytes) {
  std::string text;
  char digits[3];
  // Two digits and the terminating null fill the array. snprintf returns 2, so the null is not
  // appended.
  for (KvUInt8 byte : std::as_const(bytes)) text.append(digits, std::snprintf(digits, sizeof digits, "%02X", byte));
  return text;
}

class Entries : public XDataTest {
protected:
  // The range is empty at first and grows with what is written. Iterators work directly on the
  // fixture's bytes, so a test sees each change there.
  KvXDataIteratorPtr iterator(int form) { return kvdbNewXDataIterator(&bytes, 0, 0, form, true); }
  KvBinaryData bytes;
};

} // namespace

TEST_F(Entries, lieInBytesAsFilesHaveThem) {
  // Extended data has one byte for the code, less 1000, while xrecords have two bytes with the low
  // one first: 1002 is 0x03EA and becomes EA03. Texts begin with their length in two bytes, so
  // "abc" has 0300. Braces are a single byte in extended data but a text in xrecords. Handles take
  // eight bytes, high byte first in extended data and low byte first for code 330.
  const struct {
    int form, code;
    const KvChar* value; // read according to the type of the code
    const char* expected;
  } cases[] = {
      {Form::kXData, 1000, L"abc", "000300610062006300"},
      {Form::kXData | Form::kAnsiText, 1000, L"abc", "0003001E616263"},
      {Form::kXData, 1002, L"{", "0200"},
      {Form::kXData | Form::kAnsiText, 1002, L"}", "0201"},
      {Form::kXData, 1003, L"1A2B", "030000000000001A2B"},
      {Form::kXData, 1005, L"1A2B", "050000000000001A2B"},
      {Form::kXrecord, 1, L"abc", "01000300610062006300"},
      {Form::kXrecord | Form::kAnsiText, 1, L"abc", "010003001E616263"},
      {Form::kXrecord, 1002, L"}", "EA0301007D00"},
      {Form::kXrecord, 1005, L"1F", "ED03020031004600"},
      {Form::kXrecord, 330, L"2A", "4A012A00000000000000"},
  };
  for (const auto& c : cases) {
    bytes.clear();
    const KvResBufPtr value = KvResBuf::newRb(c.code);
    // Code 330 holds a real handle, not a text, so the value must be set as one.
    if (KvDxfCode::_getType(c.code) == KvDxfCode::SoftPointerId)
      value->setHandle(KvDbHandle(KvString(c.value)));
    else
      value->setString(c.value);
    const KvXDataIteratorPtr it = iterator(c.form);
    it->writeItem(value, nullptr);
    // Writing leaves the iterator behind the new entry, hence start() before reading.
    EXPECT_TRUE(it->done());
    EXPECT_EQ(hex(bytes), c.expected);
    it->start();
    EXPECT_EQ(*it->readItem(nullptr), *value) << c.expected;
  }
}

TEST_F(Entries, ofXrecordsTakeEveryType) {
  // The numbers would show a value cut short or read without its sign: 1 << 40 needs more than 32
  // bits, 1 << 20 more than 16, and others are negative.
  const KvResBufPtr values =
      list({rb(70, KvInt16(5)), rb(90, KvInt32(-5)), rb(160, KvInt64(1) << 40), rb(280, KvInt8(-1)), rb(290, true),
            rb(50, 0.5), rb(40, 1.5), rb(10, KvGePoint3d(1, 2, 3)), rb(8, L"Layer"), rb(1071, KvInt32(1) << 20)});
  const KvXDataIteratorPtr it = iterator(Form::kXrecord);
  for (KvResBufPtr value = values; !value.isNull(); value = value->next()) it->writeItem(value, nullptr);
  it->start();
  for (KvResBufPtr value = values; !value.isNull(); value = value->next()) EXPECT_EQ(*it->readItem(nullptr), *value);
  EXPECT_TRUE(it->done());
}

TEST_F(Entries, areFoundAndCutOut) {
  const KvXDataIteratorPtr writer = iterator(Form::kXData);
  for (const KvChar* name : {L"one", L"two", L"three"}) {
    writer->writeItem(rb(1000, name), nullptr);
    writer->writeItem(rb(1070, KvInt16(7)), nullptr);
  }
  const KvXDataIteratorPtr it = kvdbNewXDataIterator(&bytes, 0, bytes.size(), Form::kXData, false);
  // The search ignores case, and true makes it begin at the first entry.
  EXPECT_TRUE(it->seek(1000, L"TWO", true));
  const KvUInt32 from = it->position();
  // next() leaves the entry just found, so the search goes on to "three". The extra parentheses
  // keep the comma from splitting the macro's argument.
  EXPECT_TRUE((it->next(), it->seek(1000, false)));
  it->cut(from, it->position());
  // "two" and its number are gone, and the iterator stands on the entry that moved up into their
  // place.
  EXPECT_EQ(it->getString(), L"three");
  EXPECT_FALSE(it->seek(1000, L"two", true));
  EXPECT_TRUE(it->seek(1070, true) && (it->next(), it->seek(1070, false)));
  it->setInt32(1071, 100000); // longer than the old value
  EXPECT_EQ(it->getInt32(), 100000);
  it->next();
  // The new value takes four bytes instead of two, so the end must have moved along with it.
  EXPECT_TRUE(it->atEndOfApp());
}

TEST_F(Entries, holdLongValuesOrRefuseThem) {
  const KvXDataIteratorPtr it = kvdbNewXDataScratchIterator(&bytes, false);
  KvBinaryData chunk;
  chunk.resize(300, 0xAB);
  const KvResBufPtr binary = KvResBuf::newRb(1004);
  binary->setBinaryChunk(chunk);
  it->writeItem(binary, nullptr);
  // 300 bytes become two entries of 255 and 45, each with a byte for the code and one for the
  // length, 304 in all.
  EXPECT_EQ(bytes.size(), 2u + 255 + 2 + 45) << "the length is one byte";
  // 0x10000 characters are one more than a length of two bytes can express.
  EXPECT_EQ(errorCodeOf([&] { it->writeItem(rb(1000, KvString(L'x', 0x10000)), nullptr); }), eXdataSizeExceeded);
  // Code 70 belongs to xrecords and is refused in extended data.
  EXPECT_EQ(errorCodeOf([&] { it->writeItem(rb(70, KvInt16(1)), nullptr); }), eBadTypedData);
  // Neither refused write has left a part of its entry behind.
  EXPECT_EQ(bytes.size(), 304u);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

TEST_F(Entries, readNumbersThatAreNoneAsZero) {
  const KvXDataIteratorPtr it = kvdbNewXDataScratchIterator(&bytes, false);
  it->setDouble(1040, std::numeric_limits<double>::infinity());
  EXPECT_EQ(it->getDouble(), 0);
  // This replaces the infinity, because setDouble stays on its entry.
  it->setDouble(1040, -0.0);
  // -0.0 equals 0 in a comparison, so only the sign bit tells them apart.
  EXPECT_FALSE(std::signbit(it->getDouble()));
}
