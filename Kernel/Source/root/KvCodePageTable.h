// The characters of a code page beyond ASCII, one or two bytes each, in both directions.
// The lower half of every page is plain ASCII: some system tables put a currency sign in the place of the backslash,
// which the texts and paths of drawings need.
#pragma once

#include "KvTypes.h"
#include <bitset>
#include <vector>

class KvCodePageTable {
public:
  KvCodePageTable() = default;                     // ASCII only
  explicit KvCodePageTable(const char* iconvName); // stays empty, with a report, when the system lacks the page
  static KvCodePageTable western();                // page 1252, needs nothing from the system

  KvChar character(KvUInt16 code) const { return code < m_characters.size() ? m_characters[code] : 0; } // 0: none
  KvUInt16 code(KvChar ch) const {
    return static_cast<KvUInt32>(ch) < m_codes.size() ? m_codes[static_cast<size_t>(ch)] : 0;
  }
  bool isLead(KvUInt8 byte) const { return m_leads[byte]; }

private:
  bool add(KvUInt16 code, KvChar ch); // false: the character already has another code

  std::vector<char16_t> m_characters; // by code
  std::vector<KvUInt16> m_codes;      // by character
  std::bitset<256> m_leads;           // first bytes of two
};
