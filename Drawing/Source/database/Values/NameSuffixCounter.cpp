/*
 * Counts like an odometer: "Z" wraps to "0" and carries to the left, so "AZ" becomes "B0" and "ZZ"
 * becomes "000".
 */
#include "NameSuffixCounter.h"

#include "KvError.h"

void KvNameSuffixCounter::next() {
  constexpr int kMostDigits = 7;
  for (int i = m_text.getLength(); i-- > 0;) {
    const KvChar digit = m_text[i];
    m_text.setAt(i, digit == L'Z' ? L'0' : digit == L'9' ? L'A' : static_cast<KvChar>(digit + 1));
    if (digit != L'Z') return;
  }
  if (m_text.getLength() == kMostDigits) throw KvError(eOutOfRange);
  m_text += L'0';
}
