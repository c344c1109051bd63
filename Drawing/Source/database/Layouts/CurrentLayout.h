// What deleting a sheet needs of switching.
#pragma once

#include "DbObjectId.h"

// The sheet becomes current too, unless the model is. When it fails, all is where it was.
void kvdbGivePaperSpaceTo(KvDbDatabase* database, const KvDbObjectId& sheet);
void kvdbTellLayoutSwitched(KvDbDatabase* database, const KvDbObjectId& layout);
