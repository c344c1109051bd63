/*
 * Writes lines in each character format to a memory stream and reads them back, with the format
 * given and with it detected. Both tests fill a stream, rewind it and let linesOf collect lines
 * until getString returns false. Line ends of different kinds and a line that never ends are tried
 * as well.
 */
#include "KvError.h"
#include "KvMemoryStream.h"
#include "KvStringBuf.h"
#include "PrintText.h"
#include <gtest/gtest.h>

namespace {
std::vector<KvString> linesOf(KvStreamBuf* stream, KvStringBuf::CharFormat format = KvStringBuf::kDetect,
                              KvCodePageId page = kCpUndefined) {
  KvSmartPtr<KvStringBuf> reader = KvRxObjectImpl<KvStringBuf>::createObject();
  reader->init(stream, format, page);
  std::vector<KvString> lines;
  for (KvString line; reader->getString(line);) lines.push_back(line);
  return lines;
}
} // namespace

TEST(Lines, writtenInEveryFormatAreDetectedAndReadBack) {
  const KvString longLine(L'\u00E9', 5000); // longer than the reader's buffer
  for (int number = KvStringBuf::kDetect; number <= KvStringBuf::kUtf32BE; ++number) {
    SCOPED_TRACE(number);
    const auto format = static_cast<KvStringBuf::CharFormat>(number);
    // U+0A0D consists of the bytes of a line feed and a carriage return, which must not end a line
    // in the wide formats.
    const KvString special = number <= KvStringBuf::kAnsi ? L"*\u00C9" : L"*\u4E2D\U0001F600\u0A0D";
    KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew(100);
    KvStringBuf::WriteUnicodeHeader(format, stream);
    for (const KvString& line : {special, KvString(), longLine}) {
      KvStringBuf::WriteString(format, stream, line);
      KvStringBuf::WriteNL(format, stream, line.isEmpty());
    }
    // The last line has no line end and must be returned all the same.
    KvStringBuf::WriteString(format, stream, L"A,.5,-.25");
    const std::vector<KvString> expected = {special, L"", longLine, L"A,.5,-.25"};
    stream->rewind();
    EXPECT_EQ(linesOf(stream), expected);
    stream->rewind();
    EXPECT_EQ(linesOf(stream, format), expected);
  }
}

TEST(Lines, endAtEveryKindOfLineEnd) {
  KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew(100);
  // "\r\n" is one line end, so only the "\r\n" after "three\n" gives an empty line.
  const std::string text = "one\r\ntwo\rthree\n\r\n\xDF\r\n";
  stream->putBytes(text.data(), static_cast<KvUInt32>(text.size()));
  stream->rewind();
  EXPECT_EQ(linesOf(stream, KvStringBuf::kDetect, kCpAnsi1251),
            (std::vector<KvString>{L"one", L"two", L"three", L"", L"\u042F"}));

  const std::string endless(2 << 20, 'x');
  stream->putBytes(endless.data(), static_cast<KvUInt32>(endless.size()));
  stream->rewind();
  EXPECT_THROW(linesOf(stream), KvError);
}
