// KvDbDrawingLayers: the layer states and layer filters of a drawing. Their managers are created when they are needed.
#pragma once

#include "Database/DrawingPart.h"
#include "DbObjectId.h"
#include "KvSmartPtr.h"
#include <map>

class KvDbLayerStateManager;
class KvLyLayerFilterManagerImpl;

class KvDbDrawingLayers : public KvDrawingPart<KvDbDrawingLayers> {
public:
  KvDbDrawingLayers();
  ~KvDbDrawingLayers();
  KvDbLayerStateManager* layerStateManager();
  KvSmartPtr<KvLyLayerFilterManagerImpl> filterManager; // null until it is needed

  // The layer states of xrefs, with the block of the xref. An id remains when the state is erased, since undo may
  // restore it.
  std::map<KvDbObjectId, KvDbObjectId> xrefStates;

private:
  KvSmartPtr<KvDbLayerStateManager> m_pStates;
};
