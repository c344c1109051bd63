/*
 * Keeps blocks by name in the list of the symbol table, with model space and the current paper
 * space in two slots outside it. Lookups test for a space name first and otherwise go to
 * KvDbSymbolTable. Adding fills an empty slot or appends to the list, where anonymous blocks may
 * first get a number. DWG reading takes the slots from two ids after the base fields, while DXF
 * reading recognizes the spaces by name. These paths change a slot through setSpace, which keeps
 * KvDbDrawingSpaces in step.
 */
#include "DbBlockTable.h"

#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDrawingSpaces.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "Host/HostReports.h"
#include "Undo/DbTransactImpl.h"

using Impl = KvDbBlockTableImpl;
using BlockImpl = KvDbBlockTableRecordImpl;

KV_DB_DEFINE_OBJECT(KvDbBlockTable, KvDbSymbolTable);
KV_DEFINE_ABSTRACT_CLASS(KvDbBlockTableIterator, KvDbSymbolTableIterator);

bool KvDbBlockTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbBlockTableRecord::desc());
}

// --- the two spaces

Impl::Space KvDbBlockTableImpl::spaceNamed(const KvString& name, KvDb::DwgVersion version) {
  if (name.iCompare(KvDbSymUtil::blockModelSpaceName(version)) == 0) return kModelSpace;
  return name.iCompare(KvDbSymUtil::blockPaperSpaceName(version)) == 0 ? kPaperSpace : kNoSpace;
}

bool KvDbBlockTableImpl::isSpace(const KvDbObjectId& id) const {
  // An unset slot holds a null id, so without the first test a null id would count as a space.
  return !id.isNull() && (id == space(kModelSpace) || id == space(kPaperSpace));
}

void KvDbBlockTableImpl::setSpace(Space which, const KvDbObjectId& id) {
  m_spaces[which] = id;
  // A table outside a database, or one that is not the block table of its database, changes its
  // own slot and leaves the shared ids alone.
  if (!isDBRO() || objectId() != database()->getBlockTableId()) return;
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(database());
  (which == kModelSpace ? spaces.modelSpaceId : spaces.paperSpaceId) = id;
}

void KvDbBlockTableImpl::idsTranslated() {
  for (size_t i = 0; i < items().size(); ++i)
    if (isSpace(items()[i])) replaceItem(i, KvDbObjectId());
}

const KvDbObjectId& KvDbBlockTable::getModelSpaceId() const { return reading<Impl>(this)->space(Impl::kModelSpace); }
const KvDbObjectId& KvDbBlockTable::getPaperSpaceId() const { return reading<Impl>(this)->space(Impl::kPaperSpace); }

void kvdbSetPaperSpaceBlock(KvDbBlockTable* table, const KvDbObjectId& block) {
  const long position = reading<Impl>(table)->getIndexById(block);
  if (position < 0) throw KvError(eNotAvailable);
  Impl* impl = implOf<Impl>(table);
  const KvDbBlockTableRecordPtr former = table->getPaperSpaceId().safeOpenObject(KvDb::kForWrite, true);
  const KvDbBlockTableRecordPtr next = block.safeOpenObject(KvDb::kForWrite, true);
  BlockImpl *formerImpl = implOf<BlockImpl>(former), *nextImpl = implOf<BlockImpl>(next);
  for (KvDbObject* changed : std::initializer_list<KvDbObject*>{table, former, next})
    if (KvDbSystemInternals::getImpl(changed)->isDiffSaved())
      KvDbTransactImpl::getImpl(table->database())->keepDiffBases(changed, false);
  // The block about to become paper space may hold the wanted name, which is acceptable because it
  // gives up its number below. If "*Paper_Space3" is at position 3, the former paper space takes
  // over that name and the block becomes "*Paper_Space".
  const KvString name = impl->numberedName(formerImpl->baseName(), static_cast<size_t>(position), block);
  impl->replaceItem(static_cast<size_t>(position), former->objectId());
  impl->setSpace(Impl::kPaperSpace, block);
  formerImpl->restoreName(name);
  nextImpl->restoreName(nextImpl->baseName());
  // The two blocks and the table now differ from what was stored, so the flag is cleared for the
  // three of them.
  for (const KvDbObjectId& changed : {table->objectId(), former->objectId(), block})
    changed->setFlags(0, kObjectSameOnDisk);
}

// --- searching

KvDbObjectId KvDbBlockTable::getAt(const KvString& name, bool getErasedRecord) const {
  const Impl::Space which = Impl::spaceNamed(name);
  // For a space name the slot is returned as it is, null if unset, and getErasedRecord has no
  // effect.
  return which == Impl::kNoSpace ? KvDbSymbolTable::getAt(name, getErasedRecord) : reading<Impl>(this)->space(which);
}

bool KvDbBlockTable::has(const KvString& name) const {
  // The second search finds a block in the list that bears a space name while the slot for that
  // space is empty.
  return !getAt(name).isNull() || !KvDbSymbolTable::getAt(name).isNull();
}

bool KvDbBlockTable::has(const KvDbObjectId& id) const {
  return reading<Impl>(this)->isSpace(id) || KvDbSymbolTable::has(id);
}

KvDbSymbolTableIteratorPtr KvDbBlockTable::newIterator(bool atBeginning, bool skipDeleted) const {
  return started(KvRxObjectImpl<KvDbBlockTableIterator>::createObject(this), atBeginning, skipDeleted);
}

// --- adding

