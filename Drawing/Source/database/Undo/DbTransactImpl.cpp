// The gate of every change, and transactions.
#include "Module/ClassTable.h"
#include "DbTransactImpl.h"
#include "Database/DbDatabaseReactors.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbTransactionReactor.h"
#include "TransChangesFlusher.h"
#include "KvScopedValue.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbTransactionReactor, KvRxObject);

// --- the gate. What always holds; ContractTest.cpp and ReactorsTest.cpp in Tests/undo check each number.
//
// 1. A record belongs to the step that is open: the one that the host began last or, where it never began one, that of
//    the outermost transaction. Outside transactions nothing is recorded before the first step.
// 2. Reactors hear of an object's first change before it is recorded, so what they change lies before it in the step.
// 3. An image is due at the first change of an object in each opening, each step and each transaction level. Once it is
//    there, neither another image nor a partial record is; only a forced record is written all the same.
// 4. A partial record is no image: until there is one, each change has its record.
// 5. Records are replayed newest first, so each finds its object as it left it. Replay makes ordinary changes, and
//    these are the records of redo.
// 6. An abort finds all that its level changed in the records from the level's start on. Nobody can refuse it, and what
//    the host's code throws meanwhile waits for its end. Where something was changed without a record, it says so.
// 7. Reactors hear what an abort will restore before anything is, and what they change then is taken back too. They
//    hear what it has restored when all is. What they change then belongs to the level or step around, and so does the
//    news of a change that was made there.
// 8. Every change ends redo, with or without a record, but for those of replay and derived writes.
// 9. That an object is erased, its reactors hear within the step, also when the host keeps it open.

void KvDbObject::assertWriteEnabled(bool fullImage, bool recordChange) {
  if (!m_pImpl->isWriteEnabled()) {
    KV_FAIL();
    throw KvError_WithId(eNotOpenForWrite, m_pImpl->m_id, isA() ? isA()->name() : KvString());
  }
  if (!m_pImpl->isDBRO()) return;
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(m_pImpl->database());
  const bool forced = databaseImpl->isUndoOutputForced();
  databaseImpl->forceUndoOutput(false); // for this object only: reactors may change others, and writing may fail
  const bool hadNews = m_pImpl->isModified();
  if (recordChange && !m_pImpl->isModifiedItself()) {
    KvDbObjectImpl::announceFirstChange(this);
    if (!m_pImpl->isDBRO()) return; // they took it out of the drawing
  }
  databaseImpl->noteFilesMayDiffer(); // behind the reactors, which may ask the list
  const int level = databaseImpl->numActiveTransactions();
  m_pImpl->enterUndoStep(databaseImpl->undoStep());
  KvDbUndoFilerImpl* undo = databaseImpl->dueUndoFiler();
  if (recordChange && m_pImpl->transModifiedIn() < level) databaseImpl->join(this, hadNews);
  if (recordChange && (!undo || m_pImpl->isUndoRecordingDisabled())) databaseImpl->noteUnrecorded(m_pImpl);

  const bool due = undo && (forced || (!m_pImpl->isUndoRecordingDisabled() && m_pImpl->transSavedIn() < level));
  databaseImpl->setUndoFilerEnabled(due && !(recordChange && fullImage));
  if (m_pImpl->isDiffSaved()) databaseImpl->keepDiffBases(this, due && recordChange);
  if (due && recordChange) {
    undo->writeObjectRecord(this, fullImage);
    if (fullImage && this != m_pImpl->database()) // whose settings are no part of its image
      m_pImpl->setTransSavedIn(level);
    else
      undo->keepDiffBase(this);
  }
  // a partial record of the caller's own is still to come
  databaseImpl->forceUndoOutput(forced && due && !recordChange);
}

void KvDbTransactImpl::noteUnrecorded(const KvDbObjectImpl* changed) {
  if (m_derivedWrites > 0 || isOnWayBack()) return;
  // one object's own switch is for changes that its class records otherwise
  if (!m_levels.empty() && !recordingUndoFiler()) m_levels.back().isUnrecorded = true;
  if (!m_pUndoFiler.isNull() && !isPerformingDbUndo() && !changed->isLoading()) m_pUndoFiler->redoFiler.release();
}

