// The undo operations of KvDbDatabase.
#include "DbTransactImpl.h"
#include "Database/DbDatabaseReactors.h"
#include "DatabaseRecords.h"
#include "Gs/KvGsCache.h"
#include "Variables/VariableChange.h"
#include "KvScopedValue.h"
#include "XRef/DbDrawingXrefs.h"

// --- where changes are recorded

KvDbUndoFilerImpl* KvDbTransactImpl::getDbUndoFiler(KvDbDatabase* database, bool create) {
  // While recording is disabled the result is null even if a filer exists, so callers need no
  // check of their own. The filer stays owned by m_pUndoFiler; callers that run reactors must hold
  // a smart pointer to it.
  KvDbTransactImpl* impl = getImpl(database);
  if (impl->isUndoRecordingDisabled()) return nullptr;
  if (impl->m_pUndoFiler.isNull() && create) impl->m_pUndoFiler = KvDbUndoFilerImpl::newUndoFiler(database);
  return impl->m_pUndoFiler;
}

// Never creates a filer: before the first step or transaction there may be none, and the result is
// null.
KvDbDwgFiler* KvDbDatabase::undoFiler() {
  return KvDbTransactImpl::getImpl(this)->isUndoFilerEnabled() ? KvDbTransactImpl::getDbUndoFiler(this, false)
                                                               : nullptr;
}

const KvDbUndoController* kvdbGetUndoController(KvDbDatabase* database) {
  const KvDbUndoFilerImpl* undo = KvDbTransactImpl::getDbUndoFiler(database, false);
  return undo ? undo->undoController() : nullptr;
}

// For writes that undo need not know about. The counter makes noteUnrecorded ignore them;
// otherwise a change with recording off would end redo, and aborting the transaction around it
// would report that something could not be taken back. A null database makes the object do
// nothing.
KvDbDerivedWrite::KvDbDerivedWrite(const KvDbDatabase* database) : m_pDatabase(const_cast<KvDbDatabase*>(database)) {
  if (!database) return;
  ++KvDbTransactImpl::getImpl(database)->m_derivedWrites;
  m_pDatabase->disableUndoRecording(true);
}

KvDbDerivedWrite::~KvDbDerivedWrite() {
  if (m_pDatabase.isNull()) return;
  m_pDatabase->disableUndoRecording(false);
  --KvDbTransactImpl::getImpl(m_pDatabase)->m_derivedWrites;
}

// Adds a late write to the last finished step instead of letting it start a new one. If
// mayUndoRestoreOther is false, m_derived keeps recording off during the write.
KvDbSupplyingWrite::KvDbSupplyingWrite(const KvDbDatabase* database, bool mayUndoRestoreOther)
    : m_derived(mayUndoRestoreOther ? nullptr : database), m_pDatabase(const_cast<KvDbDatabase*>(database)) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(database);
  KvDbUndoFilerImpl* undo = impl->recordingUndoFiler();
  // There is nothing to reopen without a recording filer or a recorded step, and no need to if a
  // step is open already. While undo is being announced or changes are being restored, the steps
  // must stay as they are.
  if (!undo || impl->isRestoring() || undo->isUndoAnnounced || undo->isStepOpen() || !undo->hasData()) return;
  undo->resumeStep();
  m_pReopened = undo;
  // startLevel ends the open step only while this flag is false. The old value is put back by the
  // destructor.
  m_hadApplicationSteps = std::exchange(impl->m_hasApplicationSteps, true); // transactions must not end the step
  // A mark that waits for the next step must not attach itself to the reopened one.
  m_wasNextMarked = std::exchange(undo->isNextMarked, false);
}

