/*
 * Converts text between wide characters and the bytes of a code page, and handles the escapes
 * \U+XXXX and \M+nXXXX. The string constructors choose by page between UTF-8, UTF-16 and a table
 * that tableOf creates on first use. Characters missing from a table page are written by encode as
 * \U+ escapes, which convertCIFcoding turns back into characters. Text that merely looks like an
 * escape must pass through protectCIFcoding first if it is to survive that step.
 */
#include "KvCodePage.h"

#include "KvAssert.h"
#include "KvCaseMapping.h"
#include "KvCodePageTable.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvString.h"
#include "KvTextScratch.h"
#include <cstring>
#include <cwchar>
#include <limits>
#include <mutex>

namespace {

struct CodePage {
  const KvChar* name;
  const char* iconvName; // null: built in
  int ansi;              // its number in systems that use such numbers
};

// By page number. Two older names are used for the larger pages that replaced them: KSC5601 for 949, GB2312 for 936.
constexpr CodePage kPages[] = {
    {L"undefined", nullptr, 0},       {L"ASCII", nullptr, 20127},       {L"8859_1", "ISO-8859-1", 28591},
    {L"8859_2", "ISO-8859-2", 28592}, {L"8859_3", "ISO-8859-3", 28593}, {L"8859_4", "ISO-8859-4", 28594},
    {L"8859_5", "ISO-8859-5", 28595}, {L"8859_6", "ISO-8859-6", 28596}, {L"8859_7", "ISO-8859-7", 28597},
    {L"8859_8", "ISO-8859-8", 28598}, {L"8859_9", "ISO-8859-9", 28599}, {L"DOS437", "CP437", 437},
    {L"DOS850", "CP850", 850},        {L"DOS852", "CP852", 852},        {L"DOS855", "CP855", 855},
    {L"DOS857", "CP857", 857},        {L"DOS860", "CP860", 860},        {L"DOS861", "CP861", 861},
    {L"DOS863", "CP863", 863},        {L"DOS864", "CP864", 864},        {L"DOS865", "CP865", 865},
    {L"DOS869", "CP869", 869},        {L"DOS932", "CP932", 932},        {L"MACINTOSH", "MACINTOSH", 10000},
    {L"BIG5", "BIG5", 950},           {L"KSC5601", "CP949", 949},       {L"JOHAB", "JOHAB", 1361},
    {L"DOS866", "CP866", 866},        {L"ANSI_1250", "CP1250", 1250},   {L"ANSI_1251", "CP1251", 1251},
    {L"ANSI_1252", nullptr, 1252},    {L"GB2312", "CP936", 936},        {L"ANSI_1253", "CP1253", 1253},
    {L"ANSI_1254", "CP1254", 1254},   {L"ANSI_1255", "CP1255", 1255},   {L"ANSI_1256", "CP1256", 1256},
    {L"ANSI_1257", "CP1257", 1257},   {L"ANSI_874", "CP874", 874},      {L"ANSI_932", "CP932", 932},
    {L"ANSI_936", "CP936", 936},      {L"ANSI_949", "CP949", 949},      {L"ANSI_950", "BIG5", 950},
    {L"ANSI_1361", "JOHAB", 1361},    {L"ANSI_1200", nullptr, 1200},    {L"ANSI_1258", "CP1258", 1258},
    {L"UTF-8", nullptr, 65001},       {L"INTERNAL", nullptr, 65001},
};
constexpr int kPageCount = static_cast<int>(std::size(kPages));
// This checks the number of rows, not their order: a misplaced row would give a page the name and
// conversion of another.
static_assert(kPageCount == kCpInternal + 1);

// The row of kCpUndefined does not count, so that callers use their fallback for it.
bool isInTable(KvCodePageId page) { return page > kCpUndefined && page < kPageCount; }
bool isUtf8(KvCodePageId page) { return page == kCpUtf8 || page == kCpInternal; }
bool isUnicodePage(KvCodePageId page) { return isUtf8(page) || page == kCpUtf16; }

// Created when the page is first used, and never freed. Any thread may read it.
const KvCodePageTable& tableOf(KvCodePageId page) {
  static std::once_flag made[kPageCount];
  static const KvCodePageTable* tables[kPageCount];
  if (!isInTable(page)) page = kCpAnsi1252;
  // Each page has its own flag, so creating one table does not block threads that need another. If
  // the creation throws, the flag stays unset and the next call tries again.
  std::call_once(made[page], [page] {
    tables[page] = page == kCpAscii      ? new KvCodePageTable
                   : page == kCpAnsi1252 ? new KvCodePageTable(KvCodePageTable::western())
                                         : new KvCodePageTable(kPages[page].iconvName);
  });
  return *tables[page];
}

// Returns the number of bytes before the closing zero, at most `limit`.
size_t lengthInBytes(const char* text, int limit, KvCodePageId page) {
  if (!text || limit <= 0) return 0;
  if (page != kCpUtf16) return strnlen(text, static_cast<size_t>(limit));
  // UTF-16 is measured in whole units, since one zero byte is part of many characters. With a
  // limit of 5, at most 4 bytes count.
  size_t length = 0;
  while (length + 2 <= static_cast<size_t>(limit) && (text[length] || text[length + 1])) length += 2;
  return length;
}

KvString decode(const char* text, size_t length, KvCodePageId page) {
  const KvCodePageTable& table = tableOf(page);
  // Each byte yields at most one character, so the number of bytes is enough room.
  KvTextScratch<KvChar> scratch(length);
  KvChar* out = scratch.get();
  for (size_t i = 0; i < length; ++i) {
    const KvUInt8 byte = static_cast<KvUInt8>(text[i]);
    KvChar ch = byte < 0x80 ? byte : table.character(byte);
    // A byte without a character of its own may begin a pair. If it is the last byte, or the pair
    // is unknown, U+FFFD takes its place.
    if (!ch && table.isLead(byte) && i + 1 < length) {
      const KvUInt8 next = static_cast<KvUInt8>(text[i + 1]);
      ch = table.character(static_cast<KvUInt16>(byte << 8 | next));
      if (ch || next >= 0x80) ++i; // a stray first byte must not remove the ASCII character after it
    }
    *out++ = ch ? ch : 0xFFFD;
  }
  return KvString(scratch.get(), static_cast<int>(out - scratch.get()));
}

void appendEscaped(std::string& bytes, KvUInt32 unit) {
  static constexpr char kHex[] = "0123456789ABCDEF";
  bytes += "\\U+";
  // Four digits, the highest first: 0xE9 becomes \U+00E9.
  for (int shift = 12; shift >= 0; shift -= 4) bytes += kHex[unit >> shift & 0xF];
}

std::string encode(const KvString& text, KvCodePageId page) {
  const KvCodePageTable& table = tableOf(page);
  std::string bytes;
  bytes.reserve(static_cast<size_t>(text.getLength()));
  for (const KvChar* p = text.c_str(); *p; ++p) {
    const KvUInt32 ch = static_cast<KvUInt32>(*p);
    const KvUInt32 code = ch < 0x80 ? ch : table.code(*p);
    if (code) {
      // The first byte of a pair is the high one, as decode expects.
      if (code > 0xFF) bytes += static_cast<char>(code >> 8);
      bytes += static_cast<char>(code);
    } else {
      // A character above U+FFFF takes two escapes: U+1F600 becomes \U+D83D\U+DE00.
      for (char16_t unit : KvString(*p, 1).toUtf16()) appendEscaped(bytes, unit);
    }
  }
  return bytes;
}

std::string utf16Bytes(const KvString& text) {
  // The units are copied as they lie in memory, thus in the byte order of the machine.
  const std::u16string units = text.toUtf16();
  return std::string(reinterpret_cast<const char*>(units.data()), units.size() * 2);
}

// c_str() ends with one zero byte; text in two-byte units needs a second one.
std::string closed(std::string bytes, KvCodePageId page) {
  // The added zero becomes part of the string, whose size is then one more than that of the text.
  if (page == kCpUtf16) bytes += '\0';
  return bytes;
}

} // namespace

