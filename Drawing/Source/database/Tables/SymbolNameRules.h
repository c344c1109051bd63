// The characters that are valid in the names of records.
#pragma once

#include "KvString.h"

// current rules; rules for short names in old drawings
enum KvSymbolNameRules : int { kExtendedNames, kPreExtendedNames };

// Returns the position of the first invalid character, or -1; returns 0 for an empty name. Characters before `from` are
// not checked. A vertical bar, which separates the name of an xref from that of its record, is never valid at the
// beginning or the end.
int kvdbFindInvalidCharacter(const KvString& name, KvSymbolNameRules rules, bool allowVerticalBar, int from = 0);
