// The undo history: recording steps, keeping them, replaying them.
#include "DbTransactImpl.h"
#include "DbHostAppServices.h"
#include "DbRoot/KvErrorWithId.h"
#include "KvFirstException.h"
#include "PartialRecord.h"
#include <atomic>
#include <typeinfo>

namespace {

// Read anew for each object record. Turning it on or off affects only later records: the kind byte
// in each record tells replay how to read it, so one step may mix images and differences.
std::atomic<bool> g_diffUndo{false};

// Falls back to memory if there is no host or if the host returns null.
KvSmartPtr<KvStreamBuf> newUndoStream(const KvDbDatabase* database) {
  KvDbHostAppServices* host = database->appServices();
  if (const KvSmartPtr<KvStreamBuf> stream = host ? host->newUndoStream() : nullptr; !stream.isNull()) return stream;
  return KvUndoStream::InMemory::createObject();
}

} // namespace

void KvUndoStream::setBuffer(const KvSmartPtr<KvStreamBuf>& buffer) {
  m_pBuffer = buffer;
  KvStreamBuf* stream = m_pBuffer.get();
  // The exact type is compared, so a class derived from InMemory does not take the shortcut in
  // clear().
  m_pPages = stream && typeid(*stream) == typeid(InMemory) ? static_cast<InMemory*>(stream) : nullptr;
}

// In memory, some pages are kept for the next step: allocating them again can take longer than filling them.
void KvUndoStream::clear() {
  // A 5 MiB step is cut to 1 MiB here and then rewound. Old bytes thus remain behind the position,
  // and the end of a step is given by the position, never by the length of the stream.
  constexpr KvInt64 kKept = 1 << 20;
  if (m_pPages && m_pPages->length() > kKept) {
    m_pPages->seek(kKept, KvDb::kSeekFromStart);
    m_pPages->truncate();
  }
  m_pBuffer->rewind();
  if (!m_pPages) m_pBuffer->truncate();
}

bool kvdbIsDiffUndoEnabled() { return g_diffUndo.load(std::memory_order_relaxed); }
void kvdbSetDiffUndoEnabled(bool enable) { g_diffUndo = enable; }

KvSmartPtr<KvDbUndoFilerImpl> KvDbUndoFilerImpl::newUndoFiler(KvDbDatabase* database, Role role) {
  KvSmartPtr<KvDbUndoFilerImpl> filer = KvRxObjectImpl<KvDbUndoFilerImpl>::createObject();
  filer->m_role = role;
  filer->setDatabase(database);
  filer->stream().setBuffer(newUndoStream(database));
  return filer;
}

// --- recording

void KvDbUndoFilerImpl::writeHead(const KvDbObjectId& id, int kind) {
  // A record starts with the position of the record before it, then the id and the kind. Records
  // at 0, 40 and 100 hold -1, 0 and 40, and m_lastRecord is 100, so that replay can walk from the
  // newest to the oldest.
  const KvInt64 start = position();
  wrInt64(m_lastRecord);
  wrSoftPointerId(id);
  wrUInt8(static_cast<KvUInt8>(kind));
  // Set last: if a write above throws, the chain still ends at the former record.
  m_lastRecord = start;
}

// A partial record gets only its head here, and the caller writes the class and the data behind
// it. If nothing follows, replayObject finds the position at the end of the record and restores
// nothing.
void KvDbUndoFilerImpl::writeObjectRecord(KvDbObject* object, bool full) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  commitDiff(object);
  if (!full)
    writeWhole([&] { writeHead(impl->objectId(), kPartial); });
  else if (kvdbIsDiffUndoEnabled() && impl->isDiffUndoEnabled())
    writeSnapshot(object);
  else
    writeImage(object);
  endRedo();
}

// Saves the present owner, so it must be called before the owner changes.
void KvDbUndoFilerImpl::writeOwnerRecord(const KvDbObjectId& id) {
  writeWhole([&] {
    writeHead(id, kOwner);
    wrSoftPointerId(id->ownerId());
  });
  endRedo();
}

