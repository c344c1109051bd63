// The tone operator of a view or viewport, kept in one or two xrecords of its extension dictionary.
#pragma once

#include "Gi/KvGiToneOperatorParameters.h"

class KvDbObject;

// A new object: of the photographic kind when such values are stored, with the defaults when nothing is.
KvGiToneOperatorParametersPtr kvdbToneOperatorParameters(const KvDbObject* owner);
// Parameters of the plain kind leave stored photographic values as they are. eNoDatabase outside a drawing.
void kvdbSetToneOperatorParameters(KvDbObject* owner, const KvGiToneOperatorParameters& parameters);
