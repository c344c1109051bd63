// KvDbSymbolTableImpl: the records of a symbol table by position, and an index of their names. The index is built when
// it is first needed, so that reading a drawing does not open every record of a table.
#pragma once

#include "DbSymbolTable.h"
#include "KvNameIndex.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ErasedRow.h"
#include <atomic>
#include <map>
#include <span>
#include <vector>

class KvDbSymbolTableImpl : public KvDbObjectImpl {
public:
  // Returns null if the id is not that of a table in memory. Does not open it, because updating the index does not
  // count as a change of the table.
  static KvDbSymbolTableImpl* inMemory(const KvDbObjectId& table);

  // --- properties of the table class
  virtual KvString dxfTableName() const { return L"SYMBOL_TABLE_RECORD"; }
  virtual bool isValidRecordClass(const KvRxClass* cls) const;
  // False for an erased record, and for an object that does not belong here: damaged files can list any object.
  bool isLiveRecord(KvDbObjectId id) const;
  virtual bool needNameUnicity(const KvDbSymbolTableRecord*) const { return true; } // whether the name must be unique
  // Returns the id that a file contains for this record in the list of records; null if the record is not saved.
  KvDbObjectId idForFile(const KvDbObjectId& id) const;

  // --- positions. A record keeps its position while the table is in memory. A removed record leaves a null id.
  const std::vector<KvDbObjectId>& items() const { return m_items; }
  KvInt64 nextLive(KvInt64 position, bool isForward) const; // see KvErasedRow; also finds what does not belong here
  virtual std::span<const KvDbHardOwnershipId> leadingRecords() const { return {}; } // precede the items when iterating
  virtual void clearLeadingRecord(const KvDbObjectId&) {} // makes the id of such a record null
  // Both throw KvError_InvalidIndex if there is no such position.
  virtual KvDbObjectId getByIndex(long index) const;
  virtual KvString getNameByIndex(long index) const;
  // Both return -1 if the table does not contain the record.
  virtual long getIndexById(const KvDbObjectId& id) const;
  virtual long getIndexByName(const KvString& name) const;

  // --- names. If several records have a name, one that is not erased is found first.
  KvDbObjectId getIdByName(const KvString& name, bool getErasedRecord) const;
  KvDbObjectIdArray idsBeginningWith(const KvString& prefix) const; // not erased, sorted by name
  // Returns the record because of which another one cannot change its name, or null.
  KvDbObjectId rivalOf(const KvDbObjectId& record, const KvString& oldName, const KvString& newName) const;
  // Changes the name of the record, also in the index. Returns eKeyNotFound if the index does not contain the record
  // under its old name. Returns eDuplicateRecordName if another record has the new name and neither is erased.
  KvResult renameRecord(const KvString& oldName, const KvString& newName, KvDbSymbolTableRecord* record);
  void nameRestored(const KvString& oldName, const KvString& newName, const KvDbObjectId& id); // only updates the index
  // Updates the index of the table that has the record, if any, when another object has taken over its id.
  static void idTakenOver(const KvDbObjectId& record, const KvDbObject* former, const KvDbObject* successor);
  // Whether undo or redo may give the name to a record again: true if an erased record has it, or if any record was
  // renamed.
  bool mayBeRestoredByUndo(const KvString& name) const { return m_hasRenamed || !getIdByName(name, true).isNull(); }
  void noteRenamed() { m_hasRenamed = true; } // call this if a record is renamed without renameRecord
  void recordUnerased(const KvString& name, const KvDbObjectId& id);
  // Updates the index when a missing record has been created again. Returns false if the table does not list it.
  bool recordRestored(const KvDbObjectId& id);
  void needSorting() { // call this if names or records have changed without updating the index
    m_sorted = false;
    m_erased.changed(0);
  }

  // --- records
  // throws the errors of KvDbSymbolTable::add, except for the name
  virtual void checkNew(const KvDbSymbolTableRecord* record) const;
  void adopt(KvDbSymbolTableRecord* record); // the table becomes its owner; a new record gets an id
  // These functions write undo records. The first one throws KvError_DuplicateRecordName if the name is in use.
  KvDbObjectId add(KvDbSymbolTable* table, KvDbSymbolTableRecord* record);
  KvDbObjectId addUnchecked(KvDbSymbolTable* table, KvDbSymbolTableRecord* record); // allows duplicate names
  void append(KvDbSymbolTable* table, const KvDbObjectId& id); // a record of this drawing, with any name
  static void removeId(KvDbSymbolTable* table, const KvDbObjectId& id);
  static void removeAll(KvDbSymbolTable* table);
  static void moveToFront(KvDbSymbolTable* table, const KvDbObjectId& id); // swaps it with the first record
  void replaceItem(size_t position, const KvDbObjectId& id);               // without undo
  void dropRemovedEnd(); // forgets the last positions if nothing can restore their records
  void forgetIds() override {
    m_items.clear();
    needSorting();
  }

  // Checks the list of records, and that names are unique. Each record checks its own name.
  void audit(KvObjectAudit& audit) override;

  bool isOfDrawing() const; // false for a further table, as damaged drawings may contain
  // DXF files have no place for further tables.
  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override;
  // also converts the records
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;

protected:
  void dropErasedItems(); // after loading; later records move up

private:
  enum UndoCode : KvInt16 { kUndoAdded = 0, kUndoRemoved = 1 };
  KvString nameOf(const KvDbObjectId& id) const;
  // Builds the index. Records of a partially opened drawing may be unreadable: then this throws or, if not all are
  // needed, leaves them out, and m_sorted remains false.
  void sort(bool needsAll = true) const;
  long findRecord(const KvString& name, bool getErasedRecord) const;
  long positionOf(const KvString& name, const KvDbObjectId& id) const;
  KvUInt32 firstLivePosition(const KvString& name) const;
  void moveName(KvUInt32 position, const KvString& oldName, const KvString& newName);
  KvUInt32 reserve(const KvString& name);
  void removeRecord(KvDbSymbolTable* table, const KvDbObjectId& id);
  void clearItem(size_t position);
  void auditItems(KvObjectAudit& audit);
  void auditOwner(KvObjectAudit& audit, const KvDbObjectId& record);
  void auditUniqueNames(KvObjectAudit& audit) const;
  static void wrUndo(KvDbSymbolTable* table, UndoCode code, const KvDbObjectId& id);

  std::vector<KvDbObjectId> m_items;
  KvErasedRow m_erased;
  mutable KvNameIndex<KvString::lessnocase> m_names;
  // For names that were reused many times: all records with the name before this position are erased.
  mutable std::map<KvString, KvUInt32, KvString::lessnocase> m_firstLivePosition;
  mutable std::atomic<bool> m_sorted{true}; // whether m_names contains the names of all items
  bool m_hasRenamed = false;
  friend class KvDbSymbolTable;
};
