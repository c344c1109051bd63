// An xref has annotation scales of its own, but is displayed at those of the drawing that contains it.
#pragma once

#include "DbObjectContextData.h"

class KvDbEntityImpl;

// The drawing whose current scale and views apply: the outermost one that contains `drawing` as an xref, or itself.
const KvDbDatabase* kvdbDisplayingDrawing(const KvDbDatabase* drawing);
// For an entity of an xref, the data for the scale that has the same ratio as `scale`, and the same name if there are
// several. Null for all other entities.
KvDbObjectContextDataPtr kvdbDataInXref(const KvDbEntityImpl* entity, const KvDbObjectContext& scale);
