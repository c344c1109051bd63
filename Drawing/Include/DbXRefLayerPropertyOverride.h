// KvXRefLayerPropertyOverride: the properties of an xref's layers that have been changed in the host drawing. When the
// xref is reloaded while VISRETAIN is on, these properties keep their values. Of the others, only those that
// VISRETAINMODE specifies are taken from the file; by default, there are none. While VISRETAIN is off, all properties
// are taken from the file.
//
// The setters of KvDbLayerTableRecord record the changed properties in the extended data of the layer. For a layer
// without recorded data, those properties count as overridden that differ from the layer in the loaded xref; if the
// xref is not loaded, there are none.
//
// Functions that take a layer id throw KvError_WithId if the layer cannot be opened, and KvError_NotThatKindOfClass if
// the object is not a layer.
#pragma once

#include "DbObjectId.h"

class KvDbBlockReference;

class KvXRefLayerPropertyOverride {
public:
  enum XRefLayerPropertyOverrideType {
    kOff = 0,
    kFrozen = 1,
    kLocked = 2,
    kPlot = 3,
    kColor = 4,
    kLinetype = 5,
    kLineweight = 6,
    kTransparency = 7,
    kPlotStyle = 8,
    kNewViewportFrozen = 9,
    kDescription = 10
  };

  // --- recording. addXRefLayerOverride does nothing while recording is disabled, if the layer is not in a database,
  // and while the drawing is being loaded or saved.
  static void addXRefLayerOverride(KvDbObject* layer, XRefLayerPropertyOverrideType type); // must be open for write
  static void addXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type);
  static void enableXRefLayerPropertyOverrideRecording(); // for all drawings and threads; enabled by default
  static void disableXRefLayerPropertyOverrideRecording();
  static bool isXRefLayerPropertyOverrideRecordingEnabled();

  // --- queries
  static bool hasXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type);
  static bool hasAnyXRefLayerOverrides(KvDbObjectId layerId);
  static bool hasAnyXRefLayerOverrides(KvDbDatabase* database);
  static bool hasXRefLayerOverride(KvDbBlockReference* reference); // for any layer of the xref that it inserts

  // --- removing overrides. The layers keep their properties at least until the xref is reloaded.
  // Does nothing if the layer has no recorded data.
  static void removeXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type);
  static void removeXRefLayerOverride(KvDbDatabase* database, XRefLayerPropertyOverrideType type);
  // Records that the layer has no overrides. Does nothing if it does not come from an xref and has no recorded data.
  static void removeXRefLayerOverrides(KvDbObjectId layerId);
  static void removeXRefLayerOverrides(KvDbDatabase* database);
};
