// KvDbTableStyle: a named style for tables. CTABLESTYLE refers to the current one. The class is implemented in the
// entity module. The data of a style that was read from a file are kept without being interpreted (see
// DbProxyObject.h). A style that was created by this library cannot be written to files; saving omits it.
#pragma once

#include "DbObject.h"

class KvDbTableStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbTableStyle, KvDbTableStyleImpl);

  KvString name() const;                            // its key in the dictionary that owns it; empty if there is none
  KvString description() const;                     // empty if the style was read from a file
  void setDescription(const KvString& description); // throws eNotApplicable if it was read from a file

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
};

using KvDbTableStylePtr = KvSmartPtr<KvDbTableStyle>;
