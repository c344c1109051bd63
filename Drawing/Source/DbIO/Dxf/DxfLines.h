// KvDxfLines: the text of a DXF file, divided into groups of two lines: a code and its value. Positions count bytes.
// KvDxfOutput: collects such a text while it is being written.
#pragma once

#include "KvError.h"
#include <bit>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class KvStreamBuf;

struct KvDxfGroup {
  static std::string_view withoutBlanks(std::string_view text) { // at both ends
    while (!text.empty() && (text.front() == ' ' || text.front() == '\t')) text.remove_prefix(1);
    while (!text.empty() && (text.back() == ' ' || text.back() == '\t')) text.remove_suffix(1);
    return text;
  }

  int code = 0;
  std::string_view value;
  size_t begin = 0, end = 0; // the positions of both lines
  std::string_view word() const { return withoutBlanks(value); }
  bool is(int wantedCode, std::string_view wantedWord) const { return code == wantedCode && word() == wantedWord; }
};

class KvDxfLines {
public:
  static constexpr size_t kLongestLine = 1 << 20;
  static bool isBinaryFile(std::string_view start);
  static bool isTextFile(std::string_view start);

  void load(KvStreamBuf* stream); // reads the whole stream
  size_t begin() const { return m_begin; }
  size_t end() const { return m_end; }

  // Finds the first group at or after `place` that is not a comment. Returns false if there is no complete group before
  // `limit`. Throws if the code is not a number, or if a line is too long or contains a blank part of the disk.
  bool read(size_t from, size_t limit, KvDxfGroup& group) const {
    size_t place = from;
    if (from >= limit || !shortCodeAt(place, group.code) || place >= limit) return readAnyForm(from, limit, group);
    __builtin_prefetch(&m_pText[from + kFetchedAhead]);
    group.value = lineAt(place);
    group.begin = from;
    group.end = place;
    return (group.code != kComment && group.value.size() <= kShortLine) || readAnyForm(from, limit, group);
  }
  // For damaged files, in which lines may be missing: returns the next position that looks like a name with this code
  // or the other one, or `limit`.
  size_t nextRecord(size_t from, size_t limit, std::string_view code = "0", std::string_view otherCode = {}) const;
  // Calls `look` with the first group of each such record that can be read, until it returns true. Returns false if it
  // never does.
  template<class Look> bool anyRecord(size_t from, size_t limit, Look look) const {
    for (; (from = nextRecord(from, limit)) < limit; ++from) {
      KvDxfGroup group;
      try {
        if (!read(from, limit, group)) continue;
      } catch (const KvError&) {
        continue;
      }
      if (look(group)) return true;
    }
    return false;
  }
  // Whether most texts that are not ASCII are UTF-8. False if there are none.
  bool isUtf8() const;
  // For a code that is no number: if a name follows it for which `isRecord` returns true, makes it a 0.
  bool repairRecord(size_t place, const std::function<bool(std::string_view name)>& isRecord);
  KvError errorAt(size_t place, const KvString& what) const; // the error contains the line number

  // --- values. These throw if the text is not a valid value. Infinite and NaN values are returned as 0.
  KvInt64 integerOf(const KvDxfGroup& group) const; // a real number is truncated
  double realOf(const KvDxfGroup& group) const;
  double angleOf(const KvDxfGroup& group) const; // in radians
  KvUInt64 handleOf(const KvDxfGroup& group) const;
  static bool isHandle(std::string_view word, KvUInt64& handle);

private:
  static constexpr int kComment = 999;
  static constexpr size_t kShortLine = 256;     // a part of a disk is not smaller
  static constexpr size_t kFetchedAhead = 2048; // large texts are not in the cache
  bool readAnyForm(size_t from, size_t limit, KvDxfGroup& group) const;
  // Both functions move to the next line.
  std::string_view lineAt(size_t& place) const;
  // Reads the usual form of a code: blanks and up to four digits.
  bool shortCodeAt(size_t& place, int& code) const;
  // Returns true if a line ends there, and the start of the next line in `next`.
  bool endsLine(const char* end, size_t& next) const;
  [[noreturn]] void refuse(const KvDxfGroup& group, const KvChar* kind) const;

  std::unique_ptr<char[]> m_pText; // followed by kFetchedAhead line feeds
  size_t m_begin = 0, m_end = 0;
  mutable size_t m_countedTo = 0, m_numLines = 0; // errors are usually reported in the order of their positions
};

inline bool KvDxfLines::endsLine(const char* end, size_t& next) const {
  const auto place = static_cast<size_t>(end - m_pText.get());
  if (std::memcmp(end, "\r\n", 2) == 0)
    next = place + 2;
  else if (*end == '\n' || *end == '\r')
    next = place + 1;
  else
    return false;
  return true;
}

// Searches eight bytes at a time for a byte below 14.
inline std::string_view KvDxfLines::lineAt(size_t& place) const {
  static_assert(std::endian::native == std::endian::little);
  constexpr KvUInt64 kEachByte = 0x0101010101010101;
  const char *const first = &m_pText[place], *last = first;
  for (KvUInt64 word;;) {
    std::memcpy(&word, last, sizeof word);
    const KvUInt64 low = (word - kEachByte * ('\r' + 1)) & ~word & kEachByte * 0x80;
    if (!low) {
      last += sizeof word;
      continue;
    }
    last += std::countr_zero(low) / 8;
    if (endsLine(last, place)) return {first, static_cast<size_t>(last - first)};
    ++last;
  }
}

inline bool KvDxfLines::shortCodeAt(size_t& place, int& code) const {
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const char* next = &m_pText[place];
  if (*next == ' ' && *++next == ' ') ++next;
  if (!isDigit(*next)) return false;
  int number = *next++ - '0';
  for (int more = 0; more < 3 && isDigit(*next); ++more) number = number * 10 + (*next++ - '0');
  code = number;
  return endsLine(next, place);
}

class KvDxfOutput {
public:
  void text(int code, std::string_view value); // throws eOutOfRange if the text is too long for readers
  void integer(int code, KvInt64 value);
  void real(int code, double value, int decimals); // 16 or more: as many as needed
  void angle(int code, double radians, int decimals);
  void handle(int code, KvUInt64 value);
  KvUInt64 size(); // in bytes
  // Moves the text page by page, so that a stream in memory can reuse the memory.
  void moveTo(KvStreamBuf* stream);

private:
  struct Page { // adding a page never moves text
    std::unique_ptr<char[]> bytes;
    size_t size;
  };
  void openPage(size_t room);
  void closePage();
  char* beginGroup(int code, size_t room);
  void endGroup(char* end);

  std::vector<Page> m_pages;
  char *m_pNext = nullptr, *m_pEnd = nullptr;
};
