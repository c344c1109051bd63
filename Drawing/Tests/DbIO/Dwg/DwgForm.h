// The form of DWG files, as all programs write it. This is a decoder of its own: it shares no code with the library, so
// that a mistake in the library's writer is not hidden by the same mistake in its reader.
//
//   EXPECT_EQ(DwgForm(bytes).faults(), "");
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

namespace dwgform {

using std::uint16_t, std::uint32_t, std::uint64_t, std::uint8_t;
using Bytes = std::string;
using Time = std::array<uint32_t, 2>; // day, milliseconds

template<class Number> Number numberAt(const Bytes& bytes, size_t at) {
  if (at > bytes.size() || bytes.size() - at < sizeof(Number)) throw std::runtime_error("it ends too early");
  Number number;
  std::memcpy(&number, &bytes[at], sizeof number);
  return number;
}
inline uint8_t u8(const Bytes& bytes, size_t at) { return numberAt<uint8_t>(bytes, at); }
inline uint16_t u16(const Bytes& bytes, size_t at) { return numberAt<uint16_t>(bytes, at); }
inline uint32_t u32(const Bytes& bytes, size_t at) { return numberAt<uint32_t>(bytes, at); }
inline uint64_t u64(const Bytes& bytes, size_t at) { return numberAt<uint64_t>(bytes, at); }
inline Time timeAt(const Bytes& bytes, size_t at) { return {u32(bytes, at), u32(bytes, at + 4)}; }
inline Bytes part(const Bytes& bytes, size_t at, size_t size) {
  if (at > bytes.size() || bytes.size() - at < size) throw std::runtime_error("it ends too early");
  return bytes.substr(at, size);
}
inline bool isZero(const Bytes& bytes) { return bytes.find_first_not_of('\0') == Bytes::npos; }

inline Bytes fromHex(const char* digits) {
  Bytes bytes;
  std::istringstream in(digits);
  for (unsigned byte; in >> std::hex >> byte;) bytes.push_back(static_cast<char>(byte));
  return bytes;
}

inline uint16_t crc16(const Bytes& bytes) {
  unsigned crc = 0xC0C1;
  for (const char byte : bytes) {
    crc ^= static_cast<uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
  }
  return static_cast<uint16_t>(crc);
}

inline uint32_t crc32(const Bytes& bytes) {
  uint32_t crc = ~0u;
  for (const char byte : bytes) {
    crc ^= static_cast<uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  return ~crc;
}

inline uint32_t pageSum(const Bytes& bytes, uint32_t seed = 0) {
  uint32_t low = seed & 0xFFFF, high = seed >> 16;
  for (const char byte : bytes) {
    low = (low + static_cast<uint8_t>(byte)) % 65521;
    high = (high + low) % 65521;
  }
  return high << 16 | low;
}

inline Bytes masked(Bytes bytes) {
  uint32_t state = 1;
  for (char& byte : bytes) {
    state = state * 0x343FD + 0x269EC3;
    byte ^= static_cast<char>(state >> 16);
  }
  return bytes;
}

inline Bytes unpacked(const Bytes& packed, size_t size) {
  Bytes out;
  size_t at = 0;
  const auto next = [&] { return size_t(u8(packed, at++)); };
  const auto longNumber = [&] {
    size_t number = 0, byte;
    while ((byte = next()) == 0) number += 255;
    return number + byte;
  };
  const auto run = [&](size_t length) {
    out += part(packed, at, length);
    at += length;
  };
  for (;;) {
    size_t code = next();
    if (code < 0x10) {
      run(code ? code + 3 : longNumber() + 18);
      code = next();
    }
    if (code == 0x11) break;
    size_t length, distance, rest;
    if (code >= 0x40) {
      length = (code >> 4) - 1;
      rest = code & 3;
      distance = (code >> 2 & 3) + 4 * next() + 1;
    } else {
      const bool isNear = code >= 0x20;
      const size_t few = code & (isNear ? 0x1F : 7);
      length = few ? few + 2 : longNumber() + (isNear ? 33 : 9);
      const size_t pair = next(), high = next();
      rest = pair & 3;
      distance = (pair >> 2) + 64 * high + (isNear ? 1 : 0x4000);
    }
    if (distance > out.size()) throw std::runtime_error("a copy from before the start");
    while (length--) out.push_back(out[out.size() - distance]);
    run(rest);
  }
  if (out.size() != size) throw std::runtime_error("packed bytes with another size");
  return out;
}

// Reads bits from the highest on.
class Bits {
public:
  Bits(const Bytes& bytes, size_t at) : at(at), m_bytes(&bytes) {}

  uint64_t bits(int n) {
    uint64_t value = 0;
    for (; n; --n, ++at) value = value << 1 | (u8(*m_bytes, at / 8) >> (7 - at % 8) & 1);
    return value;
  }
  uint64_t bytes(int n) { // the lowest first
    uint64_t value = 0;
    for (int i = 0; i < n; ++i) value |= bits(8) << 8 * i;
    return value;
  }
  uint64_t bytesHighestFirst(uint64_t n) { return bits(static_cast<int>(8 * n)); }
  uint64_t shortNumber() {
    const uint64_t form = bits(2);
    return form == 0 ? bytes(2) : form == 1 ? bytes(1) : form == 2 ? 0 : 256;
  }
  uint64_t longNumber() {
    const uint64_t form = bits(2);
    return form == 0 ? bytes(4) : form == 1 ? bytes(1) : 0;
  }
  uint64_t handle() {
    bits(4);
    return bytesHighestFirst(bits(4));
  }
  double real() {
    const uint64_t form = bits(2), raw = form == 0 ? bytes(8) : 0;
    double number = form == 1 ? 1 : 0;
    if (form == 0) std::memcpy(&number, &raw, sizeof number);
    return number;
  }

  size_t at;

private:
  const Bytes* m_bytes;
};

// What the other sections repeat from the header variables.
struct HeaderFacts {
  Time created{}, saved{};
  uint64_t seed = 0;
  std::vector<uint64_t> tables; // as the second head of AC1015 lists them
};

// The header variables, each with the letter of its code; a number in front of a row is the first version that has it.
//   b bit, s short, l long, q 64 bits, d real, r raw real, c byte, t text, h reference, C colour, T time, H HANDSEED,
//   K four constants, M the reference to a table or dictionary, N CEPSNTYPE and its reference
struct HeaderRow {
  int first, last;
  const char* codes;
};
inline constexpr HeaderRow kHeaderRows[] = {
    {27, 99, "q"},
    {0, 99, "Ktttt ll"},
    {0, 15, "h"},
    {0, 99, "bbbbbbbbb"},
    {18, 99, "b"},
    {0, 99, "bbbbbbbbbbb ssssssss"},
    {18, 99, "lll"},
    {0, 99, "sssssssssssssssssss ddddddddddddddddddddd t TT"},
    {18, 99, "lll"},
    {0, 99, "TT C H hhh"},
    {21, 99, "h"},
    {0, 99, "hh d"},
    {0, 99, "ddddddddd rrrr d ddddddddd hhsh dddddddddddddddddd"}, // paper space
    {0, 99, "ddddddddd rrrr d ddddddddd hhsh dddddddddddddddddd"}, // model space
    {0, 99, "tt ddddddddd"},
    {21, 99, "dd s C"},
    {0, 99, "bbbbbb sss"},
    {21, 99, "s"},
    {0, 99, "ddddddddd b s bbbb CCC sssssssssss bb ssss b s"},
    {21, 99, "b"},
    {24, 99, "b d t d t"},
    {0, 99, "hhhhh"},
    {21, 99, "hhh"},
    {0, 99, "ss MMMMMMMMM"},
    {0, 15, "M"},
    {0, 99, "MMM ss tt hhh"},
    {18, 99, "hh"},
    {21, 99, "h"},
    {27, 99, "h"},
    {0, 99, "l s N tt"},
    {18, 99, "cccccc ss cc t"},
    {0, 99, "hhhhh"},
    {21, 99, "b ll d ddddd cc dddddd s c ddd l cccc b C hhh c d"},
};

} // namespace dwgform

class DwgForm {
public:
  explicit DwgForm(std::string file) : m_file(std::move(file)) {
    try {
      read();
    } catch (const std::exception& error) {
      fault(std::string("unreadable: ") + error.what());
    }
  }

