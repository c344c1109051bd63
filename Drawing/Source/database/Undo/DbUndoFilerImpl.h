// KvDbUndoFilerImpl: the undo or redo history of one database. The open step is a stream of records; each has the
// position of the record before it. Finished steps are stored in the application's undo controller. Replaying a step
// changes objects in the ordinary way, so these changes are recorded in the opposite history.
#pragma once

#include "DbCopyFiler.h"
#include "DbUndoController.h"
#include "DbUndoObjFiler.h"
#include <exception>
#include <functional>
#include <new>
#include <unordered_map>

// Memory can be short for a moment. What restores a drawing must then go on, so it is tried once more.
template<class Step> void kvdbTryTwice(Step step) {
  try {
    step();
    return;
  } catch (const std::bad_alloc&) {
  } catch (const KvError& error) {
    if (error.code() != eOutOfMemory) throw;
  }
  step();
}

// The stream of a step. It remembers that a write has failed, for example because memory or the disk is full.
class KvUndoStream {
public:
  using InMemory = KvRxObjectImpl<KvMemoryStreamImpl<KvStreamBuf>, KvStreamBuf>; // if the application has none
  const KvSmartPtr<KvStreamBuf>& buffer() const { return m_pBuffer; }
  void setBuffer(const KvSmartPtr<KvStreamBuf>& buffer);
  void clear();
  bool hasFailed() const { return m_hasFailed; }
  void noteFailure() { m_hasFailed = true; } // until something is written
  void forgetFailure() { m_hasFailed = false; }

  KvUInt64 tell() const { return m_pBuffer->tell(); }
  KvUInt64 length() const { return m_pBuffer->length(); }
  void seek(KvInt64 offset, KvDb::FilerSeekType from) { m_pBuffer->seek(offset, from); }
  KvUInt8 getByte() { return m_pBuffer->getByte(); }
  void getBytes(void* buffer, KvUInt32 n) { m_pBuffer->getBytes(buffer, n); }
  void putByte(KvUInt8 value) { putBytes(&value, 1); }
  void putBytes(const void* buffer, KvUInt32 n) {
    m_hasFailed = true;
    if (m_pPages) [[likely]]
      m_pPages->KvMemoryStreamImpl::putBytes(buffer, n);
    else
      m_pBuffer->putBytes(buffer, n);
    m_hasFailed = false;
  }

private:
  KvSmartPtr<KvStreamBuf> m_pBuffer;
  KvMemoryStreamImpl<KvStreamBuf>* m_pPages = nullptr; // m_pBuffer if it is an InMemory: avoids virtual calls
  bool m_hasFailed = false;
};

class KvDbUndoFilerImpl : public KvDbDwgCopyFiler<KvCopyFilerBase<KvDbUndoFiler, KvUndoStream>> {
public:
  enum Role { kUndo, kRedo };
  static KvSmartPtr<KvDbUndoFilerImpl> newUndoFiler(KvDbDatabase* database, Role role = kUndo);
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kUndoFiler; }

  // --- recording
  // Ends the open step and redo, and starts a new step, which counts once it has a record: until then, undo takes back
  // the step before.
  void beginStep();
  void endStep(); // passes the open step to the controller; the next record starts a new one
  bool isRecording() { return m_hasBegun || hasData(); } // outside transactions
  bool isUnused() const {                                // no step has begun
    return !m_hasBegun && !isStepOpen() && m_finished.empty() && m_pController.isNull() && redoFiler.isNull();
  }
  void writeEmptyRecord() { // makes the step count even if it changes nothing
    writeWhole([this] { writeHead(database()->objectId(), kPartial); });
  }
  void writeObjectRecord(KvDbObject* object, bool full); // an image, or the head of a partial record
  void writeOwnerRecord(const KvDbObjectId& id);         // records the present owner of the id
  KvInt64 levelStart() {                                 // position for rollBack of a transaction that starts now
    dropCutRecord();
    return position();
  }
  void wrString(const KvString& text) override {
    stream().noteFailure(); // converting the text needs memory
    KvDbDwgCopyFiler::wrString(text);
  }
  KvInt64 lastRecord() const { return m_lastRecord; }
  void noteCutRecord(KvInt64 record) { // does nothing if others have been written after it
    if (record == m_lastRecord) stream().noteFailure();
  }
  void dropLastRecord();                                      // of the open step, if it has any
  bool isStepOpen() const { return m_lastRecord >= 0; }       // and has a record
  bool hasSeveralRecords() const { return m_lastRecord > 0; } // the open step
  void resumeStep();                                          // continues the step before
  bool dropEmptyBlock(); // removes the newest step if it is the beginning of an undo block, and nothing has changed
                         // since
  bool keepsSteps();     // false: without a controller, only the last step is kept
  void dropFormerStep(); // if a later step counts, and only the last one is kept
  void setUndoOption(int option) { m_option = option; } // a KvDbUndoController option for the open step
  bool isUndoAnnounced = false; // reactors are notified of an undo; what they change belongs to the step that it undoes
  // Without a controller: a step of the host drawing covers several steps of this xref.
  bool keepsFormerSteps = false;
  // Without a controller: whether there is a mark before the open step or, if none is open, before the next one.
  bool isNextMarked = false;
  bool takeMark() { return !isStepOpen() && std::exchange(isNextMarked, false); }

  // --- replay, newest record first
  // Reverses the newest steps, and the whole undo block that the last of them ends, and calls `finish`. If something
  // throws, the history is unchanged.
  void undoSteps(
      size_t number, const std::function<void()>& finish = [] {});
  // Reverses all records since the position. Goes on if a record throws, and returns the first exception.
  std::exception_ptr rollBack(KvInt64 from);

  // --- history
  bool hasData() {
    dropCutRecord();
    return isStepOpen() || !m_finished.empty() || (!m_pController.isNull() && m_pController->hasData());
  }
  // Whether there is a step besides the open one. Without a controller, the open step replaces the one before.
  bool hasFinishedStep() {
    if (!isStepOpen()) return hasData();
    return !m_pController.isNull() && (!m_finished.empty() || m_pController->hasData());
  }
  // Whether the newest step, which undo would reverse, has a record of the database itself with this code and number.
  bool isInNewestStep(KvInt16 code, KvInt64 number);
  int numMarks() const;         // undo marks outside of undo blocks
  void clear(KvInt64 keepFrom); // deletes all records before this position; -1 deletes all
  const KvDbUndoController* undoController() const { return m_pController; }
  KvSmartPtr<KvDbUndoFilerImpl> redoFiler; // the redo history; null if there is nothing to redo

  // --- difference undo. The first change of an object writes a short record (a snapshot) and keeps the object's old
  // state in memory. When the object closes, only the difference between its new and its old state is written. The new
  // state, the base of the difference, must be available when the difference is replayed. If an object is changed again
  // in the same step, its second old state stays in memory until the step ends: applications may open a large object
  // for each of its parts.
  void objectCloses(const KvDbObject* object);
  void commitDiff(const KvDbObject* object); // writes the difference if there is a snapshot
  void keepDiffBase(KvDbObject* object);     // keeps the base before a change whose old state is not recorded here
  void discardChanges(KvDbObject* object);   // restores the old state that is in memory

