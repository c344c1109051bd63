// KvDbLayerFilter: a filter for the entities on some layers, which are listed by name. To iterate over the entities of
// a block on these layers:
//
//   KvDbLayerFilterPtr filter = KvDbLayerFilter::createObject();
//   filter->add(L"Walls");
//   KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(block, filter);
//   for (it->start(); !it->currentId().isNull(); it->nextId()) use(it->currentId());
#pragma once

#include "DbFilter.h"

class KvDbLayerFilter : public KvDbFilter {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayerFilter, KvDbLayerFilterImpl);

  void add(const KvString& name);    // may be the name of a layer that does not exist yet
  void remove(const KvString& name); // only the first such name; letter case matters. Does nothing if there is none
  KvString getAt(int index) const;   // throws KvError_InvalidIndex
  int layerCount() const;
  // Returns whether all layers exist in the database; if it is null, in that of the filter. False without a database.
  virtual bool isValid(KvDbDatabase* database = nullptr) const;

  KvRxClass* indexClass() const override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbLayerFilterPtr = KvSmartPtr<KvDbLayerFilter>;
