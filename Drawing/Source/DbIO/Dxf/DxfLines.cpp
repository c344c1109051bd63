/*
 * Splits the text of a DXF file into groups of a code and a value, and writes such groups. For
 * reading, load brings the whole file into one buffer; groups are views into it, so they are valid
 * only as long as the buffer. The conversions turn a value into a number or throw an error with
 * the line number. KvDxfOutput collects the written groups in pages: beginGroup makes room and
 * writes the code, endGroup completes the group, and moveTo hands the pages to a stream.
 */
#include "DxfLines.h"

#include "KvCaseMapping.h"
#include "KvLargePages.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <numbers>
#include <utility>

namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

constexpr auto withoutBlanks = KvDxfGroup::withoutBlanks;

// std::from_chars does not accept a leading plus sign.
std::string_view withoutPlus(std::string_view number) { return number.starts_with('+') ? number.substr(1) : number; }

template<class T> bool isWhole(std::string_view word, T& value) {
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  return error == std::errc() && end == word.data() + word.size();
}

// Accepts numbers that cannot be represented, but turns them into 0: "1e999" is out of range, and
// "1.#INF" stops at the '#'. A word with other characters behind the number, such as "12abc", is
// refused.
template<class Real> bool isReal(std::string_view word, Real& value) {
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  if (error == std::errc::invalid_argument) return false;
  const bool isOldInfinity = end != word.data() + word.size() && *end == '#'; // "1.#INF", "-1.#QNAN"
  if (error != std::errc() || isOldInfinity || !std::isfinite(static_cast<double>(value))) value = 0;
  return isOldInfinity || end == word.data() + word.size();
}

// Some angles in radians have no degree value that leads back to exactly the same angle. The others are written with
// more digits.
constexpr long double kRadiansPerDegree = std::numbers::pi_v<long double> / 180;
// A sign, 15 digits and a point make 17 characters. Up to this length a word is read as double,
// beyond it as long double.
constexpr size_t kLongestPlainAngle = 17;

bool isAngle(std::string_view word, double& radians) {
  double plain = 0;
  long double precise = 0;
  if (word.size() <= kLongestPlainAngle ? !isReal(word, plain) : !isReal(word, precise)) return false;
  radians = static_cast<double>((word.size() <= kLongestPlainAngle ? plain : precise) * kRadiansPerDegree);
  return true;
}

} // namespace

// --- reading

bool KvDxfLines::isBinaryFile(std::string_view start) {
  // The 15 characters include the zero that ends the literal. The 7 bytes before them are not
  // compared.
  return start.substr(0, 22).ends_with({" Binary DXF\r\n\x1A", 15});
}

bool KvDxfLines::isTextFile(std::string_view start) {
  if (start.starts_with(kUtf8Mark)) start.remove_prefix(kUtf8Mark.size());
  const size_t lineEnd = std::min(start.find_first_of("\r\n"), start.size());
  int code;
  if (!isWhole(withoutBlanks(start.substr(0, lineEnd)), code)) return false;
  const size_t value = std::min(start.find_first_not_of("\r\n \t", lineEnd), start.size());
  return code == 999 || (code == 0 && start.substr(value).starts_with("SECTION"));
}

void KvDxfLines::load(KvStreamBuf* stream) {
  // getBytes takes a 32-bit count, so larger files are read in pieces of 1 GiB.
  constexpr size_t kPiece = 1 << 30;
  m_end = stream->length();
  m_pText = std::make_unique_for_overwrite<char[]>(m_end + kFetchedAhead);
  kvrxPreferLargePages(m_pText.get(), m_end);
  stream->rewind();
  for (size_t done = 0; done < m_end; done += kPiece)
    stream->getBytes(&m_pText[done], static_cast<KvUInt32>(std::min(kPiece, m_end - done)));
  // Line ends behind the text let the code look a little past the end without a test, as errorAt
  // does with the next character.
  std::fill_n(&m_pText[m_end], kFetchedAhead, '\n');
  m_begin = std::string_view(m_pText.get(), m_end).starts_with(kUtf8Mark) ? kUtf8Mark.size() : 0;
}

bool KvDxfLines::readAnyForm(size_t from, size_t limit, KvDxfGroup& group) const {
  do {
    if (from >= limit) return false;
    group.begin = from;
    const bool isCode = isWhole(withoutBlanks(lineAt(from)), group.code);
    // A last line without a value ends the reading quietly, even if it is no number, so this test
    // stands before the one for the code.
    if (from >= limit) return false;
    if (!isCode) throw errorAt(group.begin, L"a group code is no number");
    group.value = lineAt(from);
    if (group.value.size() > kLongestLine) throw errorAt(group.begin, L"the value is too long");
    if (group.value.size() > kShortLine && group.value.find(std::string_view("\0\0\0\0", 4)) != group.value.npos)
      throw errorAt(group.begin, L"a part of the file is blank");
  } while (group.code == kComment);
  group.end = from;
  return true;
}

