// What loading does with the overrides of layers; see KvXRefLayerPropertyOverride.
#pragma once

class KvDbDatabase;

// After the merge, when VISRETAIN has kept the host's layers as they were: they take those properties from the
// reference's layers that VISRETAINMODE names and that the host has not changed. Nothing without VISRETAIN or
// VISRETAINMODE, or in a host of a version before AC1032.
void refreshXrefLayerProperties(KvDbDatabase* reference, KvDbDatabase* host);
