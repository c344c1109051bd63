// Functions for the layout that has the active paper space.
#pragma once

#include "DbObjectId.h"

// The layout also becomes current, unless that of model space is. After a failure, everything is as before.
void kvdbMovePaperSpaceTo(KvDbDatabase* database, const KvDbObjectId& sheet);
void kvdbNotifyLayoutSwitched(KvDbDatabase* database, const KvDbObjectId& layout);
// Sets the header variables of the paper to the values of the layout that has the active paper space.
void kvdbTakeVariablesFromLayout(KvDbDatabase* database);
// The same for limits and extents, without notifications: called when a file has been read, whose header may be older.
void kvdbTakeSheetSizeFromLayout(KvDbDatabase* database);
