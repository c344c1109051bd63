// KvDbLayerIndex: lists the entities of a block by layer, for KvDbLayerFilter. Use it through
// KvDbBlockIterator::newFilteredIterator, which finds all entities also if the index is missing or out of date.
#pragma once

#include "DbIndex.h"

class KvDbLayerIndex : public KvDbIndex {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayerIndex, KvDbLayerIndexImpl);

  // Returns null if the block has changed since the last update, or if a layer of the filter does not exist. Throws
  // KvError_NotThatKindOfClass unless the filter is a KvDbLayerFilter.
  KvSmartPtr<KvDbFilteredBlockIterator> newIterator(const KvDbFilter* filter) const override;
  void rebuildFull(KvDbIndexUpdateData* data) override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  void rebuildModified(KvDbBlockChangeIterator* changes) override;
};
using KvDbLayerIndexPtr = KvSmartPtr<KvDbLayerIndex>;
