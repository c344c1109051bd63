// The two names of a block, and the links between dynamic blocks and their variants.
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbDynamicBlockPE.h"
#include "DbSymUtl.h"
#include "ResBuf.h"
#include "XRef/XrefSteps.h"

using Impl = KvDbBlockTableRecordImpl;

namespace {
// Ignores case and accepts whatever follows the start, so "*paper_space0" begins with
// "*Paper_Space".
bool beginsWith(const KvString& name, const KvString& start) {
  return name.left(start.getLength()).iCompare(start) == 0;
}
} // namespace

// Compares only the beginning, because the names of further paper spaces end with a number.
bool kvdbIsPaperSpaceName(const KvString& name, KvDb::DwgVersion version) {
  return beginsWith(name, KvDbSymUtil::blockPaperSpaceName(version));
}

// Model space is compared as a whole name but paper space by its beginning. Thus "*U12" is
// anonymous while "*Paper_Space0" is not.
bool kvdbIsAnonymousName(const KvString& name) {
  return isStarName(name) && name.iCompare(modelSpaceStr) != 0 && !kvdbIsPaperSpaceName(name);
}

// The caller's second argument is ignored; the base class is given true in each case.
int KvDbBlockTableRecordImpl::verifyName(const KvString& name, bool) const {
  return KvDbSymbolTableRecordImpl::verifyName(name, true);
}

// Both names become equal here: the one of the base class, which may carry a number, and
// m_baseName, which otherwise holds it without the number.
void KvDbBlockTableRecordImpl::setKeyName(const KvString& name) {
  KvDbSymbolTableRecordImpl::setKeyName(name);
  m_baseName = name;
}

// The table that gives numbers to the names. Null during undo, which restores whole names.
KvDbBlockTablePtr KvDbBlockTableRecordImpl::numberingTable() const {
  const bool isUndo = isDBRO() && KvDbDatabaseState::getImpl(database())->isPerformingDbUndo();
  // The table is opened even if it is erased. A block without an owner gets null and so keeps its
  // name unnumbered.
  return isUndo ? nullptr : KvDbBlockTable::cast(ownerId().openObject(KvDb::kForRead, true));
}

// Returns the name unchanged unless it begins with a star and the table lists this block, whose
// position then goes into the choice of the number.
KvString KvDbBlockTableRecordImpl::numberedName(const KvString& name) const {
  const KvDbBlockTablePtr table = isStarName(name) ? numberingTable() : nullptr;
  if (table.isNull()) return name;
  const KvDbBlockTableImpl* tableImpl = implOf<KvDbBlockTableImpl>(table);
  const long position = tableImpl->getIndexById(objectId());
  return position < 0 ? name : tableImpl->numberedName(name, static_cast<size_t>(position), objectId());
}

void KvDbBlockTableRecordImpl::checkNewName(const KvString& name) const {
  // The comparison is with the name without number, so giving "*U" to the block "*U7" changes
  // nothing and passes.
  if (name == m_baseName) return;
  if (name.isEmpty()) throw KvError(eEmptyName);
  const bool isUndo = isDBRO() && KvDbDatabaseState::getImpl(database())->isPerformingDbUndo();
  // A caller may ask for a kind of anonymous name but not for its number: "*U" passes, "*U12" is
  // refused. Undo has to bring back whole names and is exempt.
  if (kvdbIsAnonymousName(name) && name.getLength() > 2 && !isUndo) throw KvError(eBlockNotFound, name);
  // The base class has to check the name that storeName() will store, including its number.
  KvDbSymbolTableRecordImpl::checkNewName(numberedName(name));
}

void KvDbBlockTableRecordImpl::storeName(const KvString& name) {
  if (name == m_baseName) return;
  // Has to be read before the new name is stored, since the dependent records are found by the
  // former one.
  const KvString formerName = getName();
  KvDbSymbolTableRecordImpl::storeName(numberedName(name));
  // Set only after numberedName() and the base class have succeeded, so an exception from them
  // leaves m_baseName as it was.
  m_baseName = name;
  setFlag(kAnonymous, kvdbIsAnonymousName(name));
  if (isXref() && !isUndoing() && !numberingTable().isNull()) kvdbRenameDependentRecords(objectId(), formerName);
}

// Gives the block a whole name as it stands, without passing it through numberedName(). The former
// name is written for undo before it is replaced.
void KvDbBlockTableRecordImpl::setNameWithIndex(KvDbBlockTableRecord* block, const KvString& name) {
  if (const KvPartialRecord undo = block->beginUndoRecord(KvDbBlockTableRecord::desc(), kUndoName))
    undo->wrString(block->getName());
  implOf<Impl>(block)->restoreName(name);
}

// Names the block that is about to take over the id of this one. An anonymous block keeps the number if possible.
void KvDbBlockTableRecordImpl::nameSuccessor(Impl* successor, const KvDbBlockTable* table) const {
  const KvString name = successor->m_baseName;
  if (name.isEmpty() || name == L"*" || KvDbBlockTableImpl::spaceNamed(name) != KvDbBlockTableImpl::kNoSpace)
    throw KvError(eReservedSpace);
  // Looks for another block of that name. This block does not count, because the successor takes
  // over its id.
  const auto rival = [&](const KvString& wanted) {
    const KvDbObjectId id = table->getAt(wanted);
    return id == objectId() ? KvDbObjectId() : id;
  };
  if (!isStarName(name)) {
    if (!rival(name).isNull()) throw KvError_DuplicateRecordName(rival(name));
    return;
  }
  const KvDbBlockTableImpl* tableImpl = implOf<KvDbBlockTableImpl>(table);
  // Cutting off the base name leaves the number: if this block is "*U7" with the base "*U", a
  // successor "*D" is first offered "*D7".
  const KvString sameNumber = name + getName().mid(m_baseName.getLength());
  const bool keepsNumber = isStarName(m_baseName) && rival(sameNumber).isNull();
  // If the number is taken, or this block had none, the position just past the last item is used
  // to find a new one.
  successor->restoreName(keepsNumber ? sameNumber
                                     : tableImpl->numberedName(name, tableImpl->items().size(), objectId()));
  successor->setFlag(kAnonymous, true);
}

