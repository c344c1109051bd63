/*
 * Reads text from a stream line by line in several encodings, and writes text in the same
 * encodings. init settles the format from a byte order mark, the caller's choice or the content,
 * and has to come before getString. getString takes units from nextUnit, which refills m_buffer
 * through fill, and gathers them in m_line as little-endian bytes; decoded then turns them into a
 * KvString. The Write functions need no init, since they work from the table of formats alone.
 */
#include "KvStringBuf.h"

#include "KvError.h"
#include "KvString.h"
#include <algorithm>
#include <cstring>

namespace {

struct Format {
  // In bytes; it is also the step by which nextUnit and putUnit move.
  KvUInt32 unitSize;
  bool isBigEndian;
  // The byte order mark. Its length is given explicitly in the table because the UTF-32 marks
  // contain zero bytes.
  std::string_view mark;
};

// By CharFormat.
constexpr Format kFormats[] = {
    {1, false, {}},
    {1, false, {}},
    {1, false, {"\xEF\xBB\xBF", 3}},
    {2, false, {"\xFF\xFE", 2}},
    {2, true, {"\xFE\xFF", 2}},
    {4, false, {"\xFF\xFE\0\0", 4}},
    {4, true, {"\0\0\xFE\xFF", 4}},
};

// The range check keeps a bad enum value from indexing outside kFormats.
const Format& formatOf(KvStringBuf::CharFormat format) {
  if (format < KvStringBuf::kDetect || format > KvStringBuf::kUtf32BE) throw KvError(eInvalidInput);
  return kFormats[format];
}

// Asks for no more than the stream still holds, so a result of 0 means the end of the stream; the
// loops in isUtf8Text and nextUnit stop on that.
KvUInt32 readAhead(KvStreamBuf& stream, void* buffer, KvUInt32 size) {
  const KvUInt64 left = stream.length() - stream.tell();
  const KvUInt32 n = static_cast<KvUInt32>(std::min<KvUInt64>(left, size));
  if (n) stream.getBytes(buffer, n);
  return n;
}

// Checks whether a text, which may come in several parts, is valid UTF-8.
class Utf8Check {
public:
  // A lead byte sets how many bytes must follow and the range of the first of them; later ones use
  // 0x80 to 0xBF again. For E2 82 AC, m_expected becomes 2 and counts down to 0.
  bool accept(KvUInt8 byte) {
    if (m_expected) {
      const bool good = byte >= m_low && byte <= m_high;
      m_low = 0x80, m_high = 0xBF;
      --m_expected;
      return good;
    }
    m_expected = byte < 0x80 ? 0 : byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
    if (byte == 0xE0) m_low = 0xA0;  // shorter forms exist
    if (byte == 0xED) m_high = 0x9F; // surrogates
    if (byte == 0xF0) m_low = 0x90;
    if (byte == 0xF4) m_high = 0x8F; // beyond the last character
    return byte < 0x80 || (byte >= 0xC2 && byte <= 0xF4);
  }
  bool isComplete() const { return m_expected == 0; }

private:
  int m_expected = 0;
  KvUInt8 m_low = 0x80, m_high = 0xBF;
};

bool isUtf8Text(KvStreamBuf& stream) { // reads to the end of the stream
  // The check keeps its state between reads, so a character may be split across two blocks of 4096
  // bytes.
  Utf8Check check;
  KvUInt8 bytes[4096];
  while (const KvUInt32 n = readAhead(stream, bytes, sizeof bytes))
    if (!std::all_of(bytes, bytes + n, [&check](KvUInt8 byte) { return check.accept(byte); })) return false;
  return check.isComplete();
}

// The unit 0x20AC in two bytes gives AC 20 in little-endian and 20 AC in big-endian order.
void putUnit(std::string& bytes, const Format& format, KvUInt32 unit) {
  for (KvUInt32 i = 0; i < format.unitSize; ++i)
    bytes += static_cast<char>(unit >> 8 * (format.isBigEndian ? format.unitSize - 1 - i : i));
}

void putBytes(KvStreamBuf* stream, const char* bytes, size_t size) {
  stream->putBytes(bytes, static_cast<KvUInt32>(size));
}

} // namespace

void KvStringBuf::init(KvStreamBuf* stream, CharFormat format, KvCodePageId codePage) {
  if (!stream) throw KvError(eNullPointer);
  // Called for its range check, before any member changes.
  formatOf(format);
  m_pStream = stream;
  m_codePage = codePage == kCpUndefined ? kvSystemCodePage() : codePage;
  m_buffer.clear();
  m_next = 0;
  m_isAfterCR = false;

  const KvUInt64 start = stream->tell();
  char head[4];
  const std::string_view found(head, readAhead(*stream, head, sizeof head));
  size_t markSize = 0;
  // The longer marks come first, since one of them begins with a shorter one.
  for (int candidate = kUtf32BE; candidate >= kUtf8 && !markSize; --candidate)
    if ((format == kDetect || format == candidate) && found.starts_with(kFormats[candidate].mark)) {
      format = static_cast<CharFormat>(candidate);
      markSize = kFormats[candidate].mark.size();
    }
  // Gives back the bytes read for the mark, since the UTF-8 check has to see the text from its
  // start, which need not be position 0.
  stream->seek(static_cast<KvInt64>(start), KvDb::kSeekFromStart);
  // Plain ASCII and an empty text pass the check and count as UTF-8.
  if (format == kDetect) format = isUtf8Text(*stream) ? kUtf8 : kAnsi;
  stream->seek(static_cast<KvInt64>(start + markSize), KvDb::kSeekFromStart);
  m_format = format;
}

