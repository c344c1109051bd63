// Transactions.
#include "Module/ClassTable.h"
#include "DbTransactImpl.h"
#include "Database/DbDatabaseReactors.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSymbolTableRecord.h"
#include "DbTransactionReactor.h"
#include "TransChangesFlusher.h"
#include "KvFirstException.h"
#include "KvScopedValue.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbTransactionReactor, KvRxObject);

void KvDbTransactImpl::noteUnrecorded(const KvDbObjectImpl* changed) {
  if (m_derivedWrites > 0 || isRollingBack()) return;
  // if only the object's recording is off, its class records the change in another way
  if (!m_levels.empty() && !recordingUndoFiler()) m_levels.back().isUnrecorded = true;
  if (!m_pUndoFiler.isNull() && !isPerformingDbUndo() && !changed->isLoading()) m_pUndoFiler->redoFiler.release();
}

void KvDbTransactImpl::join(KvDbObject* object, bool hasUnsentNotifications) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const int level = numActiveTransactions();
  if (level == 0 || impl->transModifiedIn() >= level) return;
  if (!impl->isTransactionResident()) {
    // the database cannot hold itself: it would never be destroyed
    if (object != impl->database()) m_transactedObjects.push_front(object);
    impl->setTransactionResident(true);
    if (m_pChangesFlusher)
      m_pChangesFlusher->objectOpenedForModify(database(),
                                               object); // new objects cause no objectOpenedForModify notification
  }
  addToLevel(&Level::changes,
             {object, impl->transModifiedIn(), hasUnsentNotifications && !isAborting(), impl->isErasedAtOpening()});
  impl->setTransModifiedIn(level);
}

// --- objects that the application keeps open

namespace {
void sendNotifications(KvDbObject* object) { // the object stays open for write
  const struct OpenForWrite {
    KvDbObjectImpl* impl;
    ~OpenForWrite() { impl->setWriteEnabled(true); }
  } after{KvDbSystemInternals::getImpl(object)};
  object->downgradeOpen();
}

bool isEraseUnannounced(KvDbStub* id) {
  const KvRxObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbStubExt*>(id)->getObjectPtr();
  const KvDbObjectImpl* impl = object ? KvDbSystemInternals::getImpl(static_cast<const KvDbObject*>(object)) : nullptr;
  return impl && impl->isWriteEnabled() && impl->isEraseStatusToggled();
}
} // namespace

void KvDbTransactImpl::noteErased(KvDbStub* id) {
  if (!id->flags(kErased)) m_aborted.erase(id), m_undone.erase(id);
  if (!m_levels.empty() || m_pUndoFiler.isNull() || isPerformingDbUndo()) return;
  if (!m_erasedInStep.empty() && !isEraseUnannounced(m_erasedInStep.back())) m_erasedInStep.pop_back();
  m_erasedInStep.push_back(id);
}

// Notifies reactors of erased objects that the application still keeps open. Called before a step, a transaction or
// undo starts. What reactors do in response, such as removing a dictionary entry, must belong to the same step as the
// erasing, not to the step in which the application closes the object.
void KvDbTransactImpl::announceErased() {
  while (!m_erasedInStep.empty() && m_levels.empty() && !isPerformingDbUndo()) {
    KvDbStubExt* id = static_cast<KvDbStubExt*>(m_erasedInStep.back());
    m_erasedInStep.pop_back();
    if (!isEraseUnannounced(id)) continue;
    const KvDbObjectPtr object = static_cast<KvDbObject*>(id->getObjectPtr());
    try {
      if (!KvDbSystemInternals::getImpl(object)->isAnnouncing()) sendNotifications(object);
    } catch (...) { // exceptions are ignored, as when an object closes
    }
  }
}

// --- objects whose creation has been taken back

bool KvDbTransactImpl::isNameNeeded(const KvDbObject* object) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
  return !record.isNull() && record->getName().left(1) != L"*"; // nobody refers to anonymous blocks by name
}

