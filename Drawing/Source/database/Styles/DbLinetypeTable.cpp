/*
 * Keeps ByBlock and ByLayer in two special places beside the ordinary list of linetype records.
 * Lookups by name or index and add() first ask whether a special linetype is meant and otherwise
 * hand the call to the base class. The audit puts misplaced special records where they belong,
 * creates missing ones and moves Continuous to the front of the list. After the audit or a DWG
 * read replaces ids in the special places, the standard records remembered for the drawing are
 * forgotten.
 */
#include "DbLinetypeTable.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbLinetypeTableImpl.h"
#include "DbSymUtl.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Tables/StandardRecordAudit.h"

using Impl = KvDbLinetypeTableImpl;

KV_DB_DEFINE_OBJECT(KvDbLinetypeTable, KvDbSymbolTable);

bool KvDbLinetypeTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbLinetypeTableRecord::desc());
}

// --- ByBlock and ByLayer

namespace {
// Both arrays follow the order of the enum: kByBlock is 0 and kByLayer is 1. kSpecialNames is
// indexed with these values, so a new order in one place must be repeated in the other.
constexpr KvConstString kSpecialNames[] = {byBlockNameStr, byLayerNameStr};
constexpr Impl::Special kSpecials[] = {Impl::kByBlock, Impl::kByLayer};
// Adding a Special gives its index: 32766 + kByLayer (1) = 32767. specialAt() does the reverse.
constexpr long kFirstSpecialIndex = 32766;
Impl::Special specialAt(long index) {
  return index == kFirstSpecialIndex       ? Impl::kByBlock
         : index == kFirstSpecialIndex + 1 ? Impl::kByLayer
                                           : Impl::kNotSpecial;
}
} // namespace

// The comparison ignores case, so a record named BYLAYER is also treated as the special linetype.
Impl::Special KvDbLinetypeTableImpl::specialNamed(const KvString& name) {
  return name.iCompare(byBlockNameStr) == 0 ? kByBlock : name.iCompare(byLayerNameStr) == 0 ? kByLayer : kNotSpecial;
}

// A special index gives the id in that place as it is, which is null while the place is empty.
KvDbObjectId KvDbLinetypeTableImpl::getByIndex(long index) const {
  const Special which = specialAt(index);
  return which == kNotSpecial ? KvDbSymbolTableImpl::getByIndex(index) : KvDbObjectId(special(which));
}

// The name of a special index comes from the constant, not from a record, so it is known even
// while the place is empty.
KvString KvDbLinetypeTableImpl::getNameByIndex(long index) const {
  const Special which = specialAt(index);
  return which == kNotSpecial ? KvDbSymbolTableImpl::getNameByIndex(index) : KvString(kSpecialNames[which]);
}

// The test for null has to stay first. If the place of ByBlock were empty, a null id would equal
// it and give 32766 instead of the index of ByLayer.
long KvDbLinetypeTableImpl::getIndexById(const KvDbObjectId& id) const {
  if (id.isNull() || id == special(kByLayer)) return kFirstSpecialIndex + kByLayer;
  return id == special(kByBlock) ? kFirstSpecialIndex : KvDbSymbolTableImpl::getIndexById(id);
}

long KvDbLinetypeTableImpl::getIndexByName(const KvString& name) const {
  const Special which = specialNamed(name);
  return which == kNotSpecial ? KvDbSymbolTableImpl::getIndexByName(name) : kFirstSpecialIndex + which;
}

const KvDbObjectId& KvDbLinetypeTable::getLinetypeByBlockId() const {
  return reading<Impl>(this)->special(Impl::kByBlock);
}
const KvDbObjectId& KvDbLinetypeTable::getLinetypeByLayerId() const {
  return reading<Impl>(this)->special(Impl::kByLayer);
}

// --- finding and adding

KvDbObjectId KvDbLinetypeTable::getAt(const KvString& name, bool getErasedRecord) const {
  // For a special name, getErasedRecord has no influence: the id in the place is returned without
  // a look at the state of its record.
  const Impl::Special which = Impl::specialNamed(name);
  if (which == Impl::kNotSpecial) return KvDbSymbolTable::getAt(name, getErasedRecord);
  return reading<Impl>(this)->special(which);
}

