// KvDbVXTable: the table in which DWG files up to AC1015 list the viewports of paper space. The first record has no
// viewport. Each further record refers to a viewport, and stores whether it is on and which viewport was active before
// it. The table is filled when such a file is saved; applications do not need it.
#pragma once

#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"

class KvDbVXTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbVXTable, KvDbVXTableImpl);
  // Accepts records with any name, also an empty or a duplicate one. The second record is renamed to "1".
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
  // Fills the table with the viewports of the current paper space. Later changes of the viewports do not update it. The
  // drawing is unchanged if this throws.
  static void updateVxTable(KvDbDatabase* database);
};

class KvDbVXTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbVXTableRecord, KvDbVXTableRecordImpl);

  void setName(const KvString& name) override; // accepts any name
  KvDbObjectId viewportEntityId() const;
  void setViewportEntityId(const KvDbObjectId& viewport);
  bool isViewportOn() const;
  void setViewportOn(bool on);
  KvDbObjectId prevActiveRecordId() const; // null if no viewport was active before this one
  void setPrevActiveRecordId(const KvDbObjectId& record);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbVXTablePtr = KvSmartPtr<KvDbVXTable>;
using KvDbVXTableRecordPtr = KvSmartPtr<KvDbVXTableRecord>;
