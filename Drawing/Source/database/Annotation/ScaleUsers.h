// Which entities have data for a scale. They are found when the scale is removed from the drawing.
#pragma once

#include "DbObjectContextData.h"

void kvdbNoteScaleUser(const KvDbObject* entity, const KvDbObjectContextData* data);

// Called before the scale is erased. An entity that has it as its default takes over the data of another of its scales:
// its own size is relative to the default, and the size of an erased scale is not known.
void kvdbReplaceDefaultScale(const KvDbObjectId& scale);
