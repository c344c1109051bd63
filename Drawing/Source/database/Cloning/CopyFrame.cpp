/*
 * Runs a copy operation inside one transaction of the destination drawing and tells the
 * application's reactors how it went. The constructor starts the transaction, attempt() does the
 * work and end() closes it, in that order; a failure in either leads to abort(), which rolls back
 * and deletes leftover copies. Reactors can close transactions too, so the shared fate of the
 * level decides what is still open.
 */
#include "CopyFrame.h"

#include "CloneSteps.h"

KvDbCopyTransaction::KvDbCopyTransaction(KvDbDatabase* destination)
    : m_pDatabase(destination), m_level(destination->numActiveTransactions() + 1) {
  // The level was counted before this start: with two transactions already active, m_level is 3.
  destination->startTransaction();
  m_pFate = KvDbTransactImpl::getImpl(destination)->fateOfLevel(m_level);
  m_firstHandle = destination->handseed();
}

void KvDbCopyTransaction::attempt(const Step& work, const Step& tellAbort) {
  const auto checkOpen = [this] {
    if (!isOurs()) throw KvError(eNotApplicable);
  };
  try {
    checkOpen();
    work();
    checkOpen();
  } catch (...) {
    abort(tellAbort);
    throw;
  }
}

void KvDbCopyTransaction::end(const Step& tellEnd, const Step& tellAbort) {
  std::exception_ptr thrown;
  try {
    // Aborts transactions that reactors have left open.
    if (isOurs()) KvDbTransactImpl::getImpl(m_pDatabase)->abortAll(m_level);
    if (isOurs()) m_pDatabase->endTransaction();
  } catch (...) {
    thrown = std::current_exception();
  }
  const bool hasEnded = *m_pFate == KvDbTransactImpl::kEnded;
  if (hasEnded) {
    m_isOpen = false;
    tellEnd();
  } else {
    abort(tellAbort);
  }
  // Rethrown only now, so that the reactors hear of the end or the abort first.
  if (thrown) std::rethrow_exception(thrown);
  if (!hasEnded) throw KvError(eNotApplicable);
}

// Aborted copies may still refer to objects of another database, and undo cannot restore them, so they are deleted.
void KvDbCopyTransaction::abort(const Step& tellAbort) {
  // Clearing the flag first makes a second call do nothing, even one from within tellAbort.
  if (!std::exchange(m_isOpen, false)) return;
  try {
    tellAbort();
  } catch (...) {
  }
  const bool wasOurs = isOurs();
  // At level 3 this keeps two transactions, while end() keeps three and so closes only the inner
  // ones.
  if (wasOurs) KvDbTransactImpl::getImpl(m_pDatabase)->abortAll(m_level - 1);
  KvDbObjectId id;
  // Walks up from the first handle of this operation and stops at the first one without an id.
  for (KvDbHandle handle = m_firstHandle; !(id = m_pDatabase->getKvDbObjectId(handle)).isNull(); ++handle) {
    const KvDbObject* made = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
    // Copies with untranslated ids go in any case, erased objects only if the rollback was done
    // here.
    if (made && (made->isKvDbObjectIdsInFlux() || (wasOurs && id.isErased()))) kvdbDiscardCopy(id);
  }
}

KvDbCopyTransaction::Step kvdbEndOfClone(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbTell([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); }); };
}

KvDbCopyTransaction::Step kvdbAbortOfClone(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbTellQuietly([&](KvRxEventImpl& events) { events.fire_abortDeepClone(idMap); }); };
}

void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap) {
  kvdbTell([&](KvRxEventImpl& events) { events.fire_beginDeepCloneXlation(idMap); });
  kvdbTranslateClonedIds(idMap);
}

void kvdbRunWblock(KvDbCopyTransaction& transaction, KvDbIdMapping& idMap, const KvDbWblockSteps& steps) {
  KvDbDatabase* const destination = idMap.destDb();
  const auto tellAbort = [&] {
    kvdbAbortOfClone(idMap)();
    kvdbTellQuietly([&](KvRxEventImpl& events) { events.fire_abortWblock(destination); });
  };
  transaction.attempt(
      [&] {
        kvdbTell([&](KvRxEventImpl& events) { events.fire_beginDeepClone(destination, idMap); });
        kvdbTell(steps.tellBegin);
        kvdbCloneInOrder(idMap, steps.clone);
        kvdbTell([&](KvRxEventImpl& events) { events.fire_otherWblock(destination, idMap, idMap.origDb()); });
        // Translation waits until the reactors have had their turn to add clones, since references
        // may point to these.
        kvdbAnnounceAndTranslate(idMap);
        kvdbUpdateClonedBlocksDrawOrder(idMap);
        steps.afterTranslation();
      },
      tellAbort);
  transaction.end(
      [&] {
        kvdbEndOfClone(idMap)();
        kvdbTell([&](KvRxEventImpl& events) { events.fire_endWblock(destination); });
      },
      tellAbort);
}