KvCodePageId GetCPageIdByName(const KvString& name) {
  // Case is ignored. Names of pages after kCpLastStored are not found and give kCpUndefined, like
  // unknown ones.
  for (int page = kCpAscii; page <= kCpLastStored; ++page)
    if (name.iCompare(kPages[page].name) == 0) return static_cast<KvCodePageId>(page);
  return kCpUndefined;
}

const KvChar* getCodePageStr(KvCodePageId page) { return kPages[isInTable(page) ? page : kCpUndefined].name; }

KvCodePageId kvSystemCodePage() {
  const KvRxSystemServices* services = kvrxSystemServices();
  // The fallback serves both when there are no services and when they report a page outside the
  // table.
  const KvCodePageId page = services ? services->systemCodePage() : kCpAnsi1252;
  return isInTable(page) ? page : kCpAnsi1252;
}

KvCodePageId kvCodePageForFiles(KvCodePageId page) {
  return page > kCpUndefined && page <= kCpLastStored ? page : kCpAnsi1252;
}

// With the largest limit, the closing zero alone ends the text, so there must be one.
KvString::KvString(const char* text, KvCodePageId page) : KvString(text, std::numeric_limits<int>::max(), page) {}
KvString::KvString(const char* text, int length, KvCodePageId page) : KvString() {
  // Null, an empty text or a limit of zero or less leaves the string empty.
  const size_t bytes = lengthInBytes(text, length, page);
  if (!bytes) return;
  *this = isUtf8(page)       ? fromUtf8({text, bytes})
          : page == kCpUtf16 ? fromUtf16(text, bytes / 2)
                             : decode(text, bytes, page);
}
KvString::KvString(const KvAnsiString& text) : KvString(text.c_str(), text.getLength(), text.codePage()) {}

