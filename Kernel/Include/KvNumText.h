// Numbers to text and back as files spell them, whatever the host's locale says, and wildcard patterns.
#pragma once

#include "KvString.h"
#include <vector>

// Reads a decimal real after optional white space. `end` is the first character not used: `text` when there is no
// number, the answer is then 0. Hexadecimal, "inf" and "nan" are no numbers; a value too large is the largest real.
double kvStrToD(const KvChar* text, KvChar** end = nullptr);

// 'f' fixed, 'e' scientific, 'g' the shorter one. Infinities and NaN give 0, and zero has no sign, so that every reader
// of a file understands the number.
KvString kvDToStr(double value, char format, int precision, int flags = 0);

KvInt32 kvRoundToLong(double value); // halves away from zero; eBadConversion outside 32 bits

// Whole text against a pattern, case ignored. "*" any run, "?" one character, "#" a digit, "@" a letter, "." neither of
// the two, "[abc]" "[a-z]" "[~abc]" sets, a leading "~" everything else, "," alternatives, "`" the next character as it
// is. A text equal to its pattern matches, whatever it holds.
bool kvutWcMatchNoCase(const KvChar* text, const KvChar* pattern);

std::vector<KvString> kvSplitWords(const KvString& text); // what stands between blanks

struct KvUnitsFormatterTool {
  // eInvalidInput for anything but digits, and outside the limits
  static int toInt(const KvString& text, int min, int max);
};
