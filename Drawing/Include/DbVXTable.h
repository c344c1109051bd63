// The table in which DWG files up to AC1015 list the viewports of paper space: after a first record without a viewport,
// one for each, that says whether it is on and which was active before. It is made for such files; hosts have no use
// for it.
#pragma once

#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"

class KvDbVXTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbVXTable, KvDbVXTableImpl);
  KvDbObjectId add(KvDbSymbolTableRecord* record) override; // whatever its name; the second is named "1"
  // Makes the table what the viewports are now; nothing else keeps it so. Nothing has changed when it throws.
  static void updateVxTable(KvDbDatabase* database);
};

class KvDbVXTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbVXTableRecord, KvDbVXTableRecordImpl);

  void setName(const KvString& name) override; // any
  KvDbObjectId viewportEntityId() const;
  void setViewportEntityId(const KvDbObjectId& viewport);
  bool isViewportOn() const;
  void setViewportOn(bool on);
  KvDbObjectId prevActiveRecordId() const; // null at the end of the chain
  void setPrevActiveRecordId(const KvDbObjectId& record);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbVXTablePtr = KvSmartPtr<KvDbVXTable>;
using KvDbVXTableRecordPtr = KvSmartPtr<KvDbVXTableRecord>;
