/*
 * Keeps the name, flags and xref of a symbol table record in step with the table that owns it. A
 * rename passes through checkedName, checkNewName and storeName, and the table then changes the
 * name together with its index. Undo and DXF files use restoreName instead, which updates the
 * index but refuses nothing. Before another object takes the place of a record, its class, a fixed
 * name and rivals for the name are checked. The functions for reading and writing treat files
 * differently from copying, undo and lists of values, which must not lose or change the state of
 * an xref.
 */
#include "DbSymbolTableRecord.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockBegin.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbDrawingTables.h"
#include "DbLayout.h"
#include "DbScale.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecordImpl.h"
#include "DbVXTable.h"
#include "Module/LibraryClasses.h"
#include "SymbolNameRules.h"
#include "Undo/AllOrNothing.h"
#include "XRef/DbDrawingXrefs.h"

KV_DB_DEFINE_OBJECT(KvDbSymbolTableRecord, KvDbObject);

// --- name

KvString KvDbSymbolTableRecord::getName() const { return reading<Impl>(this)->getName(); }

void KvDbSymbolTableRecord::setName(const KvString& name) {
  assertWriteEnabled(false, false);
  const KvString decoded = implOf<Impl>(this)->checkedName(name);
  // A name that is in use has to fail here, before reactors are told of a change that then does
  // not happen.
  implOf<Impl>(this)->checkNewName(decoded);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(this);
  const bool renamesOthers = !block.isNull() && block->isFromExternalReference(); // the records of the xref
  kvdbUnlessRefused(renamesOthers ? database() : nullptr, [&] {
    // The table changes as well. It stays open until the end: otherwise reactors would be notified of it twice.
    const KvDbSymbolTablePtr table = implOf<Impl>(this)->openTableToRename(decoded);
    Impl::announceChange(this);
    if (!table.isNull()) Impl::announceChange(table);
    implOf<Impl>(this)->checkNewName(decoded); // a reactor may have used the name
    Impl* impl = writing<Impl>(this);
    impl->setName(decoded);
    // The part before the bar names the xref, so a dependent record "Site|Walls" that is renamed
    // to "Walls" no longer has a name that ties it to one.
    if (impl->isDependentOnXref() && !decoded.isEmpty() && decoded.find(L'|') < 0) impl->becomeOrdinary();
  });
}

KvString KvDbSymbolTableRecordImpl::checkedName(const KvString& name) const {
  // The decoded name is the one to verify, because decoding can yield a character that is not
  // allowed. An empty name passes here; checkNewName refuses it for a record that has an owner.
  const KvString decoded = name.isEmpty() ? name : KvCharMapper::convertCIFcoding(name);
  if (verifyName(decoded, false) >= 0) throw KvError(eInvalidName, name);
  return decoded;
}

// Returns the position of the first character that is not allowed, or -1 if there is none or the
// name is empty.
int KvDbSymbolTableRecordImpl::verifyName(const KvString& name, bool allowLeadingAsterisk) const {
  if (name.isEmpty()) return -1;
  // Something must follow the asterisk: "*" alone is not accepted.
  const auto isAllowedAsterisk = [&](int position) {
    return allowLeadingAsterisk && name[position] == L'*' && position + 1 < name.getLength();
  };
  // The search starts after an allowed leading asterisk. In "Site|*Lights" it stops at 5, right
  // after the bar at 4, and goes on from 6. At least one character has to precede the bar.
  const int wrong = kvdbFindInvalidCharacter(name, kExtendedNames, true, isAllowedAsterisk(0) ? 1 : 0);
  // a record of an xref keeps its own name after the bar, as in "Site|*Lights"
  return wrong > 1 && name.find(L'|') == wrong - 1 && isAllowedAsterisk(wrong)
             ? kvdbFindInvalidCharacter(name, kExtendedNames, true, wrong + 1)
             : wrong;
}