void KvDbTransactImpl::join(KvDbObject* object, bool hasNews) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const int level = numActiveTransactions();
  if (level == 0 || impl->transModifiedIn() >= level) return;
  if (!impl->isTransactionResident()) {
    impl->setTransactionResident(true);
    // else a host that lets go would never free it
    if (object != impl->database()) m_transactedObjects.push_front(object);
    if (m_pChangesFlusher) m_pChangesFlusher->objectOpenedForModify(database(), object); // a new one was not announced
  }
  m_levels.back().changes.push_back(
      {object, impl->transModifiedIn(), hasNews && !isAborting(), impl->isErasedAtOpening()});
  impl->setTransModifiedIn(level);
}

// --- objects that stay open

namespace {
void sendNotices(KvDbObject* object) { // and stays open for write
  const struct OpenForWrite {
    KvDbObjectImpl* impl;
    ~OpenForWrite() { impl->setWriteEnabled(true); }
  } after{KvDbSystemInternals::getImpl(object)};
  object->downgradeOpen();
}

bool isUnheardErased(KvDbStub* id) {
  const KvRxObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbStubExt*>(id)->getObjectPtr();
  const KvDbObjectImpl* impl = object ? KvDbSystemInternals::getImpl(static_cast<const KvDbObject*>(object)) : nullptr;
  return impl && impl->isWriteEnabled() && impl->isEraseStatusToggled();
}
} // namespace

void KvDbTransactImpl::noteErased(KvDbStub* id) {
  if (!m_levels.empty() || m_pUndoFiler.isNull() || isPerformingDbUndo()) return;
  if (!m_erasedInStep.empty() && !isUnheardErased(m_erasedInStep.back())) m_erasedInStep.pop_back();
  m_erasedInStep.push_back(id);
}

// Before a step or a transaction begins and before undo. A dictionary, for one, gives up the entry of an erased object
// when it hears of it; that must be undone with the erasing, not with whatever is open when the host lets go.
void KvDbTransactImpl::announceErased() {
  while (!m_erasedInStep.empty() && m_levels.empty() && !isPerformingDbUndo()) {
    KvDbStubExt* id = static_cast<KvDbStubExt*>(m_erasedInStep.back());
    m_erasedInStep.pop_back();
    if (!isUnheardErased(id)) continue;
    const KvDbObjectPtr object = static_cast<KvDbObject*>(id->getObjectPtr());
    try {
      if (!KvDbSystemInternals::getImpl(object)->isAnnouncing()) sendNotices(object);
    } catch (...) { // as when it closes
    }
  }
}

// --- transactions

KvDbTransactImpl::KvDbTransactImpl() = default;
KvDbTransactImpl::~KvDbTransactImpl() = default;

void KvDbTransactImpl::dropHistory() {
  for (const Level& level : m_levels)
    if (level.fate) *level.fate = kGoneWithDrawing;
  m_levels.clear();
  m_pChangesFlusher.reset();
  for (const KvDbObjectPtr& object : m_transactedObjects)
    KvDbSystemInternals::getImpl(object)->setTransactionResident(false);
  m_transactedObjects.clear();
  m_pUndoFiler.release();
}

