// Iteration over all entities of model space and of the current paper space:
//
//   for (KvDbObjectId id = kvdbEntNext({}, drawing); !id.isNull(); id = kvdbEntNext(id, drawing)) ...
//
// Entities that were read from the file come first, one space after the other, then new entities of both spaces in
// order of creation. Attributes and vertices follow their owner. All three functions throw eNoDatabase without a
// drawing.
#pragma once

#include "DbObjectId.h"

// Returns the entity after `id`, or the first one if `id` is null; null at the end. If `id` is in another block, the
// iteration continues within that block.
KvDbObjectId kvdbEntNext(KvDbObjectId id, KvDbDatabase* database);
KvDbObjectId kvdbEntLast(KvDbDatabase* database); // null if both spaces are empty
// Sets the result of kvdbEntLast, which is valid until that entity is erased or another one is appended.
void kvdbSetEntLast(const KvDbObjectId& id);
