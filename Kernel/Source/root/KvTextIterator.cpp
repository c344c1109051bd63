/*
 * Walks through a text and returns one character per nextChar call, decoding %% codes and \U+
 * codes unless the text is raw. readSwitch flips the underline, overline and strike-through
 * properties, and readCharacter decodes what comes after the switches. Both start at m_position. A
 * result of 0 signals the end, so the constructor cuts the text at its first null character.
 */
#include "KvTextIterator.h"

#include "KvString.h"

KvTextIterator::KvTextIterator(const KvChar* text, int length, bool raw) : m_isRaw(raw) {
  if (!text) return;
  m_text = length < 0 ? std::wstring_view(text) : std::wstring_view(text, static_cast<size_t>(length));
  m_text = m_text.substr(0, m_text.find(L'\0'));
}

// Switches are used up first, so the properties already apply to the character returned.
KvChar KvTextIterator::nextChar() {
  while (!m_isRaw && readSwitch()) m_position += 3;
  if (m_position == m_text.size()) return m_current = 0;
  return m_current = m_isRaw ? m_text[m_position++] : readCharacter();
}

bool KvTextIterator::readSwitch() {
  const std::wstring_view rest = m_text.substr(m_position);
  if (rest.size() < 3 || !rest.starts_with(L"%%")) return false;
  switch (rest[2] | 0x20) {
  case L'u': m_properties.isUnderlined ^= true; return true;
  case L'o': m_properties.isOverlined ^= true; return true;
  case L'k': m_properties.isStruckThrough ^= true; return true;
  default: return false;
  }
}

KvChar KvTextIterator::readCharacter() {
  const std::wstring_view rest = m_text.substr(m_position);
  const auto take = [this](size_t length, KvChar ch) {
    m_position += length;
    return ch;
  };
  if (rest.size() >= 7 && rest.starts_with(L"\\U+")) {
    const KvString meant = KvCharMapper::convertCIFcoding(KvString(rest.data(), 7));
    // Anything but a single character leaves the backslash as ordinary text.
    if (meant.getLength() == 1) return take(7, meant[0]);
  }
  if (rest.size() < 3 || !rest.starts_with(L"%%")) return take(1, rest[0]);
  if (rest[2] == L'%') return take(3, L'%');
  switch (rest[2] | 0x20) {
  case L'd': return take(3, kDegree);
  case L'p': return take(3, kPlusMinus);
  case L'c': return take(3, kDiameter);
  }
  const std::wstring_view digits = rest.substr(2, 3);
  // %%065 gives 65, the letter A. %%000 stays plain text, because returning 0 would look like the
  // end.
  if (digits.size() < 3 || digits.find_first_not_of(L"0123456789") != digits.npos || digits == L"000")
    return take(1, rest[0]);
  return take(5, (digits[0] - L'0') * 100 + (digits[1] - L'0') * 10 + (digits[2] - L'0'));
}