// Runs the clean-up in the reverse sense and keeps exceptions in, since a destructor must not
// throw. The flush comes before endStep so that its records still enter the reopened step, and the
// waiting mark returns last so that this step cannot take it.
KvDbSupplyingWrite::~KvDbSupplyingWrite() {
  if (m_pReopened.isNull()) return;
  KvFirstException ignored;
  ignored.attempt([this] { m_pDatabase->flushAllTransactedChanges(); }); // what follows from them belongs here, too
  KvDbTransactImpl::getImpl(m_pDatabase)->m_hasApplicationSteps = m_hadApplicationSteps;
  ignored.attempt([this] { m_pReopened->endStep(); }); // if the controller refuses it, the step stays open
  m_pReopened->isNextMarked = m_wasNextMarked;
}

void KvDbDatabase::startUndoRecord() {
  const KvDbDatabasePtr kept(this); // a reactor may release the database
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  // Once the application has begun a step itself, outermost transactions no longer end steps.
  // Calls that reactors make while undoBack runs are ignored.
  if (!impl->m_isUndoingBack && impl->beginStep()) impl->m_hasApplicationSteps = true;
}

// Returns false within a transaction or a replay, where no step may begin. Erased objects are
// announced first, so that the reactions still belong to the previous step; since reactors may
// start a transaction, the test comes after that.
bool KvDbTransactImpl::beginStep() {
  const KvDbDatabasePtr kept(database());
  announceErased();
  if (!m_levels.empty() || isPerformingDbUndo()) return false;
  if (KvDbUndoFilerImpl* undo = getDbUndoFiler(kept, true)) undo->beginStep();
  eraseTakenBack();
  return true;
}

// Writes the record ahead of the change and withdraws it if the change is refused by an exception.
void KvDbTransactImpl::recordUnlessRefused(const std::function<void()>& record, const std::function<void()>& change) {
  const KvSmartPtr<KvDbUndoFilerImpl> undo = dueUndoFiler();
  if (undo.isNull()) return change();
  KvDbObjectImpl::announceChange(database()); // what reactors change in response ends redo
  // Writing the record may drop the redo filer, so it is held here and put back afterwards.
  const KvSmartPtr<KvDbUndoFilerImpl> redo = undo->redoFiler;
  record();
  undo->redoFiler = redo; // until something changes; without it, transactions erase what redo needs
  const KvUInt64 end = undo->tell();
  try {
    change();
  } catch (...) {
    // Example: the record ends at 120. If the filer is still at 120 after the exception, nothing
    // followed and the record goes. At 150, the change has recorded more, and the record stays
    // with it.
    if (undo->tell() == end) undo->dropLastRecord();
    throw;
  }
}

// --- undo and redo

// While one lives, the database reports isPerformingDbUndo(), and changes are recorded in `recorder`, even if undo
// recording is off: a failure must be reversible.
class KvDbTransactImpl::Replay {
public:
  // The own filer is saved before the recorder takes its place. In undo the recorder is the redo
  // filer; in redo it is the undo filer itself.
  Replay(KvDbTransactImpl* impl, KvDbUndoFilerImpl* replayed, const KvSmartPtr<KvDbUndoFilerImpl>& recorder)
      : m_pImpl(impl), m_pOwnFiler(impl->m_pUndoFiler), m_recording(impl) {
    impl->m_pReplayedFiler = replayed;
    impl->m_pUndoFiler = recorder;
    impl->setPerformingDbUndo(true);
  }
  // Puts back the database's own filer however the replay ended. m_recording is destroyed after
  // this body, so recording returns to its former state last.
  ~Replay() {
    m_pImpl->m_pReplayedFiler = nullptr;
    m_pImpl->m_pUndoFiler = m_pOwnFiler;
    m_pImpl->setPerformingDbUndo(false);
    m_pImpl->setUndoingBlock(false); // the controller may have forgotten where the block began
    m_pImpl->forgetSavedImages();
  }
  Replay(const Replay&) = delete;
  Replay& operator=(const Replay&) = delete;

private:
  KvDbTransactImpl* m_pImpl;
  // Keeps the filer alive while another one is in its place.
  KvSmartPtr<KvDbUndoFilerImpl> m_pOwnFiler;
  RecordingOn m_recording;
};

