// Which record takes the place of one that objects still need, but that a drawing or a file no longer contains.
#pragma once

#include "DbObjectId.h"
#include <functional>

// Returns the record of `drawing` with the same name or else the standard layer, linetype, text style or dimension
// style. `isGone` returns true for records that cannot be used. Null if there is none, and for shape files.
KvDbObjectId kvdbStandInFor(const KvDbObjectId& record, const KvDbDatabase* drawing,
                            const std::function<bool(const KvDbObjectId&)>& isGone);
