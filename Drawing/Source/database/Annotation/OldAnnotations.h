// Annotative objects in files for programs that do not know annotation scales. These files contain a plain object for
// each scale, on a layer that was made for that scale and is frozen in viewports of others, and a list of the objects
// that can be put together again. Loading makes them annotative again and returns them to their old layers. The list
// also contains objects of other classes, and so remains in the drawing.
#pragma once

#include "DbAnnotationScale.h"
#include <vector>

class KvDbObjectImpl;
class KvResBuf;

// Whether an application has an entry "KVRX_ANNOTATION_COMPOSITION_DISABLE" in the system registry. Then nothing of
// this is done, and no annotation scales are read from files.
bool kvdbIsAnnotationCompositionDisabled();

constexpr KvChar kvdbSplitMark[] = L"AcadAnnotativeDecomposition";  // extended data of the objects and layers
constexpr KvChar kvdbScaleOfLayer[] = L"ASDK_XREC_ANNO_SCALE_INFO"; // xrecord with the scale and the old layer

// Before a save, if the version needs it and SAVEFIDELITY is on. The original remains, with all its scales, as the
// object for its default scale.
void kvdbSplitAnnotativeObjects(KvDbDatabase* drawing, KvDb::DwgVersion version);
void kvdbListSplitObjects(KvDbDatabase* drawing, const std::vector<KvDbObjectId>& ids);
void kvdbLoadRecomposeSet(KvDbDatabase* drawing);
void kvdbComposeAnnotativeObjects(KvDbDatabase* drawing);      // all objects of the list
void kvdbShortenRecomposeList(KvDbDatabase* drawing);          // by the objects that have an annotation scale again
void kvdbComposeSplitReference(const KvDbObjectId& reference); // for an audit; warns if the entity module is missing
void kvdbLeaveScaleLayer(KvDbDatabase* drawing); // if a layer that was made for a scale is the current one
// When the whole drawing has been read: erases the layers that were made for a scale and on which nothing is left, and
// the application that marked them, unless other data use it. In a drawing that was opened partially, this can be
// undone. Does nothing if it would end redo.
void kvdbEraseScaleLayers(KvDbDatabase* drawing);

// The extended data by which an object is known to be one of several for different scales. Null if it has none.
KvSmartPtr<KvResBuf> kvdbGetDecompositionXdata(const KvDbObjectImpl* object);
// The scale for which the layer was made; null for other layers. `baseLayer` receives the layer on which the objects
// were before, and may be null.
KvDbObjectId kvdbGetScaleFromLayer(const KvDbObjectId& layer, KvDbObjectId* baseLayer);
KvDbAnnotationScalePtr kvdbGetAnnotationScaleFromLayer(const KvDbObjectId& layer, KvDbObjectId* baseLayer);