// Takes back what m_pUndoFiler has recorded since `from`; during a replay that is the recorder.
// Recording is off meanwhile, or the restoring would be recorded too. A failure is returned, not
// thrown, so that callers can finish their clean-up.
std::exception_ptr KvDbTransactImpl::rollBack(KvInt64 from) {
  if (m_pUndoFiler.isNull()) return nullptr;
  const ExceptionKeeper keeper(this);
  const KvScopedValue restoring(m_isRollingBack, true);
  const KvDbUndoRecordingOff off(database());
  return m_pUndoFiler->rollBack(from);
}

// Runs one undo or redo as a step of the recorder. If the work fails, the records made so far are
// used to take it back, and the exception is returned.
template<class Work>
std::exception_ptr KvDbTransactImpl::replayStep(KvDbUndoFilerImpl* replayed,
                                                const KvSmartPtr<KvDbUndoFilerImpl>& recorder, Work work) {
  // It is declared outside the try block, so the recorder is still in place when the catch block
  // rolls back.
  const Replay replay(this, replayed, recorder);
  const bool wasStepOpen = m_pUndoFiler->isStepOpen();
  bool hasBegun = false;
  try {
    m_pUndoFiler->beginStep();
    hasBegun = true;
    m_pUndoFiler->writeEmptyRecord(); // each undo can be followed by a redo, and the reverse
    work();
    return nullptr;
  } catch (...) {
    const std::exception_ptr thrown = std::current_exception();
    // Open transactions must go first, because the roll-back covers the records of all of them.
    abortAll(0);
    if (hasBegun) {
      if (rollBack(0)) KV_FAIL();
      // Beginning the new step had interrupted the one that was open, so later changes must be
      // able to continue it.
      if (wasStepOpen) m_pUndoFiler->resumeStep();
    }
    return thrown;
  }
}

void KvDbDatabase::undo() { KvDbTransactImpl::getImpl(this)->undo(false); }

// isOpenStepOfReactors is true in the loop of undoBack: an open step then has only what reactors
// did after the previous undo, and does not count as the step to be undone.
void KvDbTransactImpl::undo(bool isOpenStepOfReactors) {
  const KvDbDatabasePtr kept(database());
  announceErased();
  if (numActiveTransactions() > 0 || isPerformingDbUndo()) return;
  // Reactors may replace or release the filer of the database; this reference keeps the one in
  // use.
  const KvSmartPtr<KvDbUndoFilerImpl> undo = m_pUndoFiler;
  if (undo.isNull() || !undo->hasData()) throw KvError(eNothingToUndo);
  if (undo->keepsFormerSteps && !undo->hasSeveralRecords()) undo->dropFormerStep(); // as at the end of the step
  const bool wasStepOpen = undo->isStepOpen() && !isOpenStepOfReactors;
  {
    // Prevents a KvDbSupplyingWrite of a reactor from reopening the step that is about to be
    // undone.
    const KvScopedValue announcing(undo->isUndoAnnounced, true);
    KvDbDatabaseReactors::fire_undoStarted(kept, false);
  }
  KvFirstException thrown;
  thrown.attempt([&] {
    abortAll(0);                                                // transactions that reactors have left open
    if (!undo->hasData()) throw KvError(eNothingToUndo);        // they may have undone or cleared the step themselves
    // Example: the last step was finished, and a reactor changes something on undoStarted, which
    // opens another. Two steps are then undone: that of the reactor and the one the caller meant.
    const bool hasNewStep = !wasStepOpen && undo->isStepOpen(); // with their changes only
    // An existing redo filer is continued, so several undos in a row can all be redone.
    KvSmartPtr<KvDbUndoFilerImpl> redo = undo->redoFiler;       // their changes end redo
    if (redo.isNull()) redo = KvDbUndoFilerImpl::newUndoFiler(kept, KvDbUndoFilerImpl::kRedo);
    redo->keepsFormerSteps = undo->keepsFormerSteps;
    const std::exception_ptr failed = replayStep(undo, redo, [&] { undo->undoSteps(hasNewStep ? 2 : 1); });
    if (failed) std::rethrow_exception(failed);
    undo->isNextMarked = false;
    // Reached on success only; after a failure the former redo filer stays where it was.
    undo->redoFiler = isUndoRecordingDisabled() ? nullptr : redo;
  });
  endUndo(false, thrown.get());
}

