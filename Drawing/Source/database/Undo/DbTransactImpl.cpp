// The gate of every change, and transactions.
#include "ClassTable.h"
#include "Undo/DbTransactImpl.h"
#include "DbDatabaseReactors.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbTransactionReactor.h"
#include "TransChangesFlusher.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbTransactionReactor, KvRxObject);

// --- the gate. What always holds; Tests/undo/ContractTest.cpp has a test for each number.
//
// 1. A record belongs to the step that is open: the one that the host began last or, where it never began one, that of
//    the outermost transaction. Outside transactions nothing is recorded before the first step.
// 2. Reactors hear of an object's first change before it is recorded, so what they change lies before it in the step.
// 3. An image is due at the first change of an object in each opening, each step and each transaction level. Once it is
//    there, neither another image nor a partial record is; only a forced record is written all the same.
// 4. A partial record is no image: until there is one, each change has its record.
// 5. Records are replayed newest first, so each finds its object as it left it. Replay makes ordinary changes, and
// these
//    are the records of redo.
// 6. An abort finds all that its level changed in the records from the level's start on. Nobody can refuse it, and what
//    the host's code throws meanwhile waits for its end. Where something was changed without a record, it says so.

void KvDbObject::assertWriteEnabled(bool fullImage, bool recordChange) {
  if (!m_pImpl->isWriteEnabled()) {
    KV_FAIL();
    throw KvError_WithId(eNotOpenForWrite, m_pImpl->m_id, isA() ? isA()->name() : KvString());
  }
  if (!m_pImpl->isDBRO()) return;
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(m_pImpl->m_pDatabase);
  const bool forced = databaseImpl->isUndoOutputForced();
  databaseImpl->forceUndoOutput(false); // for this object only: reactors may change others, and writing may fail
  if (recordChange && !m_pImpl->isModifiedItself()) {
    KvDbObjectImpl::announceFirstChange(this);
    if (!m_pImpl->isDBRO()) return; // they took it out of the drawing
  }
  const int level = databaseImpl->numActiveTransactions();
  m_pImpl->enterUndoStep(databaseImpl->undoStep());
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getDbUndoFiler(m_pImpl->m_pDatabase, false);
  if (undo && level == 0 && !undo->hasData()) undo = nullptr; // outside transactions a step must have been opened
  if (recordChange && level != 0 && (!undo || m_pImpl->transModifiedIn() < level))
    databaseImpl->noteChange(this, undo != nullptr);

  const bool due = undo && (forced || (!m_pImpl->isUndoRecordingDisabled() && m_pImpl->transSavedIn() < level));
  databaseImpl->setUndoFilerEnabled(due && !(recordChange && fullImage));
  if (m_pImpl->isDiffSaved()) databaseImpl->keepDiffBases(this, due && recordChange);
  if (due && recordChange) {
    undo->writeObjectRecord(this, fullImage);
    if (fullImage && this != m_pImpl->m_pDatabase) // whose settings are no part of its image
      m_pImpl->setTransSavedIn(level);
    else
      undo->keepDiffBase(this);
  }
  // a partial record of the caller's own is still to come
  databaseImpl->forceUndoOutput(forced && due && !recordChange);
}

void KvDbTransactImpl::noteChange(KvDbObject* object, bool isRecorded) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const int level = numActiveTransactions();
  if (isOnWayBack()) return; // the level is being left
  if (!isRecorded) m_levels.back().isUnrecorded = true;
  if (impl->transModifiedIn() >= level) return;
  if (!impl->isTransactionResident()) {
    impl->setTransactionResident(true);
    // else a host that lets go would never free it
    if (object != impl->database()) m_transactedObjects.push_front(object);
  }
  m_levels.back().changes.push_back({object, impl->transModifiedIn()});
  impl->setTransModifiedIn(level);
}

// --- transactions

KvDbTransactImpl::KvDbTransactImpl() = default;
KvDbTransactImpl::~KvDbTransactImpl() = default;

void KvDbTransactImpl::dropHistory() {
  m_levels.clear();
  m_pChangesFlusher.reset();
  for (const KvDbObjectPtr& object : m_transactedObjects)
    KvDbSystemInternals::getImpl(object)->setTransactionResident(false);
  m_transactedObjects.clear();
  m_pUndoFiler.release();
}

void KvDbDatabase::startTransaction() {
  KvDbDatabaseReactors::fire_transactionAboutToStart(this);
  KvDbTransactImpl::getDbUndoFiler(this, true);
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->existingUndoFiler(); // recording may be switched on later
  if (undo && numActiveTransactions() == 0 && !KvDbTransactImpl::getImpl(this)->m_hasHostSteps &&
      !KvDbTransactImpl::getImpl(this)->isPerformingDbUndo())
    undo->endStep();
  KvDbTransactImpl::getImpl(this)->m_levels.push_back({{}, undo ? undo->levelStart() : 0});
  try {
    KvDbDatabaseReactors::fire_transactionStarted(this);
  } catch (...) { // to the caller it has not started
    KvDbTransactImpl::getImpl(this)->abortAll(numActiveTransactions() - 1);
    throw;
  }
}

// Takes open levels back until only `remaining` are left, whatever is thrown.
void KvDbTransactImpl::abortAll(int remaining) {
  while (numActiveTransactions() > remaining) try {
      database()->abortTransaction();
    } catch (...) {
    }
}

int KvDbDatabase::numActiveTransactions() { return KvDbTransactImpl::getImpl(this)->numActiveTransactions(); }