// Null is refused here, so an empty special place cannot count as a match for it.
bool KvDbLinetypeTable::has(const KvDbObjectId& id) const { return !id.isNull() && KvDbSymbolTable::has(id); }

// The name decides where a record goes, so it must be set before the call. A special record goes
// to its place and is not appended to the list. The place is free if its id reports isErased(),
// which the audit relies on when it fills empty places.
KvDbObjectId KvDbLinetypeTable::add(KvDbSymbolTableRecord* record) {
  Impl* impl = implOf<Impl>(this);
  const Impl::Special which = record ? Impl::specialNamed(record->getName()) : Impl::kNotSpecial;
  if (which == Impl::kNotSpecial) return KvDbSymbolTable::add(record);
  impl->checkNew(record);
  if (!impl->special(which).isErased()) throw KvError_DuplicateRecordName(impl->special(which));
  // Both checks come before this line, so a record that is refused leaves the special place as it
  // was.
  assertWriteEnabled(true, true);
  impl->adopt(record);
  return impl->special(which) = record->objectId();
}

// --- the standard linetypes

namespace {

// The name is set before add(), which chooses between a special place and the list by that name.
KvDbObjectId addLinetype(KvDbSymbolTable* table, const KvString& name, const KvString& comments) {
  const KvDbLinetypeTableRecordPtr record = KvDbLinetypeTableRecord::createObject();
  record->setName(name);
  record->setComments(comments);
  return table->add(record);
}

} // namespace

// A special linetype may be in the list of records, or in the place of the other one. A new one is created only if no
// linetype has its name.
void KvDbLinetypeTableImpl::auditSpecialLinetypes(KvStandardRecordAudit& audit) {
  // The first part only collects faults and decides which record belongs in which place. Changes
  // to the table are made in the callback given to repair(), so nothing is altered if that
  // callback does not run.
  constexpr KvMessage kWrongName[] = {msgByBlockLinetypeName, msgByLayerLinetypeName},
                      kMissing[] = {msgByBlockLinetypeMissing, msgByLayerLinetypeMissing};
  std::vector<KvObjectAudit::Fault> faults;
  // kNotSpecial is 2, the number of special places, and serves as the array size. `found` has the
  // ids that will fill the places, `displaced` the records with ordinary names that go to the
  // list, and `nameless` the records that get their name back.
  KvDbObjectId found[kNotSpecial], displaced[kNotSpecial], nameless[kNotSpecial];
  for (const Special place : kSpecials) {
    const KvDbLinetypeTableRecordPtr record = KvDbLinetypeTableRecord::cast(special(place).openObject());
    // No record could be opened, but the id still refers to a linetype according to
    // kvdbRefersTo(). Such a place counts as filled, so no second linetype is created for it.
    const bool isRefused = record.isNull() && kvdbRefersTo(special(place), KvDbLinetypeTableRecord::desc());
    const bool isNameless = !record.isNull() && record->getName().isEmpty(); // then it keeps its place
    const Special which = isRefused || isNameless ? place
                          : record.isNull()       ? kNotSpecial
                                                  : specialNamed(record->getName());
    if (isNameless) nameless[place] = record->objectId();
    if (!record.isNull() && (which != place || isNameless))
      faults.push_back({audit.text(kWrongName[place], record->getName()), kSpecialNames[place], kSpecialNames[place]});
    // If the two records are swapped, the place of ByBlock holds a record named ByLayer. Then
    // found[kByLayer] gets the id from place 0 and found[kByBlock] the id from place 1, and the
    // repair writes them back the right way round.
    if (which == kNotSpecial)
      displaced[place] = record.isNull() ? KvDbObjectId() : record->objectId();
    else if (which == place || found[which].isNull())
      found[which] = special(place);
  }
  KvDbObjectId listed[kNotSpecial];
  for (const Special which : kSpecials)
    if (found[which].isNull()) {
      // A record with the special name may already be in the list. It is then moved to its place,
      // otherwise a new one is created.
      listed[which] = getIdByName(kSpecialNames[which], false);
      faults.push_back({audit.text(kMissing[which]), audit.text(msgIsInvalid),
                        audit.text(listed[which].isNull() ? msgCreated : msgRemoved)});
    }
  // An intact table is not opened for writing.
  if (faults.empty()) return;
  audit.repair(faults, [&] {
    audit.table()->assertWriteEnabled(true, true);
    for (const Special which : kSpecials) {
      // The record leaves the list before it gets its special place, so it is not in both.
      if (!listed[which].isNull()) removeId(audit.table(), listed[which]);
      // If neither source has a record, the place becomes null, which tells the loop further down
      // to create one.
      special(which) = listed[which].isNull() ? found[which] : listed[which];
    }
    for (const Special which : kSpecials)
      if (const KvDbLinetypeTableRecordPtr record = nameless[which].openObject(KvDb::kForWrite); !record.isNull())
        writing<KvDbSymbolTableRecordImpl>(KvDbSymbolTableRecordPtr(record))->setKeyName(kSpecialNames[which]);
    // The ids in the places have just changed. What was remembered about the standard records must
    // go before new records are added.
    KvDbDrawingTables::of(database()).forgetStandardRecords();
    for (const Special which : kSpecials)
      if (special(which).isNull()) addLinetype(audit.table(), kSpecialNames[which], KvString());
    // These records have ordinary names, so add() puts them in the list. One whose name is already
    // taken is not added, as add() would meet a duplicate name.
    for (const KvDbObjectId& id : displaced)
      if (!id.isNull() && !audit.table()->has(KvDbSymUtil::getSymbolName(id)))
        audit.table()->add(KvDbLinetypeTableRecordPtr(id.safeOpenObject(KvDb::kForWrite)));
  });
}

