// Code pages of drawings: their numbers (which files store), names, and the conversion of single characters and escape
// sequences. KvString and KvAnsiString convert whole texts. An unknown number is treated as kCpAnsi1252.
#pragma once

#include "KvTypes.h"

class KvString;

enum KvCodePageId : int {
  kCpUndefined = 0,
  kCpAscii = 1,
  kCp8859_1 = 2,
  kCpDos932 = 22,
  kCpAnsi1250 = 28,
  kCpAnsi1251 = 29,
  kCpAnsi1252 = 30, // default of a new drawing
  kCpAnsi932 = 38,
  kCpAnsi936 = 39,
  kCpAnsi949 = 40,
  kCpAnsi950 = 41,
  kCpAnsi1361 = 42,
  kCpUtf16 = 43, // little-endian; such a text ends at a zero 16-bit unit, not at a zero byte
  kCpLastStored = 44,
  kCpUtf8 = 45,    // in memory only
  kCpInternal = 46 // the library's own 8-bit text: UTF-8
};

KvCodePageId GetCPageIdByName(const KvString& name); // ignores case; kCpUndefined if no file can have it
const KvChar* getCodePageStr(KvCodePageId);          // such as "ANSI_1252"; "undefined" if unknown
KvCodePageId kvSystemCodePage();                     // of the system services; kCpAnsi1252 without them
KvCodePageId kvCodePageForFiles(KvCodePageId);       // the same page if files can store it, else kCpAnsi1252

struct KvCharMapper {
  // Both return eInvalidInput and leave the result unchanged if the page lacks the character. A two-byte code has its
  // first byte in the high byte. In the Unicode pages the code of a character up to U+FFFF is its own value.
  static KvResult unicodeToCodepage(KvChar ch, KvCodePageId cp, KvUInt16& code);
  static KvResult codepageToUnicode(KvUInt16 code, KvCodePageId cp, KvChar& ch);
  // Turns "\U+XXXX" and "\M+nXXXX" into characters; malformed escapes stay as they are.
  static KvString convertCIFcoding(const KvString&);
  // The inverse: returns a text that convertCIFcoding turns back into this one. The backslash of everything that looks
  // like an escape sequence is itself escaped.
  static KvString protectCIFcoding(const KvString&);
  static int acadCpToAnsiCp(KvCodePageId); // such as 1252 for kCpAnsi1252; 0 if there is none
};
