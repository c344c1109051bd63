// Anonymous visual styles are a view's own copies; they are not saved once no view has them.
#pragma once

#include "DbObjectId.h"

class KvDbVisualStyle;

bool isAnonymousVisualStyle(const KvDbVisualStyle* style); // its name begins with '*'; false outside a dictionary
// By a tile, a named view, a viewport, a layout or a page setup; that it is the style of the view `apartFrom` does not
// count.
bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style, const KvDbObjectId& apartFrom = {});
