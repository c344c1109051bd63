/*
 * Walks through a symbol name one character at a time, and derives changed copies of it for
 * drawings with a limited code page. The name is held by pointer and never modified; each
 * conversion works on a copy. All checks of letters rest on isInCodePage, so capitals and
 * replacements follow the same code page.
 */
#include "NameIterator.h"

#include "KvCaseMapping.h"
#include "KvError.h"
#include <algorithm>

KvNameIterator::KvNameIterator(const KvString& name, KvCodePageId codePage) : m_pName(&name), m_codePage(codePage) {
  constexpr int kLongest = 65534;
  if (name.getLength() > kLongest) throw KvError(eInvalidInput);
}

KvChar KvNameIterator::nextChar() {
  // At the end, m_next stays where it is, so further calls keep returning 0.
  m_current = m_next < length() ? m_pName->c_str()[m_next++] : 0;
  return m_current;
}

KvChar KvNameIterator::nextCPChar(bool& inCodePage) {
  if (nextChar()) inCodePage = isInCodePage(m_current);
  return m_current;
}

bool KvNameIterator::isInCodePage(KvChar character) const {
  KvUInt16 code;
  // ASCII characters pass without a look at the mapping tables.
  return character < 0x80 || KvCharMapper::unicodeToCodepage(character, m_codePage, code) == eOk;
}

KvChar KvNameIterator::upper(KvChar character) const {
  const KvChar capital = kvToUpper(character);
  return isInCodePage(capital) ? capital : character;
}

KvString KvNameIterator::replace(KvChar from, KvChar to) const {
  KvString name = *m_pName;
  name.replace(from, to);
  return name;
}

KvString KvNameIterator::replaceLastChars(const KvString& suffix) const {
  // "LAYER1" with the suffix "_2" becomes "LAYE_2". A suffix longer than the name replaces it
  // completely.
  return left(std::max(length() - suffix.getLength(), 0)) + suffix;
}

KvString KvNameIterator::makeUpper() const {
  KvString name = *m_pName;
  for (int i = 0; i < length(); ++i) name.setAt(i, upper(name[i]));
  return name;
}

bool KvNameIterator::hasForeignLetters() const {
  return std::any_of(m_pName->c_str(), m_pName->c_str() + length(),
                     [this](KvChar ch) { return kvIsAlnum(ch) && !isInCodePage(ch); });
}

KvString KvNameIterator::convertToR14Name() const {
  KvString name = *m_pName;
  for (int i = 0; i < length(); ++i) {
    const KvChar ch = name[i];
    const bool isLetter = kvIsAlnum(ch) && isInCodePage(ch);
    // For example, "*a b|c" becomes "*A_B|C". An asterisk further on, or a letter that the code
    // page lacks, becomes "_".
    const bool stays = isLetter || ch == L'$' || ch == L'-' || ch == L'_' || ch == L'|' || (ch == L'*' && i == 0);
    name.setAt(i, stays ? upper(ch) : L'_');
  }
  return name;
}