void KvDbUndoFilerImpl::endRedo() { // its records start from a state that no longer exists
  // What is recorded during undo is the material for redo itself.
  if (KvDbTransactImpl::getImpl(database())->isPerformingDbUndo()) return;
  redoFiler.release();
  // The first record of a stream starts at 0, so this holds from the second one on; finishStep
  // covers steps of a single record. Inside a transaction the former step stays, since an abort
  // may take the new records back.
  if (m_lastRecord > 0 && KvDbTransactImpl::getImpl(database())->numActiveTransactions() == 0) dropFormerStep();
}

void KvDbUndoFilerImpl::beginStep() {
  endStep();
  // Must follow endStep, whose emptyStream resets it.
  m_hasBegun = true;
  redoFiler.release();
}

void KvDbUndoFilerImpl::endStep() {
  if (isUndoAnnounced) return;
  // Comes first, so that a record cut short by an exception is not stored with the step. A step
  // without records is not stored at all.
  dropCutRecord();
  if (isStepOpen()) finishStep();
  emptyStream();
  KvDbTransactImpl::getImpl(database())->forgetSavedImages();
}

// The filer may be null, but otherwise it must be a KvDbUndoFilerImpl, since the cast is
// unchecked.
KvPartialRecord::KvPartialRecord(KvDbDwgFiler* undoFiler)
    : m_pFiler(static_cast<KvDbUndoFilerImpl*>(undoFiler)), m_record(m_pFiler ? m_pFiler->lastRecord() : -1),
      m_exceptions(std::uncaught_exceptions()) {}

KvPartialRecord::~KvPartialRecord() {
  // Compares counts instead of testing for zero, because the guard may itself be created while
  // another exception unwinds. With one in flight at the start, only a second one marks the record
  // as cut.
  if (m_pFiler && std::uncaught_exceptions() > m_exceptions) m_pFiler->noteCutRecord(m_record);
}

KvPartialRecord::operator KvDbDwgFiler*() const { return m_pFiler; }

void KvDbUndoFilerImpl::dropCutRecord() {
  if (!stream().hasFailed()) return;
  // Precedes forgetFailure: if it throws, the failure stays noted and the next call tries again.
  dropLastRecord();
  stream().forgetFailure();
}

void KvDbUndoFilerImpl::dropLastRecord() {
  if (!isStepOpen()) return;
  const KvInt64 start = m_lastRecord;
  seekTo(start);
  const KvInt64 previous = rdInt64();
  // The next record overwrites the dropped one. With records at 0 and 40, dropping leaves
  // m_lastRecord at 0 and the position at 40; dropping the first one too gives -1, an empty step.
  seekTo(start);
  m_lastRecord = previous;
}

// Resets only what belongs to the open step. Finished steps and the redo history stay.
void KvDbUndoFilerImpl::emptyStream() {
  stream().clear();
  stream().forgetFailure();
  m_pending = States();
  m_closed = {};
  m_lastRecord = -1;
  m_hasBegun = false;
  m_option = KvDbUndoController::kDefault;
}

// --- finished steps. Each ends with the position of its last record.

bool KvDbUndoFilerImpl::keepsSteps() {
  // As long as the host returns no controller, it is asked again at each call. Until then,
  // finished steps are kept in m_finished.
  if (KvDbHostAppServices* host = database()->appServices(); host && m_pController.isNull())
    m_pController = host->newUndoController();
  return !m_pController.isNull();
}

// Whether changes of the drawing of an xref belong to a step of its host drawing. Its own later changes do not.
static bool isCoveredByHost(const KvDbDatabase* reference) {
  const auto isAtWork = [](const KvDbDatabase* drawing) {
    const KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(drawing);
    return impl->numActiveTransactions() > 0 || impl->isRestoring();
  };
  const KvDbDatabase* host = reference->xrefBlockId().originalDatabase();
  return KvDbDatabaseState::getImpl(reference)->isRestoring() || (host && isAtWork(host));
}