void KvDbSymbolTableRecordImpl::setName(const KvString& name) {
  // Only tests whether the name is free and, for an owned record, not empty. Callers must have
  // passed it through checkedName for its characters.
  checkNewName(name);
  storeName(name);
}

// While this is true, names are set without looking for rivals, because undo passes through states
// in which two records have the same name.
bool KvDbSymbolTableRecordImpl::isRestoredByUndo() const {
  return isUndoing() || KvDbDatabaseState::getImpl(ownerId().database())->isPerformingDbUndo();
}

KvDbSymbolTablePtr KvDbSymbolTableRecordImpl::openTableToRename(const KvString& name) const {
  // Null tells setName that no table has to be notified, since its index will not change by way of
  // a rename.
  if (name == getName() || !ownerId().isValid() || isRestoredByUndo()) return nullptr;
  return KvDbSymbolTable::cast(ownerId().safeOpenObject(KvDb::kForWrite, true));
}

void KvDbSymbolTableRecordImpl::checkNewName(const KvString& name) const {
  const KvDbObjectId owner = ownerId();
  // This comes before the test for an empty name, so a record without an owner, or one that undo
  // restores, may have an empty name.
  if (name == m_Name || !owner.isValid() || isRestoredByUndo()) return;
  if (name.isEmpty()) throw KvError(eEmptyName);
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(owner.safeOpenObject(KvDb::kForWrite, true));
  const KvDbObjectId rival =
      table.isNull() ? KvDbObjectId() : implOf<KvDbSymbolTableImpl>(table)->rivalOf(objectId(), m_Name, name);
  if (!rival.isNull()) throw KvError_DuplicateRecordName(rival);
}

// Picks the way to set the name: directly if no table is involved, by restoreName during undo, and
// otherwise through the table, so that name and index change together.
void KvDbSymbolTableRecordImpl::storeName(const KvString& name) {
  if (name == m_Name) return;
  const KvDbObjectId owner = ownerId();
  if (!owner.isValid()) return setKeyName(name);
  if (isRestoredByUndo()) return restoreName(name);
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(owner.safeOpenObject(KvDb::kForWrite, true));
  if (table.isNull()) return setKeyName(name);
  // Holds a reference to the drawing until the rename is complete.
  const KvDbDatabasePtr kept(database());
  table->assertWriteEnabled(false, true); // undo restores the name with the record
  KvDbSymbolTableImpl* tableImpl = implOf<KvDbSymbolTableImpl>(table);
  // The old name is passed because the index lists the record under it. On success the table has
  // also set the name of the record, so nothing is left to do here.
  const KvResult result = tableImpl->renameRecord(m_Name, name, static_cast<KvDbSymbolTableRecord*>(getObject()));
  if (result == eDuplicateRecordName) // a reactor has used the name
    throw KvError_DuplicateRecordName(tableImpl->getIdByName(name, false));
  if (result == eKeyNotFound) setKeyName(name); // the record is just being added to the table
}

void KvDbSymbolTableRecordImpl::restoreName(const KvString& name) {
  if (name == m_Name) return;
  // The index has to be updated while m_Name is still the old name, under which it lists the
  // record. If the table is not in memory, there is no index to update.
  if (KvDbSymbolTableImpl* table = KvDbSymbolTableImpl::inMemory(ownerId()))
    table->nameRestored(m_Name, name, objectId());
  m_Name = name;
}

bool kvdbHasFixedName(const KvDbObject* record) {
  const KvDbDatabase* drawing = record->isDBRO() ? record->database() : nullptr;
  // A null owner is ruled out first, because it would compare equal to the id of a table that the
  // drawing does not have.
  if (!drawing || record->ownerId().isNull()) return false;
  const KvDbObjectId id = record->objectId();
  // Only the tables that the drawing itself names count. A layer in a further layer table is not
  // fixed, whatever its name.
  if (record->ownerId() == drawing->getLayerTableId()) return id == drawing->getLayerZeroId();
  if (record->ownerId() == drawing->getRegAppTableId()) return id == drawing->getRegAppAcadId();
  return record->ownerId() == drawing->getLinetypeTableId() &&
         (id == drawing->getLinetypeContinuousId() || id == drawing->getLinetypeByLayerId() ||
          id == drawing->getLinetypeByBlockId());
}