void KvDbDatabase::redo() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  // Without redo data, within a transaction or during a replay, the call has no effect and sends
  // no notification.
  if (!hasRedo() || numActiveTransactions() > 0 || impl->isPerformingDbUndo()) return;
  const KvDbDatabasePtr kept(this);
  const KvSmartPtr<KvDbUndoFilerImpl> undo = impl->m_pUndoFiler;
  KvDbDatabaseReactors::fire_undoStarted(this, true);
  KvFirstException thrown;
  thrown.attempt([&] {
    impl->abortAll(0);                             // transactions that reactors have left open
    if (!hasRedo()) throw KvError(eNotApplicable); // their changes have ended redo
    // The replay records in the undo filer, which may drop its redoFiler. The reference keeps that
    // filer alive, and it is put back below whether or not the replay failed.
    const KvSmartPtr<KvDbUndoFilerImpl> redo = undo->redoFiler;
    const std::exception_ptr failed = impl->replayStep(redo, undo, [&] {
      // Shows whether the transaction started next was aborted: abortLevel adds 1 for each abort
      // at level 1. If the count was 4 and is 5 at the end, the redone changes are gone, and the
      // exception makes replayStep take back the rest.
      const KvUInt32 aborts = impl->m_outermostAborts;
      impl->startLevel(KvDbTransactImpl::kOperation);
      redo->undoSteps(1, [&] {
        impl->abortAll(1); // transactions that reactors have left open
        // The transaction may be gone already if a reactor aborted it; endLevel needs one.
        if (numActiveTransactions() > 0) impl->endLevel();
        if (impl->m_outermostAborts != aborts) throw KvError(eNotApplicable); // a reactor has aborted it
      });
    });
    undo->redoFiler = redo;
    if (failed) std::rethrow_exception(failed);
  });
  impl->endUndo(true, thrown.get());
}

// With an exception it does not return: it announces the abort and throws again. Both undo and
// redo call it after the replay has restored the filers, so reactors see the normal state.
void KvDbTransactImpl::endUndo(bool redo, const std::exception_ptr& thrown) {
  if (!thrown) return KvDbDatabaseReactors::fire_undoEnded(database(), redo);
  {
    const ExceptionKeeper keeper(this); // exceptions of reactors must not hide the first one
    KvDbDatabaseReactors::fire_undoAborted(database(), redo);
  }
  std::rethrow_exception(thrown);
}

// --- the history

bool KvDbDatabase::hasUndo() const {
  // While recording is off there is no recording filer, and the history counts as empty though it
  // may still exist.
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->recordingUndoFiler();
  return undo && undo->hasData();
}

bool KvDbDatabase::hasRedo() const {
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->recordingUndoFiler();
  return undo && !undo->redoFiler.isNull() && undo->redoFiler->hasData();
}

// Within a transaction the records since the start of the outermost one must stay, since aborting
// needs them. Their start is passed on; -1 stands for no transaction.
void KvDbDatabase::clearUndo() {
  const std::vector<KvDbTransactImpl::Level>& levels = KvDbTransactImpl::getImpl(this)->m_levels;
  if (KvDbTransactImpl::getImpl(this)->isPerformingDbUndo()) return;
  const KvDbDatabasePtr kept(this); // the controller may release the database
  if (KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->existingUndoFiler())
    undo->clear(levels.empty() ? -1 : levels.front().undoStart);
  KvDbTransactImpl::getImpl(this)->eraseTakenBack();
  // An open transaction could still be aborted and need these references again.
  if (levels.empty()) KvDbDrawingXrefs::of(this).releaseUnloadedXrefs();
}