void KvDbUndoFilerImpl::finishStep() {
  const bool hasController = keepsSteps();
  commitAllDiffs();
  writeAllDiffBases(); // the application decides how long steps are kept
  // The stream is not replaced on this path and endStep empties it next, so the controller must be
  // done with it when pushData returns.
  if (hasController) return giveToController();
  // Obtained before the history changes: if the host throws, the step stays open and complete.
  const KvSmartPtr<KvStreamBuf> next = newUndoStream(database());
  if (!hasSeveralRecords()) dropFormerStep(); // otherwise the second record has done this
  m_finished.reserve(m_finished.size() + 1);
  if (std::exchange(isNextMarked, false)) m_option = KvDbUndoController::kMarker;
  if (!keepsFormerSteps) m_finished.clear();
  m_finished.push_back(openSegment());
  stream().setBuffer(next);
}

void KvDbUndoFilerImpl::dropFormerStep() {
  if (!isStepOpen() || !m_pController.isNull() || isUndoAnnounced) return;
  // Can only turn the flag off. Once a change is not covered by the host drawing, former steps go
  // as usual.
  if (keepsFormerSteps) keepsFormerSteps = isCoveredByHost(database());
  if (!keepsFormerSteps) m_finished.clear();
}

// If the controller throws, the step stays open, and it gets the others the next time.
void KvDbUndoFilerImpl::giveToController() {
  const Segment last = openSegment();
  // Oldest first, and a step is erased only after it has been pushed. If B of the steps A and B
  // throws, A is gone from the list and B remains for the next attempt.
  for (; !m_finished.empty(); m_finished.erase(m_finished.begin())) {
    open(m_finished.front());
    try {
      pushToController();
    } catch (...) {
      open(last);
      throw;
    }
  }
  open(last);
  pushToController();
}

void KvDbUndoFilerImpl::pushToController() {
  const KvInt64 end = position();
  try {
    // Lets open() find the newest record later. A step of 500 bytes whose last record starts at
    // 420 gets 420 written at 500, and 508 bytes are pushed.
    wrInt64(m_lastRecord);
    const KvInt64 length = position();
    stream().buffer()->rewind();
    m_pController->pushData(stream().buffer(), length, m_option);
  } catch (...) {
    stream().forgetFailure();
    // Back in front of the number just written, so that the next record overwrites it.
    seekTo(end);
    throw;
  }
}

void KvDbUndoFilerImpl::resumeStep() {
  try {
    if (reopenStep()) return;
  } catch (...) { // it stays finished
  }
  emptyStream();
}

bool KvDbUndoFilerImpl::reopenStep() {
  if (m_finished.empty() && !takeFromController()) return false;
  open(m_finished.back());
  // Only after open() has succeeded; if that throws, the step is still in the list.
  m_finished.pop_back();
  return true;
}

bool KvDbUndoFilerImpl::dropEmptyBlock() {
  const KvSmartPtr<KvRxIterator> newest = m_pController.isNull() ? nullptr : m_pController->newRecordIterator();
  const KvRxObjectPtr step = newest.isNull() || newest->done() ? nullptr : newest->object();
  if (step.isNull() || !m_finished.empty() || isStepOpen() || isUndoAnnounced ||
      static_cast<KvDbUndoControllerRecord*>(step.get())->option() != KvDbUndoController::kBlockBegin)
    return false;
  reopenStep();
  // The only record starts at 0, so the block has nothing but its beginning.
  const bool isEmpty = m_lastRecord == 0;
  if (isEmpty) emptyStream();
  // Unless the stream has just been emptied, this finishes the reopened step again and so returns
  // it to the controller.
  beginStep();
  return isEmpty;
}

