// KvDbTransactImpl: the transactions of a drawing, and where its changes are recorded.
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbUndoFilerImpl.h"
#include <deque>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

class TransChangesFlusher;

class KvDbTransactImpl : public KvDbDatabaseState {
public:
  static KvDbTransactImpl* getImpl(const KvDbDatabase* database) {
    return static_cast<KvDbTransactImpl*>(KvDbDatabaseState::getImpl(database));
  }

  int numActiveTransactions() const { return static_cast<int>(m_levels.size()); }
  // The object joins the open transaction, if there is one. hasNews: its reactors have yet to hear of an earlier
  // change.
  void join(KvDbObject* object, bool hasNews);
  void noteUnrecorded(const KvDbObjectImpl* changed);
  void noteErased(KvDbStub* id);            // outside transactions; see announceErased
  KvDbUndoFilerImpl* dueUndoFiler() const { // null while nothing is recorded, and before the first step
    KvDbUndoFilerImpl* undo = recordingUndoFiler();
    return undo && (!m_levels.empty() || undo->hasData()) ? undo : nullptr;
  }
  void abortAll(int remaining); // levels above these
  // What becomes of an open level, for who began it and lets the host's code run meanwhile. It outlives the drawing.
  enum Fate { kStillOpen, kEnded, kAborted, kGoneWithDrawing };
  std::shared_ptr<const Fate> fateOfLevel(int level); // kAborted for one that is not there
  // null while the database records nothing
  static KvDbUndoFilerImpl* getDbUndoFiler(KvDbDatabase* database, bool create);
  KvDbUndoFilerImpl* existingUndoFiler() const { return m_pUndoFiler.get(); } // also while recording is off
  KvDbUndoFilerImpl* recordingUndoFiler() const { return isUndoRecordingDisabled() ? nullptr : m_pUndoFiler.get(); }
  void keepDiffBases(KvDbObject* object, bool isRecorded); // for difference undo, before a change
  void forgetSavedImages() { ++m_undoStep; }               // of the step before: objects that stay open need new ones
  KvInt32 undoStep() const { return m_undoStep; }

  // While an abort replays its records, notices of what has changed wait: see abortTransaction.
  bool isAborting() const { return m_pLateNotices != nullptr; }
  template<class Notice> void tellOfChange(Notice notice) {
    if (!isAborting()) return notice();
    m_pLateNotices->push_back(std::move(notice));
  }
  // That a variable is about to change. An abort tells it again before it replays anything.
  template<class Notice> void tellBeforeChange(const KvChar* variable, Notice notice) {
    if (isAborting()) return wasForetold(variable) ? void() : tellOfChange(std::move(notice));
    notice();
    if (isNewAtLevel(variable)) m_levels.back().variables.push_back({variable, std::move(notice)});
  }

  void writeUndoMark();
  void writeUndoBlock(bool begin);
  // For a save: all that `work` changes is taken back, also when it throws or the drawing records nothing, and what
  // could be redone still can.
  void withoutTrace(const std::function<void()>& work);
  // Meanwhile an object that hands its id over is kept, and gets it back itself: the host may hold it.
  void keepDisplaced(KvDbObject* object);
  KvDbObjectPtr takeDisplaced(const KvDbObjectId& id); // the last; null when there is none

protected:
  KvDbTransactImpl();
  ~KvDbTransactImpl() override;
  void dropHistory(); // of a drawing that ends: open transactions are neither ended nor aborted

private:
  KvSmartPtr<KvDbUndoFilerImpl> m_pUndoFiler;
  KvDbUndoFilerImpl* m_pReplayedFiler = nullptr; // by undo or redo, while m_pUndoFiler records
  KvInt32 m_undoStep = 0;
  int m_derivedWrites = 0;
  std::vector<KvDbStub*> m_erasedInStep;
  bool m_hasHostSteps = false; // else each outermost transaction is a step: one that nobody ends would grow for ever

  // transactions: the objects they hold open, each once, and what changed at each level
  struct Change {
    KvDbObject* object;  // held by m_transactedObjects, or the database itself
    int levelBefore;     // at which the object had been changed before
    bool hadNews;        // that its reactors had not heard then
    bool wasKnownErased; // to them
  };
  struct ChangedVariable {
    KvString name;
    std::function<void()> tellWillChange;
    bool isForetold = false; // by the abort
  };
  struct Level {
    std::vector<Change> changes;
    std::vector<ChangedVariable> variables; // each once
    KvInt64 undoStart;                      // where its undo records begin
    bool isUnrecorded = false;              // something has changed while recording was off
    bool isClosing = false;                 // reactors can no longer end or abort it
    std::shared_ptr<Fate> fate = nullptr;   // when somebody has asked for it
  };
  class Replay;
  template<class Work> std::exception_ptr recordStep(Work work);
  void endUndo(bool redo, const std::exception_ptr& thrown); // tells reactors; throws when the step was aborted
  void announceErased();
  bool isNewAtLevel(const KvChar* variable) const;
  bool wasForetold(const KvChar* variable); // true once
  void announceAbort();
  std::exception_ptr takeBackLevel();
  void tellRestored(const Change& change, bool isUndone);
  std::exception_ptr closeLevel(Fate fate);
  void mergeIntoOuterLevel();
  void lowerLevel(KvDbObject* object, int outer);
  void releaseTransacted(KvDbObject* object);
  std::exception_ptr releaseAllTransacted();
  std::exception_ptr rollBack(KvInt64 from); // all that was recorded from there on; the first failure
  std::vector<Level> m_levels;
  std::deque<KvDbObjectPtr> m_transactedObjects;          // newest first; the database itself never joins
  std::shared_ptr<TransChangesFlusher> m_pChangesFlusher; // shared with a running flush
  std::vector<std::function<void()>>* m_pLateNotices = nullptr;
  KvUInt32 m_outermostAborts = 0;
  using Displaced = std::unordered_map<KvDbStub*, std::vector<KvDbObjectPtr>>;
  Displaced* m_pDisplaced = nullptr;
  bool m_isGraphicsFlushEnabled = true;

  friend class KvDbDatabase;
  friend class KvDbDerivedWrite;
};