void KvDbDatabase::startTransaction() {
  const KvDbDatabasePtr kept(this); // a reactor may let the drawing go
  KvDbTransactImpl::getImpl(this)->announceErased();
  KvDbDatabaseReactors::fire_transactionAboutToStart(this);
  KvDbTransactImpl::getDbUndoFiler(this, true);
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->existingUndoFiler(); // recording may be switched on later
  if (undo && numActiveTransactions() == 0 && !KvDbTransactImpl::getImpl(this)->m_hasHostSteps &&
      !KvDbTransactImpl::getImpl(this)->isPerformingDbUndo())
    undo->endStep();
  KvDbTransactImpl::getImpl(this)->m_levels.push_back({{}, {}, undo ? undo->levelStart() : 0});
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

std::shared_ptr<const KvDbTransactImpl::Fate> KvDbTransactImpl::fateOfLevel(int level) {
  if (level > numActiveTransactions()) return std::make_shared<Fate>(kAborted);
  std::shared_ptr<Fate>& fate = m_levels[static_cast<size_t>(level) - 1].fate;
  if (!fate) fate = std::make_shared<Fate>(kStillOpen);
  return fate;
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
  const std::exception_ptr thrown = impl->closeLevel(KvDbTransactImpl::kEnded);
  KvDbDatabaseReactors::fire_transactionEnded(this);
  if (thrown) std::rethrow_exception(thrown);
}

std::exception_ptr KvDbTransactImpl::closeLevel(Fate fate) {
  std::exception_ptr thrown;
  if (numActiveTransactions() > 1)
    mergeIntoOuterLevel();
  else
    thrown = releaseAllTransacted();
  if (m_levels.back().fate) *m_levels.back().fate = fate;
  m_levels.pop_back();
  return thrown;
}

// What was changed at this level counts as changed at the level around it.
void KvDbTransactImpl::mergeIntoOuterLevel() {
  const int outer = numActiveTransactions() - 1;
  Level& outerLevel = m_levels[static_cast<size_t>(outer) - 1];
  for (const Change& change : m_levels.back().changes) {
    lowerLevel(change.object, outer);
    if (change.levelBefore < outer) outerLevel.changes.push_back(change);
  }
  for (ChangedVariable& variable : m_levels.back().variables)
    if (std::ranges::count(outerLevel.variables, variable.name, &ChangedVariable::name) == 0)
      outerLevel.variables.push_back(std::move(variable));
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
  if (m_pChangesFlusher) std::exchange(m_pChangesFlusher, nullptr)->stop();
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

void KvDbTransactImpl::releaseTransacted(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDBRO() || !impl->isTransactionResident()) return;
  lowerLevel(object, 0);
  impl->setTransactionResident(false);
  // somebody else has it open; otherwise closing sends them
  if (object->numRefs() > 2 && !impl->isAnnouncing()) sendNotices(object);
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
  impl->announceAbort();
  impl->abortAll(level); // what reactors have started and left open
  const bool isRecorded = !impl->m_levels.back().isUnrecorded;
  const std::exception_ptr failed = impl->takeBackLevel();
  impl->abortAll(level);
  wayBack.keep(impl->closeLevel(KvDbTransactImpl::kAborted));
  impl->m_outermostAborts += level == 1;
  KvDbDatabaseReactors::fire_transactionAborted(this);
  if (failed) std::rethrow_exception(failed);
  if (!isRecorded) throw KvError(eNothingToUndo); // changes are still there, and the caller must know
  if (wayBack.thrown()) std::rethrow_exception(wayBack.thrown());
}

bool KvDbTransactImpl::isNewAtLevel(const KvChar* variable) const {
  if (m_levels.empty() || !recordingUndoFiler()) return false;
  return std::ranges::none_of(m_levels.back().variables, [=](const auto& known) { return known.name == variable; });
}

bool KvDbTransactImpl::wasForetold(const KvChar* variable) {
  for (ChangedVariable& known : m_levels.back().variables)
    if (known.name == variable) return std::exchange(known.isForetold, false);
  return false;
}

// Variables, and objects whose changes have been flushed, are about to change again.
void KvDbTransactImpl::announceAbort() {
  const size_t level = m_levels.size() - 1;
  for (size_t i = m_levels[level].variables.size(); i-- > 0;) {
    m_levels[level].variables[i].isForetold = true;
    callHost(this, m_levels[level].variables[i].tellWillChange); // a copy: the list may grow
  }
  for (size_t i = 0; i < m_levels[level].changes.size(); ++i)
    if (KvDbObject* object = m_levels[level].changes[i].object; object->isWriteEnabled())
      callHost(this, [object] { KvDbObjectImpl::announceChange(object); });
}

// Afterwards the level holds only what reactors have changed in answer. The first failure of a record.
std::exception_ptr KvDbTransactImpl::takeBackLevel() {
  const int level = numActiveTransactions();
  std::vector<std::function<void()>> lateNotices;
  std::exception_ptr failed;
  {
    const KvScopedValue aborting(m_pLateNotices, &lateNotices);
    failed = rollBack(m_levels.back().undoStart);
    abortAll(level);
  }
  const std::vector<Change> changes = std::exchange(m_levels.back().changes, {});
  m_levels.back().variables.clear();
  std::vector<bool> isUndone(changes.size());
  for (size_t i = changes.size(); i-- > 0;) {
    KvDbObjectImpl* changed = KvDbSystemInternals::getImpl(changes[i].object);
    changed->setTransModifiedIn(changes[i].levelBefore);
    changed->setTransSavedIn(-1); // the next change needs an image again
    isUndone[i] = changed->isUndoing();
    changed->setUndoing(false);
  }
  for (size_t i = changes.size(); i-- > 0;) callHost(this, [&] { tellRestored(changes[i], isUndone[i]); });
  for (const std::function<void()>& notice : lateNotices) notice();
  return failed;
}

void KvDbTransactImpl::tellRestored(const Change& change, bool isUndone) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(change.object);
  if (!isUndone || !impl->isDBRO() || !impl->isModified()) return;
  const bool hadNews = change.hadNews && !impl->isUndoAppend(); // one that has joined at this level has none
  if (hadNews) impl->setErasedAtOpening(change.wasKnownErased); // what was made of a flush has been taken back
  if (hadNews || impl->transModifiedIn() > change.levelBefore)  // the rest is told as any change, also to the owner
    return KvDbObjectImpl::tellUndone(change.object);
  const KvDbUndoingMark undoing(impl);
  sendNotices(change.object);
}

