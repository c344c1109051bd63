/*
 * Offers the public functions to find and add the records of a symbol table. They forward to the
 * implementation, which holds the list of ids and the index of names. Adding checks the record and
 * its name, announces the change, checks the record again and only then lets the implementation
 * insert it. A name in use raises an error that carries the id of the existing record.
 */
#include "DbSymbolTable.h"

#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecordImpl.h"

KV_DB_DEFINE_ABSTRACT_OBJECT(KvDbSymbolTable, KvDbObject);

KvError_DuplicateRecordName::KvError_DuplicateRecordName(const KvDbObjectId& existing)
    : KvError_WithId(eDuplicateRecordName, existing) {
  // Without an existing record, the error has no further description.
  if (existing.isNull()) return;
  if (const auto* record = dynamic_cast<KvDbSymbolTableRecord*>(existing->getObjectPtr())) // it may be open for write
    attachPreviousError(
        KvError(record->isA()->name() + L" \"" + implOf<KvDbSymbolTableRecordImpl>(record)->getName() + L"\""));
}
KvError_DuplicateRecordName::~KvError_DuplicateRecordName() = default;
KvDbObjectId KvError_DuplicateRecordName::existingRecordId() const { return id(); }

// --- finding

KvDbObjectId KvDbSymbolTable::getAt(const KvString& name, bool getErasedRecord) const {
  return reading<Impl>(this)->getIdByName(name, getErasedRecord);
}

// The flag applies to the search and to the opening, since an erased record that was found by name
// must also be opened as such.
KvDbSymbolTableRecordPtr KvDbSymbolTable::getAt(const KvString& name, KvDb::OpenMode mode, bool getErasedRecord) const {
  return KvDbSymbolTableRecord::cast(getAt(name, getErasedRecord).openObject(mode, getErasedRecord));
}

bool KvDbSymbolTable::has(const KvString& name) const { return !getAt(name, false).isNull(); }

// Unlike the search by name, this does not test whether the record is erased: an erased record is
// still in the list.
bool KvDbSymbolTable::has(const KvDbObjectId& id) const { return reading<Impl>(this)->getIndexById(id) >= 0; }

KvDbObjectId kvdbTableRecordIdAt(const KvDbSymbolTable* table, int index) {
  return reading<KvDbSymbolTableImpl>(table)->getByIndex(index);
}

KvString kvdbTableRecordNameAt(const KvDbSymbolTable* table, int index) {
  return reading<KvDbSymbolTableImpl>(table)->getNameByIndex(index);
}

// --- adding

KvDbObjectId KvDbSymbolTable::add(KvDbSymbolTableRecord* record) {
  Impl* impl = implOf<Impl>(this);
  impl->checkNew(record);
  // In the index, the empty name marks objects that do not belong in the table, so a record must
  // not have it.
  if (record->getName().isEmpty()) throw KvError(eEmptyName);
  if (!impl->isModifiedItself()) { // otherwise nobody is notified before add() finds a duplicate
    assertWriteEnabled(false, false);
    const KvDbObjectId existing = impl->getIdByName(record->getName(), false);
    if (!existing.isNull()) throw KvError_DuplicateRecordName(existing);
  }
  const KvDbDatabasePtr kept(database());
  Impl::announceChange(this); // any error is thrown here, before the record is added
  // Those notified may have erased the record or added it to another drawing, so the first check
  // no longer suffices.
  impl->checkNew(record);
  return impl->add(this, record);
}
