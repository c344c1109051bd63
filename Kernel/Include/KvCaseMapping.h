// Case and kinds of single characters, the same for the life of the process whatever the host does to its locale.
#pragma once

#include "KvTypes.h"

KvChar kvToUpper(KvChar);
KvChar kvToLower(KvChar);
bool kvIsSpace(KvChar);
bool kvIsAlpha(KvChar);
bool kvIsAlnum(KvChar);
bool kvIsDigit(KvChar); // 0 to 9 only
