/*
 * Runs work inside a transaction level of one or several databases, so that a failure or a refusal
 * by a reactor can take the changes back. Control passes from the work to announceEnd(), the last
 * step that can be refused, then to makeEndFinal() and close(), in this order. The shared outcome
 * tells a frame whether its level still exists. kvdbWithoutTrace() uses a level too, but always
 * aborts it.
 */
#include "AllOrNothing.h"

#include "Cloning/CloneSteps.h"
#include "KvScopedValue.h"
#include <algorithm>
#include <deque>

// --- in single steps

KvDbAtomicChange::KvDbAtomicChange(KvDbDatabase* database, KvDbTransactImpl::LevelOwner owner)
    : m_pDatabase(database), m_level(database->numActiveTransactions() + 1) {
  KvDbTransactImpl::getImpl(database)->startLevel(owner);
  try {
    m_pOutcome = KvDbTransactImpl::getImpl(database)->outcomeOfLevel(m_level);
  } catch (...) { // memory is short, and no destructor will run
    // abortAll(n) leaves n levels open: if m_level is 2, this call ends level 2 as well, while
    // abortAll(m_level) ends only those above it.
    KvDbTransactImpl::getImpl(database)->abortAll(m_level - 1);
    throw;
  }
  m_firstHandle = database->handseed();
}

KvDbAtomicChange::~KvDbAtomicChange() {
  if (isOpen()) KvFirstException().attempt([this] { abort(); });
}

void KvDbAtomicChange::checkOpen() const {
  if (!isOurs() || KvDbTransactImpl::getImpl(m_pDatabase)->isRefused(m_level)) throw KvError(eNotApplicable);
}

void KvDbAtomicChange::attempt(const KvDbWork& work, const KvDbWork& notifyAborted) {
  try {
    checkOpen();
    KvDbTransactImpl::getImpl(m_pDatabase)->setAtWork(m_level, true);
    work();
    // A refusal during the work does not interrupt it, so this second check finds it and leads to
    // abort().
    checkOpen();
    KvDbTransactImpl::getImpl(m_pDatabase)->setAtWork(m_level, false); // the application may make the next call
  } catch (...) {
    abort(notifyAborted);
    throw;
  }
}

void KvDbAtomicChange::announceEnd() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(m_pDatabase);
  impl->abortAll(m_level); // transactions that reactors have left open
  if (isOurs()) impl->announceEnd();
}

void KvDbAtomicChange::close() {
  const KvDbDatabasePtr kept(m_pDatabase); // a reactor may release it
  // Cleared before reactors run again, so that a later abort() cannot touch changes that are
  // final.
  m_isOpen = false;
  KvDbTransactImpl::getImpl(m_pDatabase)->abortAll(m_level);
  KvDbTransactImpl::getImpl(m_pDatabase)->finishEnd();
}

void KvDbAtomicChange::end(const KvDbWork& notifyEnded, const KvDbWork& notifyAborted) {
  attempt([this] { announceEnd(); }, notifyAborted);
  makeEndFinal();
  KvFirstException thrown;
  thrown.attempt([this] { close(); });
  if (notifyEnded) notifyEnded();
  thrown.rethrow();
}

void KvDbAtomicChange::abort(const KvDbWork& notifyAborted) {
  // Cleared first, so an abort() from within notifyAborted returns at once.
  if (!std::exchange(m_isOpen, false)) return;
  if (notifyAborted) KvFirstException().attempt(notifyAborted);
  const bool wasOurs = isOurs();
  if (wasOurs) KvDbTransactImpl::getImpl(m_pDatabase)->abortAll(m_level - 1);
  // Copies may still refer to objects of another database. Nothing can bring them back, so they go for good.
  KvDbObjectId id;
  for (KvDbHandle handle = m_firstHandle; !(id = m_pDatabase->getKvDbObjectId(handle)).isNull(); ++handle) {
    const KvDbObject* made = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
    // Discards unfinished copies and, if the level was still open above, also the new objects that
    // are erased after its abort.
    if (made && (made->isKvDbObjectIdsInFlux() || (wasOurs && id.isErased()))) kvdbDiscardCopy(id);
  }
}

// --- the whole frame

namespace {

struct ChangingDatabase {
  ChangingDatabase(KvDbDatabase* changing, KvDbTransactImpl::LevelOwner owner)
      : database(changing), hasHistory(hasHistoryOf(KvDbTransactImpl::getImpl(changing))),
        recording(KvDbTransactImpl::getImpl(changing)), change(changing, owner) {}
  static bool hasHistoryOf(const KvDbTransactImpl* impl) {
    return impl->numActiveTransactions() > 0 || (impl->existingUndoFiler() && impl->existingUndoFiler()->isRecording());
  }