// With null instead of audit information, this creates what a new table lacks. If both places hold
// the right records, it changes nothing.
void KvDbLinetypeTableImpl::addSpecialLinetypes() {
  KvStandardRecordAudit audit(objectId(), nullptr);
  auditSpecialLinetypes(audit);
}

void KvDbLinetypeTableImpl::auditStandardLinetypes(KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(objectId(), auditInfo);
  auditSpecialLinetypes(audit);
  if (!audit.table()->has(linetypeContinuousNameStr))
    audit.repairMissing(audit.text(msgRecordMissing, KvString(linetypeContinuousNameStr)),
                        [&] { addLinetype(audit.table(), linetypeContinuousNameStr, audit.text(msgSolidLine)); });
  // The id is looked up after the repair, so a Continuous that was just created is also moved to
  // the front.
  audit.keepFirst(audit.table()->getAt(linetypeContinuousNameStr), msgRecordPosition);
}

// --- iterator: first ByBlock and ByLayer, then the list of records

KV_DEFINE_ABSTRACT_CLASS(KvDbLinetypeTableIterator, KvDbSymbolTableIterator);

KvDbSymbolTableIteratorPtr KvDbLinetypeTable::newIterator(bool atBeginning, bool skipDeleted) const {
  return started(KvRxObjectImpl<KvDbLinetypeTableIterator>::createObject(this), atBeginning, skipDeleted);
}

// --- writing and reading

void KvDbLinetypeTable::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTable::dwgOutFields(filer);
  // The order is ByBlock, then ByLayer, after the fields of the base class. dwgInFields() reads
  // the ids back in the same order.
  for (const Impl::Special which : kSpecials) filer->wrHardOwnershipId(implOf<Impl>(this)->special(which));
}

KvResult KvDbLinetypeTable::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTable::dwgInFields(filer); failed != eOk) return failed;
  for (const Impl::Special which : kSpecials) implOf<Impl>(this)->special(which) = filer->rdHardOwnershipId();
  if (database()) KvDbDrawingTables::of(database()).forgetStandardRecords();
  return eOk;
}

// Also writes the linetypes of xrefs. Old files do not contain records for ByBlock and ByLayer.
void KvDbLinetypeTable::dxfOut(KvDbDxfFiler* filer) const {
  // Calls KvDbObject directly and not KvDbSymbolTable, because the loop below writes the records
  // itself with its own choice.
  KvDbObject::dxfOut(filer);
  // Filers that are not files get neither records nor the end mark.
  if (!filer->isFile()) return;
  for (const KvDbSymbolTableRecordPtr record : records()) {
    if (record.isNull() || record->database() != database()) continue;
    if (filer->dwgVersion() > KvDb::vAC12 || Impl::specialNamed(record->getName()) == Impl::kNotSpecial)
      record->dxfOut(filer);
  }
  filer->wrString(0, L"ENDTAB");
}
