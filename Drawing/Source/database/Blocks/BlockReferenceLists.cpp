// The lists of references to a block, and of the xrefs nested in an xref.
#include "DbBlockTableRecordImpl.h"
#include "DbDwgFiler.h"
#include "Database/DbMutexPool.h"
#include "Undo/DbTransactImpl.h"
#include <algorithm>
#include <unordered_set>

using Impl = KvDbBlockTableRecordImpl;

namespace {

// Ids from different databases can have equal handles and are then equivalent in this order, so a
// match by place still needs a comparison of the ids.
bool lessByHandle(const KvDbObjectId& a, const KvDbObjectId& b) { return a.getHandle() < b.getHandle(); }

// Needs a sorted list. Returns the first place whose handle is not smaller: among the handles 10,
// 20, 30 it is 1 for 20, 2 for 25 and 3, the end, for 40.
KvUInt32 sortedPlace(const KvDbObjectIdArray& ids, const KvDbObjectId& id) {
  return static_cast<KvUInt32>(std::lower_bound(ids.begin(), ids.end(), id, lessByHandle) - ids.begin());
}

} // namespace

// --- adding and removing references

long KvDbBlockTableRecordImpl::findReference(const KvDbObjectId& reference) {
  // Tries the places around the last hit, then the map, then a search through the list. The map is
  // built only from 100 references on, when that search begins to cost more.
  constexpr KvUInt32 kFew = 100;
  const KvDbMTMutexAutoLock lock(&m_references, database()); // for m_lastReference and m_pReferencePlaces
  const KvDbObjectIdArray& ids = m_references;
  const auto isAt = [&](KvUInt32 index) { return index < ids.size() && ids[index] == reference; };
  // Callers often go through the references in order, so the neighbours are likely hits. At 0 the
  // subtraction wraps to the largest number, which isAt() rejects by the size.
  for (const KvUInt32 near : {m_lastReference, m_lastReference + 1, m_lastReference - 1})
    if (isAt(near)) return m_lastReference = near;
  if (m_pReferencePlaces) {
    const auto place = m_pReferencePlaces->find(reference);
    // A reference missing from the map is taken as missing from the list. Whatever adds to the
    // list must therefore enter it in the map as well.
    if (place == m_pReferencePlaces->end()) return -1;
    // Sorting, insertion and removal leave outdated places in the map, so a place counts only if
    // the list confirms it. Otherwise the search below finds the reference and the map is rebuilt.
    if (isAt(place->second)) return m_lastReference = place->second;
  }

  const long index = search(ids, reference, m_lastReference);
  if (index >= 0) m_lastReference = static_cast<KvUInt32>(index);
  if (ids.size() < kFew || (index < 0 && m_pReferencePlaces)) return index; // the latter has been removed
  m_pReferencePlaces = std::make_unique<std::unordered_map<KvDbStub*, KvUInt32>>(ids.size());
  for (KvUInt32 i = 0; i < ids.size(); ++i) m_pReferencePlaces->emplace(ids[i], i);
  return index;
}

// Inserting before the end shifts the later references without correcting their places in the map;
// findReference() copes with that.
void KvDbBlockTableRecordImpl::insertReference(KvUInt32 place, const KvDbObjectId& reference) {
  m_references.insertAt(place, reference);
  if (m_pReferencePlaces) m_pReferencePlaces->insert_or_assign(reference, place);
}

bool KvDbBlockTableRecordImpl::addReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference) {
  if (!block || reference.isNull()) return false;
  // The undo record is begun before the list changes. It holds only the id, since undoing an
  // addition looks the reference up again.
  if (const KvPartialRecord undo = beginUndo(block, kUndoReferenceAdded)) undo->wrSoftPointerId(reference);
  Impl* impl = implOf<Impl>(block);
  const KvDbObjectIdArray& ids = impl->m_references;
  // A sorted list stays sorted, otherwise the reference goes to the end. Duplicates are not looked
  // for here, unlike in verifyReferenceId().
  impl->insertReference(impl->m_areReferencesSorted ? sortedPlace(ids, reference) : ids.size(), reference);
  impl->setState(kReferencesChanged, true);
  return true;
}

void KvDbBlockTableRecordImpl::removeReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference) {
  if (!block || reference.isNull()) return;
  Impl* impl = implOf<Impl>(block);
  // Looked up before the undo record is begun, so that a reference that is not listed leaves no
  // record.
  if (impl->findReference(reference) < 0) return;
  const KvPartialRecord undo = beginUndo(block, kUndoReferenceRemoved);
  const long index = impl->findReference(reference); // reactors called by beginUndo may have changed the list
  if (undo) {
    undo->wrSoftPointerId(reference);
    // The index is -1 if the reference has vanished meanwhile. replayReference() reads that as a
    // place beyond the end and adds the reference anew.
    undo->wrInt32(static_cast<KvInt32>(index));
  }
  // The null left behind breaks the order of handles, so a binary search would no longer be
  // reliable.
  impl->m_areReferencesSorted = false;
  // The place is emptied rather than removed: the other references keep their places, and undo can
  // put this one back where it was.
  if (index >= 0) impl->m_references[static_cast<KvUInt32>(index)].setNull();
}

