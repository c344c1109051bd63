// KvDbSymbolTable: the base of the tables in which a drawing keeps its named records (layers, linetypes, text styles,
// registered applications, blocks ...). Records are found by name without regard to case and walked in the order in
// which they were added:
//
//   KvDbSymbolTablePtr table = database->getRegAppTableId().safeOpenObject(KvDb::kForWrite);
//   KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
//   record->setName(L"MY_APPLICATION");
//   KvDbObjectId id = table->add(record);
//   for (KvDbSymbolTableRecordPtr each : table->records()) ...
//
// An erased record keeps its name, and another may take it. Where two records have a name, the living one is found.
#pragma once

#include "DbObject.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSymbolTableIterator.h"

class KvDbSymbolTable : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSymbolTable, KvDbSymbolTableImpl);

  // --- finding; null or false when there is no such record
  virtual KvDbObjectId getAt(const KvString& name, bool getErasedRecord = false) const;
  KvDbSymbolTableRecordPtr getAt(const KvString& name, KvDb::OpenMode mode, bool getErasedRecord = false) const;
  virtual bool has(const KvString& name) const;
  virtual bool has(const KvDbObjectId& id) const; // erased ones too

  // --- adding. Nothing has changed when it throws: eNoDatabase for a table outside a drawing, eNullObject,
  // eWrongClass, eDifferentDatabase or eWasErased for the record, eEmptyName, or KvError_DuplicateRecordName when a
  // living record has the name
  virtual KvDbObjectId add(KvDbSymbolTableRecord* record);

  // --- walking
  virtual KvDbSymbolTableIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true) const;
  KvDbRecordCollectionView records(bool atBeginning = true, bool skipDeleted = true) const;
  KvDbRecordIdCollectionView ids(bool atBeginning = true, bool skipDeleted = true) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override; // with its records, up to the end of the table
  void dxfOut(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
protected:
  KvDbSymbolTableIteratorPtr started(const KvDbSymbolTableIteratorPtr& it, bool atBeginning, bool skipDeleted) const;
  static bool atEndOfTable(KvDbDxfFiler* filer); // else a record comes next; eBadDxfSequence when neither does
  friend class KvDbSymbolTableImpl;
};

using KvDbSymbolTablePtr = KvSmartPtr<KvDbSymbolTable>;

// The record at a position in the order of adding, erased or not; KvError_InvalidIndex outside the table.
KvDbObjectId kvdbTableRecordIdAt(const KvDbSymbolTable* table, int index);
KvString kvdbTableRecordNameAt(const KvDbSymbolTable* table, int index);

// The name belongs to a living record already.
class KvError_DuplicateRecordName : public KvError_WithId {
public:
  explicit KvError_DuplicateRecordName(const KvDbObjectId& existing);
  ~KvError_DuplicateRecordName() override;
  KvDbObjectId existingRecordId() const;
};