// Blocks, layouts and the drawing refer to objects of these classes, and need no other ones in their place.
static bool hasClassOfItsPlace(const KvDbObject* object, const KvDbObject* successor) {
  const KvRxClass* const kClasses[] = {KvDbBlockBegin::desc(), KvDbBlockEnd::desc(), KvDbLayout::desc(),
                                       KvDbScale::desc(), KvDbVXTable::desc()};
  // A block begin, for example, can only be followed by another block begin. An object of none of
  // these classes passes.
  return std::ranges::none_of(kClasses,
                              [&](const KvRxClass* cls) { return object->isKindOf(cls) && !successor->isKindOf(cls); });
}

void kvdbCheckSuccessor(const KvDbObject* object, const KvDbObject* successor) {
  // An entity can only be replaced by an entity. This and the test for needed objects come before
  // the exception for proxies, so they hold for proxies too.
  const bool isSameKind =
      KvDbSystemInternals::getImpl(object)->isEntity() == KvDbSystemInternals::getImpl(successor)->isEntity();
  if (!isSameKind || (kvdbIsNeeded(object) && !successor->isKindOf(object->isA()))) throw KvError(eWrongClass);
  if (KvDbSystemInternals::getImpl(successor)->getProxyStuff()) return; // a proxy stands for an object of any class
  if (!hasClassOfItsPlace(object, successor)) throw KvError(eWrongClass);
  if (!object->isKindOf(KvDbSymbolTableRecord::desc())) return;
  // Each table decides which classes it may list. If the owner does not open as a symbol table,
  // there is nothing more to check.
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(object->ownerId().openObject());
  if (!table.isNull() && !implOf<KvDbSymbolTableImpl>(table)->isValidRecordClass(successor->isA()))
    throw KvError(eWrongClass);
}

void kvdbCheckHandOver(const KvDbObject* object, const KvDbObject* successor) {
  kvdbCheckSuccessor(object, successor);
  // A needed block table cannot be handed over at all, not even to another block table.
  if (kvdbIsNeeded(object) && object->isKindOf(KvDbBlockTable::desc())) throw KvError(eWrongClass);
  if (!kvdbHasFixedName(object)) return;
  const KvDbSymbolTableRecordPtr former = KvDbSymbolTableRecord::cast(object),
                                 next = KvDbSymbolTableRecord::cast(successor);
  // Only the case may differ: the successor of a record "ACAD" may be called "acad", but not
  // "Other". A successor that is not a record, such as a proxy, has no name to compare.
  if (!next.isNull() && !former.isNull() && next->getName().iCompare(former->getName()) != 0)
    throw KvError(eInvalidInput);
}

// Returns the other record of the table that already has the name of the successor, or null.
static KvDbObjectId rivalOfSuccessor(const KvDbObject* object, const KvDbObject* successor) {
  const KvDbSymbolTableRecordPtr former = KvDbSymbolTableRecord::cast(object),
                                 next = KvDbSymbolTableRecord::cast(successor);
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(object->ownerId().openObject());
  if (former.isNull() || next.isNull() || table.isNull()) return KvDbObjectId();
  const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  // The successor, not the former record, decides whether the name has to be unique.
  return impl->needNameUnicity(next) ? impl->rivalOf(object->objectId(), former->getName(), next->getName())
                                     : KvDbObjectId();
}