// The block is opened even if erased. If it cannot be opened or is no block, the null pointer
// makes removeReferenceId() do nothing.
void KvDbBlockTableRecordImpl::removeReferenceIdFrom(const KvDbObjectId& blockId, const KvDbObjectId& reference) {
  removeReferenceId(KvDbBlockTableRecord::cast(blockId.openObject(KvDb::kForWrite, true)), reference);
}

// Removes the nulls at the end only, as this moves no other reference: a, null, b, null, null
// becomes a, null, b.
void KvDbBlockTableRecordImpl::dropRemovedReferences(const KvDbObjectId& blockId) {
  const KvDbBlockTableRecordPtr block = blockId.safeOpenObject(KvDb::kForWrite, true);
  KvDbObjectIdArray& ids = implOf<Impl>(block)->m_references;
  // Leaves before write access is asserted if there is nothing to remove.
  if (ids.isEmpty() || !std::as_const(ids).last().isNull()) return;
  block->assertWriteEnabled();
  while (!ids.isEmpty() && std::as_const(ids).last().isNull()) ids.removeLast();
}

// Reverses one change and writes the opposite one for redo. Added is answered by Dropped and
// Dropped by Added, Removed by Restored and Restored by Removed.
void KvDbBlockTableRecordImpl::replayReference(KvDbBlockTableRecord* block, UndoCode code, KvDbDwgFiler* filer) {
  // The test relies on the codes for references being consecutive, from kUndoReferenceAdded to
  // kUndoReferenceRestored.
  if (code < kUndoReferenceAdded || code > kUndoReferenceRestored) {
    KV_FAIL();
    throw KvError(eNotImplemented); // continuing would read the rest of this undo record as another one
  }
  const KvDbObjectId reference = filer->rdSoftPointerId();
  Impl* impl = implOf<Impl>(block);
  KvDbObjectIdArray& ids = impl->m_references;
  // No redo record is begun here, because removeReferenceId() writes its own.
  if (code == kUndoReferenceRestored) return removeReferenceId(block, reference);
  if (code == kUndoReferenceAdded) {
    if (const KvPartialRecord redo = beginUndo(block, kUndoReferenceDropped)) redo->wrSoftPointerId(reference);
    if (const long index = search(ids, reference, ids.size()); index >= 0) ids.removeAt(static_cast<KvUInt32>(index));
    return;
  }
  // Only the record of a removal holds an index, and it must be read from the filer just in that
  // case. For a dropped reference the size stands for "no place".
  const KvUInt32 index = code == kUndoReferenceRemoved ? static_cast<KvUInt32>(filer->rdInt32()) : ids.size();
  // The empty place may have been cut off by dropRemovedReferences() or moved by sorting. The
  // reference is then added like a new one.
  if (index >= ids.size() || !ids[index].isNull()) return static_cast<void>(addReferenceId(block, reference));
  if (const KvPartialRecord redo = beginUndo(block, kUndoReferenceRestored)) redo->wrSoftPointerId(reference);
  ids.at(index) = reference;
  if (impl->m_pReferencePlaces) impl->m_pReferencePlaces->insert_or_assign(reference, index);
  // The list may have been changed since the removal, so the handle need not fit between its
  // neighbours.
  impl->m_areReferencesSorted = false;
}

// Makes sure that the reference is listed, adding it if necessary. True means that it is listed
// now, not that it was before; no undo record is written.
bool KvDbBlockTableRecordImpl::verifyReferenceId(const KvDbObjectId& blockId, const KvDbObjectId& reference,
                                                 bool useSortedList) {
  if (blockId.isNull() || reference.isNull()) return false;
  // An erased block keeps its list: undo may restore the block, but not what changes here.
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject(KvDb::kForRead, true));
  if (block.isNull()) return false;
  Impl* impl = implOf<Impl>(block);
  const KvDbMTMutexAutoLock lock(&impl->m_references, impl->database());
  if (impl->isDiffSaved()) KvDbTransactImpl::getImpl(impl->database())->keepDiffBases(block, false);
  KvDbObjectIdArray& ids = impl->m_references;
  // Sorting happens only if the list is not sorted yet. Later insertions keep the order, so
  // repeated checks need just a binary search.
  if (useSortedList && !std::exchange(impl->m_areReferencesSorted, true))
    std::sort(ids.begin(), ids.end(), lessByHandle);
  KvUInt32 place = impl->m_areReferencesSorted ? sortedPlace(ids, reference) : ids.size();
  // References in loaded xrefs can have the same handle.
  while (place < ids.size() && ids[place] != reference && ids[place].getHandle() == reference.getHandle()) ++place;
  // In a sorted list the place found above settles the question; otherwise findReference() has to
  // look.
  if (impl->m_areReferencesSorted ? place < ids.size() && ids[place] == reference : impl->findReference(reference) >= 0)
    return true;
  // The place is behind references with the same handle or at the end, so a sorted list remains
  // sorted.
  impl->insertReference(place, reference);
  impl->setState(kReferencesChanged, true);
  return true;
}

