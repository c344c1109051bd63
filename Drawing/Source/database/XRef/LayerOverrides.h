// Handles the overrides of layers during loading; see KvXRefLayerPropertyOverride.
#pragma once

class KvDbDatabase;
class KvDbObject;

// Call this after merging if VISRETAIN has kept the layers of the host drawing. It copies properties from the layers of
// the xref: those that VISRETAINMODE specifies and that have not been changed in the host drawing; none if the version
// of the host drawing is older than AC1032. Provisional layers get all properties that have not been changed.
void refreshXrefLayerProperties(KvDbDatabase* reference, KvDbDatabase* host);
// For a new layer that depends on an xref, but is a copy from another drawing, which needs it. Once the xref is loaded,
// its file decides.
void kvdbMarkLayerAsProvisional(KvDbObject* layer);
