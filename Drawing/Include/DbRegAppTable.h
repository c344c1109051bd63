// The registered applications of a drawing: only they may attach extended data to objects. "ACAD" is always among them.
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
  KvResult subErase(bool erasing) override; // eCannotBeErased for "ACAD"
};

using KvDbRegAppTablePtr = KvSmartPtr<KvDbRegAppTable>;
using KvDbRegAppTableRecordPtr = KvSmartPtr<KvDbRegAppTableRecord>;
