// KvNameIterator: a symbol name as the code page of its drawing sees it, character by character. It points into the
// name, which has to outlive it.
#pragma once

#include "KvCodePage.h"
#include "KvString.h"

class KvNameIterator {
public:
  KvNameIterator(const KvString& name, KvCodePageId codePage); // eInvalidInput for a name of more than 65534 characters
  KvNameIterator(KvString&&, KvCodePageId) = delete;
  KvCodePageId codepage() const { return m_codePage; }
  int length() const { return m_pName->getLength(); }

  // --- walking; 0 at the end
  KvChar operator*() { return m_next == 0 ? nextChar() : m_current; }
  KvChar nextChar();
  KvChar nextCPChar(bool& inCodePage); // inCodePage is as it was at the end

  // --- the whole name, wherever the iterator stands; a position not found is -1
  int find(KvChar character) const { return m_pName->find(character); }
  int findOneOf(const KvChar* characters) const { return m_pName->findOneOf(characters); }
  KvString left(int count) const { return m_pName->left(count); }
  KvString right(int count) const { return m_pName->right(count); }
  KvString replace(KvChar from, KvChar to) const;
  KvString add(const KvString& suffix) const { return *m_pName + suffix; }
  KvString replaceLastChars(const KvString& suffix) const; // as long as before, but never shorter than the suffix
  KvString makeUpper() const;                              // leaves letters alone whose capitals the code page lacks
  KvString convertToR14Name() const; // capitals, digits, "$", "-", "_" and "|", and "_" for all else but a leading "*"

private:
  bool isInCodePage(KvChar character) const;
  KvChar upper(KvChar character) const;

  const KvString* m_pName;
  KvCodePageId m_codePage;
  int m_next = 0;
  KvChar m_current = 0;
};
