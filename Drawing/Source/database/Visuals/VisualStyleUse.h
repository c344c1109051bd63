// Anonymous visual styles are a view's own copies; they are not saved once no view has them.
#pragma once

#include "DbObjectId.h"

class KvDbVisualStyle;

bool isAnonymousVisualStyle(const KvDbVisualStyle* style); // its name begins with '*'; false outside a dictionary
bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style); // by a tile or a named view