KvAnsiString::KvAnsiString(const char* text, KvCodePageId page)
    : KvAnsiString(text, std::numeric_limits<int>::max(), page) {}
// The bytes are copied without conversion; the page only tells how to read them and how they are
// closed.
KvAnsiString::KvAnsiString(const char* text, int length, KvCodePageId page)
    : m_text(closed(std::string(text ? text : "", lengthInBytes(text, length, page)), page)), m_codePage(page) {}
KvAnsiString::KvAnsiString(const KvString& text, KvCodePageId page)
    : m_text(closed(isUtf8(page)       ? text.toUtf8()
                    : page == kCpUtf16 ? utf16Bytes(text)
                                       : encode(text, page),
                    page)),
      m_codePage(page) {}

KvResult KvCharMapper::unicodeToCodepage(KvChar ch, KvCodePageId page, KvUInt16& code) {
  const KvUInt32 value = static_cast<KvUInt32>(ch);
  // For Unicode pages, UTF-8 included, the code is the character itself and not its encoded bytes.
  // U+1F600 does not fit into 16 bits and is refused.
  const bool isOwnCode = value < 0x80 || (isUnicodePage(page) && value < 0x10000);
  const KvUInt16 found = isOwnCode ? static_cast<KvUInt16>(value) : isUnicodePage(page) ? 0 : tableOf(page).code(ch);
  // Zero means that the page lacks the character, unless the character is zero itself. `code` is
  // left unchanged on failure.
  if (!found && value) return eInvalidInput;
  code = found;
  return eOk;
}

KvResult KvCharMapper::codepageToUnicode(KvUInt16 code, KvCodePageId page, KvChar& ch) {
  const KvChar found = code < 0x80 || isUnicodePage(page) ? code : tableOf(page).character(code);
  if (!found && code) return eInvalidInput;
  ch = found;
  return eOk;
}

