// The audit of the lists in which blocks, block references and polylines keep their entities.
#include "DbDwgFiler.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "EntityContainer.h"
#include "Objects/ObjectAudit.h"
#include "Tables/OwnerListing.h"
#include <algorithm>
#include <unordered_set>

// --- undo

static constexpr KvInt16 kUndoSubentities = 4; // replayed by KvDbEntity::applyPartialUndo

// The record holds the entire list as writePartialUndo writes it, which is the form that
// readPartialUndo reads in replayListUndo.
void KvEntityContainer::recordListForUndo() {
  KvDbObject* owner = dbObjectImpl()->getObject();
  if (const KvPartialRecord undo = KvDbObjectImpl::beginForcedUndoRecord(owner, KvDbEntity::desc(), kUndoSubentities))
    writePartialUndo(undo);
}

// The present list is recorded before reading replaces it, so that the replay can itself be
// undone.
void KvEntityContainer::replayListUndo(KvDbDwgFiler* filer) {
  recordListForUndo();
  readPartialUndo(filer);
}

// --- audit

void KvEntityContainer::auditEntries(KvObjectAudit& audit) {
  // A list known only by its first and last entity is loaded here, before entries() is examined.
  verifyContent(audit.info());
  // Strictly ascending handles rule out duplicates, so the set stays unused then. Handles 10, 12,
  // 12 fail the test, and so does a null entry between others.
  const bool mayHaveDuplicates = !isInHandleOrder();
  std::unordered_set<KvDbStub*> met;
  const KvDbObjectId owner = dbObjectImpl()->objectId();
  // Remembers the last class that passed, so a run of entities of one class is checked by
  // isValidSubentityClass only once.
  const KvRxClass* accepted = nullptr;
  std::vector<size_t> surplus;
  std::vector<KvObjectAudit::Fault> faults;
  for (size_t i = 0; i < entries().size(); ++i) {
    const KvDbObjectId id = entries()[i];
    if (id.isErased()) continue;
    const bool isDuplicate = mayHaveDuplicates && !met.insert(id).second;
    const KvRxClass* cls = id.objectClass();
    if (!isDuplicate && id->ownerId() == owner && (cls == accepted || isValidSubentityClass(cls)))
      accepted = cls;
    else if (isDuplicate || !mayStay(audit, id)) {
      // Only the index is noted. Vacating an entry does not shift the others, so the collected
      // indexes still hold when the repair runs.
      surplus.push_back(i);
      faults.push_back({audit.text(isDuplicate ? msgEntityListedTwice : msgDoesNotBelongHere, kvDbGetObjectIdName(id)),
                        audit.text(msgIsInvalid), audit.text(msgRemoved)});
    }
  }
  if (faults.empty()) return;
  audit.repair(faults, [&] { // together, since undo stores the whole list
    // Must precede the first vacate(), or undo would restore a list that already lacks entries.
    recordListForUndo();
    for (const size_t index : surplus) vacate(index);
  });
}

// An entity with another owner stays here, and gets this one, unless the other is a block or entity that lists it.
bool KvEntityContainer::mayStay(KvObjectAudit& audit, const KvDbObjectId& id) const {
  if (!isValidSubentityClass(id.objectClass())) return false;
  const KvDbObjectId owner = id->ownerId();
  const KvDbObjectPtr other = owner.openObject();
  // The owner exists but cannot show whether it lists the entity, so the entry is kept and its
  // owner left alone.
  if (other.isNull() && kvdbRefersTo(owner, KvDbObject::desc())) return true; // it refuses to be opened
  KvEntityContainer* list = other.isNull() ? nullptr : KvDbSystemInternals::getImpl(other)->entContainer();
  if (list && list->isListed(id)) return false;
  audit.repairEntry(audit.text(msgDoesNotBelongHere, kvDbGetObjectIdName(id)), msgCorrected,
                    [&] { kvdbClaimListed(dbObjectImpl()->objectId(), id); });
  return true;
}

void KvEntitySeqEndContainer::auditEntries(KvObjectAudit& audit) {
  KvEntityContainer::auditEntries(audit);
  // Without an id, all is well if no end is required. With one, it must refer to a
  // KvDbSequenceEnd, whether required or not.
  if (m_seqEndId.isNull() ? !seqendShouldPresent() : kvdbRefersTo(m_seqEndId, KvDbSequenceEnd::desc())) return;
  audit.repairInvalid(audit.text(msgIsMissing, KvString(L"SEQEND")), msgCreated, [&] {
    // A wrong id is dropped first. If no end is required, the repair stops there.
    m_seqEndId.setNull();
    if (seqendShouldPresent()) addSeqEndIfNotPresent();
  });
}