bool KvDbUndoFilerImpl::takeFromController() {
  if (m_pController.isNull() || !m_pController->hasData()) return false;
  const KvSmartPtr<KvStreamBuf> next = newUndoStream(database()); // the step keeps its own, whatever happens next
  // After popData the controller no longer has the step, so adding it to the list must not fail.
  // Room for one is enough, since callers come here only when the list is empty.
  m_finished.reserve(1);
  emptyStream();
  const int option = m_pController->popData(stream().buffer());
  // The position is behind the number that pushToController appended. For 508 bytes the step ends
  // at 500, and open() reads the number there.
  m_finished.push_back({stream().buffer(), position() - KvInt64(sizeof m_lastRecord), kAtTheEnd, option});
  stream().setBuffer(next);
  return true;
}

void KvDbUndoFilerImpl::open(Segment segment) {
  if (KvInt64(segment.stream->tell()) != segment.end) segment.stream->seek(segment.end, KvDb::kSeekFromStart);
  if (segment.lastRecord == kAtTheEnd) {
    segment.stream->getBytes(&segment.lastRecord, sizeof segment.lastRecord);
    // Thrown before the filer takes over the stream, so that the filer still has its former step.
    if (segment.lastRecord < 0 || segment.lastRecord >= segment.end) throw KvError(eInvalidInput);
    segment.stream->seek(segment.end, KvDb::kSeekFromStart);
  }
  stream().setBuffer(segment.stream);
  m_lastRecord = segment.lastRecord;
  m_option = segment.option;
}

// Returns replayed steps to the history. Must not fail: the memory for it has been reserved.
void KvDbUndoFilerImpl::putBack(const std::vector<Segment>& replayed, bool wasOpen,
                                const KvSmartPtr<KvStreamBuf>& next) {
  if (replayed.empty()) return isStepOpen() ? void() : emptyStream();
  // The replayed steps are newest first, the list is oldest first: A in the list and C, B replayed
  // give A, B, C.
  m_finished.insert(m_finished.end(), replayed.rbegin(), replayed.rend());
  stream().setBuffer(next); // new changes must not become part of an old step
  wasOpen ? resumeStep() : emptyStream();
}

bool KvDbUndoFilerImpl::isInNewestStep(KvInt16 code, KvInt64 number) {
  dropCutRecord();
  if (isStepOpen()) return isInOpenStep(code, number);
  // A step taken from the controller stays in m_finished after the search; giveToController
  // returns it ahead of the next step.
  if (m_finished.empty() && !takeFromController()) return false;
  const Segment present = openSegment();
  bool isFound = false;
  KvFirstException thrown;
  thrown.attempt([&] {
    open(m_finished.back());
    isFound = isInOpenStep(code, number);
  });
  open(present); // new changes must not become part of an old step
  thrown.rethrow();
  return isFound;
}

bool KvDbUndoFilerImpl::isInOpenStep(KvInt16 code, KvInt64 number) {
  const KvInt64 stepEnd = position();
  bool isFound = false;
  for (KvInt64 start = m_lastRecord, end = stepEnd; start >= 0 && !isFound;) {
    seekTo(start);
    const KvInt64 previous = rdInt64();
    // Links must lead strictly backwards, or the walk might never end.
    if (previous >= start) throw KvError(eInvalidInput);
    const bool isOfDatabase = rdSoftPointerId() == database()->objectId();
    if (rdUInt8() == kPartial && isOfDatabase && position() < end)
      isFound = rdClass() == KvDbDatabase::desc() && rdInt16() == code && rdInt64() == number;
    // The start of a record is the end of the older one. Records at 0, 40 and 100 in a step of 160
    // bytes are visited as 100 to 160, 40 to 100 and 0 to 40; then -1 ends the loop.
    end = std::exchange(start, previous);
  }
  seekTo(stepEnd);
  return isFound;
}