void KvDbTransactImpl::noteTakenBack(const KvDbObject* object) {
  if (!m_pDisplaced && isNameNeeded(object)) return; // what a save has made, nobody refers to
  std::unordered_set<KvDbStub*>& ids = isAborting() && !isPerformingDbUndo() ? m_aborted : m_undone;
  KvFirstException().attempt([&] { ids.insert(object->objectId()); }); // if memory is short, the object stays
}

// Erases them permanently if nobody has them open. No undo step refers to them, since they were created after it; the
// redo steps refer to those whose creation was undone.
void KvDbTransactImpl::eraseTakenBack() {
  if (m_aborted.empty() && m_undone.empty()) return;
  const bool isConverting = m_pDisplaced != nullptr; // and redo will be possible again
  if (!m_levels.empty() || isPerformingDbUndo() || isConverting || multiThreadedMode() != KvDb::kSTMode) return;
  const bool hasRedo = !m_pUndoFiler.isNull() && !m_pUndoFiler->redoFiler.isNull();
  for (std::unordered_set<KvDbStub*>* ids : {&m_aborted, &m_undone}) {
    if (ids->empty() || (ids == &m_undone && hasRedo)) continue;
    for (KvDbStub* stub : std::exchange(*ids, {})) try {
        const KvDbObjectId id(stub);
        if (id->flags(kResolverMask)) id->readObject(); // it has left memory
        const KvDbObjectPtr object = static_cast<KvDbObject*>(id->getObjectPtr());
        if (object.isNull() || !KvDbSystemInternals::getImpl(object)->subErasePermanently()) continue;
        constexpr long kOursAndThatOfTheId = 2;
        if (object->numRefs() > kOursAndThatOfTheId) {
          ids->insert(stub); // until it is closed
          continue;
        }
        kvdbTryTwice([&] { id->erasePermanently(); });
        id->setFlags(0, kObjectSameOnDisk);
      } catch (...) { // it stays
      }
  }
}

// --- transactions

KvDbTransactImpl::KvDbTransactImpl() = default;
KvDbTransactImpl::~KvDbTransactImpl() = default;

void KvDbTransactImpl::dropHistory() {
  for (const Level& level : m_levels)
    if (level.outcome) *level.outcome = kGoneWithDatabase;
  m_levels.clear();
  m_pChangesFlusher.reset();
  for (const KvDbObjectPtr& object : m_transactedObjects)
    KvDbSystemInternals::getImpl(object)->setTransactionResident(false);
  m_transactedObjects.clear();
  m_pUndoFiler.release();
}

void KvDbDatabase::startTransaction() { KvDbTransactImpl::getImpl(this)->startLevel(KvDbTransactImpl::kApplication); }

void KvDbTransactImpl::startLevel(LevelOwner owner) {
  const KvDbDatabasePtr kept(database()); // a reactor may release the database
  announceErased();
  eraseTakenBack();
  if (owner != kQuietOperation) KvDbDatabaseReactors::fire_transactionAboutToStart(kept);
  getDbUndoFiler(kept, true);
  KvDbUndoFilerImpl* undo = existingUndoFiler(); // even if recording is off: it may be enabled later
  const bool isStep = m_levels.empty() && !m_hasApplicationSteps && !isPerformingDbUndo() &&
                      (owner == kApplication || owner == kOperation);
  if (undo && isStep) undo->endStep();
  m_levels.push_back({{}, {}, undo ? undo->levelStart() : 0});
  m_levels.back().owner = owner;
  if (owner == kQuietOperation) return;
  const int level = numActiveTransactions(); // reactors may abort it
  try {
    KvDbDatabaseReactors::fire_transactionStarted(kept);
  } catch (...) { // the caller must see either a transaction or an exception
    abortAll(level - 1);
    throw;
  }
}

void KvDbTransactImpl::abortAll(int remaining) {
  while (numActiveTransactions() > remaining) try {
      abortLevel();
    } catch (...) {
    }
}

