// All entities of model space and of the current paper space, one after another:
//
//   for (KvDbObjectId id = kvdbEntNext({}, drawing); !id.isNull(); id = kvdbEntNext(id, drawing)) ...
//
// Those that were there when the drawing was read come first, space by space; then the newer ones of both spaces, as
// they were made. Attributes and vertices follow their owner. Without a drawing all three throw eNoDatabase.
#pragma once

#include "DbObjectId.h"

// The first for a null id; null at the end. After an entity of another block come the others of that block.
KvDbObjectId kvdbEntNext(KvDbObjectId id, KvDbDatabase* database);
KvDbObjectId kvdbEntLast(KvDbDatabase* database); // null when both spaces are empty
void kvdbSetEntLast(const KvDbObjectId& id);      // the answer of kvdbEntLast until it is erased or another is appended