void KvDbDatabase::endTransaction() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_levels.back().isClosing) return KV_FAIL();
  const KvDbDatabasePtr kept(this); // a reactor may let the drawing go
  const int level = numActiveTransactions();
  KvDbDatabaseReactors::fire_transactionAboutToEnd(this);
  if (level == 1 && numActiveTransactions() == 1) KvDbDatabaseReactors::fire_endCalledOnOutermostTransaction(this);
  impl->abortAll(level);                       // what reactors have started and left open
  if (numActiveTransactions() < level) return; // one of them has aborted it
  impl->m_levels.back().isClosing = true;
  std::exception_ptr thrown;
  if (level > 1)
    impl->mergeIntoOuterLevel();
  else
    thrown = impl->releaseAllTransacted();
  impl->m_levels.pop_back();
  KvDbDatabaseReactors::fire_transactionEnded(this);
  if (thrown) std::rethrow_exception(thrown);
}

// What was changed at this level counts as changed at the level around it.
void KvDbTransactImpl::mergeIntoOuterLevel() {
  const int outer = numActiveTransactions() - 1;
  Level& outerLevel = m_levels[static_cast<size_t>(outer) - 1];
  for (const Change& change : m_levels.back().changes) {
    lowerLevel(change.object, outer);
    if (change.levelBefore < outer) outerLevel.changes.push_back(change);
  }
  outerLevel.isUnrecorded |= m_levels.back().isUnrecorded;
}

void KvDbTransactImpl::lowerLevel(KvDbObject* object, int outer) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDBRO()) return;
  if (outer < impl->transModifiedIn()) impl->setTransModifiedIn(outer);
  // An image of the inner level serves the outer one too. After an older one there may be partial records, which undo
  // replays from the state they were written in: the next change needs a new image.
  impl->setTransSavedIn(impl->transSavedIn() > outer ? outer : -1);
}

// Closes the objects that the transactions held open, oldest first. Answers what a reactor threw: every object is let
// go all the same.
std::exception_ptr KvDbTransactImpl::releaseAllTransacted() {
  std::exception_ptr thrown;
  m_isGraphicsFlushEnabled = true;
  m_pChangesFlusher.reset();
  while (!m_transactedObjects.empty()) {
    KvDbObjectPtr object = std::move(m_transactedObjects.back());
    m_transactedObjects.pop_back();
    try {
      releaseTransacted(object);
    } catch (...) {
      if (!thrown) thrown = std::current_exception();
    }
    object.release();
    abortAll(1); // what reactors have started and left open
  }
  lowerLevel(database(), 0); // the list never has the database itself
  setTransactionResident(false);
  return thrown;
}

namespace {
void sendNotices(KvDbObject* object) { // and stays open for write
  const struct OpenForWrite {
    KvDbObjectImpl* impl;
    ~OpenForWrite() { impl->setWriteEnabled(true); }
  } after{KvDbSystemInternals::getImpl(object)};
  object->downgradeOpen();
}
} // namespace

void KvDbTransactImpl::releaseTransacted(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDBRO() || !impl->isTransactionResident()) return;
  lowerLevel(object, 0);
  impl->setTransactionResident(false);
  if (object->numRefs() > 2) sendNotices(object); // somebody else has it open; otherwise closing sends them
}

// Every way out leaves the transaction closed.
void KvDbDatabase::abortTransaction() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_levels.back().isClosing) return KV_FAIL();
  const KvDbDatabasePtr kept(this); // a reactor may let the drawing go
  const int level = numActiveTransactions();
  impl->m_levels.back().isClosing = true;
  KvDbTransactImpl::WayBack wayBack(impl);
  KvDbDatabaseReactors::fire_transactionAboutToAbort(this);
  impl->abortAll(level); // what reactors have started and left open
  const std::exception_ptr failed = impl->rollBack(impl->m_levels.back().undoStart);
  impl->abortAll(level);
  const bool isWhole = !failed && !impl->m_levels.back().isUnrecorded;
  for (const KvDbTransactImpl::Change& change : impl->m_levels.back().changes) {
    KvDbObjectImpl* changed = KvDbSystemInternals::getImpl(change.object);
    changed->setTransModifiedIn(change.levelBefore);
    changed->setTransSavedIn(-1); // the next change needs an image again
  }
  if (level == 1)
    wayBack.keep(impl->releaseAllTransacted());
  else if (!isWhole)
    impl->mergeIntoOuterLevel();
  impl->m_levels.pop_back();
  KvDbDatabaseReactors::fire_transactionAborted(this);
  if (failed) std::rethrow_exception(failed);
  if (!isWhole) throw KvError(eNothingToUndo); // changes are still there, and the caller must know
  if (wayBack.thrown()) std::rethrow_exception(wayBack.thrown());
}

// --- notices of changes that a transaction still holds back

bool KvDbDatabase::flushAllTransactedChanges() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_transactedObjects.empty()) return false;
  if (!impl->m_pChangesFlusher)
    impl->m_pChangesFlusher = std::make_unique<TransChangesFlusher>(this, impl->m_transactedObjects);
  return impl->m_pChangesFlusher->flush();
}

TransChangesFlusher::TransChangesFlusher(KvDbDatabase* database, const std::deque<KvDbObjectPtr>& objects)
    : m_pDatabase(database), m_queue(objects.begin(), objects.end()) {
  database->addReactor(this);
}

TransChangesFlusher::~TransChangesFlusher() { m_pDatabase->removeReactor(this); }

void TransChangesFlusher::objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) {
  if (object != m_pDatabase) m_queue.push_back(const_cast<KvDbObject*>(object));
}

bool TransChangesFlusher::flush() {
  if (m_queue.empty()) return false;
  while (!m_queue.empty()) {
    const KvDbObjectPtr object = std::move(m_queue.back());
    m_queue.pop_back();
    if (!object->isReadEnabled() || !object->isModified()) continue;
    sendNotices(object);
  }
  return true;
}