void kvdbCheckSwap(const KvDbObject* object, const KvDbObject* successor) {
  kvdbCheckHandOver(object, successor);
  const KvDbObjectId rival = rivalOfSuccessor(object, successor);
  // If records "A" and "B" of one table are swapped, the search for a rival to "B" finds the
  // successor itself. That is no conflict, because it gives up its place in return.
  if (!rival.isNull() && rival != successor->objectId()) throw KvError_DuplicateRecordName(rival);
}

// --- erasing and replacing records

void KvDbSymbolTableRecordImpl::setErased(bool erased) {
  // The record has to count as live before the table is told. Only unerasing is reported: the
  // table remembers up to which position all records with a name are erased, which stays true when
  // one more is erased, but not when one comes back.
  KvDbObjectImpl::setErased(erased);
  if (KvDbSymbolTableImpl* table = erased ? nullptr : KvDbSymbolTableImpl::inMemory(ownerId()))
    table->recordUnerased(m_Name, objectId());
}

KvResult KvDbSymbolTableRecord::subErase(bool erasing) {
  const Impl* impl = implOf<Impl>(this);
  if (erasing || impl->isUndoing()) return eOk; // during undo, two records may temporarily have the same name
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(ownerId().openObject(KvDb::kForRead));
  // If "Walls" is erased and another "Walls" is added, unerasing the first one returns
  // eDuplicateRecordName.
  const bool taken =
      !table.isNull() && implOf<KvDbSymbolTableImpl>(table)->needNameUnicity(this) && table->has(getName());
  return taken ? eDuplicateRecordName : eOk;
}

void KvDbSymbolTableRecordImpl::beforeHandOver(KvDbObject* successor) {
  if (isRestoredByUndo()) return;
  const KvDbObjectId rival = rivalOfSuccessor(getObject(), successor);
  // Stricter than kvdbCheckSwap: a rival is refused even if it is the successor itself.
  if (!rival.isNull()) throw KvError_DuplicateRecordName(rival);
}

// --- xrefs

bool KvDbSymbolTableRecord::isDependent() const { return reading<Impl>(this)->isDependentOnXref(); }

bool KvDbSymbolTableRecord::isResolved() const { return reading<Impl>(this)->isXrefResolved(); }

KvDbObjectId KvDbSymbolTableRecordImpl::xRefBlockId(const KvDbSymbolTableRecord* record) {
  record->assertReadEnabled();
  return implOf<KvDbSymbolTableRecordImpl>(record)->m_xrefBlockId;
}

void KvDbSymbolTableRecordImpl::setXrefBlockId(KvDbSymbolTableRecord* record, const KvDbObjectId& block) {
  record->assertWriteEnabled(true, true);
  implOf<KvDbSymbolTableRecordImpl>(record)->m_xrefBlockId = block;
  // Whether the record is dependent follows from the block, so a null id makes it independent. The
  // resolved flag stays as it was, unlike in setDependence.
  implOf<KvDbSymbolTableRecordImpl>(record)->setDependentOnXref(!block.isNull());
}

void KvDbSymbolTableRecordImpl::setXrefBlockId(const KvDbObjectId& xrefBlockId, KvDbSymbolTableRecord* record) {
  KV_ASSERT(!xrefBlockId.isNull());
  setXrefBlockId(record, xrefBlockId);
}

// Sets the block and both flags together, without assertWriteEnabled, so the record must already
// be open for writing. A null id clears both flags.
void KvDbSymbolTableRecordImpl::setDependence(const KvDbObjectId& block) {
  m_xrefBlockId = block;
  setDependentOnXref(!block.isNull());
  setXrefResolved(!block.isNull());
}

void KvDbSymbolTableRecordImpl::setXrefResolved(KvDbSymbolTableRecord* record, bool resolved) {
  record->assertWriteEnabled(true, true);
  implOf<KvDbSymbolTableRecordImpl>(record)->setXrefResolved(resolved);
}

