// Functions that are needed to delete the layout that has the active paper space.
#pragma once

#include "DbObjectId.h"

// The layout also becomes current, unless that of model space is. After a failure, everything is as before.
void kvdbMovePaperSpaceTo(KvDbDatabase* database, const KvDbObjectId& sheet);
void kvdbNotifyLayoutSwitched(KvDbDatabase* database, const KvDbObjectId& layout);
// Sets the header variables of the paper to the values of the layout that has the active paper space.
void kvdbTakeVariablesFromLayout(KvDbDatabase* database);