  std::string faults() const { return m_faults; } // one in each line
  unsigned maintenance() const { return m_maintenance; }
  const dwgform::HeaderFacts& header() const { return m_header; }

private:
  using Bytes = dwgform::Bytes;

  void fault(const std::string& text) { m_faults += (m_part.empty() ? "" : m_part + ": ") + text + "\n"; }
  void expect(bool holds, const std::string& rule) {
    if (!holds) fault(rule);
  }
  template<class A, class B> void same(const A& found, const B& expected, const std::string& what) {
    if (found == static_cast<A>(expected)) return;
    std::ostringstream text;
    text << what << " is " << std::hex << +found << ", not " << +static_cast<A>(expected);
    fault(text.str());
  }

  void read() {
    using namespace dwgform;
    const Bytes version = part(m_file, 0, 6);
    for (const int release : {15, 18, 24, 27, 32})
      if (version == "AC10" + std::to_string(release)) m_release = release;
    if (m_release == 0) throw std::runtime_error("another version");
    m_part = "head";
    expect(isZero(part(m_file, 6, 5)), "five zeros follow the version");
    m_maintenance = m_release < 32 ? u8(m_file, 0x0B) : u32(m_file, 0x3C);
    same(u8(m_file, 0x0C), m_release == 15 ? 1 : 3, "the byte before the place of the preview");
    m_release == 15 ? readPlain() : readPaged();
  }