// Different pages can share a number, such as DOS932 and ANSI_932, so the result does not identify
// the page.
int KvCharMapper::acadCpToAnsiCp(KvCodePageId page) { return isInTable(page) ? kPages[page].ansi : 0; }

namespace {

// Returns the character of the escape sequence that begins at `text`, or 0 if there is none. `length` receives the
// length of the sequence.
KvChar escapedCharacter(const KvChar* text, int& length) {
  // The digit after \M+ selects the page by position, 1 for kCpAnsi932 up to 5 for kCpAnsi936, so
  // the order must stay.
  static constexpr KvCodePageId kMultiBytePages[] = {kCpAnsi932, kCpAnsi950, kCpAnsi949, kCpAnsi1361, kCpAnsi936};
  if (text[0] != L'\\' || (text[1] != L'U' && text[1] != L'M') || text[2] != L'+') return 0;
  const bool isUnicode = text[1] == L'U';
  const int page = isUnicode ? 0 : text[3] - L'1';
  if (page < 0 || page >= static_cast<int>(std::size(kMultiBytePages))) return 0;
  // The four hexadecimal digits follow these characters, so a complete sequence has 7 characters
  // with U and 8 with M.
  length = isUnicode ? 3 : 4;
  KvUInt16 code = 0;
  for (const int end = length + 4; length < end; ++length) {
    const int digit = kvHexDigit(text[length]);
    if (digit < 0) return 0;
    code = static_cast<KvUInt16>(code << 4 | digit);
  }
  // \U+0000 gives 0 and thus counts as no sequence; it stays in the text as written.
  KvChar ch = isUnicode ? code : 0;
  if (!isUnicode && KvCharMapper::codepageToUnicode(code, kMultiBytePages[page], ch) != eOk) return 0;
  return ch;
}

} // namespace

// Replaces the backslash that begins a sequence by its own escape: \U+0041 becomes \U+005CU+0041.
// convertCIFcoding restores the backslash and does not look at it again, so the original text
// returns.
KvString KvCharMapper::protectCIFcoding(const KvString& text) {
  KvString result;
  const KvChar* done = text.c_str();
  for (const KvChar* p = done; (p = std::wcschr(p, L'\\')); ++p) {
    int length;
    if (!escapedCharacter(p, length)) continue;
    result += KvString(done, static_cast<int>(p - done));
    result += L"\\U+005C";
    // Only the backslash is skipped; the rest of the sequence is copied with the next piece.
    done = p + 1;
  }
  // Any replacement makes the result non-empty, so an empty one means that the text needed no
  // change.
  return result.isEmpty() ? text : result += done;
}

KvString KvCharMapper::convertCIFcoding(const KvString& text) {
  if (text.find(L"\\U+") < 0 && text.find(L"\\M+") < 0) return text;
  // The result is never longer than the text, since a sequence of 7 or 8 characters shrinks to one
  // or joins the character before it.
  KvTextScratch<KvChar> scratch(static_cast<size_t>(text.getLength()));
  KvChar* const begin = scratch.get();
  KvChar* out = begin;
  for (const KvChar* p = text.c_str(); *p;) {
    int length = 1;
    const KvChar ch = escapedCharacter(p, length);
    // A failed attempt may have changed `length`, so exactly one character is copied here without
    // using it.
    if (!ch) {
      *out++ = *p++;
      continue;
    }
    p += length;
    // \U+D83D\U+DE00 becomes 0x10000 + (0x3D << 10) + 0x200 = 0x1F600, which overwrites the first
    // half. A half without its partner is kept as it is.
    const bool isSecondHalf = ch >= 0xDC00 && ch < 0xE000 && out > begin && out[-1] >= 0xD800 && out[-1] < 0xDC00;
    if (isSecondHalf) // characters above U+FFFF are written as two escapes
      out[-1] = 0x10000 + ((out[-1] - 0xD800) << 10) + (ch - 0xDC00);
    else
      *out++ = ch;
  }
  return KvString(begin, static_cast<int>(out - begin));
}
