// KvDbTransactImpl: the transactions of a database, and its undo and redo histories. Transactions nest: the outermost
// has level 1.
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbUndoFilerImpl.h"
#include "KvScopedValue.h"
#include <algorithm>
#include <deque>
#include <functional>
#include <memory>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class KvTransChangesFlusher;

class KvDbTransactImpl : public KvDbDatabaseState {
public:
  static KvDbTransactImpl* getImpl(const KvDbDatabase* database) {
    return static_cast<KvDbTransactImpl*>(KvDbDatabaseState::getImpl(database));
  }

  int numActiveTransactions() const { return static_cast<int>(m_levels.size()); }
  // Adds a changed object to the innermost transaction, which holds it open; does nothing outside transactions.
  // hasUnsentNotifications: reactors have not been notified of an earlier change yet.
  void join(KvDbObject* object, bool hasUnsentNotifications);
  void noteUnrecorded(const KvDbObjectImpl* changed); // a change without an undo record ends redo
  void noteErased(KvDbStub* id);                      // or unerased; see announceErased
  void noteTakenBack(const KvDbObject* object);       // whose creation has been taken back
  // Where a change is recorded now. Null while undo recording is off, and before the first step.
  KvDbUndoFilerImpl* dueUndoFiler() const {
    KvDbUndoFilerImpl* undo = recordingUndoFiler();
    return undo && (!m_levels.empty() || undo->isRecording()) ? undo : nullptr;
  }
  void abortAll(int remaining); // aborts transactions until only `remaining` are left; throws nothing
  // How a transaction has ended, for code that starts one and then calls application code, which may end it. The result
  // stays valid when the database is destroyed.
  enum Outcome { kStillOpen, kEnded, kAborted, kGoneWithDatabase };
  std::shared_ptr<const Outcome> outcomeOfLevel(int level); // kAborted if there is no such level
  // The steps of startTransaction(), endTransaction() and abortTransaction(). What is the library's own, reactors
  // cannot end. Aborting the level of an operation refuses the operation, whose code then takes everything back. A
  // temporary level is always aborted at its end: reactors cannot abort it before, and it is no step. A quiet operation
  // is no step either, and reactors of transactions are not notified of it: to applications it is a single change.
  enum LevelOwner { kApplication, kOperation, kQuietOperation, kTemporary };
  void startLevel(LevelOwner owner);
  void endLevel();   // aborts it if a reactor has refused the operation
  void abortLevel(); // always closes it, whatever it throws
  bool isRefused(int level) const { return m_levels[static_cast<size_t>(level) - 1].isRefused; }
  // Whether code of an operation is running that will see the refusal; true from the start.
  void setAtWork(int level, bool isAtWork) { m_levels[static_cast<size_t>(level) - 1].isAtWork = isAtWork; }
  // The steps of endTransaction(), for transactions of several databases that end together.
  void announceEnd(); // notifies reactors; they may throw, or end or abort the innermost transaction themselves
  void makeEndFinal(int level) { m_levels[static_cast<size_t>(level) - 1].isClosing = true; }
  void finishEnd(); // always closes the transaction, then throws the first exception of a reactor
  // Returns null while undo recording is off, and without `create` also if there is no history yet.
  static KvDbUndoFilerImpl* getDbUndoFiler(KvDbDatabase* database, bool create);
  KvDbUndoFilerImpl* existingUndoFiler() const { return m_pUndoFiler.get(); } // also while recording is off
  KvDbUndoFilerImpl* recordingUndoFiler() const { return isUndoRecordingDisabled() ? nullptr : m_pUndoFiler.get(); }
  void keepDiffBases(KvDbObject* object, bool isRecorded); // for difference undo; call it before a change
  void forgetSavedImages() { ++m_undoStep; }               // makes open objects write new images in the next step
  KvInt32 undoStep() const { return m_undoStep; }

  // Calls `notify`, which sends the notification of a change. While an abort restores objects, the call is delayed
  // until all of them are restored.
  bool isAborting() const { return m_pDelayedNotifications != nullptr; }
  template<class Notify> void notifyOfChange(Notify notify) {
    if (!isAborting()) return notify();
    m_pDelayedNotifications->push_back(std::move(notify));
  }
  // Calls `notify`, which announces that a variable is about to change. An abort calls it again before it restores
  // anything.
  template<class Notify> void notifyBeforeChange(const KvChar* variable, Notify notify) {
    if (isAborting()) return takeAnnouncement(variable) ? void() : notifyOfChange(std::move(notify));
    notify();
    if (isNewAtLevel(variable)) addToLevel(&Level::variables, {variable, std::move(notify)});
  }

  // References to an erased record are saved as references to a later one of the same name, so that it must stay.
  static bool isNameNeeded(const KvDbObject* object);

