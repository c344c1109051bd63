/*
 * Converts between KvString, with one character per KvChar, and UTF-8 or UTF-16. The readers size
 * their scratch buffer by the number of input units, which is enough because one unit gives at
 * most one character. Malformed UTF-8 becomes U+FFFD, while a surrogate without a partner passes
 * through fromUtf16 unchanged. The writers stop at the first null character.
 */
#include "KvString.h"

#include "KvTextScratch.h"
#include <cstring>

// Conversion of KvString to and from UTF-8 and UTF-16.

KvString KvString::fromUtf8(std::string_view bytes) {
  KvTextScratch<KvChar> scratch(bytes.size());
  KvChar* text = scratch.get();
  for (size_t i = 0; i < bytes.size();) {
    const unsigned char lead = static_cast<unsigned char>(bytes[i]);
    const int more = lead < 0x80                   ? 0
                     : lead >= 0xC2 && lead < 0xE0 ? 1
                     : lead >= 0xE0 && lead < 0xF0 ? 2
                     : lead >= 0xF0 && lead < 0xF5 ? 3
                                                   : -1;
    // Keeps the payload bits of the lead byte. For E2 82 AC, more is 2 and 0xE2 & 0x0F is 2; the
    // loop then builds 0x20AC.
    KvUInt32 ch = more <= 0 ? lead : lead & (0x3F >> more);
    int used = 1;
    for (; used <= more && i + used < bytes.size() && (bytes[i + used] & 0xC0) == 0x80; ++used)
      ch = ch << 6 | (bytes[i + used] & 0x3F);
    static constexpr KvUInt32 kSmallest[] = {0, 0x80, 0x800, 0x10000};
    // Turns down sequences cut short and characters written with too many bytes: E0 80 80 decodes
    // to 0, which is below 0x800.
    const bool good = more >= 0 && used == more + 1 && ch >= kSmallest[more] && ch <= 0x10FFFF;
    *text++ = static_cast<KvChar>(good ? ch : 0xFFFD);
    // A broken sequence gives one U+FFFD, and reading goes on at the byte that broke it.
    i += used;
  }
  return KvString(scratch.get(), static_cast<int>(text - scratch.get()));
}

std::string KvString::toUtf8() const {
  std::string bytes;
  bytes.reserve(static_cast<size_t>(getLength()));
  for (const KvChar* p = c_str(); *p; ++p) {
    const KvUInt32 ch = static_cast<KvUInt32>(*p) <= 0x10FFFF ? static_cast<KvUInt32>(*p) : 0xFFFD;
    if (ch < 0x80) {
      bytes += static_cast<char>(ch);
      continue;
    }
    const int more = ch < 0x800 ? 1 : ch < 0x10000 ? 2 : 3;
    // The low byte of 0xF80 >> more is the marker of the lead byte: 0xC0, 0xE0 or 0xF0 for 1, 2 or
    // 3 further bytes.
    bytes += static_cast<char>((0xF80 >> more) | ch >> 6 * more);
    for (int i = more - 1; i >= 0; --i) bytes += static_cast<char>(0x80 | (ch >> 6 * i & 0x3F));
  }
  return bytes;
}

KvString KvString::fromUtf16(const void* bytes, size_t units) {
  const char* source = static_cast<const char*>(bytes);
  const auto unitAt = [source](size_t i) {
    char16_t unit;
    // Copied with memcpy because the bytes need not be aligned for char16_t.
    std::memcpy(&unit, source + 2 * i, 2);
    return static_cast<KvUInt32>(unit);
  };
  KvTextScratch<KvChar> scratch(units);
  KvChar* text = scratch.get();
  for (size_t i = 0; i < units; ++i) {
    KvUInt32 ch = unitAt(i);
    if (!ch) break;
    if (ch >= 0xD800 && ch < 0xDC00 && i + 1 < units)
      if (const KvUInt32 low = unitAt(i + 1); low >= 0xDC00 && low < 0xE000) {
        ch = 0x10000 + ((ch - 0xD800) << 10) + (low - 0xDC00);
        ++i;
      }
    *text++ = static_cast<KvChar>(ch);
  }
  return KvString(scratch.get(), static_cast<int>(text - scratch.get()));
}

std::u16string KvString::toUtf16() const {
  std::u16string units;
  units.reserve(static_cast<size_t>(getLength()));
  for (const KvChar* p = c_str(); *p; ++p) {
    const KvUInt32 ch = static_cast<KvUInt32>(*p);
    if (ch < 0x10000) {
      units += static_cast<char16_t>(ch);
    } else {
      // 0x1F600 becomes 0xD83D 0xDE00.
      units += static_cast<char16_t>(0xD800 + ((ch - 0x10000) >> 10 & 0x3FF));
      units += static_cast<char16_t>(0xDC00 + (ch & 0x3FF));
    }
  }
  return units;
}

int KvString::utf16Length() const {
  int length = getLength();
  for (const KvChar* p = c_str(); *p; ++p) length += static_cast<KvUInt32>(*p) >= 0x10000;
  return length;
}