  // --- what both containers have

  static Bytes inverted(Bytes mark) {
    for (char& byte : mark) byte = static_cast<char>(~byte);
    return mark;
  }

  // The content between the marks, with its size in front, and checks the CRC. `more` bytes may follow.
  Bytes marked(const Bytes& section, const char* mark, size_t more) {
    using namespace dwgform;
    const Bytes start = fromHex(mark);
    expect(part(section, 0, 16) == start, "it begins with its mark");
    const size_t sizes = m_release >= 24 ? 8 : 4, size = u32(section, 16) + sizes;
    expect(m_release < 24 || u32(section, 20) == 0, "the upper half of its size is 0");
    const Bytes content = part(section, 16, size);
    same(u16(section, 16 + size), crc16(content), "the CRC");
    expect(part(section, 18 + size, 16) == inverted(start), "it ends with its mark");
    expect(isZero(part(section, 34 + size, more)), "zeros follow the end mark");
    return content;
  }

  void checkHeader(const Bytes& section) {
    using namespace dwgform;
    m_part = "header variables";
    const Bytes content = marked(section, "CF 7B 1F 23 FD DE 38 A9 5F 7C 68 B8 4E 6D 33 5F", 0);
    const bool isSplit = m_release >= 21;
    Bits data(content, isSplit ? 8 * 12 : 8 * 4), texts = data, references = data;
    size_t textStart = 0;
    if (isSplit) { // the size of the texts stands behind them, then a flag, then the references
      references.at = 64 + u32(content, 8);
      size_t end = references.at - 1;
      if (Bits(content, end).bits(1)) {
        uint64_t size = Bits(content, end -= 16).bytes(2);
        if (size & 0x8000) size = (size & 0x7FFF) + 0x8000 * Bits(content, end -= 16).bytes(2);
        textStart = end - size;
      }
      texts.at = textStart;
    }
    Bits& textsFrom = isSplit ? texts : data;
    Bits& handlesFrom = isSplit ? references : data;
    const auto text = [&] {
      uint64_t last = 0;
      for (uint64_t n = textsFrom.shortNumber(); n; --n) last = textsFrom.bytes(isSplit ? 2 : 1);
      expect(isSplit || last == 0, "8-bit texts have an ending zero");
    };
    const auto colour = [&] {
      data.shortNumber();
      if (m_release < 18) return;
      data.longNumber();
      const uint64_t flags = data.bytes(1);
      if (flags & 1) text();
      if (flags & 2) text();
    };
    std::vector<Time> times;
    for (const HeaderRow& row : kHeaderRows)
      for (const char* code = m_release < row.first || m_release > row.last ? "" : row.codes; *code; ++code)
        switch (*code) {
        case 'b': data.bits(1); break;
        case 's': data.shortNumber(); break;
        case 'l': data.longNumber(); break;
        case 'q': data.bytes(static_cast<int>(data.bits(3))); break;
        case 'd': data.real(); break;
        case 'r': data.bytes(8); break;
        case 'c': data.bytes(1); break;
        case 't': text(); break;
        case 'h': handlesFrom.handle(); break;
        case 'C': colour(); break;
        case 'K':
          for (const double constant : {412148564080.0, 1.0, 1.0, 1.0})
            expect(data.real() == constant, "its first numbers");
          break;
        case 'T': {
          const auto day = static_cast<uint32_t>(data.longNumber());
          times.push_back({day, static_cast<uint32_t>(data.longNumber())});
          break;
        }
        case 'H': m_header.seed = data.handle(); break;
        case 'M': m_header.tables.push_back(handlesFrom.handle()); break;
        case 'N':
          if (data.shortNumber() == 3) handlesFrom.handle();
          break;
        default: break;
        }
    m_header.created = times.at(0);
    m_header.saved = times.at(1);
    for (int i = 0; i < 4; ++i) handlesFrom.shortNumber(); // a checksum
    if (m_release > 15) {
      same(handlesFrom.longNumber() + handlesFrom.longNumber(), 0, "the end of the checksum");
      handlesFrom.bits(1);
    }
    expect(!isSplit || data.at == textStart, "the data end where the texts begin");
    expect(content.size() == (handlesFrom.at + 7) / 8, "it ends with the checksum");
  }

