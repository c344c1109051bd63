// Names of plot styles. They are the keys of a dictionary or, in drawings with colour-dependent plot styles, derived
// from the colour of the object.
#pragma once

#include "DbObjectId.h"
#include "KvString.h"

// Returns the name that is displayed for an object. A null id means the default plot style. Returns an empty name
// without a database.
KvString kvdbGetPlotStyleNameById(const KvDbDatabase* database, const KvDbObjectId& plotStyle, KvInt16 colorIndex);

// Finds the id of a plot style. Returns eKeyNotFound if the name did not exist; it has then been added. `plotStyle` is
// unchanged for all other errors, such as:
//   eNoDatabase          `database` is null
//   eColorDependentMode  the drawing has no named plot styles
//   eNotAvailable        the dictionary cannot be opened
KvResult kvdbGetPlotStyleNameId(const KvDbDatabase* database, const KvString& name, KvDbObjectId& plotStyle);

// Returns the default plot style, or null without a database or dictionary.
KvDbObjectId kvdbDefaultPlotStyleNameId(const KvDbDatabase* database);
