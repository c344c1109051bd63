#pragma once

#include "KvString.h"

// Generates all strings of digits and capital letters, the shortest first: "0" to "Z", "00" to "ZZ", "000" and so on.
class KvNameSuffixCounter {
public:
  const KvString& text() const { return m_text; }
  void next(); // throws eOutOfRange after the last string with seven characters

private:
  KvString m_text = L"0";
};
