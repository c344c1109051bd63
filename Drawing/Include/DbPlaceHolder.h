// KvDbPlaceHolder: an object without data. It serves as the value of dictionary entries of which only the name matters,
// such as plot style names.
#pragma once

#include "DbObject.h"

class KvDbPlaceHolder : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbPlaceHolder, KvDbObjectImpl);
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbPlaceHolderPtr = KvSmartPtr<KvDbPlaceHolder>;
