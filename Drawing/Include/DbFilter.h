// KvDbFilter: the base class of filters, which limit what a block reference shows of its block. A reference keeps its
// filters in its extension dictionary: see DbIndexFilterManager.h. Only a KvDbSpatialFilter, which shows what lies
// inside an outline, changes what is drawn. A KvDbLayerFilter, which lists layers, is for iterations.
#pragma once

#include "DbObject.h"

class KvDbFilter : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbFilter, KvDbFilterImpl);
  virtual KvRxClass* indexClass() const = 0; // the class of index (DbIndex.h) that finds the entities for this filter

  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbFilterPtr = KvSmartPtr<KvDbFilter>;