  void checkClasses(const Bytes& section) {
    m_part = "classes";
    marked(section, "8D A1 C4 B8 C4 A9 F8 C5 C0 DC F4 5F E7 CF B6 8A", m_release > 15 ? 8 : 0);
  }

  // Blocks of pairs; each leads to an object with this handle.
  void checkObjects(const Bytes& map, const Bytes& objects) {
    using namespace dwgform;
    m_part = "objects";
    const auto big16 = [&](size_t at) { return size_t(u8(map, at) << 8 | u8(map, at + 1)); };
    uint64_t last = 0;
    size_t at = 0;
    for (size_t size; (size = big16(at)) > 2; at += size + 2) {
      same(big16(at + size), crc16(part(map, at, size)), "the CRC of a block of the map");
      expect(size <= 2036, "no block of the map has more than 2036 bytes");
      size_t pair = at + 2;
      const auto step = [&](bool isSigned) {
        int64_t value = 0;
        for (int shift = 0;; shift += 7) {
          const int64_t byte = u8(map, pair++);
          if (byte & 0x80) {
            value |= (byte & 0x7F) << shift;
            continue;
          }
          value |= (byte & (isSigned ? 0x3F : 0x7F)) << shift;
          return isSigned && byte & 0x40 ? -value : value;
        }
      };
      uint64_t handle = 0;
      int64_t place = 0;
      while (pair < at + size) {
        handle += static_cast<uint64_t>(step(false));
        place += step(true);
        if (handle <= last) fault("the handles of the map ascend");
        last = handle;
        checkObject(objects, static_cast<size_t>(place), handle);
      }
    }
    same(big16(at + 2), crc16(part(map, at, 2)), "the CRC of the end of the map");
    expect(last < m_header.seed, "HANDSEED is above all handles");
  }

  void checkObject(const Bytes& objects, size_t place, uint64_t expected) {
    using namespace dwgform;
    size_t at = place, size = 0;
    for (int shift = 0;; shift += 15) {
      const size_t word = u16(objects, at);
      at += 2;
      size |= (word & 0x7FFF) << shift;
      if (!(word & 0x8000)) break;
    }
    if (m_release >= 24)
      while (u8(objects, at++) & 0x80) {
      }
    Bits bits(objects, 8 * at);
    if (m_release >= 24) {
      const uint64_t form = bits.bits(2);
      bits.bytes(form < 2 ? 1 : 2);
    } else {
      bits.shortNumber();
      bits.bytes(4);
    }
    same(bits.handle(), expected, "the handle of an object");
    same(u16(objects, at + size), crc16(part(objects, place, at + size - place)), "the CRC of an object");
  }

  void checkTemplate(const Bytes& section) {
    using namespace dwgform;
    m_part = "template";
    const size_t length = u16(section, 0), at = 2 + length * (m_release < 21 ? 1 : 2);
    expect(u16(section, at) <= 1, "MEASUREMENT follows the description");
    expect((length == 0) == (m_release < 21) || length > 1, "the description has an ending zero from AC1021 on");
  }