std::shared_ptr<const KvDbTransactImpl::Outcome> KvDbTransactImpl::outcomeOfLevel(int level) {
  if (level > numActiveTransactions()) return std::make_shared<Outcome>(kAborted);
  std::shared_ptr<Outcome>& outcome = m_levels[static_cast<size_t>(level) - 1].outcome;
  if (!outcome) outcome = std::make_shared<Outcome>(kStillOpen);
  return outcome;
}

int KvDbDatabase::numActiveTransactions() { return KvDbTransactImpl::getImpl(this)->numActiveTransactions(); }

void KvDbDatabase::endTransaction() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_levels.back().isClosing ||
      impl->m_levels.back().owner != KvDbTransactImpl::kApplication)
    return impl->noteIdleCall();
  impl->endLevel();
}

// A reactor may call endTransaction or abortTransaction until no transaction is left. If it cannot end the innermost
// one, this loop must end in another way.
void KvDbTransactImpl::noteIdleCall() {
  constexpr int kMost = 1000000; // more than the notifications of a large save
  if (m_levels.empty()) return KV_FAIL();
  const int calls = ++m_levels.back().idleCalls;
  if (calls == 1 && !m_levels.back().isRefused) KV_FAIL();
  if (calls > kMost) throw KvError(eNotApplicable);
}

void KvDbTransactImpl::endLevel() {
  const KvDbDatabasePtr kept(database()); // a reactor may release the database
  const int level = numActiveTransactions();
  announceEnd();
  if (numActiveTransactions() < level) return; // a reactor has aborted it
  if (isRefused(level)) return abortLevel();
  makeEndFinal(level);
  finishEnd();
}

void KvDbTransactImpl::announceEnd() {
  const int level = numActiveTransactions();
  if (!m_levels.back().isQuiet()) {
    const bool isOutermost = std::all_of(m_levels.begin(), m_levels.end() - 1, std::mem_fn(&Level::isQuiet));
    KvDbDatabaseReactors::fire_transactionAboutToEnd(database());
    if (isOutermost && numActiveTransactions() == level)
      KvDbDatabaseReactors::fire_endCalledOnOutermostTransaction(database());
  }
  abortAll(level); // transactions that reactors have left open
}

void KvDbTransactImpl::finishEnd() {
  const bool isQuiet = m_levels.back().isQuiet();
  const std::exception_ptr thrown = closeLevel(kEnded);
  if (m_levels.empty() && !m_pUndoFiler.isNull() && !isPerformingDbUndo()) m_pUndoFiler->dropFormerStep();
  if (!isQuiet) KvDbDatabaseReactors::fire_transactionEnded(database());
  eraseTakenBack();
  if (thrown) std::rethrow_exception(thrown);
}

std::exception_ptr KvDbTransactImpl::closeLevel(Outcome outcome) {
  std::exception_ptr thrown;
  if (numActiveTransactions() > 1)
    mergeIntoOuterLevel();
  else
    thrown = releaseAllTransacted();
  if (m_levels.back().outcome) *m_levels.back().outcome = outcome;
  m_levels.pop_back();
  return thrown;
}

// Makes the changes of the innermost level changes of the level around it, which has room for them.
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
  // An image of the inner level also serves the outer one. But an older image may be followed by partial records, which
  // undo must find in the state they were written in: then the next change needs a new image.
  impl->setTransSavedIn(impl->transSavedIn() > outer ? outer : -1);
}

// Closes the objects that the transactions have held open, oldest first. Returns the first exception of a reactor; all
// objects are closed anyway.
std::exception_ptr KvDbTransactImpl::releaseAllTransacted() {
  KvFirstException thrown;
  m_isGraphicsFlushEnabled = true;
  if (m_pChangesFlusher) thrown.attempt([this] { std::exchange(m_pChangesFlusher, nullptr)->stop(); });
  while (!m_transactedObjects.empty()) {
    KvDbObjectPtr object = std::move(m_transactedObjects.back());
    m_transactedObjects.pop_back();
    thrown.attempt([&] { releaseTransacted(object); });
    object.release();
    abortAll(1); // transactions that reactors have left open
  }
  lowerLevel(database(), 0); // the database itself is never in the list
  setTransactionResident(false);
  return thrown.get();
}

