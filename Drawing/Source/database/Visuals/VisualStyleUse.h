// Anonymous visual styles are copies for single views. They are not saved if nothing refers to them any
// more.
#pragma once

#include "DbObjectId.h"

class KvDbVisualStyle;

// whether its name begins with "*"; false if it is not in a dictionary
bool isAnonymousVisualStyle(const KvDbVisualStyle* style);
// Whether anything refers to the style: a view, a layout, an entity, a variable, extended data. Unless a view uses the
// style, this searches the whole drawing.
bool isVisualStyleInUse(const KvDbDatabase* database, const KvDbObjectId& style);
// Whether a variable, a layout or another view than this one uses the style. It reads only these.
bool isVisualStyleShared(const KvDbDatabase* database, const KvDbObjectId& style, const KvDbObjectId& view);

// Returns the default visual style with this name. If it is missing, all missing default styles are created: files may
// contain an empty dictionary.
KvDbObjectId kvdbDefaultVisualStyle(const KvDbDatabase* database, const KvChar* name);
