/*
 * Converts a GUID between its 16 bytes and its text, and makes random ones. Parsing and printing
 * both walk kByteOrder, so they agree that the first three groups are stored with the lowest byte
 * first: a text that begins with 00112233 puts 0x33 into m_bytes[0].
 */
#include "KvGuid.h"

#include "KvCaseMapping.h"
#include "KvError.h"
#include <sys/random.h>

namespace {

// For each pair of digits in the text, the index of its byte; -1 is a dash.
constexpr int kByteOrder[] = {3, 2, 1, 0, -1, 5, 4, -1, 7, 6, -1, 8, 9, -1, 10, 11, 12, 13, 14, 15};

KvUInt8 byteOf(const KvChar* digits) {
  const int high = kvHexDigit(digits[0]), low = kvHexDigit(digits[1]);
  if (high < 0 || low < 0) throw KvError(eInvalidInput);
  return static_cast<KvUInt8>(high << 4 | low);
}

} // namespace

KvGUID::KvGUID(const KvString& text) {
  constexpr int kDigitsAndDashes = 36;
  const bool braces = text.getLength() == kDigitsAndDashes + 2 && text[0] == L'{' && text[kDigitsAndDashes + 1] == L'}';
  if (!braces && text.getLength() != kDigitsAndDashes) throw KvError(eInvalidInput);
  const KvChar* ch = text.c_str() + braces;
  for (int byte : kByteOrder) {
    if (byte >= 0) {
      m_bytes[byte] = byteOf(ch);
      ch += 2;
    } else if (*ch++ != L'-') {
      throw KvError(eInvalidInput);
    }
  }
}

KvGUID KvGUID::random() {
  KvGUID guid;
  if (getrandom(guid.m_bytes.data(), guid.m_bytes.size(), 0) != static_cast<ssize_t>(guid.m_bytes.size()))
    throw KvError(L"No random numbers available"); // rather than a GUID that is not unique
  // Marks the GUID as version 4, the random kind. Byte 7 is printed first in the third group,
  // which thus begins with 4; the fourth begins with 8, 9, A or B.
  guid.m_bytes[7] = (guid.m_bytes[7] & 0x0F) | 0x40;
  guid.m_bytes[8] = (guid.m_bytes[8] & 0x3F) | 0x80;
  return guid;
}

KvString KvGUID::toString() const {
  constexpr char kDigits[] = "0123456789ABCDEF";
  // Exactly 36 digits and dashes plus two braces, without a terminator; hence the explicit length
  // below.
  KvChar text[38];
  KvChar* end = text;
  *end++ = L'{';
  for (int byte : kByteOrder) {
    if (byte >= 0) {
      *end++ = kDigits[m_bytes[byte] >> 4];
      *end++ = kDigits[m_bytes[byte] & 15];
    } else {
      *end++ = L'-';
    }
  }
  *end++ = L'}';
  return KvString(text, static_cast<int>(end - text));
}