int KvDbUndoFilerImpl::numMarks() const {
  int marks = 0;
  bool isInBlock = false;
  // Going backwards, the end of a block is met first. Marker, block begin, marker, block end,
  // marker gives 2, as the one inside the block does not count.
  const auto count = [&](int option) { // newest first
    if (option == KvDbUndoController::kBlockBegin || option == KvDbUndoController::kBlockEnd)
      isInBlock = option == KvDbUndoController::kBlockEnd;
    marks += option == KvDbUndoController::kMarker && !isInBlock;
  };
  count(isNextMarked ? KvDbUndoController::kMarker : m_option);
  // Without a controller, an open step with records takes the place of the finished ones, which
  // are therefore not counted.
  if (m_pController.isNull() && isStepOpen()) return marks;
  for (size_t i = m_finished.size(); i-- > 0;) count(m_finished[i].option);
  if (m_pController.isNull()) return marks;
  for (const KvSmartPtr<KvRxIterator> it = m_pController->newRecordIterator(); !it->done(); it->next()) {
    const KvRxObjectPtr record = it->object();
    count(static_cast<KvDbUndoControllerRecord*>(record.get())->option());
  }
  return marks;
}

// A negative keepFrom drops everything. Otherwise the records of the open step from there on
// survive, and keepFrom must be the start of a record or the present end.
void KvDbUndoFilerImpl::clear(KvInt64 keepFrom) {
  dropCutRecord();
  if (!m_pController.isNull() && m_pController->hasData()) m_pController->clearData();
  m_finished.clear();
  isNextMarked = false;
  redoFiler.release();
  KvDbTransactImpl::getImpl(database())->forgetSavedImages();
  if (keepFrom < 0) {
    forgetDiffs();
    return emptyStream();
  }
  m_option = KvDbUndoController::kDefault;
  m_hasBegun = false;
  if (!m_pending.empty()) forgetDiffsBefore(keepFrom);
  if (m_lastRecord < keepFrom) {
    m_lastRecord = -1;
    return;
  }
  const KvInt64 end = position();
  seekTo(keepFrom);
  // With records at 0, 40 and 100 and keepFrom 40, the link at 40 changes from 0 to -1. The record
  // at 0 keeps its bytes but can no longer be reached.
  wrInt64(-1); // it is the first record now
  seekTo(end);
}

// --- replay

void KvDbUndoFilerImpl::undoSteps(size_t number, const std::function<void()>& finish) {
  dropCutRecord();
  commitAllDiffs();
  const ReplayMark mark(this);
  const KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(database());
  // With a shared step as target, `number` is ignored: steps are undone until the target has left
  // sharedSteps.
  const auto hasTarget = [impl] { return impl->sharedSteps.contains(impl->sharedStepToUndo); };
  const bool wasOpen = isStepOpen();
  const KvSmartPtr<KvStreamBuf> next = newUndoStream(database()); // if the steps must be put back
  std::vector<Segment> replayed;                                  // newest first
  try {
    do {
      if (!replayed.empty()) stream().setBuffer(newUndoStream(database())); // all are kept until the last is undone
      replayed.reserve(replayed.size() + 1);
      // Room for putBack, which must not fail.
      m_finished.reserve(m_finished.size() + replayed.size() + 1);
      // Running out of steps is no error here: asked for 5 with 2 in the history, it undoes 2.
      if (!isStepOpen() && !reopenStep()) break;
      // Taken before the replay, which moves m_lastRecord down to -1; putBack needs the complete
      // step.
      replayed.push_back(openSegment());
      for (KvInt64 end = position(); isStepOpen();) end = replayRecord(end);
    } while (impl->sharedStepToUndo != 0 ? hasTarget() : replayed.size() < number || impl->isUndoingBlock());
    if (hasTarget()) throw KvError(eNothingToUndo); // the history does not reach back so far
    // Inside the try block, so that an exception from it puts the steps back as well.
    finish();
  } catch (...) {
    putBackDiffs();
    putBack(replayed, wasOpen, next);
    throw;
  }
  if (m_pController.isNull() && !keepsFormerSteps) m_finished.clear(); // it was the last step
  emptyStream();
}

