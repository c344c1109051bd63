// KvDbDictionaryWithDefault: a dictionary with a default object, which is usually one of its entries. Callers use it if
// the dictionary has no entry with the name that they need; getAt does not return it. The default id is not updated if
// that entry is removed.
#pragma once

#include "DbDictionary.h"

class KvDbDictionaryWithDefault : public KvDbDictionary {
public:
  KV_DB_DECLARE_OBJECT(KvDbDictionaryWithDefault, KvDbDictionaryWithDefaultImpl);

  KvDbObjectId defaultId() const;
  void setDefaultId(const KvDbObjectId& id); // not checked, and not recorded for undo

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbDictionaryWithDefaultPtr = KvSmartPtr<KvDbDictionaryWithDefault>;
