// Copying chosen objects within a database and to another one.
#include "CloneEvents.h"
#include "CloneSteps.h"
#include "DbIdMappingImpl.h"
#include "Host/ApplicationEvents.h"
#include "Objects/ReferenceCheck.h"
#include "XRef/XrefSteps.h"

namespace {

// Copies chosen objects under a given owner, within one database or into another, and records each
// original and its copy in an id mapping. The mapping also holds the transaction, so an
// application can spread one copy operation over several calls. beginCopy opens the operation and
// continueCopy does the work of one call: a call with deferXlation only clones, and the first one
// without it translates the ids and ends the transaction. abortDeepClone ends an operation that is
// still open. The wblock overload for an existing database needs none of this, as it makes its own
// mapping and transaction.
bool isCopying(const KvDbIdMappingImpl& idMap) { return idMap.m_transaction && idMap.m_transaction->isOpen(); }

// The database to which a mapping is bound. After its copy operation has ended, it can be used for another database.
KvDbDatabase* boundTo(const KvDbIdMappingImpl& idMap, KvDbDatabase* database) {
  // A mapping that has never been used has no transaction and is still bound to the databases
  // given to it. Only a transaction that is present but closed yields null.
  return idMap.m_transaction && !isCopying(idMap) ? nullptr : database;
}

void beginCopy(KvDbIdMappingImpl& idMap, KvDbDatabase* source, KvDbDatabase* destination) {
  // Pairs of an ended operation would pass for copies of the new one. A mapping without a
  // transaction keeps the pairs that the caller may have put into it.
  if (idMap.m_transaction) idMap.removeAll();
  idMap.m_transaction.reset();
  idMap.m_pOrigDb = source;
  idMap.m_pDestDb = destination;
  kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginDeepClone(destination, idMap); });
  // The transaction is created after the notification, so if a reactor throws there, the mapping
  // does not count as copying.
  idMap.m_transaction.emplace(destination);
}

void continueCopy(KvDbIdMappingImpl& idMap, bool deferXlation, const std::function<void()>& clone) {
  // These pointers hold both databases until the call returns.
  const KvDbDatabasePtr source(idMap.origDb()), destination(idMap.destDb());
  KvDbAtomicChange& transaction = *idMap.m_transaction;
  if (!deferXlation && transaction.hasInnerTransactions())
    throw KvError(eNotApplicable); // it would end a transaction that the application has started
  transaction.attempt(
      [&] {
        kvdbCloneInOrder(idMap, clone);
        // The transaction stays open here, and translation waits for a later call with the same
        // mapping.
        if (deferXlation) return;
        kvdbAnnounceAndTranslate(idMap);
        kvdbUpdateClonedBlocksDrawOrder(idMap);
        kvdbOrderCopiedEntities(idMap);
      },
      kvdbNotifyCloneAborted(idMap));
  if (!deferXlation) transaction.end(kvdbNotifyCloneEnded(idMap), kvdbNotifyCloneAborted(idMap));
}

// Callers check the rule before they begin a transaction, so a refused value leaves nothing to
// undo.
void checkRule(KvDb::DuplicateRecordCloning rule) {
  if (rule != KvDb::kDrcIgnore && rule != KvDb::kDrcReplace && rule != KvDb::kDrcMangleName &&
      rule != KvDb::kDrcPlainName)
    throw KvError(eInvalidInput);
}

// Objects from model space, and objects whose owner has no counterpart, are added to `owner`.
void wblockCloneAll(const KvDbObjectIdArray& ids, const KvDbObjectId& owner, KvDbIdMapping& idMap) {
  const KvDbObjectId modelSpace = idMap.origDb()->getModelSpaceId();
  for (const KvDbObjectId& id : ids) {
    const KvDbObjectPtr object = kvdbOpenUnlessErased(id);
    if (object.isNull()) continue;
    if (object->database() != idMap.origDb()) throw KvError(eDifferentDatabase);
    // An object in model space has its owner paired with `owner` even if the mapping already has
    // another counterpart. An object in a block that is already paired keeps that counterpart.
    if (KvDbIdPair pair(object->ownerId()); !pair.key().isNull() && (pair.key() == modelSpace || !idMap.lookup(pair)))
      idMap.assign({pair.key(), owner, false, false, true});
  }
  // A second loop, so that the owners of all objects are paired before the first copy is made.
  for (const KvDbObjectId& id : ids) kvdbWblockCloneIntoOwner(id, idMap, owner);
}

} // namespace

