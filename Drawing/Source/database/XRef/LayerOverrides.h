// Handles the overrides of layers during loading; see KvXRefLayerPropertyOverride.
#pragma once

class KvDbDatabase;

// Call this after merging if VISRETAIN has kept the layers of the host drawing. It copies properties from the layers of
// the xref: those that VISRETAINMODE specifies and that have not been changed in the host drawing. No effect if
// VISRETAIN or VISRETAINMODE is 0, or if the version of the host drawing is older than AC1032.
void refreshXrefLayerProperties(KvDbDatabase* reference, KvDbDatabase* host);
