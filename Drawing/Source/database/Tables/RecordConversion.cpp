// Conversion of symbol table records before a drawing is saved in a version up to AC1014, and after every load. DWG
// files of AC1012 and AC1014 contain the full name in the round-trip record: "EXTNAMES", 1 the name in the file, 2 the
// full name.
#include "RecordConversion.h"

#include "Cloning/CloneSteps.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingTables.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecordImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "NameIterator.h"
#include "Objects/Conversion.h"
#include "UniqueNames.h"
#include <algorithm>

namespace {

// The parts add up to the whole: 4 for the xref, 1 for the bar and 26 for the rest make 31.
constexpr int kLongestOldName = 31, kLongestOldPart = 26, kShortXrefPart = 4;

// A marked xref block gets 4 characters, and any other record 26.
int roomForNameOf(const KvDbObjectId& id) { return id->flags(kXrefNameTruncated) ? kShortXrefPart : kLongestOldPart; }

template<class Visit> void forEachDependentRecord(KvDbDatabase* database, Visit visit) {
  const std::vector<KvDbDrawingTables::Slot> slots = KvDbDrawingTables::of(database).slots();
  for (auto slot = slots.rbegin(); slot != slots.rend(); ++slot) { // linetypes precede the shape files that they use
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(slot->id->openObject());
    if (table.isNull()) continue;
    for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items())
      if (const auto record = KvDbSymbolTableRecord::cast(id.openObject()); !record.isNull() && record->isDependent())
        visit(implOf<KvDbSymbolTableRecordImpl>(record));
  }
}

} // namespace

// --- xrefs

KvShortXrefNames::KvShortXrefNames(KvDbDatabase* database, KvDb::DwgVersion version) {
  if (version > KvDb::vAC14) return;
  try {
    forEachDependentRecord(database,
                           [this](const KvDbSymbolTableRecordImpl* record) { record->truncateXRefName(m_marked); });
  } catch (...) {
    // A constructor that throws does not run the destructor of its object, so the marks set so far
    // must be cleared here.
    unmark();
    throw;
  }
}

void KvShortXrefNames::unmark() {
  for (const KvDbObjectId& block : m_marked) block->setFlags(0, kXrefNameTruncated);
}

void KvDbSymbolTableRecordImpl::truncateXRefName(KvDbObjectIdArray& marked) const {
  // Names that fit as they are do not force their xref to be shortened.
  if (!isDependentOnXref() || m_Name.getLength() <= kLongestOldName) return;
  // A block that is already marked is not added again, so the list has no duplicates.
  if (m_xrefBlockId.isNull() || m_xrefBlockId->flags(kXrefNameTruncated)) return;
  marked.append(m_xrefBlockId);
  m_xrefBlockId->setFlags(kXrefNameTruncated, kXrefNameTruncated);
}

void kvdbAdjustXrefDependenceFromDXF(KvDbDatabase* database) {
  const KvDbSymbolTablePtr blocks = database->getBlockTableId().safeOpenObject();
  forEachDependentRecord(database,
                         [&](KvDbSymbolTableRecordImpl* record) { record->adjustXrefDependenceFromDXF(blocks); });
}

// --- saving

KvString KvDbSymbolTableRecordImpl::shortenedName(const KvString& name) const {
  const int bar = name.find(L'|');
  // Without a bar, or with one at the very start, the name has no xref part and is cut as a whole.
  if (bar < 1) return name.left(roomForNameOf(objectId()));
  // The xref part is short enough already, and at least 26 characters remain for the rest.
  if (bar <= kShortXrefPart) return name.left(kLongestOldName);
  const KvDbSymbolTableRecordPtr block = KvDbSymbolTableRecord::cast(m_xrefBlockId.openObject());
  // The prefix is cut like the name of the block itself, so that both still agree. If "PLANT01" is
  // marked, "PLANT01|" and 30 more characters become "PLAN|" and 26. If it is not marked, the
  // prefix keeps 7 characters and leaves room for 31 - 1 - 7 = 23.
  const KvString xref =
      block.isNull() ? name.left(kShortXrefPart) : block->getName().left(roomForNameOf(m_xrefBlockId));
  return xref + L'|' + name.mid(bar + 1, std::min(kLongestOldPart, kLongestOldName - 1 - xref.getLength()));
}