  void checkAuxHeader(const Bytes& section) {
    using namespace dwgform;
    m_part = "auxiliary header";
    const size_t wide = m_release < 32 ? 2 : 4;
    const auto versionAt = [&](size_t at) { // also of programs that had the drawing before
      const unsigned version = u16(section, at);
      expect(version >= 12 && version <= 33, "the number of a version");
    };
    versionAt(3);
    const size_t saves = 3 + 2 + wide, second = saves + 16, rest = second + 2 * (2 + wide);
    versionAt(second);
    versionAt(second + 2 + wide);
    expect(timeAt(section, rest + 32) == m_header.created, "the time of creating is that of the header");
    expect(timeAt(section, rest + 40) == m_header.saved, "the time of saving is that of the header");
    same(u32(section, rest + 48), m_header.seed < 0x7FFFFFFF ? m_header.seed : 0xFFFFFFFF, "HANDSEED");
    same(section.size(), rest + 48 + 8 + 4 + 32, "the size");
  }

  // The images have their places in the file.
  void checkPreview(const Bytes& section, size_t place) {
    using namespace dwgform;
    m_part = "preview";
    const Bytes mark = fromHex("1F 25 6D 07 D4 36 28 28 9D 57 CA 3F 9D 44 10 2B");
    const size_t size = u32(section, 16), count = u8(section, 20);
    same(u32(m_file, 0x0D), place, "its place in the head of the file");
    expect(part(section, 0, 16) == mark && part(section, 20 + size, 16) == inverted(mark), "its marks");
    size_t next = 21 + 9 * count;
    for (size_t i = 0; i < count; ++i) {
      same(u32(section, 22 + 9 * i), place + next, "the place of an image");
      next += u32(section, 26 + 9 * i);
    }
    same(next, 20 + size, "the end of the last image");
  }

  // --- AC1015

  void readPlain() {
    using namespace dwgform;
    struct Located {
      size_t place, size;
    };
    std::vector<Located> located;
    same(u32(m_file, 0x15), 6, "the number of locators");
    for (size_t i = 0, at = 0x19; i < 6; ++i, at += 9) {
      same(u8(m_file, at), i, "the number of a locator");
      located.push_back({u32(m_file, at + 1), u32(m_file, at + 5)});
    }
    constexpr size_t kEnd = 0x19 + 6 * 9;
    same(u16(m_file, kEnd), crc16(part(m_file, 0, kEnd)), "the CRC");
    expect(part(m_file, kEnd + 2, 16) == fromHex("95 A0 4E 28 99 82 1A E5 5E 41 E0 5F 9D 3A 4D 00"), "its end mark");
    const auto [variables, classes, map, space, measurement, auxiliary] =
        std::tuple(located[0], located[1], located[2], located[3], located[4], located[5]);
    const auto bytesOf = [&](Located each) { return part(m_file, each.place, each.size); };
    const size_t preview = u32(m_file, 0x0D), previewSize = 36 + u32(m_file, preview + 16);
    const size_t objects = classes.place + classes.size, secondHead = map.place + map.size;
    same(auxiliary.place, kEnd + 18, "the place of the auxiliary header");
    same(preview, auxiliary.place + auxiliary.size, "the place of the preview");
    same(variables.place, preview + previewSize, "the place of the header variables");
    same(classes.place, variables.place + variables.size, "the place of the classes");
    same(u32(m_file, objects), 0x0DCA, "the number before the objects");
    same(space.place + space.size, 0, "the place and size of the free space");
    same(measurement.place + measurement.size, m_file.size(), "the end of the template");

    checkHeader(bytesOf(variables));
    checkClasses(bytesOf(classes));
    checkObjects(bytesOf(map), m_file);
    checkTemplate(bytesOf(measurement));
    checkAuxHeader(bytesOf(auxiliary));
    checkPreview(part(m_file, preview, previewSize), preview);

    m_part = "second head";
    const Bytes mark = fromHex("D4 7B 21 CE 28 93 9F BF 53 24 40 09 12 3C AA 01");
    const size_t size = u32(m_file, secondHead + 16), end = secondHead + 16 + size;
    expect(part(m_file, secondHead, 16) == mark && part(m_file, end, 16) == inverted(mark), "its marks");
    same(end + 16, measurement.place, "its end");
    same(u16(m_file, end - 10), crc16(part(m_file, secondHead + 16, size - 10)), "the CRC");
    Bits bits(m_file, 8 * (secondHead + 20));
    same(bits.longNumber(), secondHead, "its place");
    for (size_t i = 0; i < 13; ++i) same(bits.bytes(1), u8(m_file, i), "a repeated byte");
    same(bits.shortNumber(), u16(m_file, 0x11), "the writing program");
    same(bits.bytes(2), u16(m_file, 0x13), "the code page");
    same(bits.shortNumber(), 6, "the number of locators");
    for (size_t i = 0; i < 6; ++i) {
      same(bits.bytes(1), i, "the number of a locator");
      same(bits.longNumber(), i == 4 ? 0 : located[i].place, "the place in a locator");
      same(bits.longNumber(), i == 4 ? 0 : located[i].size, "the size in a locator");
    }
    // The header lists the tables, then groups, multiline styles and named objects.
    std::vector<uint64_t> handles = m_header.tables;
    handles.insert(handles.begin(), m_header.seed);
    std::swap(handles.at(11), handles.at(13));
    same(bits.shortNumber(), handles.size(), "the number of handles");
    for (size_t i = 0; i < handles.size(); ++i) {
      const uint64_t numBytes = bits.bytes(1);
      same(bits.bytes(1), i, "the number of a handle");
      same(bits.bytesHighestFirst(numBytes), handles[i], "handle " + std::to_string(i));
    }
    same((bits.at + 7) / 8, end - 10, "the end of the handles");
  }

