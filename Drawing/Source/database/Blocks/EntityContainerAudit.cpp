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

void KvEntityContainer::recordListForUndo() {
  KvDbObject* owner = dbObjectImpl()->getObject();
  if (KvDbDwgFiler* undo = KvDbObjectImpl::beginForcedUndoRecord(owner, KvDbEntity::desc(), kUndoSubentities))
    writePartialUndo(undo);
}

void KvEntityContainer::replayListUndo(KvDbDwgFiler* filer) {
  recordListForUndo();
  readPartialUndo(filer);
}

// --- audit

void KvEntityContainer::auditEntries(ObjectAudit& audit) {
  verifyContent(audit.info());
  const bool mayHaveDuplicates = !isInHandleOrder();
  std::unordered_set<KvDbStub*> met;
  const KvDbObjectId owner = dbObjectImpl()->objectId();
  const KvRxClass* accepted = nullptr;
  for (size_t i = 0; i < entries().size(); ++i) {
    const KvDbObjectId id = entries()[i];
    if (id.isErased()) continue;
    const bool isDuplicate = mayHaveDuplicates && !met.insert(id).second;
    const KvRxClass* cls = id.objectClass();
    if (!isDuplicate && id->ownerId() == owner && (cls == accepted || isValidSubentityClass(cls)))
      accepted = cls;
    else
      auditEntry(audit, i, isDuplicate);
  }
}

// An entity stays here unless its owner is another block or entity that lists it.
void KvEntityContainer::auditEntry(ObjectAudit& audit, size_t index, bool isDuplicate) {
  const KvDbObjectId id = entries()[index], owner = id->ownerId();
  const KvString name = kvDbGetObjectIdName(id);
  if (isDuplicate || !isValidSubentityClass(id.objectClass())) {
    audit.repairInvalid(audit.text(isDuplicate ? msgEntityListedTwice : msgDoesNotBelongHere, name), msgRemoved, [&] {
      recordListForUndo();
      vacate(index);
    });
    return;
  }
  const KvDbObjectPtr other = owner.openObject();
  if (other.isNull() && kvdbRefersTo(owner, KvDbObject::desc())) return; // it refuses to be opened
  KvEntityContainer* list = other.isNull() ? nullptr : KvDbSystemInternals::getImpl(other)->entContainer();
  const bool isListedThere = list && list->isListed(id);
  audit.repairInvalid(audit.text(msgDoesNotBelongHere, name), isListedThere ? msgRemoved : msgCorrected, [&] {
    if (!isListedThere) return kvdbClaimListed(dbObjectImpl()->objectId(), id);
    recordListForUndo();
    vacate(index);
  });
}

void KvEntitySeqEndContainer::auditEntries(ObjectAudit& audit) {
  KvEntityContainer::auditEntries(audit);
  if (m_seqEndId.isNull() ? !seqendShouldPresent() : kvdbRefersTo(m_seqEndId, KvDbSequenceEnd::desc())) return;
  audit.repairInvalid(audit.text(msgIsMissing, KvString(L"SEQEND")), msgCreated, [&] {
    m_seqEndId.setNull();
    if (seqendShouldPresent()) addSeqEndIfNotPresent();
  });
}
