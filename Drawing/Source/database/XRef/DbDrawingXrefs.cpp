/*
 * Switches a loaded drawing between its own state and its state as an xref, and keeps such
 * drawings for their host. applyLink() does the switching from the data in m_link: it moves
 * records between the tables of both drawings and redirects ids. Changes to an active link
 * therefore take it off, edit the data and put it on again. On the host's side, m_cached holds
 * references to the drawings; one can leave it when it is no longer loaded and its ids have been
 * replaced in the host drawing.
 */
#include "DbDrawingXrefs.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTable.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Visuals/DefaultMaterials.h"
#include "XrefSteps.h"
#include <algorithm>

// --- as a loaded xref

namespace {

void markUnsorted(const KvDbObjectId& tableId) {
  if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(tableId.openObject()); !table.isNull())
    implOf<KvDbSymbolTableImpl>(table)->needSorting();
}

// Removes the owner first, because the old one may have been deleted with its drawing.
void moveRecord(const KvDbObjectId& id, const KvXrefLink::Place& place, const KvDbObjectId& block) {
  id->setOwnerId(KvDbObjectId());
  // Opened for reading and changed through the implementation, so that neither the undo history
  // nor reactors of its drawing take part. The owner is set even if the record cannot be opened.
  if (const KvDbSymbolTableRecordPtr record = id.openObject(KvDb::kForRead, true); !record.isNull()) {
    KvDbSymbolTableRecordImpl* impl = implOf<KvDbSymbolTableRecordImpl>(record);
    impl->restoreBaseName(place.baseName);
    impl->restoreName(place.name);
    impl->setDependence(block);
  }
  id->setOwnerId(place.table);
}

// A repair may have renamed the record since it was lent the last time.
void noteHome(KvXrefLink::MovedRecord& loan) {
  const KvDbSymbolTableRecordPtr record = loan.id.openObject(KvDb::kForRead, true);
  // A record that is already abroad has its borrowed name and owner. Noting these as its home
  // would lose the original ones.
  if (record.isNull() || loan.id->ownerId() == loan.abroad.table) return;
  loan.home = {loan.id->ownerId(), record->getName(), implOf<KvDbSymbolTableRecordImpl>(record)->baseName()};
}

} // namespace

KvDbObjectId KvDbDatabase::xrefBlockId() const { return KvDbDrawingXrefs::of(this).link().blockId; }

void KvDbDrawingXrefs::applyLink(bool on) {
  for (KvXrefLink::MovedRecord& loan : m_link.loans) {
    if (on) noteHome(loan);
    on ? moveRecord(loan.id, loan.abroad, m_link.blockId) : moveRecord(loan.id, loan.home, KvDbObjectId());
  }
  if (!m_link.mapping.isNull()) {
    kvdbForEachPair(*m_link.mapping, [on](const KvDbIdPair& pair) {
      if (pair.value().isNull()) return;
      // The target is stored before the flag is set, so that an id is not marked as redirected
      // without having one.
      if (on) pair.key()->setData(kRedirectionData, static_cast<KvDbStub*>(pair.value()));
      pair.key()->setFlags(on ? KvUInt32(kRedirected) : 0u, kRedirected | kXrefForwarded);
      if (!on) pair.key()->getData(kRedirectionData, true);
    });
    // The loop above has cleared kXrefForwarded for the mapped ids. Bound records get it back
    // while they are redirected, which they are not after switching off.
    for (const KvXrefLink::Bound& bound : m_link.bound)
      if (bound.id->flags(kRedirected)) bound.id->setFlags(kXrefForwarded, kXrefForwarded);
  }
  for (const KvDbObjectId& table : kvdbDependentTables(drawing())) markUnsorted(table);
  KvDbDrawingDictionaries::of(drawing()).forgetStandardDictionaries(); // their ids may have led to the host drawing
  KvDbDefaultMaterials::of(drawing()).forget();
}

void KvDbDrawingXrefs::setLink(KvXrefLink link) {
  // Must run with the old link, which alone knows the homes of the moved records and the
  // redirected ids.
  applyLink(false);
  m_link = std::move(link);
  applyLink(true);
  // Looks at the first loan only, so the loans have to be in the same table of the host drawing.
  if (!m_link.loans.empty()) markUnsorted(m_link.loans.front().abroad.table);
}

