// KvDbUndoFilerImpl: the undo history of one drawing. The open step is a stream of records, each with the position of
// the one before it; finished steps are segments in the host's undo controller. Replaying changes objects the ordinary
// way, so the drawing's undo filer of that moment records the way back.
#pragma once

#include "DbCopyFiler.h"
#include "DbUndoController.h"
#include "DbUndoObjFiler.h"
#include <exception>
#include <functional>
#include <unordered_map>

// The stream of a step, which remembers that a write has failed: memory or the host's disk may be full.
class KvUndoStream {
public:
  using InMemory = KvRxObjectImpl<KvMemoryStreamImpl<KvStreamBuf>, KvStreamBuf>; // where the host has none
  const KvSmartPtr<KvStreamBuf>& buffer() const { return m_pBuffer; }
  void setBuffer(const KvSmartPtr<KvStreamBuf>& buffer);
  bool takeFailure() { return std::exchange(m_hasFailed, false); }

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
  KvMemoryStreamImpl<KvStreamBuf>* m_pPages = nullptr; // the same, when it is ours: values go straight into its page
  bool m_hasFailed = false;
};

class KvDbUndoFilerImpl : public KvDbDwgCopyFiler<KvCopyFilerBase<KvDbUndoFiler, KvUndoStream>> {
public:
  enum Role { kUndo, kRedo };
  static KvSmartPtr<KvDbUndoFilerImpl> newUndoFiler(KvDbDatabase* database, Role role = kUndo);
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kUndoFiler; }

  // --- recording
  KvInt64 beginStep(); // hands the finished step to the controller and ends redo; the position for rollBack
  void endStep();      // without a new one: what comes next begins it
  void writeObjectRecord(KvDbObject* object, bool full); // the object's whole state, or the head of a partial record
  void writeOwnerRecord(const KvDbObjectId& id);         // the owner that the id has now
  KvInt64 levelStart() {                                 // the position for rollBack of a transaction that starts now
    dropCutRecord();
    return position();
  }
  bool isStepOpen() const { return m_lastRecord >= 0; }
  void resumeStep();                                    // after a new one has failed
  bool reopenStep();                                    // the newest one of the controller; false when there is none
  void setUndoOption(int option) { m_option = option; } // of the open step, for the controller

  // --- replay, newest record first
  // The newest step, or the block that it ends; then `finish`. When something throws, the history is as it was.
  void undoStep(const std::function<void()>& finish = [] {});
  std::exception_ptr rollBack(KvInt64 from); // goes on whatever a record throws, and answers the first exception

  // --- history
  bool hasData() {
    dropCutRecord();
    return m_lastRecord >= 0 || (!m_pController.isNull() && m_pController->hasData());
  }
  int numMarks() const;         // outside of blocks
  void clear(KvInt64 keepFrom); // all but what was recorded from this position on; -1 keeps nothing
  const KvDbUndoController* undoController() const { return m_pController; }
  KvSmartPtr<KvDbUndoFilerImpl> redoFiler; // holds what can be done again; null when nothing can

  // --- difference undo. The first change of an object writes a short record and keeps its state in memory; closing the
  // object writes what leads back from its new state to that one. So the new state must be at hand when the difference
  // is replayed.
  void commitDiff(const KvDbObject* object); // of an object that closes
  void keepDiffBase(KvDbObject* object);     // before a change of which no state is recorded here
  void discardChanges(KvDbObject* object);   // brings the kept state back

private:
  enum RecordKind : KvUInt8 {
    kPartial,    // the changing class writes its own data
    kImage,      // the object's whole state
    kSnapshot,   // the state is in memory, or in a difference further on
    kDifference, // from the object's state at that time to that of its snapshot
    kDiffBase,   // the state from which the difference before it leads back
    kOwner,      // that of the id, whose object has no part in it
    kHadDifference = 0x40
  };
  // Emptied by assigning a new one: clear() would go through all the buckets of the largest step, each time.
  using States = std::unordered_map<KvDbStub*, KvDbObjectState>;
  struct Segment { // a step as it lies in its stream
    KvSmartPtr<KvStreamBuf> stream;
    KvInt64 end, lastRecord;
    int option;
  };
  void open(const Segment& segment);
  void emptyStream();
  void seekTo(KvInt64 position) { stream().seek(position, KvDb::kSeekFromStart); }
  KvInt64 position() const { return static_cast<KvInt64>(tell()); }
  template<class Write> void writeWhole(Write write) { // all records that `write` makes, or none
    dropCutRecord();
    const KvInt64 start = position(), lastRecord = m_lastRecord;
    try {
      write();
    } catch (...) {
      stream().takeFailure();
      m_lastRecord = lastRecord;
      seekTo(start);
      throw;
    }
  }
  void endRedo();
  void writeHead(const KvDbObjectId& id, int kind);
  void dropCutRecord(); // which a class could not write to its end
  void finishStep();
  void giveToController();
  void pushToController(KvInt64 length);
  void putBack(const std::vector<Segment>& replayed, bool wasOpen);
  KvInt64 replayRecord(KvInt64 end);
  void replayObject(const KvDbObjectId& id, int kind, KvInt64 end);
  void restoreState(KvDbObject* object, int kind);
  // Null for an object that has gone for good: its records are passed over.
  static KvDbObjectPtr openRecorded(const KvDbObjectId& id, KvDb::OpenMode mode, KvDb::OpenMode* before = nullptr);

  void writeState(const KvDbObject* object, bool inMemory);
  void commitAllDiffs();
  void writeDiffBase(const KvDbObjectId& id);
  void writeAllDiffBases();
  void replayDifference(const KvDbObjectId& id);
  KvDbObjectState takePending(const KvDbObject* object);
  KvDbObjectState readBytes();
  void putBackDiffs();
  void forgetDiffs();

  class ReplayMark { // nothing is written meanwhile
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
  States m_pending;          // of the snapshots without a difference
  States m_bases;            // of objects that have changed since without a record here
  States m_replayedBases;    // by the running replay, for the case that it fails
  KvInt64 m_lastRecord = -1; // its position; -1: no step is open
  int m_option = KvDbUndoController::kDefault;
  KvSmartPtr<KvDbUndoController> m_pController; // asked for when the first step is finished
};