void KvDbSymbolTableRecordImpl::adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) {
  KV_ASSERT(isDependentOnXref());
  // "Site|Walls" gives the id of the block "Site", so that block must already be in the table. If
  // nothing precedes the bar, the block id stays as it was.
  if (const int bar = m_Name.find(L'|'); bar > 0) m_xrefBlockId = blockTable->getAt(m_Name.left(bar));
}

void KvDbSymbolTableRecordImpl::verifyXrefDepFlagFromDXF() {
  // The name decides: without a bar the record cannot belong to an xref, whatever the flags in the
  // file say.
  if (!isDependentOnXref() || m_Name.find(L'|') >= 0) return;
  setDependentOnXref(false);
  setXrefResolved(false);
}

// --- writing and reading

void KvDbSymbolTableRecordImpl::setFlags(KvUInt16 val) {
  // Only the low eight bits are stored, so callers must not pass more.
  KV_ASSERT(KvUInt8(val) == val);
  m_recordFlags = static_cast<KvUInt8>(val);
}

void KvDbSymbolTableRecordImpl::takeListedName(const KvString& name) {
  // A list that returns the name unchanged must not cause a rename. Blanks at the ends of the
  // present name do not count as a difference.
  if (name == getDxfName().trimLeft(L' ').trimRight(L' ')) return;
  // A record in a drawing takes the public way, which notifies reactors and checks the name
  // itself.
  isDBRO() ? static_cast<KvDbSymbolTableRecord*>(getObject())->setName(name) : setName(checkedName(name));
}

bool KvDbSymbolTableRecordImpl::dxfInNameOrFlags(KvDbDxfFiler* filer, int code) {
  switch (code) {
  // A name from a file is taken as it is, even if it is invalid or a duplicate, so that a damaged
  // drawing can still be read.
  case 2: filer->isFile() ? restoreName(filer->rdName()) : takeListedName(filer->rdName()); return true;
  case 70: {
    constexpr int kOfXref = kDependent | kResolved | kReferenced; // which lists of values cannot change
    const int read = static_cast<KvUInt8>(filer->rdInt16());
    // From a list, the three xref flags keep their present values: if it sets kReferenced, 0x40,
    // on a record whose flags are 0, they remain 0.
    setFlags(static_cast<KvUInt16>(filer->isFile() ? read : (read & ~kOfXref) | (flags() & kOfXref)));
    return true;
  }
  default: return false;
  }
}

bool KvDbSymbolTableRecordImpl::hasXData(KvDb::DwgVersion version, int filerType) const {
  return version > KvDb::vAC12 && KvDbObjectImpl::hasXData(version, filerType);
}

// Files store the flags in a different way than memory, and newer files only whether the record depends on an xref.
void KvDbSymbolTableRecordImpl::dwgOutFlags(KvDbDwgFiler* filer) const {
  // Copying and undo get the whole byte, so they lose no flag.
  if (!filer->isFile()) return filer->wrUInt8(m_recordFlags);
  if (filer->dwgVersion() > KvDb::vAC18) return filer->wrInt16(isDependentOnXref() ? 0x100 : 0);
  // dwgInFlags reads this value as the referenced flag. It is true whatever the record has, so a
  // record read from such a file counts as referenced.
  filer->wrBool(true);
  filer->wrInt16(isXrefResolved() ? 1 : 0);
  filer->wrBool(isDependentOnXref());
}

void KvDbSymbolTableRecordImpl::dwgInFlags(KvDbDwgFiler* filer) {
  if (!filer->isFile()) {
    m_recordFlags = filer->rdUInt8();
  } else if (filer->dwgVersion() > KvDb::vAC18) {
    // Newer files say nothing about the resolved and referenced flags, so these keep their values.
    const KvInt16 flags = filer->rdInt16();
    KV_ASSERT_ONCE(flags == 0x100 || flags == 0);
    setDependentOnXref((flags & 0x100) != 0);
  } else {
    // The order must match that of dwgOutFlags. Only the lowest bit of the number counts.
    setReferenced(filer->rdBool());
    setXrefResolved((filer->rdInt16() & 1) != 0);
    setDependentOnXref(filer->rdBool());
  }
}

void KvDbSymbolTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  // dwgInFields reads the name, the flags and the xref block in this order, so both functions must
  // change together.
  filer->wrString(impl->baseName());
  impl->dwgOutFlags(filer);
  filer->wrHardPointerId(impl->xrefBlockFor(filer));
}

// copyFrom keeps the name of a standard record, and of any if another record of the table has that of the source.
bool KvDbSymbolTableRecordImpl::takesNameOfSource(const KvString& name) const {
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(ownerId().openObject());
  const KvDbObjectId holder = table.isNull() ? KvDbObjectId() : table->getAt(name); // also finds ByLayer and ByBlock
  // If "Walls" is copied onto "Doors" in the same table, the source already holds the name and
  // "Doors" keeps its own. In another drawing the record becomes "Walls" if that name is free
  // there.
  return !kvdbHasFixedName(getObject()) && (holder.isNull() || holder == objectId());
}

// A record that comes from an xref, or copies one that does, also keeps its own name and xref.
KvResult KvDbSymbolTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  const KvString name = filer->rdString();
  // A copy that is not yet in a drawing does not count here: it takes over the name, flags and
  // xref of its source.
  const bool isCopied = filer->filerType() == KvDbFiler::kCopyFiler && impl->isDBRO();
  // These have to be saved now, because the lines below overwrite the flags and the xref block
  // with those of the source.
  const bool wasDependent = impl->isDependentOnXref(), wasResolved = impl->isXrefResolved();
  const KvDbObjectId formerXref = impl->m_xrefBlockId;
  impl->dwgInFlags(filer);
  impl->m_xrefBlockId = filer->rdHardPointerId();
  const bool isOfXref = wasDependent || impl->isDependentOnXref();
  // Undo has made an ordinary record dependent on an xref again.
  if (filer->filerType() == KvDbFiler::kUndoFiler && impl->isDBRO() && !wasDependent && isOfXref)
    KvDbDrawingXrefs::of(database()).areUserMarksValid = false;
  if (isCopied && isOfXref) {
    // An ordinary record that copies a dependent one has a null former xref, and so stays
    // ordinary. setDependence derives the resolved flag from the block, hence the saved value is
    // put back afterwards.
    impl->setDependence(formerXref);
    impl->setXrefResolved(wasResolved);
  }
  if (!isCopied || (!isOfXref && impl->takesNameOfSource(name))) impl->restoreBaseName(name);
  return eOk;
}

namespace {
constexpr KvUInt16 kDxfFlags = 0xBF; // all except kReferenced
}

void KvDbSymbolTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  const KvRxClass* cls = isA();
  while (!kvdbIsLibraryClass(cls)) cls = cls->myParent(); // a class of an application writes its own marker later
  filer->wrSubclassMarker(cls->name());
  const KvString name = impl->getDxfName();
  // Fails the save rather than write a record without the name it needs.
  if (name.isEmpty() && impl->needsName()) throw KvError(eInvalidName);
  filer->wrName(2, name);
  // The mask drops kReferenced: flags of 0x41 are written as 0x01.
  if (impl->hasDxfFlags()) filer->wrInt16(70, static_cast<KvInt16>(impl->flags() & kDxfFlags));
}

// This form has no subclass markers, and it writes an empty name without an error.
void KvDbSymbolTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = implOf<Impl>(this);
  filer->wrName(2, impl->getDxfName());
  filer->wrInt16(70, static_cast<KvInt16>(impl->flags() & kDxfFlags));
}

KvResult KvDbSymbolTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the marker nothing is read, which does not count as an error.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  while (!filer->atEOF()) { // all other groups follow the subclass marker of the derived class
    // An unexpected group is reported but still consumed, so that the loop comes to its end.
    filer->nextItem();
    KV_FAIL();
  }
  return eOk;
}
