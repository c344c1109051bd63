// The ids to which an object refers, in the order in which it writes them.
#pragma once

#include "DbObjectId.h"
#include <functional>

using KvDbIsWanted = std::function<bool(KvDb::ReferenceType, const KvDbObjectId&)>;
KvDbObjectIdArray kvdbReferencedIds(const KvDbObject* object, const KvDbIsWanted& isWanted);
KvDbObjectIdArray kvdbOwnedIds(const KvDbObject* object); // not erased