bool KvStringBuf::fill() {
  const size_t left = m_buffer.size() - m_next;
  // Moves the unread bytes to the front. nextUnit calls this with less than one unit left, so at
  // most 3 bytes are moved.
  std::copy(m_buffer.begin() + static_cast<std::ptrdiff_t>(m_next), m_buffer.end(), m_buffer.begin());
  m_next = 0;
  m_buffer.resize(left + 4096);
  const KvUInt32 n = readAhead(*m_pStream, m_buffer.data() + left, 4096);
  m_buffer.resize(left + n);
  return n > 0;
}

bool KvStringBuf::nextUnit(KvUInt32& unit) {
  const Format& format = kFormats[m_format];
  while (m_buffer.size() - m_next < format.unitSize)
    if (!fill()) return false; // an incomplete unit at the end is ignored
  unit = 0;
  for (KvUInt32 i = 0; i < format.unitSize; ++i)
    unit |= KvUInt32(m_buffer[m_next + i]) << 8 * (format.isBigEndian ? format.unitSize - 1 - i : i);
  m_next += format.unitSize;
  return true;
}

KvString KvStringBuf::decoded() const {
  const KvUInt32 unitSize = kFormats[m_format].unitSize;
  if (unitSize == 1)
    return KvString(m_line.data(), static_cast<int>(m_line.size()), m_format == kUtf8 ? kCpUtf8 : m_codePage);
  if (unitSize == 2) return KvString::fromUtf16(m_line.data(), m_line.size() / 2);
  std::vector<KvChar> text(m_line.size() / 4);
  // Copies the bytes unchanged, which relies on a little-endian machine and a KvChar of 4 bytes.
  if (!text.empty()) std::memcpy(text.data(), m_line.data(), m_line.size());
  std::replace_if(
      text.begin(), text.end(), [](KvChar ch) { return KvUInt32(ch) > 0x10FFFF; }, KvChar(0xFFFD));
  return KvString(text.data(), static_cast<int>(text.size()));
}

bool KvStringBuf::getString(KvString& line) {
  constexpr size_t kLongestLine = 1 << 20;
  if (m_pStream.isNull()) throw KvError(eNotInitialized);
  m_line.clear();
  const KvUInt32 unitSize = kFormats[m_format].unitSize;
  KvUInt32 unit = 0;
  bool hasUnits = nextUnit(unit);
  // The LF of a CR LF pair is dropped here, at the start of the next call: a CR LF b gives "a",
  // then "b". A text that ends with the pair gives no extra empty line.
  if (hasUnits && m_isAfterCR && unit == L'\n') hasUnits = nextUnit(unit);
  m_isAfterCR = false;
  if (!hasUnits) return false;
  do {
    if (unit == L'\n' || unit == L'\r') {
      m_isAfterCR = unit == L'\r';
      break;
    }
    // A line may hold 1048576 units; one more throws, before the caller's line is changed.
    if (m_line.size() >= kLongestLine * unitSize) throw KvError(eInvalidInput);
    for (KvUInt32 i = 0; i < unitSize; ++i) m_line.push_back(static_cast<char>(unit >> 8 * i));
  } while (nextUnit(unit));
  line = decoded();
  return true;
}

void KvStringBuf::WriteUnicodeHeader(CharFormat format, KvStreamBuf* stream) {
  const std::string_view mark = formatOf(format).mark;
  if (!mark.empty()) putBytes(stream, mark.data(), mark.size());
}

void KvStringBuf::WriteString(CharFormat format, KvStreamBuf* stream, const KvString& text) {
  const Format& layout = formatOf(format);
  if (layout.unitSize == 1) {
    const KvAnsiString bytes(text, format == kUtf8 ? kCpUtf8 : kvSystemCodePage());
    return putBytes(stream, bytes.c_str(), static_cast<size_t>(bytes.getLength()));
  }
  std::string bytes;
  if (layout.unitSize == 2)
    for (char16_t unit : text.toUtf16()) putUnit(bytes, layout, unit);
  else
    for (const KvChar* p = text.c_str(); *p; ++p) putUnit(bytes, layout, static_cast<KvUInt32>(*p));
  putBytes(stream, bytes.data(), bytes.size());
}

void KvStringBuf::WriteNL(CharFormat format, KvStreamBuf* stream, bool withCR) {
  // Going through WriteString gives the line break the width of the format: CR LF in UTF-16LE is
  // 0D 00 0A 00.
  WriteString(format, stream, withCR ? L"\r\n" : L"\n");
}
