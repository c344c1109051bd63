// The tone operator of a view or viewport, which is stored in one or two xrecords of its extension dictionary.
#pragma once

#include "Gi/KvGiToneOperatorParameters.h"

class KvDbObject;

// Returns a new object, with the default values if nothing is stored. If photographic values are stored, the object is
// a KvGiPhotographicExposureParameters.
KvGiToneOperatorParametersPtr kvdbToneOperatorParameters(const KvDbObject* owner);
// If the parameters are not photographic, stored photographic values are kept. Throws eNoDatabase if the owner is not
// in a drawing.
void kvdbSetToneOperatorParameters(KvDbObject* owner, const KvGiToneOperatorParameters& parameters);