  // Calls `record`, which writes a single record ahead of a change, and then `change`. If that throws before anything
  // else was recorded, the record goes again, and redo remains possible.
  void recordUnlessRefused(const std::function<void()>& record, const std::function<void()>& change);
  bool beginStep(); // returns false, and does nothing, during transactions and undo
  // Whether undoBack is at work. What reactors change must then stay in the open step, or undoBack would never end.
  bool isUndoingBack() const { return m_isUndoingBack; }
  void writeUndoMark();
  void writeUndoBlock(bool begin);
  // While one lives, undo recording is on, even if the application has disabled it. A drawing that had no history has
  // none afterwards, unless a step has begun.
  class RecordingOn {
  public:
    explicit RecordingOn(KvDbTransactImpl* impl)
        : m_pImpl(impl), m_timesDisabled(impl->m_undoRecordingDisabled.exchange(0)),
          m_hadHistory(impl->existingUndoFiler() != nullptr) {}
    ~RecordingOn() {
      m_pImpl->m_undoRecordingDisabled += m_timesDisabled;
      if (!m_hadHistory && m_pImpl->m_levels.empty() && m_pImpl->m_pUndoFiler && m_pImpl->m_pUndoFiler->isUnused())
        m_pImpl->m_pUndoFiler.release();
    }
    RecordingOn(const RecordingOn&) = delete;
    RecordingOn& operator=(const RecordingOn&) = delete;

  private:
    KvDbTransactImpl* m_pImpl;
    KvUInt16 m_timesDisabled;
    bool m_hadHistory;
  };
  // --- in the drawing of an xref: the steps that it shares with its host drawing (kvdbRecordSharedStep)
  std::unordered_set<KvInt64> sharedSteps; // the numbers of those that have not been taken back
  KvInt64 sharedStepToUndo = 0;            // undo takes back the steps down to this one, or none; 0 means the last step

  // --- erasing during undo, redo and aborts
  // An object that erases its parts in subErase would also erase those that other records have given, or will give, to
  // another object. So what subErase erases is left to the records of the parts.
  bool leavesPartsToRecords() const { return m_leavesPartsToRecords; }
  template<class Call> void callErasing(Call call) {
    callApplication(this, [&] {
      const KvScopedValue leaving(m_leavesPartsToRecords, isRestoring());
      call();
    });
  }
  // Whether undo, redo or an abort is replaying a record, except while that calls a reactor. Objects that are closed
  // meanwhile may lack parts which other records will restore.
  bool isReplaying() const { return m_isReplaying; }
  [[nodiscard]] KvScopedValue<bool> beginReplaying() { return {m_isReplaying, true}; }
  // Calls a reactor: what it erases is no part of the object that is being erased, and what it creates must be
  // complete.
  template<class Call> static void callApplication(KvDbTransactImpl* impl, Call call) {
    if (!impl || !(impl->m_leavesPartsToRecords || impl->m_isReplaying)) [[likely]] // several threads may call reactors
      return KvDbDatabaseState::callApplication(impl, call);
    const KvScopedValue ordinary(impl->m_leavesPartsToRecords, false), notReplaying(impl->m_isReplaying, false);
    KvDbDatabaseState::callApplication(impl, call);
  }

  // During kvdbWithoutTrace, an object that hands its id over is kept and gets it back itself: the application may hold
  // a pointer to it.
  void keepDisplaced(KvDbObject* object);
  KvDbObjectPtr takeDisplaced(const KvDbObjectId& id); // the last object that was kept for the id, or null

protected:
  KvDbTransactImpl();
  ~KvDbTransactImpl() override;
  void dropHistory(); // when the database is destroyed: open transactions are neither ended nor aborted

private:
  KvSmartPtr<KvDbUndoFilerImpl> m_pUndoFiler;
  KvDbUndoFilerImpl* m_pReplayedFiler =
      nullptr; // the history that undo or redo replays; m_pUndoFiler records meanwhile
  KvInt32 m_undoStep = 1;
  std::atomic<int> m_derivedWrites{0}; // several threads may read variables, which begins such writes
  std::vector<KvDbStub*> m_erasedInStep;
  // Objects whose creation was aborted, or undone. They stay erased until eraseTakenBack finds that nothing can bring
  // them back.
  std::unordered_set<KvDbStub*> m_aborted, m_undone;
  // Whether the application calls startUndoRecord. If not, each outermost transaction is a step: otherwise a single
  // step would grow without limit.
  bool m_hasApplicationSteps = false;
  bool m_isUndoingBack = false;

