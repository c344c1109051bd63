// The registered applications of a drawing. Extended data can only be attached to objects under the name of a
// registered application. "ACAD" is always registered, and cannot be renamed (eInvalidInput).
#pragma once

#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"

class KvDbRegAppTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbRegAppTable, KvDbRegAppTableImpl);
};

class KvDbRegAppTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbRegAppTableRecord, KvDbRegAppTableRecordImpl);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;

protected:
  // Returns eCannotBeErased for "ACAD", and for an application of which an object still has extended data.
  KvResult subErase(bool erasing) override;
};

using KvDbRegAppTablePtr = KvSmartPtr<KvDbRegAppTable>;
using KvDbRegAppTableRecordPtr = KvSmartPtr<KvDbRegAppTableRecord>;