// The table numbers the blocks of layouts, whose names change with the current one, and anonymous blocks.
void KvDbBlockTableRecordImpl::takeListedName(const KvString& listed) {
  KvString name = listed, numbered;
  // A block that is not yet in a table takes the name without its number, so "*U5" arrives as
  // "*U". The number is dropped here, as the table assigns one later.
  if (ownerId().isNull()) {
    if (!name.isEmpty()) splitName(name, numbered, KvDb::kDHL_CURRENT);
  } else {
    const bool isSpace = KvDbBlockTableImpl::spaceNamed(m_baseName) != KvDbBlockTableImpl::kNoSpace;
    // The table's own numbering is no renaming: a space may be listed with any number after its
    // base name, an anonymous block under its present name.
    if (isSpace ? beginsWith(name, m_baseName) : isStarName(name) && name.iCompare(getName()) == 0) return;
    // A space cannot take a name outside its own, and no other block can become a space by its
    // name.
    if (isSpace || beginsWith(name, modelSpaceStr) || kvdbIsPaperSpaceName(name)) throw KvError(eReservedSpace);
  }
  KvDbSymbolTableRecordImpl::takeListedName(name);
}

// --- names in files

bool KvDbBlockTableRecordImpl::splitName(KvString& name, KvString& nameWithIndex, KvDb::DwgVersion version) {
  // Cuts the number off a name and keeps the whole in nameWithIndex. The result is false if a star
  // name should have a number but has none in the expected place, which setNameFromDXF() records
  // as kNeedsNumber.
  if (name == L"*") name = L"*U";
  nameWithIndex = name;
  if (!isStarName(name)) return true;
  for (const KvString space : {KvDbSymUtil::blockPaperSpaceName(version), KvDbSymUtil::blockModelSpaceName(version)})
    if (beginsWith(name, space)) {
      name = name.left(space.getLength());
      return true;
    }
  // The first digit has to follow the star and one letter: "*U12" gives "*U", whereas "*U" has no
  // digit and needs a number. Files up to vAC12 are content without one.
  if (name.findOneOf(L"0123456789") != 2) return version <= KvDb::vAC12;
  name = name.left(2);
  return true;
}

void KvDbBlockTableRecordImpl::setNameFromDXF(KvString name, KvDb::DwgVersion version) {
  if (name.isEmpty()) {
    // An empty name is tolerated only while the database is being audited; otherwise reading stops
    // with an error.
    if (!database() || !database()->auditInfo()) throw KvError(eEmptyName);
    name = L",";
  }
  KvString indexed;
  setState(kNeedsNumber, !splitName(name, indexed, version));
  restoreName(indexed);
  // Assigned last, so that the name without number stands whatever restoreName() leaves in the
  // field.
  m_baseName = name;
}

// --- dynamic blocks

namespace {

// Returns the handle of the dynamic block of which an anonymous block is a variant: the last item of its extended data,
// or null.
KvDbHandle definitionOf(const KvDbBlockTableRecordImpl* block) {
  const KvResBufPtr tag = block->hasFlag(Impl::kAnonymous) ? block->xData(ACDBBLOCKREPBTAG.c_str(), false) : nullptr;
  // Code 1005 marks a handle in extended data. If the last item has another code, the block is not
  // taken for a variant.
  constexpr int kHandleCode = 1005;
  return !tag.isNull() && tag->last()->restype() == kHandleCode ? tag->last()->getHandle() : KvDbHandle();
}

} // namespace

// A variant answers with the extended data of its dynamic block. A block that is none, or whose
// dynamic block cannot be opened, answers with its own.
bool KvDbBlockTableRecordImpl::isAnnotative() const {
  // Handles are resolved through the database, so a block outside of one can only answer for
  // itself.
  const KvDbObjectId id = isDBRO() ? database()->getKvDbObjectId(definitionOf(this)) : KvDbObjectId();
  const KvDbBlockTableRecordPtr definition = KvDbBlockTableRecord::cast(id.openObject());
  return (definition.isNull() ? this : implOf<Impl>(definition))->isAnnotativeByXdata();
}

// The entry in the extension dictionary is required. The protocol extension, where one is
// registered, can still deny it; without one the entry decides.
bool kvdbIsBlockDynamic(const KvDbObject* block) {
  const KvDbDictionaryPtr dictionary =
      block ? KvDbDictionary::cast(block->extensionDictionary().openObject()) : nullptr;
  if (dictionary.isNull() || !dictionary->has(ACAD_ENHANCEDBLOCK)) return false;
  const KvSmartPtr<KvDbDynamicBlockPE> extension = KvDbDynamicBlockPE::cast(block);
  return extension.isNull() || extension->isDynamicBlock(block);
}

// Goes through the whole block table on each call, as a dynamic block keeps no list of its
// variants here. The ids are appended to what the array already holds.
void kvdbGetAnonymousBlockIds(KvDbObjectId dynamicBlockId, KvDbObjectIdArray& ids) {
  if (!dynamicBlockId.isValid()) return;
  const KvDbBlockTablePtr table = dynamicBlockId.database()->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& id : table->ids())
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject()); !block.isNull())
      if (definitionOf(implOf<Impl>(block)) == dynamicBlockId.getHandle()) ids.append(id);
}