  // --- transactions
  struct Change {
    KvDbObject* object;          // kept alive by m_transactedObjects, or the database itself
    int levelBefore;             // the innermost level at which the object had been changed before
    bool hadUnsentNotifications; // of changes before this level
    bool wasKnownErased;         // as far as reactors had been notified
    bool isUndone = false;       // an abort has restored it
  };
  struct ChangedVariable {
    KvString name;
    std::function<void()> notifyWillChange;
    bool isAnnounced = false; // the running abort has called notifyWillChange
  };
  struct Level {
    std::vector<Change> changes;
    std::vector<ChangedVariable> variables; // each variable once
    KvInt64 undoStart;                      // position of its first undo record
    bool isUnrecorded = false;              // something has changed while recording was off
    bool isClosing = false;                 // reactors can no longer end or abort it
    LevelOwner owner = kApplication;
    bool isAtWork = true;                       // see setAtWork
    bool isRefused = false;                     // a reactor has aborted the operation to which it belongs
    int idleCalls = 0;                          // of endTransaction and abortTransaction, without effect
    std::shared_ptr<Outcome> outcome = nullptr; // created by outcomeOfLevel
    bool isQuiet() const { return owner == kQuietOperation; }
  };
  class Replay;
  // Runs `work`, which replays a step, and records its changes as a step of `recorder`. If it throws, restores the
  // database and returns the exception.
  template<class Work>
  std::exception_ptr replayStep(KvDbUndoFilerImpl* replayed, const KvSmartPtr<KvDbUndoFilerImpl>& recorder, Work work);
  // isOpenStepOfReactors: the open step has only what reactors changed after the last undo. It is taken back together
  // with the step before it.
  void undo(bool isOpenStepOfReactors);
  void endUndo(bool redo, const std::exception_ptr& thrown); // notifies reactors; rethrows `thrown` unless it is null
  void announceErased();
  void eraseTakenBack();
  bool isNewAtLevel(const KvChar* variable) const;
  bool takeAnnouncement(const KvChar* variable); // resets isAnnounced and returns its old value
  void announceAbort();
  void noteIdleCall(); // of endTransaction or abortTransaction, which could do nothing
  std::exception_ptr takeBackLevel();
  void notifyRestored(const Change& change);
  std::exception_ptr closeLevel(Outcome outcome);
  // Adds to a list of the innermost level. The levels around it get room for it too, so that no level needs memory when
  // it ends.
  template<class Item> void addToLevel(std::vector<Item> Level::*list, std::type_identity_t<Item> item) {
    size_t needed = 1;
    for (size_t i = m_levels.size(); i-- > 0;) {
      std::vector<Item>& each = m_levels[i].*list;
      needed += each.size();
      if (needed > each.capacity()) each.reserve(std::max(needed, 2 * each.capacity()));
    }
    (m_levels.back().*list).push_back(std::move(item));
  }
  void mergeIntoOuterLevel();
  void lowerLevel(KvDbObject* object, int outer);
  void releaseTransacted(KvDbObject* object);
  std::exception_ptr releaseAllTransacted();
  std::exception_ptr rollBack(KvInt64 from); // reverses everything recorded since; returns the first exception
  std::vector<Level> m_levels;
  std::deque<KvDbObjectPtr> m_transactedObjects;            // newest first; the database itself never joins
  std::shared_ptr<KvTransChangesFlusher> m_pChangesFlusher; // shared with a running flush
  std::vector<std::function<void()>>* m_pDelayedNotifications = nullptr;
  KvUInt32 m_outermostAborts = 0;
  using Displaced = std::unordered_map<KvDbStub*, std::vector<KvDbObjectPtr>>;
  Displaced* m_pDisplaced = nullptr;
  bool m_isGraphicsFlushEnabled = true;
  bool m_leavesPartsToRecords = false;
  bool m_isReplaying = false;

  friend class KvDbDatabase;
  friend class KvDbDerivedWrite;
  friend class KvDbSupplyingWrite;
  friend void kvdbWithoutTrace(KvDbDatabase* database, const std::function<void()>& work);
};

// For an object that the library supplies when it is needed and missing. Undo may restore an erased or renamed one in
// its place, and must remove the new one then. If so, the changes that are made while an object of this class exists
// belong to the open step or, if that is empty, to the last one: a step of their own would be undone in vain, since the
// next request repeats it. Otherwise this is a KvDbDerivedWrite.
class KvDbSupplyingWrite {
public:
  KvDbSupplyingWrite(const KvDbDatabase* database, bool mayUndoRestoreOther);
  ~KvDbSupplyingWrite();
  KvDbSupplyingWrite(const KvDbSupplyingWrite&) = delete;
  KvDbSupplyingWrite& operator=(const KvDbSupplyingWrite&) = delete;

private:
  const KvDbDerivedWrite m_derived;
  const KvDbDatabasePtr m_pDatabase;
  KvSmartPtr<KvDbUndoFilerImpl> m_pReopened; // the history whose last step has been reopened
  bool m_hadApplicationSteps = false, m_wasNextMarked = false;
};
