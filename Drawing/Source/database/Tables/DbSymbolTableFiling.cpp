// Writing and reading symbol tables. DWG files contain the list of record ids. DXF files contain a header, all records
// and an end marker.
#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecord.h"
#include "Host/HostReports.h"
#include "DbFilerController.h"
#include <algorithm>
#include <limits>

// --- DWG

KvDbObjectId KvDbSymbolTableImpl::idForFile(const KvDbObjectId& id) const {
  // Returns null for a record that cannot be opened or that belongs to another drawing, such as an
  // xref. Its item thus keeps its place in a DWG file without referring to an object outside the
  // file.
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  return record.isNull() || record->database() != database() ? KvDbObjectId() : id;
}

void KvDbSymbolTable::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const bool isFile = filer->isFile();
  // The count includes the null ids, because one id is written for each item. With five items, of
  // which one belongs to an xref, a file gets the count 5, four ids and a null id.
  filer->wrInt32(static_cast<KvInt32>(impl->m_items.size()));
  for (const KvDbObjectId& id : impl->m_items) filer->wrSoftOwnershipId(isFile ? impl->idForFile(id) : id);
  // Written for paging only. dwgInFields must read it under the same condition and at the same
  // place.
  if (filer->filerType() == KvDbFiler::kPageFiler) filer->wrBool(impl->m_hasRenamed);
}

KvResult KvDbSymbolTable::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  // The index refers to positions in the old list, so it is given up before the list changes, even
  // if reading fails halfway.
  impl->needSorting();
  impl->m_items.clear();
  for (KvInt32 n = filer->rdInt32(); n > 0; --n) impl->m_items.push_back(filer->rdSoftOwnershipId());
  // From a file, the ids A, null, B, null, null become A, null, B. A null id between records
  // stays.
  if (filer->isFile()) // in memory null ids are kept, since positions matter
    while (!impl->m_items.empty() && impl->m_items.back().isNull()) impl->m_items.pop_back();
  if (filer->filerType() == KvDbFiler::kPageFiler) impl->m_hasRenamed = filer->rdBool();
  return eOk;
}

// --- DXF: header

namespace {
// The field has 16 bits with a sign, so a table of 40000 records is written with the count 32767
// instead of a negative number.
KvInt16 countField(size_t n) { return static_cast<KvInt16>(std::min<size_t>(n, std::numeric_limits<KvInt16>::max())); }
} // namespace

void KvDbSymbolTable::dxfOutFields(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  filer->wrName(2, impl->dxfTableName());
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  // The count in a file has to match the records that dxfOut writes, so those of other drawings
  // are left out. For filers in memory, each item counts.
  const auto isSaved = [&](const KvDbObjectId& id) { return !filer->isFile() || !impl->idForFile(id).isNull(); };
  filer->wrInt16(70,
                 countField(static_cast<size_t>(std::count_if(impl->m_items.begin(), impl->m_items.end(), isSaved))));
}

void KvDbSymbolTable::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  // Counts each item that is not null, without opening the record.
  const auto isThere = [](const KvDbObjectId& id) { return !id.isNull(); };
  filer->wrName(2, impl->dxfTableName());
  filer->wrInt16(70,
                 countField(static_cast<size_t>(std::count_if(impl->m_items.begin(), impl->m_items.end(), isThere))));
}

KvResult KvDbSymbolTable::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker there is nothing to skip, and this is not an error.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  while (!filer->atEOF()) filer->nextItem(); // the records are counted when they are read
  return eOk;
}

KvResult KvDbSymbolTable::dxfInFields_R12(KvDbDxfFiler* filer) {
  while (!filer->atEndOfObject() && !filer->atExtendedData()) filer->nextItem();
  return eOk;
}

// --- DXF: records

void KvDbSymbolTable::dxfOut(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOut(filer);
  // For lists of values in memory, the table itself is enough. In a file, its records and the end
  // marker follow.
  if (!filer->isFile()) return;
  for (const KvDbObjectId& id : ids()) {
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    // Records of xrefs are left out, as they are in the count of the header.
    if (!record.isNull() && record->database() == database()) record->dxfOut(filer);
  }
  filer->wrString(0, L"ENDTAB");
}

namespace {

void reportLeftOut(const KvDbFiler* filer, const KvDbObject* record, const KvString& reason) {
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  kvdbReportRepair(filer, record, reason, host.formatMessage(msgIsInvalid), host.formatMessage(msgNotAdded));
}

// Copies through a filer in memory: the source writes its fields, the filer is rewound, and the
// target reads them. The target stays the same object with the same id, so references to it remain
// valid.
void takeDataFrom(const KvDbObject* source, KvDbObject* target) {
  const KvSmartPtr<KvDbDwgFiler> filer = kvdbCreateCopyFiler(target->database(), 0);
  source->dwgOutFields(filer);
  filer->seek(0, KvDb::kSeekFromStart);
  kvThrowIfFailed(target->dwgInFields(filer));
}

// A record with an empty name or, in newer files, with a name in use is reported and left out, and
// reading continues.
void addRead(KvDbSymbolTable* table, KvDbSymbolTableRecord* record, KvDbDxfFiler* filer) {
  try {
    table->add(record);
  } catch (const KvError_DuplicateRecordName& duplicate) {
    // In newer files, the first record with a name wins and later ones are reported. In older
    // files, the data of the later record replace those of the first, whose id is kept.
    if (filer->dwgVersion() > KvDb::vAC12)
      return reportLeftOut(filer, record, kvdbHostOf(filer->database()).formatMessage(msgNameInUse, record->getName()));
    // in these versions, the last record with a name is used
    takeDataFrom(record, duplicate.existingRecordId().safeOpenObject(KvDb::kForWrite));
    forseErasing(record->objectId()); // erase() would refuse layer "0"
  } catch (const KvError& error) {
    // Any other error is not a matter of one bad name, so it ends the reading of the table.
    if (error.code() != eEmptyName) throw;
    reportLeftOut(filer, record, kvdbHostOf(filer->database()).formatMessage(msgNameEmpty));
  }
}

} // namespace

// Expects the start of the next object. If that is a record, for example "LAYER", the group is
// pushed back, because the loader has to read the type again.
bool KvDbSymbolTable::atEndOfTable(KvDbDxfFiler* filer) {
  if (filer->nextItem() != 0) throw KvError(eBadDxfSequence);
  if (filer->rdString() == L"ENDTAB") return true;
  filer->pushBackItem();
  return false;
}

// The controller reads the records. Lists of values have none, and contain only what belongs to the table itself.
KvResult KvDbSymbolTable::dxfIn(KvDbDxfFiler* filer) {
  // Calls the base class first, which reads the header of the table.
  if (const KvResult failed = KvDbObject::dxfIn(filer); failed != eOk || !filer->controller()) return failed;
  while (!atEndOfTable(filer)) {
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(filer->controller()->loadObjectAt(0));
    // Objects that are not records of a symbol table are passed over here. Records of the wrong
    // table are refused by add().
    if (!record.isNull()) addRead(this, record, filer);
  }
  return eOk;
}