bool KvDbSymbolTableRecordImpl::fitsFile(KvDb::SaveType type, KvDb::DwgVersion) const {
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(ownerId().openObject());
  return type == KvDb::kDwg || table.isNull() ||
         implOf<KvDbSymbolTableImpl>(table)->isValidRecordClass(getObject()->isA());
}

void KvDbSymbolTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(object, type, version);
  // This comes before the check of the version, so nameless records get a name in new DXF files as
  // well.
  if (type != KvDb::kDwg && isDBRO() && getName().isEmpty() && needsName()) // from a damaged file
    setName(kvdbNameForNameless(objectId(), KvDbSymbolTable::cast(ownerId().openObject())));
  if (version > KvDb::vAC14 || !isDBRO()) return;
  const auto* record = static_cast<const KvDbSymbolTableRecord*>(object);
  const KvCodePageId codePage = database()->getDWGCODEPAGE();
  const KvString longName = baseName(), shortened = shortenedName(longName);
  KvString name = KvNameIterator(shortened, codePage).convertToR14Name();
  // A name that the old format can hold unchanged needs neither renaming nor a round-trip record.
  if (name == longName) return;
  // Looks at the shortened name, so letters that were cut off anyway are not reported.
  if (const KvDbConversion* pass = KvDbDatabaseState::getImpl(database())->conversion();
      pass && KvNameIterator(shortened, codePage).hasForeignLetters())
    pass->noteLostLetters(longName);
  // A name that was cut or had characters replaced may now equal another one, so it is made
  // unique: "My Layer" gives "MY_LAYER", not "MY LAYER". If only the case differs, the name is
  // tried as it is.
  if (name != KvNameIterator(longName, codePage).makeUpper()) kvdbMakeUniqueRecordName(record, name, codePage);
  try {
    setName(name);
  } catch (const KvError_DuplicateRecordName&) { // a damaged table has two records with this name
    kvdbMakeUniqueRecordName(record, name, codePage);
    setName(name);
  }
  // Stores the final short name too, because restoreLongName compares it with the name in the
  // file.
  if (type == KvDb::kDwg && version > KvDb::vAC12 && kvdbSavesRoundTrip(object))
    KvRoundTripWriter(object).key(L"EXTNAMES").value(1, name).value(2, longName).prepend();
}

void KvDbSymbolTableRecordImpl::dropStandardsExemption(KvDb::SaveType type, KvDb::DwgVersion version) {
  constexpr KvChar kApplication[] = L"ACAD_EXEMPT_FROM_CAD_STANDARDS";
  // Xdata that consists only of the application name removes the data of that application.
  if (type != KvDb::kDwg && version <= KvDb::vAC14 && KvDbObjectImpl::hasXData(kApplication))
    getObject()->setXData(KvResBuf::newRb(1001, KvString(kApplication)));
}

// --- loading

void KvDbSymbolTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                               KvDbAuditInfo* auditInfo) {
  // Decodes escaped characters. restoreBaseName accepts the result even if another record has that
  // name, so loading does not fail here.
  if (baseName().find(L'\\') >= 0) restoreBaseName(KvCharMapper::convertCIFcoding(baseName()));
  if (isDependentOnXref()) {
    setXrefResolved(false);
    // With neither a block nor a bar after the first character, nothing shows which xref the
    // record came from, so it becomes independent.
    if (m_xrefBlockId.isNull() && m_Name.find(L'|', 1) < 0) setDependentOnXref(false);
  }
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  // Runs last, when the name from the file has been decoded and can be compared with the stored
  // short name.
  restoreLongName();
}

void KvDbSymbolTableRecordImpl::restoreLongName() {
  KvRoundTripReader in(getObject());
  if (!in.key(L"EXTNAMES")) return;
  KvString shortName, longName;
  // An incomplete entry is skipped, and the record keeps the name from the file.
  if (!in.value(1, shortName) || !in.value(2, longName)) {
    in.skipGroup();
  } else if (shortName == baseName()) { // otherwise another program has renamed the record
    try {
      setName(longName);
    } catch (const KvError&) { // the name is in use or invalid: the short name stays
    }
  }
  in.finish();
}
