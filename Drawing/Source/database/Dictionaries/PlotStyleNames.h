// Plot styles are known to a drawing by their names: those of the entries of a dictionary or, in drawings with
// colour-dependent plot styles, names made of an object's colour.
#pragma once

#include "DbObjectId.h"
#include "KvString.h"

// The name that an object shows. A null id is the drawing's default plot style. Empty without a drawing.
KvString kvdbGetPlotStyleNameById(const KvDbDatabase* database, const KvDbObjectId& plotStyle, KvInt16 colorIndex);

// Stores the id of the name. eOk, or eKeyNotFound: there was no such name, but now there is. With eNoDatabase,
// eColorDependentMode and eNotAvailable (the dictionary cannot be opened) the id is as it was.
KvResult kvdbGetPlotStyleNameId(const KvDbDatabase* database, const KvString& name, KvDbObjectId& plotStyle);

// What a null id stands for; null without a drawing or a dictionary.
KvDbObjectId kvdbDefaultPlotStyleNameId(const KvDbDatabase* database);
