// KvDbSymUtil: names of records, and the way from a name to its record.
#pragma once

#include "DbNames.h"
#include "DbObjectId.h"

namespace KvDbSymUtil {

// --- from id to name and back. Without a drawing, or without a living record of that name, the id is null
KvString getSymbolName(const KvDbObjectId& id); // also of an erased record; empty for everything that is no record
KvDbObjectId getRegAppId(const KvString& name, const KvDbDatabase* database);

} // namespace KvDbSymUtil
