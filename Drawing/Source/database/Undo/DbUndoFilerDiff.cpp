// Difference undo: the states that the undo history keeps in memory, and the records that replace them.
#include "DbTransactImpl.h"

namespace {
KvDbStub* idOf(const KvDbObject* object) { return KvDbSystemInternals::getImpl(object)->objectId(); }
} // namespace

// --- recording

void KvDbUndoFilerImpl::writeDiffBase(const KvDbObjectId& id) {
  const auto base = m_bases.find(id);
  if (base == m_bases.end()) return;
  writeHead(id, kDiffBase);
  wrInt32(static_cast<KvInt32>(base->second.size()));
  wrBytes(base->second.bytes(), base->second.size());
}

void KvDbUndoFilerImpl::writeAllDiffBases() {
  writeWhole([this] {
    for (const auto& base : m_bases) writeDiffBase(base.first);
  });
  m_bases = States();
}

void KvDbUndoFilerImpl::writeState(const KvDbObject* object, bool inMemory) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  writeDiffBase(impl->objectId()); // the object's last difference needs it, and its state changes from here on
  writeHead(impl->objectId(), (inMemory ? kSnapshot : kImage) | (impl->isDiffSaved(m_role) ? kHadDifference : 0));
  if (inMemory)
    m_pending.insert_or_assign(idOf(object), kvdbStateOf(object));
  else
    object->dwgOut(this);
  m_bases.erase(idOf(object));
  impl->setDiffSaved(m_role, false);
}

void KvDbUndoFilerImpl::commitDiff(const KvDbObject* object) {
  const auto pending = m_isReplaying ? m_pending.end() : m_pending.find(idOf(object));
  if (pending == m_pending.end()) return;
  writeWhole([&] {
    writeHead(pending->first, kDifference);
    kvdbWriteDifference(*this, kvdbStateOf(object), pending->second);
  });
  m_pending.erase(pending);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  impl->setDiffSaved(m_role, true);
  impl->setTransSavedIn(-1); // the next change needs a new snapshot
}

void KvDbUndoFilerImpl::commitAllDiffs() {
  std::vector<KvDbStub*> ids; // a copy, because commitDiff changes m_pending
  for (const auto& pending : m_pending) ids.push_back(pending.first);
  for (KvDbStub* id : ids) {
    if (const KvDbObjectPtr object = openRecorded(id, KvDb::kForRead); !object.isNull())
      commitDiff(object);
    else
      m_pending.erase(id);
  }
}

void KvDbUndoFilerImpl::keepDiffBase(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDiffSaved(m_role)) return;
  m_bases.try_emplace(idOf(object), kvdbStateOf(object));
  impl->setDiffSaved(m_role, false);
}

void KvDbTransactImpl::keepDiffBases(KvDbObject* object, bool isRecorded) {
  if (m_pUndoFiler.isNull()) return;
  if (!isRecorded) m_pUndoFiler->keepDiffBase(object);
  for (KvDbUndoFilerImpl* other : {m_pUndoFiler->redoFiler.get(), m_pReplayedFiler})
    if (other) other->keepDiffBase(object);
}

// The owner is a part of the object's state, although it is stored with the id.
void KvDbObjectImpl::changeOwner(const KvDbObjectId& id, const KvDbObjectId& owner) {
  // Reading the object later would restore the old owner.
  const KvDbObjectPtr kept = id->flags(kResolverMask) ? id.openObject(KvDb::kForRead) : KvDbObjectPtr();
  if (id->ownerId() == owner) return;
  KvDbTransactImpl* drawing = KvDbTransactImpl::getImpl(id.originalDatabase());
  const KvDbObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
  if (KvDbObjectPtr opened;
      object && object->m_pImpl->isDiffSaved() && openStub(id.operator->(), opened, KvDb::kForRead, true) == eOk)
    drawing->keepDiffBases(opened, false);
  if (KvDbUndoFilerImpl* undo = drawing->dueUndoFiler())
    undo->writeOwnerRecord(id);
  else
    drawing->noteUnrecorded(drawing);
  id->setOwnerId(owner);
  id->setFlags(0, kObjectSameOnDisk);
}

// --- replay

void KvDbUndoFilerImpl::replayDifference(const KvDbObjectId& id) {
  const KvDbObjectPtr object = openRecorded(id, KvDb::kForRead);
  const auto base = m_bases.extract(id);
  if (object.isNull()) return;
  KvDbObjectState newer = base.empty() ? kvdbStateOf(object) : std::move(base.mapped());
  m_pending.insert_or_assign(id, kvdbReadDifference(*this, newer));
  m_replayedBases.try_emplace(id, std::move(newer));
  KvDbSystemInternals::getImpl(object)->setDiffSaved(m_role, false);
}

KvDbObjectState KvDbUndoFilerImpl::readBytes() {
  const KvBinaryData bytes = kvdbDwgInBytes(this);
  KvDbObjectState state;
  state.putBytes(bytes.getPtr(), bytes.size());
  return state;
}

KvDbObjectState KvDbUndoFilerImpl::takePending(const KvDbObject* object) {
  auto pending = m_pending.extract(idOf(object));
  if (pending.empty()) throw KvError(eInvalidInput);
  return std::move(pending.mapped());
}

// After a failed replay: the differences are in the history again, and their objects return to the states that were the
// bases.
void KvDbUndoFilerImpl::putBackDiffs() {
  m_pending = States();
  for (auto& [id, state] : m_replayedBases) m_bases.insert_or_assign(id, std::move(state));
}

void KvDbUndoFilerImpl::forgetDiffs() {
  m_pending = States();
  m_bases = States();
}

// --- discarding the changes of an open object

void KvDbUndoFilerImpl::discardChanges(KvDbObject* object) {
  const auto pending = m_pending.find(idOf(object));
  if (pending == m_pending.end()) return;
  KvDbUndoObjFiler state(database(), pending->second);
  kvThrowIfFailed(object->dwgIn(&state));
}

void kvdbDiscardChanges(KvDbObject* object) {
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(object->database())->existingUndoFiler();
  if (!undo) return;
  const KvDbUndoRecordingOff off(object);
  undo->discardChanges(object);
}
