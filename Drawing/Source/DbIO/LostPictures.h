// Tables, dimensions and the like have an anonymous block as their picture. If a recovery has lost the entity, nothing
// refers to the block any more, and it would be erased as unused.
#pragma once

#include "DbDatabase.h"
#include <functional>

// Gives ordinary names to the anonymous blocks that are not in use, and erases those without entities. Calls `report`
// for each of them.
void kvdbKeepLostPictures(KvDbDatabase* drawing, const std::function<void(const KvDbObjectId& block)>& report);
