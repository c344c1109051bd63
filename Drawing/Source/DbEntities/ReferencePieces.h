// What a block reference falls into.
#pragma once

#include "DbBlockReference.h"

// Appends all pieces, or answers eCannotExplode and appends none.
KvResult appendPiecesOf(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces);