  // --- the other versions

  struct Page {
    size_t place, size;
  };
  struct Section {
    uint64_t size;
    uint32_t id, numPages, pageSize, packing;
    size_t firstPage; // its place in the file
    Bytes content;
  };

  void readPaged() {
    using namespace dwgform;
    const bool isNewest = m_release == 32;
    expect(!isNewest || u8(m_file, 0x0B) == 0, "AC1032 has no maintenance number in the first bytes");
    expect(!isNewest || u32(m_file, 0x40) == m_maintenance, "the maintenance number stands there twice");
    same(u16(m_file, 0x16), isNewest ? 0 : u16(m_file, 0x11), "the second number of the writing program");
    same(u32(m_file, 0x1C), 0, "the number behind the security flags");
    same(u32(m_file, 0x28), 0x80, "the place of the masked block");
    expect(isZero(part(m_file, isNewest ? 0x44 : 0x3C, isNewest ? 0x3C : 0x44)), "zeros stand before the masked block");
    expect(part(m_file, 0xEC, 0x14) == masked(Bytes(0x100, '\0')).substr(0xEC),
           "the mask stands behind the masked block");

    m_part = "masked block";
    Bytes block = masked(part(m_file, 0x80, 0x6C));
    expect(part(block, 0, 12) == Bytes("AcFssFcAJMB\0", 12), "its signature");
    const uint32_t crc = u32(block, 0x68);
    block.replace(0x68, 4, 4, '\0');
    same(crc, crc32(block), "the CRC");
    expect(u32(block, 0x0C) == 0 && u32(block, 0x10) == 0x6C && u32(block, 0x14) == 4, "the numbers at 0C");
    expect(u32(block, 0x44) == 0x20 && u32(block, 0x48) == 0x80 && u32(block, 0x4C) == 0x40, "the numbers at 44");
    const size_t lastEnd = u64(block, 0x2C) + 0x100, copy = u64(block, 0x34);
    expect(part(m_file, copy, 0x6C) == part(m_file, 0x80, 0x6C), "its copy is the same");
    expect(copy <= lastEnd, "the copy stands behind the last page"); // which may be longer in the map than in the file
    same(m_file.size(), copy + 0x6C, "the size of the file");

    const std::map<uint32_t, Page> pages = readPageMap(block);
    const std::map<std::string, Section> sections =
        readSectionMap(systemPage(pages.at(u32(block, 0x5C)), 0x4163003B), pages);
    checkSections(sections);
  }

  Bytes systemPage(Page page, uint32_t kind) {
    using namespace dwgform;
    Bytes head = part(m_file, page.place, 20);
    const uint32_t sum = u32(head, 16);
    head.replace(16, 4, 4, '\0');
    const Bytes packed = part(m_file, page.place + 20, u32(head, 8));
    same(u32(head, 0), kind, "the kind of a system page");
    same(u32(head, 12), 2, "the packing of a system page");
    same(sum, pageSum(packed, pageSum(head)), "the sum of a system page");
    return unpacked(packed, u32(head, 4));
  }

