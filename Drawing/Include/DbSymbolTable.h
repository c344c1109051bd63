// KvDbSymbolTable: base class of the symbol tables of a drawing, which contain its layers, linetypes, text styles,
// registered applications, blocks and so on. Records are found by name, case-insensitively, and iterated in the order
// in which they were added:
//
//   KvDbSymbolTablePtr table = database->getRegAppTableId().safeOpenObject(KvDb::kForWrite);
//   KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
//   record->setName(L"MY_APPLICATION");
//   KvDbObjectId id = table->add(record);
//   for (KvDbSymbolTableRecordPtr each : table->records()) ...
//
// An erased record keeps its name, but the name can be used for a new record. A search then finds the one that is not
// erased.
#pragma once

#include "DbObject.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSymbolTableIterator.h"

class KvDbSymbolTable : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSymbolTable, KvDbSymbolTableImpl);

  // --- finding; returns null or false if there is no such record. getAt with an open mode also returns null if the
  // record cannot be opened.
  virtual KvDbObjectId getAt(const KvString& name, bool getErasedRecord = false) const;
  KvDbSymbolTableRecordPtr getAt(const KvString& name, KvDb::OpenMode mode, bool getErasedRecord = false) const;
  virtual bool has(const KvString& name) const;
  virtual bool has(const KvDbObjectId& id) const; // includes erased records

  // --- adding. Returns the id of the record. The table is unchanged if it throws: eNoDatabase if the table is not in a
  // database, eNullObject if `record` is null, eWrongClass if it does not belong in this table, eDifferentDatabase if
  // it is in another database, eWasErased if it is erased, eEmptyName if it has no name, and
  // KvError_DuplicateRecordName if a record that is not erased has the same name, also if it is `record` itself.
  virtual KvDbObjectId add(KvDbSymbolTableRecord* record);

  // --- iterating
  virtual KvDbSymbolTableIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true) const;
  // Always go forward and skip erased records, so atBeginning must be true. To go backwards, use newIterator(false) and
  // step(false).
  KvDbRecordCollectionView records(bool atBeginning = true, bool skipDeleted = true) const;
  KvDbRecordIdCollectionView ids(bool atBeginning = true, bool skipDeleted = true) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override; // also reads the records, up to the end of the table
  void dxfOut(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
protected:
  KvDbSymbolTableIteratorPtr started(const KvDbSymbolTableIteratorPtr& it, bool atBeginning, bool skipDeleted) const;
  static bool atEndOfTable(KvDbDxfFiler* filer); // false if a record follows, else throws eBadDxfSequence
  friend class KvDbSymbolTableImpl;
};

using KvDbSymbolTablePtr = KvSmartPtr<KvDbSymbolTable>;

// Return the id and the name of the record at a position in the order of adding. Erased records count. Throw
// KvError_InvalidIndex if the index is out of range.
KvDbObjectId kvdbTableRecordIdAt(const KvDbSymbolTable* table, int index);
KvString kvdbTableRecordNameAt(const KvDbSymbolTable* table, int index);

// Thrown if a record that is not erased already has the name.
class KvError_DuplicateRecordName : public KvError_WithId {
public:
  explicit KvError_DuplicateRecordName(const KvDbObjectId& existing);
  ~KvError_DuplicateRecordName() override;
  KvDbObjectId existingRecordId() const;
};
