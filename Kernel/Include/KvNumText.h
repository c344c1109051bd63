// Conversion between numbers and text as in drawing files, independent of the locale, and wildcard patterns.
#pragma once

#include "KvString.h"
#include <vector>

// Reads a decimal real after optional white space. `end` receives the position after the number. Without a number it
// receives `text`, and 0 is returned. Hexadecimal numbers, "inf" and "nan" are not accepted. A value that is too large
// gives the largest real.
double kvStrToD(const KvChar* text, KvChar** end = nullptr);

// The format is 'f' (fixed), 'e' (scientific) or 'g' (the shorter of the two). Infinities and NaN are written as 0, and
// zero has no sign, so that every program can read the number.
KvString kvDToStr(double value, char format, int precision, int flags = 0);

// Rounds halves away from zero. Throws eBadConversion if the result does not fit into 32 bits.
KvInt32 kvRoundToLong(double value);

// Compares the whole text with a pattern, ignoring case. In the pattern, "*" stands for any number of characters, "?"
// for one character, "#" for a digit, "@" for a letter, "." for any character that is neither a letter nor a digit, and
// "[abc]", "[a-z]" and "[~abc]" for one character of a set or outside it. "," separates alternatives, a "~" at the
// start of one negates it, and "`" makes the next character an ordinary one. A text that is equal to the pattern always
// matches.
bool kvutWcMatchNoCase(const KvChar* text, const KvChar* pattern);

std::vector<KvString> kvSplitWords(const KvString& text); // the words between spaces

struct KvUnitsFormatterTool {
  // Throws eInvalidInput if the text is not an integer between min and max.
  static int toInt(const KvString& text, int min, int max);
};
