// Case and kind of single characters. The results do not depend on the locale of the application.
#pragma once

#include "KvTypes.h"

KvChar kvToUpperBeyondAscii(KvChar);
KvChar kvToLowerBeyondAscii(KvChar);

inline KvChar kvToUpper(KvChar ch) {
  if (ch < 0x80) return ch >= L'a' && ch <= L'z' ? ch - 32 : ch;
  return kvToUpperBeyondAscii(ch);
}
inline KvChar kvToLower(KvChar ch) {
  if (ch < 0x80) return ch >= L'A' && ch <= L'Z' ? ch + 32 : ch;
  return kvToLowerBeyondAscii(ch);
}
int kvCompareNoCase(const KvChar*, const KvChar*); // -1, 0 or 1, by the codes of the upper-case characters

bool kvIsSpace(KvChar);
bool kvIsAlpha(KvChar);
bool kvIsAlnum(KvChar);
inline bool kvIsDigit(KvChar ch) { return ch >= L'0' && ch <= L'9'; } // 0 to 9 only
inline int kvHexDigit(KvChar ch) { // the value of the digit, -1 for any other character
  if (kvIsDigit(ch)) return ch - L'0';
  if (ch >= L'A' && ch <= L'F') return ch - L'A' + 10;
  if (ch >= L'a' && ch <= L'f') return ch - L'a' + 10;
  return -1;
}
