// KvDbSpatialIndex: the class of indexes that other programs store for clipped block references. Its data is only
// copied and written, so newIterator returns null. A spatial index in a file is removed when the file is read.
#pragma once

#include "DbIndex.h"

class KvDbSpatialIndex : public KvDbIndex {
public:
  KV_DB_DECLARE_OBJECT(KvDbSpatialIndex, KvDbSpatialIndexImpl);
  KvSmartPtr<KvDbFilteredBlockIterator> newIterator(const KvDbFilter* filter) const override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbSpatialIndexPtr = KvSmartPtr<KvDbSpatialIndex>;