  std::map<uint32_t, Page> readPageMap(const Bytes& block) {
    using namespace dwgform;
    m_part = "page map";
    const Bytes map = systemPage({u64(block, 0x54) + 0x100, 0}, 0x41630E3B);
    std::map<uint32_t, Page> pages;
    size_t place = 0x100;
    uint32_t numGaps = 0, highest = 0, last = 0;
    for (size_t at = 0; at < map.size(); at += 8) {
      const auto number = static_cast<int32_t>(u32(map, at));
      const size_t size = u32(map, at + 4);
      same(size % 0x20, 0, "the rest of a page's size");
      if (number < 0) {
        ++numGaps;
        at += 16;
      } else {
        expect(pages.emplace(number, Page{place, size}).second, "each page comes once");
        highest = std::max(highest, last = static_cast<uint32_t>(number));
      }
      place += size;
    }
    same(u32(block, 0x28), last, "the number of the last page");
    same(u32(block, 0x3C), numGaps, "the number of gaps");
    same(u32(block, 0x40), pages.size(), "the number of pages");
    same(u32(block, 0x60), highest, "the highest number of a page");
    same(pages.at(u32(block, 0x50)).place, u64(block, 0x54) + 0x100, "the place of the page map");
    same(u64(block, 0x2C) + 0x100, place, "the end of the last page");
    return pages;
  }

  std::map<std::string, Section> readSectionMap(const Bytes& map, const std::map<uint32_t, Page>& pages) {
    using namespace dwgform;
    std::map<std::string, Section> sections;
    m_part = "section map";
    expect(u32(map, 4) == 2 && u32(map, 8) == 0x7400 && u32(map, 12) == 0, "its first numbers");
    uint32_t lastId = u32(map, 16);
    size_t at = 20;
    for (uint32_t i = 0; i < u32(map, 0); ++i) {
      m_part = "section map";
      Section section{u64(map, at), u32(map, at + 24), u32(map, at + 8), u32(map, at + 12), u32(map, at + 20), 0, {}};
      const std::string name = part(map, at + 32, 64).c_str();
      same(u32(map, at + 16), 1, "the number before the packing");
      if (i == 0) {
        expect(name.empty() && section.id == 0 && section.numPages == 0, "the first is empty");
      } else {
        expect(i == 1 ? section.id == lastId - 1 : section.id < lastId, "the ids fall from the highest on");
        lastId = section.id;
      }
      at += 96;
      m_part = name;
      section.content.assign(section.size, '\0');
      for (uint32_t n = 0; n < section.numPages; ++n, at += 16)
        readDataPage(section, pages.at(u32(map, at)), u32(map, at + 4), u64(map, at + 8));
      sections.emplace(name, std::move(section));
    }
    return sections;
  }

  void readDataPage(Section& section, Page page, uint32_t storedSize, uint64_t place) {
    using namespace dwgform;
    Bytes head = part(m_file, page.place, 32);
    for (size_t i = 0; i < 32; i += 4) {
      const uint32_t number = u32(head, i) ^ 0x4164536B ^ static_cast<uint32_t>(page.place);
      std::memcpy(&head[i], &number, 4);
    }
    const Bytes stored = part(m_file, page.place + 32, storedSize);
    same(u32(head, 0), 0x4163043B, "the kind of a page");
    same(u32(head, 4), section.id, "the section in the head of a page");
    same(u32(head, 8), storedSize, "the stored size in the head of a page");
    same(u32(head, 12), page.size, "the size in the head of a page");
    same(u64(head, 16), place, "the place in the head of a page");
    same(u32(head, 28), pageSum(stored), "the sum of a page");
    const uint32_t sum = u32(head, 24);
    head.replace(24, 4, 4, '\0');
    same(sum, pageSum(head, u32(head, 28)), "the sum of the head of a page");
    const Bytes plain = section.packing == 2 ? unpacked(stored, section.pageSize) : stored;
    same(plain.size(), section.pageSize, "the unpacked size of a page");
    if (place < section.size)
      section.content.replace(place, std::min(plain.size(), section.size - place), plain, 0, section.size - place);
    if (place == 0) section.firstPage = page.place;
  }