void KvDbDatabase::deepCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId ownerId, KvDbIdMapping& mapping,
                                    bool deferXlation) {
  if (ownerId.isNull()) throw KvError(eNullOwner);
  const KvDbIdMappingImplPtr idMap(&mapping);
  for (const KvDbDatabase* other :
       {ownerId.database(), boundTo(*idMap, idMap->origDb()), boundTo(*idMap, idMap->destDb())})
    if (other && other != this) throw KvError(eDifferentDatabase);
  const KvDbDatabasePtr kept(this);
  (void)ownerId.safeOpenObject(); // throws before the copy begins
  // If the mapping has an open operation, this call joins it and keeps the pairs of the earlier
  // calls.
  if (!isCopying(*idMap)) beginCopy(*idMap, this, this);
  continueCopy(*idMap, deferXlation, [&] {
    const KvDbObjectPtr owner = ownerId.safeOpenObject();
    idMap->expect(ids.size());
    for (const KvDbObjectId& id : ids)
      if (const KvDbObjectPtr object = kvdbOpenUnlessErased(id); !object.isNull())
        object->deepClone(mapping, owner, true);
  });
}

void KvDbDatabase::wblockCloneObjects(const KvDbObjectIdArray& ids, KvDbObjectId ownerId, KvDbIdMapping& mapping,
                                      KvDb::DuplicateRecordCloning rule, bool deferXlation) {
  const KvDbIdMappingImplPtr idMap(&mapping);
  KvDbDatabasePtr source(boundTo(*idMap, idMap->origDb()));
  // A mapping that is not bound takes the source from the first id that has a database. If there
  // is none, the method returns before it checks the owner or notifies anyone.
  for (KvUInt32 i = 0; source.isNull() && i < ids.size(); ++i) source = ids[i].database();
  if (source.isNull()) return;
  if (ownerId.isNull()) throw KvError(eNullOwner);
  const KvDbDatabasePtr destination(ownerId.database());
  if (destination.isNull()) throw KvError(eNoDatabase);
  if (const KvDbDatabase* bound = boundTo(*idMap, idMap->m_pDestDb); bound && bound != destination.get())
    throw KvError(eDifferentDatabase);
  checkRule(rule);
  (void)ownerId.safeOpenObject(); // throws before the copy begins
  // Has to be read before beginCopy, which makes isCopying true.
  const bool isFirst = !isCopying(*idMap);
  const auto copy = [&] {
    if (isFirst) {
      if (idMap->m_context == KvDb::kDcChosenObjects) idMap->m_context = KvDb::kDcIntoOtherDrawing;
      // The rule of the first call holds for the whole operation. Later calls only have theirs
      // checked.
      idMap->m_rule = rule;
      beginCopy(*idMap, source, destination);
    }
    continueCopy(*idMap, deferXlation, [&] {
      if (isFirst) {
        // Done inside the clone step, because beginCopy may have emptied the mapping before.
        kvdbAssignStandardIds(mapping);
        kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginWblockObjects(source, mapping); });
      }
      const KvDbObjectPtr owner = ownerId.safeOpenObject();
      idMap->expect(ids.size());
      wblockCloneAll(ids, ownerId, mapping);
    });
  };
  // A copy operation in several calls cannot use a transaction that is nested in another one of the host drawing.
  const bool isInPartsIntoHost = (deferXlation || !isFirst) && source->xrefBlockId().database() == destination.get();
  isInPartsIntoHost ? copy() : kvdbWithOwnXrefSymbols(source, destination, copy);
}

void KvDbDatabase::abortDeepClone(KvDbIdMapping& mapping) {
  const KvDbIdMappingImplPtr idMap(&mapping);
  // Without an open operation there is nothing to undo, and no abort notification is sent.
  if (!isCopying(*idMap)) return;
  const KvDbDatabasePtr kept(idMap->destDb());
  idMap->m_transaction->abort(kvdbNotifyCloneAborted(mapping));
}

void KvDbDatabase::wblock(KvDbDatabase* destination, const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint,
                          KvDb::DuplicateRecordCloning rule) {
  if (!destination) throw KvError(eNoDatabase);
  checkRule(rule);
  const KvDbDatabasePtr keptSource(this), keptDestination(destination);
  const KvDbIdMappingPtr idMap = KvDbIdMappingImpl::createObject(this, destination, KvDb::kDcWblock, rule);
  kvdbWithOwnXrefSymbols(this, destination, [&] {
    KvDbAtomicChange transaction(destination);
    kvdbRunWblock(transaction, *idMap,
                  {[&](KvRxEventImpl& events) { events.fire_beginWblock(destination, this, basePoint); },
                   [&] {
                     kvdbAssignStandardIds(*idMap);
                     wblockCloneAll(ids, destination->getModelSpaceId(), *idMap);
                   },
                   [&] { destination->setINSBASE(basePoint); }});
  });
}