  // The order counts: hasHistory must be read before recording and change exist, since the new
  // transaction alone would make it true. Destruction runs in reverse, so an abort by change still
  // finds recording switched on.
  KvDbDatabasePtr database;
  bool hasHistory;
  KvDbTransactImpl::RecordingOn recording; // without records nothing could be taken back
  KvDbAtomicChange change;
};

} // namespace

void kvdbAllOrNothing(std::initializer_list<KvDbDatabase*> databases, const KvDbWork& work, KvFirstException* late,
                      KvDbTransactImpl::LevelOwner owner) {
  // A deque does not move its elements when it grows at the end; KvDbAtomicChange cannot be moved.
  std::deque<ChangingDatabase> changing;
  try {
    for (KvDbDatabase* database : databases) changing.emplace_back(database, owner);
    for (const ChangingDatabase& each : changing) each.change.checkOpen();
    work();
    for (ChangingDatabase& each : changing) each.change.announceEnd(); // the last chance to refuse
    // No end is final yet: if the second database refuses, the first is still taken back.
    for (const ChangingDatabase& each : changing) each.change.checkOpen();
  } catch (...) {
    for (; !changing.empty(); changing.pop_back()) changing.back().change.abort();
    throw;
  }
  // All ends are final before the first close() lets reactors run, so what these throw cannot
  // leave one database changed and another not.
  for (ChangingDatabase& each : changing) each.change.makeEndFinal();
  KvFirstException thrown;
  for (ChangingDatabase& each : changing) thrown.attempt([&] { each.change.close(); });
  // Recording was switched on only for taking changes back. One history among the databases is
  // enough to keep the records of all.
  if (std::ranges::none_of(changing, &ChangingDatabase::hasHistory))
    for (ChangingDatabase& each : changing) each.database->clearUndo();
  if (!late) return thrown.rethrow();
  late->keep(thrown.get());
}

void kvdbAllOrNothing(KvDbDatabase* database, const KvDbWork& work, KvFirstException* late) {
  kvdbAllOrNothing({database}, work, late);
}

static void unlessRefused(KvDbDatabase* database, const KvDbWork& work, KvDbTransactImpl::LevelOwner owner) {
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database);
  // Null is how kvdbUnlessListRefused() asks for the work without a frame.
  if (!database || state->isDatabaseLoading() || state->isPerformingDbUndo()) return work();
  KvFirstException late;
  kvdbAllOrNothing({database}, work, &late, owner);
}

void kvdbUnlessRefused(KvDbDatabase* database, const KvDbWork& work) {
  unlessRefused(database, work, KvDbTransactImpl::kOperation);
}

void kvdbUnlessListRefused(const KvDbObject* object, const KvDbWork& read) {
  KvDbDatabase* drawing = object->isDBRO() ? object->database() : nullptr;
  const bool isRecorded = drawing && !KvDbTransactImpl::getImpl(drawing)->isUndoRecordingDisabled();
  unlessRefused(isRecorded ? drawing : nullptr, read, KvDbTransactImpl::kQuietOperation);
}

void kvdbWithoutTrace(KvDbDatabase* database, const KvDbWork& work) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(database);
  database->flushAllTransactedChanges(); // what reactors change in response is to stay
  // Changes end redo, so the redo records are held here and put back. Declared before the other
  // guards, this one is destroyed last, after the abort and after the values below are reset.
  const struct RedoKept {
    explicit RedoKept(KvDbTransactImpl* impl)
        : impl(impl), redo(impl->existingUndoFiler() ? impl->existingUndoFiler()->redoFiler : nullptr) {}
    ~RedoKept() {
      if (!redo.isNull() && impl->existingUndoFiler()) impl->existingUndoFiler()->redoFiler = redo;
      impl->eraseTakenBack();
    }
    KvDbTransactImpl* impl;
    KvSmartPtr<KvDbUndoFilerImpl> redo;
  } redoKept(impl);
  const KvDbTransactImpl::RecordingOn recording(impl);
  KvDbTransactImpl::Displaced displaced;
  const KvScopedValue keeping(impl->m_pDisplaced, &displaced);
  const int outer = database->numActiveTransactions();
  impl->startLevel(KvDbTransactImpl::kTemporary);
  KvFirstException failed;
  failed.attempt(work);
  const KvScopedValue undoing(impl->m_isUndoingConversion, true);
  // With outer 0, the level started here is 1. After success, abortAll(1) ends only levels left
  // open inside, and abortLevel() ends this one. After a failure, abortAll(0) ends them all, and
  // rethrow() leaves before abortLevel().
  impl->abortAll(failed ? outer : outer + 1);
  failed.rethrow();
  impl->abortLevel();
}
