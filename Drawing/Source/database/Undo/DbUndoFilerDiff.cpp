// Difference undo: the states that the undo history keeps in memory, and the records that replace them.
#include "DbTransactImpl.h"
#include "Objects/ReferenceCheck.h"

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

template<class Write>
void KvDbUndoFilerImpl::writeStateHead(const KvDbObject* object, RecordKind kind, Write writeState) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  writeWhole([&] {
    writeDiffBase(impl->objectId()); // the object's last difference needs it, and its state changes from here on
    writeHead(impl->objectId(), kind | (impl->isDiffSaved(m_role) ? kHadDifference : 0));
    writeState();
  });
  m_bases.erase(idOf(object));
  impl->setDiffSaved(m_role, false);
}

void KvDbUndoFilerImpl::writeImage(KvDbObject* object) {
  KvDbUndoImage image(object);
  writeStateHead(object, kImage, [&] { image.copyTo(this); });
}

void KvDbUndoFilerImpl::writeSnapshot(KvDbObject* object) {
  KvDbObjectState state = kvdbStateOf(object);
  writeStateHead(object, kSnapshot, [&] { m_pending.insert_or_assign(idOf(object), std::move(state)); });
}

void KvDbUndoFilerImpl::objectCloses(const KvDbObject* object) {
  if (m_isReplaying || !m_pending.contains(idOf(object))) return;
  const auto [closed, isFirst] = m_closed.try_emplace(idOf(object), false);
  isFirst ? commitDiff(object) : void(closed->second = true);
}

void KvDbUndoFilerImpl::commitDiff(const KvDbObject* object) {
  if (m_isReplaying || !m_pending.contains(idOf(object))) return;
  const KvDbObjectState newer = kvdbStateOf(object);
  const auto pending = m_pending.find(idOf(object)); // now: the class may have changed other objects
  if (pending == m_pending.end()) return;
  writeWhole([&] {
    writeHead(pending->first, kDifference);
    kvdbWriteDifference(*this, newer, pending->second);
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
  impl->setDiffSaved(m_role, false); // first, since the class may change the object while it is written
  try {
    m_bases.try_emplace(idOf(object), kvdbStateOf(object));
  } catch (...) {
    impl->setDiffSaved(m_role, true);
    throw;
  }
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
  const KvDbObjectPtr kept =
      id->flags(kResolverMask) ? kvdbOpenUnlessErased(id, KvDb::kForRead, true) : KvDbObjectPtr();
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
  if (object.isNull()) return void(m_bases.erase(id));
  KvDbObjectState present;
  const auto base = m_bases.find(id);
  if (base == m_bases.end()) present = kvdbStateOf(object);
  KvDbObjectState& newer = base == m_bases.end() ? present : base->second;
  m_pending.insert_or_assign(id, kvdbReadDifference(*this, newer));
  m_replayedBases.try_emplace(id, std::move(newer));
  if (base != m_bases.end()) m_bases.erase(base);
  KvDbSystemInternals::getImpl(object)->setDiffSaved(m_role, false);
}

KvDbObjectState KvDbUndoFilerImpl::readBytes() {
  const KvBinaryData bytes = kvdbDwgInBytes(this);
  KvDbObjectState state;
  state.putBytes(bytes.getPtr(), bytes.size());
  return state;
}

// If it throws, the state stays pending.
KvResult KvDbUndoFilerImpl::readPending(KvDbObject* object) {
  KvDbStub* id = idOf(object);
  const auto pending = m_pending.find(id);
  if (pending == m_pending.end()) throw KvError(eInvalidInput);
  KvDbObjectState& kept = pending->second;
  KvDbUndoObjFiler state(database(), std::move(kept));
  state.rewind();
  try {
    const KvResult result = object->dwgIn(&state);
    m_pending.erase(id);
    return result;
  } catch (...) {
    kept = state.takeState();
    throw;
  }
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

void KvDbUndoFilerImpl::forgetDiffsBefore(KvInt64 position) {
  const KvInt64 end = this->position();
  States kept;
  for (KvInt64 record = m_lastRecord; record >= position;) {
    seekTo(record);
    record = rdInt64();
    const KvDbObjectId id = rdSoftPointerId();
    if ((rdUInt8() & ~kHadDifference) == kSnapshot) kept.insert(m_pending.extract(id));
  }
  seekTo(end);
  m_pending = std::move(kept);
}

// --- discarding the changes of an open object

void KvDbUndoFilerImpl::discardChanges(KvDbObject* object) {
  const auto pending = m_pending.find(idOf(object));
  if (pending == m_pending.end()) return;
  if (const auto closed = m_closed.find(idOf(object)); closed != m_closed.end() && closed->second)
    throw KvError(eNotApplicable); // the state is that of an earlier opening
  KvDbUndoObjFiler state(database(), pending->second);
  kvThrowIfFailed(object->dwgIn(&state));
}

void kvdbDiscardChanges(KvDbObject* object) {
  if (!object->isDBRO()) return;
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(object->database())->existingUndoFiler();
  if (!undo) return;
  const KvDbUndoRecordingOff off(object);
  undo->discardChanges(object);
}