  void checkSections(const std::map<std::string, Section>& sections) {
    using namespace dwgform;
    const char* const kByFixedId[] = {"AcDb:Header",   "AcDb:AuxHeader",    "AcDb:Classes",     "AcDb:Handles",
                                      "AcDb:Template", "AcDb:ObjFreeSpace", "AcDb:AcDbObjects", "AcDb:RevHistory"};
    for (uint32_t id = 1; id <= 8; ++id) {
      m_part = kByFixedId[id - 1];
      const auto found = sections.find(m_part);
      if (found == sections.end()) throw std::runtime_error("it is missing");
      same(found->second.id, id, "the id");
      same(found->second.packing, 2, "the packing");
      same(found->second.pageSize, 0x7400, "the size of its pages");
    }
    // Readers find these by their place in the head of the file.
    const std::tuple<const char*, size_t, size_t> kPlain[] = {{"AcDb:SummaryInfo", 0x20, 0x80},
                                                              {"AcDb:Preview", 0x0D, 0x400},
                                                              {"AcDb:AppInfo", 0x2C, 0x80},
                                                              {"AcDb:AppInfoHistory", 0x30, 0x80},
                                                              {"AcDb:FileDepList", 0, 0x80}};
    for (const auto& [name, placeInHead, unit] : kPlain) {
      m_part = name;
      const auto found = sections.find(name);
      if (found == sections.end()) {
        expect(placeInHead == 0 || u32(m_file, placeInHead) == 0, "the head of the file has no place for it");
        continue;
      }
      const Section& section = found->second;
      expect(section.id > 8, "the id is above the fixed ones");
      same(section.packing, 1, "the packing");
      same(section.numPages, 1, "the number of pages");
      same(section.pageSize % unit, 0, "the rest of the page size");
      const size_t placeFound = placeInHead ? u32(m_file, placeInHead) : 0;
      const bool mayLack = placeInHead == 0 || placeInHead == 0x20; // one program leaves out the place of the summary
      if (placeFound || !mayLack) same(placeFound, section.firstPage + 32, "its place in the head of the file");
    }
    const auto content = [&](const char* name) -> const Bytes& { return sections.at(name).content; };
    checkHeader(content("AcDb:Header"));
    checkClasses(content("AcDb:Classes"));
    same(u32(content("AcDb:AcDbObjects"), 0), 0x0DCA, "the number before the objects");
    checkObjects(content("AcDb:Handles"), content("AcDb:AcDbObjects"));
    checkTemplate(content("AcDb:Template"));
    checkAuxHeader(content("AcDb:AuxHeader"));
    if (const auto preview = sections.find("AcDb:Preview"); preview != sections.end())
      checkPreview(preview->second.content, preview->second.firstPage + 32);
    checkSummary(content("AcDb:SummaryInfo"));

    m_part = "AcDb:RevHistory";
    const Bytes& history = content("AcDb:RevHistory");
    expect(u32(history, 0) == 0 && u32(history, 4) == 0 && u32(history, 8) == 1 && u32(history, 12) == 0,
           "its numbers");

    m_part = "AcDb:ObjFreeSpace";
    const size_t wide = m_release > 18 ? 8 : 4;
    const Bytes& space = content(m_part.c_str());
    expect(timeAt(space, 2 * wide) == m_header.saved, "the time of saving is that of the header");
    const size_t four = 2 * wide + 8 + (wide == 4 ? 4 : 0);
    same(u8(space, four), 4, "the number of limits");
    const uint32_t limits[] = {0x32, 0, 0x64, 0, 0x200, 0, 0xFFFFFFFF, 0};
    for (size_t i = 0; i < 8; ++i) same(u32(space, four + 1 + wide * i), limits[i], "a limit");
  }

  void checkSummary(const Bytes& summary) {
    using namespace dwgform;
    m_part = "AcDb:SummaryInfo";
    size_t at = 0;
    const auto text = [&] { at += 2 + u16(summary, at) * size_t(m_release < 21 ? 1 : 2); };
    for (int i = 0; i < 8; ++i) text();
    expect(timeAt(summary, at + 8) == m_header.created, "the time of creating is that of the header");
    expect(timeAt(summary, at + 16) == m_header.saved, "the time of saving is that of the header");
    const unsigned numProperties = u16(summary, at + 24);
    at += 26;
    for (unsigned i = 0; i < 2 * numProperties; ++i) text();
    expect(u32(summary, at) == 0 && u32(summary, at + 4) == 0, "two zeros end it");
  }

  Bytes m_file;
  std::string m_faults, m_part;
  int m_release = 0; // 15 for AC1015 and so on
  uint32_t m_maintenance = 0;
  dwgform::HeaderFacts m_header;
};
