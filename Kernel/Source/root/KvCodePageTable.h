// KvCodePageTable: converts the characters of a code page beyond ASCII, of one or two bytes each, in both directions.
// The lower half of every page is plain ASCII: some system tables replace the backslash by a currency sign, but texts
// and paths in drawings need the backslash.
#pragma once

#include "KvTypes.h"
#include <bitset>
#include <vector>

class KvCodePageTable {
public:
  KvCodePageTable() = default;                     // ASCII only
  explicit KvCodePageTable(const char* iconvName); // empty, with a failed assertion, if the system lacks the page
  static KvCodePageTable western();                // page 1252, independent of the system

  // Both return 0 if there is none.
  KvChar character(KvUInt16 code) const { return code < m_characters.size() ? m_characters[code] : 0; }
  KvUInt16 code(KvChar ch) const {
    return static_cast<KvUInt32>(ch) < m_codes.size() ? m_codes[static_cast<size_t>(ch)] : 0;
  }
  bool isLead(KvUInt8 byte) const { return m_leads[byte]; }

private:
  bool add(KvUInt16 code, KvChar ch); // false if the character already has another code

  std::vector<char16_t> m_characters; // by code
  std::vector<KvUInt16> m_codes;      // by character
  std::bitset<256> m_leads;           // first bytes of two-byte codes
};