void KvDbDrawingXrefs::setXrefIdMapping(KvDbIdMapping* idMap) {
  setLink({idMap ? idMap->insertingXrefBlockId() : KvDbObjectId(), idMap, m_link.loans, m_link.bound});
}

void KvDbDrawingXrefs::moveToHostDrawing(const KvDbObjectId& id, const KvXrefLink::Place& abroad) {
  // The home is noted before moveRecord() overwrites the owner and both names.
  const KvDbSymbolTableRecordPtr record = id.safeOpenObject();
  const KvString baseName = implOf<KvDbSymbolTableRecordImpl>(record)->baseName();
  m_link.loans.push_back({id, {record->ownerId(), record->getName(), baseName}, abroad});
  moveRecord(id, abroad, m_link.blockId);
}

void KvDbDrawingXrefs::forwardRecords(const std::vector<KvXrefLink::Bound>& records) {
  // Needs a mapping. The link is off meanwhile, because applyLink(false) finds the redirected ids
  // through the mapping: the id of a pair removed earlier would stay redirected.
  applyLink(false);
  for (const KvXrefLink::Bound& record : records)
    record.hostId.isNull() ? void(m_link.mapping->remove(record.id))
                           : m_link.mapping->assign({record.id, record.hostId, false, true, false});
  applyLink(true);
}

// With the prefixes "A|" and "B|", "a|Wall" becomes "B|Wall", since case is ignored. Other names
// stay.
void KvDbDrawingXrefs::renameLoans(const KvString& formerPrefix, const KvString& prefix) {
  KvXrefLink link = m_link;
  for (KvXrefLink::MovedRecord& loan : link.loans)
    if (loan.abroad.name.left(formerPrefix.getLength()).iCompare(formerPrefix) == 0)
      loan.abroad.name = loan.abroad.baseName = prefix + loan.abroad.name.mid(formerPrefix.getLength());
  setLink(std::move(link));
}

void KvDbDrawingXrefs::addBoundRecord(const KvDbObjectId& record, const KvDbObjectId& hostId) {
  m_link.bound.push_back({record, hostId});
}

KvDbDrawingXrefs::OwnNames::OwnNames(KvDbDatabase* database) {
  KvDbDrawingXrefs& own = of(database);
  // An inner object does nothing while an outer one exists, so the link comes back only when the
  // outer one is destroyed.
  if (own.m_link.mapping.isNull() || own.m_isLinkSuspended) return;
  if (database->isMultiThreadedMode()) throw KvError(eNotApplicable); // other threads would see the names change
  own.applyLink(false);
  own.m_isLinkSuspended = true;
  m_pReference = database;
}

KvDbDrawingXrefs::OwnNames::~OwnNames() {
  if (m_pReference.isNull()) return;
  KvDbDrawingXrefs& own = of(m_pReference);
  own.m_isLinkSuspended = false;
  // An exception that leaves a destructor would end the program.
  try {
    own.applyLink(true);
  } catch (...) { // thrown by an overrule for opening objects
  }
}

// --- as a host drawing

KvDbDrawingXrefs::~KvDbDrawingXrefs() {
  for (const Cached& cached : m_cached) try {
      // Rendering with several threads ends first, because other threads would see the names
      // change. The `try` is inside the loop so that one failure does not keep the other drawings
      // from being restored.
      if (cached.isRendering) cached.reference->setMultiThreadedMode(KvDb::kSTMode);
      of(cached.reference).setLink({});
    } catch (...) { // thrown by an overrule for opening objects
    }
}

KvDbDatabase* KvDbDrawingXrefs::findCachedXrefDatabase(const KvDbObjectId& block, const FileState& file) const {
  // A drawing that is loaded at the moment is passed over, as is one whose file has changed since.
  for (const Cached& cached : m_cached)
    if (cached.block == block && cached.file == file && cached.reference->xrefBlockId().isNull())
      return cached.reference;
  return nullptr;
}

void KvDbDrawingXrefs::addCachedXrefDatabase(const KvDbObjectId& block, const FileState& file,
                                             KvDbDatabase* reference) {
  m_cached.push_back({block, file, reference});
}

// Objects whose creation was undone may still contain ids of the xref. Returns false if these cannot be replaced; the
// drawing of the xref must be kept then.
bool KvDbDrawingXrefs::replaceIdsOf(const KvDbDatabase* reference) {
  const KvDbUndoRecordingOff off(drawing());
  try {
    kvdbRepointUsersOfDrawing(drawing(), reference, nullptr);
  } catch (...) { // thrown by a reactor or an overrule; the next call tries again
    return false;
  }
  return true;
}