void KvDbTransactImpl::releaseTransacted(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDBRO() || !impl->isTransactionResident()) return;
  lowerLevel(object, 0);
  impl->setTransactionResident(false);
  // others have it open; otherwise closing it sends the notifications
  if (object->numRefs() > 2 && !impl->isAnnouncing()) sendNotifications(object);
}

void KvDbDatabase::abortTransaction() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  const bool isSaving = impl->m_pDisplaced != nullptr;
  if (impl->m_levels.empty() || impl->m_levels.back().isClosing ||
      (isSaving && impl->m_levels.back().owner != KvDbTransactImpl::kApplication))
    return impl->noteIdleCall();
  const KvDbTransactImpl::Level& innermost = impl->m_levels.back();
  const bool isOperation =
      (innermost.owner == KvDbTransactImpl::kOperation || innermost.isQuiet()) && innermost.isAtWork;
  if (!isOperation) return impl->abortLevel();
  if (std::exchange(impl->m_levels.back().isRefused, true)) impl->noteIdleCall();
}

void KvDbTransactImpl::abortLevel() {
  const KvDbDatabasePtr kept(database()); // a reactor may release the database
  const int level = numActiveTransactions();
  const bool isQuiet = m_levels.back().isQuiet();
  m_levels.back().isClosing = true;
  ExceptionKeeper keeper(this);
  if (!isQuiet) callApplication(this, [&] { KvDbDatabaseReactors::fire_transactionAboutToAbort(kept); });
  announceAbort();
  abortAll(level); // transactions that reactors have left open
  const bool isRecorded = !m_levels.back().isUnrecorded;
  KvFirstException failed;
  failed.attempt([&] { failed.keep(takeBackLevel()); });
  abortAll(level);
  keeper.keep(closeLevel(kAborted));
  m_outermostAborts += level == 1;
  if (!isQuiet) KvDbDatabaseReactors::fire_transactionAborted(kept);
  eraseTakenBack();
  failed.rethrow();
  if (!isRecorded) throw KvError(eNothingToUndo); // some changes could not be taken back
  keeper.rethrow();
}

bool KvDbTransactImpl::isNewAtLevel(const KvChar* variable) const {
  if (m_levels.empty() || !recordingUndoFiler()) return false;
  return std::ranges::none_of(m_levels.back().variables, [=](const auto& known) { return known.name == variable; });
}

bool KvDbTransactImpl::takeAnnouncement(const KvChar* variable) {
  for (ChangedVariable& known : m_levels.back().variables)
    if (known.name == variable) return std::exchange(known.isAnnounced, false);
  return false;
}

// Notifies reactors that variables, and objects whose notifications have been flushed, are about to change.
void KvDbTransactImpl::announceAbort() {
  const size_t level = m_levels.size() - 1;
  for (size_t i = m_levels[level].variables.size(); i-- > 0;) {
    m_levels[level].variables[i].isAnnounced = true;
    callApplication(this, [&] {
      const std::function<void()> notify = m_levels[level].variables[i].notifyWillChange; // a copy: the list may grow
      notify();
    });
  }
  for (size_t i = 0; i < m_levels[level].changes.size(); ++i)
    if (KvDbObject* object = m_levels[level].changes[i].object; object->isWriteEnabled())
      callApplication(this, [object] { KvDbObjectImpl::announceChange(object); });
}

