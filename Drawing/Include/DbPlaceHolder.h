// KvDbPlaceHolder: an object without data. It stands in a dictionary for what is only a name, such as a plot style.
#pragma once

#include "DbObject.h"

class KvDbPlaceHolder : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbPlaceHolder, KvDbObjectImpl);
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbPlaceHolderPtr = KvSmartPtr<KvDbPlaceHolder>;
