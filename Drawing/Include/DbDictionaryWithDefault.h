// KvDbDictionaryWithDefault: a dictionary that names one object, mostly an entry, for whoever finds nothing under a
// name. The default is not followed when that entry is removed.
#pragma once

#include "DbDictionary.h"

class KvDbDictionaryWithDefault : public KvDbDictionary {
public:
  KV_DB_DECLARE_OBJECT(KvDbDictionaryWithDefault, KvDbDictionaryWithDefaultImpl);

  KvDbObjectId defaultId() const;
  void setDefaultId(const KvDbObjectId& id); // neither checked nor undone

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbDictionaryWithDefaultPtr = KvSmartPtr<KvDbDictionaryWithDefault>;
