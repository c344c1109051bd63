// What all copy operations share: the transaction, and the notifications of the application.
#pragma once

#include "DbDatabase.h"
#include "RxEventImpl.h"
#include "Undo/DbTransactImpl.h"
#include <functional>
#include <memory>

// The transaction of a copy operation in the destination database. It is ended or aborted exactly once, and never in
// place of another transaction.
class KvDbCopyTransaction {
public:
  using Step = std::function<void()>;
  explicit KvDbCopyTransaction(KvDbDatabase* destination); // starts the transaction
  bool isOpen() const { return m_isOpen && *m_pFate != KvDbTransactImpl::kGoneWithDrawing; }
  bool hasInnerOnes() const { return isOurs() && m_pDatabase->numActiveTransactions() > m_level; }

  // Runs `work`. If that throws, or if somebody else has closed the transaction, calls `tellAbort`, aborts the
  // transaction, and throws the same error, or eNotApplicable in the second case.
  void attempt(const Step& work, const Step& tellAbort);
  // Ends the transaction and calls `tellEnd`, even if a reactor throws after the changes have become permanent. If a
  // reactor aborts the transaction at the last moment, calls `tellAbort` and throws eNotApplicable.
  void end(const Step& tellEnd, const Step& tellAbort);
  void abort(const Step& tellAbort); // does not throw

private:
  bool isOurs() const { return *m_pFate == KvDbTransactImpl::kStillOpen; } // others may have closed it

  KvDbDatabase* m_pDatabase;
  KvDbHandle m_firstHandle; // handle of the first object that is created in it
  int m_level;
  std::shared_ptr<const KvDbTransactImpl::Fate> m_pFate;
  bool m_isOpen = true;
};

// Calls the application's reactors: kvdbTell([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); });
template<class Fire> void kvdbTell(Fire fire) {
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) fire(*events);
}

// For notifications of a failure: errors that reactors throw are ignored, so that they do not hide the original one.
template<class Fire> void kvdbTellQuietly(Fire fire) {
  try {
    kvdbTell(fire);
  } catch (...) {
  }
}

KvDbCopyTransaction::Step kvdbEndOfClone(KvDbIdMapping& idMap); // these two return the steps that notify the reactors
KvDbCopyTransaction::Step kvdbAbortOfClone(KvDbIdMapping& idMap);
void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap); // fires beginDeepCloneXlation, then calls kvdbTranslateClonedIds

// The steps that differ between the variants of wblock.
struct KvDbWblockSteps {
  std::function<void(KvRxEventImpl&)> tellBegin;
  KvDbCopyTransaction::Step clone, afterTranslation;
};
// Also ends the transaction.
void kvdbRunWblock(KvDbCopyTransaction& transaction, KvDbIdMapping& idMap, const KvDbWblockSteps& steps);
