// KvDbTableStyle: a style of tables, known by its name; CTABLESTYLE names the current one. The class belongs to the
// entity module. One that was made here has no form in files: a save leaves it out. One out of a file is
// kept unread (DbProxyObject.h).
#pragma once

#include "DbObject.h"

class KvDbTableStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbTableStyle, KvDbTableStyleImpl);

  KvString name() const;                            // its key in the dictionary; empty outside one
  KvString description() const;                     // empty for one out of a file
  void setDescription(const KvString& description); // eNotApplicable for one out of a file

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
};

using KvDbTableStylePtr = KvSmartPtr<KvDbTableStyle>;