// A line "0" may be a value, which is followed by a code, or the code 0, which is followed by a name.
size_t KvDxfLines::nextRecord(size_t from, size_t limit, std::string_view code, std::string_view otherCode) const {
  // If the search starts inside a line, the rest of that line is skipped, since it could look like
  // a code.
  if (from < limit && from > m_begin && m_pText[from - 1] != '\n' && m_pText[from - 1] != '\r') lineAt(from);
  while (from < limit) {
    const size_t begin = from;
    const std::string_view line = withoutBlanks(lineAt(from));
    if (line.empty() || (line != code && line != otherCode) || from >= limit) continue;
    size_t next = from;
    const std::string_view name = withoutBlanks(lineAt(next));
    // A number cannot be a name. In the lines "0", "0", "LINE" the first 0 is refused, because a
    // number follows, and the second one is returned. from still stands at the line after the
    // code, so that line is examined next.
    if (double number; !name.empty() && name.find('\0') == name.npos && !isReal(name, number)) return begin;
  }
  return limit;
}

bool KvDxfLines::isUtf8() const {
  size_t numLines = 0, numUtf8 = 0;
  for (size_t place = m_begin; place < m_end;) {
    const std::string_view line = lineAt(place);
    if (std::ranges::all_of(line, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) continue;
    ++numLines;
    numUtf8 += KvString::fromUtf8(line).toUtf8() == line;
  }
  // More than half of the lines with other characters than ASCII must survive the conversion: 3 of
  // 5 are enough, 2 of 4 are not. A pure ASCII file gives false.
  return 2 * numUtf8 > numLines;
}

bool KvDxfLines::repairRecord(size_t place, const std::function<bool(std::string_view)>& isRecord) {
  const size_t begin = place;
  const std::string_view code = lineAt(place);
  if (code.empty() || place >= m_end || !isRecord(withoutBlanks(lineAt(place)))) return false;
  // The new code fills exactly the old line, so "abc" becomes "  0" and all places in the text
  // remain valid.
  std::fill_n(&m_pText[begin], code.size(), ' ');
  m_pText[begin + code.size() - 1] = '0';
  return true;
}

KvError KvDxfLines::errorAt(size_t place, const KvString& what) const {
  place = std::min(place, m_end);
  const auto linesIn = [&](size_t from, size_t to) {
    size_t n = 0;
    for (; from < to; ++from) n += m_pText[from] == '\n' || (m_pText[from] == '\r' && m_pText[from + 1] != '\n');
    return n;
  };
  // Counts only the lines between the last place and this one. One of the two sums is zero,
  // depending on the direction. A pair "\r\n" counts once, at its '\n'.
  m_numLines = m_numLines + linesIn(m_countedTo, place) - linesIn(place, m_countedTo);
  m_countedTo = place;
  return KvError(L"DXF file, line " + KvString::fromUtf8(std::to_string(m_numLines + 1)) + L": " + what);
}

void KvDxfLines::refuse(const KvDxfGroup& group, const KvChar* kind) const {
  // The place follows from the address, so the value must be a view into this buffer.
  throw errorAt(static_cast<size_t>(group.value.data() - m_pText.get()),
                KvString().format(L"the value of group %d is no %ls", group.code, kind));
}

KvInt64 KvDxfLines::integerOf(const KvDxfGroup& group) const {
  const std::string_view word = withoutPlus(group.word());
  if (KvInt64 number; isWhole(word, number)) return number;
  // Numbers from 2^63 on keep their bits and become negative: 18446744073709551615 gives -1.
  if (KvUInt64 number; isWhole(word, number)) return static_cast<KvInt64>(number);
  // Accepts "70.0" as 70 and drops decimals. The limit lies below 2^63, so the conversion cannot
  // overflow.
  if (double real; isReal(word, real) && std::abs(real) < 9e18) return static_cast<KvInt64>(real);
  refuse(group, L"whole number");
}

double KvDxfLines::realOf(const KvDxfGroup& group) const {
  double real;
  if ((isWhole(group.value, real) && std::isfinite(real)) || isReal(withoutPlus(group.word()), real)) return real;
  refuse(group, L"number");
}

double KvDxfLines::angleOf(const KvDxfGroup& group) const {
  if (double radians; isAngle(withoutPlus(group.word()), radians)) return radians;
  refuse(group, L"number");
}

bool KvDxfLines::isHandle(std::string_view word, KvUInt64& handle) {
  KvUInt64 number = 0;
  for (const char c : word) {
    const int digit = kvHexDigit(c);
    // If one of the top four bits is set, the next shift would lose it, so 16 significant digits
    // are the most. An empty word gives the handle 0.
    if (digit < 0 || number >> 60) return false;
    number = number << 4 | static_cast<KvUInt64>(digit);
  }
  handle = number;
  return true;
}

KvUInt64 KvDxfLines::handleOf(const KvDxfGroup& group) const {
  if (KvUInt64 handle; isHandle(group.word(), handle)) return handle;
  refuse(group, L"handle");
}

// --- writing

namespace {

constexpr int kExactDecimals = 16;
constexpr size_t kNumberRoom = 400; // enough for the largest real number without exponent

// Marks a number as real: "5" becomes "5.0", while "1e+20" stays. Needs room for two more
// characters behind last.
char* withPoint(char* first, char* last) {
  if (std::find_if(first, last, [](char c) { return c == '.' || c == 'e'; }) != last) return last;
  *last++ = '.';
  *last++ = '0';
  return last;
}

} // namespace

// Records how much of the page is used. With both pointers null there is no room left, so the next
// group opens a new page.
void KvDxfOutput::closePage() {
  if (m_pNext) m_pages.back().size = static_cast<size_t>(m_pNext - m_pages.back().bytes.get());
  m_pNext = m_pEnd = nullptr;
}

void KvDxfOutput::openPage(size_t room) {
  constexpr size_t kFirstPage = 1 << 18, kMostDoublings = 6;
  closePage();
  // Pages grow from 256 KiB to 16 MiB, so that small files take little memory and large ones few
  // pages. A group that needs more gets a page of its own size.
  const size_t size = std::max(kFirstPage << std::min(m_pages.size(), kMostDoublings), room);
  m_pages.push_back({std::make_unique_for_overwrite<char[]>(size), 0});
  m_pNext = m_pages.back().bytes.get();
  m_pEnd = m_pNext + size;
  kvrxPreferLargePages(m_pNext, size);
}

inline char* KvDxfOutput::beginGroup(int code, size_t room) {
  // Enough for the longest int, 11 characters, and two line ends. m_pNext does not move before
  // endGroup.
  constexpr size_t kCodeAndLineEnds = 16;
  room += kCodeAndLineEnds;
  if (static_cast<size_t>(m_pEnd - m_pNext) < room) openPage(room);
  char* next = m_pNext;
  // Codes are aligned to three columns, so 8 is written as "  8".
  if (code >= 0 && code < 100) *next++ = ' ';
  if (code >= 0 && code < 10) *next++ = ' ';
  next = std::to_chars(next, m_pEnd, code).ptr;
  *next++ = '\r';
  *next++ = '\n';
  return next;
}

inline void KvDxfOutput::endGroup(char* end) {
  *end++ = '\r';
  *end++ = '\n';
  m_pNext = end;
}

void KvDxfOutput::text(int code, std::string_view value) {
  // readAnyForm refuses longer values, so such a file could not be read again.
  if (value.size() > KvDxfLines::kLongestLine) throw KvError(eOutOfRange);
  endGroup(std::copy(value.begin(), value.end(), beginGroup(code, value.size())));
}

void KvDxfOutput::integer(int code, KvInt64 value) {
  char* first = beginGroup(code, kNumberRoom);
  endGroup(std::to_chars(first, m_pEnd, value).ptr);
}

void KvDxfOutput::handle(int code, KvUInt64 value) {
  char *first = beginGroup(code, kNumberRoom), *last = std::to_chars(first, m_pEnd, value, 16).ptr;
  for (; first != last; ++first)
    if (*first >= 'a') *first -= 'a' - 'A';
  endGroup(last);
}

void KvDxfOutput::real(int code, double value, int decimals) {
  if (!std::isfinite(value)) value = 0;
  char* first = beginGroup(code, kNumberRoom);
  // Without a given precision, to_chars writes the shortest text that reads back as the same
  // number.
  if (decimals >= kExactDecimals) return endGroup(withPoint(first, std::to_chars(first, m_pEnd, value).ptr));
  // Zeros at the end are dropped, except one behind the point: with three decimals, 2.5 goes from
  // "2.500" to "2.5", and 3 from "3.000" to "3.0".
  char* last = withPoint(first, std::to_chars(first, m_pEnd, value, std::chars_format::fixed, decimals).ptr);
  while (last[-1] == '0' && last[-2] != '.') --last;
  endGroup(last);
}

void KvDxfOutput::angle(int code, double radians, int decimals) {
  const long double degrees = radians / kRadiansPerDegree;
  if (decimals < kExactDecimals || radians == 0 || !std::isfinite(static_cast<double>(degrees)))
    return real(code, static_cast<double>(degrees), decimals);
  char* first = beginGroup(code, kNumberRoom);
  char* last =
      withPoint(first, std::to_chars(first, m_pEnd, static_cast<double>(degrees), std::chars_format::general, 15).ptr);
  // Reads the 15 digits back in the same way as the reader. If the angle differs in even one bit,
  // it is written again with 20 digits, which the reader takes as long double.
  if (double back; !isAngle({first, last}, back) || back != radians)
    last = withPoint(first, std::to_chars(first, m_pEnd, degrees, std::chars_format::general, 20).ptr);
  endGroup(last);
}

KvUInt64 KvDxfOutput::size() {
  closePage();
  KvUInt64 sum = 0;
  for (const Page& page : m_pages) sum += page.size;
  return sum;
}

// Leaves the output empty. Each page is freed as soon as it is written, so memory shrinks while
// the stream grows.
void KvDxfOutput::moveTo(KvStreamBuf* stream) {
  closePage();
  for (Page& page : std::exchange(m_pages, {}))
    stream->putBytes(std::exchange(page.bytes, nullptr).get(), static_cast<KvUInt32>(page.size));
}
