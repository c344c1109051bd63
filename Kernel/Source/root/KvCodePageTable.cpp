/*
 * Fills the two arrays of a code page once, so that later lookups are plain array reads. The
 * constructor tries the codes from 0x80 up through iconv, first as one byte and then, if that
 * gives no character, as the lead of two-byte codes. What it finds goes through add, which serves
 * both directions. The value 0 means no entry throughout.
 */
#include "KvCodePageTable.h"

#include "KvAssert.h"
#include <iconv.h>

namespace {

class Converter {
public:
  Converter(const char* to, const char* from) : m_handle(iconv_open(to, from)) {}
  ~Converter() {
    if (isOpen()) iconv_close(m_handle);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;
  bool isOpen() const { return m_handle != reinterpret_cast<iconv_t>(-1); }

  // Returns the number of bytes written, or 0 if the input is not exactly one character.
  size_t convert(const void* input, size_t inputSize, void* output, size_t outputSize) {
    char *in = static_cast<char*>(const_cast<void*>(input)), *out = static_cast<char*>(output);
    size_t inLeft = inputSize, outLeft = outputSize;
    // Back to the initial state: a shift state or half-read character left by the previous attempt
    // would distort this one.
    iconv(m_handle, nullptr, nullptr, nullptr, nullptr);
    // Besides -1 for invalid or incomplete input, iconv returns the number of irreversible
    // conversions, so a mere approximation is refused too.
    if (iconv(m_handle, &in, &inLeft, &out, &outLeft) != 0) return 0;
    // Some pages delay a letter until they know whether an accent follows.
    iconv(m_handle, nullptr, nullptr, &out, &outLeft);
    return outputSize - outLeft;
  }

private:
  iconv_t m_handle;
};

// Gives 0 for a lead byte on its own, for a code that yields several characters, and for
// characters above 0xFFFF, which the 16-bit tables cannot hold.
KvChar characterOf(Converter& fromPage, const KvUInt8* bytes, size_t n) {
  KvChar ch[4];
  return fromPage.convert(bytes, n, ch, sizeof ch) == sizeof(KvChar) && ch[0] < 0x10000 ? ch[0] : 0;
}

KvUInt16 codeOf(Converter& toPage, KvChar ch) {
  KvUInt8 bytes[8];
  const size_t n = toPage.convert(&ch, sizeof ch, bytes, sizeof bytes);
  return n == 1 ? bytes[0] : n == 2 ? static_cast<KvUInt16>(bytes[0] << 8 | bytes[1]) : 0;
}

} // namespace

bool KvCodePageTable::add(KvUInt16 code, KvChar ch) {
  if (m_codes.empty()) m_codes.resize(0x10000);
  // A one-byte page needs 256 entries; the first two-byte code enlarges the table to its final
  // size.
  if (code >= m_characters.size()) m_characters.resize(code > 0xFF ? 0x10000 : 0x100);
  m_characters[code] = static_cast<char16_t>(ch);
  KvUInt16& known = m_codes[static_cast<size_t>(ch)];
  if (known) return false;
  known = code;
  return true;
}

KvCodePageTable::KvCodePageTable(const char* iconvName) {
  Converter fromPage("WCHAR_T", iconvName), toPage(iconvName, "WCHAR_T");
  if (!fromPage.isOpen() || !toPage.isOpen()) {
    KvAssert("The system cannot convert a code page.", __FILE__, __LINE__, iconvName);
    return;
  }
  for (unsigned first = 0x80; first < 0x100; ++first) {
    KvUInt8 bytes[2] = {static_cast<KvUInt8>(first), 0};
    if (const KvChar ch = characterOf(fromPage, bytes, 1)) {
      add(static_cast<KvUInt16>(first), ch);
      continue;
    }
    for (unsigned second = 0x20; second < 0x100; ++second) {
      bytes[1] = static_cast<KvUInt8>(second);
      const KvChar ch = characterOf(fromPage, bytes, 2);
      if (!ch) continue;
      m_leads[first] = true;
      if (!add(static_cast<KvUInt16>(first << 8 | second),
               ch)) // several codes: ask the page which one to write
        if (const KvUInt16 preferred = codeOf(toPage, ch)) m_codes[static_cast<size_t>(ch)] = preferred;
    }
  }
}

KvCodePageTable KvCodePageTable::western() {
  static constexpr char16_t kFrom80To9F[] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                             0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                                             0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                             0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};
  KvCodePageTable table;
  // From 0xA0 on, code and character are equal; below that the table decides, so 0x80 gives 0x20AC
  // and 0x81 stays empty.
  for (KvUInt16 code = 0x80; code < 0x100; ++code)
    if (const char16_t ch = code < 0xA0 ? kFrom80To9F[code - 0x80] : code) table.add(code, ch);
  return table;
}
