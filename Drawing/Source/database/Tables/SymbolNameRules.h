// Which characters the names of records may have.
#pragma once

#include "KvString.h"

enum KvSymbolNameRules : int { kExtendedNames, kPreExtendedNames }; // today's; those of drawings with short names

// The position of the first character that breaks the rules, or -1; 0 for the empty name. What stands before `from` is
// not looked at. A vertical bar, between the name of an external reference and that of its record, may never be the
// first or the last.
int kvdbFindInvalidCharacter(const KvString& name, KvSymbolNameRules rules, bool allowVerticalBar, int from = 0);
