// Code pages of drawings: their numbers (stored in files), names, and conversion of single characters and escapes.
// Texts as a whole are converted by KvString and KvAnsiString. A number outside the table is taken as kCpAnsi1252.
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
  kCpUtf16 = 43, // little-endian; the bytes of such a text end at a zero unit, not at a zero byte
  kCpLastStored = 44,
  kCpUtf8 = 45,    // in memory only
  kCpInternal = 46 // the library's own 8-bit text: UTF-8
};

KvCodePageId GetCPageIdByName(const KvString& name); // pages that drawings store, case ignored; else kCpUndefined
const KvChar* getCodePageStr(KvCodePageId);          // "ANSI_1252" ...; "undefined" outside the table
KvCodePageId kvSystemCodePage();                     // the host's, kCpAnsi1252 while there is none
KvCodePageId kvCodePageForFiles(KvCodePageId);       // the page itself if drawings store it, else kCpAnsi1252

struct KvCharMapper {
  // eOk when the page has the character, else eInvalidInput and the result unchanged. Codes of two bytes have the first
  // byte on top. The Unicode pages have every character up to U+FFFF, as its own code.
  static KvResult unicodeToCodepage(KvChar ch, KvCodePageId cp, KvUInt16& code);
  static KvResult codepageToUnicode(KvUInt16 code, KvCodePageId cp, KvChar& ch);
  // Turns "\U+XXXX" and "\M+nXXXX" into characters; malformed escapes stay as they are.
  static KvString convertCIFcoding(const KvString&);
  // The text from which convertCIFcoding makes this one: what would be taken for an escape begins with an escaped "\".
  static KvString protectCIFcoding(const KvString&);
  static int acadCpToAnsiCp(KvCodePageId); // 1252 for kCpAnsi1252 ...; 0 when there is none
};