void KvDbTransactImpl::withoutTrace(const std::function<void()>& work) {
  database()->flushAllTransactedChanges(); // what reactors make of these is to stay
  const struct Aside {
    KvDbTransactImpl* impl;
    KvUInt16 disabled;
    KvSmartPtr<KvDbUndoFilerImpl> redo;
    ~Aside() {
      impl->m_undoRecordingDisabled = disabled;
      if (!redo.isNull() && !impl->m_pUndoFiler.isNull()) impl->m_pUndoFiler->redoFiler = redo;
    }
  } aside{this, m_undoRecordingDisabled.exchange(0), m_pUndoFiler.isNull() ? nullptr : m_pUndoFiler->redoFiler};
  Displaced displaced;
  const KvScopedValue keeping(m_pDisplaced, &displaced);
  const int outer = numActiveTransactions();
  database()->startTransaction();
  try {
    work();
  } catch (...) {
    const KvScopedValue undoing(m_isUndoingConversion, true);
    abortAll(outer);
    throw;
  }
  const KvScopedValue undoing(m_isUndoingConversion, true);
  abortAll(outer + 1);
  if (numActiveTransactions() == outer) throw KvError(eNotApplicable); // a reactor has ended it
  database()->abortTransaction();
}

void KvDbTransactImpl::keepDisplaced(KvDbObject* object) {
  if (m_pDisplaced && !isOnWayBack()) (*m_pDisplaced)[object->objectId()].emplace_back(object);
}

KvDbObjectPtr KvDbTransactImpl::takeDisplaced(const KvDbObjectId& id) {
  if (!m_pDisplaced || (*m_pDisplaced)[id].empty()) return nullptr;
  const KvDbObjectPtr object = std::move((*m_pDisplaced)[id].back());
  (*m_pDisplaced)[id].pop_back();
  return object->isDBRO() ? nullptr : object;
}

// --- notices of changes that a transaction still holds back

bool KvDbDatabase::flushAllTransactedChanges() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_transactedObjects.empty()) return false;
  const KvDbDatabasePtr kept(this); // a reactor may let the drawing go
  if (!impl->m_pChangesFlusher)
    impl->m_pChangesFlusher = std::make_shared<TransChangesFlusher>(this, impl->m_transactedObjects);
  return std::shared_ptr(impl->m_pChangesFlusher)->flush();
}

TransChangesFlusher::TransChangesFlusher(KvDbDatabase* database, const std::deque<KvDbObjectPtr>& objects)
    : m_pDatabase(database), m_queue(objects.begin(), objects.end()) {
  database->addReactor(this);
}

TransChangesFlusher::~TransChangesFlusher() { stop(); }

void TransChangesFlusher::stop() {
  m_pDatabase->removeReactor(this);
  m_queue.clear();
}

void TransChangesFlusher::objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) {
  if (object != m_pDatabase) m_queue.push_back(const_cast<KvDbObject*>(object));
}

bool TransChangesFlusher::flush() {
  if (m_queue.empty()) return false;
  const int level = m_pDatabase->numActiveTransactions(); // a reactor may end or abort it
  while (!m_queue.empty() && m_pDatabase->numActiveTransactions() >= level) {
    const KvDbObjectPtr object = std::move(m_queue.back());
    m_queue.pop_back();
    const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    if (impl->isReadEnabled() && impl->isModified() && !impl->isAnnouncing()) sendNotices(object);
  }
  return true;
}
