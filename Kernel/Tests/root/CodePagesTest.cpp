/*
 * Checks conversion between Unicode text and the bytes of code pages in both directions, and the
 * escapes that stand for characters a page lacks. The first test sends letters of each page there
 * and back, then adds foreign characters that must return as escapes and be restored from them.
 * The others fix exact bytes, replacement characters for invalid input, and the handling of
 * well-formed and malformed escapes.
 */
#include "KvString.h"
#include "PrintText.h"
#include <gtest/gtest.h>
#include <map>

TEST(CodePages, everyPageOfTheTableKeepsItsOwnLettersAndEscapesTheOthers) {
  // A text in letters of the page, and its bytes where a change would be a serious fault.
  const struct {
    const KvChar* text;
    std::vector<int> pages;
  } kOwnTexts[] = {
      {L"plain \\ ~ {}", {1}},
      {L"\u00E9\u00FC\u00DF", {2, 3, 4, 5, 10, 11, 12, 13, 23, 28, 30, 33, 36, 43, 45, 46}},
      {L"\u042F\u0431", {6, 14, 27, 29}},
      {L"\u0627\u0628", {7, 35}},
      {L"\u03A9\u03BB", {8, 21, 32}},
      {L"\u05D0\u05EA", {9, 34}},
      {L"\u0130\u015F", {15, 33}},
      {L"\u00E3\u00E7", {16}},
      {L"\u00FE\u00F0", {17}},
      {L"\u00CA\u00EE", {18}},
      {L"\uFE8D\u0660", {19}},
      {L"\u00F8\u00E5", {20}},
      {L"\u8868\u30BD\uFF71", {22, 38}}, // second bytes that look like a backslash, and a letter of one byte
      {L"\u4E2D\u6587", {24, 31, 39, 41, 43, 45}},
      {L"\uD55C\uAE00", {25, 26, 40, 42, 46}},
      {L"\u0E01\u0E2E", {37}},
      {L"\u01A1\u20AB", {44}},
  };
  std::map<int, int> seen;
  for (const auto& own : kOwnTexts)
    for (const int number : own.pages) {
      const auto page = static_cast<KvCodePageId>(number);
      SCOPED_TRACE(number);
      ++seen[number];
      // The backslash right after the page's own letters would be lost if a decoder took it for
      // the second byte of a pair.
      const KvString text = KvString(L"C:\\a~") + own.text + L"\\b";
      const KvAnsiString bytes(text, page);
      EXPECT_EQ(KvString(bytes), text);
      EXPECT_EQ(KvString(bytes.c_str(), page), text);
      EXPECT_EQ(KvAnsiString(bytes.c_str(), page), bytes);

      // Both added characters are foreign to the pages that aren't Unicode. The first is a
      // surrogate pair and therefore becomes two escapes, D83D and DE00.
      const KvString mixed = text + L"\U0001F600\u0D05" + text;
      const KvString read = KvString(KvAnsiString(mixed, page));
      const bool isUnicode = page == kCpUtf16 || page == kCpUtf8 || page == kCpInternal;
      EXPECT_EQ(read, isUnicode ? mixed : text + L"\\U+D83D\\U+DE00\\U+0D05" + text);
      // Decoding the escapes restores the text for every page; for the Unicode pages there are
      // none and it must stay unchanged.
      EXPECT_EQ(KvCharMapper::convertCIFcoding(read), mixed);
      // Names are found regardless of case, but pages above kCpLastStored can't be looked up by
      // theirs.
      EXPECT_EQ(GetCPageIdByName(KvString(getCodePageStr(page)).makeLower()),
                page <= kCpLastStored ? page : kCpUndefined);
    }
  // Counts distinct pages, since some, such as 33 and 43, are tested with more than one text. A
  // page added to the table needs an entry above and a new number here.
  EXPECT_EQ(seen.size(), 46u);
}

TEST(CodePages, bytesAreThoseOfThePage) {
  const struct {
    const char* bytes;
    KvCodePageId page;
    const KvChar* text;
  } kCases[] = {
      {"\x80\x92\xE9", kCpAnsi1252, L"\u20AC\u2019\u00E9"},
      {"\x81z", kCpAnsi1252, L"\uFFFDz"},
      {"\xE9", kCpAscii, L"\uFFFD"},
      {"\x95\x5C\\", kCpAnsi932, L"\u8868\\"},
      {"a\x95", kCpAnsi932, L"a\uFFFD"},                            // incomplete at the end
      {"\x95\x31z", kCpAnsi932, L"\uFFFD1z"},                       // no such pair
      {"\xC3\xA9", static_cast<KvCodePageId>(99), L"\u00C3\u00A9"}, // not the number of a page
  };
  // Bytes that mean nothing in the page become U+FFFD, and reading resumes at the next byte that
  // can stand alone: 95 31 7A gives U+FFFD, 1, z.
  for (const auto& c : kCases) EXPECT_EQ(KvString(c.bytes, c.page), c.text) << KvString(c.text).toUtf8();

  // If a character has several codes, the one that other programs write is used.
  EXPECT_STREQ(KvAnsiString(L"\u2170\u2252", kCpAnsi932).c_str(), "\xFA\x40\x81\xE0");
  KvUInt16 code = 7;
  EXPECT_EQ(KvCharMapper::unicodeToCodepage(L'\u8868', kCpAnsi932, code), eOk);
  EXPECT_EQ(code, 0x955C);
  EXPECT_EQ(KvCharMapper::unicodeToCodepage(L'\u8868', kCpAnsi1252, code), eInvalidInput);
  // The failed conversion must leave the output as the previous call set it.
  EXPECT_EQ(code, 0x955C);
  EXPECT_EQ(KvCharMapper::acadCpToAnsiCp(kCpAnsi932), 932);
  EXPECT_EQ(GetCPageIdByName(L"no page"), kCpUndefined);
  EXPECT_STREQ(getCodePageStr(static_cast<KvCodePageId>(-1)), L"undefined");
}

// In \M+ the digit from 1 to 5 selects a double-byte page and four hex digits give the code:
// \M+1955C is 955C in page 932, U+8868. Whatever doesn't fit the pattern stays as text, such as
// the digit 6 or an escape that is too short. Of two backslashes only the second begins an escape,
// so the first remains.
TEST(CodePages, escapesBecomeCharactersAndMalformedOnesStay) {
  const struct {
    const KvChar *escaped, *text;
  } kCases[] = {
      {L"a\\U+00e9b\\U+4E2D", L"a\u00E9b\u4E2D"},
      {L"\\U+D83D\\U+DE00", L"\U0001F600"},
      {L"\\M+1955C\\M+2A4A4\\M+3C7D1\\M+4D065\\M+5D6D0", L"\u8868\u4E2D\uD55C\uD55C\u4E2D"},
      {L"\\U+00E", L"\\U+00E"},
      {L"\\U+00G9\\U+", L"\\U+00G9\\U+"},
      {L"\\U+0000x", L"\\U+0000x"}, // a zero would end the text
      {L"\\M+6955C\\M+1FFFF\\M+", L"\\M+6955C\\M+1FFFF\\M+"},
      {L"\\\\U+0041", L"\\A"},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(KvCharMapper::convertCIFcoding(c.escaped), c.text) << KvString(c.escaped).toUtf8();
}