// Objects whose creation was undone are kept only as long as a redo filer exists, so they can be
// erased permanently once it is released.
void KvDbDatabase::clearRedo() {
  if (KvDbTransactImpl::getImpl(this)->isPerformingDbUndo()) return;
  if (KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->existingUndoFiler()) undo->redoFiler.release();
  KvDbTransactImpl::getImpl(this)->eraseTakenBack();
}

// --- marks and blocks

void KvDbTransactImpl::writeUndoMark() {
  // The mark has to stand at the beginning of a step: going back to it undoes what came later.
  beginStep();
  // without a controller, the mark belongs to the next step: as a step of its own it would replace the last one
  if (recordingUndoFiler() && !m_pUndoFiler->keepsSteps()) return void(m_pUndoFiler->isNextMarked = true);
  // The option is set only if the record was written, so that the controller and the records
  // agree.
  if (kvdbBeginUndoRecord(database(), kUndoMark)) m_pUndoFiler->setUndoOption(KvDbUndoController::kMarker);
}

void KvDbDatabase::setUndoMark() {
  const KvDbDatabasePtr kept(this);
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (numActiveTransactions() == 0 && !impl->isPerformingDbUndo() && !impl->m_isUndoingBack) impl->writeUndoMark();
}

int KvDbDatabase::getUNDOMARKS() const {
  const KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(this)->recordingUndoFiler();
  return undo ? undo->numMarks() : 0;
}

bool KvDbDatabase::hasUndoMark() const { return getUNDOMARKS() > 0; }

// Undoes step by step until the replay of a mark, or of the beginning of an open block, clears
// undoToMark.
void KvDbDatabase::undoBack() {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (!hasUndo() || numActiveTransactions() > 0 || impl->isPerformingDbUndo()) return;
  const KvDbDatabasePtr kept(this);
  if (impl->m_pUndoFiler->takeMark()) return; // nothing has changed since
  const struct ToMark {                       // replaying a mark resets it
    KvDbTransactImpl* impl;
    // Runs on exceptions too; otherwise the flag would outlive this call.
    ~ToMark() { impl->setUndoToMark(false); }
  } toMark{impl};
  impl->setUndoToMark(true);
  impl->setUndoBlockStarted(false);
  impl->announceErased(); // may still end the open step
  // What reactors change after each undo must not become a finished step, or the loop would never end.
  const KvScopedValue undoingBack(impl->m_isUndoingBack, true), withoutSteps(impl->m_hasApplicationSteps, true);
  undo();
  // The flag is cleared by kvdbReplayMark. The other tests end the loop when undo() would return
  // without doing anything, or when only the open step of the reactors is left.
  while (impl->undoToMark() && numActiveTransactions() == 0 && hasUndo() && impl->m_pUndoFiler->hasFinishedStep())
    impl->undo(true);
}

void KvDbTransactImpl::writeUndoBlock(bool begin) {
  // Must be asked before beginStep, which starts a step of its own.
  const bool hasChanged = !m_pUndoFiler.isNull() && m_pUndoFiler->hasSeveralRecords();
  beginStep();
  if (recordingUndoFiler() && !m_pUndoFiler->keepsSteps()) return setUndoBlockStarted(begin); // undo takes one step
  // A block that ends with nothing changed since its beginning is removed, so that undo does not
  // stop at an empty one.
  if (!begin && !hasChanged && recordingUndoFiler() && m_pUndoFiler->dropEmptyBlock())
    return setUndoBlockStarted(false);
  if (kvdbBeginUndoRecord(database(), begin ? kUndoBlockBegin : kUndoBlockEnd)) {
    m_pUndoFiler->setUndoOption(begin ? KvDbUndoController::kBlockBegin : KvDbUndoController::kBlockEnd);
    setUndoBlockStarted(begin);
  }
}

