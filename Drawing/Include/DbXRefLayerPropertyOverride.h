// KvXRefLayerPropertyOverride: which properties the host has changed of a layer that comes from an external reference,
// so that a reload can keep these and take the others from the file. The layer's setters keep a record of that in its
// extended data. A layer without a record is compared with the layer that it stands for, and has no
// overrides while that is not loaded.
//
// What takes an id throws when no layer opens by it.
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

  // --- recording; nothing while it is disabled, or the layer's drawing is missing, being loaded or being saved
  static void addXRefLayerOverride(KvDbObject* layer, XRefLayerPropertyOverrideType type); // open for write
  static void addXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type);
  static void enableXRefLayerPropertyOverrideRecording(); // for all drawings and threads; enabled at the start
  static void disableXRefLayerPropertyOverrideRecording();
  static bool isXRefLayerPropertyOverrideRecordingEnabled();

  // --- asking
  static bool hasXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type);
  static bool hasAnyXRefLayerOverrides(KvDbObjectId layerId);
  static bool hasAnyXRefLayerOverrides(KvDbDatabase* database);
  static bool hasXRefLayerOverride(KvDbBlockReference* reference); // any, of a layer of the drawing that it shows

  // --- forgetting; the properties themselves stay until the next reload
  static void removeXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type); // from its record
  static void removeXRefLayerOverride(KvDbDatabase* database, XRefLayerPropertyOverrideType type);
  // A layer that has a record or comes from a reference is left with an empty record; others are not touched.
  static void removeXRefLayerOverrides(KvDbObjectId layerId);
  static void removeXRefLayerOverrides(KvDbDatabase* database);
};