void KvDbDrawingXrefs::noteLoadedIds() {
  KvUInt64 count = 0;
  // Drawings without a block id are not counted, hence the call before a link is removed. The
  // maximum serves keepIdsOf() as a limit.
  for (const Cached& cached : m_cached)
    if (!cached.reference->xrefBlockId().isNull()) count += cached.reference->approxNumObjects();
  m_mostLoadedIds = std::max(m_mostLoadedIds, count);
}

void KvDbDrawingXrefs::keepIdsOf(const KvDbDatabase* reference) {
  constexpr KvUInt64 kAlwaysKept = 300'000; // about 20 MB
  m_formerIds.push_back(KvDbSystemInternals::getImpl(reference)->drawingIds());
  KvUInt64 count = 0;
  for (const KvDrawingIds::Holder& ids : m_formerIds) count += ids->tree().numObjects();
  auto oldest = m_formerIds.begin();
  // Drops the oldest until the rest fits, but not the newest. With 200000, 150000 and 100000 ids
  // and a limit of 300000, the first goes and 250000 remain; a single drawing with 500000 is kept.
  for (; count > std::max(kAlwaysKept, m_mostLoadedIds) && oldest + 1 != m_formerIds.end(); ++oldest)
    count -= (*oldest)->tree().numObjects();
  m_formerIds.erase(m_formerIds.begin(), oldest);
}

void KvDbDrawingXrefs::removeCachedXrefDatabase(KvDbDatabase* reference) {
  // If ids cannot be replaced, the drawing stays in m_cached for a later attempt. The caller must
  // hold a reference, because the drawing is still used after its removal from m_cached.
  if (!reference->xrefBlockId().isNull() || !replaceIdsOf(reference)) return;
  // A reactor may have removed it already.
  if (std::erase_if(m_cached, [reference](const Cached& cached) { return cached.reference.get() == reference; }) > 0)
    keepIdsOf(reference);
  of(reference).setLink({});
}

void KvDbDrawingXrefs::releaseUnloadedXrefs() {
  // Comes first, since a drawing that has left m_cached would no longer be found for resetting its
  // mode. The copy below also holds the references that removeCachedXrefDatabase() needs.
  propagateRenderingMode();
  for (const Cached& cached : std::vector(m_cached)) // reactors are notified and may call this object
    removeCachedXrefDatabase(cached.reference);
}

bool KvDbDrawingXrefs::keeps(const KvDbDatabase* reference) const {
  return std::ranges::any_of(m_cached, [&](const Cached& cached) { return cached.reference.get() == reference; });
}

std::vector<KvDbDatabasePtr> KvDbDrawingXrefs::loadedXrefs() const {
  std::vector<KvDbDatabasePtr> loaded;
  for (const Cached& cached : m_cached)
    if (!of(cached.reference).link().mapping.isNull()) loaded.push_back(cached.reference);
  return loaded;
}

void KvDbDrawingXrefs::propagateRenderingMode() {
  const bool renders = drawing()->multiThreadedMode() == KvDb::kMTRendering;
  for (Cached& cached : m_cached) {
    const bool wanted = renders && !cached.reference->xrefBlockId().isNull();
    // Sets the mode only when the wanted state changes, so a mode that was set elsewhere is not
    // overwritten by repeated calls.
    if (std::exchange(cached.isRendering, wanted) != wanted)
      cached.reference->setMultiThreadedMode(wanted ? KvDb::kMTRendering : KvDb::kSTMode);
  }
}

KvDbObjectId KvDbDrawingXrefs::deadendXrefBlock() {
  if (!m_deadendId.isErased()) return m_deadendId;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(L"*U");
  return m_deadendId = KvDbSymbolTablePtr(drawing()->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
}

void KvDbDrawingXrefs::eraseUnusedDeadend() {
  if (m_deadendId.isErased()) return;
  const KvDbBlockTableRecordPtr block = m_deadendId.safeOpenObject(KvDb::kForWrite);
  // Erased only without references, which would otherwise lead to an erased block. m_deadendId
  // keeps the erased id, and deadendXrefBlock() then creates a new block.
  if (!KvDbBlockTableRecordImpl::hasReferenceIds(block)) (void)block->erase(); // an overrule may refuse this
}