// Goes on after a record has failed, to restore as much as possible, and returns the first
// exception.
std::exception_ptr KvDbUndoFilerImpl::rollBack(KvInt64 from) {
  const ReplayMark mark(this);
  KvFirstException thrown;
  thrown.attempt([this] { kvdbTryTwice([this] { dropCutRecord(); }); });
  if (thrown) return thrown.get(); // the stream itself cannot be read
  for (KvInt64 end = position(), start; (start = m_lastRecord) >= from; end = start) {
    thrown.attempt([&] {
      kvdbTryTwice([&] {
        // A failed first attempt may already have moved m_lastRecord to the older record.
        m_lastRecord = start;
        replayRecord(end);
      });
    });
    // Not even the link to the older record could be read, so there is no way to go on.
    if (m_lastRecord == start) return thrown.get();
  }
  thrown.attempt([&] { kvdbTryTwice([&] { seekTo(from); }); });
  if (m_lastRecord < 0) {
    m_option = KvDbUndoController::kDefault;
    if (!m_pending.empty()) m_pending = States();
  }
  return thrown.get();
}

// Replays the newest record, which ends at `end`. Returns its start.
KvInt64 KvDbUndoFilerImpl::replayRecord(KvInt64 end) {
  const auto replaying = KvDbTransactImpl::getImpl(database())->beginReplaying();
  const KvInt64 start = m_lastRecord;
  seekTo(start);
  const KvInt64 previous = rdInt64();
  if (previous >= start) throw KvError(eInvalidInput);
  // Moved before the contents are read: if restoring the object fails, rollBack can still continue
  // with the older record.
  m_lastRecord = previous;
  const KvDbObjectId id = rdSoftPointerId();
  const int kind = rdUInt8();
  if (kind == kDifference)
    replayDifference(id);
  else if (kind == kOwner)
    KvDbObjectImpl::changeOwner(id, rdSoftPointerId());
  else if (kind == kDiffBase)
    m_bases.insert_or_assign(id, readBytes());
  else
    replayObject(id, kind, end);
  return start;
}

void KvDbUndoFilerImpl::replayObject(const KvDbObjectId& id, int kind, KvInt64 end) {
  KvDb::OpenMode before;
  const KvDbObjectPtr object = openRecorded(id, KvDb::kForWrite, &before);
  // The object is permanently erased, so its record is skipped.
  if (object.isNull()) return void(m_pending.erase(id));
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  KvDbTransactImpl* drawing = KvDbTransactImpl::getImpl(database());
  // During an abort the object joins the transaction and stays open until all are restored. The
  // database itself never joins, so it is closed at once.
  const bool isDelayed = drawing->isAborting() && impl != drawing;
  if (isDelayed) drawing->join(object, false);
  {
    const KvDbUndoingMark undoing(impl);
    if (kind != kPartial) {
      restoreState(object, kind);
    } else if (position() < end) {
      KvRxClass* cls = rdClass();
      object->applyPartialUndo(this, cls);
    }
    // Still within the scope of the undoing mark, so that what closing sets off sees the object as
    // being undone.
    if (!isDelayed) object->downgradeOpen();
  }
  if (isDelayed) impl->setUndoing(true);                      // until the abort sends the notifications
  if (before == KvDb::kForWrite) impl->setWriteEnabled(true); // others still have it open for write
}

KvDbObjectPtr KvDbUndoFilerImpl::openRecorded(const KvDbObjectId& id, KvDb::OpenMode mode, KvDb::OpenMode* before) {
  KvDbObjectPtr object; // the object of this id, even if the id is redirected
  const KvResult refused = KvDbObjectImpl::openStub(id.operator->(), object, mode, true, before);
  if (refused != eOk && refused != ePermanentlyErased) throw KvError_WithId(refused, id, KvString());
  return object;
}

void KvDbUndoFilerImpl::restoreState(KvDbObject* object, int kind) {
  KvResult failed;
  // kHadDifference is a flag on top of the kind, so it is masked out before the comparison and
  // handed to setDiffSaved once the state has been read.
  if ((kind & ~kHadDifference) == kImage) {
    failed = object->dwgIn(this);
  } else {
    failed = readPending(object);
  }
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (failed != eOk) throw KvError_WithId(failed, impl->objectId(), object->isA()->name());
  impl->setDiffSaved(m_role, (kind & kHadDifference) != 0);
}