// Blocks do not nest. If there are changes in between, the calls true, true, false write begin,
// end, begin, end. An end without an open block writes nothing.
void KvDbDatabase::blockUndoRecording(bool begin) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(this);
  if (numActiveTransactions() > 0 || impl->isPerformingDbUndo() || impl->m_isUndoingBack) return;
  const KvDbDatabasePtr kept(this);
  if (isUndoBlockStarted())
    impl->writeUndoBlock(false); // every block needs its end: undo goes back from an end to the next beginning
  if (begin) impl->writeUndoBlock(true);
}

bool KvDbDatabase::isUndoBlockStarted() const { return KvDbTransactImpl::getImpl(this)->isUndoBlockStarted(); }

// Undo reads backwards and so meets the end of a block before its beginning. Between the two
// isUndoingBlock is true, and marks do not stop undoBack.
void kvdbReplayMark(KvDbDatabase* database, int code, KvDbDwgFiler*) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(database);
  switch (code) {
  // This code and kUndoMarkPassed are written by undo and read by redo, which sets the beginning
  // or the mark again.
  case kUndoBlockReopened: impl->writeUndoBlock(true); break;
  case kUndoMarkPassed: impl->writeUndoMark(); break;
  case kUndoMark:
    // Leaves a trace for redo even where the mark does not stop undoBack.
    kvdbBeginUndoRecord(database, kUndoMarkPassed);
    if (!impl->isUndoingBlock()) impl->setUndoToMark(false);
    break;
  case kUndoBlockBegin:
    // No end was met, so the block was still open when undo began. It is closed now, and redo will
    // open it again.
    if (!impl->isUndoingBlock()) {
      kvdbBeginUndoRecord(database, kUndoBlockReopened);
      impl->setUndoToMark(false);
      impl->setUndoBlockStarted(false);
    }
    impl->setUndoingBlock(false);
    break;
  case kUndoBlockEnd: impl->setUndoingBlock(true); break;
  }
}

// --- replay of the database's own records

void KvDbDatabase::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  // Records that another class has written are left to the base class.
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  // The code is the first field; the replay functions expect the filer to stand right behind it.
  const KvInt16 code = filer->rdInt16();
  switch (code) {
// Every entry of the list becomes a case that calls its replay function, so a new kind of record
// needs an entry there and no change here.
#define KV_DATABASE_RECORD(name, number, replay)                                                                       \
  case name:                                                                                                           \
    replay(this, code, filer);                                                                                         \
    return;
#include "DatabaseRecords.def"
  }
  // Codes outside the list are tried as those of single variables.
  if (kvdbReplayVariable(*this, code, *filer)) return;
  KV_FAIL();
  throw KvError(eNotImplemented); // skipping the record would lose a change
}

// --- graphics

void KvDbDatabase::enableGraphicsFlush(bool enable) {
  // Switching it off lasts at most until the outermost transaction closes: releaseAllTransacted
  // switches it on again.
  KvDbTransactImpl::getImpl(this)->m_isGraphicsFlushEnabled = enable;
}

void KvDbDatabase::flushGraphics() {
  KvGsModel* model =
      KvDbTransactImpl::getImpl(this)->m_isGraphicsFlushEnabled && gsNode() ? gsNode()->model() : nullptr;
  // Objects are collected only while a transaction is open, so there is nothing to send otherwise.
  if (!model || numActiveTransactions() == 0) return;
  const KvDbDatabasePtr kept(this);
  const std::deque<KvDbObjectPtr> objects =
      KvDbTransactImpl::getImpl(this)->m_transactedObjects; // the list may change meanwhile
  for (const KvDbObjectPtr& object : objects) {
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    if (!impl->isModifiedGraphics()) continue;
    if (object->isWriteEnabled()) impl->writingEnds(object); // closing does not save annotation data without the mark
    model->onModified(object, static_cast<KvDbStub*>(impl->ownerId()));
    // Cleared after the model was told, so the next flush skips the object unless it has changed
    // again.
    impl->setModifiedGraphics(false);
  }
}
