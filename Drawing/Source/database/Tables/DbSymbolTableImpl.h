// KvDbSymbolTableImpl: the records of a symbol table by position, and their positions by name. The index of names is
// made when it is first asked for, so that reading a drawing does not open every record of a table.
#pragma once

#include "DbSymbolTable.h"
#include "KvNameIndex.h"
#include "Objects/DbObjectImpl.h"
#include <atomic>
#include <map>
#include <span>
#include <vector>

class KvDbSymbolTableImpl : public KvDbObjectImpl {
public:
  // --- what kind of table it is
  virtual KvString dxfTableName() const { return L"SYMBOL_TABLE_RECORD"; }
  virtual bool isValidRecordClass(const KvRxClass* cls) const;
  virtual bool needNameUnicity(const KvDbSymbolTableRecord*) const { return true; } // null: any record's
  // What the list of records in a file has for this one; null for a record that stays out of the file.
  virtual KvDbObjectId idForFile(const KvDbObjectId& id, bool visretain) const;

  // --- positions: a record keeps its own while the table is in memory; a removed one leaves a null id
  const std::vector<KvDbObjectId>& items() const { return m_items; }
  virtual std::span<const KvDbHardOwnershipId> leadingRecords() const { return {}; } // no items, but walked before them
  virtual KvDbObjectId getByIndex(long index) const; // KvError_InvalidIndex outside the table; as the next
  virtual KvString getNameByIndex(long index) const;
  virtual long getIndexById(const KvDbObjectId& id) const; // -1 when it is not here; as the next
  virtual long getIndexByName(const KvString& name) const;

  // --- names; a living record goes before erased ones
  KvDbObjectId getIdByName(const KvString& name, bool getErasedRecord) const;
  // Moves the record in the index and gives it the name: eKeyNotFound when it is not there under its old one,
  // eDuplicateRecordName when a living record has the new one already and this one lives too.
  KvResult renameRecord(const KvString& oldName, const KvString& newName, KvDbSymbolTableRecord* record);
  void nameRestored(const KvString& oldName, const KvString& newName, const KvDbObjectId& id); // the index follows
  // Undo or redo may give the name back to a record: an erased one has it, or one was renamed and may have had it.
  bool mayComeBack(const KvString& name) const { return m_hasRenamed || !getIdByName(name, true).isNull(); }
  void recordRevived(const KvString& name, const KvDbObjectId& id);
  void needSorting() { m_sorted = false; } // names or records have changed behind the back of the index

  // --- records
  void checkNew(const KvDbSymbolTableRecord* record) const; // throws what KvDbSymbolTable::add tells, but for the name
  void adopt(KvDbSymbolTableRecord* record); // the table becomes its owner; it gets an id when it has none
  // KvError_DuplicateRecordName; undoable, as the next
  KvDbObjectId add(KvDbSymbolTable* table, KvDbSymbolTableRecord* record);
  KvDbObjectId addUnchecked(KvDbSymbolTable* table, KvDbSymbolTableRecord* record); // where names may repeat
  void append(KvDbSymbolTable* table, const KvDbObjectId& id); // of a record of this drawing, whatever its name
  static void removeId(KvDbSymbolTable* table, const KvDbObjectId& id);
  static void removeAll(KvDbSymbolTable* table);
  static void moveToFront(KvDbSymbolTable* table, const KvDbObjectId& id); // the first record changes places with it
  void replaceItem(size_t position, const KvDbObjectId& id);               // without undo
  int countRecords(bool countDependent) const; // living ones of this drawing; dependent: on an external reference
  void forgetIds() override {
    m_items.clear();
    needSorting();
  }

  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override; // and its records

protected:
  KvDbObjectId ownRecord(const KvDbObjectId& id) const; // null for an erased record and one of another drawing
  void dropErasedItems();                               // after a load: the others move up

private:
  enum UndoCode : KvInt16 { kUndoAdded = 0, kUndoRemoved = 1 };
  void sort() const;
  long findRecord(const KvString& name, bool getErasedRecord) const;
  long positionOf(const KvString& name, const KvDbObjectId& id) const;
  KvUInt32 livingFrom(const KvString& name) const;
  void moveName(KvUInt32 position, const KvString& oldName, const KvString& newName);
  KvUInt32 reserve(const KvString& name);
  void takeOff(KvDbSymbolTable* table, const KvDbObjectId& id);
  void clearItem(size_t position);
  static void wrUndo(KvDbSymbolTable* table, UndoCode code, const KvDbObjectId& id);

  std::vector<KvDbObjectId> m_items;
  mutable KvNameIndex<KvString::lessnocase> m_names;
  // For names that were used again and again: all records of the name before this position are erased.
  mutable std::map<KvString, KvUInt32, KvString::lessnocase> m_livingFrom;
  mutable std::atomic<bool> m_sorted{true}; // m_names holds the names of all items
  bool m_hasRenamed = false;
  friend class KvDbSymbolTable;
};
