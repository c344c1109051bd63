#pragma once

#include "KvString.h"

// Counts through all texts of digits and capitals, the shortest first: "0" to "Z", "00" to "ZZ", "000" and so on.
class KvNameSuffixCounter {
public:
  const KvString& text() const { return m_text; }
  void next(); // eOutOfRange after the last of seven places

private:
  KvString m_text = L"0";
};