// The map and the sorted flag describe the list and have to move with it. m_lastReference can
// stay, since findReference() checks it against the list before using it.
void KvDbBlockTableRecordImpl::swapReferences(Impl* other) {
  std::swap(m_references, other->m_references);
  std::swap(m_pReferencePlaces, other->m_pReferencePlaces);
  std::swap(m_areReferencesSorted, other->m_areReferencesSorted);
}

// --- queries

KvDbObjectIdArray KvDbBlockTableRecordImpl::unerasedReferences() const {
  // The result is a copy made under the lock, so callers can go through it while the list itself
  // changes.
  const KvDbMTMutexAutoLock lock(&m_references, database());
  KvDbObjectIdArray living;
  for (const KvDbObjectId& id : m_references)
    if (!id.isErased()) living.append(id);
  return living;
}

// In a partially opened drawing an empty list may only mean that the references have not been read
// yet, so the rest is read first. This is not done while the database is still loading.
bool KvDbBlockTableRecordImpl::hasReferenceIds(const KvDbBlockTableRecord* block) {
  const Impl* impl = reading<Impl>(block);
  KvDbDatabase* drawing = impl->database();
  if (drawing && drawing->isPartiallyOpened() && impl->m_references.isEmpty() &&
      !KvDbDatabaseState::getImpl(drawing)->isDatabaseLoading())
    drawing->closeInput();
  const KvDbMTMutexAutoLock lock(&impl->m_references, drawing);
  return !impl->m_references.isEmpty();
}

void KvDbBlockTableRecord::getBlockReferenceIds(KvDbObjectIdArray& ids, bool directOnly, bool forceValidity) {
  if (forceValidity) {
    if (!database()) throw KvError(eNoDatabase);
    assertWriteEnabled();
    database()->closeInput(); // references are added to the list when they are read
  }
  ids = reading<Impl>(this)->unerasedReferences();
  // Holds the blocks whose references are already in the result, beginning with this one, so that
  // blocks reached by several ways are expanded once and the loop ends.
  std::unordered_set<KvDbStub*> met{objectId()};
  // The array grows while it is traversed. If this block is inserted in B and B in model space,
  // the first pass finds the reference in B, and its owner B then supplies the one in model space.
  for (KvUInt32 i = 0; !directOnly && i < ids.size(); ++i) {
    const KvDbObjectPtr reference = ids[i].openObject(); // the owner is known only after the reference has been read
    if (reference.isNull() || !met.insert(reference->ownerId()).second) continue;
    if (const KvDbBlockTableRecordPtr block = cast(reference->ownerId().openObject()); !block.isNull())
      ids.append(implOf<Impl>(block)->unerasedReferences());
  }
}

void KvDbBlockTableRecord::getErasedBlockReferenceIds(KvDbObjectIdArray& ids) const {
  const Impl* impl = reading<Impl>(this);
  const KvDbMTMutexAutoLock lock(&impl->m_references, impl->database());
  ids.clear();
  // Places emptied by removeReferenceId() are null and have to be skipped, as they no longer name
  // a reference.
  for (const KvDbObjectId& id : impl->m_references)
    if (!id.isNull() && id.isErased()) ids.append(id);
}

// --- xrefs nested in an xref

void KvDbBlockTableRecordImpl::getNestedXrefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids) {
  // The caller's array is replaced, not extended.
  ids = reading<Impl>(block)->m_nestedXrefIds;
}
void KvDbBlockTableRecordImpl::addNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id) {
  // The id is not looked for first, so adding it twice lists it twice.
  writing<Impl>(block)->m_nestedXrefIds.append(id);
}
void KvDbBlockTableRecordImpl::removeNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id) {
  writing<Impl>(block)->m_nestedXrefIds.remove(id);
}
void KvDbBlockTableRecordImpl::clearNestedXrefIds(KvDbBlockTableRecord* block) {
  writing<Impl>(block)->m_nestedXrefIds.clear();
}
