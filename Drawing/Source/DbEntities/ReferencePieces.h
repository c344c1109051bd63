// Exploding block references.
#pragma once

#include "DbBlockReference.h"

// Appends all pieces. Returns eCannotExplode and appends nothing if one of them cannot be created.
KvResult kvdbAppendPiecesOf(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces);
