// KvNameIterator: iterates over the characters of a symbol name, and checks them against the code page of the drawing.
// The name must outlive the iterator.
#pragma once

#include "KvCodePage.h"
#include "KvString.h"

class KvNameIterator {
public:
  // throws eInvalidInput if there are more than 65534 characters
  KvNameIterator(const KvString& name, KvCodePageId codePage);
  KvNameIterator(KvString&&, KvCodePageId) = delete;
  KvCodePageId codepage() const { return m_codePage; }
  int length() const { return m_pName->getLength(); }

  // --- iterating; returns 0 at the end
  KvChar operator*() { return m_next == 0 ? nextChar() : m_current; }
  KvChar nextChar();
  KvChar nextCPChar(bool& inCodePage); // `inCodePage` does not change at the end

  // --- functions for the whole name, independent of the position of the iterator. Return -1 if nothing is found.
  int find(KvChar character) const { return m_pName->find(character); }
  int findOneOf(const KvChar* characters) const { return m_pName->findOneOf(characters); }
  KvString left(int count) const { return m_pName->left(count); }
  KvString right(int count) const { return m_pName->right(count); }
  KvString replace(KvChar from, KvChar to) const;
  KvString add(const KvString& suffix) const { return *m_pName + suffix; }
  KvString replaceLastChars(const KvString& suffix) const; // keeps the length, unless the suffix is longer
  KvString makeUpper() const;                              // keeps letters whose capitals are not in the code page
  // Returns the name in capitals. Replaces all characters except letters, digits, "$", "-", "_", "|" and a leading "*"
  // by "_".
  KvString convertToR14Name() const;
  bool hasForeignLetters() const; // that the code page lacks

private:
  bool isInCodePage(KvChar character) const;
  KvChar upper(KvChar character) const;

  const KvString* m_pName;
  KvCodePageId m_codePage;
  int m_next = 0;
  KvChar m_current = 0;
};