private:
  enum RecordKind : KvUInt8 {
    kPartial,    // data that the changing class has written
    kImage,      // the object's whole state
    kSnapshot,   // its state is in memory, or follows from a later difference record
    kDifference, // from the state when the record was written to that of the snapshot
    kDiffBase,   // the base of the object's previous difference record
    kOwner,      // the owner of an id; the object itself is not changed
    kHadDifference = 0x40
  };
  // To empty one, assign a new one: clear() takes as long as the largest step needed.
  using States = std::unordered_map<KvDbStub*, KvDbObjectState>;
  struct Segment { // a step in its stream
    KvSmartPtr<KvStreamBuf> stream;
    KvInt64 end, lastRecord;
    int option;
  };
  static constexpr KvInt64 kAtTheEnd = -2; // as lastRecord: the position is stored behind the last record
  Segment openSegment() const { return {stream().buffer(), position(), m_lastRecord, m_option}; }
  void open(Segment segment); // if it throws, nothing has changed
  bool takeFromController();  // the newest step, into m_finished
  bool reopenStep();          // reopens the newest finished step; false if there is none
  void emptyStream();
  void seekTo(KvInt64 position) { stream().seek(position, KvDb::kSeekFromStart); }
  KvInt64 position() const { return static_cast<KvInt64>(tell()); }
  template<class Write> void writeWhole(Write write) { // if `write` throws, none of its records stay
    dropCutRecord();
    const KvInt64 start = position(), lastRecord = m_lastRecord;
    try {
      write();
    } catch (...) {
      stream().forgetFailure();
      m_lastRecord = lastRecord;
      seekTo(start);
      throw;
    }
  }
  void endRedo();
  void writeHead(const KvDbObjectId& id, int kind);
  void dropCutRecord(); // removes a record that was not written completely
  void finishStep();
  void giveToController();
  void pushToController();
  void putBack(const std::vector<Segment>& replayed, bool wasOpen, const KvSmartPtr<KvStreamBuf>& next);
  bool isInOpenStep(KvInt16 code, KvInt64 number);
  KvInt64 replayRecord(KvInt64 end);
  void replayObject(const KvDbObjectId& id, int kind, KvInt64 end);
  void restoreState(KvDbObject* object, int kind);
  // Returns null if the object has been erased permanently; its records are skipped.
  static KvDbObjectPtr openRecorded(const KvDbObjectId& id, KvDb::OpenMode mode, KvDb::OpenMode* before = nullptr);

  void writeImage(KvDbObject* object);
  void writeSnapshot(KvDbObject* object);
  template<class Write> void writeStateHead(const KvDbObject* object, RecordKind kind, Write writeState);
  void commitAllDiffs();
  void writeDiffBase(const KvDbObjectId& id);
  void writeAllDiffBases();
  void replayDifference(const KvDbObjectId& id);
  KvResult readPending(KvDbObject* object);
  KvDbObjectState readBytes();
  void putBackDiffs();
  void forgetDiffs();
  void forgetDiffsBefore(KvInt64 position); // whose snapshots lie there

  class ReplayMark { // no differences are written while one lives
  public:
    explicit ReplayMark(KvDbUndoFilerImpl* filer) : m_pFiler(filer) { filer->m_isReplaying = true; }
    ~ReplayMark() {
      m_pFiler->m_isReplaying = false;
      m_pFiler->m_replayedBases = States();
    }

  private:
    KvDbUndoFilerImpl* m_pFiler;
  };

  Role m_role = kUndo;
  bool m_isReplaying = false;
  States m_pending;                             // old states of snapshots that have no difference yet
  std::unordered_map<KvDbStub*, bool> m_closed; // whether a state of an object that has closed in this step is pending
  States m_bases;                               // bases of objects that have changed since without a record here
  States m_replayedBases;                       // bases that the running replay has used; needed again if it fails
  bool m_hasBegun = false;                      // beginStep has been called for the open step
  KvInt64 m_lastRecord = -1;                    // position of the newest record; -1 if the open step has none
  int m_option = KvDbUndoController::kDefault;
  // Finished steps that the controller does not have, newest last: the last step if there is no controller, and those
  // that a failed undo has taken from it.
  std::vector<Segment> m_finished;
  KvSmartPtr<KvDbUndoController> m_pController; // created when the first step is finished
};