KvString KvDbBlockTableImpl::numberedName(const KvString& baseName, size_t position, const KvDbObjectId& block) const {
  // If "*U4" and "*U5" belong to other blocks, a start at 4 gives "*U6". A block may keep a name
  // it already holds; with a null id, just a free name will do.
  for (;; ++position) {
    const KvString name = baseName + KvString().format(L"%d", static_cast<int>(position));
    if (const KvDbObjectId holder = getIdByName(name, false); holder.isNull() || holder == block) return name;
  }
}

namespace {

KvDbObjectId addSpace(KvDbBlockTable* table, Impl::Space which, KvDbBlockTableRecord* block) {
  Impl* impl = writing<Impl>(table);
  // The id is read after adopt, since a block that is new to the database may have none before.
  // The block goes into the slot and not into the list.
  impl->adopt(block);
  impl->setSpace(which, block->objectId());
  return block->objectId();
}

} // namespace

KvDbObjectId KvDbBlockTable::add(KvDbSymbolTableRecord* record) {
  assertWriteEnabled(false, false);
  const KvDbBlockTableRecordPtr block(record);
  if (block.isNull()) throw KvError(eInvalidInput);
  Impl* impl = implOf<Impl>(this);
  BlockImpl* blockImpl = implOf<BlockImpl>(block);
  const KvString name = blockImpl->baseName();
  // The steps below concern names that start with a star; other blocks go straight to the base
  // class.
  if (!isStarName(name)) return KvDbSymbolTable::add(block);
  impl->checkNew(block);
  blockImpl->checkJoining(database());
  if (block->isDBRO() && has(block->objectId())) throw KvError_DuplicateRecordName(block->objectId());
  // The first block with a space name fills the slot. Once the slot is taken, a further one
  // continues below and joins the list.
  if (const Impl::Space which = Impl::spaceNamed(name); which != Impl::kNoSpace && impl->space(which).isNull())
    return addSpace(this, which, block);
  block->assertWriteEnabled();
  // The base name "*U" has length 2 and "*U|x" has the bar at index 2, so both mark an anonymous
  // block; "*Paper_Space" does not.
  if (name.getLength() == 2 || (name.getLength() > 2 && name[2] == L'|'))
    blockImpl->setFlag(BlockImpl::kAnonymous, true);
  // Numbering starts at the size of the list: with 7 items, "*U" becomes "*U7" unless that name is
  // taken.
  if (blockImpl->hasState(BlockImpl::kNeedsNumber))
    blockImpl->restoreName(impl->numberedName(name, impl->items().size(), KvDbObjectId()));
  return KvDbSymbolTable::add(block);
}

// --- filing

void KvDbBlockTable::dwgOutFields(KvDbDwgFiler* filer) const {
  // The two ids follow the base fields, model space first; dwgInFields depends on this order.
  KvDbSymbolTable::dwgOutFields(filer);
  filer->wrHardOwnershipId(getModelSpaceId());
  filer->wrHardOwnershipId(getPaperSpaceId());
}

KvResult KvDbBlockTable::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTable::dwgInFields(filer); failed != eOk) return failed;
  for (const Impl::Space which : {Impl::kModelSpace, Impl::kPaperSpace})
    implOf<Impl>(this)->setSpace(which, filer->rdHardOwnershipId());
  return eOk;
}

// A block that has yet to be read keeps the owner that it gets here.
void KvDbBlockTableImpl::claimBlocks(KvDbAuditInfo* audit) {
  const auto claim = [&](const KvDbObjectId& id) {
    // A block still on disk gets its owner through its id, without being loaded. One that cannot
    // be opened is skipped.
    if (id.objectLeftOnDisk())
      id->setOwnerId(objectId());
    else if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject()); !block.isNull())
      implOf<BlockImpl>(block)->correctOwner(block, objectId(), audit);
  };
  std::ranges::for_each(leadingRecords(), claim);
  std::ranges::for_each(items(), claim);
}

namespace {

// Adds a block that was read from a file, under its name in the file.
void addRead(KvDbBlockTable* table, KvDbBlockTableRecord* block, KvDbDxfFiler* filer) {
  Impl* impl = implOf<Impl>(table);
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  // A block without a name could not be found again, so it gets a generated one before the search
  // below.
  if (block->getName().isEmpty()) {
    implOf<BlockImpl>(block)->setKeyName(kvDbGenerateName(block->objectId(), &host));
    kvdbReportRepair(filer, block, host.formatMessage(msgNameEmpty), host.formatMessage(msgIsInvalid),
                     block->getName());
  }
  // The names of the spaces depend on the version, so the version of the file decides here.
  const Impl::Space which = Impl::spaceNamed(block->getName(), filer->dwgVersion());
  const KvDbObjectId holder = which == Impl::kNoSpace ? table->getAt(block->getName()) : impl->space(which);
  // A free name lets the block in. If the holder is this same block, nothing is left to do; if it
  // is another, the block is reported and not added. The qualified call bypasses
  // KvDbBlockTable::add, which could renumber a name that starts with a star.
  if (holder.isNull())
    which == Impl::kNoSpace ? table->KvDbSymbolTable::add(block) : addSpace(table, which, block);
  else if (holder != block->objectId())
    kvdbReportRepair(filer, block, host.formatMessage(msgNameInUse, block->getName()), host.formatMessage(msgIsInvalid),
                     host.formatMessage(msgNotAdded));
}

} // namespace

KvResult KvDbBlockTable::dxfIn(KvDbDxfFiler* filer) {
  // Without a controller nothing is read, and the result is still eOk.
  if (const KvResult failed = KvDbObject::dxfIn(filer); failed != eOk || !filer->controller()) return failed;
  while (!atEndOfTable(filer))
    if (const KvDbBlockTableRecordPtr block = filer->controller()->loadObjectAt(0); !block.isNull())
      addRead(this, block, filer);
  return eOk;
}