// Restores everything that was changed at the innermost level. Afterwards the level has only the changes that reactors
// have made in response. Returns the first exception of a record.
std::exception_ptr KvDbTransactImpl::takeBackLevel() {
  const int level = numActiveTransactions();
  std::vector<std::function<void()>> delayedNotifications;
  std::exception_ptr failed;
  {
    const KvScopedValue aborting(m_pDelayedNotifications, &delayedNotifications);
    failed = rollBack(m_levels.back().undoStart);
    abortAll(level);
  }
  std::vector<Change> changes = std::exchange(m_levels.back().changes, {});
  m_levels.back().variables.clear();
  for (size_t i = changes.size(); i-- > 0;) {
    KvDbObjectImpl* changed = KvDbSystemInternals::getImpl(changes[i].object);
    changed->setTransModifiedIn(changes[i].levelBefore);
    changed->setTransSavedIn(-1); // the next change needs a new image
    changes[i].isUndone = changed->isUndoing();
    changed->setUndoing(false);
  }
  for (size_t i = changes.size(); i-- > 0;) callApplication(this, [&] { notifyRestored(changes[i]); });
  for (const std::function<void()>& notice : delayedNotifications) callApplication(this, [&] { notice(); });
  return failed;
}

void KvDbTransactImpl::notifyRestored(const Change& change) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(change.object);
  if (!change.isUndone || !impl->isDBRO() || !impl->isModified()) return;
  const bool hadUnsentNotifications =
      change.hadUnsentNotifications && !impl->isUndoAppend(); // an object that was added at this level has none
  if (hadUnsentNotifications && impl->isErasedAtOpening() != change.wasKnownErased) { // since a flush
    if (KvDbObjectImpl::notifyErased(change.object))
      KvDbDatabaseReactors::fire_objectErased(database(), change.object, impl->isErasedAtOpening());
    impl->setErasedAtOpening(change.wasKnownErased); // what reactors did after the flush has been taken back
  }
  if (hadUnsentNotifications ||
      impl->transModifiedIn() >
          change.levelBefore) // otherwise this is an ordinary change, of which the owner is notified too
    return KvDbObjectImpl::notifyUndone(change.object);
  const KvDbUndoingMark undoing(impl);
  sendNotifications(change.object);
}

void KvDbTransactImpl::keepDisplaced(KvDbObject* object) {
  if (m_pDisplaced && !isRollingBack()) (*m_pDisplaced)[object->objectId()].emplace_back(object);
}

KvDbObjectPtr KvDbTransactImpl::takeDisplaced(const KvDbObjectId& id) {
  if (!m_pDisplaced || (*m_pDisplaced)[id].empty()) return nullptr;
  const KvDbObjectPtr object = std::move((*m_pDisplaced)[id].back());
  (*m_pDisplaced)[id].pop_back();
  return object->isDBRO() ? nullptr : object;
}

// --- sending notifications before the transaction ends

bool KvDbDatabase::flushAllTransactedChanges() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (impl->m_levels.empty() || impl->m_transactedObjects.empty()) return false;
  const KvDbDatabasePtr kept(this); // a reactor may release the database
  if (!impl->m_pChangesFlusher)
    impl->m_pChangesFlusher = std::make_shared<KvTransChangesFlusher>(this, impl->m_transactedObjects);
  return std::shared_ptr(impl->m_pChangesFlusher)->flush();
}

KvTransChangesFlusher::KvTransChangesFlusher(KvDbDatabase* database, const std::deque<KvDbObjectPtr>& objects)
    : m_pDatabase(database), m_queue(objects.begin(), objects.end()) {
  database->addReactor(this);
}

KvTransChangesFlusher::~KvTransChangesFlusher() { stop(); }

void KvTransChangesFlusher::stop() {
  m_pDatabase->removeReactor(this);
  m_queue.clear();
}

void KvTransChangesFlusher::objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) {
  if (object != m_pDatabase) m_queue.push_back(const_cast<KvDbObject*>(object));
}

bool KvTransChangesFlusher::flush() {
  if (m_queue.empty()) return false;
  const int level = m_pDatabase->numActiveTransactions(); // reactors may end or abort it
  while (!m_queue.empty() && m_pDatabase->numActiveTransactions() >= level) {
    const KvDbObjectPtr object = std::move(m_queue.back());
    m_queue.pop_back();
    const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    if (impl->isReadEnabled() && impl->isModified() && !impl->isAnnouncing()) sendNotifications(object);
  }
  return true;
}
